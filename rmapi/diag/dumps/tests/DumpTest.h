// The fixture of tests that dump simulated adapters.
#pragma once

#include "RmDiag.h"
#include "platform/adapters/FcoeChip.h"
#include "platform/adapters/Restart.h"
#include "platform/testing/DriverParamsTest.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpObject.h"
#include "rmapi/diag/dumps/Dumps.h"
#include "rmapi/diag/dumps/tests/DumpFiles.h"

class DumpTest : public DriverParamsTest, public DumpFiles {
protected:
    static RM_STATUS dump(const sim::Port& port) { return RM_GenerateDump(HERE, nameOf(port)); }
    static RM_STATUS dumpForDriver(const sim::Port& port) { return Dump_DriverDumpEpt(port->board, nullptr, 0); }

    // The firmware takes one by itself.
    static void crash(const sim::Port& port, size_t size)
    {
        port.changeSetting("dump-size", std::to_string(size));
        ASSERT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_FIRMWARE_DUMP), 4);
    }
    static bool waits(const sim::Port& port)
    {
        uint32_t available = 0;
        EXPECT_EQ(Dump_IsFFSDumpAvailable(port->board, &available), 0u);
        return available;
    }
    static bool isOnline(const sim::Port& port) { return sim::environmentOf(port) == sim::AdapterState::Online; }
};
