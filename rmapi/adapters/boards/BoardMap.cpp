#include "rmapi/adapters/boards/BoardMap.h"

#include <pthread.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>
#include <mutex>
#include <new>
#include <span>
#include <utility>
#include <vector>

#include "common/Bytes.h"
#include "common/Log.h"
#include "common/ProcessWide.h"
#include "common/Settings.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/NumberOwners.h"
#include "rmapi/adapters/boards/Sysfs.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/inventory/FeatureLog.h"
#include "rmapi/adapters/inventory/Inventory.h"

BoardMapEntry _gBoardNumberMap[MAX_BOARDS];
uint32_t _gBoardMapCount;
int boardMapInitialized;
KdlAdapter adapters[MAX_BOARDS];
static CachedValue<uint32_t> families[MAX_BOARDS];

static std::mutex issueMgmtCmdMutex;    // held while an adapter of the HBA API is opened or closed
static std::mutex getNumAdaptersMutex;  // held while the adapters of the HBA API are counted

// A thread can hold these mutexes for a long time if an adapter does not reply. So fork() does not wait for the
// mutexes, and the child process creates new mutexes.
static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] {
    new (&issueMgmtCmdMutex) std::mutex;
    new (&getNumAdaptersMutex) std::mutex;
});

BoardPciInfo getBoardPciInfo(int board)
{
    // The field pciSlot contains the slot in its bits 0 to 4, and the function in its bits 5 to 7.
    constexpr uint32_t SLOT_MASK = 0x1F, FUNCTION_MASK = 0x7;
    if (board < 0 || board >= MAX_BOARDS)
        return {};
    const KdlAdapter& entry = adapters[board];
    return {
        .device = uint16_t(entry.pciId >> 16),
        .vendor = uint16_t(entry.pciId),
        .bus = entry.pciBus,
        .slot = uint8_t(entry.pciSlot & SLOT_MASK),
        .function = uint8_t(entry.pciSlot >> 5 & FUNCTION_MASK),
    };
}

static bool isInBoardMap(int board)
{
    return board >= 0 && uint32_t(board) < _gBoardMapCount;
}

// ---- Adapters of the HBA API

uint32_t GetNumberOfHbaAdapters()
{
    // HBA_GetNumberOfAdapters() can also add adapters to the list of the HBA API.
    std::lock_guard lock(getNumAdaptersMutex);
    return HBA_GetNumberOfAdapters();
}

namespace {
struct OpenCounts {
    unsigned users = 0;      // users that have not closed the handle yet
    unsigned openCalls = 0;  // successful open calls since the handle was last closed for all users
};
}  // namespace

// Counts the users of each handle. issueMgmtCmdMutex guards this map.
//
// HBA_OpenAdapter() can return the same handle several times. Some vendor libraries make it invalid at the first close
// call, others expect one close call for each open call. So only the last user closes the handle, as often as it was
// opened.
//
// A forked child starts with an empty map, because it must not close the handles of its parent.
static ProcessWide<std::map<HBA_HANDLE, OpenCounts>, AfterFork::Recreate> gOpenCounts;

int OpenLocalAdapter(int hbaIndex, HBA_HANDLE* handle)
{
    char name[256] = "";
    std::lock_guard lock(issueMgmtCmdMutex);
    *handle = 0;
    if (HBA_GetAdapterName(uint32_t(hbaIndex), name) == HBA_STATUS_OK) {
        *handle = HBA_OpenAdapter(name);
        if (*handle) {
            // HBA_OpenAdapter() can return the same handle to several users. CloseLocalAdapter() decreases the number
            // of users. After the last user, it closes the handle as often as it was opened.
            OpenCounts& counts = gOpenCounts.get()[*handle];
            ++counts.users;
            ++counts.openCalls;
        }
        trace(TRACE_SEMAPHORE, "OpenLocalAdapter: adapterName: %s, adapterHandle: %x", name, *handle);
    }
    return *handle ? RM_STATUS_OK : RM_STATUS_ERROR_INVALID_HANDLE;
}

int CloseLocalAdapter(HBA_HANDLE handle)
{
    // Several users can have the same handle. Only the last of them closes the handle, as often as it was opened.
    std::lock_guard lock(issueMgmtCmdMutex);
    auto& openCounts = gOpenCounts.get();
    unsigned closeCalls = 1;
    if (const auto counts = openCounts.find(handle); counts != openCounts.end()) {
        --counts->second.users;
        if (counts->second.users > 0)
            return RM_STATUS_OK;
        closeCalls = counts->second.openCalls;
        openCounts.erase(counts);
    }
    for (; closeCalls > 0; --closeCalls)
        HBA_CloseAdapter(handle);
    return RM_STATUS_OK;
}

static bool readAdapterAttributes(HBA_HANDLE handle, HBA_ADAPTERATTRIBUTES& attributes)
{
    attributes = {};
    return readAndRefreshIfStale(handle, [&] { return HBA_GetAdapterAttributes(handle, &attributes); }) ==
           HBA_STATUS_OK;
}

static HBA_HANDLE openAdapterByNodeName(const HBA_NAME& node)
{
    const int count = int(GetNumberOfHbaAdapters());
    for (int index = 0; index < count; ++index) {
        const int board = RizHbaApiBrdNumToBrdNum(index);
        HBA_HANDLE handle = 0;
        if (board < 0 || OpenLocalAdapter(index, &handle) != RM_STATUS_OK)
            continue;
        HBA_ADAPTERATTRIBUTES attributes;
        if (AdapterLock lock(board);
            lock && readAdapterAttributes(handle, attributes) && toHbaName(attributes.NodeWWN) == node)
            return handle;
        CloseLocalAdapter(handle);
    }
    return 0;
}

// Opens an adapter in the HBA API, and returns its handle. If `mode` is FIND_BY_PORT_NAME, `name` is a port name.
// Otherwise it is a node name.
HBA_HANDLE findHbaByWwn(const HBA_NAME* name, int mode)
{
    if (!name)
        return 0;
    if (mode != FIND_BY_PORT_NAME)
        return openAdapterByNodeName(*name);
    HBA_HANDLE handle = 0;
    const int index = RizGetHbaApiBoardNumber(name);
    if (index >= 0)
        OpenLocalAdapter(index, &handle);
    return handle;
}

// In spite of its name, this function returns an open handle, which the caller must close.
HBA_HANDLE RizHbaNameToHbaApiBrdNum(const HBA_NAME* port)
{
    constexpr HBA_HANDLE NO_HANDLE = 0;
    const HBA_HANDLE handle = findHbaByWwn(port);
    if (handle || !port)
        return handle;
    // The HBA API does not list the NIC and iSCSI functions of converged adapters. So open the FCoE port of the same
    // adapter.
    HBA_NAME fcoePort;
    return RizGetFcoeWwpn(*port, &fcoePort) == RM_STATUS_OK ? findHbaByWwn(&fcoePort) : NO_HANDLE;
}

// ---- Building the map

// Calls read() until it returns true, but at most three times. read() must return true when it has read all data.
template <typename Read>
static void readWithRetries(Read read)
{
    constexpr int TRIES = 3;
    constexpr uint32_t PAUSE = 100'000;  // in microseconds
    for (int i = 1; !read() && i < TRIES; ++i)
        riz_usleep(PAUSE);
}

namespace {
// A port as the HBA API lists it.
struct ListedPort {
    int index;
    bool hasAdapterName = false;  // the HBA API reports a name, without which the adapter cannot be opened
    HBA_NAME wwpn{};              // zero if it could not be read
    bool hasAttributes = false;   // serialNumber was read; it is empty if the adapter has none
    bool isComplete = false;      // all data of the port were read
    char serialNumber[64] = "";
};
}  // namespace

static ListedPort readPortFromHbaApi(int index)
{
    constexpr HBA_UINT32 FIRST_PORT = 0;  // each adapter of the HBA API has exactly one port
    ListedPort listed{index};
    HBA_HANDLE handle = 0;
    char name[256] = "";  // not needed, but only an adapter with a name can be opened
    listed.hasAdapterName = HBA_GetAdapterName(uint32_t(index), name) == HBA_STATUS_OK;
    if (!listed.hasAdapterName || OpenLocalAdapter(index, &handle) != RM_STATUS_OK)
        return listed;
    const LocalAdapterHandle open(handle);
    HBA_PORTATTRIBUTES port{};
    if (readAndRefreshIfStale(handle, [&] { return HBA_GetAdapterPortAttributes(handle, FIRST_PORT, &port); }) !=
        HBA_STATUS_OK)
        return listed;
    listed.wwpn = toHbaName(port.PortWWN);
    HBA_ADAPTERATTRIBUTES adapter;
    listed.hasAttributes = readAdapterAttributes(handle, adapter);
    // A missing name can be a temporary failure. Then readPortsFromHbaApi() reads the port again.
    listed.isComplete =
        listed.hasAttributes && !(listed.wwpn == HBA_NAME{}) && !(toHbaName(adapter.NodeWWN) == HBA_NAME{});
    copyText(listed.serialNumber, adapter.SerialNumber);
    return listed;
}

// Reads all ports that the HBA API lists. If an entry has no adapter name, the next call of GetNumberOfHbaAdapters()
// adds a new entry for the same adapter. So a second attempt helps.
static std::vector<ListedPort> readPortsFromHbaApi()
{
    std::vector<ListedPort> ports;
    readWithRetries([&] {
        bool hasReadAll = true;
        const auto count = int(GetNumberOfHbaAdapters());
        for (int index = 0; index < count; ++index) {
            if (index == int(ports.size()))  // a new entry
                ports.push_back(readPortFromHbaApi(index));
            else if (ports[index].hasAdapterName && !ports[index].isComplete)
                ports[index] = readPortFromHbaApi(index);
            else  // the entry is complete, or will never get a name
                continue;
            hasReadAll &= ports[index].isComplete;
        }
        return hasReadAll;
    });
    return ports;
}

static void readPortNames(std::span<BoardMapEntry> boards)
{
    readWithRetries([&] {
        bool hasReadAll = true;
        for (size_t board = 0; board < boards.size(); ++board) {
            HBA_NAME& port = boards[board].wwpn;
            const bool wasReadBefore = !(port == HBA_NAME{});
            hasReadAll &= wasReadBefore || readPortWwn(int(board), port) == KDL_OK;
        }
        return hasReadAll;
    });
}

// Finds the board's port in the list of the HBA API by its WWPN, and copies the index and the serial number of the port
// into the board map.
static void copyHbaApiIndexAndSerialNumberToBoard(BoardMapEntry& board, const std::vector<ListedPort>& ports)
{
    const auto port = std::ranges::find_if(
        ports, [&](const ListedPort& candidate) { return candidate.hasAttributes && candidate.wwpn == board.wwpn; });
    if (port == ports.end() || board.wwpn == HBA_NAME{})
        return;
    board.hbaapi_boardNumber = port->index;
    copyText(board.serial_number, port->serialNumber);
}

RM_STATUS loadHbaLibrary()
{
    // HBA_LoadLibrary() fails if it has already been called in this process. If the HBA API lists no adapters, that
    // earlier call may have failed. HBA_FreeLibrary() makes a new attempt possible.
    if (GetNumberOfHbaAdapters() > 0)
        return RM_STATUS_OK;
    HBA_FreeLibrary();
    return HBA_LoadLibrary() == HBA_STATUS_OK ? RM_STATUS_OK : RM_STATUS_ERROR;
}

int readAndCountAdapters()
{
    int count = 0;
    readWithRetries([&] {
        count = InitDiagEnv(adapters);
        return count >= 0;
    });
    if (count >= 0)  // remove old entries of adapters that no longer exist
        std::fill(adapters + std::min(count, MAX_BOARDS), std::end(adapters), KdlAdapter{});
    // The flags of each adapter also contain the byte order of the host. Without an adapter, use little-endian.
    const uint32_t flags = adapters[0].flags;
    if (count <= 0 || flags & KDL_HOST_X86)
        gHostEndian = 0;
    else if (flags & KDL_HOST_BIG_ENDIAN)
        gHostEndian = 1;
    return count;
}

RM_STATUS RizInitBoardMap(int count)
{
    if (_gBoardMapCount != 0)
        return RM_STATUS_OK;
    const uint64_t events = countDeviceEvents();  // counted first, so that later changes of the ports are noticed
    std::ranges::fill(_gBoardNumberMap, BoardMapEntry{});
    std::ranges::for_each(families, &CachedValue<uint32_t>::clear);
    const std::span boards(_gBoardNumberMap, size_t(std::clamp(count, 0, MAX_BOARDS)));
    readPortNames(boards);
    const std::vector<ListedPort> ports = readPortsFromHbaApi();
    for (BoardMapEntry& board : boards) {
        board.hbaapi_boardNumber = -1;
        copyHbaApiIndexAndSerialNumberToBoard(board, ports);
    }
    storePortsForLaterBoardChecks(events);
    // Set the count last, because other threads treat the map as empty while its count is 0. Otherwise they could build
    // the inventory from an incomplete map.
    _gBoardMapCount = uint32_t(boards.size());
    boardMapInitialized = 1;
    constexpr uint8_t KEEP_EXISTING_CONVERGED_LIST = 0;
    return RizInitCNAMgmt(KEEP_EXISTING_CONVERGED_LIST);
}

void RizResetBoardMap()
{
    _gBoardMapCount = 0;
    RizClearCNAMgmt();  // clears the inventory, which was built from the board map
}

// Clears the board map in a forked child. Unlike RizClearCNAMgmt(), discardInventoryAfterFork() does not lock or delete
// the inventory, because threads of the parent process may have been changing it during fork().
void discardBoardMapAfterFork()
{
    _gBoardMapCount = 0;
    discardInventoryAfterFork();
}

int createHbaSemaphore(int)
{
    trace(TRACE_SEMAPHORE, "EPT: createHbaSemaphore:");
    std::vector<SemaphorePort> ports;
    for (int board = 0; isInBoardMap(board); ++board) {
        const BoardPciInfo pci = getBoardPciInfo(board);
        if (const BoardMapEntry& port = _gBoardNumberMap[board]; !(port.wwpn == HBA_NAME{}))
            ports.push_back({.name = port.wwpn,
                             .serialNumber = port.serial_number,
                             .board = board,
                             .isBoardUnchanged = verifyBoardIsStillSamePort,
                             .pciLocation = pci.bus << 8 | pci.slot});
    }
    const RM_STATUS status = openSemaphoresOfPorts(ports);
    trace(TRACE_SEMAPHORE, "createHbaSemaphore exit: total Adapter count = %zu", ports.size());
    return int(status);
}

// ---- Lookups

// Finds the function of a converged adapter that has this board number. Returns false for numbers below MAX_BOARDS,
// which belong to the ports in the board map.
static bool findConvergedFunction(int board, HBA_NAME& function)
{
    return board >= MAX_BOARDS && RizGetCNAHbaName(board, &function) == RM_STATUS_OK;
}

static int findBoardByWwpn(const HBA_NAME* port)
{
    if (!port || *port == HBA_NAME{})  // boards whose name could not be read have the name zero in the board map
        return -1;
    for (int board = 0; isInBoardMap(board); ++board)
        if (_gBoardNumberMap[board].wwpn == *port)
            return verifyBoardIsStillSamePort(board) ? board
                                                     : -1;  // the driver may have given the number to another port
    return -1;
}

uint32_t RizGetDovoveBoardCount()
{
    return _gBoardMapCount;
}

int RizGetBoardNumber(const HBA_NAME* port)
{
    const int board = findBoardByWwpn(port);
    if (board >= 0 || !port)
        return board;
    uint32_t convergedBoard = 0;  // the board number of a function of a converged adapter
    if (!hasFeature(*port, FEATURE_CNA) || RizGetCNABoardNum(*port, &convergedBoard) != RM_STATUS_OK)
        return board;
    return int(convergedBoard);
}

int RizGetWwpn(int board, HBA_NAME* port)
{
    if (board >= MAX_BOARDS)  // the number of a function of a converged adapter
        return int(RizGetCNAHbaName(board, port));
    if (!isInBoardMap(board))
        return RM_STATUS_ERROR;
    *port = _gBoardNumberMap[board].wwpn;
    return RM_STATUS_OK;
}

// Returns the index of the port in the HBA API, or -1.
int RizGetHbaApiBoardNumber(const HBA_NAME* port)
{
    return RizBrdNumToHbaApiBrdNum(findBoardByWwpn(port));
}

int RizBrdNumToHbaApiBrdNum(int board)
{
    return isInBoardMap(board) ? _gBoardNumberMap[board].hbaapi_boardNumber : -1;
}

int RizHbaApiBrdNumToBrdNum(int hbaIndex)
{
    for (int board = 0; isInBoardMap(board); ++board)
        if (_gBoardNumberMap[board].hbaapi_boardNumber == hbaIndex)
            return board;
    return -1;
}

ReadResult<uint32_t> getOrReadAdapterFamily(int board)
{
    if (!isInBoardMap(board))
        return {nullptr, RM_STATUS_ERROR_NOT_DOVOVE_PORT};
    return families[board].getOrRead([=](uint32_t& family) { return readFamily(board, family); });
}

uint32_t AdapterFamily(int board)
{
    if (isInBoardMap(board)) {
        const ReadResult<uint32_t> result = getOrReadAdapterFamily(board);
        return result ? *result : 0;
    }
    // Functions of converged adapters are not in the board map.
    HBA_NAME function;
    uint32_t family = 0;
    if (!findConvergedFunction(board, function) || RizGetCNAAttrInt32(function, FamilyCode, &family) != RM_STATUS_OK)
        return 0;
    return family;
}

RM_STATUS GetSerialNumUsingBoardNum(int board, char serial[64])
{
    if (!serial)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (!boardMapInitialized)
        return RM_STATUS_ERROR;
    if (!isInBoardMap(board))
        return RM_STATUS_ERROR_INVALID_ARG;
    memcpy(serial, _gBoardNumberMap[board].serial_number, sizeof BoardMapEntry::serial_number);
    return RM_STATUS_OK;
}

// ---- Counts and lists

static uint32_t countConvergedFunctions()
{
    uint32_t count = 0;
    RizGetCNABoardCount(&count);  // returns an error even if the count is correct, so ignore the status
    return count;
}

uint32_t GetLocalDovovePortCount()
{
    return _gBoardMapCount + countConvergedFunctions();
}

RM_STATUS GetAllLocalHBAInstances(uint32_t* count, uint32_t* boards)
{
    constexpr int MAX_BOARD_NUMBER = 9999;
    if (!count || !boards)
        return RM_STATUS_ERROR;
    const uint32_t total = GetLocalDovovePortCount();
    const uint32_t capacity = std::exchange(*count, total);
    if (capacity < total)
        return RM_STATUS_ERROR_MORE_DATA;
    // The board numbers are not contiguous, so try all of them.
    HBA_NAME name;
    uint32_t found = 0;
    for (int board = 0; found < total && board <= MAX_BOARD_NUMBER; ++board)
        if (RizGetWwpn(board, &name) == RM_STATUS_OK)
            boards[found++] = uint32_t(board);
    return RM_STATUS_OK;
}

uint32_t PrintRizBoardTable()
{
    if (!boardMapInitialized) {
        printf("The board map is empty.");
        return 0;
    }
    printf("_gBoardNumberMap[%d]:\n", _gBoardMapCount);
    for (int i = 0; isInBoardMap(i); ++i) {
        const BoardMapEntry& entry = _gBoardNumberMap[i];
        printf("\t_gBoardNumberMap[%d]:\n", i);
        printf("\t\tDovove board # = %d\n", i);
        printf("\t\t_gBoardNumberMap[%d].hbaapi_boardNumber = %d\n", i, entry.hbaapi_boardNumber);
        printf("\t\t_gBoardNumberMap[%d].wwpn = %s\n", i, Convert::toString(&entry.wwpn).c_str());
        printf("\t\t_gBoardNumberMap[%d].adapter_family = %d\n", i, AdapterFamily(i));
        printf("\t\t_gBoardNumberMap[%d].target_mode = %d\n", i, entry.target_mode);
    }
    return _gBoardMapCount;
}
