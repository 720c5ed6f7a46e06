#include "rmapi/storage/DriverTypes.h"

#include <algorithm>
#include <iterator>

static constexpr DriverTraits DRIVERS[] = {
    // type, bindings, targetNames, maxTarget, hasSeveralBuses, reportsLunNames
    {0, Bindings::None, TargetNameFormat::None, 127, false, false},
    {1, Bindings::None, TargetNameFormat::None, 127, true, true},
    {2, Bindings::None, TargetNameFormat::None, 127, true, true},
    {3, Bindings::InDriver, TargetNameFormat::DiskNode, 511, false, true},
    {4, Bindings::InDriver, TargetNameFormat::Appended, 254, false, false},
    {5, Bindings::InDriver, TargetNameFormat::DeviceTree, 254, false, true},
    {6, Bindings::InDriver, TargetNameFormat::DiskNode, 511, false, true},
    {7, Bindings::InDriver, TargetNameFormat::Appended, 254, false, false},
    {8, Bindings::InDriver, TargetNameFormat::DeviceTree, 254, false, true},
    {9, Bindings::TargetMode, TargetNameFormat::DiskNode, 511, false, false},
    {11, Bindings::None, TargetNameFormat::None, 127, true, true},
    {12, Bindings::None, TargetNameFormat::None, 127, true, true},
    {13, Bindings::InDriver, TargetNameFormat::DeviceTree, 254, false, true},
    {14, Bindings::None, TargetNameFormat::None, 127, true, true},
};

const DriverTraits* findDriverTraits(uint32_t type)
{
    const auto* row = std::find_if(std::begin(DRIVERS), std::end(DRIVERS),
                                   [=](const DriverTraits& candidate) { return candidate.type == type; });
    return row == std::end(DRIVERS) ? nullptr : row;
}
