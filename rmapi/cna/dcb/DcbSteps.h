// Functions and constants for the source files that implement Dcb.h.
#pragma once

#include "rmapi/cna/dcb/Dcb.h"
#include "rmapi/cna/dcb/DcbTraces.h"

// The ProtocolSelector of an application says what its ProtocolID contains: a TCP or UDP port if the selector is
// SELECT_BY_PORT_NUMBER, and an Ethertype if the selector is 0.
constexpr uint32_t SELECT_BY_PORT_NUMBER = 1;
constexpr uint32_t FCOE_ETHERTYPE = 0x8906, FIP_ETHERTYPE = 0x8914, ROCE_ETHERTYPE = 0x8915, ROCE_V2_PORT = 4791;

constexpr MalDcbAdminFlags ALL_DCB_FLAGS_ENABLED = {MAL_ENABLED, MAL_ENABLED, MAL_ENABLED};

// Selects the settings of the link partner. They only exist for congestion notification.
constexpr RM_CeeSelector CEE_LINK_PARTNER = CEE_THIRD;

// Finds the tag of the port's configuration node. Returns RM_STATUS_ERROR_NULL_BUFFER if `record` is null: the
// functions of Dcb.h pass the record of their caller, so that they need not check it themselves.
RM_STATUS checkNotNullAndFindPortTag(HBA_NAME function, const void* record, int32_t& tag);

RM_STATUS readAndLogDcbApplications(int32_t tag, MalAppTlvProps& applications);

// Fills the id and the flags of a feature. For the flags of the administrator, `bError` and `bSync` keep their values,
// because these flags only exist in operational settings.
void fillDcbFeature(RM_CEE_FEATURE& feature, RM_CeeFeatureId id, const MalDcbAdminFlags& flags);
void fillDcbFeature(RM_CEE_FEATURE& feature, RM_CeeFeatureId id, const MalDcbOperationalFlags& flags);

// Returns the last status that is a failure, or RM_STATUS_OK. Use it to make several calls one after the other, even if
// one of them fails: findLastFailure({first(), second()}).
inline RM_STATUS findLastFailure(std::initializer_list<RM_STATUS> statuses)
{
    RM_STATUS last = RM_STATUS_OK;
    for (const RM_STATUS status : statuses)
        last = status ? status : last;
    return last;
}
