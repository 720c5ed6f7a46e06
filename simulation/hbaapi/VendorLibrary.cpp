#include "simulation/hbaapi/VendorLibrary.h"

#include <pthread.h>

#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <new>
#include <string>
#include <vector>

#include "simulation/adapters/Faults.h"

namespace {

// Handles of this library must fit into 16 bits, because the SNIA library stores the number of the vendor library in
// the other bits.
constexpr HBA_HANDLE LAST_HANDLE = 0xFFFF;

constexpr int NO_COMMAND = -1;  // for recordCallAndApplyFault(): the call sends no command to the adapter

struct OpenAdapter {
    sim::Port* port;
    bool isStale;    // calls fail until HBA_RefreshInformation() is called
    bool isCounted;  // the handle stays open until it has been closed as often as it was opened
    unsigned openCount = 1;
};

using OpenAdapters = std::map<HBA_HANDLE, OpenAdapter>;

// The map is created in this memory, so that its destructor never runs. Other threads can still use the map after
// main() has returned.
alignas(OpenAdapters) char g_openMemory[sizeof(OpenAdapters)];
OpenAdapters& g_openAdapters = *new (g_openMemory) OpenAdapters;

std::mutex g_mutex;  // protects g_openAdapters
// Runs after a fork in both processes, because each of them has a locked copy of the mutex.
void unlockAfterFork()
{
    g_mutex.unlock();
}
// If another thread held the mutex during a fork, no one would unlock it in the child process. So the fork itself waits
// for the mutex.
const int g_forkGuard = pthread_atfork([] { g_mutex.lock(); }, unlockAfterFork, unlockAfterFork);

// Returns the registered functions that add entries to the table. The list is a static variable of this function,
// because it must exist before the first file registers its function.
std::vector<void (*)(HBA_ENTRYPOINTSV2&)>& tableFillers()
{
    static std::vector<void (*)(HBA_ENTRYPOINTSV2&)> all;
    return all;
}

// Calls use(adapter) for the adapter that is open under this handle, while the mutex is locked. Returns false if the
// handle is not open.
bool runWithOpenAdapter(HBA_HANDLE handle, const std::function<void(OpenAdapter& adapter)>& use)
{
    std::lock_guard lock(g_mutex);
    const auto found = g_openAdapters.find(handle);
    if (found == g_openAdapters.end())
        return false;
    use(found->second);
    return true;
}

sim::Port* findAdapterByIndex(HBA_UINT32 index)
{
    sim::Store* store = sim::Store::get();
    return store && index < sim::MAX_PORTS ? store->findPortByHbaIndex(static_cast<int>(index)) : nullptr;
}

std::string formatAdapterName(const sim::Port& port)
{
    return std::string("com.dovove-") + port->model + "-" + std::to_string(port->hbaIndex);
}

HBA_UINT32 getVersion()
{
    return HBA_LIBVERSION;
}

HBA_STATUS loadLibrary()
{
    // Nothing to do: the first call of sim::Store::get() opens the simulated adapters.
    return HBA_STATUS_OK;
}

HBA_STATUS freeLibrary()
{
    std::lock_guard lock(g_mutex);
    g_openAdapters.clear();
    return HBA_STATUS_OK;
}

HBA_UINT32 getNumberOfAdapters()
{
    HBA_UINT32 count = 0;
    while (findAdapterByIndex(count))
        ++count;
    return count;
}

HBA_STATUS getAdapterName(HBA_UINT32 index, char* name)
{
    const sim::Port* port = findAdapterByIndex(index);
    if (!port)
        return HBA_STATUS_ERROR_ILLEGAL_INDEX;
    sim::Fault fault;
    const bool mustFail = sim::recordCallAndApplyFault((*port)->board, "HBA_GetAdapterName", NO_COMMAND, fault);
    const bool hasNoEffect = mustFail && !fault.callTakesEffect;
    if (hasNoEffect)
        return static_cast<HBA_STATUS>(fault.result);
    strcpy(name, formatAdapterName(*port).c_str());  // cannot overflow: the HBA API requires a buffer of 256 bytes
    return HBA_STATUS_OK;
}

HBA_HANDLE openAdapter(char* name)
{
    const char* number = strrchr(name, '-');
    sim::Port* port = number ? findAdapterByIndex(static_cast<HBA_UINT32>(atoi(number + 1))) : nullptr;
    if (!port || formatAdapterName(*port) != name)
        return HBA_HANDLE_INVALID;
    sim::Fault fault;
    const bool mustFail = sim::recordCallAndApplyFault((*port)->board, "HBA_OpenAdapter", NO_COMMAND, fault);
    const bool hasNoEffect = mustFail && !fault.callTakesEffect;
    if (hasNoEffect)
        return HBA_HANDLE_INVALID;

    // Vendor libraries differ if a program opens an adapter twice. The setting "hba.handles" of the port selects what
    // happens:
    //
    //     (none)   both calls return the same handle, and the first HBA_CloseAdapter() closes it
    //     counted  both calls return the same handle, and the second HBA_CloseAdapter() closes it
    //     own      each call returns a new handle
    const std::string handles = port->setting("hba.handles");
    std::lock_guard lock(g_mutex);
    for (auto& [usedHandle, adapter] : g_openAdapters)
        if (adapter.port == port && handles != "own") {
            ++adapter.openCount;
            return usedHandle;
        }
    // The map is sorted, so the first gap between the used handles is the lowest free handle.
    HBA_HANDLE handle = 1;
    for (const auto& [usedHandle, adapter] : g_openAdapters) {
        if (usedHandle != handle)
            break;
        ++handle;
    }
    if (handle > LAST_HANDLE)
        return HBA_HANDLE_INVALID;
    g_openAdapters[handle] = {.port = port, .isStale = false, .isCounted = handles == "counted"};
    return handle;
}

void closeAdapter(HBA_HANDLE handle)
{
    std::lock_guard lock(g_mutex);
    const auto found = g_openAdapters.find(handle);
    if (found == g_openAdapters.end())
        return;
    // A counted handle stays valid until the last close. All other handles become invalid with the first close (see
    // openAdapter()).
    OpenAdapter& adapter = found->second;
    --adapter.openCount;
    if (!adapter.isCounted || adapter.openCount == 0)
        g_openAdapters.erase(found);
}

void refreshInformation(HBA_HANDLE handle)
{
    int board = -1;
    if (!runWithOpenAdapter(handle, [&](OpenAdapter& adapter) { board = (*adapter.port)->board; }))
        return;
    sim::Fault fault;
    const bool mustFail = sim::recordCallAndApplyFault(board, "HBA_RefreshInformation", NO_COMMAND, fault);
    const bool hasNoEffect = mustFail && !fault.callTakesEffect;
    if (!hasNoEffect)
        runWithOpenAdapter(handle, [](OpenAdapter& adapter) { adapter.isStale = false; });
}

const ApiFunctions libraryFunctions([](HBA_ENTRYPOINTSV2& table) {
    table.GetVersionHandler = getVersion;
    table.LoadLibraryHandler = loadLibrary;
    table.FreeLibraryHandler = freeLibrary;
    table.GetNumberOfAdaptersHandler = getNumberOfAdapters;
    table.GetAdapterNameHandler = getAdapterName;
    table.OpenAdapterHandler = openAdapter;
    table.CloseAdapterHandler = closeAdapter;
    table.RefreshInformationHandler = refreshInformation;
});

}  // namespace

ApiFunctions::ApiFunctions(void (*addEntries)(HBA_ENTRYPOINTSV2& table))
{
    tableFillers().push_back(addEntries);
}

// Returns whether the handle is stale: all its calls then fail, until the program calls HBA_RefreshInformation().
// `becomesStale` makes the handle stale.
static bool updateAndGetStaleState(HBA_HANDLE handle, bool becomesStale)
{
    bool isStale = false;
    runWithOpenAdapter(handle, [&](OpenAdapter& adapter) {
        if (becomesStale)
            adapter.isStale = true;
        isStale = adapter.isStale;
    });
    return isStale;
}

// Records the call, applies the fault that a test has injected, and runs work(port).
HBA_STATUS runOnAdapter(HBA_HANDLE handle, const char* call, const std::function<HBA_STATUS(sim::Port& port)>& work)
{
    sim::Port* port = nullptr;
    if (!runWithOpenAdapter(handle, [&](OpenAdapter& adapter) { port = adapter.port; }))
        return HBA_STATUS_ERROR_INVALID_HANDLE;

    sim::Fault fault;
    const bool mustFail = sim::recordCallAndApplyFault((*port)->board, call, NO_COMMAND, fault);

    const bool becomesStale = mustFail && fault.result == HBA_STATUS_ERROR_STALE_DATA;
    const bool isStale = updateAndGetStaleState(handle, becomesStale);
    if (isStale && !mustFail)  // the result of a fault has priority
        return HBA_STATUS_ERROR_STALE_DATA;
    const bool hasNoEffect = mustFail && !fault.callTakesEffect;
    if (hasNoEffect)
        return static_cast<HBA_STATUS>(fault.result);

    // The call does its work, even if it reports a failure afterwards.
    std::unique_lock lock(*port);
    const HBA_STATUS status = work(*port);
    lock.unlock();
    sim::killProcessIfFaultRequiresIt(fault);  // does nothing without a fault
    return mustFail ? static_cast<HBA_STATUS>(fault.result) : status;
}

HBA_STATUS runOnPort(HBA_HANDLE handle, const HBA_WWN& name, const char* call,
                     const std::function<HBA_STATUS(sim::Port& port)>& work)
{
    return runOnAdapter(handle, call, [&](sim::Port& port) -> HBA_STATUS {
        return hasPortName(port, name) ? work(port) : HBA_STATUS_ERROR_ILLEGAL_WWN;
    });
}

bool hasPortName(const sim::Port& port, const HBA_WWN& name)
{
    return memcmp(name.wwn, port->wwpn, sizeof name.wwn) == 0;
}

extern "C" __attribute__((visibility("default"))) HBA_STATUS HBA_RegisterLibraryV2(HBA_ENTRYPOINTSV2* table)
{
    for (const auto& addEntries : tableFillers())
        addEntries(*table);
    return HBA_STATUS_OK;
}
