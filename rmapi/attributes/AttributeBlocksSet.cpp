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

// The possible sizes of a value in bytes
struct Sizes {
    uint16_t min, max;
};
constexpr Sizes NUMBER = {sizeof(uint32_t), sizeof(uint32_t)};
constexpr Sizes TEXT = {1, 256};

constexpr uint16_t NO_FEATURE = 0;

struct Setting {
    uint16_t tag;
    Sizes sizes;
    uint16_t feature;  // the feature that the port must support, or NO_FEATURE
    RM_STATUS (*set)(HBA_NAME port, const Value& value);
};
}  // namespace

static constexpr Setting SETTINGS[] = {
    {VNTagState, NUMBER, NO_FEATURE,
     [](HBA_NAME port, const Value& value) { return RizCNASetVNTagState(port, value.number()); }},
    {PfcThrottleState, NUMBER, FEATURE_CNA_FCOE,
     [](HBA_NAME port, const Value& value) { return RizCNASetPfcThrottle(port, value.number()); }},
    {ForcedLinkSpeed, TEXT, NO_FEATURE,
     [](HBA_NAME port, const Value& value) {
         return setFCLinkSpeedAttr(port, static_cast<const char*>(value.bytes), value.size);
     }},
    {SriovState, NUMBER, NO_FEATURE,
     [](HBA_NAME port, const Value& value) { return CRM_NIC_SetSRIOVEnabled(port, value.number() != 0); }},
    {IscsiBootBiosState, NUMBER, NO_FEATURE,
     [](HBA_NAME port, const Value& value) { return CRM_iSCSI_SetBootBiosEnabled(port, value.number()); }},
    {FecEnabled, NUMBER, FEATURE_FEC_ENABLE,
     [](HBA_NAME port, const Value& value) { return CRM_SetFecEnable(port, uint8_t(value.number())); }},
    {VepaState, NUMBER, NO_FEATURE,
     [](HBA_NAME port, const Value& value) { return CRM_NIC_SetVEPAState(port, value.number() != 0); }},
};

RM_STATUS LocalSetAdapterAttribute(const HBA_NAME* port, uint32_t tag, const void* value, uint32_t size)
{
    // Tags have 16 bits. Ignore the other bits of `tag`.
    const Setting* setting = std::find_if(std::begin(SETTINGS), std::end(SETTINGS),
                                          [=](const Setting& candidate) { return candidate.tag == uint16_t(tag); });
    if (!value || setting == std::end(SETTINGS) || size < setting->sizes.min || size > setting->sizes.max)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (setting->feature != NO_FEATURE && !hasFeature(*port, setting->feature))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return setting->set(*port, {value, size});
}
