#include "rmapi/config/port/NicSettings.h"

#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "RmAttributes.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/mal/Mal.h"
#include "rmapi/cna/mal/MalNic.h"

// ---- Finding and reading the function

static bool supportsFeature(const HBA_NAME& port, uint32_t feature)
{
    uint32_t value = 0;
    return _IntGetHBAFeature(port, feature, &value) == RM_STATUS_OK && value != 0;
}

// The inventory of this process contains the attributes of all converged functions. After this call, the inventory
// reads them again before it returns them, because they may be out of date.
static RM_STATUS requestAttributeRefresh(const HBA_NAME& port)
{
    // FEATURE_REFRESH_ATTRS is not a real feature: reading it has this effect, and its value has no meaning.
    uint32_t unused = 0;
    return _IntGetHBAFeature(port, FEATURE_REFRESH_ATTRS, &unused);
}

// Finds the tag by which the management service identifies a NIC port.
static RM_STATUS findNicFunctionTag(HBA_NAME port, int32_t& tag)
{
    // Only functionTag is needed. The other values are for the second trace, which calls functionTag "PhysicalHBATag".
    uint32_t adapterTag = 0, functionTag = 0, initiatorTag = 0, initiatorIndex = 0;
    if (const RM_STATUS failed = RizGetCNATags(port, &adapterTag, &functionTag, &initiatorTag, &initiatorIndex)) {
        trace(TRACE_ISCSI_NIC,
              "Could not get DIZA entity tag.\nRizGetCNATags returned error 0x%08x.\nReturning "
              "RM_STATUS_ERROR_ILLEGAL_MAC.",
              failed);
        return RM_STATUS_ERROR_ILLEGAL_MAC;
    }
    trace(TRACE_ISCSI_NIC,
          "RizGetCNATags returned:  BandcoTag=%d, PhysicalHBATag=%d, LogicalHbaTag=%d, LogicalIndex=%d.",
          int(adapterTag), int(functionTag), int(initiatorTag), int(initiatorIndex));
    tag = static_cast<int32_t>(functionTag);
    return RM_STATUS_OK;
}

// Reads the properties of a NIC port, and its tag, by which the management service identifies the port. `call` is the
// name of the calling C++ function, for the traces.
static RM_STATUS readNicFunctionTagAndProperties(HBA_NAME port, const char* call, int32_t& tag,
                                                 MAL_NicPhysicalProperties& properties)
{
    if (const RM_STATUS failed = findNicFunctionTag(port, tag))
        return failed;
    const RM_STATUS status = MAL_GetNicPhysicalProperties(tag, &properties);
    if (status)
        trace(TRACE_ISCSI_NIC, "%s(): MAL_GetNicPhysicalProperties() returned error 0x%08x.", call, status);
    return status;
}

// Changes the settings of a NIC port. Members of `settings` that the caller does not set have no effect.
static RM_STATUS writeNicSettings(int32_t tag, const char* call, const MAL_NicPhysicalSettings& settings)
{
    const RM_STATUS status = MAL_SetNicPhysicalProperties(tag, &settings);
    if (status)
        trace(TRACE_ISCSI_NIC, "%s(): MAL_SetNicPhysicalProperties() returned error 0x%08x.", call, status);
    return status;
}

// ---- Network boot

// Reads the properties of a NIC port, and its tag, by which the management service identifies the port. Returns
// RM_STATUS_ERROR_NIC_FUNCTION if the host cannot boot from the network with this port.
static RM_STATUS readPropertiesIfBootable(HBA_NAME port, const char* call, int32_t& tag,
                                          MAL_NicPhysicalProperties& properties)
{
    if (requestAttributeRefresh(port) != RM_STATUS_OK)
        return RM_STATUS_ERROR;
    if (const RM_STATUS failed = readNicFunctionTagAndProperties(port, call, tag, properties))
        return failed;
    return properties.boot.NetworkBootState == MAL_STATE_UNKNOWN ? RM_STATUS_ERROR_NIC_FUNCTION : RM_STATUS_OK;
}

static RM_STATUS writeNetbootSettings(int32_t tag, const char* call, const char* method, int enable)
{
    const RM_STATUS status = MAL_SetNetbootParams(tag, method, enable);
    if (status)
        trace(TRACE_ISCSI_NIC, "%s(): MAL_SetNetbootParams() returned error 0x%08x.", call, status);
    return status;
}

RM_STATUS CRM_NIC_SetBootEnabled(HBA_NAME port, uint8_t enable)
{
    int32_t tag = 0;
    MAL_NicPhysicalProperties properties{};
    if (const RM_STATUS failed = readPropertiesIfBootable(port, __func__, tag, properties))
        return failed;
    if (properties.boot.NetworkBootState == enable)
        return RM_STATUS_OK;
    // Enabling must not change the boot method, so send the present method again. Disabling needs no method.
    const char* method = enable ? properties.boot.NetworkBootMethod : nullptr;
    return writeNetbootSettings(tag, __func__, method, enable != 0);
}

RM_STATUS CRM_NIC_SetNetbootParams(HBA_NAME port, int enable, const char* method)
{
    int32_t tag = 0;
    MAL_NicPhysicalProperties properties{};
    if (const RM_STATUS failed = readPropertiesIfBootable(port, __func__, tag, properties))
        return failed;
    // If network boot is already enabled, the request is still necessary, because the method can be different.
    if (!enable && properties.boot.NetworkBootState == MAL_DISABLED)
        return RM_STATUS_OK;
    return writeNetbootSettings(tag, __func__, method, enable);
}

RM_STATUS CRM_NIC_isBootEnabled(HBA_NAME port, uint8_t* enabled)
{
    constexpr uint32_t BOOTABLE_FUNCTION_COUNT = 2;
    *enabled = 0;
    uint32_t value = 0;
    if (RizGetCNAAttrInt32(port, PciFunctionNumber, &value) == RM_STATUS_OK && value >= BOOTABLE_FUNCTION_COUNT)
        return RM_STATUS_OK;
    // If the boot state cannot be read, return the failure. Otherwise the caller would believe that booting is
    // disabled, and could take a port out of service from which the host boots.
    if (const RM_STATUS failed = RizGetCNAAttrInt32(port, BootBiosState, &value))
        return failed;
    *enabled = static_cast<uint8_t>(value);
    return RM_STATUS_OK;
}

// ---- Bandwidth. Despite its name, the member MaxBitsPerSecond is in units of 100 Mbit/s.

static constexpr uint16_t QOS_VERSION = 1;

static void traceQoS(const char* call, const char* which, const RM_NicQoS& qos)
{
    trace(TRACE_ISCSI_NIC, "%s(): %s QoS Information\n", call, which);
    trace(TRACE_ISCSI_NIC, "  MaxBitsPerSecond  = %d\n", qos.MaxBitsPerSecond);
}

RM_STATUS CRM_NIC_GetQoS(HBA_NAME port, RM_NicQoS* qos)
{
    constexpr uint16_t KIND = 1;  // the meaning of this number is not known
    if (!qos)
        return RM_STATUS_ERROR_INVALID_ARG;
    int32_t tag = 0;
    MAL_NicPhysicalProperties properties{};
    if (const RM_STATUS failed = readNicFunctionTagAndProperties(port, __func__, tag, properties))
        return failed;
    // In spite of its name, MaxBitsPerSecond is in units of 100 Mbit/s. So the value fits into 16 bits.
    *qos = {QOS_VERSION, KIND, static_cast<uint16_t>(properties.MaxBitsPerSecond)};
    traceQoS(__func__, "Current", *qos);
    return RM_STATUS_OK;
}

RM_STATUS CRM_NIC_SetQoS(HBA_NAME port, const RM_NicQoS* qos)
{
    constexpr uint16_t MIN_VALUE = 10, MAX_VALUE = 1000;  // in units of 100 Mbit/s: 1 Gbit/s and 100 Gbit/s
    if (!qos)
        return RM_STATUS_ERROR_INVALID_ARG;
    int32_t tag = 0;
    if (const RM_STATUS failed = findNicFunctionTag(port, tag))
        return failed;
    if (qos->version != QOS_VERSION) {
        trace(TRACE_ISCSI_NIC, "\n%s(): QoS structure version 0x%x, expected 0x%x", __func__, qos->version,
              QOS_VERSION);
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    }
    if (qos->MaxBitsPerSecond < MIN_VALUE || qos->MaxBitsPerSecond > MAX_VALUE) {
        trace(TRACE_ISCSI_NIC, "\n%s(): MaxBitsPerSecond of 0x%x not in valid range of 0x%x to 0x%x", __func__,
              qos->MaxBitsPerSecond, MIN_VALUE, MAX_VALUE);
        return RM_STATUS_ERROR_CNA_MAXIMUM;
    }
    traceQoS(__func__, "New", *qos);
    return writeNicSettings(tag, __func__, {.MaxBitsPerSecond = qos->MaxBitsPerSecond});
}

// ---- SR-IOV and VEPA

// Reads the properties of a NIC port, and its tag, by which the management service identifies the port. Fails if the
// SR-IOV state is unknown.
static RM_STATUS readPropertiesIfSupported(HBA_NAME port, uint32_t feature, const char* call, int32_t& tag,
                                           MAL_NicPhysicalProperties& properties)
{
    if (!supportsFeature(port, feature))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (const RM_STATUS failed = requestAttributeRefresh(port))  // attributes that were read earlier may be out of date
        return failed;
    if (const RM_STATUS failed = readNicFunctionTagAndProperties(port, call, tag, properties))
        return failed;
    return properties.SRIOVState == MAL_STATE_UNKNOWN ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_OK;
}

RM_STATUS CRM_NIC_SetSRIOVEnabled(HBA_NAME port, uint8_t enable)
{
    int32_t tag = 0;
    MAL_NicPhysicalProperties properties{};
    if (const RM_STATUS failed = readPropertiesIfSupported(port, FEATURE_CNA_NIC, __func__, tag, properties))
        return failed;
    return writeNicSettings(tag, __func__, {.SRIOVState = enable});
}

RM_STATUS CRM_NIC_SetVEPAState(HBA_NAME port, uint8_t state)
{
    int32_t tag = 0;
    MAL_NicPhysicalProperties properties{};
    // Only adapters with FEATURE_MORVANE support VEPA. VEPA also needs SR-IOV.
    if (const RM_STATUS failed = readPropertiesIfSupported(port, FEATURE_MORVANE, __func__, tag, properties))
        return failed;
    if (properties.VEPAState == MAL_STATE_UNKNOWN)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (properties.SRIOVState == MAL_DISABLED)
        return RM_STATUS_ERROR_VEPA;
    return writeNicSettings(tag, __func__, {.VEPAState = state});
}

// ---- Virtual functions

// Lists the MAC addresses of the virtual functions (SR-IOV) that belong to a NIC port.
RM_STATUS CRM_GetNicSriovVfAddrList(HBA_NAME port, RM_VF_LIST* list)
{
    if (!list || list->count == 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (!supportsFeature(port, FEATURE_CNA_NIC))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    uint32_t unusedAsic = 0, functionTag = 0, unusedLogical = 0, unusedIndex = 0;
    if (const RM_STATUS failed = RizGetCNATags(port, &unusedAsic, &functionTag, &unusedLogical, &unusedIndex))
        return failed;

    const uint32_t capacity = std::min(list->count, MAL_MAX_INSTANCES);
    const EntryList<MalSriovVfList> found = makeEntryList(&MalSriovVfList::count, capacity);
    if (!found)
        return RM_STATUS_ERROR_MEMORY;
    const RM_STATUS status = MAL_EnumNIC_SRIOV_VFs(static_cast<int32_t>(functionTag), found.get());
    list->count = found->count;
    for (uint32_t i = 0; !status && i < std::min(capacity, found->count); ++i) {
        list->entries[i] = {};  // also clears the two bytes after the MAC address
        memcpy(&list->entries[i], &found->entries[i], sizeof(MAL_MacAddress));
    }
    return status;
}

static int32_t parseLinkStatus(const char* status)
{
    constexpr int32_t DOWN = 0, UP = 1, UNKNOWN = -1;
    if (strcasecmp(status, "up") == 0)
        return UP;
    return strcasecmp(status, "down") == 0 ? DOWN : UNKNOWN;
}

RM_STATUS CRM_GetNicSriovVfProps(HBA_NAME port, HBA_NAME address, RM_VF_PROPERTIES* properties)
{
    constexpr uint8_t VERSION = 1;
    constexpr uint32_t MBIT_PER_GBIT = 1000;
    if (!properties)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (!supportsFeature(port, FEATURE_CNA_NIC))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const uint8_t requestedVersion = properties->version;
    properties->version = VERSION;
    if (requestedVersion != VERSION)
        return RM_STATUS_ERROR_VERSION;
    uint32_t unusedAsic = 0, functionTag = 0, unusedLogical = 0, unusedIndex = 0;
    if (const RM_STATUS failed = RizGetCNATags(port, &unusedAsic, &functionTag, &unusedLogical, &unusedIndex))
        return failed;
    MalVfProperties function{};
    if (const RM_STATUS failed = MAL_GetNIC_SRIOV_VFProps(static_cast<int32_t>(functionTag), address, &function))
        return failed;

    properties->vlanId = function.VLANID;
    properties->linkStatus = parseLinkStatus(function.LinkStatus);
    const bool isGigabit = function.TxRate >= MBIT_PER_GBIT;
    snprintf(properties->transmitRate, sizeof properties->transmitRate, isGigabit ? "%u Gbit/sec" : "%u Mbit/sec",
             isGigabit ? function.TxRate / MBIT_PER_GBIT : function.TxRate);
    // The meaning of the three indicators, and so of these flags, is not known.
    properties->flags =
        (function.firstIndicator ? 1u : 0) | (function.secondIndicator ? 2u : 0) | (function.thirdIndicator ? 4u : 0);
    return RM_STATUS_OK;
}

// Returns 1 if this host is a virtual machine.
int CRM_GetNicRunninInVM()
{
    return RizIsRunningInVM();
}
