// Simulates the PCI configuration space of a port. Settings of a port in the scenario:
//   pci-express             0 for an adapter with a conventional PCI bus
//   pcie-speed, pcie-lanes  generation and width of the PCI Express link
//   secure-firmware         1 if the adapter runs only signed firmware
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

// This register belongs to the firmware. Bit 0 is set if the adapter runs only signed firmware. In this case, adapters
// that support trunks also set bit 3.
constexpr size_t SECURITY = 0x5C;
constexpr uint32_t SECURE = 0x1;
constexpr uint32_t SECURE_TRUNKING = 0x9;

struct Capability {
    uint16_t offset;
    uint16_t id;  // defined by the PCI standard
};
constexpr Capability CAPABILITIES[] = {{0x44, 0x01}, {0x4C, 0x03}, {0x60, 0x10}, {0xA0, 0x05}, {0xB8, 0x11}};
constexpr Capability CONVENTIONAL_CAPABILITIES[] = {{0x44, 0x01}, {0x4C, 0x03}, {0xA0, 0x05}};
constexpr Capability EXTENDED_CAPABILITIES[] = {{0x100, 1}, {0x140, 4}};

// Writes a little-endian number, whose size depends on the type of `value`.
template <typename T>
void putPciRegister(Space& space, size_t offset, T value)
{
    storeLe(&space[offset], value);
}

// Writes the list of capabilities. Each capability begins with its id and the offset of the next one.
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

void putPciExpressCapabilities(Space& space, const Port& port)
{
    constexpr size_t EXPRESS_CAPABILITY = 0x60;              // offset of the PCI Express capability, see CAPABILITIES
    constexpr size_t LINK_STATUS = EXPRESS_CAPABILITY + 16;  // this word contains the speed and the number of lanes
    constexpr int SPEED_SHIFT = 16, LANES_SHIFT = 20;
    putCapabilities(space, CAPABILITIES);
    const auto speed = static_cast<uint32_t>(port.getNumericSetting("pcie-speed", 2));
    const auto lanes = static_cast<uint32_t>(port.getNumericSetting("pcie-lanes", 8));
    putPciRegister(space, LINK_STATUS, speed << SPEED_SHIFT | lanes << LANES_SHIFT);
    // An extended capability begins with a word that contains the offset of the next one, a version and the id.
    constexpr uint32_t VERSION = 1;
    for (size_t i = 0; i < std::size(EXTENDED_CAPABILITIES); ++i) {
        const uint32_t next = i + 1 < std::size(EXTENDED_CAPABILITIES) ? EXTENDED_CAPABILITIES[i + 1].offset : 0;
        putPciRegister(space, EXTENDED_CAPABILITIES[i].offset,
                       next << 20 | VERSION << 16 | EXTENDED_CAPABILITIES[i].id);
    }
}

// Writes the whole configuration space of the port. Returns its size in bytes, which is larger for PCI Express.
size_t fillPciConfigSpace(const Port& port, Space& space)
{
    // Offsets in the header, as defined by the PCI standard.
    enum : size_t {
        VENDOR_ID = 0x00,
        DEVICE_ID = 0x02,
        COMMAND = 0x04,
        STATUS = 0x06,
        CLASS_AND_REVISION = 0x08,
        HEADER_TYPE = 0x0E,
        BASE_ADDRESS = 0x10,
        SUBSYSTEM_VENDOR_ID = 0x2C,
        SUBSYSTEM_ID = 0x2E,
    };
    constexpr uint16_t MEMORY_AND_BUS_MASTER = 0x0146, HAS_CAPABILITIES = 0x0010;
    constexpr uint32_t FIBRE_CHANNEL_CLASS = 0x0C040000, FIRST_BASE_ADDRESS = 0xF0000000;
    putPciRegister(space, VENDOR_ID, port->vendorId);
    putPciRegister(space, DEVICE_ID, port->deviceId);
    putPciRegister(space, COMMAND, MEMORY_AND_BUS_MASTER);
    putPciRegister(space, STATUS, HAS_CAPABILITIES);
    putPciRegister(space, CLASS_AND_REVISION, FIBRE_CHANNEL_CLASS | port->pciRevision);
    space[HEADER_TYPE] = portsOfAdapter(port).size() > 1 ? MULTI_FUNCTION : 0;
    putPciRegister(space, BASE_ADDRESS, FIRST_BASE_ADDRESS | static_cast<uint32_t>(port.index()) << 16);
    putPciRegister(space, SUBSYSTEM_VENDOR_ID, port->subsystemVendorId);
    putPciRegister(space, SUBSYSTEM_ID, port->subsystemId);
    if (port.getNumericSetting("secure-firmware"))
        putPciRegister(space, SECURITY, getAbilities(port).trunks ? SECURE_TRUNKING : SECURE);
    if (port.getNumericSetting("pci-express", 1)) {
        putPciExpressCapabilities(space, port);
        return EXPRESS_SIZE;
    }
    putCapabilities(space, CONVENTIONAL_CAPABILITIES);
    return CONVENTIONAL_SIZE;
}

int readPciConfigSpace(int board, const char* call, void* buffer, uint32_t offset, uint32_t length)
{
    return runOnBoard(board, call, [&](Port& port) {
        Space space{};
        const size_t size = fillPciConfigSpace(port, space);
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
    return sim::readPciConfigSpace(board, __func__, buffer, offset, length);
}

int KDL_ReadPciCfg(int board, void* buffer, uint32_t offset, uint32_t length)
{
    return sim::readPciConfigSpace(board, __func__, buffer, offset, length);
}
