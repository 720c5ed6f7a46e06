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
    static constexpr int BRIDGE_EXCEPTION = 1002;  // the result of a native if Java throws an exception
    static constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x77, 0, 1}};

    static Java readParam(const char* name, HBA_NAME host, HBA_NAME port, bool isGlobal = false)
    {
        const Java allPorts = createObject("ArrayList");
        EXPECT_EQ(
            callNative(isGlobal ? "JniGetDriverParamsGlobal" : "JniGetDriverParams", {host, port, allPorts, true}),
            RM_STATUS_OK);
        for (const Java& entry : allPorts.elements())
            if (entry["driverParamName"] == name)
                return entry;
        throw std::runtime_error(name);
    }
    Java readValue(const char* name) const { return readParam(name, LOCAL_HOST, localPort)["driverParamValue"]; }

    static Java createParam(const char* name, int64_t value)
    {
        return createObject("DriverParam").set("driverParamName", name).set("driverParamValue", value);
    }

    const HBA_NAME localPort = wwpnOf(port(0xE200));
    const TestFolder folder;
};

TEST_F(DriverParams, ReadsValuesAndDisplayOfParameters)
{
    std::vector<RM_DriverParam> records(160);
    uint32_t count = 160;
    ASSERT_EQ(RM_GetDriverParams(LOCAL_HOST, localPort, records.data(), &count), RM_STATUS_OK);

    // The log mask is shown as a hexadecimal number, the timeout as a decimal number, and automap as a switch.
    const auto& verbose = records[0];
    EXPECT_EQ(readParam("log-verbose", LOCAL_HOST, localPort).lastArguments("setDriverParam"),
              (JavaList{"log-verbose", 0, 0, 0, int64_t{0xFFFFFFFF}, verbose.activation, verbose.flags, 0, true,
                        "Verbose logging bit-mask"}));
    const Java timeout = readParam("nodev-tmo", LOCAL_HOST, localPort);
    EXPECT_EQ(
        Java(JavaList{timeout["defaultValue"], timeout["highest"], timeout["isBoolean"], timeout["isHexadecimal"]}),
        (JavaList{30, 255, 0, false}));
    EXPECT_EQ(readParam("automap", LOCAL_HOST, localPort)["isBoolean"], 1);
    EXPECT_EQ(callNative("JniGetDriverParams", {HBA_NAME{{HOST_CIM}}, localPort, createObject("ArrayList"), false}),
              RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(DriverParams, ReadsLongListWithFullFields)
{
    // Create 160 records. Some parameters are switches, unless their highest value is 3. The name and the help text of
    // most records fill their fields, without a terminating NUL.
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

    const Java allPorts = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetDriverParams", {agent.host(), REMOTE_PORT, allPorts, false}), RM_STATUS_OK);
    ASSERT_EQ(allPorts.size(), 160);
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(allPorts[i]["isBoolean"], int(i >= 2)) << i;
    EXPECT_EQ(allPorts[159].lastArguments("setDriverParam"),
              (JavaList{std::string(31, 'n'), 2, 1, 0, 9, 0x8002, 0x8001, 0, false, std::string(79, 'h')}));

    // If the host has 320 parameters, the native repeats the request, although they do not fit into a reply.
    agent.sendOrder("normal");
    agent.sendOrder(formatAcceptOrder("107", "00000000 00000000" + records + records));
    EXPECT_EQ(callNative("JniGetDriverParams", {agent.host(), REMOTE_PORT, createObject("ArrayList"), false}),
              RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(agent.receivedRequests().size(), 2u);
}

TEST_F(DriverParams, QueueDepthTakesEffectAtOnceWithNewerSoftware)
{
    const sim::TestAgent agent("jni-params=10.73.0.2");
    uint32_t list[1 + 2 * 32] = {32};
    ASSERT_EQ(RM_GetAllNodeAddr(agent.host(), reinterpret_cast<RM_NodeAddrList*>(list)), RM_STATUS_OK);
    const HBA_NAME remotePort = reinterpret_cast<RM_NodeAddrList*>(list)->ports[0];
    const Java defaultActivation = readParam("lun-queue-depth", agent.host(), remotePort, true)["activation"];
    EXPECT_NE(defaultActivation, PARAM_AT_ONCE);

    // The host needs at least version 12.6 of the management software. A text of more than 20 bytes counts as no
    // version.
    const std::pair<std::string, Java> CASES[] = {{"12.6.0.0", PARAM_AT_ONCE},
                                                  {"12.6", PARAM_AT_ONCE},
                                                  {"11.6.0.0", defaultActivation},
                                                  {"12.5.9.9", defaultActivation},
                                                  {"12.6.0.0.0.0.0.0.0.0.0", defaultActivation}};
    for (const auto& [version, activation] : CASES) {
        agent.sendOrder("adapterctl set 0 management-version " + version);
        EXPECT_EQ(readParam("lun-queue-depth", agent.host(), remotePort, true)["activation"], activation) << version;
    }
}

TEST_F(DriverParams, SendsFlagsForTemporaryAndGlobalChanges)
{
    const sim::TestAgent agent("jni-params=10.73.0.2");
    for (const bool isTemporary : {false, true}) {
        for (const bool isGlobal : {false, true}) {
            const int flags = (isTemporary ? 0 : SET_PARAM_PERMANENT) + (isGlobal ? SET_PARAM_GLOBAL : 0);
            const int value = 250 + flags;
            const Java change = createParam("nodev-tmo", value)
                                    .set("driverParamTemporary", isTemporary)
                                    .set("driverParamGlobal", isGlobal);

            // The native sends the same request as the management API.
            constexpr size_t HEADER_SIZE = 104;
            char request[32];
            sprintf(request, "nodev-tmo=0x%x", value);
            agent.sendOrder("normal");
            callNative("JniSetDriverParam", {agent.host(), REMOTE_PORT, change, false});
            RM_SetDriverParam(agent.host(), REMOTE_PORT, request, flags);
            const auto received = agent.receivedRequests();
            ASSERT_EQ(received.size(), 2u);
            EXPECT_EQ(received[0].substr(HEADER_SIZE), received[1].substr(HEADER_SIZE)) << flags;

            // The driver of this host cannot permanently change a parameter of a single port.
            const bool isRefused = !isTemporary && !isGlobal;
            EXPECT_EQ(callNative("JniSetDriverParam", {LOCAL_HOST, localPort, change, true}),
                      isRefused ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_OK)
                << flags;
            EXPECT_EQ(readValue("nodev-tmo") == value, !isRefused) << flags;
        }
    }
    // Restore the value, because other tests read the same configuration file.
    RM_SetDriverParam(LOCAL_HOST, localPort, "nodev-tmo=30", SET_PARAM_PERMANENT | SET_PARAM_GLOBAL);
}

TEST_F(DriverParams, FailedChangeKeepsValue)
{
    const Java change = createParam("nodev-tmo", 77).set("driverParamTemporary", true);
    const auto set = [&] { return callNative("JniSetDriverParam", {LOCAL_HOST, localPort, change, false}); };
    constexpr int TEMPORARY = 0;
    runWithEachCallFailing(set, [&](const std::string& call, const Java& result) {
        EXPECT_EQ(result, BRIDGE_EXCEPTION) << call;
        EXPECT_EQ(readValue("nodev-tmo"), 30) << call;
    });
    sim::testWithEachCallFailing(
        {.prepare = [&] { RM_SetDriverParam(LOCAL_HOST, localPort, "nodev-tmo=30", TEMPORARY); },
         .operation = [&] { return RM_STATUS(set().number()); },
         .check = [&](const sim::Outcome& outcome) { EXPECT_EQ(readValue("nodev-tmo"), outcome.status ? 30 : 77); }});
}

TEST_F(DriverParams, BatchJobAppliesSavedFile)
{
    const std::string path = folder.path(std::string(150, 'p') + ".dpv");
    const Java selectedParams =
        JavaList{createParam("nodev-tmo", 61).set("selected", true), createParam("topology", 2),
                 createParam("log-verbose", 16).set("selected", true), createParam("automap", 0)};
    ASSERT_EQ(
        callNative("JniSaveDriverParameters", {path, "100%s", "a text that is too long", "third", selectedParams}),
        RM_STATUS_OK);

    // The file contains a header with texts at fixed offsets, and the selected parameters. Long texts are truncated.
    std::string header(64, '\0');
    for (const auto& [place, text] :
         std::map<size_t, std::string>{{0, "DPV"}, {4, "100%s"}, {20, "a text that is "}, {36, "third"}, {56, "2"}})
        header.replace(place, text.size(), text);
    EXPECT_EQ(contentOf(path), header + "nodev-tmo=0x3d,log-verbose=0x10");
    EXPECT_EQ(callNative("JniValidateDpvFile", {path}), "100%s:::a text that is ");

    // Run a batch job with this file.
    uint32_t job;
    std::promise<void> done;
    const BOE_BATCH_ARG allPorts = {localPort, LOCAL_HOST, 1, BOE_LOCAL_HOST};
    ASSERT_EQ(BOE_CreateBatchJob(BOE_JOB_DRIVER_PARAMS, path.c_str(), &job), BOE_RSLT_SUCCESS);
    const auto onEvent = [](uint32_t, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD*, void* promise) {
        if (reason == BOE_CB_JOB_DONE)
            static_cast<std::promise<void>*>(promise)->set_value();
    };
    BOE_RegisterCallBack(job, onEvent, &done);
    BOE_AddBatchArg(job, &allPorts);
    ASSERT_EQ(BOE_ExecuteBatchJob(job), BOE_RSLT_SUCCESS);
    done.get_future().wait();
    BOE_CloseBatchJob(job);
    EXPECT_EQ(Java(JavaList{readValue("nodev-tmo"), readValue("log-verbose"), readValue("topology")}),
              (JavaList{61, 16, 0}));
}

TEST_F(DriverParams, FailedSaveKeepsExistingFile)
{
    const std::string path = folder.write("old.dpv", "old");
    const Java selectedParams = JavaList{createParam("nodev-tmo", 61).set("selected", true)};
    const auto save = [&](const std::string& to) {
        return callNative("JniSaveDriverParameters", {to, "a", "b", "c", selectedParams});
    };

    // Files that cannot be created: in a missing folder, below a file, in place of a pipe, and on a full disk
    EXPECT_EQ(save(folder.path("none/new.dpv")), RM_STATUS_ERROR_NO_ENTITY);
    EXPECT_EQ(save(path + "/new.dpv"), RM_STATUS_ERROR_OPENING_RESOURCE);
    ASSERT_EQ(mkfifo(folder.path("pipe").c_str(), 0600), 0);
    const Descriptor reader(open(folder.path("pipe").c_str(), O_RDONLY | O_NONBLOCK));
    EXPECT_EQ(save(folder.path("pipe")), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(callNative("JniValidateDpvFile", {folder.path("pipe")}), "");
    EXPECT_EQ((FullDisk(), save(path)), 200);
    runWithEachCallFailing([&] { return save(path); },
                           [&](const std::string& call, const Java& result) {
                               EXPECT_EQ(result, BRIDGE_EXCEPTION) << call;
                               EXPECT_EQ(contentOf(path), "old") << call;
                           });

    // Files that are too short, have a different format, or do not exist
    for (const std::string& content : {std::string("DPV\0short", 9), "DPVX" + std::string(60, '\0')})
        EXPECT_EQ(callNative("JniValidateDpvFile", {folder.write("bad.dpv", content)}), "");
    EXPECT_EQ(callNative("JniValidateDpvFile", {folder.path("none.dpv")}), "");
}
