// Reads the capabilities of ports. The rules are in CapabilityRules.cpp.
//
// A rule is evaluated when a program first reads the capability, because some rules send commands to the adapter. The
// result is stored, unless data could not be read, or the capability depends on the driver, whose features can change.
#include <algorithm>
#include <iterator>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/inventory/CapabilityRules.h"
#include "rmapi/adapters/inventory/InventoryContents.h"
#include "rmapi/cna/model/CnaMgmt.h"

// ---- Names

// The names of the capabilities. The index is the tag. A tag without a name has a null pointer.
static constexpr struct Names {
    const char* texts[FEATURE_COUNT] = {};

    constexpr Names()
    {
#define SET_NAME(constant, number, name) texts[number] = name;
        RM_CAPABILITIES(SET_NAME)
#undef SET_NAME
    }
} NAMES;

// Returns true if the tag stands for a capability that is defined for Fibre Channel ports. Only these capabilities have
// a name in RM_CAPABILITIES. For all other tags, callers receive the value FEATURE_VALUE_UNNAMED.
static bool isFcPortCapability(uint32_t tag)
{
    return tag < FEATURE_COUNT && NAMES.texts[tag];
}

const char* CRizFeatureList::ConvertTagToString(uint32_t tag)
{
    return isFcPortCapability(tag) ? NAMES.texts[tag] : "notfound";
}

static void logFeature(HBAFeatureLogFile* log, uint32_t tag, const std::string& value)
{
    logEntry(log, "tag[", CRizFeatureList::ConvertTagToString(tag), ":", tag, "]:", value);
}

static void logFeatureList(HBAFeatureLogFile* log, const HbaPort& port, bool cached, uint32_t count,
                           const uint8_t* values)
{
    logEntry(log, "[GetHbaFeatureList] ", cached ? "Cached. " : "", "Board ", port.m_BoardNum);
    for (uint32_t tag = 0; log && tag < count; ++tag)
        if (isFcPortCapability(tag))
            logFeature(log, tag, Convert::toString(values[tag]));
}

// ---- Values

static bool dependsOnDriverFeatures(uint32_t tag)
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

// Returns true for capabilities that GetHbaFeatureList() evaluates at each call. Only some of them depend on the driver
// (dependsOnDriverFeatures()), because this is a simple range of tags.
static bool IsOnDemandDrvListFeature(uint32_t tag)
{
    return tag >= FEATURE_OAS_SUPPORTED && tag <= FEATURE_LOOP_TOPOLOGY_SUPPORTED;
}

// Checks an element of HbaPort::m_Features. It contains NOT_STORED until the value of the capability is stored.
static bool isCapabilityValueStored(uint8_t value)
{
    return value != HbaPort::NOT_STORED;
}

// Returns the stored value of a capability. If there is none, or if ignoreStoredValue is set, evaluates the rule, and
// stores the result if it cannot change (see PortFacts::isCacheable). The caller must have locked the port's
// m_CommandLock.
static RM_STATUS getCachedCapabilityOrEvaluateRule(HbaPort& port, PortFacts& facts, uint32_t tag,
                                                   bool ignoreStoredValue, uint8_t& value)
{
    constexpr uint32_t FIRST_SPECIAL_TAG = 100;
    // If the tag is not defined for FC ports, this is FEATURE_VALUE_UNNAMED, which callers must receive for such a tag.
    value = port.m_Features[tag];
    if (!isFcPortCapability(tag) || (!ignoreStoredValue && isCapabilityValueStored(value)))
        return RM_STATUS_OK;
    facts.startRule();
    value = tag < FIRST_SPECIAL_TAG ? SearchCommonHbaFeatureList(facts, tag) : SearchSpecialHbaFeatureList(facts, tag);
    if (facts.isCacheable())
        port.m_Features[tag] = value;
    return facts.failure();
}

// Reads the value of a capability. The tag must be less than FEATURE_COUNT.
static RM_STATUS readPortCapability(HbaPort& port, uint32_t tag, uint8_t& value)
{
    const bool canChange = dependsOnDriverFeatures(tag);
    value = port.m_Features[tag];  // FEATURE_VALUE_UNNAMED if the tag is not defined for FC ports
    if (!isFcPortCapability(tag) || (!canChange && isCapabilityValueStored(value)))
        return RM_STATUS_OK;
    std::lock_guard commands(port.m_CommandLock);
    if (canChange)
        port.RefreshDriverFeatures();
    PortFacts facts(port);
    return getCachedCapabilityOrEvaluateRule(port, facts, tag, canChange, value);
}

// Copies the value of a capability that does not depend on the port. Returns false for other capabilities.
static bool copyHostFeature(const InventoryContents& contents, uint32_t tag, uint32_t* value)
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

// ---- Reading capabilities

// Returns true if the capabilities come from CRizCNAMgmt, the list of converged adapters: for FCoE functions, and if
// port is null.
bool CRizFeatureList::UsesCnaMgmtForCapabilities(const HbaPort* port) const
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
    // Only the thread that is building the inventory gets here without an inventory. All others wait for it.
    if (!contents)
        return RM_STATUS_ERROR;
    // Some capabilities are properties of the host, and not of the port.
    if (copyHostFeature(*contents, tag, value))
        return RM_STATUS_OK;
    // A function of a converged adapter is identified by its permanent MAC address. If the caller has passed its
    // current MAC address, convert it.
    if (GetCNAMgmt())
        name = GetCNAMgmt()->ConvertCurrentMACToFunctionName(name);

    // This capability has its own function, which also accepts unknown ports, and returns false for them.
    if (tag == FEATURE_DIREZOV_CNA) {
        *value = is_Direzov_CNA(name);
        return RM_STATUS_OK;
    }
    HbaPort* port = GetHbaPortObject(name);
    // The inventory contains only FC and FCoE ports. If it does not contain the port, this can be a NIC or iSCSI
    // function, which is in the list of converged adapters (CRizCNAMgmt).
    if (UsesCnaMgmtForCapabilities(port)) {
        // In spite of its name, isDrusSel() returns true for all converged adapters.
        const bool isInList = GetCNAMgmt()->isDrusSel(name);
        return isInList ? GetCNAMgmt()->GetCNAFeature(name, tag, value) : RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    }
    if (!port)  // there is no list of converged adapters
        return RM_STATUS_ERROR;
    const bool cached = isCapabilityValueStored(port->m_Features[tag]);
    uint8_t capability = 0;
    if (const RM_STATUS failed = readPortCapability(*port, tag, capability))
        return failed;
    *value = capability;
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
    // The same cases as in GetHbaFeature()
    if (UsesCnaMgmtForCapabilities(port)) {
        const bool isInList = GetCNAMgmt()->isDrusSel(name);
        return isInList ? GetCNAMgmt()->GetCNAFeatureList(name, count, values) : RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    }
    if (!port)
        return RM_STATUS_ERROR;

    std::lock_guard commands(port->m_CommandLock);
    port->RefreshDriverFeatures();
    PortFacts facts(*port);
    for (uint32_t tag = 0; tag < count; ++tag) {
        const bool ignoreStoredValue = IsOnDemandDrvListFeature(tag);  // the features of the driver can change
        if (getCachedCapabilityOrEvaluateRule(*port, facts, tag, ignoreStoredValue, values[tag]) != RM_STATUS_OK)
            values[tag] = 0;  // the list cannot say that a value is unknown
    }
    const bool cached = port->m_bFeaturesInit.exchange(true);
    logFeatureList(m_pLog.get(), *port, cached, count, values);
    return RM_STATUS_OK;
}
