// What a converged function is and what it can do. Without a model there are only the FCoE ports of the inventory, and
// what depends on a function, its port or its adapter is answered as for one that is not there.
#include <algorithm>
#include <iterator>

#include "platform/kdl/Kdl.h"
#include "rmapi/cna/CnaMgmt.h"

bool CRizCNAMgmt::isiSCSI(HBA_NAME)
{
    return false;
}

bool CRizCNAMgmt::isNIC(HBA_NAME)
{
    return false;
}

bool CRizCNAMgmt::isRoCE(HBA_NAME)
{
    return false;
}

bool CRizCNAMgmt::isFCoE(HBA_NAME name)
{
    const HbaPort* port = m_pFeatureList->GetHbaPortObject(name);
    return port && (port->m_PortType == PORT_TYPE_BANDCORE_FCOE || port->m_PortType == PORT_TYPE_DIREZOV_FCOE);
}

bool CRizCNAMgmt::isDrusSel(HBA_NAME name)
{
    return isiSCSI(name) || isFCoE(name) || isNIC(name) || isRoCE(name);
}

namespace {

// Capabilities that converged functions are asked for, from first to last.
constexpr struct {
    uint32_t first, last;
} ASKED[] = {
    {FEATURE_RESET, FEATURE_PORTDISABLE},
    {FEATURE_BLADE, FEATURE_PELLIX},
    {FEATURE_DIREZOV_CNA, FEATURE_DIREZOV_CNA},
    {FEATURE_REFRESH_ATTRS, FEATURE_REFRESH_ATTRS},
    {FEATURE_CNA, FEATURE_CNA_NIC_COUNT},
    {FEATURE_CNA_FWDOWNLOAD, FEATURE_CNA_417},
    {FEATURE_CNA_421, FEATURE_CNA_PERSONALITY},
    {FEATURE_CNA_EXTFATDUMP, FEATURE_CNA_443},
    {FEATURE_CNA_445, FEATURE_DYNAMIC_DPORT_SUPPORTED},
    {FEATURE_NVMEBOOTFROMSAN, FEATURE_NVMEBOOTFROMSAN},
};

struct Subject {
    const HbaPort* fcoePort;  // null: none
    bool isDirezov;
};

uint32_t always(const Subject&)
{
    return 1;
}

uint32_t secondLevel(const Subject&)
{
    return 2;
}

uint32_t onFcoe(const Subject& subject)
{
    return subject.fcoePort != nullptr;
}

uint32_t onDirezov(const Subject& subject)
{
    return subject.isDirezov;
}

uint32_t exceptDirezov(const Subject& subject)
{
    return !subject.isDirezov;
}

uint32_t exceptOtherFcoe(const Subject& subject)
{
    return !subject.fcoePort || subject.isDirezov;
}

template <uint64_t BIT>
uint32_t driverOffers(const Subject& subject)
{
    return subject.fcoePort && (subject.fcoePort->m_drvFeatureList & BIT);
}

// The others are 0.
constexpr struct {
    RM_Capability feature;
    uint32_t (*value)(const Subject& subject);
} RULES[] = {
    {FEATURE_RESET, onFcoe},
    {FEATURE_BOOTFROMSAN, onFcoe},
    {FEATURE_CHANGEWWN, onFcoe},
    {FEATURE_TARGETMAP, onFcoe},
    {FEATURE_DRVPARAMS, onFcoe},
    {FEATURE_PCIREGS, always},
    {FEATURE_BEACON, always},
    {FEATURE_EXTLOOP, always},
    {FEATURE_ECHOTEST, onFcoe},
    {FEATURE_DHCHAP, onFcoe},
    {FEATURE_LUNMASKING, onFcoe},
    {FEATURE_VPORT, onFcoe},
    {FEATURE_CEECONFIG, onFcoe},
    {FEATURE_DIAGDUMP, secondLevel},
    {FEATURE_INFINITETEST, always},
    {FEATURE_PATTERNTEST, always},
    {FEATURE_STATISTICS, onFcoe},
    {FEATURE_VPD, onDirezov},
    {FEATURE_WWNMGMTDIALOG, always},
    {FEATURE_ENABLEBFS, exceptOtherFcoe},
    {FEATURE_PORTDISABLE, always},
    {FEATURE_FCOE, onFcoe},
    {FEATURE_DIREZOV_CNA, onDirezov},
    {FEATURE_CNA, onFcoe},
    {FEATURE_CNA_FCOE, onFcoe},
    {FEATURE_CNA_FWDOWNLOAD, always},
    {FEATURE_CNA_DDRDMA_TEST, exceptDirezov},
    {FEATURE_CNA_MACLOOP_TEST, always},
    {FEATURE_CNA_PHYLOOP_TEST, always},
    {FEATURE_CNA_417, onDirezov},
    {FEATURE_CNA_CHANNEL_MANAGEMENT, always},
    {FEATURE_CNA_441, onFcoe},
    {FEATURE_CNA_443, onDirezov},
    {FEATURE_OAS_SUPPORTED, driverOffers<KDL_FEATURE_OAS>},
    {FEATURE_QUORVAL_SUPPORTED, driverOffers<KDL_FEATURE_FRAME_PRIORITY>},
};

uint32_t evaluate(const Subject& subject, uint32_t tag)
{
    const bool asked = std::any_of(std::begin(ASKED), std::end(ASKED),
                                   [&](const auto& range) { return tag >= range.first && tag <= range.last; });
    if (!asked)
        return FEATURE_VALUE_UNNAMED;
    const auto* rule =
        std::find_if(std::begin(RULES), std::end(RULES), [&](const auto& row) { return row.feature == tag; });
    return rule == std::end(RULES) ? 0 : rule->value(subject);
}

}  // namespace

RM_STATUS CRizCNAMgmt::GetCNAFeature(HBA_NAME function, uint32_t tag, uint32_t* value)
{
    const Subject subject{isFCoE(function) ? m_pFeatureList->GetHbaPortObject(function) : nullptr,
                          is_Direzov_CNA(function)};
    *value = evaluate(subject, tag);
    return RM_STATUS_OK;
}

RM_STATUS CRizCNAMgmt::GetCNAFeatureList(HBA_NAME function, uint32_t length, uint8_t* values)
{
    for (uint32_t tag = 0; tag < std::min<uint32_t>(length, FEATURE_COUNT); ++tag) {
        uint32_t value;
        GetCNAFeature(function, tag, &value);
        values[tag] = uint8_t(value);
    }
    return RM_STATUS_OK;
}
