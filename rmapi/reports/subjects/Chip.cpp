#include "rmapi/reports/subjects/Chip.h"

#include <algorithm>
#include <bit>

#include "rmapi/reports/records/HostCalls.h"

namespace report {

Text formatChipRevision(Value value)
{
    const auto [build, letter, minor, major] = value.as<std::array<uint8_t, 4>>();
    // A revision such as 1.2 has no letter: its letter is 0. Then c_str() ends the text there, without the build
    // number.
    return formatText("%d.%d%c%d", major, minor, letter, build).c_str();
}

// Formats the bitmap of the priorities with flow control (PFC). The text is empty unless exactly one of the eight
// priorities has flow control.
Text formatPfcPriority(Value value)
{
    const uint32_t bits = value.number();
    return std::has_single_bit(bits) && bits <= UINT8_MAX ? formatText("Pfc_COS%d", std::countr_zero(bits)) : "";
}

Text formatMacAddressOrigin(Value value)
{
    constexpr uint32_t SPMA = 0x1, FPMA = 0x2;  // the server or the fabric provides the MAC address
    if (value.number() & SPMA)
        return "SPMA";
    return value.number() & FPMA ? "FPMA" : "Unknown";
}

static void addPriorityGroups(Record& chip, const RM_ETS_PG_INFO& info)
{
    chip.fillFrom(CHIP_DCBX_SYNC, info);
    // The documents show all groups of the chip. A group that is not in use has no current values.
    const uint32_t usedCount = info.operational.groupCount;
    // It is not known whether all chips report the number of configured groups. So a group in use always has configured
    // values.
    const uint32_t configuredCount = std::max(usedCount, info.configured.groupCount);
    for (uint32_t i = 0; i < info.groupCount && i < std::size(info.operational.PgBitMap); ++i) {
        Record& group = chip.add(List::groups);
        group.label = formatText("group-%u", i);
        if (i < usedCount) {
            group.set(MEMBERSHIP_CURRENT, formatText("0x%02X", info.operational.PgBitMap[i]));
            group.set(BANDWIDTH_CURRENT, formatText("0x%02X", info.operational.PgBandwidth[i]));
        }
        if (i < configuredCount) {
            group.set(MEMBERSHIP_CONFIG, formatText("0x%02X", info.configured.PgBitMap[i]));
            group.set(BANDWIDTH_CONFIG, formatText("0x%02X", info.configured.PgBandwidth[i]));
        }
    }
}

// Adds the settings of the FCoE chip to the port. Adds nothing if the port has no such chip.
void HBAINFO_GetZozoviParams(_FCPORT& port, _HOSTINFO& host)
{
    static constexpr Fields FIELDS_IF_FIP_IS_OFF{CHIP_FIP, "FIPMap"},
        FIELDS_IF_FIP_IS_ON{CHIP_FIP, "PrimaryFabricName", "VlanID"};
    reportTrace("HBAINFO_GetZozoviParams(): for host %s ", host.hostName.c_str());
    const auto params = readRecord<ZozoviParams>(host, RM_GetZozoviParams, port.name);
    if (!params)
        return;
    Record& chip = port.add(List::zozoviParams);
    chip.fillFrom(sZozovi, *params);
    chip.set(CHIP_DCBX_MODE, NA);
    if (RM_CEE_ADDL_PARAMS additional{.version = 1};
        callHost(host, RM_CEE_GetAddlParams, port.name, &additional) == RM_STATUS_OK)
        chip.fillFrom(CHIP_DCBX_MODE, additional);
    if (const auto groups = readRecord<RM_ETS_PG_INFO>(host, RM_GetEtsPgInfo, port.name))
        addPriorityGroups(chip, *groups);
    if (RM_CHIP_FIP_PARAMS fip{.version = 1}; callHost(host, RM_GetFcoeFipParams, port.name, &fip) == RM_STATUS_OK) {
        chip.fillFrom({CHIP_FIP, "FIPMode"}, fip);
        chip.fillFrom(fip.FipMode ? FIELDS_IF_FIP_IS_ON : FIELDS_IF_FIP_IS_OFF, fip);
    }
}

}  // namespace report
