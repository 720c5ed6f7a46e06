#include "rmapi/reports/subjects/Targets.h"

#include <cmath>

#include "RmLunAttributes.h"
#include "rmapi/reports/records/Asking.h"
#include "rmapi/reports/subjects/Dhchap.h"

namespace report {

Text asWwnIfKnown(Value value)
{
    return value.signedNumber() == -1 ? NOT_AVAILABLE : asWwn(value);
}

// ---- Sizes

constexpr double KILO = 1024, NEXT_UNIT = 1023;

static double megabytes(uint64_t lastBlock, uint32_t blockLength)
{
    return (double(lastBlock) + 1) * blockLength / (KILO * KILO);
}

std::string capacityText(const LunCapacity& capacity)
{
    const bool isLarge = capacity.lastBlock == UINT32_MAX;
    if (isLarge && capacity.lastBlock64 == 0)
        return NA;  // too large for the short command, and the long one has failed
    double size = megabytes(isLarge ? byteSwap(capacity.lastBlock64) : byteSwap(capacity.lastBlock),
                            byteSwap(capacity.blockLength));
    const char* unit = "MGT";
    for (; size >= NEXT_UNIT && unit[1]; ++unit)
        size /= KILO;
    return printed("%.2f %cB", size, *unit);
}

std::string capacityText(uint64_t lastBlock, uint32_t blockLength)
{
    double size = std::trunc(megabytes(lastBlock, blockLength) + 0.5);
    if (size <= NEXT_UNIT)
        return printed("%d MB", int(size));
    const char* unit = "MGTP";
    for (; size > NEXT_UNIT && unit[1]; ++unit)
        size /= KILO;
    return printed("%.2f %cB", size, *unit);
}

static void setSize(Record& lun, const std::string& capacity, uint32_t blockLength)
{
    lun.set({sLunInfo, "LunCapacity"}, capacity);
    lun.set({sLunInfo, "BlockSize"}, printed("%u Bytes", blockLength));
}

static void setSize(Record& lun, const LunCapacity& capacity)
{
    if (const std::string text = capacityText(capacity); text != NA)
        setSize(lun, text, byteSwap(capacity.blockLength));
}

// ---- LUNs

namespace {
struct TargetWay {
    _HOSTINFO& host;
    HBA_NAME port, target;

    // A target may refuse the first command after a reset, so each gets a second try.
    template <typename Call, typename... Arguments>
    bool command(Call call, std::vector<uint8_t>& response, Arguments... lun) const
    {
        for (int tries = 2; tries > 0; --tries) {
            uint8_t sense[64] = {};
            std::ranges::fill(response, 0);
            if (callHost(host, call, port, target, lun..., response.data(), uint32_t(response.size()), sense,
                         uint32_t(sizeof sense)) == RM_STATUS_OK)
                return true;
        }
        return false;
    }
};
}  // namespace

static std::vector<uint64_t> listLuns(const TargetWay& way)
{
    constexpr size_t USUAL = 512, MOST = 0x10000, ENTRY = sizeof(uint64_t);
    std::vector<uint8_t> list;
    const auto read = [&](size_t room) {
        list.resize(SCSI_LUN_LIST_HEADER_SIZE + room * ENTRY);
        return way.command(RM_ScsiReportLUNs, list) ? std::min<size_t>(loadBe<uint32_t>(list.data()) / ENTRY, MOST) : 0;
    };
    size_t count = read(USUAL);
    if (count > USUAL)
        count = std::min(count, read(count));
    // Each once: a list that claims more than it holds ends in zeros, which would be LUN 0 again and again.
    std::vector<uint64_t> luns;
    std::set<uint64_t> seen;
    for (size_t i = 0; i < count; ++i)
        if (const auto lun = loadLe<uint64_t>(&list[SCSI_LUN_LIST_HEADER_SIZE + i * ENTRY]); seen.insert(lun).second)
            luns.push_back(lun);
    return luns;
}

static void takeAttributes(Record& lun, const AttributeReply& block)
{
    lun.fill(sLunInfo, block);
    if (const auto inquiry = block.find(LunInquiryData))
        lun.fill(sLunInfo, *inquiry);
    const auto capacity = block.find(LunCapacityData), lastBlock = block.find(LunLastBlock);
    const uint32_t blockLength = block.values().number(LunBlockLength);
    if (capacity && capacity->bytes().size() >= offsetof(LunCapacity, lastBlock64))
        setSize(lun, capacity->as<LunCapacity>());
    else if (lastBlock && blockLength)
        setSize(lun, capacityText(lastBlock->as<uint64_t>(), blockLength), blockLength);
}

static void askTarget(Record& lun, const TargetWay& way, uint64_t number)
{
    constexpr size_t INQUIRY_ROOM = 255, CAPACITY_ROOM = 32;
    std::vector<uint8_t> inquiry(INQUIRY_ROOM), capacity(CAPACITY_ROOM);
    if (way.command(RM_ScsiInquiry, inquiry, number))
        lun.fill(sLunInfo, Value(inquiry.data(), inquiry.size()));
    if (way.command(RM_ScsiReadCapacity, capacity, number))
        setSize(lun, loadLe<LunCapacity>(capacity.data()));
}

static void describeLun(Record& lun, const TargetWay& way, uint64_t number)
{
    constexpr uint16_t WITHOUT_ADDRESS_METHOD = 0x3FFF;
    lun.set({sLunInfo, "FcpLun"}, hexPairs(&number, sizeof number, ' '));
    lun.set({sLunInfo, "ScsiOsLun"}, std::to_string(loadBe<uint16_t>(&number) & WITHOUT_ADDRESS_METHOD));
    lun.set({sLunInfo, "VendorName", "Revision"}, NA);
    lun.set({sLunInfo, "LunCapacity", "BlockSize"}, NA);
    if (const AttributeReply block{way.host, RM_GetLunAttributes, way.port, way.target, number})
        takeAttributes(lun, block);
    else
        askTarget(lun, way, number);
}

// ---- Targets

void HBAINFO_GetTargetMapping(_FCPORT& port, _HOSTINFO& host)
{
    constexpr uint32_t NO_ADDRESS = 0xFFFFFFFF;
    reportTrace("HBAINFO_GetTargetMapping(): for host %s ", host.hostName.c_str());
    const ListReply<RM_FcpTargetMapping> mapping(
        1, [&](auto* list) { return callHost(host, RM_GetFcpTargetMapping, port.name, list); },
        RM_STATUS_ERROR_BUFFER_ALLOC);
    std::set<HBA_NAME> seen;  // there is an entry for each LUN
    for (const RM_FcpScsiEntry& entry : mapping) {
        if (entry.FcId == NO_ADDRESS || isDuplicateEntryInWWPNList(entry.PortWWN, seen))
            continue;
        Record& target = port.add(List::targets);
        target.fillFrom(sTargetInfo, entry);
        HBAINFO_GetAuthConfig(port, entry.PortWWN, host);
        const TargetWay way{host, port.name, entry.PortWWN};
        for (const uint64_t number : listLuns(way))
            describeLun(target.add(List::luns), way, number);
    }
}

void HBAINFO_GetLoopMap(_FCPORT& port, _HOSTINFO& host)
{
    reportTrace("HBAINFO_GetLoopMap(): for host %s ", host.hostName.c_str());
    const auto map = read<_RM_LOOPMAP>(host, RM_DiagGetLoopMap, port.name);
    if (!map || map->count > RM_LOOPMAP_MAX)
        return;
    for (const RM_LOOPMAP_ENTRY& entry : std::span(map->entries, map->count))
        port.add(List::loopMap).fillFrom(sLoopMapEntry, entry);
}

}  // namespace report
