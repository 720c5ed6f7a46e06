// Actions and settings for ports, their transceivers and PHYs, and for the tests that run on them.
#include <cstdio>

#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char PORT[] = "PortDiscoveryAndConfiguration", PHY[] = "BaseT10G", DIAGNOSTICS[] = "Diagnostics";
constexpr int32_t BEACON_ACTIVE = 236;

// ---- Ports

const Setting state(PORT, "PortState", "Enabled|Disabled");
const Setting txThrottle(PORT, "TxThrottle", "0..63");
const Setting vnTagState(PORT, "VNTagState", "Enabled|Disabled");

// Switches the beacon of a port on or off. Only one beacon of an adapter can be on at a time.
CallResult setBeacon(Node& port, const Arguments& arguments)
{
    const Argument& newState = arguments[2];  // after the arguments "Seconds" and "Interval"
    const Node* activePort = port.parent()->findChildWithProperty(PORT, "BeaconState", "Enabled");
    if (newState == "Enabled" && activePort && activePort != &port)
        return BEACON_ACTIVE;
    port.set("BeaconState", *newState);
    return DONE;
}
const Action beacon(PORT, "Beacon", {"Seconds=0..255", "Interval=0..255", "State=Enabled|Disabled"}, setBeacon);

const Action setPortSpeedAction(PORT, "SetPortSpeed", {"[Speed]", "Mode", "[CableLength]"},
                                [](Node& port, const Arguments& arguments) -> CallResult {
                                    const auto length =
                                        arguments[2] ? std::optional(parseNumberOrThrow(arguments[2])) : std::nullopt;
                                    return setPortSpeed(port, arguments[0].value_or(""), *arguments[1], length);
                                });

// Returns a page of transceiver data: the property ".PageA0" or ".PageA2" of the port. Without this property, the page
// consists of invented words, which are different for each page and port.
const Action transceiver(PORT, "DumpTransceiverData", {"Page=A0|A2"},
                         [](Node& port, const Arguments& arguments) -> CallResult {
                             constexpr int WORDS = 64;
                             const std::string page = ".Page" + *arguments[0];
                             if (port.hasProperty(page))
                                 return {DONE, port.text(page)};
                             std::string text;
                             for (int i = 0; i < WORDS; ++i) {
                                 char word[16];
                                 snprintf(word, sizeof word, "%s%02x%04x ", arguments[0]->c_str(),
                                          unsigned(port.number("PortNumber")), i);
                                 text += word;
                             }
                             return {DONE, text};
                         });

// The simulated adapter does not use the content of the file. It only stores the path in a hidden property, so that
// tests can see that the action has run.
const Action configureProvisioning("VNTagProfile", "ConfigureProvisionInfo", {"File"},
                                   [](Node& profile, const Arguments& arguments) -> CallResult {
                                       profile.set(".Provisioned", *arguments[0]);
                                       return DONE;
                                   });

// ---- 10GBASE-T. The description contains the results of the simulated tests in the nodes ".SelfTest" and ".Cable".

const Setting cableSignalVelocity(PHY, "NVPValue", "1..100");

const Action clearPhyCounters(PHY, "ClearCounters", {}, [](Node& phy, const Arguments&) -> CallResult {
    for (const char* counter : {"MDIPLLEventCounter", "10GEMIEventCounter", "PHYFrameCounter"})
        phy.setNumber(counter, 0);
    return DONE;
});

// Simulates a self test: copies the results of the test from the hidden node ".SelfTest" to the properties of the PHY,
// where clients can read them.
const Action runSelfTest(PHY, "SelfTest", {}, [](Node& phy, const Arguments&) -> CallResult {
    phy.copyPropertiesAndChildrenFrom(phy.at(".SelfTest"));
    return DONE;
});

const Action runCableTest(PHY, "RunTDR", {}, [](Node& phy, const Arguments&) -> CallResult {
    testCable(phy);
    return DONE;
});

// ---- Loopback and DMA tests. The property ".Loopback" of a port contains its loopback mode, or an empty text.

constexpr char KIND[] = "Kind=MacLoopBack|PhyLoopBack|OnePortLoopBack";

// Returns the port that a loopback test uses. The simulation supports only tests in which a port receives its own data,
// so `source` and `destination` must be the same port number.
Node& getPortUnderTest(const Node& diagnostics, const Argument& source, const Argument& destination)
{
    Node* port = diagnostics.parent()->findChildWithProperty(PORT, "PortNumber", *source);
    if (!port || source != destination)
        throw CallResult(INVALID_VALUE, "no such port");
    return *port;
}

// Simulates a successful test, which takes no time: reports that all requested cycles have been completed.
CallResult simulateSuccessfulTest(Node& diagnostics, const Argument& cycles)
{
    diagnostics.set("TotalCompleteCycles", *cycles);
    return DONE;
}

const Action enterLoopback(
    DIAGNOSTICS, "EnterLoopBackMode", {"Source", "Destination", KIND},
    [](Node& diagnostics, const Arguments& arguments) -> CallResult {
        getPortUnderTest(diagnostics, arguments[0], arguments[1]).set(".Loopback", *arguments[2]);
        return DONE;
    });

const Action leaveLoopback(DIAGNOSTICS, "ExitLoopBackMode", {"Source", "Destination"},
                           [](Node& diagnostics, const Arguments& arguments) -> CallResult {
                               getPortUnderTest(diagnostics, arguments[0], arguments[1]).set(".Loopback", "");
                               return DONE;
                           });

const Action runLoopbackTest(DIAGNOSTICS, "NetworkLoopBackTest",
                             {"Pattern", "Bytes=64..8192", "Cycles=1..4096", "Source", "Destination", KIND},
                             [](Node& diagnostics, const Arguments& arguments) -> CallResult {
                                 if (getPortUnderTest(diagnostics, arguments[3], arguments[4]).text(".Loopback") !=
                                     arguments[5])
                                     return {FAILED, "the port is not in this mode"};
                                 return simulateSuccessfulTest(diagnostics, arguments[2]);
                             });

const Action runDmaTest(DIAGNOSTICS, "HostToDDRDMATest", {"Pattern", "Bytes=4..4096", "Cycles=1..4096"},
                        [](Node& diagnostics, const Arguments& arguments) {
                            return simulateSuccessfulTest(diagnostics, arguments[2]);
                        });

}  // namespace
}  // namespace service
