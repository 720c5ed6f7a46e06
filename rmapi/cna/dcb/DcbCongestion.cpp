// Reads and writes the settings for congestion notification (QCN).
#include "rmapi/cna/dcb/DcbSteps.h"

// Copies the flags of `setting`, which is the setting of the administrator or the setting of the link partner.
template <typename Setting>
static void fillQcnFlags(CnaQCNConfiguration& qcn, const Setting& setting)
{
    fillDcbFeature(qcn.feature, CEE_QCN, MalDcbAdminFlags{setting.Willing, setting.Advertise, setting.Enabled});
}

template <typename Setting>
static void fillQcnPriorities(CnaQCNConfiguration& qcn, const Setting& setting)
{
    qcn.CNPVBitMap = setting.CNPVBitMap;
    qcn.ReadyBitMap = setting.ReadyBitMap;
}

RM_STATUS RIZ_CNA_GetQCNSetting(HBA_NAME port, CnaQCNConfiguration* qcn, uint8_t selector)
{
    if (selector > CEE_LINK_PARTNER)
        return RM_STATUS_ERROR_PARAM_VALUE;
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, qcn, tag))
        return failed;
    MalQcnProps read{};
    if (const RM_STATUS failed = MAL_GetQCNProperties(tag, &read))
        return failed;

    *qcn = {};
    if (selector == CEE_ADMINISTERED) {
        fillQcnFlags(*qcn, read.admin);
        fillQcnPriorities(*qcn, read.admin);
    } else if (selector == CEE_LINK_PARTNER) {
        fillQcnFlags(*qcn, read.peer);
        fillQcnPriorities(*qcn, read.peer);
        qcn->feature.bError = read.peer.Error;  // the setting of the administrator does not have this flag
    } else {
        const auto& operational = read.operational;
        fillDcbFeature(qcn->feature, CEE_QCN,
                       MalDcbOperationalFlags{.Synced = operational.Synced,
                                              .Error = operational.Error,
                                              .OperationalMode = operational.OperationalMode});
        fillQcnPriorities(*qcn, operational);
    }
    return RM_STATUS_OK;
}

RM_STATUS RIZ_CNA_SetQCNSetting(HBA_NAME port, const CnaQCNConfiguration* qcn)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, qcn, tag))
        return failed;
    const MalQcnProps wanted{.admin = {.Advertise = int32_t(qcn->feature.bAdvertise),
                                       .Enabled = int32_t(qcn->feature.bEnabled),
                                       .Willing = int32_t(qcn->feature.bWilling)}};
    printMALQCN("Before Set QCN Setting", RM_STATUS_OK, &wanted);
    const RM_STATUS status = MAL_SetQCNProperties(tag, &wanted);
    printMALQCN("After Set QCN Setting", status, &wanted);
    return status;
}

RM_STATUS RIZ_CNA_GetQCNParams(HBA_NAME port, CnaQCNParams* params)
{
    if (!params)
        return RM_STATUS_ERROR_NULL_BUFFER;
    if (params->defaults == 1)
        return GetQCNDefaultParams(port, params);
    params->version = 1;
    // Read all three settings, even if one of them cannot be read. The third one is that of the link partner.
    return findLastFailure({RIZ_CNA_GetQCNSetting(port, &params->administered, CEE_ADMINISTERED),
                            RIZ_CNA_GetQCNSetting(port, &params->operational, CEE_OPERATIONAL),
                            RIZ_CNA_GetQCNSetting(port, &params->third, CEE_LINK_PARTNER)});
}

RM_STATUS RIZ_CNA_SetQCNParams(HBA_NAME port, const CnaQCNConfiguration* qcn)
{
    return qcn ? RIZ_CNA_SetQCNSetting(port, qcn) : RM_STATUS_ERROR_INVALID_ARG;
}
