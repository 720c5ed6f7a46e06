// Reads the settings of data centre bridging (DCB) on the ports of converged adapters, and the settings with which an
// FCoE port finds its forwarder (FIP).
#pragma once

#include "RmDcb.h"
#include "RmFcoe.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

inline constexpr Format DCBX_MODE = {"DCB", {{0, "CIN"}}};

inline constexpr Field CNA_CEEINFO[] = {
    {"DCBXState", MEMBER(RM_CEE_PARAMS, dcbx.DCBXState), ENABLED},
    {"DCBXMode", MEMBER(RM_CEE_PARAMS, dcbx.DCBXMode), DCBX_MODE},
    // Shown in the column DCBXMode of the CSV document, although the text depends on the state. The texts of a report
    // must not change.
    {"DCBXModeByState", MEMBER(RM_CEE_PARAMS, dcbx.DCBXState), DCBX_MODE},
    {"LLDPTxState", MEMBER(RM_CEE_PARAMS, lldp.TxState), ENABLED},
    {"LLDPRxState", MEMBER(RM_CEE_PARAMS, lldp.RxState), ENABLED},
    {"PriorityGroupState", MEMBER(RM_CEE_PARAMS, pgOperational.feature.bEnabled), ENABLED},
    {"PFCProritiesState", MEMBER(RM_CEE_PARAMS, pfcOperational.feature.bEnabled), ENABLED, "PFCPrioritiesState"},
    {"ActivePFCPriorities", MEMBER(RM_CEE_PARAMS, pfcOperational.PriorityBitMap), formattedBy(formatBitNumbers)},
    {"PFCEnabled", MEMBER(RM_CEE_PARAMS, pfcOperational.feature.bEnabled), YES_LOWER},
    {"PFCSync", MEMBER(RM_CEE_PARAMS, pfcOperational.feature.bSync), YES_LOWER},
    {"PFCError", MEMBER(RM_CEE_PARAMS, pfcOperational.feature.bError), YES_LOWER},
    {"PGEnabled", MEMBER(RM_CEE_PARAMS, pgOperational.feature.bEnabled), YES_LOWER},
    {"PGSync", MEMBER(RM_CEE_PARAMS, pgOperational.feature.bSync), YES_LOWER},
    {"PGError", MEMBER(RM_CEE_PARAMS, pgOperational.feature.bError), YES_LOWER},
    {"TLVEnabled", MEMBER(RM_CEE_PARAMS, tlvOperational.feature.bEnabled), YES_LOWER},
    {"TLVSync", MEMBER(RM_CEE_PARAMS, tlvOperational.feature.bSync), YES_LOWER},
    {"TLVError", MEMBER(RM_CEE_PARAMS, tlvOperational.feature.bError), YES_LOWER},
};

inline constexpr Field STORAGE_PRIORITY[] = {
    {"ActiveFCOEPriority", MEMBER(RM_CEE_PARAMS, tlvOperational.entries[0].PriorityBitMap),
     formattedBy(formatBitNumbers)},
};

inline constexpr Field sPriorityGroup[] = {{"PGID"}, {"Priorities"}, {"Bandwidth"}};

// These functions return whether a report shows the DCB settings, the feature PFC or the feature TLV for a port. This
// depends on the kind of its adapter.
bool isDcbShownInReport(const Record& record);
bool isPfcFeatureShownInReport(const Record& record);
bool isTlvFeatureShownInReport(const Record& record);

inline constexpr Fields wwpnOrMac = portWwn.as("WWPN_MAC");

// The CSV document shows the priority groups after these fields.
inline constexpr View CnaCeeHeader = {
    adapterModel,
    wwpnOrMac,
    {CNA_CEEINFO, "DCBXState"},
    Fields(CNA_CEEINFO, "DCBXModeByState").as("DCBXMode"),
    {CNA_CEEINFO, "LLDPTxState", "LLDPRxState"},
    STORAGE_PRIORITY,
    Fields(CNA_CEEINFO, "PFCProritiesState", "ActivePFCPriorities").when(isFcoe, ""),
    {CNA_CEEINFO, "PriorityGroupState"},
};

inline constexpr View CnaCeeAttributes = {
    {CNA_CEEINFO, "DCBXState", "DCBXMode"},
    {CNA_CEEINFO, "LLDPTxState", "LLDPRxState"},
    Fields(STORAGE_PRIORITY).when(isFcoe),
    Fields(STORAGE_PRIORITY).as("ActiveiScsiPriority").when(isIscsi),
    Fields(CNA_CEEINFO, "PFCProritiesState", "ActivePFCPriorities").when(isFcoe),
    {CNA_CEEINFO, "PriorityGroupState"},
};

inline constexpr View CeeFeatures = {
    adapterModel,
    wwpnOrMac,
    Fields(CNA_CEEINFO, "PFCEnabled", "PFCError").when(isPfcFeatureShownInReport, ""),
    {CNA_CEEINFO, "PGEnabled", "PGError"},
    Fields(CNA_CEEINFO, "TLVEnabled", "TLVError").when(isTlvFeatureShownInReport, ""),
};

// Adds a record with the DCB settings to the port. The fields contain NA if the settings cannot be read.
void HBA_INFOGetCNACEEDetails(Port& port, const sAdapter& adapter, _HOSTINFO& host);

// ---- FIP

Text formatForwarderVlan(Value value);
Text formatFcMap(Value value);

inline constexpr Field FORWARDER[] = {
    {"PrimaryFabricName", MEMBER(RM_FCF_CONNECT_ENTRY, fabric_name), WWN},
    {"PrimarySwitchName", MEMBER(RM_FCF_CONNECT_ENTRY, switch_name), WWN},
    {"DCBVLANID", WHOLE(RM_FCF_CONNECT_ENTRY), formattedBy(formatForwarderVlan), "VLANID"},
};
inline constexpr Field FIP_PARAMS[] = {
    {"FCMap", MEMBER(RM_FCOE_FIP_PARAMS, FCMap), formattedBy(formatFcMap)},
    {"CINVLANID", MEMBER(RM_FCOE_FIP_PARAMS, VLanId), DECIMAL, "CINVlanId"},
};
inline constexpr View FIPCSVHeader = {adapterName, portWwn.as("WWPN"), FORWARDER, FIP_PARAMS};

void HBA_INFOGetFIPDetails(_FCPORT& port, _HOSTINFO& host);

}  // namespace report
