// Finds a local port that can reach a given remote port, and remembers it for later calls.
#include <cstring>
#include <map>
#include <mutex>

#include "common/Bytes.h"
#include "common/ProcessWide.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/fabric/Fabric.h"

namespace {
struct RemotePort {
    std::mutex mutex;  // held while a thread searches, so that other threads wait for the result of this search
    int board = -1;    // the local port that can reach the remote port, or -1 if none has been found
};

struct RemotePorts {
    std::mutex mutex;
    std::map<uint64_t, RemotePort> ports;  // The key is the WWPN. Entries are never removed, so pointers stay valid.
};
}  // namespace

// After fork(), the child process starts with an empty map. It cannot use a copy of its parent's map, because another
// thread of the parent may have been changing the map during fork().
static ProcessWide<RemotePorts, AfterFork::Recreate> gRemotePorts;

enum class IfMissing { Add, ReturnNull };

// Finds the entry of a remote port. If there is no entry, adds one (IfMissing::Add) or returns null.
static RemotePort* findRemotePort(const uint8_t port[8], IfMissing ifMissing)
{
    auto& [mutex, ports] = gRemotePorts.get();
    const uint64_t name = loadBe<uint64_t>(port);
    std::lock_guard lock(mutex);
    return ifMissing == IfMissing::Add || ports.contains(name) ? &ports[name] : nullptr;
}

static bool isConnectedToRemotePort(int hbaIndex, int board, const uint8_t port[8])
{
    HBA_HANDLE handle;
    if (OpenLocalAdapter(hbaIndex, &handle) != RM_STATUS_OK)
        return false;
    const LocalAdapterHandle adapter(handle);
    const AdapterLock lock(board);
    if (!lock)
        return false;
    // The HBA API returns the attributes of a remote port only if the adapter is connected to this port.
    HBA_WWN name;
    memcpy(name.wwn, port, sizeof name.wwn);
    HBA_PORTATTRIBUTES attributes{};
    return readAndRefreshIfStale(handle, [&] { return HBA_GetPortAttributesByWWN(handle, name, &attributes); }) ==
           HBA_STATUS_OK;
}

static constexpr int NO_BOARD = -1;

// Returns the first board that can reach the remote port and is not `previousBoard`. Returns `previousBoard` if no
// other board can reach the port.
static int findBoardConnectedToPort(const uint8_t port[8], int previousBoard)
{
    const int adapters = int(GetNumberOfHbaAdapters());
    for (int index = 0; index < adapters; ++index) {
        const int board = RizHbaApiBrdNumToBrdNum(index);
        if (board >= 0 && board != previousBoard && isConnectedToRemotePort(index, board, port))
            return board;
    }
    return previousBoard;
}

// Returns the board number of a local port that can reach the remote port, or -1 if there is none.
int MapRemoteToLocalHba(const uint8_t port[8])
{
    if (!port)
        return NO_BOARD;
    RemotePort& remote = *findRemotePort(port, IfMissing::Add);
    std::lock_guard lock(remote.mutex);
    if (remote.board == NO_BOARD)
        remote.board = findBoardConnectedToPort(port, NO_BOARD);
    return remote.board;
}

// Searches for another local port that can reach the remote port. Returns its board number, or the previous one if
// there is no other local port.
int RemapRemoteToLocalHba(const uint8_t port[8])
{
    if (RemotePort* remote = port ? findRemotePort(port, IfMissing::ReturnNull) : nullptr) {
        std::lock_guard lock(remote->mutex);
        remote->board = findBoardConnectedToPort(port, remote->board);
    }
    // MapRemoteToLocalHba() returns the result of the search above. If the remote port had no entry, the search was
    // skipped, and MapRemoteToLocalHba() searches for a local port.
    return MapRemoteToLocalHba(port);
}
