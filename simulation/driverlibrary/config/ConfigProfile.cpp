// Descriptors of a port's profile. One of them describes its PCI function, with the presentation of the expansion ROM.
#include "simulation/driverlibrary/config/ConfigAnswer.h"

namespace sim {
namespace {

constexpr size_t DESCRIPTOR_SIZE = 72;
constexpr uint8_t PCI_FUNCTION = 0x40;
constexpr uint8_t KINDS[] = {0x41, 0x42, 0x43, PCI_FUNCTION, 0x44};
constexpr size_t PCI_FUNCTION_PLACE = 3;

// Of the PCI function's descriptor.
constexpr size_t FUNCTION_NUMBER = 6;  // 10 bits
constexpr size_t ROM = 23;             // bits 6-7 presentation, bit 5: can be changed; "rom" in the scenario
constexpr uint8_t ROM_ON = 0x80, ROM_OFF = 0x40, ROM_STATE = 0xC0, ROM_CHANGEABLE = 0x20;
// Bytes that a write leaves alone when they are 0xFF.
constexpr size_t OPTIONAL[] = {12, 13, 14, 16, 17};

struct Profile {
    uint8_t filled;
    uint8_t descriptors[std::size(KINDS)][DESCRIPTOR_SIZE];
};

// As the bus counts functions, with the device's number above.
uint16_t functionNumberOf(const Port& port)
{
    return static_cast<uint16_t>(port->pciDevice << 3 | port->pciFunction);
}

uint8_t* pciFunctionOf(Profile& profile)
{
    return profile.descriptors[PCI_FUNCTION_PLACE];
}

Profile& profileOf(const Port& port)
{
    Profile& profile = port.record<Profile>("profile");
    if (profile.filled)
        return profile;
    for (size_t i = 0; i < std::size(KINDS); ++i) {
        profile.descriptors[i][0] = KINDS[i];
        profile.descriptors[i][1] = DESCRIPTOR_SIZE;
    }
    uint8_t* function = pciFunctionOf(profile);
    storeLe(function + FUNCTION_NUMBER, functionNumberOf(port));
    for (size_t offset : OPTIONAL)
        function[offset] = static_cast<uint8_t>(offset);
    function[ROM] = static_cast<uint8_t>(port.settingNumber("rom", ROM_ON | ROM_CHANGEABLE));
    profile.filled = 1;
    return profile;
}

uint8_t readProfile(Port& port, ConfigCommand& command)
{
    const Profile& profile = profileOf(port);
    std::vector<uint8_t> content(sizeof(uint32_t) + sizeof profile.descriptors);
    storeLe<uint32_t>(content.data(), std::size(KINDS));
    memcpy(&content[sizeof(uint32_t)], profile.descriptors, sizeof profile.descriptors);
    return fillAnswer(command, content);
}
const ConfigHandler onReadProfile(CONFIG_COMMON, 0xA4, readProfile);

bool change(const Port& port, const uint8_t* descriptor)
{
    uint8_t* function = pciFunctionOf(profileOf(port));
    const uint8_t state = descriptor[ROM] & ROM_STATE;
    if (descriptor[0] != PCI_FUNCTION ||
        (loadLe<uint16_t>(descriptor + FUNCTION_NUMBER) & 0x3FF) != functionNumberOf(port) ||
        (state != ROM_ON && state != ROM_OFF) || !(function[ROM] & ROM_CHANGEABLE))
        return false;
    function[ROM] = static_cast<uint8_t>((function[ROM] & ~ROM_STATE) | state);
    for (size_t offset : OPTIONAL) {
        if (descriptor[offset] != 0xFF)
            function[offset] = descriptor[offset];
    }
    return true;
}

uint8_t writeProfile(Port& port, ConfigCommand& command)
{
    ByteReader in = requestReader(command, 8 + DESCRIPTOR_SIZE);
    in.skip(4);
    const uint32_t count = in.u32le();
    if (count == 0 || command.claimedRequestLength != 8 + count * DESCRIPTOR_SIZE)
        return CONFIG_BAD_FIELD;
    for (uint32_t i = 0; i < count; ++i) {
        const uint8_t* descriptor = in.take(DESCRIPTOR_SIZE);
        if (!descriptor || !change(port, descriptor))
            return CONFIG_BAD_FIELD;
    }
    return CONFIG_DONE;
}
const ConfigHandler onWriteProfile(CONFIG_COMMON, 0xA5, writeProfile);

}  // namespace
}  // namespace sim
