// Sends CT requests to the fabric through local ports.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <set>
#include <string>
#include <vector>

#include "common/Bytes.h"
#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/fabric/CtMessage.h"
#include "rmapi/fabric/Fabric.h"

// ---- Sending a request through one port

static void convertPreambleByteOrder(void* message)
{
    convertCtByteOrder(message, CT_PREAMBLE_SIZE / sizeof(uint32_t));
}

static void traceMessage(const char* caller, const char* what, const void* message, uint32_t size)
{
    constexpr uint32_t MEDIUM_SIZE = 256;
    if (isTracing(TRACE_CT_MEDIUM | TRACE_CT_WHOLE))
        LogWords(LogFp, message, isTracing(TRACE_CT_WHOLE) ? size : std::min(size, MEDIUM_SIZE),
                 (std::string(caller) + ": CT " + what).c_str());
}

// Waits until no other process works with the port, for example to test it. Returns RM_STATUS_ERROR_HBA_BUSY if this
// takes too long. Releases the semaphore at once, so that other processes can use the port while the caller waits for a
// reply from the fabric.
static RM_STATUS waitUntilPortIsFree(const char* caller, int board)
{
    trace(TRACE_SEMAPHORE, "%s: (2) calling acquireHbaSemaphoreByBoardNumber..", caller);
    if (const AdapterLock lock(board); !lock) {
        trace(TRACE_SEMAPHORE, "%s: ERROR: could not acquire semaphore: board=%d", caller, board);
        return RM_STATUS_ERROR_HBA_BUSY;
    }
    trace(TRACE_SEMAPHORE, "%s: (3) calling releaseHbaSemaphoreByBoardNumber..", caller);
    return RM_STATUS_OK;
}

// Copies the request, converts the preamble of the copy to network byte order, and calls exchange(handle, copy, size).
// `exchange` sends the copy through the HBA API or the driver library, writes the reply into `reply`, and can change
// `replySize`.
template <typename Exchange>
static int sendCtRequestThroughPort(const char* caller, const void* request, uint32_t size, void* reply,
                                    uint32_t& replySize, int hbaIndex, int board, Exchange exchange)
{
    trace(TRACE_ENTRY, "%s:", caller);
    HBA_HANDLE handle;
    if (OpenLocalAdapter(hbaIndex, &handle) != RM_STATUS_OK)
        return RM_STATUS_ERROR_LINK_UNAVAILABLE;
    const LocalAdapterHandle adapter(handle);
    if (const RM_STATUS busy = waitUntilPortIsFree(caller, board))
        return int(busy);

    // CT messages are sent in whole words of 4 bytes.
    const size_t sizeInWholeWords = (size_t(size) + 3) & ~size_t(3);
    std::vector<uint8_t> message(sizeInWholeWords);
    memcpy(message.data(), request, size);
    convertPreambleByteOrder(message.data());
    traceMessage(caller, "Request", message.data(), uint32_t(message.size()));
    if (const int failed = exchange(handle, message.data(), uint32_t(message.size())))
        return failed;

    // The payload of a reject has no meaning, so only the preamble is logged.
    const bool isReject = parseCtPreamble(reply).command == CT_REJECT;
    traceMessage(caller, "Response", reply, isReject ? CT_PREAMBLE_SIZE : replySize);
    convertPreambleByteOrder(reply);
    return 0;
}

// The lower level ("Low") of IssueCtPassthruV2(): sends the request through one port, by the HBA API.
int IssueCtPassthruV2Low(HBA_NAME, const void* request, uint32_t size, void* reply, uint32_t replySize, int hbaIndex,
                         int board)
{
    const auto exchange = [&](HBA_HANDLE handle, void* message, uint32_t messageSize) {
        trace(TRACE_REMOTE, "IssueCtPassthruV2Low: calling HBA_SendCTPassThru..");
        const HBA_STATUS status = HBA_SendCTPassThru(handle, message, messageSize, reply, replySize);
        trace(TRACE_REMOTE, "IssueCtPassthruV2Low: HBA_SendCTPassThru: status=%x", status);
        return int(status);
    };
    return sendCtRequestThroughPort(__func__, request, size, reply, replySize, hbaIndex, board, exchange);
}

// The lower level ("Low") of IssueCtPassthruV3(): sends the request through one port, by the driver library.
int IssueCtPassthruV3Low(HBA_NAME, const void* request, uint32_t size, void* reply, uint32_t* replySize, int hbaIndex,
                         int board)
{
    const auto exchange = [&, capacity = *replySize](HBA_HANDLE, const void* message, uint32_t messageSize) {
        trace(TRACE_REMOTE, "IssueCtPassthruV3Low: calling SendCTPassThru..");
        const int status = SendCTPassThru(board, message, messageSize, reply, replySize);
        *replySize = std::min(*replySize, capacity);  // the driver library may report a longer reply than it has copied
        trace(TRACE_REMOTE, "IssueCtPassthruV3Low: SendCTPassThru: status=%x, board=%d", status, board);
        return status;
    };
    return sendCtRequestThroughPort(__func__, request, size, reply, *replySize, hbaIndex, board, exchange);
}

// ---- Finding ports

namespace {
// An open adapter of the HBA API. The object holds the semaphore of the port only while it reads attributes.
class OpenHbaAdapter {
public:
    OpenHbaAdapter(const char* caller, int hbaIndex)
        : m_caller(caller), m_hbaIndex(hbaIndex), m_board(RizHbaApiBrdNumToBrdNum(hbaIndex)), m_open(open())
    {
    }

    explicit operator bool() const { return bool(m_open); }
    int hbaIndex() const { return m_hbaIndex; }
    int board() const { return m_board; }

    // The next two functions return RM_STATUS_ERROR_HBA_BUSY if another process holds the semaphore of the port, and
    // otherwise the status of the HBA API.
    int readAdapterAttributes(HBA_ADAPTERATTRIBUTES& adapter) const
    {
        return readWithSemaphore([&] { return HBA_GetAdapterAttributes(m_open.handle(), &adapter); });
    }
    int readPortAttributes(uint32_t index, HBA_PORTATTRIBUTES& port) const
    {
        return readWithSemaphore([&] { return HBA_GetAdapterPortAttributes(m_open.handle(), index, &port); });
    }

private:
    HBA_HANDLE open() const
    {
        HBA_HANDLE handle = 0;
        if (m_board >= 0)
            OpenLocalAdapter(m_hbaIndex, &handle);
        return handle;
    }

    template <typename Read>
    int readWithSemaphore(Read read) const
    {
        trace(TRACE_SEMAPHORE, "%s: calling acquireHbaSemaphoreByBoardNumber..", m_caller);
        const AdapterLock lock(m_board);
        if (!lock) {
            trace(TRACE_SEMAPHORE, "%s: calling acquireHbaSemaphoreByBoardNumber failed..", m_caller);
            return RM_STATUS_ERROR_HBA_BUSY;
        }
        const HBA_STATUS status = readAndRefreshIfStale(m_open.handle(), read);
        trace(TRACE_SEMAPHORE, "%s: calling releaseHbaSemaphoreByBoardNumber..", m_caller);
        return int(status);
    }

    const char* m_caller;
    int m_hbaIndex;
    int m_board;
    LocalAdapterHandle m_open;
};
}  // namespace

static bool isConnectedToFabric(const HBA_PORTATTRIBUTES& port)
{
    return port.PortState == HBA_PORTSTATE_ONLINE && port.PortType == HBA_PORTTYPE_NPORT;
}

// ---- Sending a request through any port

// Sends the request until the fabric accepts it, but at most once for each port of the adapter that is connected to the
// fabric. HBA_SendCTPassThru() has no argument for the port, so the HBA API chooses the port each time.
static bool sendThroughAdapter(const OpenHbaAdapter& adapter, const void* request, uint32_t size, void* reply,
                               uint32_t replySize)
{
    HBA_ADAPTERATTRIBUTES attributes{};
    if (!adapter || adapter.readAdapterAttributes(attributes) != 0)
        return false;
    for (uint32_t index = 0; index < attributes.NumberOfPorts; ++index) {
        HBA_PORTATTRIBUTES port{};
        if (adapter.readPortAttributes(index, port) == 0 && isConnectedToFabric(port) &&
            IssueCtPassthruV2Low({}, request, size, reply, replySize, adapter.hbaIndex(), adapter.board()) == 0 &&
            loadLe<CtPreamble>(reply).command == CT_ACCEPT)
            return true;
    }
    return false;
}

using Clock = std::chrono::steady_clock;

// A slow adapter is tried only after all others, until this time. Otherwise, a caller that sends requests for many
// devices would wait for this adapter each time.
static std::atomic<Clock::time_point> gTryLastUntil[MAX_BOARDS];

namespace {
struct Candidate {
    bool isSlow;  // the first member, so that a sorted list ends with the slow adapters
    int hbaIndex, board;
    auto operator<=>(const Candidate&) const = default;
};
}  // namespace

static std::set<Candidate> listAdaptersWithSlowOnesLast()
{
    std::set<Candidate> candidates;
    for (int board = 0; board < int(RizGetDovoveBoardCount()); ++board)
        if (const int hbaIndex = RizBrdNumToHbaApiBrdNum(board); hbaIndex >= 0)
            candidates.insert({Clock::now() < gTryLastUntil[board].load(), hbaIndex, board});
    return candidates;
}

// If a program loads the HBA API library again, the HBA API returns no adapters until GetNumberOfHbaAdapters() has been
// called. This function calls it if the adapter is missing, and returns true in this case.
static bool countAdaptersIfMissingInHbaApi(int hbaIndex)
{
    char name[256];
    if (HBA_GetAdapterName(uint32_t(hbaIndex), name) == HBA_STATUS_OK)
        return false;
    GetNumberOfHbaAdapters();
    return true;
}

// Sends the request through one adapter after the other, until the fabric accepts it. All adapters are tried, so the
// port name in the first argument is not needed.
int IssueCtPassthruV2(HBA_NAME, const void* request, uint32_t size, void* reply, uint32_t replySize)
{
    constexpr std::chrono::seconds LONG_TIME{2}, LAST_PLACE_DURATION{60};
    trace(TRACE_ENTRY, "%s:", __func__);
    bool areAdaptersCounted = false;
    for (const auto& [isSlow, hbaIndex, board] : listAdaptersWithSlowOnesLast()) {
        if (!areAdaptersCounted)
            areAdaptersCounted = countAdaptersIfMissingInHbaApi(hbaIndex);
        const Clock::time_point begin = Clock::now();
        if (sendThroughAdapter(OpenHbaAdapter(__func__, hbaIndex), request, size, reply, replySize))
            return RM_STATUS_OK;
        if (const Clock::time_point end = Clock::now(); end - begin > LONG_TIME)
            gTryLastUntil[board] = end + LAST_PLACE_DURATION;
    }
    return RM_STATUS_ERROR_LINK_UNAVAILABLE;
}

// ---- Sending a request through the port with a given name

static int findBoardOfNode(const char* caller, const HBA_NAME& node)
{
    const int adapters = int(GetNumberOfHbaAdapters());
    for (int index = 0; index < adapters; ++index) {
        const OpenHbaAdapter adapter(caller, index);
        HBA_ADAPTERATTRIBUTES attributes{};
        if (adapter && adapter.readAdapterAttributes(attributes) == 0 && toHbaName(attributes.NodeWWN) == node)
            return adapter.board();
    }
    return -1;
}

// Sends a CT request to the fabric, through the local port whose port name or node name is `name`.
int IssueCtPassthruV3(HBA_NAME name, const void* request, uint32_t size, void* reply, uint32_t* replySize)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    int board = RizGetBoardNumber(&name);
    if (board < 0)
        board = findBoardOfNode(__func__, name);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    const int hbaIndex = RizBrdNumToHbaApiBrdNum(board);
    if (hbaIndex < 0)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    const OpenHbaAdapter adapter(__func__, hbaIndex);
    if (!adapter)
        return RM_STATUS_ERROR_INVALID_HANDLE;

    HBA_ADAPTERATTRIBUTES attributes{};
    if (const int failed = adapter.readAdapterAttributes(attributes))
        return failed;
    for (uint32_t index = 0; index < attributes.NumberOfPorts; ++index) {
        HBA_PORTATTRIBUTES port{};
        const int status = adapter.readPortAttributes(index, port);
        if (status == RM_STATUS_ERROR_HBA_BUSY)
            return status;
        if (status != 0 || (toHbaName(port.PortWWN) != name && toHbaName(port.NodeWWN) != name))
            continue;
        if (!isConnectedToFabric(port))
            return RM_STATUS_ERROR_LINK_DOWN;
        return IssueCtPassthruV3Low(name, request, size, reply, replySize, hbaIndex, board);
    }
    return RM_STATUS_ERROR_LINK_UNAVAILABLE;
}
