// What a port can do. A port remembers what the first question found; what depends on the driver is worked out anew
// each time.
#include <algorithm>
#include <iterator>

#include "platform/kdl/Kdl.h"
#include "rmapi/cna/CnaMgmt.h"
#include "rmapi/config/CapabilityRules.h"
#include "rmapi/config/InventoryContents.h"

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

// ---- What a port remembers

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

static void readDriverFeatures(HbaPort& port)
{
    KdlDrvInfo info{.version = port.m_drvInfoVer};
    if (port.m_drvInfoVer >= DRIVER_INFO_WITH_FEATURES && KDL_GetDrvInfo(port.m_BoardNum, &info) == KDL_OK)
        port.m_drvFeatureList = info.features;
}

// Works out the capabilities from first to last.
static void evaluate(HbaPort& port, uint32_t first, uint32_t last)
{
    constexpr uint32_t FIRST_SPECIAL = 100;
    readDriverFeatures(port);
    for (uint32_t tag = first; tag <= last; ++tag)
        if (isNamed(tag))
            port.m_Features[tag] =
                tag < FIRST_SPECIAL ? SearchCommonHbaFeatureList(port, tag) : SearchSpecialHbaFeatureList(port, tag);
}

static void refreshFeatures(HbaPort& port, uint32_t first, uint32_t last)
{
    std::lock_guard commands(port.m_CommandLock);
    evaluate(port, first, last);
}

static void fillFeatures(HbaPort& port)
{
    std::lock_guard commands(port.m_CommandLock);
    if (port.m_bFeaturesInit)
        return;  // by another thread in the meantime
    evaluate(port, 0, FEATURE_COUNT - 1);
    port.m_bFeaturesInit = true;
}

// ---- Questions

// Converged functions, and names that are no port's, are a matter of the model of converged adapters.
bool CRizFeatureList::IsForCNAMgmt(const HbaPort* port) const
{
    const bool isFc = port && port->m_PortType != PORT_TYPE_BANDCORE_FCOE && port->m_PortType != PORT_TYPE_DIREZOV_FCOE;
    return !isFc && GetCNAMgmt() && GetCNAMgmt()->IsInit();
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

    switch (tag) {
        case FEATURE_OS_SUPPORT_SRIOV:
            *value = contents->sriovSupportedByOs;
            return RM_STATUS_OK;
        case FEATURE_SECURE_MGMT:
            *value = contents->secureMgmt;
            return RM_STATUS_OK;
        case FEATURE_READ_ONLY_ROOT:
            *value = contents->readOnlyFS;
            return RM_STATUS_OK;
        case FEATURE_DIREZOV_CNA:
            *value = is_Direzov_CNA(name);
            return RM_STATUS_OK;
    }

    HbaPort* port = GetHbaPortObject(name);
    if (IsForCNAMgmt(port)) {
        if (!GetCNAMgmt()->isDrusSel(name))
            return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
        return GetCNAMgmt()->GetCNAFeature(name, tag, value);
    }
    if (!port)
        return RM_STATUS_ERROR;

    const bool cached = port->m_bFeaturesInit;
    if (!cached)
        fillFeatures(*port);
    else if (IsOnDemandDrvListFeature(tag))
        refreshFeatures(*port, tag, tag);
    *value = port->m_Features[tag];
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

    const bool cached = port->m_bFeaturesInit;
    if (cached)
        refreshFeatures(*port, FEATURE_OAS_SUPPORTED, FEATURE_LOOP_TOPOLOGY_SUPPORTED);
    else
        fillFeatures(*port);
    std::copy_n(port->m_Features.begin(), count, values);
    logEntry(m_pLog.get(), "[GetHbaFeatureList] ", cached ? "Cached. " : "", "Board ", port->m_BoardNum);
    for (uint32_t tag = 0; m_pLog && tag < count; ++tag)
        if (isNamed(tag))
            logFeature(m_pLog.get(), tag, Convert::toString(values[tag]));
    return RM_STATUS_OK;
}
