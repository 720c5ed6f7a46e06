// run: simhost --net jni-multipath-views=10.162.0.1
#include <thread>

#include "jni/multipath/tests/MultipathTest.h"

namespace {

class Views : public MultipathTest {
protected:
    Views() : MultipathTest("jni-multipath-views=10.162.0.2") {}

    std::string names(const Numbers& numbers) const
    {
        std::string texts;
        for (const uint32_t number : numbers)
            texts += (texts.empty() ? "" : ",") + path(int(number));
        return texts;
    }
    static Numbers range(uint32_t first, uint32_t last)
    {
        Numbers numbers;
        while (first <= last)
            numbers.push_back(first++);
        return numbers;
    }
    Java ofHost() const
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(callNative("JniGetHostMpConfig", {host, PORT, view}), 0);
        return view;
    }
    Java ofTarget(int target, int lun) const
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(viewTarget(target, lun, view), 0);
        return view;
    }
    static Java ofKey(const std::string& key)
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(callNative("JniGetMpRouteConfig", {PORT, key, view}), 0);
        return view;
    }

    static constexpr char FIRST_DISK[] = "50000000000000BB00", SECOND_DISK[] = "50000000000000BB01";
};

class ViewsOfEachPlatform : public Views, public testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(, ViewsOfEachPlatform, testing::Values(2, 3, 4));

}  // namespace

TEST_P(ViewsOfEachPlatform, ShowTheHostAndItsDevices)
{
    const int type = GetParam();
    prepareHost(type);
    EXPECT_EQ(ofHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 0, " "}));
    EXPECT_EQ(ofHost().lastArguments("SetTargetMpPlatPathListInfo"), (JavaList{type, 28, names(range(0, 27)), 0, " "}));
    EXPECT_EQ(viewTarget(1, 1), 5) << "a free path does not lead to its device";

    // No route at all. Paths of other devices stand in front, and an invalid one counts only while it is free.
    exportPaths({5, 6, 7, 13});
    agent->sendOrder("invalid-path 6");
    agent->sendOrder("invalid-path 27");
    const JavaList looseOfSecond = {type, 1, path(27), 1, path(13)};
    Java view = ofTarget(1, 1);
    EXPECT_EQ(view.lastArguments("SetMpRouteInfo"), (JavaList{type, "  ", 0, "", 0}));
    EXPECT_EQ(view.lastArguments("SetMpRoutePathInfo"), looseOfSecond);
    EXPECT_EQ(view.lastArguments("setUdevName"), nullptr);
    view = ofKey(SECOND_DISK);
    EXPECT_EQ(view.lastArguments("SetMpRouteInfo"), (JavaList{type, "  ", 0, "  ", 0}));
    EXPECT_EQ(view.lastArguments("SetMpRoutePathInfo"), looseOfSecond);

    // Routes, but none to this device.
    createRoute("mail", {12, 26}, 12);
    createRoute("payroll", {0, 1, 2, 3}, 2);
    agent->sendOrder("invalid-path 0");
    EXPECT_EQ(ofTarget(1, 1).lastArguments("SetMpRouteInfo"), (JavaList{type, "  ", 0, "", 0}));
    EXPECT_EQ(ofKey(SECOND_DISK).lastArguments("SetMpRouteInfo"), (JavaList{type, ",", 0, "  ", 0}));

    for (const Java& routed : {ofTarget(0, 3), ofTarget(0, 5), ofKey("shared disk")}) {
        EXPECT_EQ(routed.lastArguments("SetMpRouteInfo"), (JavaList{type, "payroll", 3, names({1, 2, 3}), 1}));
        EXPECT_EQ(routed.lastArguments("SetMpRoutePathInfo"),
                  (JavaList{type, 5, names({4, 8, 9, 10, 11}), 2, names({5, 7})}));
        EXPECT_THAT(routed["udevName"].text(), testing::MatchesRegex(type == 4 ? "/dev/disk/by-id/scsi-.*01" : " "));
    }
    EXPECT_EQ(ofKey(FIRST_DISK).lastArguments("SetMpRoutePathInfo"), (JavaList{type, 0, " ", 0, " "}));
    view = ofHost();
    EXPECT_EQ(view.lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 2, "mail,payroll"}));
    EXPECT_EQ(view["freeCount"], 18);
    EXPECT_EQ(view["exportedNames"], names({5, 7, 13}));

    agent->sendOrder("invalid-route 0");
    EXPECT_EQ(ofHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 1, "payroll"}));
    agent->sendOrder("invalid-route 1");
    EXPECT_EQ(ofHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 0, ""}));
    EXPECT_EQ(ofKey("shared disk")["routeName"], ",");

    for (const auto& [name, holder] : {std::pair("JniGetUdevName", "LunInfo"), {"JniMpGetUdevName", "RendlowTemplate"}})
        for (const std::string address : {"3:0:1:1", "9:0:1:1"}) {
            const bool isFound = type == 4 && address[0] == '3';
            view = createObject(holder);
            EXPECT_EQ(callNative(name, {PORT, address, view}), !isFound);
            EXPECT_EQ(view["udevName"], isFound ? "/dev/disk/by-id/scsi-50000000000000bb01" : " ");
        }
}

TEST_F(Views, AKeyAsLongAsAPathMeansTheChosenDevice)
{
    prepareHost();
    createRoute("mail", {12}, 12);
    createRoute("payroll", {0}, 0);
    exportPaths({1, 13});
    for (const size_t length : {46, 47, 50, 51}) {
        ofTarget(1, 0);
        const char* const route = length == 47 || length == 50 ? "mail" : ",";
        EXPECT_EQ(ofKey(std::string(length, 'x'))["routeName"], route) << length;
        EXPECT_EQ(ofKey(path(0))["routeName"], route) << length;
    }

    // An exported path chooses its device too.
    const Java view = createObject("RendlowTemplate");
    const auto hasRoute = [&](int number) {
        EXPECT_EQ(callNative("JniMpIsPathTargetARouteTarget", {PORT, path(number), view}), 0);
        return view["hasRoute"];
    };
    EXPECT_EQ(hasRoute(13), 0);
    EXPECT_EQ(hasRoute(1), 1);
    EXPECT_EQ(callNative("JniMpIsPathTargetARouteTarget", {PORT, path(2), view}), 5);
    EXPECT_EQ(ofKey(path(13))["routeName"], "payroll");
    agent->sendOrder("invalid-route 1");
    EXPECT_EQ(hasRoute(1), 0);
}

TEST_F(Views, TheUdevSearchGoesOnToTheNextPath)
{
    prepareHost();
    createRoute("mail", {12, 26}, 12);
    // The port's attributes, its targets, the name.
    agent->sendOrder("normal");
    ofKey(FIRST_DISK);
    std::istringstream opcodes(agent->query("opcodes"));
    const std::vector<std::string> asked{std::istream_iterator<std::string>(opcodes), {}};
    const auto search = std::ranges::find(asked, "1a9");
    ASSERT_NE(search, asked.end());
    for (const std::string& opcode : std::span(search - 2, 3)) {
        SCOPED_TRACE(opcode);
        agent->sendOrder("normal");
        agent->sendOrder("refuse " + opcode + " ff 1 1");
        EXPECT_EQ(ofTarget(1, 0)["udevName"], " ");
        agent->sendOrder("times " + opcode + " 1");
        EXPECT_EQ(ofTarget(1, 0)["udevName"], "/dev/disk/by-id/scsi-50000000000000bb00");
    }
}

TEST_F(Views, EachKindOfIdentifierHasItsText)
{
    const auto id = [](uint16_t type, const std::string& value, uint16_t format = 0, uint16_t length = 0) {
        mplIdentifier made{type, format, length};
        std::ranges::copy(value, made.value);
        return made;
    };
    const std::string full(64, 'z'), name = "\x01\x23\x45\x67\x89\xAB\xCD\xEF";
    std::string fullInHex;
    while (fullInHex.size() < 128)
        fullInHex += "7A";
    const std::pair<mplIdentifier, std::string> cases[] = {
        {id(0, "none"), ""},
        {id(1, name, 1, 3), "012345"},
        {id(1, full, 1, 65535), fullInHex},
        {id(2, "text", 0, 2), "text"},
        {id(2, full, 2), full},
        {id(3, name + "more"), "0123456789ABCDEF"},
        {id(4, name), "0123456789ABCDEF"},
        {id(5, "\xCD\xAB\x01"), "1ABCD"},
        {id(6, std::string("\1\0\x09\0\3\1\x0C\0", 8)), "frfc1t259d12"},
        {id(7, full), full},
        {id(8, name + "@ABCDEFG\xFF"), "hba:0123456789ABCDEF:tgt:4041424344454647:lun:255"},
        {id(9, "none"), ""},
    };
    prepareHost();
    agent->sendOrder("routes 1");
    for (const auto& [identifier, text] : cases) {
        setReply("190", bytesOf(0, 1, 0, mplRouteEntry{identifier, id(7, "behind it"), MPL_ROUTE_VALID}));
        EXPECT_EQ(ofHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{4, 1, text})) << identifier.idType;
    }
}

TEST_F(Views, FailuresHaveTheirCodes)
{
    prepareHost(2);
    createRoute("mail", {12}, 12);
    exportPaths({26});
    const Java view = createObject("RendlowTemplate");
    const auto results = [&] {
        return JavaList{callNative("JniGetHostMpConfig", {host, PORT, view}), viewTarget(1, 0, view),
                        callNative("JniGetMpRouteConfig", {PORT, FIRST_DISK, view}),
                        callNative("JniMpIsPathTargetARouteTarget", {PORT, path(26), view})};
    };
    const std::pair<std::string, JavaList> orders[] = {
        {"refuse 1a5 ff 1 9", {2, 2, 2, 0}}, {"refuse 1a7 ff 1 9", {0, 5, 0, 0}}, {"refuse 191 ff 1 9", {1, 5, 1, 1}},
        {"refuse 190 ff 1 9", {1, 5, 1, 1}}, {"refuse 193 ff 1 9", {0, 5, 1, 0}}, {"refuse 197 ff 1 9", {1, 1, 1, 0}},
        {"refuse 196 ff 1 9", {1, 1, 1, 0}}, {"refuse 1a2 ff 1 9", {0, 0, 0, 1}}, {"surplus 2048", {1, 5, 1, 1}},
    };
    for (const auto& [order, expected] : orders) {
        agent->sendOrder(order);
        EXPECT_EQ(Java(results()), expected) << order;
        agent->sendOrder("normal");
    }

    const std::pair<const char*, JavaList> setters[] = {
        {"SetMpRouteInfo", {0, 0}}, {"setUdevName", {1002, 0}}, {"SetMpRoutePathInfo", {1002, 1002}}};
    for (const auto& [setter, expected] : setters) {
        failCall(setter);
        const Java ofTarget = viewTarget(1, 0);
        failCall(setter);
        EXPECT_EQ(Java(JavaList{ofTarget, callNative("JniGetMpRouteConfig", {PORT, FIRST_DISK, view})}), expected) << setter;
    }

    agent->sendOrder("normal");
    EXPECT_EQ(callNative("JniGetTargetMpRouteInfo", {host, PORT, TARGETS[1], 1, 0, 0, view, true}), 1);
    EXPECT_EQ(callNative("JniGetMpRouteConfig", {PORT, std::string(256, 'x'), view}), 1);
    EXPECT_EQ(callNative("JniGetMpRouteConfig", {PORT, "x", -1, view}), 1);
    EXPECT_EQ(callNative("JniGetMpRouteConfig", {PORT, "x", 2, view}), 1003);
    EXPECT_EQ(callNative("JniMpGetUdevName", {PORT, std::string(17, '1'), view}), 1);
    EXPECT_EQ(callNative("JniGetMpHostEnabled", {nullptr, PORT}), 0);
    EXPECT_EQ(callNative("JniGetMpAdapterNumber", {host, "short"}), -1);
    EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty());
}

TEST_F(Views, APortOfThisHostSendsNothingAndStillChoosesTheHost)
{
    prepareHost();
    const sim::Port& local = port(0xE200);
    const Java view = createObject("RendlowTemplate");
    ASSERT_EQ(callNative("JniGetMpHostEnabled", {LOCAL_HOST, PORT}), 0);
    agent->sendOrder("normal");
    EXPECT_EQ(callNative("JniGetMpAdapterNumber", {host, wwpnOf(local)}), local->board);
    EXPECT_EQ(callNative("JniMpGetHeartbeatIntervals", {PORT, view}), 1) << "that has not chosen it";
    EXPECT_EQ(callNative("JniGetHostMpConfig", {host, wwpnOf(local), view}), 2);
    EXPECT_EQ(callNative("JniGetTargetMpRouteInfo", {host, wwpnOf(local), TARGETS[0], 0, 1, 0, view, false}), 2);
    EXPECT_EQ(callNative("JniGetMpRouteConfig", {wwpnOf(local), FIRST_DISK, view}), 2);
    EXPECT_EQ(callNative("JniGetMpHostEnabled", {host, wwpnOf(local)}), 0);
    EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty());
    EXPECT_EQ(view["platformType"], nullptr);

    EXPECT_EQ(callNative("JniMpGetHeartbeatIntervals", {PORT, view}), 0);
    HBA_NAME second = PORT;
    second.wwn[7] = 1;
    EXPECT_EQ(callNative("JniGetMpAdapterNumber", {host, second}), 1);
    EXPECT_EQ(callNative("JniGetMpAdapterNumber", {host, TARGETS[0]}), -1);
}

TEST_F(Views, ANativeStaysWithItsHostAndDeviceWhileAnotherThreadChooses)
{
    prepareHost();
    createRoute("mail", {12}, 12);
    agent->sendOrder("normal");
    agent->sendOrder("late 191 500");
    agent->sendOrder("times 191 1");
    std::jthread viewer([&] { EXPECT_EQ(ofKey(FIRST_DISK)["freeNames"], path(26)); });
    while (agent->receivedRequests().size() < 2)  // the second is the one that is answered late
        std::this_thread::yield();
    callNative("JniMpGetRouteCntrl", {PORT, "shared disk", createObject("RendlowTemplate")});
    callNative("JniGetMpHostEnabled", {LOCAL_HOST, wwpnOf(port(0xE200))});
}
