// Creates virtual ports with generated names. A generated WWPN consists of a stored WWPN and a counter. Region 18 of
// the flash contains the necessary data:
//
//   offset   content
//        0   WWPN, as two 32-bit numbers, each with the least significant byte first
//        8   WWNN, in the same format
//       16   the counter: the number of the next virtual port, from 1 to 255, in 16 bits
#include <algorithm>
#include <chrono>
#include <string_view>

#include "common/HexText.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/config/vports/VirtualPorts.h"

namespace {

// The content of region 18: the data from which the names of the next virtual port are generated.
struct VirtualPortNameTemplate {
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    uint16_t nextIndex;
    uint16_t reserved;
};
static_assert(sizeof(VirtualPortNameTemplate) == 20);

}  // namespace

constexpr int REGION_AUTOGEN = 18;
constexpr uint16_t FIRST_INDEX = 1, LAST_INDEX = 255;

// Converts a name from the byte order of the host to the byte order of region 18 in the flash, or back.
void SwapWWN(HBA_NAME* name)
{
    // The region contains the names in the byte order of SLI-3 adapters, even if the adapter is an SLI-4 adapter.
    constexpr bool IS_SLI4 = false;
    if (name)
        *name = convertWwnByteOrder(IS_SLI4, name);
}

// ---- The region

// Converts the names from the byte order of the host to the byte order of the region, or back.
static VirtualPortNameTemplate swapByteOrderOfNames(VirtualPortNameTemplate nameTemplate)
{
    SwapWWN(&nameTemplate.wwpn);
    SwapWWN(&nameTemplate.wwnn);
    return nameTemplate;
}

static void traceVirtualPortNameTemplate(const VirtualPortNameTemplate& generator,
                                         const char* call = __builtin_FUNCTION())
{
    trace(TRACE_DETAIL, "%s, WWPN %s, WWNN %s, next index %d", call, formatWwn(generator.wwpn).c_str(),
          formatWwn(generator.wwnn).c_str(), generator.nextIndex);
}

// Reads a region of an SLI-4 adapter. BFS_ReadConfigRegion() does the same for other adapters.
static RM_STATUS readRegionOfSli4Adapter(int board, int region, uint32_t, uint32_t* length, void* content)
{
    constexpr int NEVER_WRITTEN = 4, NO_CONTENT = 5;
    constexpr uint32_t UNUSED_PORT = 0, OFFSET = 0;
    switch (KDL_IssueDumpMBox(board, KDL_DUMP_REGION, UNUSED_PORT, uint32_t(region), OFFSET, content, length)) {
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

// Reads the stored names and the counter from region 18. Returns RM_STATUS_ERROR_REGION_NOT_INITIALIZED if the region
// has never been written, and RM_STATUS_ERROR_READ_AUTOGEN_REGION for all other failures.
static RM_STATUS readVirtualPortNameTemplate(int board, VirtualPortNameTemplate& nameTemplate)
{
    constexpr uint32_t MIN_SIZE = sizeof(VirtualPortNameTemplate);  // the region has only one valid size
    const bool isSli4 = RizIsSli4(board);
    VirtualPortNameTemplate stored;
    const RM_STATUS status = readWholeRegion(board, REGION_AUTOGEN, &stored, sizeof stored, MIN_SIZE,
                                             isSli4 ? readRegionOfSli4Adapter : BFS_ReadConfigRegion);
    // An SLI-4 adapter does not have this region until it is written for the first time.
    if (status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED || (isSli4 && status == RM_STATUS_ERROR_NOT_SUPPORTED))
        return RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
    if (status != RM_STATUS_OK)
        return RM_STATUS_ERROR_READ_AUTOGEN_REGION;
    nameTemplate = swapByteOrderOfNames(stored);
    return RM_STATUS_OK;
}

// Writes the stored names and the counter to region 18. SLI-3 and SLI-4 adapters need different commands. Returns false
// if this fails.
static bool writeVirtualPortNameTemplate(int board, const VirtualPortNameTemplate& nameTemplate)
{
    const VirtualPortNameTemplate stored = swapByteOrderOfNames(nameTemplate);
    if (!RizIsSli4(board))
        return BFS_WriteConfigRegion(board, REGION_AUTOGEN, sizeof stored, &stored) == RM_STATUS_OK;
    uint32_t unusedResult = 0;
    return KDL_IssueUpdateCfgMBox(board, KDL_REGION_WRITE, REGION_AUTOGEN, &stored, sizeof stored, &unusedResult) ==
           KDL_OK;
}

// Writes the first content of region 18 to the adapter, so that the next virtual port gets the number 1.
RM_STATUS VPAutoGenRegionInitialize(int board)
{
    HBA_NAME wwpn{}, wwnn{};
    if (const RM_STATUS failed = ReadAdapterWWN(board, RIZ_READ_WWN_DEFAULT, &wwpn, &wwnn)) {
        trace(TRACE_DETAIL, "VPAutoGenRegionInitialize, ReadAdapterWWN Error %d ", failed);
        return RM_STATUS_ERROR_READ_AUTOGEN_REGION;
    }
    // The generated WWPNs are derived from the WWNN. So the field for the WWPN also contains the WWNN.
    const VirtualPortNameTemplate nameTemplate{.wwpn = wwnn, .wwnn = wwnn, .nextIndex = FIRST_INDEX, .reserved = 0};
    traceVirtualPortNameTemplate(nameTemplate);
    if (writeVirtualPortNameTemplate(board, nameTemplate))
        return RM_STATUS_OK;
    trace(TRACE_DETAIL, "VPAutoGenRegionInitialize, Error writing the region");
    return RM_STATUS_ERROR_WRITE_AUTOGEN_REGION;
}

// ---- The next names

// Returns the names for the next virtual port. Does not reserve them: the next call returns the same names.
RM_STATUS VPAutoGenGetNext(HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn)
{
    int board;
    if (const RM_STATUS failed = checkPointersAndFindVportCapableBoard(port, wwpn && wwnn, board))
        return failed;
    VirtualPortNameTemplate nameTemplate;
    RM_STATUS status = readVirtualPortNameTemplate(board, nameTemplate);
    if (status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED) {
        if (VPAutoGenRegionInitialize(board) != RM_STATUS_OK)
            return RM_STATUS_ERROR_WRITE_AUTOGEN_REGION;
        status = readVirtualPortNameTemplate(board, nameTemplate);
    }
    if (status != RM_STATUS_OK)
        return RM_STATUS_ERROR_READ_AUTOGEN_REGION;
    traceVirtualPortNameTemplate(nameTemplate);
    if (nameTemplate.nextIndex > LAST_INDEX)
        return RM_STATUS_ERROR_AUTOGEN_VPORTS_FULL;
    // The second byte makes each generated WWPN unique.
    *wwpn = nameTemplate.wwpn;
    wwpn->wwn[1] = uint8_t(nameTemplate.nextIndex);
    *wwnn = nameTemplate.wwnn;
    return RM_STATUS_OK;
}

// Increments the counter on the adapter. Tries several times to write the new value.
static RM_STATUS incrementVirtualPortNameCounter(int board)
{
    constexpr int RETRIES = 3;
    VirtualPortNameTemplate nameTemplate;
    if (readVirtualPortNameTemplate(board, nameTemplate) != RM_STATUS_OK)
        return RM_STATUS_ERROR_READ_AUTOGEN_REGION;
    ++nameTemplate.nextIndex;
    traceVirtualPortNameTemplate(nameTemplate, "VPAutoGenCreate");
    if (writeVirtualPortNameTemplate(board, nameTemplate))
        return RM_STATUS_OK;
    // If the first attempt fails, try again. Only these further attempts are traced.
    for (int retry = 0; retry < RETRIES; ++retry) {
        if (writeVirtualPortNameTemplate(board, nameTemplate))
            return RM_STATUS_OK;
        trace(TRACE_DETAIL, "VPAutoGenCreate, Retrying %s %d...\n",
              RizIsSli4(board) ? "KDL_IssueUpdateCfgMBox" : "BFS_WriteConfigRegion", retry);
    }
    trace(TRACE_DETAIL, "VPAutoGenCreate, Error writing the region");
    return RM_STATUS_ERROR_WRITE_AUTOGEN_REGION;
}

// Removes a virtual port that was just created. This is necessary if the counter could not be incremented, because the
// next virtual port would receive the same names.
static void removeCreatedVirtualPort(HBA_NAME port, HBA_NAME created)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(9);
    for (;;) {
        const RM_STATUS status = VPDelete(port, created);
        const bool canTryAgain = status == RM_STATUS_ERROR || status == RM_STATUS_ERROR_VPORT_LINK_DOWN;
        if (!canTryAgain || std::chrono::steady_clock::now() >= end)
            return;
        riz_usleep(ONE_SECOND);
    }
}

// Creates a virtual port with the next generated names, and increments the counter. Returns
// RM_STATUS_ERROR_VPORT_EXISTS if the names are already in use. The next call then uses the next names.
static RM_STATUS createVirtualPortWithNextNames(int board, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes,
                                                const char* name, const std::vector<HBA_NAME>& usedWwpns)
{
    HBA_NAME wwpn, wwnn;
    if (const RM_STATUS failed = VPAutoGenGetNext(port, &wwpn, &wwnn))
        return failed;
    attributes->wwpn = wwpn;
    attributes->wwnn = wwnn;
    // Another port of this host can have the name, for example if a virtual port was moved to it.
    const bool isUsed = std::ranges::count(usedWwpns, wwpn) > 0;
    const RM_STATUS status = isUsed ? RM_STATUS_ERROR_VPORT_EXISTS : VPCreate(port, attributes, name);
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_VPORT_EXISTS)
        return status;
    const RM_STATUS failed = incrementVirtualPortNameCounter(board);
    // Remove only a virtual port that this function has created. The disks of an older virtual port may be in use.
    if (failed && status == RM_STATUS_OK)
        removeCreatedVirtualPort(port, wwpn);
    return failed ? failed : status;
}

// Callers can pass special commands instead of the name of a new virtual port. If `name` is such a command, carries it
// out and returns true. Otherwise returns false.
static bool runIfNameIsCommand(int board, HBA_NAME port, std::string_view name)
{
    if (name == "***RESET***" || name == "***reset***") {
        trace(TRACE_DETAIL, "VPAutoGenCreate, Resetting VPAutoGen Config Region");
        const RM_STATUS status = VPAutoGenRegionInitialize(board);
        trace(TRACE_DETAIL, "VPAutoGenCreate, VPAutoGenRegionInitialize status = %d", status);
        return true;
    }
    if (name != "***READONLY***")
        return false;
    // The command "***READONLY***" creates no virtual port. But if the adapter has no counter for generated names yet,
    // VPAutoGenGetNext() writes its first value.
    HBA_NAME unusedWwpn, unusedWwnn;
    VPAutoGenGetNext(port, &unusedWwpn, &unusedWwnn);
    return true;
}

RM_STATUS VPAutoGenCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    int board;
    if (const RM_STATUS failed = checkPointersAndFindInitiatorBoard(port, attributes && name, board))
        return failed;
    // The name can be a command, such as "***RESET***".
    if (runIfNameIsCommand(board, port, name))
        return RM_STATUS_ERROR;  // even if the command has succeeded, because there is no new virtual port
    const std::vector<HBA_NAME> usedWwpns = listWwpnsOfLocalVirtualPorts();
    const AdapterLock lock(board);
    if (!lock) {
        trace(TRACE_SEMAPHORE, "VPAutoGenCreate: ERROR: could not acquire semaphore: board %d", board);
        return RM_STATUS_ERROR_HBA_BUSY;
    }
    // If the names are already in use, try again with the next names. The number of attempts is limited, because an
    // adapter may accept a new counter without storing it.
    for (int attempt = 0; attempt <= LAST_INDEX + 1; ++attempt)
        if (const RM_STATUS status = createVirtualPortWithNextNames(board, port, attributes, name, usedWwpns);
            status != RM_STATUS_ERROR_VPORT_EXISTS)
            return status;
    return RM_STATUS_ERROR_WRITE_AUTOGEN_REGION;
}
