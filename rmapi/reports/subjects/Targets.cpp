#include "rmapi/reports/subjects/Targets.h"

#include <cmath>

#include "RmLunAttributes.h"
#include "rmapi/reports/records/HostCalls.h"
#include "rmapi/reports/subjects/Dhchap.h"

namespace report {

Text formatWwnIfKnown(Value value)
{
    return value.signedNumber() == -1 ? NOT_AVAILABLE : formatWwnValue(value);
}

// ---- Sizes

constexpr double KILO = 1024, MAX_IN_ONE_UNIT = 1023;

static double calculateMegabytes(uint64_t lastBlock, uint32_t blockLength)
{
    return (double(lastBlock) + 1) * blockLength / (KILO * KILO);
}

// Formats the size of a LUN from the result of SCSI commands. All numbers of this record are big-endian.
std::string formatLunSizeWithUnit(const LunCapacity& capacity)
{
    // If the number of the last block does not fit into lastBlock, a second SCSI command reads lastBlock64. It is 0 if
    // this command has failed.
    const bool isLarge = capacity.lastBlock == UINT32_MAX;
    if (isLarge && capacity.lastBlock64 == 0)
        return NA;
    double size = calculateMegabytes(isLarge ? byteSwap(capacity.lastBlock64) : byteSwap(capacity.lastBlock),
                                     byteSwap(capacity.blockLength));
    // Use a larger unit until the number is small enough, or until there is no larger unit.
    const char* unitLetter = "MGT";  // for MB, GB and TB
    for (; size >= MAX_IN_ONE_UNIT && unitLetter[1]; ++unitLetter)
        size /= KILO;
    return formatText("%.2f %cB", size, *unitLetter);
}

// Formats the size of a LUN from its attributes. Sizes in MB are rounded to whole numbers.
std::string formatCapacity(uint64_t lastBlock, uint32_t blockLength)
{
    double size = std::trunc(calculateMegabytes(lastBlock, blockLength) + 0.5);
    if (size <= MAX_IN_ONE_UNIT)
        return formatText("%d MB", int(size));
    // As long as the number is too large, use the next unit, if there is one.
    const char* unitLetter = "MGTP";  // for MB, GB, TB and PB
    for (; size > MAX_IN_ONE_UNIT && unitLetter[1]; ++unitLetter)
        size /= KILO;
    return formatText("%.2f %cB", size, *unitLetter);
}

static void setLunSize(Record& lun, const std::string& capacity, uint32_t blockLength)
{
    lun.set({sLunInfo, "LunCapacity"}, capacity);
    lun.set({sLunInfo, "BlockSize"}, formatText("%u Bytes", blockLength));
}

static void setLunSize(Record& lun, const LunCapacity& capacity)
{
    // If the size is unknown, the fields keep their texts. All numbers of a LunCapacity are big-endian.
    if (const std::string text = formatLunSizeWithUnit(capacity); text != NA)
        setLunSize(lun, text, byteSwap(capacity.blockLength));
}

// ---- LUNs

namespace {
// Sends SCSI commands to the LUNs of a target, through a port of a host.
struct TargetConnection {
    _HOSTINFO& host;
    HBA_NAME port, target;

    // Runs a function of RmScsi.h that sends a SCSI command. Tries this twice, because a target can reject the first
    // command after a reset.
    template <typename Call, typename... Arguments>
    bool sendCommand(Call call, std::vector<uint8_t>& response, Arguments... lun) const
    {
        constexpr int MAX_TRIES = 2;
        constexpr size_t SENSE_SIZE = 64;
        for (int i = 0; i < MAX_TRIES; ++i) {
            uint8_t sense[SENSE_SIZE] = {};
            std::ranges::fill(response, 0);
            if (callHost(host, call, port, target, lun..., response.data(), uint32_t(response.size()), sense,
                         uint32_t(sizeof sense)) == RM_STATUS_OK)
                return true;
        }
        return false;
    }
};
}  // namespace

// Returns the numbers of all LUNs of a target. Each number contains the 8 bytes that the target has sent, in their
// order.
static std::vector<uint64_t> listLuns(const TargetConnection& connection)
{
    constexpr size_t INITIAL_CAPACITY = 512, MAX_LUNS = 0x10000, ENTRY_SIZE = sizeof(uint64_t);
    std::vector<uint8_t> list;
    // Returns the number of LUNs that the target reports, which can exceed the capacity.
    const auto readList = [&](size_t capacity) {
        list.resize(SCSI_LUN_LIST_HEADER_SIZE + capacity * ENTRY_SIZE);
        if (!connection.sendCommand(RM_ScsiReportLUNs, list))
            return size_t(0);
        return std::min<size_t>(loadBe<uint32_t>(list.data()) / ENTRY_SIZE, MAX_LUNS);
    };
    size_t count = readList(INITIAL_CAPACITY);
    if (count > INITIAL_CAPACITY)
        count = std::min(count, readList(count));  // the list was too small
    // A target can report more LUNs than it writes to the list. The remaining entries then contain 0, which is also the
    // number of LUN 0. Therefore each number is used only once.
    std::vector<uint64_t> luns;
    std::set<uint64_t> seen;
    for (size_t i = 0; i < count; ++i)
        if (const auto lun = loadLe<uint64_t>(&list[SCSI_LUN_LIST_HEADER_SIZE + i * ENTRY_SIZE]);
            seen.insert(lun).second)
            luns.push_back(lun);
    return luns;
}

constexpr size_t INQUIRY_SIZE = 255;  // in bytes

// Returns the numbers of a large target's LUNs from the mapping, which contains all LUNs of a port that the operating
// system has found. RM_ScsiReportLUNs() fails for such a target, because its list does not fit into one reply.
static std::vector<uint64_t> findLunsOfLargeTarget(const TargetConnection& connection,
                                                   std::span<const RM_FcpScsiEntry> mapping)
{
    constexpr size_t ALWAYS_FITS = 1000;  // the replies of all hosts have space for so many LUNs
    std::vector<uint64_t> luns;
    for (const RM_FcpScsiEntry& entry : mapping)
        if (entry.PortWWN == connection.target)
            luns.push_back(entry.FcpLun);
    if (luns.size() <= ALWAYS_FITS)
        return {};
    // RM_ScsiReportLUNs() also fails if the target does not respond. Then do not wait for each of its LUNs. Do not
    // check this with RM_GetLunAttributes(): if that call fails, the host can search for LUNs again.
    std::vector<uint8_t> inquiry(INQUIRY_SIZE);
    return connection.sendCommand(RM_ScsiInquiry, inquiry, luns[0]) ? luns : std::vector<uint64_t>();
}

static void fillLunFromAttributes(Record& lun, const AttributeReply& block)
{
    lun.fillFromAttributes(sLunInfo, block);
    if (const auto inquiry = block.findAttribute(LunInquiryData))
        lun.fillFromBytes(sLunInfo, *inquiry);
    // Two attributes contain the size of a disk: LunCapacityData is the result of SCSI commands, and LunLastBlock is
    // the number of the last block.
    const auto capacity = block.findAttribute(LunCapacityData), lastBlock = block.findAttribute(LunLastBlock);
    const uint32_t blockLength = block.values().number(LunBlockLength);
    // LunCapacityData must contain at least the members of LunCapacity before lastBlock64. Only very large LUNs need
    // lastBlock64.
    constexpr size_t MIN_CAPACITY_SIZE = offsetof(LunCapacity, lastBlock64);
    if (capacity && capacity->bytes().size() >= MIN_CAPACITY_SIZE)
        setLunSize(lun, capacity->as<LunCapacity>());
    else if (lastBlock && blockLength)
        setLunSize(lun, formatCapacity(lastBlock->as<uint64_t>(), blockLength), blockLength);
}

static void fillLunFromScsiCommands(Record& lun, const TargetConnection& connection, uint64_t number)
{
    constexpr size_t CAPACITY_SIZE = 32;
    std::vector<uint8_t> inquiry(INQUIRY_SIZE), capacity(CAPACITY_SIZE);
    if (connection.sendCommand(RM_ScsiInquiry, inquiry, number))
        lun.fillFromBytes(sLunInfo, Value(inquiry.data(), inquiry.size()));
    if (connection.sendCommand(RM_ScsiReadCapacity, capacity, number))
        setLunSize(lun, loadLe<LunCapacity>(capacity.data()));  // only copies the bytes: the numbers stay big-endian
}

static void fillLunFromTarget(Record& lun, const TargetConnection& connection, uint64_t number)
{
    constexpr uint16_t LUN_NUMBER_MASK = 0x3FFF;  // without the two bits of the address method
    lun.set({sLunInfo, "FcpLun"}, formatHexPairs(&number, sizeof number, ' '));
    lun.set({sLunInfo, "ScsiOsLun"}, std::to_string(loadBe<uint16_t>(&number) & LUN_NUMBER_MASK));
    // The next fields remain NA if they cannot be read.
    lun.set({sLunInfo, "VendorName", "Revision"}, NA);
    lun.set({sLunInfo, "LunCapacity", "BlockSize"}, NA);
    if (const AttributeReply block{connection.host, RM_GetLunAttributes, connection.port, connection.target, number})
        fillLunFromAttributes(lun, block);
    else
        fillLunFromScsiCommands(lun, connection, number);
}

// ---- Targets

// Adds the targets of a port with their LUNs to its record.
void HBAINFO_GetTargetMapping(_FCPORT& port, _HOSTINFO& host)
{
    constexpr uint32_t NO_ADDRESS = 0xFFFFFFFF;
    // If RM_GetFcpTargetMapping() returns this status, the list may have been too small, and is read again.
    constexpr RM_STATUS OTHER_TOO_SMALL_STATUS = RM_STATUS_ERROR_BUFFER_ALLOC;
    reportTrace("HBAINFO_GetTargetMapping(): for host %s ", host.hostName.c_str());
    const ListReply<RM_FcpTargetMapping> mapping(
        ONE_ENTRY_AT_FIRST, [&](auto* list) { return callHost(host, RM_GetFcpTargetMapping, port.name, list); },
        OTHER_TOO_SMALL_STATUS);
    // The mapping contains an entry for each LUN, so it can contain a target many times.
    std::set<HBA_NAME> seenTargets;
    for (const RM_FcpScsiEntry& entry : mapping) {
        if (entry.FcId == NO_ADDRESS)
            continue;
        const bool isNewTarget = seenTargets.insert(entry.PortWWN).second;
        if (!isNewTarget)
            continue;
        Record& target = port.add(List::targets);
        target.fillFrom(sTargetInfo, entry);
        // The mapping can also contain an entry for the fabric. The next call does nothing for other entries, because
        // reports show DH-CHAP settings only for the fabric.
        HBAINFO_GetAuthConfig(port, entry.PortWWN, host);
        const TargetConnection connection{host, port.name, entry.PortWWN};
        std::vector<uint64_t> luns = listLuns(connection);
        if (luns.empty())
            luns = findLunsOfLargeTarget(connection, mapping.entries());
        for (const uint64_t number : luns)
            fillLunFromTarget(target.add(List::luns), connection, number);
    }
}

// Adds the ports of the arbitrated loop to the record of the port.
void HBAINFO_GetLoopMap(_FCPORT& port, _HOSTINFO& host)
{
    reportTrace("HBAINFO_GetLoopMap(): for host %s ", host.hostName.c_str());
    const auto map = readRecord<_RM_LOOPMAP>(host, RM_DiagGetLoopMap, port.name);
    if (!map || map->count > RM_LOOPMAP_MAX)
        return;
    for (const RM_LOOPMAP_ENTRY& entry : std::span(map->entries, map->count))
        port.add(List::loopMap).fillFrom(sLoopMapEntry, entry);
}

}  // namespace report
