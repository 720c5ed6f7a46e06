// Names for virtual ports that the adapter generates. Its configuration region 18 holds the counter:
//
//    0  port name   both as two numbers of 32 bits, the least significant byte first
//    8  node name
//   16  u16 next index, 1 to 255
#include <chrono>
#include <string_view>

#include "common/HexText.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/config/vports/VirtualPorts.h"

namespace {

struct Counter {
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    uint16_t nextIndex;
    uint16_t reserved;
};
static_assert(sizeof(Counter) == 20);

}  // namespace

constexpr int REGION_AUTOGEN = 18;
constexpr uint16_t FIRST_INDEX = 1, LAST_INDEX = 255;

void SwapWWN(HBA_NAME* name)
{
    if (name)
        *name = convertWwnByteOrder(false, name);
}

// ---- The region

static Counter turned(Counter counter)
{
    SwapWWN(&counter.wwpn);
    SwapWWN(&counter.wwnn);
    return counter;
}

static void traceCounter(const Counter& counter, const char* call = __builtin_FUNCTION())
{
    trace(TRACE_DETAIL, "%s, WWPN %s, WWNN %s, next index %d", call, formatWwn(counter.wwpn).c_str(),
          formatWwn(counter.wwnn).c_str(), counter.nextIndex);
}

// The way to a region of SLI-4 adapters.
static RM_STATUS dumpRegion(int board, int region, uint32_t, uint32_t* length, void* content)
{
    constexpr int NEVER_WRITTEN = 4, NO_CONTENT = 5;
    switch (KDL_IssueDumpMBox(board, KDL_DUMP_REGION, 0, uint32_t(region), 0, content, length)) {
        case KDL_OK:
            return RM_STATUS_OK;
        case NEVER_WRITTEN:
            return RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
        case NO_CONTENT:
            return RM_STATUS_ERROR_REGION_UNREADABLE;
        default:
            return RM_STATUS_ERROR;
    }
}

// 217 when it was never written, else 0 or 232.
static RM_STATUS readCounter(int board, Counter& counter)
{
    const bool sli4 = RizIsSli4(board);
    Counter stored;
    const RM_STATUS status = readWholeRegion(board, REGION_AUTOGEN, &stored, sizeof stored, sizeof stored,
                                             sli4 ? dumpRegion : BFS_ReadConfigRegion);
    if (status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED || (sli4 && status == RM_STATUS_ERROR_NOT_SUPPORTED))
        return RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
    if (status != RM_STATUS_OK)
        return RM_STATUS_ERROR_READ_AUTOGEN_REGION;
    counter = turned(stored);
    return RM_STATUS_OK;
}

static bool writeCounter(int board, const Counter& counter)
{
    const Counter stored = turned(counter);
    if (!RizIsSli4(board))
        return BFS_WriteConfigRegion(board, REGION_AUTOGEN, sizeof stored, &stored) == RM_STATUS_OK;
    uint32_t result = 0;
    return KDL_IssueUpdateCfgMBox(board, KDL_REGION_WRITE, REGION_AUTOGEN, &stored, sizeof stored, &result) == KDL_OK;
}

RM_STATUS VPAutoGenRegionInitialize(int board)
{
    HBA_NAME wwpn{}, wwnn{};
    if (const RM_STATUS failed = ReadAdapterWWN(board, RIZ_READ_WWN_DEFAULT, &wwpn, &wwnn)) {
        trace(TRACE_DETAIL, "VPAutoGenRegionInitialize, ReadAdapterWWN Error %d ", failed);
        return RM_STATUS_ERROR_READ_AUTOGEN_REGION;
    }
    const Counter counter{wwnn, wwnn, FIRST_INDEX, 0};
    traceCounter(counter);
    if (writeCounter(board, counter))
        return RM_STATUS_OK;
    trace(TRACE_DETAIL, "VPAutoGenRegionInitialize, Error writing the region");
    return RM_STATUS_ERROR_WRITE_AUTOGEN_REGION;
}

// ---- The next names

RM_STATUS VPAutoGenGetNext(HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn)
{
    int board;
    if (const RM_STATUS failed = findVportBoard(port, wwpn && wwnn, board))
        return failed;
    Counter counter;
    RM_STATUS status = readCounter(board, counter);
    if (status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED) {
        if (VPAutoGenRegionInitialize(board) != RM_STATUS_OK)
            return RM_STATUS_ERROR_WRITE_AUTOGEN_REGION;
        status = readCounter(board, counter);
    }
    if (status != RM_STATUS_OK)
        return RM_STATUS_ERROR_READ_AUTOGEN_REGION;
    traceCounter(counter);
    if (counter.nextIndex > LAST_INDEX)
        return RM_STATUS_ERROR_AUTOGEN_VPORTS_FULL;
    *wwpn = counter.wwpn;
    wwpn->wwn[1] = uint8_t(counter.nextIndex);
    *wwnn = counter.wwnn;
    return RM_STATUS_OK;
}

static RM_STATUS advanceCounter(int board)
{
    constexpr int RETRIES = 3;
    Counter counter;
    if (readCounter(board, counter) != RM_STATUS_OK)
        return RM_STATUS_ERROR_READ_AUTOGEN_REGION;
    ++counter.nextIndex;
    traceCounter(counter, "VPAutoGenCreate");
    if (writeCounter(board, counter))
        return RM_STATUS_OK;
    for (int retry = 0; retry < RETRIES; ++retry) {
        if (writeCounter(board, counter))
            return RM_STATUS_OK;
        trace(TRACE_DETAIL, "VPAutoGenCreate, Retrying %s %d...\n",
              RizIsSli4(board) ? "KDL_IssueUpdateCfgMBox" : "BFS_WriteConfigRegion", retry);
    }
    trace(TRACE_DETAIL, "VPAutoGenCreate, Error writing the region");
    return RM_STATUS_ERROR_WRITE_AUTOGEN_REGION;
}

// Of a port that could not be counted: its names would be given again. An adapter that is silent, or whose link is not
// back yet, gets some seconds.
static void takeBack(HBA_NAME port, HBA_NAME created)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(9);
    RM_STATUS status;
    while ((status = VPDelete(port, created)) == RM_STATUS_ERROR || status == RM_STATUS_ERROR_VPORT_LINK_DOWN) {
        if (std::chrono::steady_clock::now() >= end)
            return;
        riz_usleep(ONE_SECOND);
    }
}

// 237: the names were in use, and the counter stands behind them.
static RM_STATUS createWithNextNames(int board, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    HBA_NAME wwpn, wwnn;
    if (const RM_STATUS failed = VPAutoGenGetNext(port, &wwpn, &wwnn))
        return failed;
    attributes->wwpn = wwpn;
    attributes->wwnn = wwnn;
    const RM_STATUS status = VPCreate(port, attributes, name);
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_VPORT_EXISTS)
        return status;
    const RM_STATUS failed = advanceCounter(board);
    // A port that had these names before may carry somebody's disks.
    if (failed && status == RM_STATUS_OK)
        takeBack(port, wwpn);
    return failed ? failed : status;
}

// True when the name is an order, and none for a port.
static bool obeys(int board, HBA_NAME port, std::string_view name)
{
    if (name == "***RESET***" || name == "***reset***") {
        trace(TRACE_DETAIL, "VPAutoGenCreate, Resetting VPAutoGen Config Region");
        const RM_STATUS status = VPAutoGenRegionInitialize(board);
        trace(TRACE_DETAIL, "VPAutoGenCreate, VPAutoGenRegionInitialize status = %d", status);
        return true;
    }
    if (name != "***READONLY***")
        return false;
    HBA_NAME wwpn, wwnn;
    VPAutoGenGetNext(port, &wwpn, &wwnn);
    return true;
}

RM_STATUS VPAutoGenCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    int board;
    if (const RM_STATUS failed = findInitiatorBoard(port, attributes && name, board))
        return failed;
    if (obeys(board, port, name))
        return RM_STATUS_ERROR;
    const AdapterLock lock(board);
    if (!lock) {
        trace(TRACE_SEMAPHORE, "VPAutoGenCreate: ERROR: could not acquire semaphore: board %d", board);
        return RM_STATUS_ERROR_HBA_BUSY;
    }
    // The bound is for an adapter that takes each write and keeps none.
    for (int pass = 0; pass <= LAST_INDEX + 1; ++pass)
        if (const RM_STATUS status = createWithNextNames(board, port, attributes, name);
            status != RM_STATUS_ERROR_VPORT_EXISTS)
            return status;
    return RM_STATUS_ERROR_WRITE_AUTOGEN_REGION;
}
