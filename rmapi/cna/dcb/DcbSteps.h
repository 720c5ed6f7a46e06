// What the calls of Dcb.h share.
#pragma once

#include "rmapi/cna/dcb/Dcb.h"
#include "rmapi/cna/dcb/DcbTraces.h"

constexpr uint32_t SELECT_BY_PORT_NUMBER = 1;  // as a selector; 0 is by Ethertype
constexpr uint32_t FCOE_ETHERTYPE = 0x8906, FIP_ETHERTYPE = 0x8914, ROCE_ETHERTYPE = 0x8915, ROCE_V2_PORT = 4791;

constexpr MalDcbAdminFlags ALL_DCB_FLAGS_ENABLED = {MAL_ENABLED, MAL_ENABLED, MAL_ENABLED};

// How each call begins: the check of its record, and the tag of the port's configuration node.
RM_STATUS findDcbPortTag(HBA_NAME function, const void* record, int32_t& tag);

RM_STATUS readApplications(int32_t tag, MalAppTlvProps& applications);

// The flags and the id. The administered ones leave bError and bSync alone.
void fillFeature(RM_CEE_FEATURE& feature, RM_CeeFeatureId id, const MalDcbAdminFlags& flags);
void fillFeature(RM_CEE_FEATURE& feature, RM_CeeFeatureId id, const MalDcbOperationalFlags& flags);

inline RM_STATUS findLastFailure(std::initializer_list<RM_STATUS> statuses)
{
    RM_STATUS last = RM_STATUS_OK;
    for (const RM_STATUS status : statuses)
        last = status ? status : last;
    return last;
}
