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

// The SNIA library uses the upper half of a handle to store the number of the vendor library.
constexpr HBA_HANDLE LAST_HANDLE = 0xFFFF;

struct OpenAdapter {
    sim::Port* port;
    bool isStale;    // calls fail until the information is refreshed
    bool isCounted;  // the handle is closed after as many closes as opens
    unsigned openCount = 1;
};

using OpenAdapters = std::map<HBA_HANDLE, OpenAdapter>;

// Other threads may still use the map after main() has returned, so its destructor must never run. freeLibrary()
// empties the map.
alignas(OpenAdapters) char g_openMemory[sizeof(OpenAdapters)];
OpenAdapters& g_openAdapters = *new (g_openMemory) OpenAdapters;

std::mutex g_mutex;  // guards g_openAdapters
void unlockAfterFork()
{
    g_mutex.unlock();
}
// A child process must not inherit a locked mutex.
const int g_forkGuard = pthread_atfork([] { g_mutex.lock(); }, unlockAfterFork, unlockAfterFork);

// Returns the functions that add entries to the table. A static variable of a function is used, because the files
// register their functions while the library is loaded, in any order.
std::vector<void (*)(HBA_ENTRYPOINTSV2&)>& entryFunctions()
{
    static std::vector<void (*)(HBA_ENTRYPOINTSV2&)> all;
    return all;
}

// Calls use(adapter) with the mutex locked. Returns false if the handle is not open.
bool useOpenAdapter(HBA_HANDLE handle, const std::function<void(OpenAdapter& adapter)>& use)
{
    std::lock_guard lock(g_mutex);
    const auto found = g_openAdapters.find(handle);
    if (found == g_openAdapters.end())
        return false;
    use(found->second);
    return true;
}

sim::Port* findAdapter(HBA_UINT32 index)
{
    sim::Store* store = sim::Store::get();
    return store && index < sim::MAX_PORTS ? store->findPortByHbaIndex(static_cast<int>(index)) : nullptr;
}

std::string adapterNameOf(const sim::Port& port)
{
    return std::string("com.dovove-") + port->model + "-" + std::to_string(port->hbaIndex);
}

HBA_UINT32 getVersion()
{
    return HBA_LIBVERSION;
}

HBA_STATUS loadLibrary()
{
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
    while (findAdapter(count))
        ++count;
    return count;
}

HBA_STATUS getAdapterName(HBA_UINT32 index, char* name)
{
    const sim::Port* port = findAdapter(index);
    if (!port)
        return HBA_STATUS_ERROR_ILLEGAL_INDEX;
    sim::Fault fault;
    if (sim::applyFaultBeforeCall((*port)->board, "HBA_GetAdapterName", -1, fault) && !fault.takesEffect)
        return static_cast<HBA_STATUS>(fault.result);
    strcpy(name, adapterNameOf(*port).c_str());  // The HBA API requires a buffer of 256 bytes, and the name is shorter.
    return HBA_STATUS_OK;
}

HBA_HANDLE openAdapter(char* name)
{
    const char* number = strrchr(name, '-');
    sim::Port* port = number ? findAdapter(static_cast<HBA_UINT32>(atoi(number + 1))) : nullptr;
    if (!port || adapterNameOf(*port) != name)
        return HBA_HANDLE_INVALID;
    sim::Fault fault;
    if (sim::applyFaultBeforeCall((*port)->board, "HBA_OpenAdapter", -1, fault) && !fault.takesEffect)
        return HBA_HANDLE_INVALID;

    // Vendor libraries differ in what they do if an adapter is opened twice. The setting "hba.handles" selects it:
    //   (none)   both opens return the same handle, and the first close ends it
    //   counted  both opens return the same handle, and the last close ends it
    //   own      each open returns a different handle
    const std::string handles = port->setting("hba.handles");
    std::lock_guard lock(g_mutex);
    for (auto& [usedHandle, adapter] : g_openAdapters)
        if (adapter.port == port && handles != "own") {
            ++adapter.openCount;
            return usedHandle;
        }
    // Find the lowest free handle.
    HBA_HANDLE handle = 1;
    for (const auto& [usedHandle, adapter] : g_openAdapters) {
        if (usedHandle != handle)
            break;
        ++handle;
    }
    if (handle > LAST_HANDLE)
        return HBA_HANDLE_INVALID;
    g_openAdapters[handle] = {port, false, handles == "counted"};
    return handle;
}

void closeAdapter(HBA_HANDLE handle)
{
    std::lock_guard lock(g_mutex);
    const auto found = g_openAdapters.find(handle);
    if (found != g_openAdapters.end() && (!found->second.isCounted || --found->second.openCount == 0))
        g_openAdapters.erase(found);
}

void refreshInformation(HBA_HANDLE handle)
{
    int board = -1;
    if (!useOpenAdapter(handle, [&](OpenAdapter& adapter) { board = (*adapter.port)->board; }))
        return;
    sim::Fault fault;
    if (!sim::applyFaultBeforeCall(board, "HBA_RefreshInformation", -1, fault) || fault.takesEffect)
        useOpenAdapter(handle, [](OpenAdapter& adapter) { adapter.isStale = false; });
}

const Entries entries([](HBA_ENTRYPOINTSV2& table) {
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

Entries::Entries(void (*addEntries)(HBA_ENTRYPOINTSV2& table))
{
    entryFunctions().push_back(addEntries);
}

HBA_STATUS runOnAdapter(HBA_HANDLE handle, const char* call, const std::function<HBA_STATUS(sim::Port& port)>& work)
{
    sim::Port* port = nullptr;
    if (!useOpenAdapter(handle, [&](OpenAdapter& adapter) { port = adapter.port; }))
        return HBA_STATUS_ERROR_INVALID_HANDLE;

    sim::Fault fault;
    const bool hasFault = sim::applyFaultBeforeCall((*port)->board, call, -1, fault);
    bool isStale = false;
    useOpenAdapter(handle, [&](OpenAdapter& adapter) {
        if (hasFault && fault.result == HBA_STATUS_ERROR_STALE_DATA)
            adapter.isStale = true;
        isStale = adapter.isStale;
    });
    if (isStale && !hasFault)
        return HBA_STATUS_ERROR_STALE_DATA;
    if (hasFault && !fault.takesEffect)
        return static_cast<HBA_STATUS>(fault.result);

    std::unique_lock lock(*port);
    const HBA_STATUS status = work(*port);
    lock.unlock();
    sim::applyFaultAfterCall(fault);
    return hasFault ? static_cast<HBA_STATUS>(fault.result) : status;
}

HBA_STATUS runOnPort(HBA_HANDLE handle, const HBA_WWN& name, const char* call,
                     const std::function<HBA_STATUS(sim::Port& port)>& work)
{
    return runOnAdapter(handle, call, [&](sim::Port& port) -> HBA_STATUS {
        return isPortName(port, name) ? work(port) : HBA_STATUS_ERROR_ILLEGAL_WWN;
    });
}

bool isPortName(const sim::Port& port, const HBA_WWN& name)
{
    return memcmp(name.wwn, port->wwpn, sizeof name.wwn) == 0;
}

extern "C" __attribute__((visibility("default"))) HBA_STATUS HBA_RegisterLibraryV2(HBA_ENTRYPOINTSV2* table)
{
    for (const auto& addEntries : entryFunctions())
        addEntries(*table);
    return HBA_STATUS_OK;
}
