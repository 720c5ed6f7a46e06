// Simulates the configuration command SET FEATURE. The request contains the number of a feature and its new value.
// ConfigSettings.h says which mailbox commands report these values.
#include "simulation/adapters/Adapter.h"
#include "simulation/driverlibrary/config/ConfigResponse.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"

namespace sim {
namespace {

// These features have functions of their own. FEATURES lists all others.
constexpr uint32_t OEM_INDICATOR = 20, NVME_BOOT_DEVICE = 29;

// The lowest byte of the value for the error correction (FEC) identifies the port, see isRequestForPort(). This flag
// switches the error correction on.
constexpr uint32_t FEC_ON = 0x10000;

// The value of a feature that can only be enabled or disabled. The other bits have no meaning.
constexpr uint32_t ENABLED = 1;

// Bits of the topology in the request.
constexpr uint32_t TOPOLOGY_MASK = 3, TOPOLOGY_FAILOVER = 4;
// Bits of the topology in PortSettings::topology.
constexpr uint8_t TOPOLOGY_BYTE_VALID = 0x80, TOPOLOGY_BYTE_FAILOVER = 0x40;
constexpr int TOPOLOGY_BYTE_SHIFT = 4;

// The speeds that a request can select.
constexpr struct {
    uint16_t code;
    uint32_t gbit;
} SPEEDS[] = {{1, 1}, {2, 2}, {4, 4}, {8, 8}, {16, 10}, {17, 16}, {20, 32}, {23, 64}, {SPEED_AUTO, 0}};

// The functions below change one feature each. They return false if the request contains a value that is not valid.

bool setErrorCorrection(const Port& port, uint32_t value)
{
    const auto portField = static_cast<uint8_t>(value);
    if (!isRequestForPort(port, portField))
        return false;
    getPortSettings(port).fec = (value & FEC_ON) != 0;
    return true;
}

bool setForcedSpeed(const Port& port, uint32_t value)
{
    for (const auto& speed : SPEEDS) {
        if (speed.code != value)
            continue;
        getPortSettings(port).forcedSpeed = speed.code;
        getForcedSpeed(port).configured = speed.gbit;
        return true;
    }
    return false;
}

bool setFabricAssignsWwpn(const Port& port, uint32_t value)
{
    getPortSettings(port).fabricAssignsWwpn = value & ENABLED;
    return true;  // every value is valid, because only its lowest bit counts
}

bool setFabricAssignsBootTarget(const Port& port, uint32_t value)
{
    getPortSettings(port).fabricAssignsBootTarget = value & ENABLED;
    return true;  // every value is valid, because only its lowest bit counts
}

bool setTopology(const Port& port, uint32_t value)
{
    constexpr uint32_t MAX_VALUE = 7;
    if (value > MAX_VALUE)
        return false;
    const uint32_t topology = value & TOPOLOGY_MASK;
    const uint32_t failover = value & TOPOLOGY_FAILOVER ? TOPOLOGY_BYTE_FAILOVER : 0;
    getPortSettings(port).topology =
        static_cast<uint8_t>(TOPOLOGY_BYTE_VALID | topology << TOPOLOGY_BYTE_SHIFT | failover);
    return true;
}

constexpr struct {
    uint32_t feature;
    bool (*set)(const Port& port, uint32_t value);
    bool isForFcoe = false;  // true if FCoE ports also support the feature
} FEATURES[] = {
    {6, setErrorCorrection}, {19, setForcedSpeed}, {21, setFabricAssignsWwpn}, {24, setFabricAssignsBootTarget, true},
    {32, setTopology},
};

// For this feature, SET FEATURE changes nothing. It reports whether the adapter was made for another company: 1 if the
// scenario contains "oem = 1", otherwise 0.
uint8_t reportOemIndicator(const Port& port, ConfigCommand& command)
{
    constexpr size_t RESPONSE_SIZE = 12, INDICATOR_OFFSET = 8;
    std::vector<uint8_t> content(RESPONSE_SIZE);
    content[INDICATOR_OFFSET] = port.getNumericSetting("oem") != 0;
    return fillResponse(command, content);
}

// Only checks the length of the value. The simulation does not use the boot device. `in` is at the start of the value.
uint8_t checkNvmeBootDeviceLength(const Port& port, ConfigCommand& command, ByteReader& in, uint32_t valueLength)
{
    constexpr uint32_t RIGHT_LENGTH = 284;
    if (!getAbilities(port).nvmeBoot)
        return refuseUnsupported(command);
    in.take(valueLength);
    // For this feature, the length in the header of the command can be the length of the value alone. For all others,
    // it must include the two words before the value.
    const bool isValid = in.ok() && valueLength == RIGHT_LENGTH && command.claimedRequestLength >= valueLength;
    return isValid ? CONFIG_DONE : CONFIG_BAD_FIELD;
}

uint8_t setFeature(Port& port, ConfigCommand& command)
{
    ByteReader in(command.request, command.requestSize);
    const uint32_t feature = in.u32le();
    const uint32_t valueLength = in.u32le();
    if (feature == OEM_INDICATOR)
        return reportOemIndicator(port, command);
    if (feature == NVME_BOOT_DEVICE)
        return checkNvmeBootDeviceLength(port, command, in, valueLength);

    const uint32_t value = in.u32le();
    for (const auto& entry : FEATURES) {
        const bool isSupported =
            getAbilities(port).fibreChannel || (entry.isForFcoe && port->protocol == Protocol::Fcoe);
        if (entry.feature != feature || !isSupported)
            continue;
        const bool isComplete = in.ok() && valueLength == sizeof value && command.claimedRequestLength >= in.position();
        return isComplete && entry.set(port, value) ? CONFIG_DONE : CONFIG_BAD_FIELD;
    }
    return refuseUnsupported(command);
}
const ConfigHandler onSetFeature(CONFIG_COMMON, 0xBF, setFeature);

}  // namespace
}  // namespace sim
