#include "simulation/cnaservice/PciSpace.h"

#include <numeric>

#include "common/Bytes.h"

namespace service {

std::array<uint8_t, 256> buildConfigSpace(const Node& pci)
{
    std::array<uint8_t, 256> space;
    std::iota(space.begin(), space.end(), uint8_t(0));
    storeLe(&space[0x00], uint16_t(pci.number("VendorID")));
    storeLe(&space[0x02], uint16_t(pci.number("DeviceID")));
    space[0x08] = uint8_t(pci.number(".RevisionID"));
    storeLe(&space[0x2C], uint16_t(pci.number("SubsysVendorID")));
    storeLe(&space[0x2E], uint16_t(pci.number("SubsysDeviceID")));
    return space;
}

}  // namespace service
