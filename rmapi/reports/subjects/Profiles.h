// Reads how the ports of a converged adapter are divided into functions: its channels, its profiles and its
// personality.
#pragma once

#include "RmProfiles.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

// ---- Channels

Text formatChannelAddress(Value value);
Text formatVlanOfChannel(Value value);

// Only the record of the first channel of each port contains these fields.
inline constexpr Field QEV_MODE[] = {
    {"QEVStatus", MEMBER(RM_CHANNEL_CNA_INFO, currentEnabled), {"Disable", {{1, "Enable"}}}},
    {"QEVConfigured", MEMBER(RM_CHANNEL_CNA_INFO, configuredEnabled), {"NO", {{1, "YES"}}}},
};

inline constexpr Field QEV_LIST[] = {
    {"FunctionNumber", MEMBER(RM_CHANNEL_ENTRY, functionNumber), DECIMAL, "FunctionNum"},
    {"FunctionType",
     MEMBER(RM_CHANNEL_ENTRY, functionType),
     {"NIC", {{CHANNEL_FCOE, "FCoE"}, {CHANNEL_ISCSI, "iSCSI"}}}},
    {"MACAddress", WHOLE(RM_CHANNEL_ENTRY), formattedBy(formatChannelAddress)},
    {"Linkstate", MEMBER(RM_CHANNEL_ENTRY, logicalLinkStatus), {"Disabled", {{1, "Enabled"}}}, "LinkState"},
    {"LPVID", WHOLE(RM_CHANNEL_ENTRY), formattedBy(formatVlanOfChannel)},
    {"MinimumBandwidth", MEMBER(RM_CHANNEL_ENTRY, minBandwidth), DECIMAL, "MinBandwidth"},
    {"MaximumBandwidth", MEMBER(RM_CHANNEL_ENTRY, maxBandwidth), DECIMAL, "MaxBandwidth"},
};

inline constexpr View QEVListCSVHeader = {
    {ADAPTER, "SerialNumber"},        {QEV_LIST, "MACAddress"},       {QEV_LIST, "FunctionNumber", "FunctionType"},
    {QEV_LIST, "Linkstate", "LPVID"}, {QEV_LIST, "MaximumBandwidth"}, {QEV_LIST, "MinimumBandwidth"},
};

void HBA_INFOGetQEVParams(sAdapter& adapter, _HOSTINFO& host);

// ---- Profiles

inline constexpr Format MC_TYPE = {"Error finding MC type",
                                   {{-1, "Undefined"},
                                    {0, "None"},
                                    {1, "QEV"},
                                    {2, "VNIC1"},
                                    {3, "SIMODE"},
                                    {4, "VOZ"},
                                    {5, "NPAR"},
                                    {6, "FLEX"},
                                    {7, "QEV"},
                                    {8, "FLEXQbg"}}};

inline constexpr Field PROF_MNGMT[] = {
    {"NoOfPorts", MEMBER(RM_ADAPTER_CONFIG_INFO, portCount), DECIMAL},
    {"MaxFCoEFunctions", MEMBER(RM_ADAPTER_CONFIG_INFO, MaxFCoEPFCount), DECIMAL},
    {"MaxiSCSIFunctions", MEMBER(RM_ADAPTER_CONFIG_INFO, MaxiSCSIPFCount), DECIMAL},
    {"MixedModeIOAllowed", MEMBER(RM_ADAPTER_CONFIG_INFO, capabilities), masked(YES_CAPITAL, CONFIG_STORAGE)},
    {"ConcurrentModeIOAllowed", MEMBER(RM_ADAPTER_CONFIG_INFO, capabilities),
     masked(YES_CAPITAL, CONFIG_CONCURRENT_STORAGE)},
    {"RoCEFunctionAllowed", MEMBER(RM_ADAPTER_CONFIG_INFO, capabilities), masked(YES_CAPITAL, CONFIG_ROCE)},
    {"RebootRequired", MEMBER(RM_ADAPTER_CONFIG_INFO, rebootRequired), {"No", {{1, "Yes"}}}},
    // This value comes from the configured profile, but the documents show it for both profiles.
    {"MCtype", MEMBER(RM_ADAPTER_CONFIG_INFO, Configured.PortList.Port[0].mcType), MC_TYPE},
};
inline constexpr Fields profileLimits{PROF_MNGMT, "NoOfPorts", "RebootRequired"};

inline constexpr Field PROFILE[] = {
    {"ProfileID", MEMBER(RM_PROFILE_CONFIG, profileId), DECIMAL},
    {"SRIOVState", MEMBER(RM_PROFILE_CONFIG, flags), masked(YES_CAPITAL, PROFILE_SRIOV_ENABLED)},
};
inline constexpr Field PROFILE_PORTS[] = {{"Port1"}, {"Port2"}, {"Port3"}, {"Port4"}};

inline constexpr View ProfileAttributes = {
    {PROFILE, "ProfileID"},
    {PROF_MNGMT, "MCtype"},
    {PROFILE, "SRIOVState"},
    Fields(LABELLED).repeatedForEach(List::profilePorts),
};
inline constexpr View ProfMngmtListCSVHeader = {
    profileLimits, {PROFILE, "ProfileID"}, {PROF_MNGMT, "MCtype"}, {PROFILE, "SRIOVState"}, PROFILE_PORTS,
};

void HBA_INFOGetProfileManagementDetails(sAdapter& adapter, _HOSTINFO& host);

// ---- Personalities

// Reads the personalities of an adapter through one of its ports. Does nothing if they have already been read.
void GetAdapterPersonalityData(sAdapter& adapter, _HOSTINFO& host, const HBA_NAME& port);

}  // namespace report
