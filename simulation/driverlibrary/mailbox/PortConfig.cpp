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

// How many exchanges and logins the simulated adapters support. The numbers are invented.
constexpr uint16_t MAX_EXCHANGES = 1024;
constexpr uint16_t MAX_LOGINS = 512;

// ---- Mailbox command 0x0B: read configuration

constexpr uint8_t READ_CONFIG = 0x0B;

uint16_t replyWithLoginAndExchangeLimits(Mailbox& mailbox)
{
    constexpr size_t LOGIN_COUNT = 8, EXCHANGE_COUNT = 10;  // byte offsets in the mailbox
    mailbox.put16(LOGIN_COUNT, MAX_LOGINS);
    mailbox.put16(EXCHANGE_COUNT, MAX_EXCHANGES);
    return MAILBOX_OK;
}

uint16_t readPortConfig(Port& port, Mailbox& mailbox)
{
    if (port->sliMode < 4)
        return replyWithLoginAndExchangeLimits(mailbox);
    constexpr size_t FABRIC_FLAGS = 7, TOPOLOGY = 10, SPEED = 26, SPEED_FLAGS = 36;  // byte offsets in the mailbox
    constexpr uint8_t FABRIC_ASSIGNS_WWPN = 0x40, FABRIC_ASSIGNS_BOOT_TARGET = 0x20;
    constexpr uint16_t SUPPORTS_FORCED_SPEED = 0x8000;
    const PortSettings& settings = getPortSettings(port);
    mailbox.u8(FABRIC_FLAGS) =
        static_cast<uint8_t>((settings.fabricAssignsWwpn ? FABRIC_ASSIGNS_WWPN : 0) |
                             (settings.fabricAssignsBootTarget ? FABRIC_ASSIGNS_BOOT_TARGET : 0));
    mailbox.u8(TOPOLOGY) = settings.topology;
    mailbox.put16(SPEED, settings.forcedSpeed);
    // `forcedSpeed` is 0 only if the port does not support a forced speed. If none is set, the value is SPEED_AUTO.
    mailbox.put16(SPEED_FLAGS, settings.forcedSpeed ? SUPPORTS_FORCED_SPEED : 0);
    return MAILBOX_OK;
}

// ---- Mailbox command 0x95: read topology

constexpr uint8_t READ_TOPOLOGY = 0x95;

uint16_t readTrunksAndErrorCorrection(Port& port, Mailbox& mailbox)
{
    // Byte offsets in the mailbox.
    constexpr size_t FLAGS = 9, TRUNK_LINKS = 52, LINK_COUNT = 53, TRUNK_FLAGS = 54, TRUNK_MODE = 55;
    constexpr uint8_t HAS_ERROR_CORRECTION = 0x20, SUPPORTS_TRUNKS = 0x01;
    if (port->sliMode < 4)
        return MAILBOX_UNKNOWN_COMMAND;
    const Trunks trunks = getTrunks(port);
    mailbox.u8(FLAGS) = getPortSettings(port).fec ? HAS_ERROR_CORRECTION : 0;
    mailbox.u8(TRUNK_LINKS) = getTrunkLinkBits(port, trunks);
    mailbox.u8(LINK_COUNT) = trunks.linkCount;
    mailbox.u8(TRUNK_FLAGS) = trunks.linkCount ? SUPPORTS_TRUNKS : 0;
    mailbox.u8(TRUNK_MODE) = trunks.configuredMode;
    return MAILBOX_OK;
}

// ---- Rings and resources. The simulation stores the bytes that a program writes, and returns the same bytes when they
// are read.

constexpr uint8_t CONFIG_LINK = 0x07;
constexpr uint8_t PART_SLIM = 0x08;  // reads what CONFIG_LINK has written
constexpr uint8_t CONFIG_RING = 0x09;
constexpr uint8_t RESET_RING = 0x0A;
constexpr uint8_t READ_RING_CONFIG = 0x0C;
constexpr uint8_t READ_XRI = 0x10;

constexpr size_t PAYLOAD = 4;  // byte offset in the mailbox

struct LinkAndRingConfig {
    uint8_t link[40];  // the payload of the last CONFIG_LINK command
    uint8_t ring[8];   // the payload of the last CONFIG_RING command
};

// Returns the configuration of the link and of a ring, as a program has written it.
LinkAndRingConfig& getLinkAndRingConfig(const Port& port)
{
    return port.record<LinkAndRingConfig>("rings");
}

// Stores the payload of the command, which readLinkConfig() returns without any change.
uint16_t storeLinkConfig(Port& port, Mailbox& mailbox)
{
    std::copy_n(mailbox.bytes + PAYLOAD, sizeof LinkAndRingConfig::link, getLinkAndRingConfig(port).link);
    return MAILBOX_OK;
}

// Returns the payload that storeLinkConfig() has stored.
uint16_t readLinkConfig(Port& port, Mailbox& mailbox)
{
    std::copy_n(getLinkAndRingConfig(port).link, sizeof LinkAndRingConfig::link, mailbox.bytes + PAYLOAD);
    return MAILBOX_OK;
}

// Stores the payload of the command, which readSliRingConfig() returns without any change.
uint16_t storeSliRingConfig(Port& port, Mailbox& mailbox)
{
    std::copy_n(mailbox.bytes + PAYLOAD, sizeof LinkAndRingConfig::ring, getLinkAndRingConfig(port).ring);
    return MAILBOX_OK;
}

// Does nothing, because the simulation has no rings.
uint16_t resetSliRing(Port&, Mailbox&)
{
    return MAILBOX_OK;
}

uint16_t readSliRingConfig(Port& port, Mailbox& mailbox)
{
    std::copy_n(getLinkAndRingConfig(port).ring, sizeof LinkAndRingConfig::ring, mailbox.bytes + PAYLOAD);
    return MAILBOX_OK;
}

uint16_t readMaxExchangeCount(Port&, Mailbox& mailbox)
{
    mailbox.put16(PAYLOAD, MAX_EXCHANGES);
    return MAILBOX_OK;
}

// ---- Mailbox command 0x98: locally administered address

constexpr uint8_t LOCAL_ADDRESS = 0x98;

struct LocalAddress {
    uint32_t words[2];
};

uint16_t readOrWriteLocallyAdministeredAddress(Port& port, Mailbox& mailbox)
{
    constexpr size_t GUARD = 4, FIRST_WORD = 8, SECOND_WORD = 12;  // byte offsets in the mailbox
    // The firmware accepts the command only with this number. So nobody can change the address by accident.
    if (mailbox.u32(GUARD) != ADDRESS_GUARD)
        return MAILBOX_FAILED;
    LocalAddress& address = port.record<LocalAddress>("local address");
    // The command has no flag that distinguishes reading from writing. While the adapter is offline, the command always
    // stores the address in the mailbox. Otherwise it only reads the address.
    if (getCurrentAdapterState(port) == AdapterState::Offline)
        address = {{mailbox.u32(FIRST_WORD), mailbox.u32(SECOND_WORD)}};
    mailbox.put32(FIRST_WORD, address.words[0]);
    mailbox.put32(SECOND_WORD, address.words[1]);
    return MAILBOX_OK;
}

// ---- Mailbox command 0x2A: beacon of adapters below SLI-4

constexpr uint8_t BEACON = 0x2A;
constexpr uint32_t SET_BEACON = 1;  // a flag; without this flag, the command only reads the state of the beacon

uint16_t readOrWriteBeacon(Port& port, Mailbox& mailbox)
{
    constexpr size_t FLAGS = 4, STATE = 8;  // byte offsets in the mailbox
    if ((mailbox.u32(FLAGS) & SET_BEACON) && !setBeacon(port, mailbox.u8(STATE) != 0))
        return MAILBOX_FAILED;
    mailbox.u8(STATE) = isBeaconOn(port);
    return MAILBOX_OK;
}

const MailboxHandler handlers[] = {
    {READ_CONFIG, readPortConfig},
    {READ_TOPOLOGY, readTrunksAndErrorCorrection},
    {CONFIG_LINK, storeLinkConfig},
    {PART_SLIM, readLinkConfig},
    {CONFIG_RING, storeSliRingConfig},
    {RESET_RING, resetSliRing},
    {READ_XRI, readMaxExchangeCount},
    {READ_RING_CONFIG, readSliRingConfig},
    {LOCAL_ADDRESS, readOrWriteLocallyAdministeredAddress},
    {BEACON, readOrWriteBeacon},
};

}  // namespace
}  // namespace sim
