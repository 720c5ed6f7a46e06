#include "rmapi/storage/DriverTypes.h"

#include <algorithm>
#include <iterator>

#include "RmParams.h"

// The types that are written as numbers belong to drivers for systems other than Linux, Solaris and VMware.
static constexpr DriverTraits DRIVERS[] = {
    // type, bindings, targetNameFormat, maxTarget, hasSeveralBuses, reportsLunNames
    {0, Bindings::None, TargetNameFormat::None, 127, false, false},
    {1, Bindings::None, TargetNameFormat::None, 127, true, true},
    {2, Bindings::None, TargetNameFormat::None, 127, true, true},
    {SOLARIS_FRFC, Bindings::InDriver, TargetNameFormat::DiskNode, 511, false, true},
    {LINUX_UP_TO_7, Bindings::InDriver, TargetNameFormat::Appended, 254, false, false},
    {LINUX_FROM_8, Bindings::InDriver, TargetNameFormat::DeviceTree, 254, false, true},
    {SOLARIS_INITIATOR, Bindings::InDriver, TargetNameFormat::DiskNode, 511, false, true},
    {VMWARE_7, Bindings::InDriver, TargetNameFormat::Appended, 254, false, false},
    {VMWARE_8, Bindings::InDriver, TargetNameFormat::DeviceTree, 254, false, true},
    {SOLARIS_TARGET, Bindings::TargetMode, TargetNameFormat::DiskNode, 511, false, false},
    {11, Bindings::None, TargetNameFormat::None, 127, true, true},
    {12, Bindings::None, TargetNameFormat::None, 127, true, true},
    {VMWARE_13, Bindings::InDriver, TargetNameFormat::DeviceTree, 254, false, true},
    {14, Bindings::None, TargetNameFormat::None, 127, true, true},
};

const DriverTraits* findDriverTraits(uint32_t type)
{
    const auto* row = std::find_if(std::begin(DRIVERS), std::end(DRIVERS),
                                   [=](const DriverTraits& candidate) { return candidate.type == type; });
    return row == std::end(DRIVERS) ? nullptr : row;
}
