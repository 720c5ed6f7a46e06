// Simulates the PCI configuration space of a port: its header and its list of capabilities. An adapter with PCI Express
// also has extended capabilities, which begin at byte 256.
#include <algorithm>
#include <array>

#include "common/Bytes.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"

namespace sim {
namespace {

constexpr size_t CONVENTIONAL_SIZE = 256;
constexpr size_t EXPRESS_SIZE = 4096;
using Space = std::array<uint8_t, EXPRESS_SIZE>;

constexpr uint8_t MULTI_FUNCTION = 0x80;
constexpr size_t CAPABILITY_POINTER = 0x34;

// A register of the firmware. Bit 0 is set if the adapter runs only signed firmware. Adapters that support trunks set
// bit 3 too.
constexpr size_t SECURITY = 0x5C;
constexpr uint32_t SECURE = 0x1;
constexpr uint32_t SECURE_TRUNKING = 0x9;

struct Capability {
    uint16_t offset;
    uint16_t id;  // as defined by PCI
};
constexpr Capability CAPABILITIES[] = {{0x44, 0x01}, {0x4C, 0x03}, {0x60, 0x10}, {0xA0, 0x05}, {0xB8, 0x11}};
constexpr Capability CONVENTIONAL_CAPABILITIES[] = {{0x44, 0x01}, {0x4C, 0x03}, {0xA0, 0x05}};
constexpr Capability EXTENDED_CAPABILITIES[] = {{0x100, 1}, {0x140, 4}};

template <typename T>
void put(Space& space, size_t offset, T value)
{
    storeLe(&space[offset], value);
}

template <size_t N>
void putCapabilities(Space& space, const Capability (&capabilities)[N])
{
    space[CAPABILITY_POINTER] = static_cast<uint8_t>(capabilities[0].offset);
    for (size_t i = 0; i < N; ++i) {
        const size_t offset = capabilities[i].offset;
        space[offset] = static_cast<uint8_t>(capabilities[i].id);
        space[offset + 1] = static_cast<uint8_t>(i + 1 < N ? capabilities[i + 1].offset : 0);
    }
}

void putExpressCapabilities(Space& space, const Port& port)
{
    constexpr size_t LINK_STATUS = 0x60 + 16;
    putCapabilities(space, CAPABILITIES);
    const auto speed = static_cast<uint32_t>(port.settingNumber("pcie-speed", 2));
    const auto lanes = static_cast<uint32_t>(port.settingNumber("pcie-lanes", 8));
    put(space, LINK_STATUS, speed << 16 | lanes << 20);
    for (size_t i = 0; i < std::size(EXTENDED_CAPABILITIES); ++i) {
        const uint32_t next = i + 1 < std::size(EXTENDED_CAPABILITIES) ? EXTENDED_CAPABILITIES[i + 1].offset : 0;
        put(space, EXTENDED_CAPABILITIES[i].offset, next << 20 | 1u << 16 | EXTENDED_CAPABILITIES[i].id);
    }
}

// Fills in the configuration space of the port. Returns its size in bytes, which depends on the bus.
size_t fillSpace(const Port& port, Space& space)
{
    constexpr uint32_t MEMORY = 0xF0000000;
    put(space, 0x00, port->vendorId);
    put(space, 0x02, port->deviceId);
    put<uint16_t>(space, 0x04, 0x0146);                 // memory, bus master
    put<uint16_t>(space, 0x06, 0x0010);                 // has capabilities
    put(space, 0x08, 0x0C040000u | port->pciRevision);  // Fibre Channel
    space[0x0E] = portsOfAdapter(port).size() > 1 ? MULTI_FUNCTION : 0;
    put(space, 0x10, MEMORY | static_cast<uint32_t>(port.index()) << 16);
    put(space, 0x2C, port->subsystemVendorId);
    put(space, 0x2E, port->subsystemId);
    if (port.settingNumber("secure-firmware"))
        put(space, SECURITY, abilitiesOf(port).trunks ? SECURE_TRUNKING : SECURE);
    if (port.settingNumber("pci-express", 1)) {
        putExpressCapabilities(space, port);
        return EXPRESS_SIZE;
    }
    putCapabilities(space, CONVENTIONAL_CAPABILITIES);
    return CONVENTIONAL_SIZE;
}

int readSpace(int board, const char* call, void* buffer, uint32_t offset, uint32_t length)
{
    return runOnBoard(board, call, [&](Port& port) {
        Space space{};
        const size_t size = fillSpace(port, space);
        if (!buffer || offset > size || length > size - offset)
            return KDL_FAILED;
        std::copy_n(space.data() + offset, length, static_cast<uint8_t*>(buffer));
        return KDL_OK;
    });
}

}  // namespace
}  // namespace sim

int ReadPciCfg(int board, void* buffer, uint32_t offset, uint32_t length)
{
    return sim::readSpace(board, __func__, buffer, offset, length);
}

int KDL_ReadPciCfg(int board, void* buffer, uint32_t offset, uint32_t length)
{
    return sim::readSpace(board, __func__, buffer, offset, length);
}
