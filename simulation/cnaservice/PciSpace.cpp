#include "simulation/cnaservice/PciSpace.h"

#include <numeric>

#include "common/Bytes.h"

namespace service {

std::array<uint8_t, 256> createPciConfigSpace(const Node& pci)
{
    constexpr size_t VENDOR = 0x00, DEVICE = 0x02, REVISION = 0x08, SUBSYSTEM_VENDOR = 0x2C, SUBSYSTEM_DEVICE = 0x2E;
    std::array<uint8_t, 256> space;
    // The bytes that are not set below have their own offset as value.
    std::iota(space.begin(), space.end(), uint8_t(0));
    storeLe(&space[VENDOR], uint16_t(pci.number("VendorID")));
    storeLe(&space[DEVICE], uint16_t(pci.number("DeviceID")));
    space[REVISION] = uint8_t(pci.number(".RevisionID"));
    storeLe(&space[SUBSYSTEM_VENDOR], uint16_t(pci.number("SubsysVendorID")));
    storeLe(&space[SUBSYSTEM_DEVICE], uint16_t(pci.number("SubsysDeviceID")));
    return space;
}

}  // namespace service
