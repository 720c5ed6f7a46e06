// Which local port reaches a remote one.
#include <map>
#include <mutex>

#include "common/Bytes.h"
#include "common/ProcessWide.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/fabric/Fabric.h"

namespace {
struct RemotePort {
    std::mutex mutex;  // held during a search, so that two who look for one port do it one after the other
    int board = -1;
};

struct RemotePorts {
    std::mutex mutex;
    std::map<uint64_t, RemotePort> ports;  // which never leave it
};
}  // namespace

// A search opens adapters, so no fork waits for it.
static ProcessWide<RemotePorts, AfterFork::Recreate> gRemotePorts;

// Null for one that is not in it and is not to be added.
static RemotePort* findPort(const uint8_t port[8], bool add)
{
    auto& [mutex, ports] = gRemotePorts.get();
    const uint64_t name = loadBe<uint64_t>(port);
    std::lock_guard lock(mutex);
    return add || ports.contains(name) ? &ports[name] : nullptr;
}

static bool seesPort(int hbaIndex, int board, const uint8_t port[8])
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
    return readWithRefresh(handle, [&] { return HBA_GetPortAttributesByWWN(handle, name, &attributes); }) == HBA_STATUS_OK;
}

// The first board but the present one that sees the port, else the present one.
static int findOtherBoard(const uint8_t port[8], int present)
{
    const int adapters = int(GetNumberOfHbaAdapters());
    for (int index = 0; index < adapters; ++index) {
        const int board = RizHbaApiBrdNumToBrdNum(index);
        if (board >= 0 && board != present && seesPort(index, board, port))
            return board;
    }
    return present;
}

int MapRemoteToLocalHba(const uint8_t port[8])
{
    if (!port)
        return -1;
    RemotePort& remote = *findPort(port, true);
    std::lock_guard lock(remote.mutex);
    if (remote.board < 0)
        remote.board = findOtherBoard(port, remote.board);
    return remote.board;
}

int RemapRemoteToLocalHba(const uint8_t port[8])
{
    if (RemotePort* remote = port ? findPort(port, false) : nullptr) {
        std::lock_guard lock(remote->mutex);
        remote->board = findOtherBoard(port, remote->board);
    }
    return MapRemoteToLocalHba(port);
}
