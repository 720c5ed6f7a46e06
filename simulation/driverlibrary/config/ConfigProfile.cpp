// Simulates the profile of a port, which is a list of descriptors. One of them says whether the expansion ROM is
// visible to the host.
#include "simulation/driverlibrary/config/ConfigResponse.h"

namespace sim {
namespace {

constexpr size_t DESCRIPTOR_SIZE = 72;
constexpr uint8_t PCI_FUNCTION = 0x40;
constexpr uint8_t DESCRIPTOR_KINDS[] = {0x41, 0x42, 0x43, PCI_FUNCTION, 0x44};
constexpr size_t PCI_FUNCTION_INDEX = 3;

// Byte offsets in each descriptor.
constexpr size_t KIND = 0, LENGTH = 1;
// Byte offsets in the descriptor of the PCI function.
constexpr size_t FUNCTION_NUMBER = 6;
constexpr uint16_t FUNCTION_NUMBER_MASK = 0x3FF;
constexpr size_t ROM = 23;  // state of the expansion ROM; the scenario can set its first value with "rom"
constexpr uint8_t ROM_ON = 0x80, ROM_OFF = 0x40, ROM_STATE = 0xC0, ROM_CHANGEABLE = 0x20;
// If a program writes 0xFF to one of these bytes, the byte does not change.
constexpr size_t OPTIONAL[] = {12, 13, 14, 16, 17};
constexpr uint8_t KEEP_VALUE = 0xFF;

// A request to write the profile begins with 4 unused bytes and the number of its descriptors.
constexpr size_t WRITE_HEADER_SIZE = 8;

struct Profile {
    uint8_t filled;
    uint8_t descriptors[std::size(DESCRIPTOR_KINDS)][DESCRIPTOR_SIZE];
};

// Returns the number by which the profile identifies the PCI function of the port. It consists of the PCI device number
// and the function number (3 bits).
uint16_t functionNumberOf(const Port& port)
{
    return static_cast<uint16_t>(port->pciDevice << 3 | port->pciFunction);
}

uint8_t* getPciFunctionDescriptor(Profile& profile)
{
    return profile.descriptors[PCI_FUNCTION_INDEX];
}

// Returns the profile of the port. The first call creates the descriptors. Only the descriptor of the PCI function has
// a simulated content.
Profile& getPortProfile(const Port& port)
{
    Profile& profile = port.record<Profile>("profile");
    if (profile.filled)
        return profile;
    for (size_t i = 0; i < std::size(DESCRIPTOR_KINDS); ++i) {
        profile.descriptors[i][KIND] = DESCRIPTOR_KINDS[i];
        profile.descriptors[i][LENGTH] = DESCRIPTOR_SIZE;
    }
    uint8_t* function = getPciFunctionDescriptor(profile);
    storeLe(function + FUNCTION_NUMBER, functionNumberOf(port));
    // Each optional field contains its own offset as an invented value.
    for (size_t offset : OPTIONAL)
        function[offset] = static_cast<uint8_t>(offset);
    function[ROM] = static_cast<uint8_t>(port.getNumericSetting("rom", ROM_ON | ROM_CHANGEABLE));
    profile.filled = 1;
    return profile;
}

// Reports the settings of the port's PCI function. They are in one descriptor of a list. The response contains the
// number of descriptors, and then the whole list.
uint8_t readPciFunctionProfile(Port& port, ConfigCommand& command)
{
    const Profile& profile = getPortProfile(port);
    std::vector<uint8_t> content(sizeof(uint32_t) + sizeof profile.descriptors);
    storeLe<uint32_t>(content.data(), std::size(DESCRIPTOR_KINDS));
    memcpy(&content[sizeof(uint32_t)], profile.descriptors, sizeof profile.descriptors);
    return fillResponse(command, content);
}
const ConfigHandler onReadProfile(CONFIG_COMMON, 0xA4, readPciFunctionProfile);

// Changes the descriptor of the PCI function. Returns false if the new descriptor is not valid, or if the state of the
// expansion ROM cannot be changed on this adapter.
bool changePciFunctionDescriptor(const Port& port, const uint8_t* descriptor)
{
    uint8_t* function = getPciFunctionDescriptor(getPortProfile(port));
    const uint8_t state = descriptor[ROM] & ROM_STATE;
    const uint16_t functionNumber = loadLe<uint16_t>(descriptor + FUNCTION_NUMBER) & FUNCTION_NUMBER_MASK;
    const bool isOfThisPort = descriptor[KIND] == PCI_FUNCTION && functionNumber == functionNumberOf(port);
    const bool isStateValid = state == ROM_ON || state == ROM_OFF;
    if (!isOfThisPort || !isStateValid || !(function[ROM] & ROM_CHANGEABLE))
        return false;
    function[ROM] = static_cast<uint8_t>((function[ROM] & ~ROM_STATE) | state);
    for (size_t offset : OPTIONAL) {
        if (descriptor[offset] != KEEP_VALUE)
            function[offset] = descriptor[offset];
    }
    return true;
}

uint8_t writePciFunctionProfile(Port& port, ConfigCommand& command)
{
    ByteReader in = makeRequestReader(command, WRITE_HEADER_SIZE + DESCRIPTOR_SIZE);
    in.skip(4);  // unused bytes
    const uint32_t count = in.u32le();
    if (count == 0 || command.claimedRequestLength != WRITE_HEADER_SIZE + count * DESCRIPTOR_SIZE)
        return CONFIG_BAD_FIELD;
    // A program can change only the descriptor of the PCI function. changePciFunctionDescriptor() refuses all others.
    for (uint32_t i = 0; i < count; ++i) {
        const uint8_t* descriptor = in.take(DESCRIPTOR_SIZE);
        if (!descriptor || !changePciFunctionDescriptor(port, descriptor))
            return CONFIG_BAD_FIELD;
    }
    return CONFIG_DONE;
}
const ConfigHandler onWriteProfile(CONFIG_COMMON, 0xA5, writePciFunctionProfile);

}  // namespace
}  // namespace sim
