// CTest runs this file on a simulated host: --net jni-params=10.73.0.1
// The network "jni-params" connects this host with the remote host of the tests (see docs/testing.md).
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <future>

#include "RmParams.h"
#include "RmStorage.h"
#include "boe.h"
#include "jni/info/tests/LongAccept.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/FullDisk.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/TestFolder.h"

class DriverParams : public LoadedJavaTest {
protected:
    // The last argument of many native methods says whether Java calls them on a new thread. It does not change their
    // results.
    static constexpr bool NEW_THREAD = true, ANY_THREAD = false;

    static constexpr int BRIDGE_EXCEPTION = 1002;  // the result of a native method if Java throws an exception
    static constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x77, 0, 1}};

    // Returns the Java object with the properties of a driver parameter. A global parameter is valid for all ports of
    // the host.
    static Java readParam(const char* name, HBA_NAME host, HBA_NAME port, bool isGlobal = false)
    {
        const char* const native = isGlobal ? "JniGetDriverParamsGlobal" : "JniGetDriverParams";
        const Java params = createObject("ArrayList");
        EXPECT_EQ(callNative(native, {host, port, params, NEW_THREAD}), RM_STATUS_OK);
        for (const Java& param : params.elements())
            if (param["driverParamName"] == name)
                return param;
        throw std::runtime_error(std::string("the driver has no parameter ") + name);
    }
    Java readValue(const char* name) const { return readParam(name, LOCAL_HOST, localPort)["driverParamValue"]; }

    static Java createParam(const char* name, int64_t value)
    {
        return createObject("DriverParam").set("driverParamName", name).set("driverParamValue", value);
    }

    const HBA_NAME localPort = wwpnOf(port(DIREZOV_G5));
    const TestFolder folder;
};

TEST_F(DriverParams, ReadsParametersAndHowToShowThem)
{
    // The first parameter that the management API returns is the log mask. Its activation and its flags are used below.
    constexpr size_t MAX_PARAMS = 160;
    std::vector<RM_DriverParam> records(MAX_PARAMS);
    auto count = uint32_t(records.size());
    ASSERT_EQ(RM_GetDriverParams(LOCAL_HOST, localPort, records.data(), &count), RM_STATUS_OK);
    const RM_DriverParam& logMask = records[0];

    // The front end shows the log mask as a hexadecimal number.
    constexpr int64_t VALUE = 0, DEFAULT = 0, LOWEST = 0, HIGHEST = 0xFFFFFFFF;
    constexpr bool IS_SWITCH = false, IS_HEXADECIMAL = true;
    EXPECT_EQ(readParam("log-verbose", LOCAL_HOST, localPort).lastArguments("setDriverParam"),
              (JavaList{"log-verbose", VALUE, DEFAULT, LOWEST, HIGHEST, logMask.activation, logMask.flags, IS_SWITCH,
                        IS_HEXADECIMAL, "Verbose logging bit-mask"}));

    // The front end shows this timeout as a decimal number, and "automap" as a switch.
    const Java timeout = readParam("nodev-tmo", LOCAL_HOST, localPort);
    EXPECT_EQ(timeout["defaultValue"], 30);
    EXPECT_EQ(timeout["highest"], 255);
    EXPECT_EQ(timeout["isBoolean"], 0);
    EXPECT_EQ(timeout["isHexadecimal"], false);
    EXPECT_EQ(readParam("automap", LOCAL_HOST, localPort)["isBoolean"], 1);

    // Parameters of a CIM host cannot be read.
    constexpr HBA_NAME CIM_HOST = {{HOST_CIM}};
    EXPECT_EQ(callNative("JniGetDriverParams", {CIM_HOST, localPort, createObject("ArrayList"), ANY_THREAD}),
              RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(DriverParams, ReadsLongListWithFullFields)
{
    constexpr size_t NAME_SIZE = 32, HELP_SIZE = 80;
    constexpr int PARAMS = 160, FIRST_PARAM_WITH_FULL_FIELDS = 4;
    const auto createRecord = [](std::string name, uint32_t highest, std::string help = "") {
        constexpr uint32_t LOWEST = 0, DEFAULT = 1, VALUE = 2;
        const std::string flags = "8001", activation = "8002";
        name.resize(NAME_SIZE);
        help.resize(HELP_SIZE);
        return formatHex(name) + formatWords({LOWEST, highest, DEFAULT, VALUE}) + flags + activation + formatHex(help);
    };

    // The parameters "ack0", "logerrors" and "automap" are switches. But "logerrors" and "automap" are numbers if their
    // highest value is 3. The names are compared without regard to capital letters.
    std::string records = createRecord("LogErrors", 3) + createRecord("automap", 3) +  // numbers
                          createRecord("logerrors", 1) + createRecord("ack0", 3);      // switches

    // The names and help texts of all other parameters fill their fields, without a terminating NUL.
    for (int i = FIRST_PARAM_WITH_FULL_FIELDS; i < PARAMS; ++i)
        records += createRecord(std::string(NAME_SIZE, 'n'), 9, std::string(HELP_SIZE, 'h'));
    const sim::TestAgent agent("jni-params=10.73.0.2");
    const std::string unusedWords = formatWords({0, 0});  // come before the first parameter in a reply
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::DRIVER_PARAMETERS, unusedWords + records));

    const Java params = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetDriverParams", {agent.host(), REMOTE_PORT, params, ANY_THREAD}), RM_STATUS_OK);
    ASSERT_EQ(params.size(), PARAMS);
    EXPECT_EQ(params[0]["isBoolean"], 0);
    EXPECT_EQ(params[1]["isBoolean"], 0);
    EXPECT_EQ(params[2]["isBoolean"], 1);
    EXPECT_EQ(params[3]["isBoolean"], 1);
    EXPECT_EQ(params[159].lastArguments("setDriverParam"),
              (JavaList{std::string(NAME_SIZE - 1, 'n'),     // the last byte of a field is ignored
                        2, 1, 0, 9,                          // value, default, lowest and highest value
                        0x8002, 0x8001,                      // activation, flags
                        0, false,                            // no switch, and no hexadecimal number
                        std::string(HELP_SIZE - 1, 'h')}));  // help text

    // The 320 parameters do not fit into the first buffer. The native requests them again, but a reply cannot contain
    // so many parameters.
    agent.replyNormally();  // also clears the list of received requests
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::DRIVER_PARAMETERS, unusedWords + records + records));
    EXPECT_EQ(callNative("JniGetDriverParams", {agent.host(), REMOTE_PORT, createObject("ArrayList"), ANY_THREAD}),
              RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(agent.receivedRequests().size(), 2u);
}

TEST_F(DriverParams, QueueDepthTakesEffectAtOnceWithNewerSoftware)
{
    // Find the first port of the remote host. The list contains a count, and two words for the name of each port.
    constexpr uint32_t MAX_PORTS = 32;
    const sim::TestAgent agent("jni-params=10.73.0.2");
    uint32_t list[1 + 2 * MAX_PORTS] = {MAX_PORTS};
    ASSERT_EQ(RM_GetAllNodeAddr(agent.host(), reinterpret_cast<RM_NodeAddrList*>(list)), RM_STATUS_OK);
    const HBA_NAME remotePort = reinterpret_cast<RM_NodeAddrList*>(list)->ports[0];

    // "activation" says when a change of the parameter takes effect. Read the global parameter, which is valid for all
    // ports of the host.
    const auto readActivation = [&] {
        return readParam("lun-queue-depth", agent.host(), remotePort, true)["activation"];
    };
    const Java defaultActivation = readActivation();
    EXPECT_NE(defaultActivation, PARAM_AT_ONCE);

    // A change takes effect at once if the first number of the remote version is greater than 11, and the second
    // greater than 5. A text of more than 20 bytes is ignored.
    const struct {
        std::string version;
        Java expectedActivation;
    } rows[] = {
        {"12.6.0.0", PARAM_AT_ONCE},
        {"12.6", PARAM_AT_ONCE},
        {"11.6.0.0", defaultActivation},
        {"12.5.9.9", defaultActivation},
        {"12.6.0.0.0.0.0.0.0.0.0", defaultActivation},
    };
    for (const auto& row : rows) {
        agent.sendOrder("adapterctl set 0 management-version " + row.version);
        EXPECT_EQ(readActivation(), row.expectedActivation) << "version " << row.version;
    }
}

TEST_F(DriverParams, SendsFlagsForTemporaryAndGlobalChanges)
{
    const struct {
        const char* title;
        bool isTemporary, isGlobal;
        int flags;                   // the argument of RM_SetDriverParam() for the same change
        RM_STATUS statusOnThisHost;  // the driver of this host cannot permanently change a parameter of a single port
    } rows[] = {
        {"permanent change for one port", false, false, SET_PARAM_PERMANENT, RM_STATUS_ERROR_NOT_SUPPORTED},
        {"permanent change for all ports", false, true, SET_PARAM_PERMANENT | SET_PARAM_GLOBAL, RM_STATUS_OK},
        {"temporary change for one port", true, false, 0, RM_STATUS_OK},
        {"temporary change for all ports", true, true, SET_PARAM_GLOBAL, RM_STATUS_OK},
    };
    const sim::TestAgent agent("jni-params=10.73.0.2");
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const int value = 250 + row.flags;  // a different value for each row: 250 to 253
        const Java change = createParam("nodev-tmo", value)
                                .set("driverParamTemporary", row.isTemporary)
                                .set("driverParamGlobal", row.isGlobal);

        // JniSetDriverParam() and RM_SetDriverParam() must send the same payload to a remote host.
        constexpr size_t HEADER_SIZE = 104;
        char assignment[32];
        sprintf(assignment, "nodev-tmo=0x%x", value);
        agent.replyNormally();  // clears the list of received requests
        callNative("JniSetDriverParam", {agent.host(), REMOTE_PORT, change, ANY_THREAD});
        RM_SetDriverParam(agent.host(), REMOTE_PORT, assignment, row.flags);
        const auto received = agent.receivedRequests();
        ASSERT_EQ(received.size(), 2u);
        EXPECT_EQ(received[0].substr(HEADER_SIZE), received[1].substr(HEADER_SIZE));

        // On this host, the parameter has the new value if the native succeeds. NEW_THREAD says that Java calls the
        // native on a new thread, which must not make a difference.
        EXPECT_EQ(callNative("JniSetDriverParam", {LOCAL_HOST, localPort, change, NEW_THREAD}), row.statusOnThisHost);
        EXPECT_EQ(readValue("nodev-tmo") == value, row.statusOnThisHost == RM_STATUS_OK)
            << "the value is " << readValue("nodev-tmo");
    }

    // Restore the value, because other tests read the same configuration file.
    RM_SetDriverParam(LOCAL_HOST, localPort, "nodev-tmo=30", SET_PARAM_PERMANENT | SET_PARAM_GLOBAL);
}

TEST_F(DriverParams, FailedChangeKeepsValue)
{
    constexpr int OLD_VALUE = 30, NEW_VALUE = 77, TEMPORARY = 0;
    const Java change = createParam("nodev-tmo", NEW_VALUE).set("driverParamTemporary", true);
    const auto setParam = [&] { return callNative("JniSetDriverParam", {LOCAL_HOST, localPort, change, ANY_THREAD}); };

    // Each call into Java throws an exception in turn. The parameter must keep its value.
    repeatWithEachJavaCallFailing(setParam, [&](const std::string& failedCall, const Java& result) {
        SCOPED_TRACE("exception in " + failedCall);
        EXPECT_EQ(result, BRIDGE_EXCEPTION);
        EXPECT_EQ(readValue("nodev-tmo"), OLD_VALUE);
    });

    // Each call to the driver fails in turn. The parameter must have the new value only if the native succeeds.
    const auto restoreOldValue = [&] { RM_SetDriverParam(LOCAL_HOST, localPort, "nodev-tmo=30", TEMPORARY); };
    const auto checkValue = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(readValue("nodev-tmo"), outcome.status == RM_STATUS_OK ? NEW_VALUE : OLD_VALUE);
    };
    sim::testWithEachCallFailing(
        {.prepare = restoreOldValue, .operation = [&] { return RM_STATUS(setParam().number()); }, .check = checkValue});
}

TEST_F(DriverParams, BatchJobAppliesSavedFile)
{
    // The user has selected two of four parameters. The long file name must not be truncated. The first text looks like
    // a format specifier, but must not change.
    const std::string path = folder.path(std::string(150, 'p') + ".dpv");
    const Java params = JavaList{
        createParam("nodev-tmo", 61).set("selected", true),
        createParam("topology", 2),
        createParam("log-verbose", 16).set("selected", true),
        createParam("automap", 0),
    };
    ASSERT_EQ(callNative("JniSaveDriverParameters", {path, "100%s", "a text that is too long", "third", params}),
              RM_STATUS_OK);

    // The file contains a header with texts at fixed offsets, and the selected parameters. Long texts are truncated.
    std::string header(64, '\0');
    const auto put = [&](size_t offset, const std::string& text) { header.replace(offset, text.size(), text); };
    put(0, "DPV");
    put(4, "100%s");
    put(20, "a text that is ");
    put(36, "third");
    put(56, "2");  // number of parameters
    EXPECT_EQ(readFileContent(path), header + "nodev-tmo=0x3d,log-verbose=0x10");
    EXPECT_EQ(callNative("JniValidateDpvFile", {path}), "100%s:::a text that is ")
        << "the native returns the first two texts";

    // Run a batch job with this file, for all ports of this host, and wait until the job is done.
    uint32_t job;
    std::promise<void> done;
    const BOE_BATCH_ARG allPorts = {
        .hbaAddress = localPort, .proxyAddress = LOCAL_HOST, .globalFlag = 1, .hostName = BOE_LOCAL_HOST};
    const auto onEvent = [](uint32_t, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD*, void* promise) {
        if (reason == BOE_CB_JOB_DONE)
            static_cast<std::promise<void>*>(promise)->set_value();
    };
    ASSERT_EQ(BOE_CreateBatchJob(BOE_JOB_DRIVER_PARAMS, path.c_str(), &job), BOE_RSLT_SUCCESS);
    BOE_RegisterCallBack(job, onEvent, &done);
    BOE_AddBatchArg(job, &allPorts);
    ASSERT_EQ(BOE_ExecuteBatchJob(job), BOE_RSLT_SUCCESS);
    done.get_future().wait();
    BOE_CloseBatchJob(job);

    // The selected parameters have the saved values. The parameter "topology" was not selected, and has not changed.
    EXPECT_EQ(readValue("nodev-tmo"), 61);
    EXPECT_EQ(readValue("log-verbose"), 16);
    EXPECT_EQ(readValue("topology"), 0);
}

TEST_F(DriverParams, FailedSaveKeepsExistingFile)
{
    const std::string path = folder.write("old.dpv", "old");
    const Java params = JavaList{createParam("nodev-tmo", 61).set("selected", true)};
    // "a", "b" and "c" are texts of the user, which do not matter here.
    const auto save = [&](const std::string& to) {
        return callNative("JniSaveDriverParameters", {to, "a", "b", "c", params});
    };

    // The folder does not exist, or is a file.
    EXPECT_EQ(save(folder.path("none/new.dpv")), RM_STATUS_ERROR_NO_ENTITY);
    EXPECT_EQ(save(path + "/new.dpv"), RM_STATUS_ERROR_OPENING_RESOURCE);

    // The path belongs to a pipe. The natives must neither replace the pipe nor wait for data from it.
    ASSERT_EQ(mkfifo(folder.path("pipe").c_str(), 0600), 0);
    const Descriptor reader(open(folder.path("pipe").c_str(), O_RDONLY | O_NONBLOCK));
    EXPECT_EQ(save(folder.path("pipe")), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(callNative("JniValidateDpvFile", {folder.path("pipe")}), "");

    {
        const FullDisk fullDisk;
        EXPECT_EQ(save(path), RM_STATUS_ERROR_OPENING_RESOURCE);
    }

    // Each call into Java throws an exception in turn. The native must fail, and must keep the old file.
    const auto expectFailureAndOldFile = [&](const std::string& failedCall, const Java& result) {
        SCOPED_TRACE("exception in " + failedCall);
        EXPECT_EQ(result, BRIDGE_EXCEPTION);
        EXPECT_EQ(readFileContent(path), "old");
    };
    repeatWithEachJavaCallFailing([&] { return save(path); }, expectFailureAndOldFile);

    // A file is not valid if it is too short, if it does not begin with "DPV" and a NUL, or if it does not exist.
    const std::string tooShort("DPV\0short", 9), differentFormat = "DPVX" + std::string(60, '\0');
    EXPECT_EQ(callNative("JniValidateDpvFile", {folder.write("bad.dpv", tooShort)}), "");
    EXPECT_EQ(callNative("JniValidateDpvFile", {folder.write("bad.dpv", differentFormat)}), "");
    EXPECT_EQ(callNative("JniValidateDpvFile", {folder.path("none.dpv")}), "");
}
