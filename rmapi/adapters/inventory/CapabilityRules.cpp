#include "rmapi/adapters/inventory/CapabilityRules.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"

// Codes of adapter families. The code of a family is also the device id of one of its models.
static constexpr uint32_t OMBREL = 0xFD00, OMBREL_2_PORTS = 0xFD0D;
static constexpr uint32_t CASKEL = 0xFE00, CASKEL_2_PORTS = 0xFE0D;
static constexpr uint32_t PELLIX_KZ8000 = 0xF100, PELLIX_KZ8050 = 0xFC40;

static bool isOneOf(uint32_t value, std::initializer_list<uint32_t> values)
{
    return std::find(values.begin(), values.end(), value) != values.end();
}

uint32_t PortFacts::family()
{
    if (!m_family)
        m_family = getOrReadAdapterFamily(port.m_BoardNum);
    const ReadResult<uint32_t>& result = *m_family;
    if (!result)
        m_failure = result.status;
    return result ? *result : 0;
}

bool PortFacts::hasDriverFeature(uint64_t feature)
{
    driver();  // reads the features if they have not been read yet
    return (port.m_drvFeatureList & feature) != 0;
}

// Returns true if the adapter has the additional FCoE chip, which only the family Tamrel has. Converged adapters also
// have FCoE ports, but not this chip.
static bool hasFcoeChip(PortFacts& facts)
{
    return isTamrelBoard(facts.family());
}

// ---- Common capabilities (tags below 100): most ports have all of them

namespace {
// The kinds of ports that do not have all common capabilities. OTHER_KIND stands for all other ports.
enum Kind : uint8_t { SILVAR, BANDCORE, COMSTAR, KIND_COUNT, OTHER_KIND = KIND_COUNT };
}  // namespace

// The common capabilities that Silvar, Bandcore or COMSTAR ports do not have, or have in another form. All other ports
// have these capabilities.
static constexpr struct {
    RM_Capability feature;
    uint8_t values[KIND_COUNT];  // by Kind
} VALUES_BY_KIND[] = {
    // The values are for Silvar, Bandcore and COMSTAR ports. 2 means that the port has only a special form of the
    // capability: for example, only the conventional PCI registers can be read.
    {FEATURE_FWDOWNLOAD, {0, 0, 1}},    {FEATURE_BOOTFROMSAN, {1, 2, 0}}, {FEATURE_CHANGEWWN, {1, 1, 0}},
    {FEATURE_QUICKTEST, {2, 0, 0}},     {FEATURE_POSTTEST, {1, 0, 0}},    {FEATURE_PCIREGS, {2, 2, 0}},
    {FEATURE_FLASHLOADLIST, {0, 0, 0}}, {FEATURE_WAKEUPS, {0, 0, 0}},     {FEATURE_BEACON, {0, 1, 0}},
    {FEATURE_ADVDIAG, {1, 0, 0}},       {FEATURE_PCILOOP, {1, 0, 0}},     {FEATURE_INTLOOP, {0, 0, 0}},
    {FEATURE_EXTLOOP, {0, 1, 0}},       {FEATURE_ECHOTEST, {0, 0, 0}},    {FEATURE_DHCHAP, {0, 1, 1}},
    {FEATURE_DIAGDUMP, {1, 0, 0}},      {FEATURE_LOOPMAP, {1, 0, 0}},     {FEATURE_WWNMGMTDIALOG, {1, 1, 0}},
    {FEATURE_ENABLEBFS, {1, 0, 0}},
};

static Kind findPortKind(PortFacts& facts)
{
    // The device ids of the Silvar models
    if (isOneOf(facts.port.m_DevId, {0xE180, 0xE100, 0xE10A, 0xE10C, 0xFC50, 0xE131}))
        return SILVAR;
    // The device ids of FCoE ports of the families Drussel and Brondel
    if (isOneOf(facts.port.m_DevId, {0x0704, 0x0714, 0x0214}))
        return BANDCORE;
    return facts.driver().driverType == DRIVER_TYPE_COMSTAR ? COMSTAR : OTHER_KIND;
}

// Returns true for a common capability that the port does not have. These rules take precedence over VALUES_BY_KIND.
static bool isMissingCommonCapability(PortFacts& facts, uint32_t tag)
{
    switch (tag) {
        case FEATURE_CEEDOWNLOAD:
        case FEATURE_CEECONFIG:
            return !hasFcoeChip(facts);
        case FEATURE_INTLOOP:  // missing on two Caskel models for blade servers
            return isOneOf(facts.family(), {CASKEL, CASKEL_2_PORTS}) &&
                   isOneOf(facts.ids().subsystem, {0xFE22, 0xFE24});
        case FEATURE_PORTDISABLE:  // missing on the models KZ8100-A and KZ8100-C
            // Both models have the device id 0xE100. For other adapters, do not call ids(), which can fail.
            return facts.port.m_DevId == 0xE100 && isOneOf(findSilvarFamily(facts.ids()), {0xE10A, 0xE10C});
        case FEATURE_ENABLEBFS:  // missing on the model KZ8131
            return facts.family() == 0xE131;
        case FEATURE_POSTTEST:
        case FEATURE_FLASHLOADLIST:
        case FEATURE_WAKEUPS:
            return facts.port.IsSli4Fc();
        default:
            return false;
    }
}

// Evaluates the rules of a common capability, and returns its value for this port.
uint8_t SearchCommonHbaFeatureList(PortFacts& facts, uint32_t tag)
{
    if (isMissingCommonCapability(facts, tag))
        return 0;
    // The port has the capability (1), unless VALUES_BY_KIND contains another value for ports of its kind.
    const auto* row = std::find_if(std::begin(VALUES_BY_KIND), std::end(VALUES_BY_KIND),
                                   [&](const auto& row) { return row.feature == tag; });
    const Kind kind = row == std::end(VALUES_BY_KIND) ? OTHER_KIND : findPortKind(facts);
    return kind == OTHER_KIND ? 1 : row->values[kind];
}

// ---- Special capabilities (tags from 100): each of them has a rule of its own in the table SPECIAL_RULES

static bool isOemBlade(PortFacts& facts)
{
    constexpr struct {
        uint16_t family, subVendorId, subDeviceId;
    } BLADES[] = {OEM_BLADES};
    return std::any_of(std::begin(BLADES), std::end(BLADES), [&](const auto& blade) {
        return blade.family == facts.family() && blade.subVendorId == facts.ids().subsystemVendor &&
               blade.subDeviceId == facts.ids().subsystem;
    });
}

static bool isPellixBlade(PortFacts& facts)
{
    const PciIds& ids = facts.ids();
    return isPellixBladeBoard(ids.device, ids.vendor, ids.subsystem, ids.subsystemVendor);
}

static bool isAdapterForBladeServer(PortFacts& facts)
{
    const PciIds& ids = facts.ids();
    if (isPellixBlade(facts) || isDirezovFCBladeBoard(ids.device, ids.vendor, ids.subsystem, ids.subsystemVendor) ||
        isOemBlade(facts))
        return true;
    // Most Ombrel and Caskel blades have special subsystem ids. One Caskel blade has the same subsystem id as normal
    // adapters, so it is recognized by its model name.
    constexpr uint16_t NORMAL_CASKEL_SUBSYSTEM = 0xFE00;
    if (facts.family() == OMBREL_2_PORTS)
        return isOneOf(ids.subsystem, {0xFD22, 0xFD23, 0xFD24});
    return facts.family() == CASKEL_2_PORTS &&
           (isOneOf(ids.subsystem, {0xFE22, 0xFE24, 0xFE25, 0xFE26}) ||
            (ids.subsystem == NORMAL_CASKEL_SUBSYSTEM && facts.vpd().model.find("KZe7743") != std::string::npos));
}

static bool hasTemperatureSensor(PortFacts& facts)
{
    return isPellixBoard(facts.family()) || isSilvarBoard(facts.family());
}

static bool hasComstarDriver(PortFacts& facts)
{
    return facts.driver().driverType == DRIVER_TYPE_COMSTAR;
}

// Returns true for adapters that are made for the servers of one manufacturer ("Zov").
static bool isMadeForZovServers(PortFacts& facts)
{
    return isOneOf(facts.family(), {PELLIX_KZ8000, CASKEL, CASKEL_2_PORTS, OMBREL, OMBREL_2_PORTS}) &&
           facts.vpd().isZov;
}

static bool supportsDynamicDPort(PortFacts& facts)
{
    return facts.port.IsSli4Fc() && facts.acceptsCommand([](int board) {
        // This mode only reads a setting. DPORT_STOP has no effect in this mode.
        uint8_t valid = 0, dynamic = 0;
        return SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_QUERY, DPORT_STOP, &valid, &dynamic);
    });
}

static bool supportsTrunking(PortFacts& facts)
{
    constexpr size_t TRUNKING_OFFSET = 50;
    constexpr uint8_t TRUNKING_SUPPORTED = 0x01;
    uint8_t topology[52] = {};  // filled by the adapter if it accepts the command
    return facts.port.m_PortType == PORT_TYPE_ZEVUDE &&
           facts.acceptsCommand([&](int board) { return RM_STATUS(ReadTopology(board, topology)); }) &&
           (topology[TRUNKING_OFFSET] & TRUNKING_SUPPORTED);
}

static bool isG6OrZevude(PortFacts& facts)
{
    return isDirezovG6Board(facts.port.m_DevId) || isZevudeBoard(facts.port.m_DevId);
}

static bool isSli4Fc(PortFacts& facts)
{
    return facts.port.IsSli4Fc();
}

template <uint64_t BIT>
static bool driverSupportsFeature(PortFacts& facts)
{
    return facts.hasDriverFeature(BIT);
}

static bool supportsPersistentTopology(PortFacts& facts)
{
    return facts.port.m_PortType != PORT_TYPE_DIREZOV_FCOE && facts.port.SliMode() == KDL_SLI_4 &&
           facts.hasDriverFeature(KDL_FEATURE_PERSIST_TOPOLOGY);
}

template <int (*IS_FAMILY)(uint32_t device)>
static bool isOfFamily(PortFacts& facts)
{
    return IS_FAMILY(facts.port.m_DevId) != 0;
}

// The rules of the special capabilities, which are the capabilities with tags from 100. If a special capability is not
// in this table, only converged adapters can have it.
static constexpr struct {
    RM_Capability feature;
    bool (*hasFeature)(PortFacts& facts);
} SPECIAL_RULES[] = {
    {FEATURE_BLADE, isAdapterForBladeServer},
    {FEATURE_NVLOG,
     [](PortFacts& facts) {
         return isOneOf(facts.port.m_DevId, {PELLIX_KZ8000, PELLIX_KZ8050});
     }},
    {FEATURE_TEMPERATURE, hasTemperatureSensor},
    {FEATURE_COMSTAR, hasComstarDriver},
    {FEATURE_FCOE, hasFcoeChip},
    {FEATURE_ZOV_VORSTA, isMadeForZovServers},
    {FEATURE_TAMREL, hasFcoeChip},
    {FEATURE_PELLIXENTERPRISE,
     [](PortFacts& facts) {
         return isOneOf(facts.family(), {PELLIX_KZ8000, PELLIX_KZ8050});
     }},
    {FEATURE_PELLIXBLADE, isPellixBlade},
    {FEATURE_SILVAR, [](PortFacts& facts) { return findSilvarFamily(facts.ids()) != 0; }},
    {FEATURE_QUOSTIN, [](PortFacts& facts) { return isQuostin(facts.ids()); }},
    {FEATURE_QUENOR, [](PortFacts& facts) { return isQuenor(facts.ids()); }},
    {FEATURE_PELLIX, [](PortFacts& facts) { return isPellixBoard(facts.family()) != 0; }},
    {FEATURE_DIREZOV_FC, isOfFamily<isDirezovFCBoard>},
    {FEATURE_DIREZOV_G6, isOfFamily<isDirezovG6Board>},
    {FEATURE_ZEVUDE, isOfFamily<isZevudeBoard>},
    {FEATURE_ZEVUDE_PLUS, isOfFamily<isZevudePlusBoard>},
    {FEATURE_FEC_ENABLE, isSli4Fc},
    {FEATURE_OAS_SUPPORTED, driverSupportsFeature<KDL_FEATURE_OAS>},
    {FEATURE_QUORVAL_SUPPORTED, driverSupportsFeature<KDL_FEATURE_FRAME_PRIORITY>},
    {FEATURE_NVME_SUPPORTED, driverSupportsFeature<KDL_FEATURE_NVME>},
    {FEATURE_SECURE_FW_SUPPORTED, isOfFamily<isDirezovG6Board>},
    {FEATURE_FA_PWWN_SUPPORTED, isSli4Fc},
    {FEATURE_GET_FW_PARAMS_SUPPORTED, isSli4Fc},
    {FEATURE_IS_SLI4_FC_ADAPTER,
     [](PortFacts& facts) {
         return facts.port.SliMode() == KDL_SLI_4 && facts.port.m_PortType != PORT_TYPE_DIREZOV_FCOE;
     }},
    {FEATURE_DYNAMIC_DPORT_SUPPORTED, supportsDynamicDPort},
    {FEATURE_TRUNKING_SUPPORTED, supportsTrunking},
    {FEATURE_BEACON_DURATION_SUPPORTED, driverSupportsFeature<KDL_FEATURE_BEACON_DURATION>},
    {FEATURE_RAS_SUPPORTED, isG6OrZevude},
    {FEATURE_TRUNKING_DIAG_SUPPORTED, [](PortFacts&) { return true; }},
    {FEATURE_FABL_SUPPORTED, isSli4Fc},
    {FEATURE_CONGESTION_PARAM_SUPPORTED,
     [](PortFacts& facts) { return isSli4Fc(facts) && facts.hasDriverFeature(KDL_FEATURE_CONGESTION); }},
    {FEATURE_PERSISTENT_TOPOLOGY_SUPPORTED, supportsPersistentTopology},
    {FEATURE_LOOP_TOPOLOGY_SUPPORTED,
     [](PortFacts& facts) { return isG6OrZevude(facts) && facts.hasDriverFeature(KDL_FEATURE_LOOP_TOPOLOGY); }},
    {FEATURE_NVMEBOOTFROMSAN,
     [](PortFacts& facts) { return isG6OrZevude(facts) && facts.acceptsCommand(CRM_QueryNVMeBootParamSupport); }},
};

// Evaluates the rule of a capability in SPECIAL_RULES. Returns 1 if the port has the capability, otherwise 0.
uint8_t SearchSpecialHbaFeatureList(PortFacts& facts, uint32_t tag)
{
    const auto* rule = std::find_if(std::begin(SPECIAL_RULES), std::end(SPECIAL_RULES),
                                    [&](const auto& row) { return row.feature == tag; });
    return rule != std::end(SPECIAL_RULES) && rule->hasFeature(facts);
}
