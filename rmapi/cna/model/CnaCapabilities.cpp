// Determines the capabilities of the PCI functions of converged adapters, again for each call. Each row of RULES
// contains the code that determines a value, and the numbers of all capabilities that have this value.
//
// The driver reports some FCoE ports that the management service does not report. Such a port has no CnaFunction,
// CnaPort and CnaAdapter, and supports nothing that depends on these objects.
#include <algorithm>

#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/cna/model/CnaAdapter.h"

namespace {

// The numbers of capabilities that have no name in RmAttributes.h.
enum : uint32_t {
    TWISTED_PAIR_429 = 429,
    NEVER_SUPPORTED = 433,
    SRIOV_ENABLED = 434,
    SRIOV_SETTABLE = 435,
    MORVANE_437 = 437,
    HAS_DCB = 440,
    HAS_ZJFLEX = 446,
    HAS_LOOPBACK = 447,
    PORTS_REMOVABLE = 448,
    LINKS_CONFIGURABLE = 449,
};

// The function whose capabilities are determined, with its port and its adapter. The pointers are null for an FCoE port
// that the management service does not report.
struct FunctionInfo {
    CRizCNAMgmt& model;
    const HBA_NAME name;
    const CnaFunction* const function = model.GetCnaFunction(name);
    const CnaPort* const port = model.GetCnaPort(name);
    const CnaAdapter* const adapter = model.GetCnaAdapter(name);

    bool isFcoe() const { return model.isFCoE(name); }
    bool isEthernet() const { return model.isNIC(name) || model.isRoCE(name); }
    bool isDirezov() const { return is_Direzov_CNA(name); }
    bool isMorvane() const { return is_Morvane(name); }
    bool isOfFamily(int (*isFamily)(uint32_t device)) const { return function && isFamily(function->DeviceId()); }
    bool isAfterSecondGeneration() const { return adapter && adapter->IsAfterSecondGeneration(); }
    bool isTwistedPair() const { return port && port->IsTwistedPair(); }
    // Ports with the interface kind 19 have no transceiver, no extended counters and no settings for SR-IOV. Nothing
    // else is known about this kind.
    bool hasSimpleInterface() const
    {
        constexpr int32_t SIMPLE_INTERFACE = 19;
        return port && copyUnderLock(adapter, port->m_InterfaceKind) == SIMPLE_INTERFACE;
    }
};

bool driverSupportsFeature(const FunctionInfo& info, uint64_t feature)
{
    HbaPort* port = info.isFcoe() ? getInventory().GetHbaPortObject(info.name) : nullptr;
    if (port)
        port->RefreshDriverFeatures();
    return port && (port->m_drvFeatureList & feature) != 0;
}

// All Direzov adapters and all FCoE functions have product data. Other functions have it since the third generation.
bool hasProductData(const FunctionInfo& info)
{
    return info.isDirezov() ||
           (info.function && (info.function->GetCNAType() == CNA_FCOE || info.isAfterSecondGeneration()));
}

// The meaning of the capability 417 is unknown. All functions have it, except on second-generation ports that only have
// NIC functions.
bool supportsFeature417(const FunctionInfo& info)
{
    if (info.isDirezov())
        return true;
    if (!info.port || !info.port->m_pAdapter)
        return false;
    return !info.port->m_pAdapter->IsSecondGeneration() || info.port->m_iSCSICount > 0 || info.port->m_FCoECount > 0;
}

bool canSetSriov(const FunctionInfo& info)
{
    if (info.hasSimpleInterface())  // such ports have no settings for SR-IOV
        return false;
    if (info.isOfFamily(isBrondelBoard))  // they only support SR-IOV while they work without channels
        return !info.model.IsMultiChannelConfigured(info.name);
    return info.isOfFamily(isMorvaneBoard) && RizIsSriovSettable(info.name);
}

// The meaning of the capability 441 is unknown.
bool supportsFeature441(const FunctionInfo& info)
{
    if (info.isMorvane())
        return info.model.IsETSAvailable(info.name);
    return (info.model.isDrusSel(info.name) || info.isDirezov()) && !info.model.IsMultiChannelActive(info.name);
}

// The meaning of the capability 443 is unknown. In the second generation, the functions of a port with both NIC and
// iSCSI functions do not have it. Direzov and Morvane adapters never belong to the second generation.
bool supportsFeature443(const FunctionInfo& info)
{
    return info.isDirezov() || info.isMorvane() || info.isAfterSecondGeneration() ||
           (info.adapter && !info.model.is_NIC_iSCSI_Combo(info.name));
}

#define VALUE(...) [](const FunctionInfo& info [[maybe_unused]]) -> uint32_t { return __VA_ARGS__; }
constexpr struct {
    std::array<uint32_t, 12> tags;  // the numbers of the capabilities; unused elements are 0
    uint32_t (*value)(const FunctionInfo&);
} RULES[] = {
    {{FEATURE_FWDOWNLOAD, FEATURE_QUICKTEST, FEATURE_POSTTEST, FEATURE_FLASHLOADLIST, FEATURE_WAKEUPS, FEATURE_ADVDIAG,
      FEATURE_PCILOOP, FEATURE_INTLOOP, FEATURE_CEEDOWNLOAD, FEATURE_LOOPMAP},
     VALUE(0)},
    {{FEATURE_BLADE, FEATURE_NVLOG, FEATURE_TEMPERATURE, FEATURE_COMSTAR, FEATURE_ZOV_VORSTA, FEATURE_TAMREL,
      FEATURE_PELLIXENTERPRISE, FEATURE_PELLIXBLADE, FEATURE_SILVAR, FEATURE_QUOSTIN, FEATURE_QUENOR, FEATURE_PELLIX},
     VALUE(0)},
    {{FEATURE_REFRESH_ATTRS, FEATURE_CNA_REBOOT, NEVER_SUPPORTED, FEATURE_FEC_ENABLE, FEATURE_NVME_SUPPORTED,
      FEATURE_SECURE_FW_SUPPORTED, FEATURE_FA_PWWN_SUPPORTED, FEATURE_GET_FW_PARAMS_SUPPORTED,
      FEATURE_IS_SLI4_FC_ADAPTER, FEATURE_DYNAMIC_DPORT_SUPPORTED, FEATURE_NVMEBOOTFROMSAN},
     VALUE(0)},
    {{FEATURE_PCIREGS, FEATURE_BEACON, FEATURE_INFINITETEST, FEATURE_PATTERNTEST, FEATURE_WWNMGMTDIALOG,
      FEATURE_PORTDISABLE, FEATURE_CNA_FWDOWNLOAD, FEATURE_CNA_MACLOOP_TEST, FEATURE_CNA_PHYLOOP_TEST,
      FEATURE_CNA_CHANNEL_MANAGEMENT},
     VALUE(1)},
    {{FEATURE_DIAGDUMP}, VALUE(2)},

    // These capabilities depend on the kind of the function.
    {{FEATURE_RESET, FEATURE_BOOTFROMSAN, FEATURE_CHANGEWWN, FEATURE_TARGETMAP, FEATURE_DRVPARAMS, FEATURE_ECHOTEST,
      FEATURE_DHCHAP, FEATURE_LUNMASKING, FEATURE_VPORT, FEATURE_CEECONFIG, FEATURE_FCOE, FEATURE_CNA_FCOE},
     VALUE(info.isFcoe())},
    {{FEATURE_CNA}, VALUE(info.model.isDrusSel(info.name))},
    {{FEATURE_CNA_ISCSI}, VALUE(info.model.isiSCSI(info.name))},
    {{FEATURE_CNA_NIC}, VALUE(info.isEthernet())},
    {{FEATURE_CNA_NIC_OR_ISCSI}, VALUE(info.isEthernet() || info.model.isiSCSI(info.name))},
    {{FEATURE_ROCE, FEATURE_UNLIMITED_GROUP}, VALUE(info.model.isRoCE(info.name))},
    {{FEATURE_CNA_EXTFATDUMP, FEATURE_CNA_CORE_DUMP}, VALUE(info.function != nullptr)},
    {{FEATURE_ENABLEBFS}, VALUE(!info.isFcoe() || info.isDirezov())},
    {{FEATURE_OAS_SUPPORTED}, VALUE(driverSupportsFeature(info, KDL_FEATURE_OAS))},
    {{FEATURE_QUORVAL_SUPPORTED}, VALUE(driverSupportsFeature(info, KDL_FEATURE_FRAME_PRIORITY))},

    // These capabilities depend on the port.
    {{FEATURE_EXTLOOP}, VALUE(!info.isTwistedPair())},
    {{FEATURE_STATISTICS}, VALUE(info.isFcoe() || info.isTwistedPair())},
    {{FEATURE_TRANSCEIVER}, VALUE(info.port && !info.hasSimpleInterface() && !info.isTwistedPair())},
    {{FEATURE_EXTENDED_CNA_COUNTERS}, VALUE(info.isTwistedPair() && !info.hasSimpleInterface())},
    {{FEATURE_MDIO_TEST, FEATURE_TDR_TEST, TWISTED_PAIR_429}, VALUE(info.isTwistedPair())},
    {{FEATURE_CNA_NIC_FCOE_COMBO}, VALUE(info.model.is_NIC_FCoE_Combo(info.name))},
    {{FEATURE_CNA_NIC_ISCSI_COMBO}, VALUE(info.model.is_NIC_iSCSI_Combo(info.name))},
    {{FEATURE_CNA_417}, VALUE(supportsFeature417(info))},

    // These capabilities depend on the adapter, for example on its family.
    {{FEATURE_DIREZOV_CNA}, VALUE(info.isDirezov())},
    {{FEATURE_MORVANE, MORVANE_437}, VALUE(info.isMorvane())},
    {{FEATURE_CNA_421}, VALUE(info.isOfFamily(isBandcoreBoard))},
    {{FEATURE_BRONDEL}, VALUE(info.isOfFamily(isBrondelBoard))},
    {{FEATURE_VPD}, VALUE(hasProductData(info))},
    {{FEATURE_CNA_DDRDMA_TEST}, VALUE(!info.isDirezov())},
    {{FEATURE_CNA_PERSONALITY}, VALUE(info.function && !info.isDirezov())},
    {{FEATURE_CNA_443}, VALUE(supportsFeature443(info))},
    {{HAS_LOOPBACK}, VALUE(info.adapter&& info.adapter->isLoopbackSupported())},

    // These capabilities have the same value for all functions of this host.
    {{FEATURE_CNA_COUNT}, VALUE(info.model.GetCnaCount())},
    {{FEATURE_CNA_ISCSI_PHY_COUNT}, VALUE(info.model.GetiSCSICount())},
    {{FEATURE_CNA_FCOE_COUNT}, VALUE(info.model.GetFCoECount())},
    {{FEATURE_CNA_NIC_COUNT}, VALUE(info.model.GetNICCount())},

    // These capabilities depend on settings of the adapter. They are read from the management service in each call.
    {{FEATURE_CNA_QEV}, VALUE(info.isAfterSecondGeneration() && info.model.IsMCSupported(info.name))},
    {{FEATURE_CNA_QEV_ENABLED}, VALUE(info.model.IsQEVenabled(info.name))},
    {{SRIOV_ENABLED}, VALUE(info.model.IsAdapterSRIOVEnabled(info.name))},
    {{SRIOV_SETTABLE}, VALUE(canSetSriov(info))},
    {{HAS_DCB}, VALUE(info.model.IsDCBAvailable(info.name))},
    {{FEATURE_CNA_441}, VALUE(supportsFeature441(info))},
    {{FEATURE_CNA_445}, VALUE(info.model.IsQCNAvailable(info.name))},
    {{HAS_ZJFLEX}, VALUE(info.model.IsZJFLEXAvailable(info.name))},
    {{PORTS_REMOVABLE}, VALUE(info.model.IsPortRemoveAvailable(info.name))},
    {{LINKS_CONFIGURABLE}, VALUE(info.isMorvane() && info.model.IsLinkReconfigAvailable(info.name))},
};
#undef VALUE

// The members `value` of RULES, indexed by the number of the capability. An element is null if the capability does not
// apply to converged adapters.
constexpr auto RULES_BY_TAG = [] {
    std::array<uint32_t (*)(const FunctionInfo&), FEATURE_COUNT> rules{};
    for (const auto& rule : RULES)
        for (const uint32_t tag : rule.tags)
            if (tag != 0)  // the unused elements of `tags` are 0
                rules[tag] = rule.value;
    return rules;
}();

}  // namespace

RM_STATUS CRizCNAMgmt::GetCNAFeature(HBA_NAME function, uint32_t tag, uint32_t* value)
{
    if (tag == FEATURE_REFRESH_ATTRS)  // this is not a capability: a caller reads it to request a refresh
        RequestAttributeRefresh();
    // Despite its name, FEATURE_VALUE_UNNAMED means that the capability is not defined for converged functions.
    *value = tag < FEATURE_COUNT && RULES_BY_TAG[tag] ? RULES_BY_TAG[tag]({*this, function}) : FEATURE_VALUE_UNNAMED;
    return RM_STATUS_OK;
}

// Returns the capabilities of a function: values[n] receives the value of the capability with the number n.
RM_STATUS CRizCNAMgmt::GetCNAFeatureList(HBA_NAME function, uint32_t length, uint8_t* values)
{
    // Read all capabilities, even if the list of the caller is shorter. One of the tags is FEATURE_REFRESH_ATTRS, which
    // is not a capability: reading it requests a refresh of the attributes.
    for (uint32_t tag = 0; tag < FEATURE_COUNT; ++tag) {
        uint32_t value;
        GetCNAFeature(function, tag, &value);
        if (tag < length)
            values[tag] = uint8_t(value);
    }
    return RM_STATUS_OK;
}
