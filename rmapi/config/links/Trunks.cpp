#include "rmapi/config/links/Trunks.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>
#include <optional>

#include "rmapi/adapters/boards/Learned.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"

namespace {

// The size of the record that ReadTopology() returns, and the offsets of its fields
constexpr size_t TOPOLOGY_SIZE = 52, TOPOLOGY_LINKS = 48, TOPOLOGY_LINK_COUNT = 49, TOPOLOGY_CONFIGURED_MODE = 51;

// Masks of links. Bit n stands for link n.
constexpr uint8_t LOWER_LINKS = 0x3, UPPER_LINKS = 0xC, ALL_LINKS = 0xF;

// Returns the mask of the links that belong to the trunk, whether they are up or down.
uint8_t getLinksOfTrunk(const KdlTrunkInfo& trunk)
{
    constexpr int TRUNK_LINKS_SHIFT = 4;  // the lower 4 bits are the mask of the links that are up
    return trunk.linkMasks >> TRUNK_LINKS_SHIFT;
}

// Only the adapters of one family (FEATURE_ZEVUDE) can have trunks. Their firmware must also support trunks.
RM_STATUS checkTrunkSupport(HBA_NAME port)
{
    if (!hasFeature(port, FEATURE_ZEVUDE))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return requireFeature(FEATURE_TRUNKING_SUPPORTED, port, RM_STATUS_ERROR_FW_NOT_SUPPORTED);
}

struct TrunkPort {
    int board;
    KdlTrunkInfo trunk{};
};

// Derives the adapter's trunk mode from the links that each port uses. Returns no value if this combination of links is
// invalid.
std::optional<RM_TrunkMode> findTrunkMode(uint32_t linkCount, const std::vector<TrunkPort>& ports)
{
    const uint8_t first = getLinksOfTrunk(ports[0].trunk),
                  second = ports.size() > 1 ? getLinksOfTrunk(ports[1].trunk) : 0;
    if (first == 0)
        return TRUNK_NONE;
    if (linkCount == 4 && first == ALL_LINKS)
        return TRUNK_FOUR_LINKS;
    // A trunk of two links is valid in two cases: if the second port has a trunk of the two other links, or if the
    // adapter has only one port and two links.
    const bool hasTwoTrunks = linkCount == 4 && second == UPPER_LINKS;
    const bool hasOnlyTwoLinks = linkCount == 2 && ports.size() == 1;
    if (first == LOWER_LINKS && (hasTwoTrunks || hasOnlyTwoLinks))
        return TRUNK_TWO_LINKS;
    return std::nullopt;
}

// Reads the numbers of a trunk's links, as they are printed on the adapter. If the adapter does not report them, the
// numbers begin with 0.
RM_STATUS readLinkNumbersOfTrunk(const TrunkPort& port, uint8_t (&numbers)[TRUNK_MAX_LINKS])
{
    // SLI_CFG_GetPortName() writes the number of each link of the adapter to `digits`, as a character from '0' to '9'.
    uint8_t digits[TRUNK_MAX_LINKS];
    constexpr int NAMES_OF_LINKS = 1;
    bool hasNumbers;
    if (const RM_STATUS failed = checkSupportBySendingCommand(
            hasNumbers, [&] { return SLI_CFG_GetPortName(port.board, digits, NAMES_OF_LINKS); }))
        return failed;
    // If all links belong to the first port, the second port has no trunk, and its mask is 0. Its numbers have no
    // meaning.
    const uint8_t linkMask = getLinksOfTrunk(port.trunk);
    const bool hasTrunk = linkMask == ALL_LINKS || linkMask == LOWER_LINKS || linkMask == UPPER_LINKS;
    if (!hasNumbers || !hasTrunk) {
        std::iota(numbers, std::end(numbers), 0);
        return RM_STATUS_OK;
    }
    const uint8_t* first = digits + std::countr_zero(linkMask);
    std::transform(first, first + std::popcount(linkMask), numbers, [](uint8_t digit) { return uint8_t(digit - '0'); });
    return RM_STATUS_OK;
}

RM_STATUS readTrunksOfPorts(const std::vector<int>& boards, std::vector<TrunkPort>& ports)
{
    constexpr size_t MAX_PORTS = std::extent_v<decltype(RM_TRUNK_INFO::linkMap)>;  // one entry for each port
    for (size_t i = 0; i < boards.size() && i < MAX_PORTS; ++i) {
        ports.push_back({boards[i]});
        if (KDL_GetTrunkInfo(boards[i], &ports.back().trunk) != KDL_OK)
            return RM_STATUS_ERROR;
    }
    return RM_STATUS_OK;
}

// Writes the trunks of the adapter to the record. The first trunk belongs to the first port, and a second trunk belongs
// to the second port.
void fillTrunkList(const std::vector<TrunkPort>& ports, RM_TRUNK_INFO& info)
{
    // All trunks of an adapter have the same number of links.
    const auto linksPerTrunk = uint32_t(std::popcount(getLinksOfTrunk(ports[0].trunk)));
    info.trunkCount = info.linkCount / linksPerTrunk;
    // The driver reports the links that are up in the lower 4 bits, and all links in the upper bits. RM_TRUNK_INFO has
    // the opposite order.
    for (uint32_t i = 0; i < info.trunkCount; ++i)
        info.trunks[i] = {.links = std::rotl(ports[i].trunk.linkMasks, 4), .speed = ports[i].trunk.speed};
}

}  // namespace

RM_STATUS CRM_SetTrunkMode(HBA_NAME port, int mode)
{
    if (const RM_STATUS unsupported = checkTrunkSupport(port))
        return unsupported;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    const PortLock lock(board, __func__);
    return lock ? SC_Perform_FCSetTrunkMode(board, uint8_t(mode)) : lock.status();
}

RM_STATUS CRM_GetTrunkInfo(HBA_NAME port, RM_TRUNK_INFO* info)
{
    constexpr uint8_t NO_LINK = 0xFF;
    if (const RM_STATUS unsupported = checkTrunkSupport(port))
        return unsupported;
    const int board = RizGetBoardNumber(&port);
    std::vector<int> boards;
    if (const RM_STATUS failed = findBoardsOfAdapter(board, boards))
        return failed;

    // The adapter reports how many links it has, and which mode it will use after the next reset.
    uint8_t topology[TOPOLOGY_SIZE] = {};
    if (ReadTopology(board, topology) != 0)
        return RM_STATUS_ERROR;
    constexpr uint8_t LINK_COUNT_MASK = 0x0F;
    info->linkCount = topology[TOPOLOGY_LINK_COUNT] & LINK_COUNT_MASK;
    info->configuredTrunkMode = topology[TOPOLOGY_CONFIGURED_MODE];

    // The current mode follows from the links that each port uses.
    std::vector<TrunkPort> ports;
    if (const RM_STATUS failed = readTrunksOfPorts(boards, ports))
        return failed;
    info->portCount = uint32_t(ports.size());
    const std::optional<RM_TrunkMode> mode = findTrunkMode(info->linkCount, ports);
    if (!mode)
        return RM_STATUS_ERROR;
    info->trunkMode = *mode;
    info->inSync = info->trunkMode == info->configuredTrunkMode;
    info->trunkCount = 0;
    if (*mode != TRUNK_NONE)
        fillTrunkList(ports, *info);

    // Only this version of the record has space for the numbers of the links. Without a trunk, there are no numbers.
    if (info->version == TRUNK_INFO_WITH_LINK_MAP) {
        memset(info->linkMap, NO_LINK, sizeof info->linkMap);
        for (size_t i = 0; *mode != TRUNK_NONE && i < ports.size(); ++i)
            if (const RM_STATUS failed = readLinkNumbersOfTrunk(ports[i], info->linkMap[i]))
                return failed;
    }
    return RM_STATUS_OK;
}

RM_STATUS CRM_IsTrunkingActive(HBA_NAME port, int* active)
{
    if (const RM_STATUS unsupported = checkTrunkSupport(port))
        return unsupported;
    KdlTrunkInfo trunk{};
    if (KDL_GetTrunkInfo(RizGetBoardNumber(&port), &trunk) != KDL_OK)
        return RM_STATUS_ERROR;
    *active = getLinksOfTrunk(trunk) != 0;
    return RM_STATUS_OK;
}

// Finds the first link of the port's trunk: link 2 if the trunk consists of the links 2 and 3, and otherwise link 0.
RM_STATUS findFirstLinkOfTrunk(HBA_NAME port, uint32_t& link)
{
    link = 0;
    KdlTrunkInfo trunk{};
    const int result = KDL_GetTrunkInfo(RizGetBoardNumber(&port), &trunk);
    if (result != KDL_OK && result != KDL_NOT_SUPPORTED)
        return RM_STATUS_ERROR;
    if (getLinksOfTrunk(trunk) == UPPER_LINKS)
        link = uint32_t(std::countr_zero(UPPER_LINKS));
    return RM_STATUS_OK;
}

// Can replace KDL_GetTrunkInfo() in experiments: reads the links from the adapter, and not from the driver. At present,
// no code calls this function.
int MOCK_KDL_GetTrunkInfo(int board, KdlTrunkInfo* info)
{
    uint8_t topology[TOPOLOGY_SIZE] = {};
    if (const int failed = ReadTopology(board, topology))
        return failed;
    info->linkMasks = topology[TOPOLOGY_LINKS];
    return KDL_OK;
}

// Converts the driver's code for a speed into Gbit/s. Returns 0 for an unknown code.
uint32_t mapTrunkSpeed(uint32_t code)
{
    static constexpr struct Speed {
        uint8_t code;
        uint32_t gigabits;
    } SPEEDS[] = {{4, 1}, {8, 2}, {16, 4}, {32, 8}, {64, 10}, {128, 16}, {144, 32}, {160, 64}, {176, 128}, {192, 256}};
    const Speed* speed = std::ranges::find(SPEEDS, uint8_t(code), &Speed::code);
    return speed == std::end(SPEEDS) ? 0 : speed->gigabits;
}
