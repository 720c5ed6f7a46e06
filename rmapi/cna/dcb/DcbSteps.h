// Functions and constants that several source files of Dcb.h use.
#pragma once

#include "rmapi/cna/dcb/Dcb.h"
#include "rmapi/cna/dcb/DcbTraces.h"

// The ProtocolSelector of an application whose ProtocolID is a TCP or UDP port. 0 means that ProtocolID is an
// Ethertype.
constexpr uint32_t SELECT_BY_PORT_NUMBER = 1;
constexpr uint32_t FCOE_ETHERTYPE = 0x8906, FIP_ETHERTYPE = 0x8914, ROCE_ETHERTYPE = 0x8915, ROCE_V2_PORT = 4791;

constexpr MalDcbAdminFlags ALL_DCB_FLAGS_ENABLED = {MAL_ENABLED, MAL_ENABLED, MAL_ENABLED};

// Checks that `record` is not null, and finds the tag of the port's configuration node.
RM_STATUS findDcbPortTag(HBA_NAME function, const void* record, int32_t& tag);

RM_STATUS readApplications(int32_t tag, MalAppTlvProps& applications);

// Fills the id and the flags of a feature. The variant for the administered flags does not change `bError` and `bSync`.
void fillFeature(RM_CEE_FEATURE& feature, RM_CeeFeatureId id, const MalDcbAdminFlags& flags);
void fillFeature(RM_CEE_FEATURE& feature, RM_CeeFeatureId id, const MalDcbOperationalFlags& flags);

// Returns the last status that is a failure, or RM_STATUS_OK.
inline RM_STATUS findLastFailure(std::initializer_list<RM_STATUS> statuses)
{
    RM_STATUS last = RM_STATUS_OK;
    for (const RM_STATUS status : statuses)
        last = status ? status : last;
    return last;
}
