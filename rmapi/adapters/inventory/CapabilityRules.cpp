#include "rmapi/adapters/inventory/CapabilityRules.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "MakerIds.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"

static bool isOneOf(uint32_t value, std::initializer_list<uint32_t> values)
{
    return std::find(values.begin(), values.end(), value) != values.end();
}

static uint32_t familyOf(const HbaPort& port)
{
    return uint32_t(port.m_AdapterFamily);
}

static bool isConverged(const HbaPort& port)
{
    return isTamrelBoard(familyOf(port));
}

static bool isSli4Fc(const HbaPort& port)
{
    return port.m_PortType == PORT_TYPE_DIREZOV_FC || port.m_PortType == PORT_TYPE_ZEVUDE;
}

// ---- Common capabilities: a port has them unless something speaks against it

namespace {
enum List : uint8_t { SILVAR, BANDCORE, COMSTAR, NO_LIST };
}

static constexpr struct {
    RM_Capability feature;
    uint8_t values[NO_LIST];
} EXCEPTIONS[] = {
    // on Silvar, Bandcore and COMSTAR ports
    {FEATURE_FWDOWNLOAD, {0, 0, 1}},    {FEATURE_BOOTFROMSAN, {1, 2, 0}}, {FEATURE_CHANGEWWN, {1, 1, 0}},
    {FEATURE_QUICKTEST, {2, 0, 0}},     {FEATURE_POSTTEST, {1, 0, 0}},    {FEATURE_PCIREGS, {2, 2, 0}},
    {FEATURE_FLASHLOADLIST, {0, 0, 0}}, {FEATURE_WAKEUPS, {0, 0, 0}},     {FEATURE_BEACON, {0, 1, 0}},
    {FEATURE_ADVDIAG, {1, 0, 0}},       {FEATURE_PCILOOP, {1, 0, 0}},     {FEATURE_INTLOOP, {0, 0, 0}},
    {FEATURE_EXTLOOP, {0, 1, 0}},       {FEATURE_ECHOTEST, {0, 0, 0}},    {FEATURE_DHCHAP, {0, 1, 1}},
    {FEATURE_DIAGDUMP, {1, 0, 0}},      {FEATURE_LOOPMAP, {1, 0, 0}},     {FEATURE_WWNMGMTDIALOG, {1, 1, 0}},
    {FEATURE_ENABLEBFS, {1, 0, 0}},
};

static List listOf(const HbaPort& port)
{
    if (isOneOf(port.m_DevId, {0xE180, 0xE100, 0xE10A, 0xE10C, 0xFC50, 0xE131}))
        return SILVAR;
    if (isOneOf(port.m_DevId, {0x0704, 0x0714, 0x0214}))
        return BANDCORE;
    return port.m_drvType == DRIVER_TYPE_COMSTAR ? COMSTAR : NO_LIST;
}

static bool isExcluded(const HbaPort& port, uint32_t tag)
{
    switch (tag) {
        case FEATURE_CEEDOWNLOAD:
        case FEATURE_CEECONFIG:
            return !isConverged(port);
        case FEATURE_INTLOOP:
            return isOneOf(familyOf(port), {0xFE0D, 0xFE00}) && isOneOf(port.m_SubDeviceId, {0xFE22, 0xFE24});
        case FEATURE_PORTDISABLE:
            return isOneOf(familyOf(port), {0xE10A, 0xE10C});
        case FEATURE_ENABLEBFS:
            return familyOf(port) == 0xE131;
        case FEATURE_POSTTEST:
        case FEATURE_FLASHLOADLIST:
        case FEATURE_WAKEUPS:
            return isSli4Fc(port);
        default:
            return false;
    }
}

uint8_t SearchCommonHbaFeatureList(const HbaPort& port, uint32_t tag)
{
    if (isExcluded(port, tag))
        return 0;
    const List list = listOf(port);
    const auto* exception =
        std::find_if(std::begin(EXCEPTIONS), std::end(EXCEPTIONS), [&](const auto& row) { return row.feature == tag; });
    return list == NO_LIST || exception == std::end(EXCEPTIONS) ? 1 : exception->values[list];
}

// ---- Special capabilities: a port has them when their rule says so

static bool isOemBlade(const HbaPort& port)
{
    constexpr struct {
        uint16_t family, subVendorId, subDeviceId;
    } BLADES[] = {OEM_BLADES};
    return std::any_of(std::begin(BLADES), std::end(BLADES), [&](const auto& blade) {
        return blade.family == familyOf(port) && blade.subVendorId == port.m_SubVendorId &&
               blade.subDeviceId == port.m_SubDeviceId;
    });
}

static bool isBlade(const HbaPort& port)
{
    const int board = port.m_BoardNum;
    if (isPellixBlade(board) || isDirezovFCBlade(board) || isOemBlade(port))
        return true;
    if (familyOf(port) == 0xFD0D)
        return isOneOf(port.m_SubDeviceId, {0xFD22, 0xFD23, 0xFD24});
    return familyOf(port) == 0xFE0D &&
           (isOneOf(port.m_SubDeviceId, {0xFE22, 0xFE24, 0xFE25, 0xFE26}) ||
            (port.m_SubDeviceId == 0xFE00 && port.m_VpdModel.find("KZe7743") != std::string::npos));
}

static bool hasSensor(const HbaPort& port)
{
    return isPellixBoard(familyOf(port)) || isSilvarBoard(familyOf(port));
}

static bool isComstar(const HbaPort& port)
{
    return port.m_drvType == DRIVER_TYPE_COMSTAR;
}

static bool isZovVorsta(const HbaPort& port)
{
    return port.m_IsZov && isOneOf(familyOf(port), {0xF100, 0xFE00, 0xFE0D, 0xFD00, 0xFD0D});
}

static bool isSilvar(const HbaPort& port)
{
    uint32_t family;
    return IsSilvar(port.m_BoardNum, &family) != 0;
}

static bool hasDynamicDPort(const HbaPort& port)
{
    uint8_t valid = 0, dynamic = 0;
    return isSli4Fc(port) &&
           SC_Perform_FcoeSetDPortMode(port.m_BoardNum, DPORT_MODE_QUERY, DPORT_STOP, &valid, &dynamic) == RM_STATUS_OK;
}

static bool canTrunk(const HbaPort& port)
{
    constexpr size_t TRUNKING = 50;
    uint8_t topology[52] = {};
    return port.m_PortType == PORT_TYPE_ZEVUDE && ReadTopology(port.m_BoardNum, topology) == 0 &&
           (topology[TRUNKING] & 1);
}

static bool isG6OrZevude(const HbaPort& port)
{
    return isDirezovG6(port.m_BoardNum) || isZevude(port.m_BoardNum);
}

template <uint64_t BIT>
static bool driverOffers(const HbaPort& port)
{
    return (port.m_drvFeatureList & BIT) != 0;
}

static bool keepsTopology(const HbaPort& port)
{
    return port.m_PortType != PORT_TYPE_DIREZOV_FCOE && port.m_SliMode == KDL_SLI_4 &&
           driverOffers<KDL_FEATURE_PERSIST_TOPOLOGY>(port);
}

template <int (*PREDICATE)(int board)>
static bool onBoard(const HbaPort& port)
{
    return PREDICATE(port.m_BoardNum) != 0;
}

// A named capability that is not here is one of converged adapters.
static constexpr struct {
    RM_Capability feature;
    bool (*holds)(const HbaPort& port);
} SPECIAL_RULES[] = {
    {FEATURE_BLADE, isBlade},
    {FEATURE_NVLOG, onBoard<IsPellixEnterprise>},
    {FEATURE_TEMPERATURE, hasSensor},
    {FEATURE_COMSTAR, isComstar},
    {FEATURE_FCOE, isConverged},
    {FEATURE_ZOV_VORSTA, isZovVorsta},
    {FEATURE_TAMREL, isConverged},
    {FEATURE_PELLIXENTERPRISE,
     [](const HbaPort& port) {
         return isOneOf(familyOf(port), {0xF100, 0xFC40});
     }},
    {FEATURE_PELLIXBLADE, onBoard<isPellixBlade>},
    {FEATURE_SILVAR, isSilvar},
    {FEATURE_QUOSTIN, onBoard<isQuostin>},
    {FEATURE_QUENOR, onBoard<isQuenor>},
    {FEATURE_PELLIX, [](const HbaPort& port) { return isPellixBoard(familyOf(port)) != 0; }},
    {FEATURE_DIREZOV_FC, [](const HbaPort& port) { return port.m_PortType == PORT_TYPE_DIREZOV_FC; }},
    {FEATURE_DIREZOV_G6, onBoard<isDirezovG6>},
    {FEATURE_ZEVUDE, onBoard<isZevude>},
    {FEATURE_ZEVUDE_PLUS, onBoard<isZevudePlus>},
    {FEATURE_FEC_ENABLE, isSli4Fc},
    {FEATURE_OAS_SUPPORTED, driverOffers<KDL_FEATURE_OAS>},
    {FEATURE_QUORVAL_SUPPORTED, driverOffers<KDL_FEATURE_FRAME_PRIORITY>},
    {FEATURE_NVME_SUPPORTED, driverOffers<KDL_FEATURE_NVME>},
    {FEATURE_SECURE_FW_SUPPORTED, onBoard<isDirezovG6>},
    {FEATURE_FA_PWWN_SUPPORTED, isSli4Fc},
    {FEATURE_GET_FW_PARAMS_SUPPORTED, isSli4Fc},
    {FEATURE_IS_SLI4_FC_ADAPTER,
     [](const HbaPort& port) { return port.m_SliMode == KDL_SLI_4 && !isDirezovFCoEUsingBoardNum(port.m_BoardNum); }},
    {FEATURE_DYNAMIC_DPORT_SUPPORTED, hasDynamicDPort},
    {FEATURE_TRUNKING_SUPPORTED, canTrunk},
    {FEATURE_BEACON_DURATION_SUPPORTED, driverOffers<KDL_FEATURE_BEACON_DURATION>},
    {FEATURE_RAS_SUPPORTED, isG6OrZevude},
    {FEATURE_TRUNKING_DIAG_SUPPORTED, [](const HbaPort&) { return true; }},
    {FEATURE_FABL_SUPPORTED, isSli4Fc},
    {FEATURE_CONGESTION_PARAM_SUPPORTED,
     [](const HbaPort& port) { return isSli4Fc(port) && driverOffers<KDL_FEATURE_CONGESTION>(port); }},
    {FEATURE_PERSISTENT_TOPOLOGY_SUPPORTED, keepsTopology},
    {FEATURE_LOOP_TOPOLOGY_SUPPORTED,
     [](const HbaPort& port) { return isG6OrZevude(port) && driverOffers<KDL_FEATURE_LOOP_TOPOLOGY>(port); }},
    {FEATURE_NVMEBOOTFROMSAN,
     [](const HbaPort& port) { return isG6OrZevude(port) && CRM_QueryNVMeBootParamSupport(port.m_BoardNum) == 0; }},
};

uint8_t SearchSpecialHbaFeatureList(const HbaPort& port, uint32_t tag)
{
    const auto* rule = std::find_if(std::begin(SPECIAL_RULES), std::end(SPECIAL_RULES),
                                    [&](const auto& row) { return row.feature == tag; });
    return rule != std::end(SPECIAL_RULES) && rule->holds(port);
}
