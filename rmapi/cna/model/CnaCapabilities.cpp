// What a converged function can do: a row for each capability. Nothing is remembered. For an FCoE port that only the
// inventory knows, what depends on a function, its port or its adapter is answered as for one that is not there.
#include <algorithm>

#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/cna/model/CnaAdapter.h"

namespace {

// Capabilities that have no name, and that only this model tells apart.
enum : uint32_t {
    LAST_OF_TWISTED_PAIR = 429,
    NEVER_OFFERED = 433,
    SRIOV_IS_ON = 434,
    SRIOV_CAN_BE_SET = 435,
    ALSO_MORVANE = 437,
    HAS_DCB = 440,
    HAS_ZJFLEX = 446,
    HAS_LOOPBACK = 447,
    PORTS_CAN_BE_REMOVED = 448,
    LINKS_CAN_BE_CHANGED = 449,
};

struct Asked {
    CRizCNAMgmt& model;
    const HBA_NAME name;
    const CnaFunction* const function = model.GetCnaFunction(name);  // null, as the next two, when there is none
    const CnaPort* const port = model.GetCnaPort(name);
    const CnaAdapter* const adapter = model.GetCnaAdapter(name);

    bool isFcoe() const { return model.isFCoE(name); }
    bool isEthernet() const { return model.isNIC(name) || model.isRoCE(name); }
    bool isDirezov() const { return is_Direzov_CNA(name); }
    bool isMorvane() const { return is_Morvane(name); }
    bool isOf(int (*family)(uint32_t device)) const { return function && family(function->DeviceId()); }
    bool isLater() const { return adapter && adapter->IsAfterSecondGeneration(); }
    bool isTwistedPair() const { return port && port->IsTwistedPair(); }
    bool hasPlainPhy() const  // one without transceiver, counters or SR-IOV
    {
        constexpr int32_t PLAIN = 19;
        return port && copyUnderLock(adapter, port->m_InterfaceKind) == PLAIN;
    }
};

bool driverOffers(const Asked& it, uint64_t feature)
{
    HbaPort* port = it.isFcoe() ? mainFeatureList().GetHbaPortObject(it.name) : nullptr;
    if (port)
        port->UpdateDriverFeatures();
    return port && (port->m_drvFeatureList & feature) != 0;
}

bool hasVpd(const Asked& it)
{
    return it.isDirezov() || (it.function && (it.function->GetCNAType() == CNA_FCOE || it.isLater()));
}

bool has417(const Asked& it)
{
    if (it.isDirezov())
        return true;
    if (!it.port || !it.port->m_pAdapter)
        return false;
    return !it.port->m_pAdapter->IsSecondGeneration() || it.port->m_iSCSICount > 0 || it.port->m_FCoECount > 0;
}

bool canSetSriov(const Asked& it)
{
    if (it.hasPlainPhy())
        return false;
    if (it.isOf(isBrondelBoard))
        return !it.model.IsMultiChannelConfigured(it.name);
    return it.isOf(isMorvaneBoard) && RizIsSriovSettable(it.name);
}

bool has441(const Asked& it)
{
    if (it.isMorvane())
        return it.model.IsETSAvailable(it.name);
    return (it.model.isDrusSel(it.name) || it.isDirezov()) && !it.model.IsMultiChannelActive(it.name);
}

bool has443(const Asked& it)
{
    return it.isDirezov() || it.isMorvane() || it.isLater() || (it.adapter && !it.model.is_NIC_iSCSI_Combo(it.name));
}

#define IS(...) [](const Asked& it [[maybe_unused]]) -> uint32_t { return __VA_ARGS__; }
constexpr struct {
    std::array<uint32_t, 12> tags;  // 0 is none
    uint32_t (*value)(const Asked&);
} RULES[] = {
    {{FEATURE_FWDOWNLOAD, FEATURE_QUICKTEST, FEATURE_POSTTEST, FEATURE_FLASHLOADLIST, FEATURE_WAKEUPS, FEATURE_ADVDIAG,
      FEATURE_PCILOOP, FEATURE_INTLOOP, FEATURE_CEEDOWNLOAD, FEATURE_LOOPMAP},
     IS(0)},
    {{FEATURE_BLADE, FEATURE_NVLOG, FEATURE_TEMPERATURE, FEATURE_COMSTAR, FEATURE_ZOV_VORSTA, FEATURE_TAMREL,
      FEATURE_PELLIXENTERPRISE, FEATURE_PELLIXBLADE, FEATURE_SILVAR, FEATURE_QUOSTIN, FEATURE_QUENOR, FEATURE_PELLIX},
     IS(0)},
    {{FEATURE_REFRESH_ATTRS, FEATURE_CNA_REBOOT, NEVER_OFFERED, FEATURE_FEC_ENABLE, FEATURE_NVME_SUPPORTED,
      FEATURE_SECURE_FW_SUPPORTED, FEATURE_FA_PWWN_SUPPORTED, FEATURE_GET_FW_PARAMS_SUPPORTED,
      FEATURE_IS_SLI4_FC_ADAPTER, FEATURE_DYNAMIC_DPORT_SUPPORTED, FEATURE_NVMEBOOTFROMSAN},
     IS(0)},
    {{FEATURE_PCIREGS, FEATURE_BEACON, FEATURE_INFINITETEST, FEATURE_PATTERNTEST, FEATURE_WWNMGMTDIALOG,
      FEATURE_PORTDISABLE, FEATURE_CNA_FWDOWNLOAD, FEATURE_CNA_MACLOOP_TEST, FEATURE_CNA_PHYLOOP_TEST,
      FEATURE_CNA_CHANNEL_MANAGEMENT},
     IS(1)},
    {{FEATURE_DIAGDUMP}, IS(2)},

    // By the kind of function
    {{FEATURE_RESET, FEATURE_BOOTFROMSAN, FEATURE_CHANGEWWN, FEATURE_TARGETMAP, FEATURE_DRVPARAMS, FEATURE_ECHOTEST,
      FEATURE_DHCHAP, FEATURE_LUNMASKING, FEATURE_VPORT, FEATURE_CEECONFIG, FEATURE_FCOE, FEATURE_CNA_FCOE},
     IS(it.isFcoe())},
    {{FEATURE_CNA}, IS(it.model.isDrusSel(it.name))},
    {{FEATURE_CNA_ISCSI}, IS(it.model.isiSCSI(it.name))},
    {{FEATURE_CNA_NIC}, IS(it.isEthernet())},
    {{FEATURE_CNA_NIC_OR_ISCSI}, IS(it.isEthernet() || it.model.isiSCSI(it.name))},
    {{FEATURE_ROCE, FEATURE_UNLIMITED_GROUP}, IS(it.model.isRoCE(it.name))},
    {{FEATURE_CNA_EXTFATDUMP, FEATURE_CNA_CORE_DUMP}, IS(it.function != nullptr)},
    {{FEATURE_ENABLEBFS}, IS(!it.isFcoe() || it.isDirezov())},
    {{FEATURE_OAS_SUPPORTED}, IS(driverOffers(it, KDL_FEATURE_OAS))},
    {{FEATURE_QUORVAL_SUPPORTED}, IS(driverOffers(it, KDL_FEATURE_FRAME_PRIORITY))},

    // By its port
    {{FEATURE_EXTLOOP}, IS(!it.isTwistedPair())},
    {{FEATURE_STATISTICS}, IS(it.isFcoe() || it.isTwistedPair())},
    {{FEATURE_TRANSCEIVER}, IS(it.port && !it.hasPlainPhy() && !it.isTwistedPair())},
    {{FEATURE_EXTENDED_CNA_COUNTERS}, IS(it.isTwistedPair() && !it.hasPlainPhy())},
    {{FEATURE_MDIO_TEST, FEATURE_TDR_TEST, LAST_OF_TWISTED_PAIR}, IS(it.isTwistedPair())},
    {{FEATURE_CNA_NIC_FCOE_COMBO}, IS(it.model.is_NIC_FCoE_Combo(it.name))},
    {{FEATURE_CNA_NIC_ISCSI_COMBO}, IS(it.model.is_NIC_iSCSI_Combo(it.name))},
    {{FEATURE_CNA_417}, IS(has417(it))},

    // By its adapter
    {{FEATURE_DIREZOV_CNA}, IS(it.isDirezov())},
    {{FEATURE_MORVANE, ALSO_MORVANE}, IS(it.isMorvane())},
    {{FEATURE_CNA_421}, IS(it.isOf(isBandcoreBoard))},
    {{FEATURE_BRONDEL}, IS(it.isOf(isBrondelBoard))},
    {{FEATURE_VPD}, IS(hasVpd(it))},
    {{FEATURE_CNA_DDRDMA_TEST}, IS(!it.isDirezov())},
    {{FEATURE_CNA_PERSONALITY}, IS(it.function && !it.isDirezov())},
    {{FEATURE_CNA_443}, IS(has443(it))},
    {{HAS_LOOPBACK}, IS(it.adapter&& it.adapter->isLoopbackSupported())},

    // Of the host
    {{FEATURE_CNA_COUNT}, IS(it.model.GetCnaCount())},
    {{FEATURE_CNA_ISCSI_PHY_COUNT}, IS(it.model.GetiSCSICount())},
    {{FEATURE_CNA_FCOE_COUNT}, IS(it.model.GetFCoECount())},
    {{FEATURE_CNA_NIC_COUNT}, IS(it.model.GetNICCount())},

    // These ask the service
    {{FEATURE_CNA_QEV}, IS(it.isLater() && it.model.IsMCSupported(it.name))},
    {{FEATURE_CNA_QEV_ENABLED}, IS(it.model.IsQEVenabled(it.name))},
    {{SRIOV_IS_ON}, IS(it.model.IsAdapterSRIOVEnabled(it.name))},
    {{SRIOV_CAN_BE_SET}, IS(canSetSriov(it))},
    {{HAS_DCB}, IS(it.model.IsDCBAvailable(it.name))},
    {{FEATURE_CNA_441}, IS(has441(it))},
    {{FEATURE_CNA_445}, IS(it.model.IsQCNAvailable(it.name))},
    {{HAS_ZJFLEX}, IS(it.model.IsZJFLEXAvailable(it.name))},
    {{PORTS_CAN_BE_REMOVED}, IS(it.model.IsPortRemoveAvailable(it.name))},
    {{LINKS_CAN_BE_CHANGED}, IS(it.isMorvane() && it.model.IsLinkReconfigAvailable(it.name))},
};
#undef IS

// The rules by their tag; null for what converged functions are not asked.
constexpr auto RULE_OF = [] {
    std::array<uint32_t (*)(const Asked&), FEATURE_COUNT> rules{};
    for (const auto& rule : RULES)
        for (const uint32_t tag : rule.tags)
            if (tag != 0)
                rules[tag] = rule.value;
    return rules;
}();

}  // namespace

RM_STATUS CRizCNAMgmt::GetCNAFeature(HBA_NAME function, uint32_t tag, uint32_t* value)
{
    if (tag == FEATURE_REFRESH_ATTRS)
        ForceRefresh();
    *value = tag < FEATURE_COUNT && RULE_OF[tag] ? RULE_OF[tag]({*this, function}) : FEATURE_VALUE_UNNAMED;
    return RM_STATUS_OK;
}

RM_STATUS CRizCNAMgmt::GetCNAFeatureList(HBA_NAME function, uint32_t length, uint8_t* values)
{
    for (uint32_t tag = 0; tag < FEATURE_COUNT; ++tag) {
        uint32_t value;
        GetCNAFeature(function, tag, &value);
        if (tag < length)
            values[tag] = uint8_t(value);
    }
    return RM_STATUS_OK;
}
