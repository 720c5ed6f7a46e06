// Calls for ports, their transceivers and PHYs, and for the tests that run on them.
#include <cstdio>

#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char PORT[] = "PortDiscoveryAndConfiguration", PHY[] = "BaseT10G", DIAGNOSTICS[] = "Diagnostics";
constexpr int32_t BEACON_ACTIVE = 236;

// ---- Ports

const Setting state(PORT, "PortState", "Enabled|Disabled");
const Setting throttle(PORT, "TxThrottle", "0..63");
const Setting vnTags(PORT, "VNTagState", "Enabled|Disabled");

CallResult setBeacon(Node& port, const Slots& slots)
{
    const Node* activePort = port.parent()->findWith(PORT, "BeaconState", "Enabled");
    if (slots[2] == "Enabled" && activePort && activePort != &port)
        return BEACON_ACTIVE;
    port.set("BeaconState", *slots[2]);
    return DONE;
}
const Action beacon(PORT, "Beacon", {"Seconds=0..255", "Interval=0..255", "State=Enabled|Disabled"}, setBeacon);

const Action speed(PORT, "SetPortSpeed", {"[Speed]", "Mode", "[CableLength]"},
                   [](Node& port, const Slots& slots) -> CallResult {
                       const auto length = slots[2] ? std::optional(parseSlotNumber(slots[2])) : std::nullopt;
                       return setPortSpeed(port, slots[0].value_or(""), *slots[1], length);
                   });

// Returns the text of the property ".PageA0" or ".PageA2". Without this property, the function returns 64 invented
// words. Each word contains the page, the port number and the index of the word.
const Action transceiver(PORT, "DumpTransceiverData", {"Page=A0|A2"}, [](Node& port, const Slots& slots) -> CallResult {
    if (const std::string page = ".Page" + *slots[0]; port.hasProperty(page))
        return {DONE, port.text(page)};
    std::string text;
    for (int i = 0; i < 64; ++i) {
        char word[16];
        snprintf(word, sizeof word, "%s%02x%04x ", slots[0]->c_str(), unsigned(port.number("PortNumber")), i);
        text += word;
    }
    return {DONE, text};
});

const Action provision("VNTagProfile", "ConfigureProvisionInfo", {"File"},
                       [](Node& profile, const Slots& slots) -> CallResult {
                           profile.set(".Provisioned", *slots[0]);
                           return DONE;
                       });

// ---- 10GBASE-T. A test copies its results from the nodes ".SelfTest" and ".Cable" of the description.

const Setting velocity(PHY, "NVPValue", "1..100");

const Action clear(PHY, "ClearCounters", {}, [](Node& phy, const Slots&) -> CallResult {
    for (const char* counter : {"MDIPLLEventCounter", "10GEMIEventCounter", "PHYFrameCounter"})
        phy.setNumber(counter, 0);
    return DONE;
});

const Action selfTest(PHY, "SelfTest", {}, [](Node& phy, const Slots&) -> CallResult {
    phy.mergeFrom(phy.at(".SelfTest"));
    return DONE;
});

const Action cableTest(PHY, "RunTDR", {}, [](Node& phy, const Slots&) -> CallResult {
    testCable(phy);
    return DONE;
});

// ---- Loopback and DMA tests. The property ".Loopback" of a port is its loopback mode. It is empty if the port is not
// in such a mode.

constexpr char KIND[] = "Kind=MacLoopBack|PhyLoopBack|OnePortLoopBack";

Node& findPort(const Node& diagnostics, const Slot& source, const Slot& destination)
{
    Node* port = diagnostics.parent()->findWith(PORT, "PortNumber", *source);
    if (!port || source != destination)
        throw CallResult(INVALID_VALUE, "no such port");
    return *port;
}

CallResult completeTest(Node& diagnostics, const Slot& cycles)
{
    diagnostics.set("TotalCompleteCycles", *cycles);
    return DONE;
}

const Action enter(DIAGNOSTICS, "EnterLoopBackMode", {"Source", "Destination", KIND},
                   [](Node& diagnostics, const Slots& slots) -> CallResult {
                       findPort(diagnostics, slots[0], slots[1]).set(".Loopback", *slots[2]);
                       return DONE;
                   });

const Action leave(DIAGNOSTICS, "ExitLoopBackMode", {"Source", "Destination"},
                   [](Node& diagnostics, const Slots& slots) -> CallResult {
                       findPort(diagnostics, slots[0], slots[1]).set(".Loopback", "");
                       return DONE;
                   });

const Action loopback(DIAGNOSTICS, "NetworkLoopBackTest",
                      {"Pattern", "Bytes=64..8192", "Cycles=1..4096", "Source", "Destination", KIND},
                      [](Node& diagnostics, const Slots& slots) -> CallResult {
                          if (findPort(diagnostics, slots[3], slots[4]).text(".Loopback") != slots[5])
                              return {FAILED, "the port is not in this mode"};
                          return completeTest(diagnostics, slots[2]);
                      });

const Action dma(DIAGNOSTICS, "HostToDDRDMATest", {"Pattern", "Bytes=4..4096", "Cycles=1..4096"},
                 [](Node& diagnostics, const Slots& slots) { return completeTest(diagnostics, slots[2]); });

}  // namespace
}  // namespace service
