// Functions for the trunks, the transceivers and the flash chip of local ports.
#include <algorithm>

#include "RmParams.h"
#include "common/Log.h"
#include "rmapi/adapters/flash/FlashPart.h"
#include "rmapi/config/links/Transceivers.h"
#include "rmapi/config/links/Trunks.h"

RM_STATUS LRM_SetTrunkMode(HBA_NAME port, int mode)
{
    trace(TRACE_ENTRY, "LRM_SetTrunkMode:");
    return CRM_SetTrunkMode(port, mode);
}

RM_STATUS LRM_GetTrunkInfo(HBA_NAME port, RM_TRUNK_INFO* info)
{
    trace(TRACE_ENTRY, "LRM_GetTrunkInfo:");
    return info ? CRM_GetTrunkInfo(port, info) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_GetSffData(HBA_NAME port, RM_SFF_DATA* data, uint32_t* size)
{
    if (!data || !size)
        return RM_STATUS_ERROR_INVALID_ARG;
    return CRM_GetSffData(port, data, size);
}

// Reads the data of the transceivers of a trunk. A lane is one of the links of the trunk.
RM_STATUS LRM_GetTrunkedSffData(HBA_NAME port, const RM_TRUNK_INFO* trunk, RM_TRUNKED_SFF_DATA* data, uint32_t* size)
{
    trace(TRACE_DETAIL, "LRM_GetTrunkedSffData : We here.");
    if (!trunk || !data || !size || data->laneCount == 0 || data->laneCount > TRUNK_MAX_LINKS)
        return RM_STATUS_ERROR_INVALID_ARG;
    *size = 0;  // after a failure, the caller receives this size
    // In the mode TRUNK_TWO_LINKS, an adapter with four links has two trunks. But CRM_GetTrunkedSffData() needs the
    // number of a link within the whole adapter.
    uint32_t firstLane = 0;
    const bool hasTwoTrunks = trunk->trunkMode == TRUNK_TWO_LINKS && trunk->linkCount > 2;
    if (hasTwoTrunks)
        if (const RM_STATUS failed = findFirstLinkOfTrunk(port, firstLane))
            return failed;
    *size = sizeof(RM_SFF_DATA);  // the size of the data of one lane; the calls below set the same size
    // Some programs always request TRUNK_MAX_LINKS lanes. After a trunk of two links, these are not lanes of this port.
    const uint32_t lanesOfTrunk = trunk->trunkMode == TRUNK_TWO_LINKS ? 2 : TRUNK_MAX_LINKS;
    std::fill_n(data->lanes, data->laneCount, RM_SFF_DATA{});
    RM_STATUS status = RM_STATUS_OK;
    bool hasReadAny = false;
    for (uint32_t lane = 0; lane < std::min(data->laneCount, lanesOfTrunk); ++lane) {
        RM_SFF_DATA laneData{};
        status = CRM_GetTrunkedSffData(port, firstLane + lane, &laneData, size);
        if (status != RM_STATUS_OK)
            continue;
        data->lanes[lane] = laneData;
        hasReadAny = true;
    }
    if (hasReadAny)
        return RM_STATUS_OK;
    *size = 0;
    return status;
}

RM_STATUS LRM_GetFlashPart(HBA_NAME port, int32_t* id)
{
    trace(TRACE_ENTRY, "LRM_GetFlashPart:");
    return CRM_GetFlashPart(port, id);
}
