// run: simhost --net jni-demo=10.89.0.1
// Demo mode never ends, and its table is filled once: the tests that change an adapter each take another, and come
// after the one that reads them all.
#include "jni/cna/tests/CnaTest.h"

using testing::_;

namespace {

class Demo : public CnaTest {
protected:
    Demo() : CnaTest("jni-demo=10.89.0.2") { callNative("JniMorvaneMockupEnabled"); }
    ~Demo() override { EXPECT_THAT(agent.receivedRequests(), testing::IsEmpty()); }

    static void choose(int slot) { EXPECT_EQ(callNative("JniSetAdapterTestID", {slot}), 0); }
    Java config() const
    {
        const Java info = createObject("AdapterConfigInfo");
        EXPECT_EQ(callNative("JniGetAdapterConfigInfo", {host, ROCE_NIC, info}), 0);
        return info;
    }
    Java channels(const Java& port) const
    {
        const Java info = createObject("ChannelInfo");
        EXPECT_EQ(callNative("JniGetChannelInfo", {host, port, info, false}), 0);
        return info;
    }

    static Java functionsOf(const Java& config, int port) { return config["portConfigs"][port]["functionConfigs"]; }
    // A digit for the protocol of each function, and a blank behind each port.
    static std::string protocolsOf(const Java& config)
    {
        std::string text;
        for (const Java& port : config["portConfigs"].elements()) {
            for (const Java& function : port["functionConfigs"].elements())
                text += std::to_string(function["functionProtocol"].number());
            text += " ";
        }
        return text;
    }
    static int capabilitiesOf(const Java& info)
    {
        int bits = 0;
        for (int bit = 1; bit <= 6; ++bit)
            bits |= (info[("capability" + std::to_string(bit)).c_str()] == true) << bit;
        return bits;
    }
};

struct Slot {
    const char* active;
    int mode, offeredModes, capabilities, profiles;
    std::array<int, 4> limits;
    int maxFunctions = 0;
    const char* configured = active;
};

// clang-format off
const Slot SLOTS[] = {
    {"1211 1311 ",           0, 0x01, 0x12, 8, {2, 2, 2, 2}, 0, "0211 1311 "},
    {"1231 1321 1321 1321 ", 0, 0x01, 0x16, 7, {2, 2, 2, 1}},
    {"1111 1111 ",           1, 0x01, 0x06, 6, {8, 2, 2, 2}},
    {"1200 1200 ",           0, 0x01, 0x16, 8, {2, 2, 2, 2}, 0, "1000 1000 "},
    {"12111111 13111111 ",   2, 0x0E, 0x16, 7, {16, 2, 2, 2}},
    {"1111 1111 1111 1111 ", 3, 0x0E, 0x16, 9, {16, 4, 4, 4}},
    {"1211 1311 ",           4, 0x0E, 0x16, 7, {2, 2, 2, 2}},
    {"1211 1311 ",           5, 0x10, 0x10, 7, {2, 2, 2, 2}, 8},
    {"1000 1000 ",           0, 0x01, 0x16, 7, {2, 2, 2, 2}, 8, "1100 1100 "},
    {"12 13 13 13 ",         5, 0x10, 0x10, 7, {2, 2, 2, 2}, 8},
    {"12111211 12111311 ",   5, 0x10, 0x10, 7, {2, 2, 2, 2}, 16},
    {"1111 1111 ",           6, 0x20, 0x06, 6, {8, 2, 2, 2}},
    {"1111 1111 ",           8, 0x00, 0x06, 6, {8, 2, 2, 2}},
};
// clang-format on

}  // namespace

TEST_F(Demo, AChangeBeforeTheFirstReadStays)
{
    choose(15);
    EXPECT_EQ(callNative("JniSetAriFuncs", {host, ROCE_NIC, 64 + 9}), 0);
    EXPECT_EQ(config()["rebootConfig"]["maxFuncCount"], 9);
}

TEST_F(Demo, EachSlotHasItsAdapter)
{
    for (int index = 0; index < int(std::size(SLOTS)); ++index) {
        SCOPED_TRACE(index);
        const Slot& slot = SLOTS[index];
        choose(index);
        const Java info = config(), active = info["activeConfig"], configured = info["rebootConfig"];
        EXPECT_EQ(protocolsOf(active), slot.active);
        EXPECT_EQ(protocolsOf(configured), slot.configured);
        EXPECT_EQ(capabilitiesOf(info), slot.capabilities);
        const int ports = active["portConfigs"].size(), functions = functionsOf(active, 0).size();
        const int storage = index == 0 ? 2 : 4, profile = index == 5 ? 30 : index == 8 ? 23 : 20;
        JavaList limits(slot.limits.begin(), slot.limits.end());
        limits.resize(32, 0);
        EXPECT_EQ(getValues(info, {"version", "hbaCount", "portCount", "maxFcoePfCount", "maxIscsiPfCount",
                                  "protocolLimits", "rebootRequired"}),
                  (JavaList{index == 7 || index == 10 ? 4 : 2, ports, ports, storage, storage, limits, false}));
        JavaList head{profile, true, false, ports, functions, slot.maxFunctions, slot.maxFunctions, false};
        EXPECT_EQ(active.lastArguments("SetAdapterConfig"), head);
        head[1] = index == 7;
        EXPECT_EQ(configured.lastArguments("SetAdapterConfig"), head);
        EXPECT_EQ(collectValues(active["portConfigs"], "mcType"), JavaList(ports, slot.mode));
        EXPECT_EQ(collectValues(configured["portConfigs"], "mcType"), JavaList(ports, slot.mode));
        EXPECT_EQ(info["profileList"].size(), slot.profiles);

        for (int port = 0; port < ports; ++port) {
            const Java first = functionsOf(configured, port)[0], ofThePort = channels(first["mac"]);
            EXPECT_EQ(getValues(first, {"nic", "roce", "mayBeNone", "sriovEnabled"}),
                      (JavaList{true, true, true, index == 7}));
            EXPECT_THAT(first["mac"].bytes(), testing::ElementsAre(0x02, 0xD0, 0xF0, _, _, _, 0, 0));
            EXPECT_EQ(ofThePort.lastArguments("setChannelInfo"), (JavaList{0, 0, 0, 0, slot.offeredModes}));
            EXPECT_EQ(collectValues(ofThePort["channelList"], "functionNumber"),
                      collectValues(functionsOf(active, port), "functionNumber"));
            EXPECT_EQ(ofThePort["channelList"][1]["lpvid"], 20);
        }
    }

    choose(5);
    const Java profiles = config()["profileList"];
    EXPECT_EQ(collectValues(profiles, "profileId"), (JavaList{18, 19, 20, 21, 22, 23, 24, 30, 31}));
    EXPECT_EQ(collectValues(profiles, "roce"), (JavaList{false, false, true, true, false, false, false, false, false}));
    EXPECT_EQ(collectValues(profiles, "nicOnly"), (JavaList{false, false, false, false, false, true, true, true, true}));
    EXPECT_EQ(profiles[8]["description"], "NIC-Only, high octane");
    for (const int noSlot : {-1, 16}) {
        choose(noSlot);
        callNative("JniMorvaneMockReboot", {noSlot});
        EXPECT_EQ(config()["profileList"].size(), 9);
    }
    for (const int empty : {13, 14, 15}) {
        choose(empty);
        EXPECT_EQ(protocolsOf(config()["activeConfig"]) + protocolsOf(config()["rebootConfig"]), "");
        EXPECT_EQ(config()["profileList"].size(), 0);
        EXPECT_EQ(callNative("JniGetChannelInfo", {host, LOCAL_HOST, createObject("ChannelInfo"), false}), 1);
    }
}

TEST_F(Demo, ChangesToChannelsStayWithTheirPort)
{
    choose(2);
    HBA_NAME port = functionsOf(config()["rebootConfig"], 1)[0]["mac"].name();
    port.wwn[7] = 0xFF;  // no part of the MAC
    const Java info = channels(port);
    info["channelList"][1].set("functionType", 4).set("logicalLinkStatus", 1).set("lpvid", 99).set("innerVlanID", 7);
    info["channelList"][1].set("bandwidthMinimumInt", -1).set("bandwidthMaximumInt", 50);
    info["channelList"].call("add", {createObject("ChannelEntry").set("functionNumber", 40).set("lpvid", 5)});
    EXPECT_EQ(callNative("JniSetChannelInfo", {host, port, info, 1, false}), 0);

    const Java list = channels(port)["channelList"];
    EXPECT_EQ(list[1].lastArguments("SetQEVChannelEntry"), (JavaList{3, 4, LOCAL_HOST, 1, 99, 25, 50}));
    EXPECT_EQ(list[4].lastArguments("SetQEVChannelEntry"), (JavaList{40, 0, LOCAL_HOST, 0, 5, 0, 0}));
    EXPECT_EQ(channels(functionsOf(config()["rebootConfig"], 0)[0]["mac"])["channelList"][1]["lpvid"], 20);
    EXPECT_EQ(callNative("JniSetChannelInfo", {host, ROCE_NIC, info, 1, false}), 1);
}

TEST_F(Demo, AConfigurationIsActiveAfterTheMockReboot)
{
    choose(7);
    const Java info = config(), wanted = info["rebootConfig"];
    eraseLastElement(wanted.set("profileID", 23), "portConfigs");
    eraseLastElement(wanted["portConfigs"][0], "functionConfigs");
    functionsOf(wanted, 0)[0].set("sriovEnabled", false);
    functionsOf(wanted, 0)[1].set("functionProtocol", 3);
    EXPECT_EQ(callNative("JniSetAdapterConfigInfo", {host, ROCE_NIC, info}), 0);
    EXPECT_EQ(callNative("JniSetAdapterConfigDefaults", {host, ROCE_NIC}), 0);
    callNative("JniMorvaneMockReboot", {6});
    const Java pending = config();
    EXPECT_EQ(pending["rebootRequired"], true);
    EXPECT_EQ(protocolsOf(pending["activeConfig"]), "1211 1311 ");
    EXPECT_EQ(getValues(functionsOf(pending["rebootConfig"], 0)[0], {"nic", "mayBeNone", "sriovEnabled"}),
              (JavaList{true, true, false}));

    callNative("JniMorvaneMockReboot", {7});
    const Java rebooted = config();
    EXPECT_EQ(rebooted["rebootRequired"], false);
    EXPECT_EQ(protocolsOf(rebooted["activeConfig"]), "131 1311 ");
    EXPECT_EQ(rebooted["activeConfig"].lastArguments("SetAdapterConfig"), (JavaList{23, false, false, 2, 3, 8, 8, true}));
}

TEST_F(Demo, TheFunctionsAreSharedOutAmongThePorts)
{
    choose(8);
    const struct {
        int count, result, maxFunctions, ofAPort;
    } rows[] = {{16, 0, 16, 8}, {33, 0, 33, 16}, {7, 0, 7, 3}, {-1, 0, 7, 3}, {-2, 4, 7, 3}, {34, 4, 7, 3}};
    for (const auto& [count, result, maxFunctions, ofAPort] : rows) {
        EXPECT_EQ(callNative("JniSetAriFuncs", {host, ROCE_NIC, count}), result) << count;
        const Java info = config();
        EXPECT_EQ(getValues(info["rebootConfig"], {"maxFuncCount", "iplMaxFunctionCount", "functionCount"}),
                  (JavaList{maxFunctions, 8, ofAPort}));
        EXPECT_EQ(functionsOf(info["rebootConfig"], 1).size(), ofAPort);
        EXPECT_EQ(info["rebootRequired"], false);
    }
}
