// run: simhost --net jni-params=10.73.0.1
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <future>

#include "RmParams.h"
#include "RmStorage.h"
#include "boe.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/FullDisk.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/TestFolder.h"

class DriverParams : public LoadedJavaTest {
protected:
    static constexpr HBA_NAME THERE = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x77, 0, 1}};

    static Java named(const char* name, HBA_NAME host, HBA_NAME port, bool isGlobal = false)
    {
        const Java all = createObject("ArrayList");
        EXPECT_EQ(callNative(isGlobal ? "JniGetDriverParamsGlobal" : "JniGetDriverParams", {host, port, all, true}), 0);
        for (const Java& each : all.elements())
            if (each["driverParamName"] == name)
                return each;
        throw std::runtime_error(name);
    }
    Java present(const char* name) const { return named(name, LOCAL_HOST, newer)["driverParamValue"]; }

    static Java param(const char* name, int64_t value)
    {
        return createObject("DriverParam").set("driverParamName", name).set("driverParamValue", value);
    }

    const HBA_NAME newer = wwpnOf(port(0xE200));
    const TestFolder folder;
};

TEST_F(DriverParams, EachHasItsValuesAndTheWayInWhichItIsShown)
{
    std::vector<RM_DriverParam> records(160);
    uint32_t count = 160;
    ASSERT_EQ(RM_GetDriverParams(LOCAL_HOST, newer, records.data(), &count), 0u);
    const auto& verbose = records[0];
    EXPECT_EQ(named("log-verbose", LOCAL_HOST, newer).lastArguments("setDriverParam"),
              (JavaList{"log-verbose", 0, 0, 0, int64_t{0xFFFFFFFF}, verbose.activation, verbose.flags, 0, true,
                        "Verbose logging bit-mask"}));
    const Java timeout = named("nodev-tmo", LOCAL_HOST, newer);
    EXPECT_EQ(
        Java(JavaList{timeout["defaultValue"], timeout["highest"], timeout["isBoolean"], timeout["isHexadecimal"]}),
        (JavaList{30, 255, 0, false}));
    EXPECT_EQ(named("automap", LOCAL_HOST, newer)["isBoolean"], 1);
    EXPECT_EQ(callNative("JniGetDriverParams", {HBA_NAME{{HOST_CIM}}, newer, createObject("ArrayList"), false}), 2);
}

TEST_F(DriverParams, ALongListWithLevelsAndFullFields)
{
    const auto record = [](std::string name, char highest, std::string help = "") {
        name.resize(32), help.resize(80);
        return formatHex(name) + "00000000 000000" + formatHex(std::string{highest}) + "00000001 00000002 8001 8002" +
               formatHex(help);
    };
    std::string records = record("LogErrors", 3) + record("automap", 3) + record("logerrors", 1) + record("ack0", 3);
    for (int i = 4; i < 160; ++i)
        records += record(std::string(32, 'n'), 9, std::string(80, 'h'));
    const sim::TestAgent agent("jni-params=10.73.0.2");
    agent.sendOrder(formatAcceptOrder("107", "00000000 00000000" + records));

    const Java all = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetDriverParams", {agent.host(), THERE, all, false}), 0);
    ASSERT_EQ(all.size(), 160);
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(all[i]["isBoolean"], int(i >= 2)) << i;
    EXPECT_EQ(all[159].lastArguments("setDriverParam"),
              (JavaList{std::string(31, 'n'), 2, 1, 0, 9, 0x8002, 0x8001, 0, false, std::string(79, 'h')}));

    // 320 are asked for once more, though no reply has room for them.
    agent.sendOrder("normal");
    agent.sendOrder(formatAcceptOrder("107", "00000000 00000000" + records + records));
    EXPECT_EQ(callNative("JniGetDriverParams", {agent.host(), THERE, createObject("ArrayList"), false}), 188);
    EXPECT_EQ(agent.receivedRequests().size(), 2u);
}

TEST_F(DriverParams, NewerSoftwareSetsTheQueueDepthAtOnce)
{
    const sim::TestAgent agent("jni-params=10.73.0.2");
    uint32_t list[1 + 2 * 32] = {32};
    ASSERT_EQ(RM_GetAllNodeAddr(agent.host(), reinterpret_cast<RM_NodeAddrList*>(list)), 0u);
    const HBA_NAME there = reinterpret_cast<RM_NodeAddrList*>(list)->ports[0];
    const Java usual = named("lun-queue-depth", agent.host(), there, true)["activation"];
    EXPECT_NE(usual, 1);
    const std::pair<std::string, Java> CASES[] = {
        {"12.6.0.0", 1}, {"12.6", 1}, {"11.6.0.0", usual}, {"12.5.9.9", usual}, {"12.6.0.0.0.0.0.0.0.0.0", usual}};
    for (const auto& [version, activation] : CASES) {
        agent.sendOrder("adapterctl set 0 management-version " + version);
        EXPECT_EQ(named("lun-queue-depth", agent.host(), there, true)["activation"], activation) << version;
    }
}

TEST_F(DriverParams, TheFourWaysOfAChangeReachTheHost)
{
    const sim::TestAgent agent("jni-params=10.73.0.2");
    for (const bool isTemporary : {false, true}) {
        for (const bool isGlobal : {false, true}) {
            const int flags = (isTemporary ? 0 : 1) + (isGlobal ? 2 : 0), value = 250 + flags;
            const Java change =
                param("nodev-tmo", value).set("driverParamTemporary", isTemporary).set("driverParamGlobal", isGlobal);
            char request[32];
            sprintf(request, "nodev-tmo=0x%x", value);
            agent.sendOrder("normal");
            callNative("JniSetDriverParam", {agent.host(), THERE, change, false});
            RM_SetDriverParam(agent.host(), THERE, request, flags);
            const auto received = agent.receivedRequests();
            ASSERT_EQ(received.size(), 2u);
            EXPECT_EQ(received[0].substr(104), received[1].substr(104)) << flags;

            // This driver keeps no lasting values for a single port.
            const bool isRefused = !isTemporary && !isGlobal;
            EXPECT_EQ(callNative("JniSetDriverParam", {LOCAL_HOST, newer, change, true}), isRefused ? 2 : 0) << flags;
            EXPECT_EQ(present("nodev-tmo") == value, !isRefused) << flags;
        }
    }
    RM_SetDriverParam(LOCAL_HOST, newer, "nodev-tmo=30",
                      SET_PARAM_PERMANENT | SET_PARAM_GLOBAL);  // the file outlasts a test
}

TEST_F(DriverParams, AFailedChangeChangesNothing)
{
    const Java change = param("nodev-tmo", 77).set("driverParamTemporary", true);
    const auto set = [&] { return callNative("JniSetDriverParam", {LOCAL_HOST, newer, change, false}); };
    runWithEachCallFailing(set, [&](const std::string& call, const Java& result) {
        EXPECT_EQ(result, 1002) << call;
        EXPECT_EQ(present("nodev-tmo"), 30) << call;
    });
    sim::testWithEachCallFailing(
        {.prepare = [&] { RM_SetDriverParam(LOCAL_HOST, newer, "nodev-tmo=30", 0); },
         .operation = [&] { return RM_STATUS(set().number()); },
         .check = [&](const sim::Outcome& outcome) { EXPECT_EQ(present("nodev-tmo"), outcome.status ? 30 : 77); }});
}

TEST_F(DriverParams, ASavedFileIsAppliedByABatchJob)
{
    const std::string path = folder.path(std::string(150, 'p') + ".dpv");
    const Java chosen = JavaList{param("nodev-tmo", 61).set("selected", true), param("topology", 2),
                                 param("log-verbose", 16).set("selected", true), param("automap", 0)};
    ASSERT_EQ(callNative("JniSaveDriverParameters", {path, "100%s", "a text that is too long", "third", chosen}), 0);
    std::string header(64, '\0');
    for (const auto& [place, text] :
         std::map<size_t, std::string>{{0, "DPV"}, {4, "100%s"}, {20, "a text that is "}, {36, "third"}, {56, "2"}})
        header.replace(place, text.size(), text);
    EXPECT_EQ(contentOf(path), header + "nodev-tmo=0x3d,log-verbose=0x10");
    EXPECT_EQ(callNative("JniValidateDpvFile", {path}), "100%s:::a text that is ");

    uint32_t job;
    std::promise<void> done;
    const BOE_BATCH_ARG all = {newer, LOCAL_HOST, 1, BOE_LOCAL_HOST};
    ASSERT_EQ(BOE_CreateBatchJob(BOE_JOB_DRIVER_PARAMS, path.c_str(), &job), BOE_RSLT_SUCCESS);
    const auto hear = [](uint32_t, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD*, void* promise) {
        if (reason == BOE_CB_JOB_DONE)
            static_cast<std::promise<void>*>(promise)->set_value();
    };
    BOE_RegisterCallBack(job, hear, &done);
    BOE_AddBatchArg(job, &all);
    ASSERT_EQ(BOE_ExecuteBatchJob(job), BOE_RSLT_SUCCESS);
    done.get_future().wait();
    BOE_CloseBatchJob(job);
    EXPECT_EQ(Java(JavaList{present("nodev-tmo"), present("log-verbose"), present("topology")}), (JavaList{61, 16, 0}));
}

TEST_F(DriverParams, AFileThatCannotBeSavedStaysAsItWas)
{
    const std::string path = folder.write("old.dpv", "old");
    const Java chosen = JavaList{param("nodev-tmo", 61).set("selected", true)};
    const auto save = [&](const std::string& to) {
        return callNative("JniSaveDriverParameters", {to, "a", "b", "c", chosen});
    };
    EXPECT_EQ(save(folder.path("none/new.dpv")), 108);
    EXPECT_EQ(save(path + "/new.dpv"), 200);
    ASSERT_EQ(mkfifo(folder.path("pipe").c_str(), 0600), 0);
    const Descriptor reader(open(folder.path("pipe").c_str(), O_RDONLY | O_NONBLOCK));
    EXPECT_EQ(save(folder.path("pipe")), 200);
    EXPECT_EQ(callNative("JniValidateDpvFile", {folder.path("pipe")}), "");
    EXPECT_EQ((FullDisk(), save(path)), 200);
    runWithEachCallFailing([&] { return save(path); },
                           [&](const std::string& call, const Java& result) {
                               EXPECT_EQ(result, 1002) << call;
                               EXPECT_EQ(contentOf(path), "old") << call;
                           });

    for (const std::string& content : {std::string("DPV\0short", 9), "DPVX" + std::string(60, '\0')})
        EXPECT_EQ(callNative("JniValidateDpvFile", {folder.write("bad.dpv", content)}), "");
    EXPECT_EQ(callNative("JniValidateDpvFile", {folder.path("none.dpv")}), "");
}
