// run: simhost --net jni-multipath-changes=10.163.0.1
#include "RmBindings.h"
#include "jni/multipath/tests/MultipathTest.h"
#include "simulation/testing/AgentSweep.h"

namespace {

class Changes : public MultipathTest {
protected:
    Changes() : MultipathTest("jni-multipath-changes=10.163.0.2") {}

    // Where the twelve paths of the shared disk stand: in its Route, as its Primary path, Free or eXported.
    std::string places() const
    {
        std::string text(allPaths.size(), '?');
        for (const mplPathEntry& path : freePaths())
            text[path.pathWord] = 'f';
        for (const mplPathEntry& path : read(RM_mplGetExportedPaths))
            text[path.pathWord] = 'x';
        for (const mplIdentifier& route : routes())
            for (const mplPathEntry& path : read(RM_mplGetPathList, route))
                text[path.pathWord] = path.pathFlags & MPL_PATH_PRIMARY ? 'P' : 'r';
        return text.substr(0, 12);
    }
    std::vector<mplIdentifier> routes() const
    {
        const auto list = makeEntryList(&mplRouteList::routeCount, 4);
        EXPECT_EQ(RM_mplGetRouteList(host, PORT, list.get()), 0u);
        std::vector<mplIdentifier> names;
        for (const mplRouteEntry& route : std::span(list->entries, list->routeCount))
            names.push_back(route.routeId);
        return names;
    }
    // Of the last route.
    mplRouteControl control() const
    {
        mplRouteControl read{.set = {}};
        EXPECT_EQ(RM_mplGetRouteControl(host, PORT, &routes().back(), &read, sizeof read), 0u);
        return read;
    }
    mplPathStatus status(int number) const
    {
        mplPathStatus read{};
        EXPECT_EQ(RM_mplGetPathStatus(host, PORT, &allPaths[number].pathId, &allPaths[number].validationId, &read), 0u);
        return read;
    }
    // The identifier that the last request began with.
    std::string lastOwner() const
    {
        std::string id = agent->receivedRequests().back().substr(108, sizeof(mplIdentifier));
        for (auto word = id.begin(); word != id.end(); word += 4)
            std::reverse(word, word + 4);
        return id;
    }

    // Behind another device's route.
    void makePayroll() const
    {
        createRoute("mail", {12}, 12);
        createRoute("payroll", {0, 1, 2}, 0);
        exportPaths({3, 4});
        EXPECT_EQ(viewTarget(0, 1), 0);
    }
    static Java setControl(int setting, int value, int slot = 0)
    {
        return callNative("JniMpSetRouteCntrl", {PORT, LOCAL_HOST, "payroll", setting, value, slot});
    }
    static Java controlInJava()
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(callNative("JniMpGetRouteCntrl", {PORT, "shared disk", view}), 0);
        return view.lastArguments("SetTargetMpRouteCntrl");
    }
};

}  // namespace

TEST_F(Changes, ARouteLivesItsLife)
{
    prepareHost();
    createRoute("mail", {12}, 12);
    for (int number = 0; number < 12; ++number)
        EXPECT_EQ(callNative("JniExportMpPath", {PORT, LOCAL_HOST, path(number)}), 0);
    ASSERT_EQ(viewTarget(0, 1), 0);
    EXPECT_EQ(callNative("JniMpCreateRoute", {PORT, 1, path(13)}), 1);
    EXPECT_EQ(places(), "xxxxxxxxxxxx");

    const std::string name = path(9);
    ASSERT_EQ(callNative("JniMpCreateRoute", {PORT, 1, name}), 0);
    EXPECT_EQ(places(), "frrrrrrrfPff");
    EXPECT_EQ(bytesOf(control()).substr(0, 160), bytesOf(1, 3, 160, 8, allPaths[9].pathId, allPaths[9].validationId));
    agent->sendOrder("normal");
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, path(8)}), 1) << "it is full";
    EXPECT_THAT(agent->query("opcodes"), testing::Not(testing::HasSubstr("1ac")));

    EXPECT_EQ(callNative("JniMpMakePathPrimaryPath", {PORT, LOCAL_HOST, name, path(8)}), 1);
    EXPECT_EQ(callNative("JniMpMakePathPrimaryPath", {PORT, LOCAL_HOST, name, path(2)}), 0);
    EXPECT_EQ(places(), "frPrrrrrfrff");
    EXPECT_EQ(callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, path(4)}), 0);
    EXPECT_EQ(places(), "frPrxrrrfrff");
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, path(4)}), 0);
    EXPECT_EQ(lastOwner(), bytesOf(createIdentifier("shared disk")));
    EXPECT_EQ(places(), "frPrrrrrfrff");
    EXPECT_EQ(callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, path(5)}), 0);
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, path(11)}), 0);
    EXPECT_EQ(lastOwner(), bytesOf(allPaths[9].pathId));
    EXPECT_EQ(places(), "frPrrxrrfrfr");

    EXPECT_EQ(callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, name + "0"}), 1);
    EXPECT_EQ(callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, name}), 0);
    EXPECT_EQ(places(), "fxxxxxxxfxfx");
    EXPECT_EQ(routes().size(), 1u);
    EXPECT_EQ(callNative("JniImportMpPath", {PORT, LOCAL_HOST, path(11)}), 0);
    EXPECT_EQ(places(), "fxxxxxxxfxff");
}

TEST_F(Changes, LunOneIsNotLunTwelve)
{
    prepareHost();
    EXPECT_EQ(callNative("JniExportMpPath", {PORT, LOCAL_HOST, path(1)}), 0);
    EXPECT_EQ(callNative("JniExportMpPath", {PORT, LOCAL_HOST, path(1)}), 1);
    EXPECT_EQ(places(), "fxffffffffff");
    exportPaths({0});
    ASSERT_EQ(viewTarget(0, 1), 0);
    EXPECT_EQ(callNative("JniMpCreateRoute", {PORT, 0, path(1)}), 0);
    EXPECT_EQ(places(), "rPffffffffff");

    agent->sendOrder("routes 0");
    createRoute("payroll", {2}, 2);
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, path(1)}), 0);
    EXPECT_EQ(places(), "frPfffffffff");
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, path(1)}), 1) << "it is there already";
    EXPECT_EQ(callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, path(1)}), 0);
    agent->sendOrder("refuse 1a4 ff 1 1");
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, path(1)}), 1) << "it cannot be imported";
    EXPECT_EQ(places(), "fxPfffffffff");

    const std::string beginning = path(1).substr(0, path(1).rfind(':'));
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, beginning}), 0);
    EXPECT_EQ(places(), "rxPfffffffff");
}

TEST_F(Changes, InvalidPathsAreLeftAlone)
{
    prepareHost();
    createRoute("payroll", {0}, 0);
    exportPaths({1, 2});
    ASSERT_EQ(viewTarget(0, 2), 0);
    agent->sendOrder("invalid-path 0");
    agent->sendOrder("invalid-path 1");
    EXPECT_EQ(callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, "payroll"}), 1);
    EXPECT_EQ(callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, path(0)}), 1);
    EXPECT_EQ(callNative("JniImportMpPath", {PORT, LOCAL_HOST, path(1)}), 1);
    EXPECT_EQ(callNative("JniMpCreateRoute", {PORT, 1, path(1)}), 1);
    EXPECT_EQ(places(), "Pxxfffffffff");
}

TEST_F(Changes, OptionsAreReadBack)
{
    prepareHost();
    makePayroll();
    const struct {
        int setting, value, bits;
    } steps[] = {{16, 1, 0x01},  {64, 3, 0x03},  {1024, 1, 0x23}, {128, 3, 0x27}, {512, 3, 0x37},
                 {256, 3, 0x3F}, {256, 0, 0x37}, {256, 1, 0x2B},  {128, 1, 0x27}, {512, 1, 0x33},
                 {32, 0, 0x33},  {16, 2, 0x32},  {1024, 0, 0x12}, {64, 0, 0x10}};
    for (const auto& [setting, value, bits] : steps) {
        SCOPED_TRACE(testing::Message() << setting << " = " << value);
        EXPECT_EQ(setControl(setting, value), 0);
        EXPECT_EQ(control().optionBits, bits);
        EXPECT_EQ(controlInJava(), (JavaList{"payroll", 1, bits & 1, bits >> 1 & 1, bits >> 2 & 1, bits >> 3 & 1,
                                             bits >> 4 & 1, 0, 0, 0, bits >> 5}));
    }
    EXPECT_EQ(callNative("JniMpGetRouteCntrl", {PORT, "payroll", createObject("RendlowTemplate")}), 5)
        << "that is no device";
}

TEST_F(Changes, ANewTypeKeepsNothingOfTheOld)
{
    prepareHost();
    makePayroll();
    ASSERT_EQ(callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, path(0)}), 0);
    // Bytes where a set has a spare word.
    mplRouteControl marked = control();
    marked.set.reserved = marked.set.slots[0].reserved = 0xEE;
    ASSERT_EQ(RM_mplSetRouteControl(host, PORT, &routes().back(), &marked), 0u);

    EXPECT_EQ(setControl(1, 2, 99), 0);
    mplPathSet expected{.pathCount = 2};
    for (const int slot : {0, 1})
        expected.slots[slot] = {1, 0, allPaths[slot + 1].pathId, allPaths[0].validationId};
    EXPECT_EQ(bytesOf(control().set), bytesOf(expected));
    EXPECT_EQ(controlInJava(), (JavaList{"payroll", 2, 0, 0, 0, 0, 0, 1, 1, 0, 0}));

    EXPECT_EQ(callNative("JniMpMakePathPrimaryPath", {PORT, LOCAL_HOST, "payroll", path(2)}), 6);
    EXPECT_EQ(setControl(1, 2, 8), 1);
    EXPECT_EQ(setControl(1, 2, -1), 1);
    EXPECT_EQ(setControl(1, 2, 7), 0);
    expected.slots[7].slotInUse = 1;
    EXPECT_EQ(bytesOf(control().set), bytesOf(expected));

    EXPECT_EQ(setControl(1, 3), 0);
    EXPECT_EQ(control().controlType, 3u);
    EXPECT_EQ(setControl(1, 1), 0);
    EXPECT_EQ(places(), "xPrxxfffffff");
}

TEST_F(Changes, StatusItemsAreReadBack)
{
    prepareHost();
    makePayroll();
    const struct {
        int item;
        bool value;
        Numbers words;
    } steps[] = {{1, false, {5, 201, 202, 203, 204}}, {4, true, {5, 201, 0, 203, 204}},
                 {3, true, {5, 201, 0, 203, 204}},    {16, false, {5, 201, 0, 203, 0}},
                 {2, true, {5, 0, 0, 203, 0}},        {8, true, {5, 0, 0, 0, 0}},
                 {1, true, {1, 0, 0, 0, 0}}};
    const Java view = createObject("RendlowTemplate");
    for (const auto& [item, value, w] : steps) {
        SCOPED_TRACE(item);
        EXPECT_EQ(callNative("JniMpSetPathStatus", {PORT, LOCAL_HOST, path(1), path(1), item, value}), 0);
        const auto [size, written, state, counters, values] = status(1);
        EXPECT_EQ((Numbers{state, counters[0], counters[1], counters[2], counters[3]}), w);
        EXPECT_EQ(callNative("JniMpGetPathStatus", {PORT, LOCAL_HOST, path(1), view}), 0);
        EXPECT_EQ(view.lastArguments("SetTargetMpPathStatus"),
                  (JavaList{w[0], w[1], w[2], w[3], w[4], 205, 206, 207, 208, 209}));
    }
    EXPECT_EQ(status(0).counters[0], 101u);
    EXPECT_EQ(callNative("JniMpGetPathStatus", {PORT, LOCAL_HOST, path(12), view}), 1) << "of another device";
    EXPECT_EQ(callNative("JniMpGetPathInfo", {PORT, LOCAL_HOST, path(12), view}), 1);

    EXPECT_EQ(callNative("JniMpSetPathStatus", {PORT, LOCAL_HOST, "50000000000000BB00", path(12), 1, false}), 0);
    EXPECT_EQ(status(12).state, 5u);
    EXPECT_EQ(callNative("JniMpGetPathInfo", {PORT, LOCAL_HOST, path(12), view}), 0);
    EXPECT_EQ(view.lastArguments("SetTargetMpPathInfo"),
              (JavaList{"path 12", "2:0:1:0", "/dev/disk/by-id/scsi-50000000000000bb00", 1012, 2012, 3012, 4012}));
    setReply("1a1", std::string(sizeof(mplPathInfo), 'a'));
    EXPECT_EQ(callNative("JniMpGetPathInfo", {PORT, LOCAL_HOST, path(12), view}), 0);
    EXPECT_EQ(view["text1"], std::string(16, 'a'));
    EXPECT_EQ(view["text3"], std::string(80, 'a'));
}

TEST_F(Changes, PathsNamedByNumbersMustBeBoundByPortName)
{
    prepareHost(2);
    exportPaths({0, 1, 12});
    ASSERT_EQ(viewTarget(0, 1), 0);
    const auto refusalOf = [&](const std::string& text) {
        const Java code = callNative("JniMpAddPathToRoute", {PORT, text});
        EXPECT_EQ(callNative("JniMpCreateRoute", {PORT, 3, text}), code) << text;
        return code;
    };
    EXPECT_EQ(refusalOf(path(1)), 140);
    for (const char* text : {"t5", "frf0t0d1", "frfc129t0d1", "frfc9t0d1", "frfc0t1025d1", "frfc0t4294967296d1"})
        EXPECT_EQ(refusalOf(text), 1) << text;

    // More than the first room holds; the one that counts is the last.
    const auto bindings = makeEntryList(&RM_BindingList::NumberOfEntries, 20);
    for (uint8_t i = 0; i < 18; ++i)
        bindings->entries[i] = {.Type = NODE_BY_WWPN, .targetID = 30u + i, .wwpn = {{0x50, 1, i}}};
    bindings->entries[18] = {.Type = NODE_BY_WWNN, .targetID = 1, .wwnn = {{0x50, 0, 0, 0, 0, 0, 0, 0xBB}}};
    bindings->entries[19] = {.Type = NODE_BY_WWPN, .targetID = 0, .wwpn = TARGETS[0]};
    ASSERT_EQ(RM_SetPersistentBinding(host, PORT, BIND_NOW, bindings.get()), 0u);
    EXPECT_EQ(refusalOf(path(12)), 144);
    EXPECT_EQ(refusalOf(path(15)), 140) << "the other port has its own";
    setReply("176", bytesOf(int{BIND_TO_WWNN}));
    EXPECT_EQ(refusalOf(path(1)), 145);
    agent->sendOrder("normal");
    EXPECT_EQ(places(), "xxffffffffff");

    EXPECT_EQ(callNative("JniMpCreateRoute", {PORT, 3, path(1)}), 0);
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, path(2)}), 0);
    EXPECT_EQ(places(), "rPrfffffffff");
    ASSERT_EQ(viewTarget(1, 0), 0);
    EXPECT_EQ(callNative("JniMpCreateRoute", {PORT, 0, path(12)}), 0) << "unchecked";
}

TEST_F(Changes, TheHeartbeatIsReadBack)
{
    prepareHost();
    EXPECT_EQ(callNative("JniMpSetHeartbeatIntervals", {PORT, 255, 7}), 0);
    EXPECT_EQ(callNative("JniMpSetHeartbeatIntervals", {PORT, 256, 8}), 1);
    mplCfgParamEntry parameters[9];
    uint32_t count = 9;
    ASSERT_EQ(RM_mplGetCfgParam(host, PORT, parameters, &count), 0u);
    EXPECT_EQ(std::pair(parameters[1].value, parameters[3].value), std::pair(255u, 7u));
    const Java view = createObject("RendlowTemplate");
    EXPECT_EQ(callNative("JniMpGetHeartbeatIntervals", {PORT, view}), 0);
    setReply("1aa", bytesOf(0, 1, mplCfgParamEntry{"hbeat-interval", 5}));
    EXPECT_EQ(callNative("JniMpGetHeartbeatIntervals", {PORT, view}), 1);
    EXPECT_EQ(view.recordedCalls("SetMpHeartbeatIntervals"), JavaList(1, JavaList{255, 7}));
}

// These natives ask no getters, so only requests can fail.
TEST_F(Changes, EachFailedRequestIsToldAndLosesNoPath)
{
    constexpr int REFUSED = 77;
    static constexpr char BEFORE[] = "Prrxxfffffff", UNROUTED[] = "fffxxfffffff";
    struct After {
        int status;
        const char* places = nullptr;  // as before
    };
    const struct {
        std::function<Java()> change;
        const char* done;
        std::map<int, After> failures;  // by opcode; all others give 1 and change nothing
        const char* before = BEFORE;
    } rows[] = {
        {[&] {
             return callNative("JniMpCreateRoute", {PORT, 1, path(4)});
         },
         "fffrPfffffff",
         {{0x1A8, {1}}, {0x176, {145}}, {0x171, {193}}, {0x1AC, {REFUSED}}, {0x19B, {REFUSED}}},
         UNROUTED},
        {[&] {
             return callNative("JniMpAddPathToRoute", {PORT, path(4)});
         },
         "Prrxrfffffff",
         {{0x176, {145}}, {0x171, {193}}, {0x1AC, {REFUSED}}, {0x199, {REFUSED}}}},
        {[&] {
             return callNative("JniMpAddPathToRoute", {PORT, path(5)});
         },
         "Prrxxrffffff",
         {{0x176, {145}},
          {0x171, {193}},
          {0x1AC, {REFUSED}},
          {0x195, {REFUSED}},
          {0x194, {REFUSED}},
          {0x199, {REFUSED}}}},
        {[&] {
             return callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, path(1)});
         },
         "Pxrxxfffffff",
         {{0x19A, {REFUSED}}, {0x1A3, {REFUSED, "Pxrxxfffffff"}}}},
        {[&] {
             return callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, "payroll"});
         },
         "xxxxxfffffff",
         {{0x19C, {REFUSED}}, {0x1A3, {REFUSED, "xxxxxfffffff"}}}},
        {[&] {
             return callNative("JniMpMakePathPrimaryPath", {PORT, LOCAL_HOST, "payroll", path(2)});
         },
         "rrPxxfffffff",
         {{0x19D, {REFUSED}}, {0x19E, {REFUSED}}}},
        {[&] { return setControl(1, 2); }, "rrrxxfffffff", {{0x19E, {REFUSED}}}},
        {[&] {
             return callNative("JniMpSetPathStatus", {PORT, LOCAL_HOST, "shared disk", path(1), 1, false});
         },
         BEFORE,
         {{0x19F, {REFUSED}}, {0x1A0, {REFUSED}}}},
        {[&] {
             return callNative("JniExportMpPath", {PORT, LOCAL_HOST, path(5)});
         },
         "Prrxxxffffff",
         {{0x1A3, {REFUSED}}}},
        {[&] {
             return callNative("JniImportMpPath", {PORT, LOCAL_HOST, path(3)});
         },
         "Prrfxfffffff",
         {{0x1A2, {REFUSED}}, {0x1A4, {REFUSED}}}},
        {[&] {
             return callNative("JniMpSetHeartbeatIntervals", {PORT, 1, 2});
         },
         BEFORE,
         {{0x1AB, {REFUSED}}}},
    };
    prepareHost(2);
    const auto binding = makeEntryList(&RM_BindingList::NumberOfEntries, 1);
    binding->entries[0] = {.Type = NODE_BY_WWPN, .wwpn = TARGETS[0]};
    ASSERT_EQ(RM_SetPersistentBinding(host, PORT, BIND_NOW, binding.get()), 0u);
    exportPaths({3});
    ASSERT_EQ(viewTarget(0, 3), 0);

    sim::AgentCalls requests(*agent, "refuse", "ff 0 4d");
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        const auto prepare = [&] {
            agent->sendOrder("routes 0");
            if (row.before == std::string(BEFORE))
                createRoute("payroll", {0, 1, 2}, 0);
            exportPaths({3, 4});
        };
        const auto check = [&](const sim::Outcome& outcome) {
            const auto listed = row.failures.find(outcome.failedCall.command);
            const After expected = listed == row.failures.end() ? After{1} : listed->second;
            EXPECT_EQ(int(outcome.status), expected.status);
            EXPECT_EQ(places(), expected.places ? expected.places : row.before);
            EXPECT_EQ(status(1).state, 1u);
        };
        sim::testWithEachCallFailing({.prepare = prepare,
                                      .operation = [&] { return uint32_t(row.change().number()); },
                                      .check = check,
                                      .sources = {&requests}});
        prepare();
        EXPECT_EQ(row.change(), 0);
        EXPECT_EQ(places(), row.done);
    }
}
