// The methods of CRizCNAMgmt that return true or false: they check the kind of a PCI function, and what its port and
// its adapter support.
#include <algorithm>

#include "common/LetterCase.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "rmapi/cna/channels/MalChannels.h"
#include "rmapi/cna/channels/MalProfiles.h"
#include "rmapi/cna/dcb/MalDcb.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/mal/TagList.h"
#include "rmapi/cna/model/CnaAdapter.h"

// ---- Kinds

static bool isOfKind(const CnaFunction* function, CnaFunctionKind kind)
{
    return function && function->GetCNAType() == kind;
}

bool CRizCNAMgmt::isiSCSI(HBA_NAME name)
{
    return isOfKind(GetCnaFunction(name), CNA_ISCSI);
}

bool CRizCNAMgmt::isNIC(HBA_NAME name)
{
    return isOfKind(GetCnaFunction(name), CNA_NIC);
}

bool CRizCNAMgmt::isRoCE(HBA_NAME name)
{
    return isOfKind(GetCnaFunction(name), CNA_ROCE);
}

bool CRizCNAMgmt::isFCoE(HBA_NAME name)
{
    // Some FCoE ports are reported by the driver, but not by the management service. So also check the ports of the
    // driver.
    const HbaPort* port = m_pFeatureList->GetHbaPortObject(name);
    return isOfKind(GetCnaFunction(name), CNA_FCOE) || (port && port->IsFcoe());
}

// Returns true for the PCI functions of all converged adapters, and not only for those of the Drussel family.
bool CRizCNAMgmt::isDrusSel(HBA_NAME name)
{
    return GetCnaFunction(name) || isFCoE(name);
}

// ---- Ports

bool CRizCNAMgmt::is_NIC_FCoE_Combo(HBA_NAME name)
{
    const CnaPort* port = GetCnaPort(name);
    return port && port->m_NICCount > 0 && port->m_FCoECount > 0;
}

bool CRizCNAMgmt::is_NIC_iSCSI_Combo(HBA_NAME name)
{
    const CnaPort* port = GetCnaPort(name);
    return port && port->m_NICCount > 0 && port->m_iSCSICount > 0;
}

bool CRizCNAMgmt::is_NIC_Only_Combo(HBA_NAME name)
{
    const CnaPort* port = GetCnaPort(name);
    return port && port->m_NICCount > 0 && port->m_iSCSICount == 0 && port->m_FCoECount == 0;
}

// Returns true if the speeds of the port are known, and neither 10 nor 40 Gbit/s is one of them.
bool CRizCNAMgmt::Is1GInterface(HBA_NAME name)
{
    const CnaPort* port = GetCnaPort(name);
    if (!port)
        return false;
    const auto [negotiated, forced, configured] = copyUnderLock(port->m_pAdapter, port->m_SpeedTexts);
    const std::string speeds = negotiated + "," + forced;
    // These adapters have interfaces for 1, 10 and 40 Gbit/s.
    const bool isFaster = speeds.find("10Gb") != std::string::npos || speeds.find("40Gb") != std::string::npos;
    const bool isAnySpeedKnown = !negotiated.empty() || !forced.empty();
    return isAnySpeedKnown && !isFaster;
}

static bool isLinkUpAfterRefresh(CnaFunction& function)
{
    // The driver reports the link of an FCoE function. The management service reports the links of all others.
    if (function.GetCNAType() == CNA_FCOE) {
        HBA_PORTATTRIBUTES attributes{};
        RIZ_CNA_FCOE_GetPortAttributes(function.Name(), &attributes);
        return attributes.PortState == HBA_PORTSTATE_ONLINE;
    }
    function.GetProps(/* unused */ false);
    return copyUnderLock(function.m_pAdapter, function.m_LogicalLinkStatus) == CNA_LINK_UP;
}

// Reads the links of all PCI functions of the port again, and returns true if any of them is up. Despite the word
// "Sibling", this includes the link of the PCI function `name`.
bool CRizCNAMgmt::isLinkUpOnAnySiblingPortFuncs(HBA_NAME name)
{
    const CnaPort* port = GetCnaPort(name);
    return port &&
           std::ranges::any_of(port->m_Functions, [](CnaFunction* each) { return isLinkUpAfterRefresh(*each); });
}

// ---- Settings that the management service reports

namespace {

struct Tags {
    int32_t adapter, port;
};

std::optional<Tags> findAdapterAndPortTags(CRizCNAMgmt& model, HBA_NAME name)
{
    uint32_t adapter = 0, port = 0;
    if (model.GetPortDiscoConfigTags(name, &adapter, &port) != RM_STATUS_OK)
        return std::nullopt;
    return Tags{int32_t(adapter), int32_t(port)};
}

// Reads the channel modes of an adapter. Pass true for `fromProfiles` if it belongs to the Morvane family, whose
// adapters store their modes in profiles.
std::optional<MalChannelMgmtCnaInfo> readChannelModes(CRizCNAMgmt& model, HBA_NAME name, bool fromProfiles = false)
{
    const auto tags = findAdapterAndPortTags(model, name);
    const auto readModes = fromProfiles ? MAL_GetChannelMgmtCnaInfoMorv : MAL_GetChannelMgmtCnaInfo;
    MalChannelMgmtCnaInfo modes{};
    return tags && readModes(tags->adapter, &modes) == RM_STATUS_OK ? std::optional(modes) : std::nullopt;
}

}  // namespace

// Returns true if the adapter works with channels in the mode QEV (CHANNEL_MODE_QEV).
bool CRizCNAMgmt::IsQEVenabled(HBA_NAME name)
{
    const auto modes = readChannelModes(*this, name);
    return modes && copyFieldText(modes->CurrentManagementType) == "QEV";
}

bool CRizCNAMgmt::IsMultiChannelActive(HBA_NAME name)
{
    const auto modes = readChannelModes(*this, name);
    // "N/A" means that the adapter works without channels.
    return modes && copyFieldText(modes->CurrentManagementType) != "N/A";
}

// Returns true if the adapter works with channels now. Despite the name of this function, callers need the current
// mode, and not the mode for the next reboot.
bool CRizCNAMgmt::IsMultiChannelConfigured(HBA_NAME name)
{
    const bool fromProfiles = is_Morvane(name);
    const auto modes = readChannelModes(*this, name, fromProfiles);
    return modes && copyFieldText(modes->CurrentManagementType) != (fromProfiles ? "None" : "N/A");
}

// Returns true if the adapter can work with channels. "MC" stands for "multichannel".
bool CRizCNAMgmt::IsMCSupported(HBA_NAME name)
{
    const auto modes = readChannelModes(*this, name);
    // If the modes cannot be read, the result is true. Calls for channels then report the failure of their own read,
    // and not "not supported".
    return !modes || !upperCase(copyFieldText(modes->SupportedMCTypes)).starts_with("N/A");
}

bool CRizCNAMgmt::IsZJFLEXAvailable(HBA_NAME name)
{
    const auto modes = is_Morvane(name) ? readChannelModes(*this, name, /* fromProfiles */ true) : std::nullopt;
    return modes && std::ranges::any_of(splitText(upperCase(copyFieldText(modes->SupportedMCTypes)), ","),
                                        [](const std::string& mode) { return mode.starts_with("ZJFLEX"); });
}

// Returns true if the port supports data centre bridging (DCB).
bool CRizCNAMgmt::IsDCBAvailable(HBA_NAME name)
{
    // Direzov, Morvane and Brondel adapters can have DCB on all ports. Other adapters cannot have DCB on ports that
    // only have NIC functions.
    const CnaFunction* function = GetCnaFunction(name);
    const bool canHaveDcb = is_Direzov_CNA(name) || is_Morvane(name) ||
                            (function && (isBrondelBoard(function->DeviceId()) || !is_NIC_Only_Combo(name)));
    const auto tags = findAdapterAndPortTags(*this, name);
    MalDcbxPortVars dcbx{};
    return canHaveDcb && !Is1GInterface(name) && tags && MAL_GetDcbxPortVars(tags->port, &dcbx) == RM_STATUS_OK &&
           dcbx.DCBXState != MAL_STATE_UNKNOWN;
}

// Returns true if the port reports whether its priority groups (ETS, enhanced transmission selection) are in use.
bool CRizCNAMgmt::IsETSAvailable(HBA_NAME name)
{
    const auto tags = findAdapterAndPortTags(*this, name);
    MalPgProps groups{};
    return tags && MAL_GetPGProperties(tags->port, &groups) == RM_STATUS_OK &&
           groups.operational.flags.OperationalMode != MAL_STATE_UNKNOWN;
}

bool CRizCNAMgmt::IsQCNAvailable(HBA_NAME name)
{
    const auto tags = findAdapterAndPortTags(*this, name);
    MalQcnProps qcn{};
    return tags && MAL_GetQCNProperties(tags->port, &qcn) == RM_STATUS_OK;
}

// Returns true if the configured profile has a port that can be removed. The first port can never be removed. Another
// port can be removed if its first function can be disabled ("None").
bool CRizCNAMgmt::IsPortRemoveAvailable(HBA_NAME name)
{
    const auto tags = findAdapterAndPortTags(*this, name);
    if (!tags)
        return false;
    const TagList ports(MAL_EnumeratePMPorts, tags->adapter, MAL_CONFIGURED_PROFILE);
    for (size_t i = 1; i < ports.size(); ++i) {
        std::string protocols;
        (MalNode(ports[i]) / "Function0").get("AvailableProtocols", protocols, PROFILE_TEXT_SIZE);
        if (protocols.find("None") != std::string::npos)
            return true;
    }
    return false;
}

bool CRizCNAMgmt::IsLinkReconfigAvailable(HBA_NAME name)
{
    const auto tags = findAdapterAndPortTags(*this, name);
    std::vector<uint32_t> configurations;
    return tags &&
           (MalNode(tags->adapter) / "LinkReconfiguration").listChildNumbers("LinkConfig", configurations) ==
               RM_STATUS_OK &&
           !configurations.empty();
}

// Returns true if SR-IOV is enabled for any NIC function of the adapter.
bool CRizCNAMgmt::IsAdapterSRIOVEnabled(HBA_NAME name)
{
    uint32_t adapter = 0, physical = 0, logical = 0, index = 0;
    // Only the tag of the adapter is used.
    const RM_STATUS status = GetTags(name, &adapter, &physical, &logical, &index);
    if (status == RM_STATUS_ERROR_NOT_SUPPORTED || status == RM_STATUS_ERROR_ILLEGAL_INDEX)
        return false;
    // After any other failure, `adapter` is still 0. This is the root of the service's tree, which has no NIC
    // functions, so the result is also false.
    const TagList functions(MAL_EnumerateHbas, int32_t(adapter), MAL_NIC_FUNCTIONS);
    return std::ranges::any_of(functions, [](int32_t function) {
        MAL_NicPhysicalProperties properties{};
        return MAL_GetGroup_NicPhysicalHBA(function, &properties) == RM_STATUS_OK &&
               properties.SRIOVState == MAL_ENABLED;
    });
}
