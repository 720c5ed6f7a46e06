#include "platform/adapters/FcPort.h"

#include <unistd.h>

#include <cstring>

#include "MakerIds.h"
#include "common/Bytes.h"
#include "platform/adapters/Restart.h"
#include "platform/adapters/Targets.h"

namespace sim {
namespace {

struct Speed {
    uint32_t gbit;
    HBA_PORTSPEED bit;
};

// The SNIA header stops at 10 Gbit/s; the later bits are those of the standard.
constexpr Speed SPEEDS[] = {{1, 0x1},   {2, 0x2},   {4, 0x8},   {8, 0x10},    {10, 0x4},
                            {16, 0x20}, {32, 0x40}, {64, 0x80}, {128, 0x100}, {256, 0x200}};
constexpr HBA_PORTSPEED NOT_NEGOTIATED = 0x8000;

constexpr HBA_COS CLASS_3 = 0x8;
constexpr HBA_UINT32 FRAME_SIZE = 2048;

// FC-4 types by their number: a bit in words whose most significant byte comes first.
void addFc4Type(HBA_FC4TYPES& types, unsigned type)
{
    types.bits[type / 32 * 4 + 3 - type % 32 / 8] |= static_cast<HBA_UINT8>(1 << type % 8);
}
constexpr unsigned FC4_FCP = 0x08;
constexpr unsigned FC4_CT = 0x20;

// A port reaches the speed that its name promises and the two generations before.
HBA_PORTSPEED supportedSpeeds(uint32_t gbit)
{
    return gbit == 10 ? speedBit(gbit) : speedBit(gbit) | speedBit(gbit / 2) | speedBit(gbit / 4);
}

HBA_PORTSTATE portState(const Port& port)
{
    const AdapterState state = stateOf(port);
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
            return HBA_PORTSTATE_LINKDOWN;
    }
}

std::string symbolicName(const Port& port)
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
    return portState(port) == HBA_PORTSTATE_ONLINE;
}

HBA_PORTSPEED speedBit(uint32_t gbit)
{
    for (const Speed& speed : SPEEDS) {
        if (speed.gbit == gbit)
            return speed.bit;
    }
    return HBA_PORTSPEED_UNKNOWN;
}

std::string speedText(HBA_PORTSPEED bits)
{
    std::string text;
    for (const Speed& speed : SPEEDS) {
        if (bits & speed.bit)
            text += (text.empty() ? "" : ", ") + std::to_string(speed.gbit) + " Gbit";
    }
    return text.empty() ? "unknown" : text;
}

void adapterAttributes(const Port& port, HBA_ADAPTERATTRIBUTES& attributes)
{
    attributes = {};
    copyText(attributes.Manufacturer, MAKER_NAME);
    copyText(attributes.SerialNumber, port->serialNumber);
    copyText(attributes.Model, port->model);
    copyText(attributes.ModelDescription, port->modelDescription);
    memcpy(attributes.NodeWWN.wwn, port->wwnn, sizeof port->wwnn);
    copyText(attributes.NodeSymbolicName, symbolicName(port));
    snprintf(attributes.HardwareVersion, sizeof attributes.HardwareVersion, "%x", port->chipId);
    copyText(attributes.DriverVersion, port->driverVersion);
    copyText(attributes.OptionROMVersion, port->optionRomVersion);
    copyText(attributes.FirmwareVersion, port->firmwareVersion);
    attributes.VendorSpecificID = static_cast<HBA_UINT32>(port->deviceId << 16 | port->vendorId);
    attributes.NumberOfPorts = 1;
    copyText(attributes.DriverName, port->driverName);
}

void portAttributes(Port& port, HBA_PORTATTRIBUTES& attributes)
{
    attributes = {};
    memcpy(attributes.NodeWWN.wwn, port->wwnn, sizeof port->wwnn);
    memcpy(attributes.PortWWN.wwn, port->wwpn, sizeof port->wwpn);
    attributes.PortState = portState(port);
    attributes.PortSupportedClassofService = CLASS_3;
    for (unsigned type : {FC4_FCP, FC4_CT}) {
        addFc4Type(attributes.PortSupportedFc4Types, type);
        addFc4Type(attributes.PortActiveFc4Types, type);
    }
    copyText(attributes.PortSymbolicName, symbolicName(port));
    snprintf(attributes.OSDeviceName, sizeof attributes.OSDeviceName, "/sys/class/scsi_host/host%d", port->scsiHost);
    attributes.PortSupportedSpeed = supportedSpeeds(port->speed);
    attributes.PortMaxFrameSize = FRAME_SIZE;
    if (attributes.PortState != HBA_PORTSTATE_ONLINE) {
        attributes.PortType = HBA_PORTTYPE_UNKNOWN;
        attributes.PortSpeed = NOT_NEGOTIATED;
        return;
    }
    attributes.PortType = HBA_PORTTYPE_NPORT;
    attributes.PortFcId = port->fcId;
    attributes.PortSpeed = speedBit(port->speed);
    attributes.NumberofDiscoveredPorts = static_cast<HBA_UINT32>(targets(port).size());
}

}  // namespace sim
