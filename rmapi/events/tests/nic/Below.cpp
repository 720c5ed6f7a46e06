#include "rmapi/events/tests/nic/Below.h"

#include <mutex>

#include "rmapi/diag/dumps/Dumps.h"

static std::mutex dumpMutex;
static std::string dump;

static RM_STATUS recordDump(std::string text)
{
    std::lock_guard lock(dumpMutex);
    dump = std::move(text);
    return RM_STATUS_OK;
}
std::string describeLastDump()
{
    std::lock_guard lock(dumpMutex);
    return dump;
}

// These two functions replace functions of the library, which write a dump file. They only record which dump was
// requested.

// Replaces the function that saves a dump which the driver has created.
RM_STATUS Dump_DriverDumpEpt(int board, void*, uint32_t)
{
    return recordDump("driver " + std::to_string(board));
}

// Replaces the function that writes a dump after a temperature event.
RM_STATUS Dump_TemperatureDumpEpt(int board, uint32_t kind, uint32_t celsius)
{
    return recordDump("temperature " + std::to_string(board) + " " + std::to_string(kind) + " " +
                      std::to_string(celsius));
}
