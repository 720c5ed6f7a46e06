#include "rmapi/storage/DriverTypes.h"

#include <algorithm>
#include <iterator>

static constexpr DriverTraits DRIVERS[] = {
    // type, bindings, targetNames, maxTarget, hasSeveralBuses, reportsLunNames
    {0, Bindings::None, TargetNames::None, 127, false, false},
    {1, Bindings::None, TargetNames::None, 127, true, true},
    {2, Bindings::None, TargetNames::None, 127, true, true},
    {3, Bindings::InDriver, TargetNames::DiskNode, 511, false, true},
    {4, Bindings::InDriver, TargetNames::Appended, 254, false, false},
    {5, Bindings::InDriver, TargetNames::DeviceTree, 254, false, true},
    {6, Bindings::InDriver, TargetNames::DiskNode, 511, false, true},
    {7, Bindings::InDriver, TargetNames::Appended, 254, false, false},
    {8, Bindings::InDriver, TargetNames::DeviceTree, 254, false, true},
    {9, Bindings::TargetMode, TargetNames::DiskNode, 511, false, false},
    {11, Bindings::None, TargetNames::None, 127, true, true},
    {12, Bindings::None, TargetNames::None, 127, true, true},
    {13, Bindings::InDriver, TargetNames::DeviceTree, 254, false, true},
    {14, Bindings::None, TargetNames::None, 127, true, true},
};

const DriverTraits* findDriverTraits(uint32_t type)
{
    const auto* row = std::find_if(std::begin(DRIVERS), std::end(DRIVERS),
                                   [=](const DriverTraits& candidate) { return candidate.type == type; });
    return row == std::end(DRIVERS) ? nullptr : row;
}
