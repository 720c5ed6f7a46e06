// What a port can do. A capability is worked out when it is first asked, as some cost commands to the adapter, and
// remembered once the port has told all that it depends on. What depends on the driver is worked out each time, and in
// a list all from 451 to 467.
#include <algorithm>
#include <iterator>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/inventory/CapabilityRules.h"
#include "rmapi/adapters/inventory/InventoryContents.h"
#include "rmapi/cna/model/CnaMgmt.h"

// ---- Names

static constexpr struct Names {
    const char* texts[FEATURE_COUNT] = {};

    constexpr Names()
    {
#define TAKE_NAME(constant, number, name) texts[number] = name;
        RM_CAPABILITIES(TAKE_NAME)
#undef TAKE_NAME
    }
} NAMES;

static bool isNamed(uint32_t tag)
{
    return tag < FEATURE_COUNT && NAMES.texts[tag];
}

const char* CRizFeatureList::ConvertTagToString(uint32_t tag)
{
    return isNamed(tag) ? NAMES.texts[tag] : "notfound";
}

static void logFeature(HBAFeatureLogFile* log, uint32_t tag, const std::string& value)
{
    logEntry(log, "tag[", CRizFeatureList::ConvertTagToString(tag), ":", tag, "]:", value);
}

// ---- Values

static bool IsOnDemandDrvListFeature(uint32_t tag)
{
    constexpr uint32_t TAGS[] = {FEATURE_OAS_SUPPORTED,
                                 FEATURE_QUORVAL_SUPPORTED,
                                 FEATURE_NVME_SUPPORTED,
                                 FEATURE_BEACON_DURATION_SUPPORTED,
                                 FEATURE_CONGESTION_PARAM_SUPPORTED,
                                 FEATURE_PERSISTENT_TOPOLOGY_SUPPORTED,
                                 FEATURE_LOOP_TOPOLOGY_SUPPORTED};
    return std::find(std::begin(TAGS), std::end(TAGS), tag) != std::end(TAGS);
}

static bool isRefreshedInLists(uint32_t tag)
{
    return tag >= FEATURE_OAS_SUPPORTED && tag <= FEATURE_LOOP_TOPOLOGY_SUPPORTED;
}

// What the port remembers, or else its rule says; that is remembered only when the port has told all that the rule
// looks at. The caller holds the port's m_CommandLock.
static RM_STATUS evaluate(HbaPort& port, PortFacts& facts, uint32_t tag, bool anew, uint8_t& value)
{
    constexpr uint32_t FIRST_SPECIAL = 100;
    value = port.m_Features[tag];
    if (!isNamed(tag) || (!anew && value != FEATURE_VALUE_UNNAMED))
        return RM_STATUS_OK;
    facts.startRule();
    value = tag < FIRST_SPECIAL ? SearchCommonHbaFeatureList(facts, tag) : SearchSpecialHbaFeatureList(facts, tag);
    if (facts.isCacheable())
        port.m_Features[tag] = value;
    return facts.failure();
}

static RM_STATUS askPort(HbaPort& port, uint32_t tag, uint8_t& value)
{
    const bool onDemand = IsOnDemandDrvListFeature(tag);
    value = port.m_Features[tag];
    if (!isNamed(tag) || (!onDemand && value != FEATURE_VALUE_UNNAMED))
        return RM_STATUS_OK;
    std::lock_guard commands(port.m_CommandLock);
    if (onDemand)
        port.UpdateDriverFeatures();
    PortFacts facts(port);
    return evaluate(port, facts, tag, onDemand, value);
}

// True for capabilities that do not depend on a port.
static bool isHostFeature(const InventoryContents& contents, uint32_t tag, uint32_t* value)
{
    switch (tag) {
        case FEATURE_OS_SUPPORT_SRIOV:
            *value = contents.isSriovSupportedByOs;
            return true;
        case FEATURE_SECURE_MGMT:
            *value = contents.isSecureMgmtEnabled;
            return true;
        case FEATURE_READ_ONLY_ROOT:
            *value = contents.isFileSystemReadOnly;
            return true;
        default:
            return false;
    }
}

// ---- Questions

// Converged functions, and names that are no port's, are a matter of the model of converged adapters.
bool CRizFeatureList::IsForCNAMgmt(const HbaPort* port) const
{
    return (!port || port->IsFcoe()) && GetCNAMgmt() && GetCNAMgmt()->IsInit();
}

RM_STATUS CRizFeatureList::GetHbaFeature(HBA_NAME name, uint32_t tag, uint32_t* value)
{
    if (!value)
        return RM_STATUS_ERROR_NULL_BUFFER;
    if (tag >= FEATURE_COUNT)
        return RM_STATUS_ERROR_INVALID_ARG;
    InitFeatureList();
    const InventoryContents* contents = m_Contents.get();
    if (!contents)
        return RM_STATUS_ERROR;  // asked by what builds it
    if (isHostFeature(*contents, tag, value))
        return RM_STATUS_OK;
    if (GetCNAMgmt())
        name = GetCNAMgmt()->ResolveCurrentMAC(name);

    HbaPort* port = GetHbaPortObject(name);
    if (tag == FEATURE_DIREZOV_CNA) {
        *value = is_Direzov_CNA(name);
        return RM_STATUS_OK;
    }
    if (IsForCNAMgmt(port)) {
        if (!GetCNAMgmt()->isDrusSel(name))
            return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
        return GetCNAMgmt()->GetCNAFeature(name, tag, value);
    }
    if (!port)
        return RM_STATUS_ERROR;
    const bool cached = port->m_Features[tag] != FEATURE_VALUE_UNNAMED;
    uint8_t told = 0;
    if (const RM_STATUS failed = askPort(*port, tag, told))
        return failed;
    *value = told;
    logEntry(m_pLog.get(), "[GetHbaFeature] ", cached ? "Cached. " : "", "Board ", port->m_BoardNum);
    logFeature(m_pLog.get(), tag, std::to_string(*value));
    return RM_STATUS_OK;
}

RM_STATUS CRizFeatureList::GetHbaFeatureList(HBA_NAME name, uint32_t count, uint8_t* values)
{
    if (!values)
        return RM_STATUS_ERROR_NULL_BUFFER;
    if (count > FEATURE_COUNT)
        return RM_STATUS_ERROR_INVALID_ARG;
    InitFeatureList();

    HbaPort* port = GetHbaPortObject(name);
    if (IsForCNAMgmt(port)) {
        if (!GetCNAMgmt()->isDrusSel(name))
            return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
        return GetCNAMgmt()->GetCNAFeatureList(name, count, values);
    }
    if (!port)
        return RM_STATUS_ERROR;

    std::lock_guard commands(port->m_CommandLock);
    port->UpdateDriverFeatures();
    PortFacts facts(*port);
    for (uint32_t tag = 0; tag < count; ++tag)
        if (evaluate(*port, facts, tag, isRefreshedInLists(tag), values[tag]) != RM_STATUS_OK)
            values[tag] = 0;  // a list has no room for "cannot be told"
    const bool cached = port->m_bFeaturesInit.exchange(true);
    logEntry(m_pLog.get(), "[GetHbaFeatureList] ", cached ? "Cached. " : "", "Board ", port->m_BoardNum);
    for (uint32_t tag = 0; m_pLog && tag < count; ++tag)
        if (isNamed(tag))
            logFeature(m_pLog.get(), tag, Convert::toString(values[tag]));
    return RM_STATUS_OK;
}
