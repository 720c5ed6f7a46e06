// Simulates the mailbox commands that read and change the configuration of a port: its features, its link, its rings,
// its locally administered address and its beacon.
#include <algorithm>

#include "MakerIds.h"
#include "common/Bytes.h"
#include "simulation/adapters/Restart.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"

namespace sim {
namespace {

constexpr uint16_t EXCHANGES = 1024;
constexpr uint16_t LOGINS = 512;

// ---- Mailbox command 0x0B: read configuration

constexpr uint8_t READ_CONFIG = 0x0B;
constexpr uint8_t FABRIC_WWPN = 0x40;      // flag in byte 7: the fabric assigns the port name
constexpr uint8_t FABRIC_BOOT = 0x20;      // flag in byte 7: the fabric assigns the boot target
constexpr uint16_t FORCED_SPEED = 0x8000;  // flag in bytes 36 and 37: the port supports a forced speed

uint16_t readConfig(Port& port, Mailbox& mailbox)
{
    if (port->sliMode < 4) {
        mailbox.put16(8, LOGINS);
        mailbox.put16(10, EXCHANGES);
        return MAILBOX_OK;
    }
    const PortSettings& settings = portSettingsOf(port);
    mailbox.u8(7) =
        static_cast<uint8_t>((settings.fabricWwpn ? FABRIC_WWPN : 0) | (settings.fabricBoot ? FABRIC_BOOT : 0));
    mailbox.u8(10) = settings.topology;
    mailbox.put16(26, settings.forcedSpeed);
    mailbox.put16(36, settings.forcedSpeed ? FORCED_SPEED : 0);
    return MAILBOX_OK;
}

// ---- Mailbox command 0x95: read topology

constexpr uint8_t READ_TOPOLOGY = 0x95;
constexpr uint8_t ERROR_CORRECTION = 0x20;  // flag in byte 9
constexpr uint8_t CAN_TRUNK = 0x01;         // flag in byte 54

uint16_t readTopology(Port& port, Mailbox& mailbox)
{
    if (port->sliMode < 4)
        return MAILBOX_UNKNOWN_COMMAND;
    const Trunks trunks = trunksOf(port);
    mailbox.u8(9) = portSettingsOf(port).fec ? ERROR_CORRECTION : 0;
    mailbox.u8(52) = trunkLinkBits(port, trunks);
    mailbox.u8(53) = trunks.linkCount;
    mailbox.u8(54) = trunks.linkCount ? CAN_TRUNK : 0;
    mailbox.u8(55) = trunks.configuredMode;
    return MAILBOX_OK;
}

// ---- Rings and resources. The configuration that one command writes can be read back with another command.

constexpr uint8_t CONFIG_LINK = 0x07;
constexpr uint8_t PART_SLIM = 0x08;
constexpr uint8_t CONFIG_RING = 0x09;
constexpr uint8_t RESET_RING = 0x0A;
constexpr uint8_t READ_RING_CONFIG = 0x0C;
constexpr uint8_t READ_XRI = 0x10;

struct RingRecord {
    uint8_t link[40];  // written by CONFIG_LINK, from byte 4 of the mailbox
    uint8_t ring[8];   // written by CONFIG_RING, from byte 4 of the mailbox
};

RingRecord& ringsOf(const Port& port)
{
    return port.record<RingRecord>("rings");
}

uint16_t configLink(Port& port, Mailbox& mailbox)
{
    std::copy_n(mailbox.bytes + 4, sizeof RingRecord::link, ringsOf(port).link);
    return MAILBOX_OK;
}

uint16_t partSlim(Port& port, Mailbox& mailbox)
{
    std::copy_n(ringsOf(port).link, sizeof RingRecord::link, mailbox.bytes + 4);
    return MAILBOX_OK;
}

uint16_t configRing(Port& port, Mailbox& mailbox)
{
    std::copy_n(mailbox.bytes + 4, sizeof RingRecord::ring, ringsOf(port).ring);
    return MAILBOX_OK;
}

uint16_t resetRing(Port&, Mailbox&)
{
    return MAILBOX_OK;
}

uint16_t readRingConfig(Port& port, Mailbox& mailbox)
{
    std::copy_n(ringsOf(port).ring, sizeof RingRecord::ring, mailbox.bytes + 4);
    return MAILBOX_OK;
}

uint16_t readXri(Port&, Mailbox& mailbox)
{
    mailbox.put16(4, EXCHANGES);
    return MAILBOX_OK;
}

// ---- Mailbox command 0x98: locally administered address. The command changes the address only while the adapter is
// offline. Otherwise it only reads the address.

constexpr uint8_t LOCAL_ADDRESS = 0x98;

struct LocalAddress {
    uint32_t words[2];
};

uint16_t accessLocalAddress(Port& port, Mailbox& mailbox)
{
    if (mailbox.u32(4) != ADDRESS_GUARD)
        return MAILBOX_FAILED;
    LocalAddress& address = port.record<LocalAddress>("local address");
    if (adapterStateOf(port) == AdapterState::Offline)
        address = {{mailbox.u32(8), mailbox.u32(12)}};
    mailbox.put32(8, address.words[0]);
    mailbox.put32(12, address.words[1]);
    return MAILBOX_OK;
}

// ---- Mailbox command 0x2A: beacon of adapters below SLI-4

constexpr uint8_t BEACON = 0x2A;
constexpr uint32_t SET_BEACON = 1;  // flag in word 1; without it, the command only reads the state

uint16_t accessBeacon(Port& port, Mailbox& mailbox)
{
    if ((mailbox.u32(4) & SET_BEACON) && !setBeacon(port, mailbox.u8(8) != 0))
        return MAILBOX_FAILED;
    mailbox.u8(8) = isBeaconOn(port);
    return MAILBOX_OK;
}

const MailboxHandler handlers[] = {
    {READ_CONFIG, readConfig}, {READ_TOPOLOGY, readTopology},      {CONFIG_LINK, configLink},
    {PART_SLIM, partSlim},     {CONFIG_RING, configRing},          {RESET_RING, resetRing},
    {READ_XRI, readXri},       {READ_RING_CONFIG, readRingConfig}, {LOCAL_ADDRESS, accessLocalAddress},
    {BEACON, accessBeacon},
};

}  // namespace
}  // namespace sim
