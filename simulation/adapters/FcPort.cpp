#include "simulation/adapters/FcPort.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "MakerIds.h"
#include "common/Bytes.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/adapters/LinkTests.h"
#include "simulation/adapters/Restart.h"
#include "simulation/adapters/Scenario.h"

namespace sim {
namespace {

struct Speed {
    uint32_t gbit;
    HBA_PORTSPEED bit;
};

// The bits by which the HBA API reports speeds. Its header defines only speeds up to 10 Gbit/s. The bits of the other
// speeds are from the standard.
constexpr Speed SPEEDS[] = {{1, 0x1},   {2, 0x2},   {4, 0x8},   {8, 0x10},    {10, 0x4},
                            {16, 0x20}, {32, 0x40}, {64, 0x80}, {128, 0x100}, {256, 0x200}};
constexpr HBA_PORTSPEED NOT_NEGOTIATED = 0x8000;

// The default name of the fabric. If the scenario says "fabric = none", the port is not in any fabric.
constexpr char FABRIC[] = "10:00:02:a5:a5:00:00:01";

constexpr HBA_COS CLASS_3 = 0x8;
constexpr HBA_UINT32 FRAME_SIZE = 2048;

struct Counter {
    const char* name;
    HBA_INT64 HBA_PORTSTATISTICS::*value;
    HBA_INT64 initialValue;
};
constexpr Counter COUNTERS[] = {
    {"SecondsSinceLastReset", &HBA_PORTSTATISTICS::SecondsSinceLastReset, 86400},
    {"TxFrames", &HBA_PORTSTATISTICS::TxFrames, 1200345},
    {"RxFrames", &HBA_PORTSTATISTICS::RxFrames, 3400567},
    {"TxWords", &HBA_PORTSTATISTICS::TxWords, 614576640},
    {"RxWords", &HBA_PORTSTATISTICS::RxWords, 1741090304},
    {"LIPCount", &HBA_PORTSTATISTICS::LIPCount, 1},
    {"NOSCount", &HBA_PORTSTATISTICS::NOSCount, 2},
    {"ErrorFrames", &HBA_PORTSTATISTICS::ErrorFrames, 3},
    {"DumpedFrames", &HBA_PORTSTATISTICS::DumpedFrames, 4},
    {"LinkFailureCount", &HBA_PORTSTATISTICS::LinkFailureCount, 5},
    {"LossOfSyncCount", &HBA_PORTSTATISTICS::LossOfSyncCount, 6},
    {"LossOfSignalCount", &HBA_PORTSTATISTICS::LossOfSignalCount, 7},
    {"PrimitiveSeqProtocolErrCount", &HBA_PORTSTATISTICS::PrimitiveSeqProtocolErrCount, 8},
    {"InvalidTxWordCount", &HBA_PORTSTATISTICS::InvalidTxWordCount, 9},
    {"InvalidCRCCount", &HBA_PORTSTATISTICS::InvalidCRCCount, 10},
};
struct Statistics {
    uint32_t isRead;
    HBA_PORTSTATISTICS counters;
    uint64_t countedUntilNs;  // SecondsSinceLastReset contains the seconds until this time, see steadyTimeNs()
};

// Adds the whole seconds since the last call to SecondsSinceLastReset. A negative value does not change, because the
// driver does not support this counter.
void updateSecondsSinceLastReset(Statistics& statistics)
{
    constexpr uint64_t NS_PER_SECOND = 1'000'000'000;
    const uint64_t seconds = (steadyTimeNs() - statistics.countedUntilNs) / NS_PER_SECOND;
    statistics.countedUntilNs += seconds * NS_PER_SECOND;
    if (statistics.counters.SecondsSinceLastReset >= 0)
        statistics.counters.SecondsSinceLastReset += static_cast<HBA_INT64>(seconds);
}

// Sets the bit for an FC-4 type. The bits are in 32-bit words, which are big-endian.
void addFc4Type(HBA_FC4TYPES& types, unsigned type)
{
    const unsigned word = type / 32;
    const unsigned byteInWord = 3 - type % 32 / 8;
    types.bits[word * 4 + byteInWord] |= static_cast<HBA_UINT8>(1 << type % 8);
}
constexpr unsigned FC4_FCP = 0x08;
constexpr unsigned FC4_CT = 0x20;

// Returns the bit for a speed in Gbit/s, or HBA_PORTSPEED_UNKNOWN if the HBA API has no bit for this speed.
HBA_PORTSPEED findSpeedBit(uint32_t gbit)
{
    for (const Speed& speed : SPEEDS) {
        if (speed.gbit == gbit)
            return speed.bit;
    }
    return HBA_PORTSPEED_UNKNOWN;
}

// Returns the bits of all speeds that a port supports: its highest speed, half of this speed, and a quarter of it.
// Ports with 10 Gbit/s support only this speed.
HBA_PORTSPEED getSupportedSpeedBits(uint32_t highestGbit)
{
    if (highestGbit == 10)
        return findSpeedBit(10);
    return findSpeedBit(highestGbit) | findSpeedBit(highestGbit / 2) | findSpeedBit(highestGbit / 4);
}

// Returns the bit of the speed that the link has when it is up. A port ignores a forced speed that it does not support.
HBA_PORTSPEED getLinkSpeedBit(const Port& port)
{
    const HBA_PORTSPEED forced = findSpeedBit(getForcedSpeed(port).active) & getSupportedSpeedBits(port->speed);
    return forced ? forced : findSpeedBit(port->speed);
}

// Returns the state of the port. During a restart, returns the state after the restart, because the files in sysfs are
// written only when the restart begins.
HBA_PORTSTATE readPortState(const Port& port)
{
    const AdapterState state = getAdapterStateAfterRestart(port);
    if (state == AdapterState::Dead)
        return HBA_PORTSTATE_ERROR;
    if (state != AdapterState::Online)
        return HBA_PORTSTATE_OFFLINE;
    switch (port->link) {
        case LinkState::Up:
            return HBA_PORTSTATE_ONLINE;
        case LinkState::Loopback:
            return HBA_PORTSTATE_LOOPBACK;
        default:
            break;
    }
    const bool showsDiagnostics = getLinkTests(port).diagnostics && port.getNumericSetting("shows-diagnostics");
    return showsDiagnostics ? HBA_PORTSTATE_DIAGNOSTICS : HBA_PORTSTATE_LINKDOWN;
}

void fillFcProtocols(HBA_PORTATTRIBUTES& attributes)
{
    attributes.PortSupportedClassofService = CLASS_3;
    for (unsigned type : {FC4_FCP, FC4_CT}) {
        addFc4Type(attributes.PortSupportedFc4Types, type);
        addFc4Type(attributes.PortActiveFc4Types, type);
    }
    attributes.PortMaxFrameSize = FRAME_SIZE;
}

std::string formatSymbolicName(const Port& port)
{
    char host[65] = "";
    gethostname(host, sizeof host - 1);
    return std::string(MAKER_NAME " ") + port->model + " FV" + port->firmwareVersion + " DV" + port->driverVersion +
           " HN:" + host;
}

}  // namespace

bool isFcPort(const Port& port)
{
    return port->protocol == Protocol::Fc || port->protocol == Protocol::Fcoe;
}

bool isOnline(const Port& port)
{
    return readPortState(port) == HBA_PORTSTATE_ONLINE;
}

void fillHbaAdapterAttributes(const Port& port, HBA_ADAPTERATTRIBUTES& attributes)
{
    attributes = {};
    copyText(attributes.Manufacturer, MAKER_NAME);
    copyText(attributes.SerialNumber, port->serialNumber);
    copyText(attributes.Model, port->model);
    copyText(attributes.ModelDescription, port->modelDescription);
    memcpy(attributes.NodeWWN.wwn, port->wwnn, sizeof port->wwnn);
    copyText(attributes.NodeSymbolicName, formatSymbolicName(port));
    snprintf(attributes.HardwareVersion, sizeof attributes.HardwareVersion, "%x", port->chipId);
    copyText(attributes.DriverVersion, port->driverVersion);
    copyText(attributes.OptionROMVersion, port->optionRomVersion);
    copyText(attributes.FirmwareVersion, port->firmwareVersion);
    attributes.VendorSpecificID = static_cast<HBA_UINT32>(port->deviceId << 16 | port->vendorId);
    attributes.NumberOfPorts = 1;
    copyText(attributes.DriverName, port->driverName);
}

void fillHbaPortAttributes(Port& port, HBA_PORTATTRIBUTES& attributes)
{
    attributes = {};
    memcpy(attributes.NodeWWN.wwn, port->wwnn, sizeof port->wwnn);
    memcpy(attributes.PortWWN.wwn, port->wwpn, sizeof port->wwpn);
    attributes.PortState = readPortState(port);
    fillFcProtocols(attributes);
    copyText(attributes.PortSymbolicName, formatSymbolicName(port));
    if (port->scsiHost >= 0)
        copyText(attributes.OSDeviceName, "/sys/class/scsi_host/host" + std::to_string(port->scsiHost));
    attributes.PortSupportedSpeed = getSupportedSpeedBits(port->speed);
    if (attributes.PortState != HBA_PORTSTATE_ONLINE) {
        attributes.PortType = HBA_PORTTYPE_UNKNOWN;
        attributes.PortSpeed = NOT_NEGOTIATED;
        return;
    }
    attributes.PortType = HBA_PORTTYPE_NPORT;
    attributes.PortFcId = port->fcId;
    attributes.PortSpeed = getLinkSpeedBit(port);
    parseWwn(port.setting("fabric", FABRIC), attributes.FabricName.wwn);
    attributes.NumberofDiscoveredPorts = static_cast<HBA_UINT32>(targets(port).size());
}

void fillHbaPortAttributes(Port& port, const Target& remote, HBA_PORTATTRIBUTES& attributes)
{
    attributes = {};
    memcpy(attributes.NodeWWN.wwn, remote.wwnn, sizeof remote.wwnn);
    memcpy(attributes.PortWWN.wwn, remote.wwpn, sizeof remote.wwpn);
    attributes.PortFcId = remote.fcId;
    attributes.PortType = HBA_PORTTYPE_NPORT;
    attributes.PortState = HBA_PORTSTATE_ONLINE;
    fillFcProtocols(attributes);
    copyText(attributes.PortSymbolicName, remote.name);
    parseWwn(port.setting("fabric", FABRIC), attributes.FabricName.wwn);
}

HBA_PORTSTATISTICS& portStatistics(const Port& port)
{
    auto& statistics = port.record<Statistics>("statistics");
    if (!statistics.isRead) {
        statistics.isRead = 1;
        statistics.countedUntilNs = steadyTimeNs();
        for (const Counter& counter : COUNTERS) {
            const std::string text = port.setting((std::string("statistics.") + counter.name).c_str());
            statistics.counters.*counter.value = text.empty() ? counter.initialValue : atoll(text.c_str());
        }
    }
    updateSecondsSinceLastReset(statistics);
    return statistics.counters;
}

bool setCounter(const Port& port, std::string_view name, HBA_INT64 value)
{
    const auto* counter = std::ranges::find(COUNTERS, name, &Counter::name);
    const bool exists = counter != std::end(COUNTERS);
    if (exists)
        portStatistics(port).*counter->value = value;
    return exists;
}

}  // namespace sim
