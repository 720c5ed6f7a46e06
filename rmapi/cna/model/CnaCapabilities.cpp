// What a converged function is and what it can do. Without a model there are only the FCoE ports of the inventory, and
// what depends on a function, its port or its adapter is answered as for one that is not there.
#include <algorithm>
#include <iterator>

#include "platform/kdl/Kdl.h"
#include "rmapi/cna/model/CnaMgmt.h"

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
    return port && port->IsFcoe();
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

enum Kind : uint8_t { NO_PORT, BANDCORE, DIREZOV, KINDS };

// What is not here is 0 on every kind.
constexpr struct {
    RM_Capability feature;
    uint8_t values[KINDS];
} VALUES[] = {
    // without an FCoE port, on a Bandcore and on a Direzov one
    {FEATURE_RESET, {0, 1, 1}},
    {FEATURE_BOOTFROMSAN, {0, 1, 1}},
    {FEATURE_CHANGEWWN, {0, 1, 1}},
    {FEATURE_TARGETMAP, {0, 1, 1}},
    {FEATURE_DRVPARAMS, {0, 1, 1}},
    {FEATURE_PCIREGS, {1, 1, 1}},
    {FEATURE_BEACON, {1, 1, 1}},
    {FEATURE_EXTLOOP, {1, 1, 1}},
    {FEATURE_ECHOTEST, {0, 1, 1}},
    {FEATURE_DHCHAP, {0, 1, 1}},
    {FEATURE_LUNMASKING, {0, 1, 1}},
    {FEATURE_VPORT, {0, 1, 1}},
    {FEATURE_CEECONFIG, {0, 1, 1}},
    {FEATURE_DIAGDUMP, {2, 2, 2}},
    {FEATURE_INFINITETEST, {1, 1, 1}},
    {FEATURE_PATTERNTEST, {1, 1, 1}},
    {FEATURE_STATISTICS, {0, 1, 1}},
    {FEATURE_VPD, {0, 0, 1}},
    {FEATURE_WWNMGMTDIALOG, {1, 1, 1}},
    {FEATURE_ENABLEBFS, {1, 0, 1}},
    {FEATURE_PORTDISABLE, {1, 1, 1}},
    {FEATURE_FCOE, {0, 1, 1}},
    {FEATURE_DIREZOV_CNA, {0, 0, 1}},
    {FEATURE_CNA, {0, 1, 1}},
    {FEATURE_CNA_FCOE, {0, 1, 1}},
    {FEATURE_CNA_FWDOWNLOAD, {1, 1, 1}},
    {FEATURE_CNA_DDRDMA_TEST, {1, 1, 0}},
    {FEATURE_CNA_MACLOOP_TEST, {1, 1, 1}},
    {FEATURE_CNA_PHYLOOP_TEST, {1, 1, 1}},
    {FEATURE_CNA_417, {0, 0, 1}},
    {FEATURE_CNA_CHANNEL_MANAGEMENT, {1, 1, 1}},
    {FEATURE_CNA_441, {0, 1, 1}},
    {FEATURE_CNA_443, {0, 0, 1}},
};

uint32_t valueOf(uint32_t tag, Kind kind)
{
    const bool asked = std::any_of(std::begin(ASKED), std::end(ASKED),
                                   [&](const auto& range) { return tag >= range.first && tag <= range.last; });
    if (!asked)
        return FEATURE_VALUE_UNNAMED;
    const auto* row =
        std::find_if(std::begin(VALUES), std::end(VALUES), [&](const auto& each) { return each.feature == tag; });
    return row == std::end(VALUES) ? 0 : row->values[kind];
}

bool driverOffers(HbaPort& port, uint64_t feature)
{
    port.ReadDriverFeatures();
    return (port.m_drvFeatureList & feature) != 0;
}

}  // namespace

RM_STATUS CRizCNAMgmt::GetCNAFeature(HBA_NAME function, uint32_t tag, uint32_t* value)
{
    HbaPort* port = isFCoE(function) ? m_pFeatureList->GetHbaPortObject(function) : nullptr;
    const Kind kind = !port ? NO_PORT : port->m_PortType == PORT_TYPE_DIREZOV_FCOE ? DIREZOV : BANDCORE;
    if (port && tag == FEATURE_OAS_SUPPORTED)
        *value = driverOffers(*port, KDL_FEATURE_OAS);
    else if (port && tag == FEATURE_QUORVAL_SUPPORTED)
        *value = driverOffers(*port, KDL_FEATURE_FRAME_PRIORITY);
    else
        *value = valueOf(tag, kind);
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
