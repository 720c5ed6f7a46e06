// Reads the kind of a port, the version of its driver, its port attributes, and the state of its link.
#include "common/FieldText.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/readings/Readings.h"
#include "rmapi/cna/model/CnaMgmt.h"

// Finds the kind of a port from its capabilities. If the port is a function of a converged adapter, also refreshes a
// group of its attributes.
RM_STATUS readPortKindAndRefreshAttributes(const HBA_NAME& port, uint32_t group, PortKind& kind)
{
    static constexpr struct {
        RM_Capability feature;
        PortKind kind;
    } CONVERGED[] = {
        {FEATURE_CNA_ISCSI, PortKind::Iscsi},
        {FEATURE_CNA_NIC, PortKind::Nic},
        {FEATURE_CNA_FCOE, PortKind::Fcoe},
    };
    RM_STATUS firstFailure = RM_STATUS_OK;  // returned even if a later feature determines the kind
    kind = PortKind::Fc;
    for (const auto& candidate : CONVERGED) {
        uint32_t value = 0;
        const RM_STATUS status = _IntGetHBAFeature(port, candidate.feature, &value);
        if (firstFailure == RM_STATUS_OK)
            firstFailure = status;
        if (status != RM_STATUS_OK || value != 1)
            continue;
        kind = candidate.kind;
        RizRefreshCNAAttrs(port, group);
        break;
    }
    return firstFailure;
}

RM_STATUS readDriverVersion(const HBA_NAME& port, std::string& version)
{
    // This call also refreshes the attributes of a NIC or iSCSI function. It determines the kind of the port even if it
    // reports a failure.
    PortKind kind;
    readPortKindAndRefreshAttributes(port, CNA_GROUP_ALL, kind);
    if (isNicOrIscsi(kind)) {
        char text[256] = "";
        RizGetCNAAttrString(port, DriverVersion, text, sizeof text);
        version = fieldText(text);
        return RM_STATUS_OK;
    }
    HBA_ADAPTERATTRIBUTES adapter{};
    HbaApiPort api(port, __func__);
    if (const RM_STATUS failed = api.status())
        return failed;
    const RM_STATUS status = api.read(adapter);
    version = fieldText(adapter.DriverVersion);
    return status;
}

// ---- State of the link

// Reads the state of the link (KDL_LINK_*).
RM_STATUS CRM_GetLinkInfo(int board, uint8_t* linkState)
{
    KdlLinkInfo info{};
    if (const int failed = KDL_GetLinkInfo(board, &info)) {
        trace(TRACE_DETAIL, "CRM_GetLinkInfo: returned status = %d, linkInfo.a_linkState = %d.\n", failed,
              info.linkState);
        return RM_STATUS_ERROR;
    }
    *linkState = info.linkState;
    return RM_STATUS_OK;
}

// Converts a result of the driver library. Returns otherStatus if there is no special status code for the result.
RM_STATUS convertKdlResultOfLinkSetting(int kdlStatus, RM_STATUS otherStatus)
{
    constexpr int BAD_BOARD = 3, BAD_STATE = 4;
    switch (kdlStatus) {
        case KDL_OK:
            return RM_STATUS_OK;
        case KDL_NOT_SUPPORTED:
            return RM_STATUS_ERROR_NOT_SUPPORTED;
        case BAD_BOARD:
            return RM_STATUS_ERROR_INVALID_HANDLE;
        case BAD_STATE:
            return RM_STATUS_ERROR_STATE_VALUE;
        default:
            return otherStatus;
    }
}

// Reads the setting that keeps the link down after a restart.
RM_STATUS CRM_GetPersistLinkDownCfg(int board, uint8_t* staysDown)
{
    uint16_t setting = 0;
    const int failed = KDL_GetPersistLinkDown(board, &setting);
    if (failed)
        trace(TRACE_DETAIL, "CRM_GetPersistLinkDown: returned status = %d, linkDown = %d.\n", failed, setting);
    else
        *staysDown = setting != 0;
    return convertKdlResultOfLinkSetting(failed, RM_STATUS_ERROR);
}

// Corrects the state that the HBA API reports for a port, if the port is configured to stay down after a restart.
RM_STATUS updateFCPortState(HBA_NAME port, uint32_t* state)
{
    // Some ports cannot be configured in this way. Then the state does not change, and the function returns
    // RM_STATUS_OK or RM_STATUS_ERROR_NOT_SUPPORTED. The callers treat these two codes in the same way.
    uint32_t canBeDisabled = 0;
    if (_IntGetHBAFeature(port, FEATURE_PORTDISABLE, &canBeDisabled) != RM_STATUS_OK || canBeDisabled == 0)
        return RM_STATUS_OK;
    if (hasFeature(port, FEATURE_CNA))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    uint64_t features = 0;
    if (RizGetFCAttrInt64ByWwn(port, DriverFeatureList, &features) != RM_STATUS_OK)
        return RM_STATUS_OK;  // it is unknown whether the port has the setting, so the state does not change
    if (!(features & KDL_FEATURE_PERSIST_LINK_DOWN))
        return RM_STATUS_ERROR_NOT_SUPPORTED;

    uint8_t staysDown = 0;
    if (const RM_STATUS failed = CRM_GetPersistLinkDownCfg(board, &staysDown))
        return failed;
    if (!staysDown)
        return RM_STATUS_OK;
    uint8_t link = 0;
    if (const RM_STATUS failed = CRM_GetLinkInfo(board, &link))
        return failed;
    constexpr uint8_t LINK_UNKNOWN = 0;
    if (link == LINK_UNKNOWN || link > KDL_LINK_HELD_DOWN)
        return RM_STATUS_OK;
    if (link == KDL_LINK_HELD_DOWN)
        *state = FC_PORT_HELD_DOWN;
    else if (*state == HBA_PORTSTATE_ONLINE)
        *state = FC_PORT_ONLINE_PERSIST_DOWN;
    else if (*state == HBA_PORTSTATE_LINKDOWN)
        *state = FC_PORT_DOWN_PERSIST_DOWN;
    return RM_STATUS_OK;
}

RM_STATUS readPortAttributes(const HBA_NAME& port, PortKind kind, HBA_HANDLE& handle, HBA_PORTATTRIBUTES& attributes)
{
    // In the traces of the semaphore, all callers of readPortAttributes() appear under this name.
    static constexpr char CALLER_IN_TRACES[] = "buildPortAttributes";
    HbaApiPort api(port, CALLER_IN_TRACES);
    if (const RM_STATUS failed = api.status())
        return failed;
    handle = api.handle();
    if (const RM_STATUS failed = api.readNamed(attributes))
        return failed;
    if (kind != PortKind::Fcoe)  // updateFCPortState() does not support converged adapters
        updateFCPortState(port, &attributes.PortState);
    return RM_STATUS_OK;
}
