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

// The SNIA library keeps its own number of this library in the upper half of a handle.
constexpr HBA_HANDLE LAST_HANDLE = 0xFFFF;

struct OpenAdapter {
    sim::Port* port;
    bool stale;
    bool isCounted;
    unsigned opens = 1;
};

using OpenAdapters = std::map<HBA_HANDLE, OpenAdapter>;

// Threads may outlive main, so the map is never destroyed; it is empty when the library is freed.
alignas(OpenAdapters) char g_place[sizeof(OpenAdapters)];
OpenAdapters& g_open = *new (g_place) OpenAdapters;

std::mutex g_mutex;
void unlock()
{
    g_mutex.unlock();
}
const int g_forkGuard = pthread_atfork([] { g_mutex.lock(); }, unlock, unlock);

std::vector<void (*)(HBA_ENTRYPOINTSV2&)>& subjects()
{
    static std::vector<void (*)(HBA_ENTRYPOINTSV2&)> all;
    return all;
}

// Changes an open adapter, or only looks at it; false for a handle that is not open.
bool withHandle(HBA_HANDLE handle, const std::function<void(OpenAdapter& adapter)>& use)
{
    std::lock_guard lock(g_mutex);
    const auto found = g_open.find(handle);
    if (found == g_open.end())
        return false;
    use(found->second);
    return true;
}

sim::Port* adapterAt(HBA_UINT32 index)
{
    sim::Store* store = sim::Store::get();
    return store && index < sim::MAX_PORTS ? store->findPortByHbaIndex(static_cast<int>(index)) : nullptr;
}

std::string nameOf(const sim::Port& port)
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
    g_open.clear();
    return HBA_STATUS_OK;
}

HBA_UINT32 getNumberOfAdapters()
{
    HBA_UINT32 count = 0;
    while (adapterAt(count))
        ++count;
    return count;
}

HBA_STATUS getAdapterName(HBA_UINT32 index, char* name)
{
    const sim::Port* port = adapterAt(index);
    if (!port)
        return HBA_STATUS_ERROR_ILLEGAL_INDEX;
    sim::Fault fault;
    if (sim::applyFaultBeforeCall((*port)->board, "HBA_GetAdapterName", -1, fault) && !fault.takesEffect)
        return static_cast<HBA_STATUS>(fault.result);
    strcpy(name, nameOf(*port).c_str());  // callers have 256 bytes, a model at most 63
    return HBA_STATUS_OK;
}

HBA_HANDLE openAdapter(char* name)
{
    const char* number = strrchr(name, '-');
    sim::Port* port = number ? adapterAt(static_cast<HBA_UINT32>(atoi(number + 1))) : nullptr;
    if (!port || nameOf(*port) != name)
        return HBA_HANDLE_INVALID;
    sim::Fault fault;
    if (sim::applyFaultBeforeCall((*port)->board, "HBA_OpenAdapter", -1, fault) && !fault.takesEffect)
        return HBA_HANDLE_INVALID;

    // Makers' libraries differ. Usually one that is open has the same handle again here, and the first close ends it;
    // "counted" ends it when it was closed as often as opened. "own": each open has a handle of its own.
    const std::string handles = port->setting("hba.handles");
    std::lock_guard lock(g_mutex);
    for (auto& [taken, adapter] : g_open)
        if (adapter.port == port && handles != "own") {
            ++adapter.opens;
            return taken;
        }
    HBA_HANDLE handle = 1;
    for (const auto& [taken, adapter] : g_open) {
        if (taken != handle)
            break;
        ++handle;
    }
    if (handle > LAST_HANDLE)
        return HBA_HANDLE_INVALID;
    g_open[handle] = {port, false, handles == "counted"};
    return handle;
}

void closeAdapter(HBA_HANDLE handle)
{
    std::lock_guard lock(g_mutex);
    const auto found = g_open.find(handle);
    if (found != g_open.end() && (!found->second.isCounted || --found->second.opens == 0))
        g_open.erase(found);
}

void refreshInformation(HBA_HANDLE handle)
{
    int board = -1;
    if (!withHandle(handle, [&](OpenAdapter& adapter) { board = (*adapter.port)->board; }))
        return;
    sim::Fault fault;
    if (!sim::applyFaultBeforeCall(board, "HBA_RefreshInformation", -1, fault) || fault.takesEffect)
        withHandle(handle, [](OpenAdapter& adapter) { adapter.stale = false; });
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

Entries::Entries(void (*enter)(HBA_ENTRYPOINTSV2& table))
{
    subjects().push_back(enter);
}

HBA_STATUS runOnAdapter(HBA_HANDLE handle, const char* call, const std::function<HBA_STATUS(sim::Port& port)>& answer)
{
    sim::Port* port = nullptr;
    if (!withHandle(handle, [&](OpenAdapter& adapter) { port = adapter.port; }))
        return HBA_STATUS_ERROR_INVALID_HANDLE;

    sim::Fault fault;
    const bool failing = sim::applyFaultBeforeCall((*port)->board, call, -1, fault);
    bool stale = false;
    withHandle(handle, [&](OpenAdapter& adapter) {
        if (failing && fault.result == HBA_STATUS_ERROR_STALE_DATA)
            adapter.stale = true;
        stale = adapter.stale;
    });
    if (stale && !failing)
        return HBA_STATUS_ERROR_STALE_DATA;
    if (failing && !fault.takesEffect)
        return static_cast<HBA_STATUS>(fault.result);

    std::unique_lock lock(*port);
    const HBA_STATUS status = answer(*port);
    lock.unlock();
    sim::applyFaultAfterCall(fault);
    return failing ? static_cast<HBA_STATUS>(fault.result) : status;
}

HBA_STATUS runOnPort(HBA_HANDLE handle, const HBA_WWN& name, const char* call,
                     const std::function<HBA_STATUS(sim::Port& port)>& answer)
{
    return runOnAdapter(handle, call, [&](sim::Port& port) -> HBA_STATUS {
        return isPortName(port, name) ? answer(port) : HBA_STATUS_ERROR_ILLEGAL_WWN;
    });
}

bool isPortName(const sim::Port& port, const HBA_WWN& name)
{
    return memcmp(name.wwn, port->wwpn, sizeof name.wwn) == 0;
}

extern "C" __attribute__((visibility("default"))) HBA_STATUS HBA_RegisterLibraryV2(HBA_ENTRYPOINTSV2* table)
{
    for (const auto& enter : subjects())
        enter(*table);
    return HBA_STATUS_OK;
}
