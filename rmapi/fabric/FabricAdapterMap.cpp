// Finds the local ports that can reach a remote port, and remembers them.
#include <map>
#include <mutex>

#include "common/Bytes.h"
#include "common/ProcessWide.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/fabric/Fabric.h"

namespace {
struct RemotePort {
    std::mutex mutex;  // held during a search, so that a second thread waits and then uses its result
    int board = -1;
};

struct RemotePorts {
    std::mutex mutex;
    std::map<uint64_t, RemotePort> ports;  // entries are never removed
};
}  // namespace

// A search opens adapters and can take long. Therefore fork() does not wait for the mutex, and the child starts with an
// empty map.
static ProcessWide<RemotePorts, AfterFork::Recreate> gRemotePorts;

// Finds the entry of a remote port. If there is none, adds it, or returns null if "add" is false.
static RemotePort* findOrAddPort(const uint8_t port[8], bool add)
{
    auto& [mutex, ports] = gRemotePorts.get();
    const uint64_t name = loadBe<uint64_t>(port);
    std::lock_guard lock(mutex);
    return add || ports.contains(name) ? &ports[name] : nullptr;
}

static bool canReachPort(int hbaIndex, int board, const uint8_t port[8])
{
    HBA_HANDLE handle;
    if (OpenLocalAdapter(hbaIndex, &handle) != RM_STATUS_OK)
        return false;
    const LocalAdapterHandle adapter(handle);
    const AdapterLock lock(board);
    if (!lock)
        return false;
    const HBA_WWN name = loadLe<HBA_WWN>(port);
    HBA_PORTATTRIBUTES attributes{};
    return readWithRefresh(handle, [&] { return HBA_GetPortAttributesByWWN(handle, name, &attributes); }) ==
           HBA_STATUS_OK;
}

// Returns the first board that can reach the port, except for the present one. Returns the present board if there is no
// other.
static int findOtherBoard(const uint8_t port[8], int present)
{
    const int adapters = int(GetNumberOfHbaAdapters());
    for (int index = 0; index < adapters; ++index) {
        const int board = RizHbaApiBrdNumToBrdNum(index);
        if (board >= 0 && board != present && canReachPort(index, board, port))
            return board;
    }
    return present;
}

int MapRemoteToLocalHba(const uint8_t port[8])
{
    if (!port)
        return -1;
    RemotePort& remote = *findOrAddPort(port, true);
    std::lock_guard lock(remote.mutex);
    if (remote.board < 0)
        remote.board = findOtherBoard(port, remote.board);
    return remote.board;
}

int RemapRemoteToLocalHba(const uint8_t port[8])
{
    if (RemotePort* remote = port ? findOrAddPort(port, false) : nullptr) {
        std::lock_guard lock(remote->mutex);
        remote->board = findOtherBoard(port, remote->board);
    }
    return MapRemoteToLocalHba(port);
}
