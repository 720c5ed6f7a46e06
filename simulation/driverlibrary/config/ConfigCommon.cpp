// Simulates the configuration commands for versions, attributes, vital product data (VPD), the boot BIOS and the
// beacon.
//
// Settings of a port in the scenario:
//   flash-part      a number for the type of the flash chip
//   boot-universal, boot-x86, boot-efi, boot-fcode   versions of the boot images
//   boot-file       name of the file with the boot images
//   port-names      one character for each port, for example "ABCD"
//   reset-query     0 if the firmware supports only version 0 of the command 0x54
#include "simulation/adapters/Adapter.h"
#include "simulation/driverlibrary/config/ConfigResponse.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"
#include "simulation/driverlibrary/config/ConfigVpd.h"
#include "simulation/driverlibrary/config/ObjectStore.h"

namespace sim {
namespace {

using Bytes = std::vector<uint8_t>;

// Writes a text that ends with a zero byte. Cuts off the end of the text if it is too long.
void putText(Bytes& content, size_t offset, size_t width, const std::string& text)
{
    memcpy(&content[offset], text.c_str(), std::min(text.size() + 1, width));
    content[offset + width - 1] = 0;
}

// ---- Versions and attributes

constexpr size_t VERSION_WIDTH = 32;

uint8_t readFirmwareVersions(Port& port, ConfigCommand& command)
{
    Bytes content(2 * VERSION_WIDTH);
    putText(content, 0, VERSION_WIDTH, port->firmwareVersion);
    putText(content, VERSION_WIDTH, VERSION_WIDTH, getFlashFirmwareVersion(port));
    return fillResponse(command, content);
}
const ConfigHandler onFirmwareVersions(CONFIG_COMMON, 0x23, readFirmwareVersions);

uint8_t readControllerAttributes(Port& port, ConfigCommand& command)
{
    // The simulation reports only one attribute, the flash part: a number for the type of the flash chip.
    constexpr size_t SIZE = 540, FLASH_PART = 70;
    constexpr uint64_t DEFAULT_FLASH_PART = 3;  // an invented number
    Bytes content(SIZE);
    content[FLASH_PART] = static_cast<uint8_t>(port.getNumericSetting("flash-part", DEFAULT_FLASH_PART));
    return fillResponse(command, content);
}
const ConfigHandler onControllerAttributes(CONFIG_COMMON, 0x20, readControllerAttributes);

// Reports the versions of the boot images. In the expansion ROM, a blank and a comment can follow the version, for
// example "12.4.6.0 EFI". So the reply contains such comments too.
uint8_t readBootAttributes(Port& port, ConfigCommand& command)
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
        putText(content, image.offset, VERSION_WIDTH, port.setting(image.key, port->optionRomVersion) + image.comment);
    putText(content, FILE_NAME, FILE_NAME_WIDTH, port.setting("boot-file", "RZBOOT.IPL"));
    return fillResponse(command, content);
}
const ConfigHandler onBootAttributes(CONFIG_COMMON, 0x79, readBootAttributes);

// Reports which kind of reset is needed before the adapter runs the firmware in its flash, and whether other changes
// also wait for a reset.
uint8_t readResetNeededForNewFirmware(Port& port, ConfigCommand& command)
{
    constexpr size_t NEEDED_RESET = 0, OTHER_CHANGES = 1, SUPPORTED_VERSION = 3;  // offsets in the response
    constexpr uint8_t VERSION_1 = 0x80;  // the firmware supports version 1 of the command
    Bytes content(4);
    // The adapter reports the needed reset and other changes only while new firmware waits for a reset. With the value
    // NO_RESET, a test can also report other changes without new firmware.
    const bool isNewFirmwareWaiting = getFlashFirmwareVersion(port) != port->firmwareVersion;
    const Activation activation = getFirmwareActivation(port);
    if (isNewFirmwareWaiting || activation.neededReset == Activation::NO_RESET) {
        content[NEEDED_RESET] = activation.neededReset;
        content[OTHER_CHANGES] = activation.hasOtherChanges;
    }
    if (command.version == 1 && port.getNumericSetting("reset-query", 1) == 1)
        content[SUPPORTED_VERSION] = VERSION_1;
    return fillResponse(command, content);
}
const ConfigHandler onResetNeeded(CONFIG_COMMON, 0x54, readResetNeededForNewFirmware);

// ---- Vital product data

uint8_t readVpd(Port& port, ConfigCommand& command)
{
    return fillResponse(command, makeVpd(port));
}
const ConfigHandler onVitalData(CONFIG_COMMON, 0x5B, readVpd);

uint8_t readFruEeprom(Port& port, ConfigCommand& command)
{
    constexpr size_t REQUEST_SIZE = 8;  // two words: length and offset
    ByteReader in = makeRequestReader(command, REQUEST_SIZE);
    const uint32_t length = in.u32le();
    const uint32_t offset = in.u32le();
    if (!in.ok() || offset >= FRU_SIZE)
        return CONFIG_BAD_FIELD;
    const Bytes image = makeFruEepromImage(port);
    const size_t availableLength = std::min<size_t>(length, FRU_SIZE - offset);
    return fillResponse(command, Bytes(image.begin() + offset, image.begin() + offset + availableLength));
}
const ConfigHandler onReadEeprom(CONFIG_VENDOR, 0x03, readFruEeprom);

// ---- Ports

uint8_t readPortNumber(Port& port, ConfigCommand& command)
{
    constexpr size_t SIZE = 12, PORT_NUMBER = 8;
    Bytes content(SIZE);
    storeLe<uint32_t>(&content[PORT_NUMBER], port->portNumber);
    return fillResponse(command, content);
}
const ConfigHandler onPortNumber(CONFIG_COMMON, 0x3A, readPortNumber);

// Reports the names of all ports of the adapter, or of all its links. A name is a single character.
uint8_t readPortNames(Port& port, ConfigCommand& command)
{
    constexpr uint8_t FIBRE_CHANNEL_PORTS = 1, LINKS = 2, KIND_MASK = 3;
    constexpr size_t MAX_NAMES = 4;
    constexpr size_t REQUEST_SIZE = 4;
    const uint8_t kind = makeRequestReader(command, REQUEST_SIZE).u8() & KIND_MASK;
    if (kind != FIBRE_CHANNEL_PORTS && kind != LINKS)
        return CONFIG_BAD_FIELD;
    const size_t nameCount = kind == LINKS ? MAX_NAMES : std::min(portsOfAdapter(port).size(), MAX_NAMES);
    std::string names = port.setting("port-names", "0123");
    names.resize(nameCount);
    names.resize(MAX_NAMES);  // adds zero bytes for the missing ports
    return fillResponse(command, Bytes(names.begin(), names.end()));
}
const ConfigHandler onPortNames(CONFIG_COMMON, 0x4D, readPortNames);

// Reports the types of the transceiver and of the interface, and then speeds and options. All fields have different
// values, so that a test notices if a program confuses two of them.
uint8_t readPortTypesAndSpeeds(Port& port, ConfigCommand& command)
{
    constexpr uint16_t TRANSCEIVER_TYPE = 2, FIBRE_CHANNEL_INTERFACE = 1, ETHERNET_INTERFACE = 6;
    // Except for the types and the speed, all values are invented.
    Bytes content(16);
    storeLe(&content[0], TRANSCEIVER_TYPE);
    storeLe(&content[2], port->protocol == Protocol::Fc ? FIBRE_CHANNEL_INTERFACE : ETHERNET_INTERFACE);
    storeLe<uint32_t>(&content[4], 0x30004);
    storeLe<uint16_t>(&content[8], 0x108);
    storeLe<uint16_t>(&content[10], static_cast<uint16_t>(port->speed));
    storeLe<uint16_t>(&content[12], 0x10C);
    storeLe<uint16_t>(&content[14], 0x10E);
    return fillResponse(command, content);
}
const ConfigHandler onPhysicalPort(CONFIG_COMMON, 0x66, readPortTypesAndSpeeds);

// ---- Boot BIOS and beacon

uint8_t readBootEnabled(Port& port, ConfigCommand& command)
{
    constexpr uint8_t UNUSED = 0;
    return fillResponse(command, {getPortSettings(port).bootEnabled, UNUSED, UNUSED, UNUSED});
}
const ConfigHandler onReadBoot(CONFIG_COMMON, 0x42, readBootEnabled);

uint8_t setBootEnabled(Port& port, ConfigCommand& command)
{
    constexpr uint8_t CHANGE = 1;  // without this value, the request is not valid
    constexpr size_t REQUEST_SIZE = 4;
    ByteReader in = makeRequestReader(command, REQUEST_SIZE);
    const uint8_t enabled = in.u8();
    const uint8_t action = in.u8();
    if (!in.ok() || action != CHANGE)
        return CONFIG_BAD_FIELD;
    getPortSettings(port).bootEnabled = enabled;
    return CONFIG_DONE;
}
const ConfigHandler onWriteBoot(CONFIG_COMMON, 0x43, setBootEnabled);

constexpr size_t BEACON_REQUEST_SIZE = 20;

uint8_t readBeacon(Port& port, ConfigCommand& command)
{
    ByteReader in = makeRequestReader(command, BEACON_REQUEST_SIZE);
    if (!isRequestForPort(port, in.u8()) || !in.ok())
        return CONFIG_BAD_FIELD;
    return fillResponse(command, {isBeaconOn(port), 0, 0, 0});
}
const ConfigHandler onReadBeacon(CONFIG_COMMON, 0x46, readBeacon);

// Switches the beacon on or off. In version 1 of the command, the request also contains a duration in seconds.
uint8_t switchBeaconOnOrOff(Port& port, ConfigCommand& command)
{
    const bool hasDuration = command.version == 1;
    ByteReader in = makeRequestReader(command, BEACON_REQUEST_SIZE);
    // In version 1, the first byte contains only the number of the port, without the kind of its link.
    const bool isThisPort = isRequestForPort(port, in.u8(), hasDuration ? NO_LINK_KIND : FIBRE_CHANNEL_LINK);
    const bool on = in.u8() & 1;
    const uint16_t seconds = in.u16le();
    if (!isThisPort || !in.ok())
        return CONFIG_BAD_FIELD;
    if (!setBeacon(port, on, hasDuration ? seconds : 0))
        return refuse(command, CONFIG_FAILED, ADDITIONAL_ALREADY_SET);
    return CONFIG_DONE;
}
const ConfigHandler onWriteBeacon(CONFIG_COMMON, 0x45, switchBeaconOnOrOff);

}  // namespace
}  // namespace sim
