// Sets those attributes of a port that can be changed.
#include <algorithm>
#include <iterator>

#include "common/Bytes.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/cna/iscsi/Iscsi.h"
#include "rmapi/config/port/FwParamFeatures.h"
#include "rmapi/config/port/NicSettings.h"
#include "rmapi/config/port/PortControl.h"

namespace {
struct Value {
    const void* bytes;
    uint32_t size;

    uint32_t number() const { return loadLe<uint32_t>(bytes); }
};

struct Setting {
    uint16_t tag;
    uint16_t minSize, maxSize;  // the size of the value in bytes
    uint16_t feature;           // the feature that the port must support, or 0
    RM_STATUS (*set)(HBA_NAME port, const Value& value);
};
}  // namespace

static constexpr Setting SETTINGS[] = {
    {VNTagState, 4, 4, 0, [](HBA_NAME port, const Value& value) { return RizCNASetVNTagState(port, value.number()); }},
    {PfcThrottleState, 4, 4, FEATURE_CNA_FCOE,
     [](HBA_NAME port, const Value& value) { return RizCNASetPfcThrottle(port, value.number()); }},
    {ForcedLinkSpeed, 1, 256, 0,
     [](HBA_NAME port, const Value& value) {
         return setFCLinkSpeedAttr(port, static_cast<const char*>(value.bytes), value.size);
     }},
    {SriovState, 4, 4, 0,
     [](HBA_NAME port, const Value& value) { return CRM_NIC_SetSRIOVEnabled(port, value.number() != 0); }},
    {IscsiBootBiosState, 4, 4, 0,
     [](HBA_NAME port, const Value& value) { return CRM_iSCSI_SetBootBiosEnabled(port, value.number()); }},
    {FecEnabled, 4, 4, FEATURE_FEC_ENABLE,
     [](HBA_NAME port, const Value& value) { return CRM_SetFecEnable(port, uint8_t(value.number())); }},
    {VepaState, 4, 4, 0,
     [](HBA_NAME port, const Value& value) { return CRM_NIC_SetVEPAState(port, value.number() != 0); }},
};

RM_STATUS LocalSetAdapterAttribute(const HBA_NAME* port, uint32_t tag, const void* value, uint32_t size)
{
    const Setting* setting = std::find_if(std::begin(SETTINGS), std::end(SETTINGS),
                                          [=](const Setting& candidate) { return candidate.tag == uint16_t(tag); });
    if (!value || setting == std::end(SETTINGS) || size < setting->minSize || size > setting->maxSize)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (setting->feature != 0 && !hasFeature(*port, setting->feature))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return setting->set(*port, {value, size});
}
