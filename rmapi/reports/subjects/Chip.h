// Reads the settings of the FCoE chip, which one family of Fibre Channel adapters has.
#pragma once

#include "RmChip.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

Text formatChipRevision(Value value);
Text formatPfcPriority(Value value);
Text formatMacAddressOrigin(Value value);

inline constexpr Format PAUSE_TYPE = {"", {{1, "SP"}, {2, "PFC"}}}, UIF_PORT_TYPE = {"", {{1, "Access"}, {2, "Trunk"}}};

inline constexpr Field sZozovi[] = {
    {"AutoSwitchConfig", MEMBER(ZozoviParams, DcxPresent), {"", {{0, "False"}, {1, "True"}}}},
    {"CurrentPauseType", MEMBER(ZozoviParams, CurrentPauseType), PAUSE_TYPE},
    {"ConfigPauseType", MEMBER(ZozoviParams, ConfigPauseType), PAUSE_TYPE},
    {"CurrentFCoEPriority", MEMBER(ZozoviParams, CurrentFCoEPriority), DECIMAL},
    {"ConfigFCoEPriority", MEMBER(ZozoviParams, ConfigFCoEPriority), DECIMAL},
    {"CurrentPPPPriority", MEMBER(ZozoviParams, CurrentPPPPriority), formattedBy(formatPfcPriority)},
    {"ConfigPPPPriority", MEMBER(ZozoviParams, ConfigPPPPriority), formattedBy(formatPfcPriority)},
    {"CurrentUifPortType", MEMBER(ZozoviParams, CurrentUifPortType), UIF_PORT_TYPE},
    {"ConfigUifPortType", MEMBER(ZozoviParams, ConfigUifPortType), UIF_PORT_TYPE},
    {"FirmwareRev", MEMBER(ZozoviParams, FwVersion), formattedBy(formatChipRevision)},
};

inline constexpr Field CHIP_DCBX_MODE[] = {
    {"DCBXMode",
     MEMBER(RM_CEE_ADDL_PARAMS, DcbxMode),
     {"unknown", {{1, "1"}, {2, "2"}, {3, "3"}, {4, "4"}, {INT32_MIN, "Pre-CEE"}}}},
};
inline constexpr Field CHIP_DCBX_SYNC[] = {{"DCBXSync", MEMBER(RM_ETS_PG_INFO, inSync), YES_LOWER}};

inline constexpr View CEEHeader = {adapterName, portWwn, sZozovi, CHIP_DCBX_MODE, CHIP_DCBX_SYNC};

// The fields of a priority group. They have no titles: the documents use the label of the group's record.
inline constexpr Field MEMBERSHIP_CURRENT[] = {{""}}, MEMBERSHIP_CONFIG[] = {{""}};
inline constexpr Field BANDWIDTH_CURRENT[] = {{""}}, BANDWIDTH_CONFIG[] = {{""}};

inline constexpr Field CHIP_FIP[] = {
    {"FIPMode", MEMBER(RM_CHIP_FIP_PARAMS, FipMode), ENABLED},
    {"FIPMap", MEMBER(RM_CHIP_FIP_PARAMS, off.FcMap), masked({"0x%06X"}, 0xFFFFFF)},
    {"PrimaryFabricName", MEMBER(RM_CHIP_FIP_PARAMS, on.FabricName), WWN},
    {"PrimarySwitchName", MEMBER(RM_CHIP_FIP_PARAMS, on.SwitchName), WWN},
    {"SuppAddMode", MEMBER(RM_CHIP_FIP_PARAMS, on.supportedAddressing), formattedBy(formatMacAddressOrigin)},
    {"PrefAddMode", MEMBER(RM_CHIP_FIP_PARAMS, on.preferredAddressing), formattedBy(formatMacAddressOrigin)},
    {"VlanID", MEMBER(RM_CHIP_FIP_PARAMS, on.VlanId), {"0x%X"}},
};

// Adds a record with the settings of the FCoE chip to the port. Adds nothing if they cannot be read, for example
// because the port has no such chip.
void HBAINFO_GetZozoviParams(_FCPORT& port, _HOSTINFO& host);

}  // namespace report
