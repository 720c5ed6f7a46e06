// Configuration commands that tell what an adapter is: versions, attributes, VPD, port numbers and names; and those
// that switch its boot BIOS and its beacon.
//
// What the scenario can say of them: "flash-part = N"; "boot-universal", "boot-x86", "boot-efi", "boot-fcode"
// (versions) and "boot-file"; "port-names = ABCD"; "reset-query = 0" for firmware that knows only the older form of
// that question.
#include "simulation/adapters/Adapter.h"
#include "simulation/driverlibrary/config/ConfigAnswer.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"
#include "simulation/driverlibrary/config/ConfigVpd.h"
#include "simulation/driverlibrary/config/ObjectStore.h"

namespace sim {
namespace {

using Bytes = std::vector<uint8_t>;

void put(Bytes& content, size_t offset, size_t width, const std::string& text)
{
    memcpy(&content[offset], text.c_str(), std::min(text.size() + 1, width));
    content[offset + width - 1] = 0;
}

// ---- versions and attributes

constexpr size_t VERSION_WIDTH = 32;

uint8_t firmwareVersions(Port& port, ConfigCommand& command)
{
    Bytes content(2 * VERSION_WIDTH);
    put(content, 0, VERSION_WIDTH, port->firmwareVersion);
    put(content, VERSION_WIDTH, VERSION_WIDTH, flashFirmwareVersionOf(port));
    return fillAnswer(command, content);
}
const ConfigHandler onFirmwareVersions(CONFIG_COMMON, 0x23, firmwareVersions);

uint8_t controllerAttributes(Port& port, ConfigCommand& command)
{
    constexpr size_t SIZE = 540, FLASH_PART = 70;
    Bytes content(SIZE);
    content[FLASH_PART] = static_cast<uint8_t>(port.settingNumber("flash-part", 3));
    return fillAnswer(command, content);
}
const ConfigHandler onControllerAttributes(CONFIG_COMMON, 0x20, controllerAttributes);

// Versions of the boot images, as they stand in the expansion ROM: what follows the first blank is a comment.
uint8_t bootAttributes(Port& port, ConfigCommand& command)
{
    constexpr size_t SIZE = 604, FILE_NAME = 524, FILE_NAME_WIDTH = 16;
    constexpr struct {
        size_t offset;
        const char* key;
        const char* comment;
    } IMAGES[] = {
        {388, "boot-universal", ""},
        {420, "boot-x86", " x86"},
        {452, "boot-efi", " EFI"},
        {484, "boot-fcode", " FCode"},
    };
    Bytes content(SIZE);
    for (const auto& image : IMAGES)
        put(content, image.offset, VERSION_WIDTH, port.setting(image.key, port->optionRomVersion) + image.comment);
    put(content, FILE_NAME, FILE_NAME_WIDTH, port.setting("boot-file", "RZBOOT.IPL"));
    return fillAnswer(command, content);
}
const ConfigHandler onBootAttributes(CONFIG_COMMON, 0x79, bootAttributes);

// Whether the firmware in flash runs already, and what it takes until it does.
uint8_t resetNeeded(Port& port, ConfigCommand& command)
{
    constexpr uint8_t VERSION_1 = 0x80;
    Bytes content(4);
    if (flashFirmwareVersionOf(port) != port->firmwareVersion || activationOf(port).change == 0) {
        content[0] = activationOf(port).change;
        content[1] = activationOf(port).csf;
    }
    if (command.version == 1 && port.settingNumber("reset-query", 1) == 1)
        content[3] = VERSION_1;
    return fillAnswer(command, content);
}
const ConfigHandler onResetNeeded(CONFIG_COMMON, 0x54, resetNeeded);

// ---- vital product data

uint8_t vitalData(Port& port, ConfigCommand& command)
{
    return fillAnswer(command, vpdOf(port));
}
const ConfigHandler onVitalData(CONFIG_COMMON, 0x5B, vitalData);

uint8_t readEeprom(Port& port, ConfigCommand& command)
{
    ByteReader in = requestReader(command, 8);
    const uint32_t length = in.u32le();
    const uint32_t offset = in.u32le();
    if (!in.ok() || offset >= FRU_SIZE)
        return CONFIG_BAD_FIELD;
    const Bytes image = fruOf(port);
    return fillAnswer(
        command, Bytes(image.begin() + offset, image.begin() + offset + std::min<size_t>(length, FRU_SIZE - offset)));
}
const ConfigHandler onReadEeprom(CONFIG_VENDOR, 0x03, readEeprom);

// ---- ports

uint8_t portNumber(Port& port, ConfigCommand& command)
{
    Bytes content(12);
    storeLe<uint32_t>(&content[8], port->portNumber);
    return fillAnswer(command, content);
}
const ConfigHandler onPortNumber(CONFIG_COMMON, 0x3A, portNumber);

// One character for each port of the adapter, or for each of its physical links.
uint8_t portNames(Port& port, ConfigCommand& command)
{
    constexpr uint8_t FIBRE_CHANNEL_PORTS = 1, LINKS = 2;
    const uint8_t kind = requestReader(command, 4).u8() & 3;
    if (kind != FIBRE_CHANNEL_PORTS && kind != LINKS)
        return CONFIG_BAD_FIELD;
    std::string names = port.setting("port-names", "0123");
    names.resize(kind == LINKS ? 4 : std::min<size_t>(portsOfAdapter(port).size(), 4));
    names.resize(4);
    return fillAnswer(command, Bytes(names.begin(), names.end()));
}
const ConfigHandler onPortNames(CONFIG_COMMON, 0x4D, portNames);

// Kind of transceiver and of interface, then speeds and options. All differ, so that none can be taken for another.
uint8_t physicalPort(Port& port, ConfigCommand& command)
{
    Bytes content(16);
    storeLe<uint16_t>(&content[0], 2);
    storeLe<uint16_t>(&content[2], port->protocol == Protocol::Fc ? 1 : 6);
    storeLe<uint32_t>(&content[4], 0x30004);
    storeLe<uint16_t>(&content[8], 0x108);
    storeLe<uint16_t>(&content[10], static_cast<uint16_t>(port->speed));
    storeLe<uint16_t>(&content[12], 0x10C);
    storeLe<uint16_t>(&content[14], 0x10E);
    return fillAnswer(command, content);
}
const ConfigHandler onPhysicalPort(CONFIG_COMMON, 0x66, physicalPort);

// ---- boot BIOS and beacon

uint8_t readBoot(Port& port, ConfigCommand& command)
{
    return fillAnswer(command, {portSettingsOf(port).bootEnabled, 0, 0, 0});
}
const ConfigHandler onReadBoot(CONFIG_COMMON, 0x42, readBoot);

uint8_t writeBoot(Port& port, ConfigCommand& command)
{
    ByteReader in = requestReader(command, 4);
    const uint8_t enabled = in.u8();
    const bool change = in.u8() == 1;
    if (!in.ok() || !change)
        return CONFIG_BAD_FIELD;
    portSettingsOf(port).bootEnabled = enabled;
    return CONFIG_DONE;
}
const ConfigHandler onWriteBoot(CONFIG_COMMON, 0x43, writeBoot);

constexpr size_t BEACON_REQUEST = 20;

uint8_t readBeacon(Port& port, ConfigCommand& command)
{
    ByteReader in = requestReader(command, BEACON_REQUEST);
    if (!namesPort(port, in.u8()) || !in.ok())
        return CONFIG_BAD_FIELD;
    return fillAnswer(command, {isBeaconOn(port), 0, 0, 0});
}
const ConfigHandler onReadBeacon(CONFIG_COMMON, 0x46, readBeacon);

// Version 1 brings a duration in seconds.
uint8_t writeBeacon(Port& port, ConfigCommand& command)
{
    const bool hasDuration = command.version == 1;
    ByteReader in = requestReader(command, BEACON_REQUEST);
    const bool self = namesPort(port, in.u8(), hasDuration ? NO_LINK_KIND : FIBRE_CHANNEL_LINK);
    const bool on = in.u8() & 1;
    const uint16_t seconds = in.u16le();
    if (!self || !in.ok())
        return CONFIG_BAD_FIELD;
    if (!setBeacon(port, on, hasDuration ? seconds : 0))
        return refuse(command, CONFIG_FAILED, ADDITIONAL_ALREADY_SET);
    return CONFIG_DONE;
}
const ConfigHandler onWriteBeacon(CONFIG_COMMON, 0x45, writeBeacon);

}  // namespace
}  // namespace sim
