// Tests the calls to the management service while the service works, is busy, fails, or does not exist.
// ./test.sh tsan also runs this file, to find data races.
#include "rmapi/cna/mal/Mal.h"

#include <gmock/gmock.h>

#include <cstring>
#include <future>
#include <string>
#include <vector>

#include "common/Log.h"
#include "simulation/testing/TestService.h"

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr char TARGET[] = "Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/Target5";

// A status and two codes that the simulated service returns in these tests. The library does not interpret them.
constexpr uint32_t SERVICE_FAILURE = 1;
constexpr int32_t FIRST_SERVICE_CODE = 21, SECOND_SERVICE_CODE = 50;

// The last parameter of MAL_do_action(): whether it returns the service's own status after a failure.
constexpr int32_t CONVERT_STATUS = 0, KEEP_SERVICE_STATUS = 1;

int32_t findTag(int32_t parent, const char* name, MalLookup kind)
{
    int32_t tag = 0;
    EXPECT_EQ(MAL_get_node_tag(parent, name, &tag, kind), RM_STATUS_OK) << name;
    return tag;
}

// The status of each call, with the name of the call.
using Statuses = std::vector<std::pair<std::string, RM_STATUS>>;

// run() calls the functions of Mal.h that use the service, for a port of the older adapter. The members contain the
// parameters and the results of these calls.
struct AllCalls {
    explicit AllCalls(TestService& service)
        : controller(service.tag(converged::OLDER_ADAPTER)),
          port(service.tag(converged::PORT)),
          throttleProperty(findTag(port, "TxThrottle", MAL_PROPERTY)),
          dumpAction(findTag(port, "DumpTransceiverData", MAL_ACTION))
    {
    }

    // The tags of two nodes, of the property "TxThrottle", and of the action "DumpTransceiverData".
    const int32_t controller, port, throttleProperty, dumpAction;
    int32_t foundTag = OLD_TAG;
    uint32_t nicNumbers[MAL_MAX_INSTANCES] = {};
    uint32_t nicCount = MAL_MAX_INSTANCES;
    char propertyValue[256] = "unread";
    static constexpr int32_t OLD_TAG = -5;
    MAL_ActionParams params{{"A2"}};
    MAL_ActionResult result{.value = 77};
    int32_t lastStatusCode = 5;
    char lastStatusText[MAL_STATUS_TEXT_SIZE] = "";
    char serviceVersion[256] = "unread", hierarchyVersion[256] = "unread";

    Statuses run()
    {
        return {{"find", MAL_get_node_tag(port, "TxThrottle", &foundTag, MAL_PROPERTY)},
                {"list", MAL_get_valid_instances(controller, "NICPhysicalHBA", nicNumbers, &nicCount)},
                {"get", MAL_get_property_val(port, throttleProperty, propertyValue, sizeof propertyValue)},
                {"set", MAL_set_property_val(port, throttleProperty, "12", 2)},
                {"refresh", MAL_refresh_group(port)},
                {"do", MAL_do_action(port, dumpAction, &params, &result, CONVERT_STATUS)},
                {"do and keep service status", MAL_do_action(port, dumpAction, &params, &result, KEEP_SERVICE_STATUS)},
                {"do with last status",
                 MAL_do_action_with_status(port, dumpAction, &params, &result, &lastStatusCode, lastStatusText)},
                {"start", MAL_DIZA_Init(serviceVersion, hierarchyVersion)},
                {"stop", MAL_DIZA_Exit()}};
    }
};

class MalTest : public testing::Test {
protected:
    MalTest()
    {
        LogFp = open_memstream(&m_log, &m_logSize);
        Options.traceFlags = TRACE_MAL;
    }
    ~MalTest() override
    {
        Options.traceFlags = 0;
        fclose(std::exchange(LogFp, m_formerLog));
        free(m_log);
    }

    std::string readLog()
    {
        fflush(LogFp);
        return {m_log, m_logSize};
    }

    TestService service;
    AllCalls calls{service};

private:
    FILE* m_formerLog = LogFp;
    char* m_log = nullptr;
    size_t m_logSize = 0;
};

}  // namespace

TEST_F(MalTest, CallsReturnTheValuesOfTheService)
{
    // calls.run() calls functions of the library that use the service, and returns the status of each call.
    EXPECT_EQ(calls.run(), (Statuses{{"find", RM_STATUS_OK},
                                     {"list", RM_STATUS_OK},
                                     {"get", RM_STATUS_OK},
                                     {"set", RM_STATUS_OK},
                                     {"refresh", RM_STATUS_OK},
                                     {"do", RM_STATUS_OK},
                                     {"do and keep service status", RM_STATUS_OK},
                                     {"do with last status", RM_STATUS_OK},
                                     {"start", RM_STATUS_OK},
                                     {"stop", RM_STATUS_OK}}));

    // The first call has found the property "TxThrottle" of the port. The second call has listed the three NIC
    // functions of the adapter. The last of them has the number 4.
    EXPECT_EQ(calls.foundTag, calls.throttleProperty);
    EXPECT_EQ(calls.nicCount, 3u);
    EXPECT_EQ(calls.nicNumbers[2], 4u);

    // The calls have read the old value of the property, which is 1, and then written 12. They have refreshed the node
    // of the port once.
    EXPECT_STREQ(calls.propertyValue, "1");
    EXPECT_EQ(service.at(converged::PORT).text("TxThrottle"), "12");
    EXPECT_EQ(std::ranges::count(service.calls(), sim::Call{"refresh PortDiscoveryAndConfiguration0"}), 1);

    // The action has succeeded. The service has recorded the result of the action, the data of a transceiver, as a
    // text.
    EXPECT_EQ(calls.result.value, 0);
    EXPECT_EQ(calls.lastStatusCode, 0);
    EXPECT_THAT(calls.lastStatusText, testing::StartsWith("A2000000 A2000001 "));

    EXPECT_STREQ(calls.serviceVersion, "10.6.231.0");
    EXPECT_STREQ(calls.hierarchyVersion, "4.2.17");
}

TEST_F(MalTest, MostCallsDistinguishABusyAdapterFromOtherFailures)
{
    // The adapter is busy during all calls. calls.run() returns the status of each call.
    service.injectFault({.status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(calls.run(), (Statuses{{"find", RM_STATUS_ERROR_MAL},
                                     {"list", RM_STATUS_ERROR_MAL},
                                     {"get", RM_STATUS_ERROR_HBA_BUSY},
                                     {"set", RM_STATUS_ERROR_HBA_BUSY},
                                     {"refresh", RM_STATUS_ERROR_HBA_BUSY},
                                     {"do", RM_STATUS_ERROR_HBA_BUSY},
                                     {"do and keep service status", RM_STATUS_ERROR_HBA_BUSY},
                                     {"do with last status", RM_STATUS_ERROR_HBA_BUSY},
                                     {"start", RM_STATUS_ERROR_HBA_BUSY},
                                     {"stop", RM_STATUS_ERROR_MAL}}));

    // Now the service returns SERVICE_FAILURE for all calls, and records FIRST_SERVICE_CODE as the reason. Two
    // functions return this status unchanged, and all others convert it to RM_STATUS_ERROR_MAL.
    service.removeAllFaults();
    service.injectFault({.status = SERVICE_FAILURE, .code = FIRST_SERVICE_CODE});
    EXPECT_EQ(calls.run(), (Statuses{{"find", RM_STATUS_ERROR_MAL},
                                     {"list", RM_STATUS_ERROR_MAL},
                                     {"get", RM_STATUS_ERROR_MAL},
                                     {"set", RM_STATUS_ERROR_MAL},
                                     {"refresh", RM_STATUS_ERROR_MAL},
                                     {"do", RM_STATUS_ERROR_MAL},
                                     {"do and keep service status", SERVICE_FAILURE},
                                     {"do with last status", SERVICE_FAILURE},
                                     {"start", RM_STATUS_ERROR_MAL},
                                     {"stop", RM_STATUS_ERROR_MAL}}));
    EXPECT_EQ(calls.lastStatusCode, FIRST_SERVICE_CODE) << "\"do with last status\" must read the reason";
}

TEST_F(MalTest, CallsWriteNoResultsIfThereIsNoService)
{
    // calls.run() calls the functions that use the service. If there is no service, its status is MAL_VERSION_MISMATCH,
    // which most functions convert to RM_STATUS_ERROR_MAL.
    setMalService(nullptr);

    EXPECT_EQ(calls.run(), (Statuses{{"find", RM_STATUS_ERROR_MAL},
                                     {"list", RM_STATUS_ERROR_MAL},
                                     {"get", RM_STATUS_ERROR_MAL},
                                     {"set", RM_STATUS_ERROR_MAL},
                                     {"refresh", RM_STATUS_ERROR_MAL},
                                     {"do", RM_STATUS_ERROR_MAL},
                                     {"do and keep service status", MAL_VERSION_MISMATCH},
                                     {"do with last status", MAL_VERSION_MISMATCH},
                                     {"start", RM_STATUS_ERROR_MAL},
                                     {"stop", RM_STATUS_ERROR_MAL}}));

    // The members of `calls` still have their initial values. Only `lastStatusCode` has changed: it says that there is
    // no code.
    EXPECT_EQ(calls.foundTag, AllCalls::OLD_TAG);
    EXPECT_EQ(calls.nicCount, MAL_MAX_INSTANCES);
    EXPECT_STREQ(calls.propertyValue, "unread");
    EXPECT_EQ(calls.lastStatusCode, -1);  // MAL_NO_CODE, whose number must not change
    EXPECT_STREQ(calls.serviceVersion, "unread");

    // Two functions that calls.run() does not call also fail.
    EXPECT_EQ(MAL_get_last_status(&calls.lastStatusCode, calls.lastStatusText), MAL_VERSION_MISMATCH);
    MalActionDescription description;
    EXPECT_EQ(malDescribeAction(calls.port, calls.dumpAction, description), RM_STATUS_ERROR_NOT_SUPPORTED);

    // The log shows the first call, which searches the property "TxThrottle". Type 2 is MAL_PROPERTY, and status 2 is
    // MAL_VERSION_MISMATCH.
    EXPECT_THAT(readLog(), HasSubstr(", name=TxThrottle, type=2: ERROR: status=2\n"));
}

TEST_F(MalTest, TracesShowEachCallAndItsResult)
{
    // calls.run() calls functions that use the service, and runs an action three times. The third time, the action
    // fails, and its trace also contains the code and the text that the service has recorded.
    service.injectFault(
        {.verb = "do", .skip = 2, .times = 1, .code = FIRST_SERVICE_CODE, .text = "a target with this name exists"});
    calls.run();

    // Type 2 is MAL_PROPERTY, and the code 21 is FIRST_SERVICE_CODE.
    const std::string port = std::to_string(calls.port), throttle = std::to_string(calls.throttleProperty);
    for (const std::string& line : std::vector<std::string>{
             "get_node_tag:     parent=" + port + ", name=TxThrottle, type=2: tag=" + throttle + "\n",
             "get_valid_inst:   parent=" + std::to_string(calls.controller) + ", name=NICPhysicalHBA:  count=3\n",
             "get_property_val: parent=" + port + ", tag=" + throttle + ":  val=1\n",
             "set_property_val: parent=" + port + ", tag=" + throttle + ", val=12, len=2:  OK\n",
             "refresh_group:    group=" + port + ": OK\n",
             "do_action:        parent=" + port + ", action=" + std::to_string(calls.dumpAction) +
                 ":  \n  params[0]: A2\nOK\n",
             "  DIZA_get_last_status: OK\n  status_code = 21\n  status_string = a target with this name exists\n"})
        EXPECT_THAT(readLog(), HasSubstr(line));

    // All parameters of an action are so long that its trace is cut. The service refuses such parameters, so the action
    // fails, and the trace of the last status follows.
    constexpr size_t LINE_END = 1, MAX_TRACE_LENGTH = 511;
    for (char(&text)[256] : calls.params.texts)
        memset(text, 'x', sizeof text - 1);
    const size_t traceStart = readLog().size() + LINE_END;  // the log has a line end before each trace
    MAL_do_action(calls.port, calls.dumpAction, &calls.params, &calls.result, CONVERT_STATUS);
    const size_t nextTrace = readLog().find("\nget_last_status", traceStart);
    EXPECT_EQ(nextTrace - traceStart, MAX_TRACE_LENGTH);
}

TEST_F(MalTest, TracesNeverContainSecrets)
{
    const int32_t node = service.at(TARGET).at("TargetLoginOptions/Authentication").tag();
    const int32_t secret = findTag(node, "TargetSecret", MAL_PROPERTY);
    const int32_t chap = findTag(node, "ConfigureCHAP", MAL_ACTION);

    // Read and write a secret property.
    MAL_get_property_val(node, secret, calls.propertyValue, sizeof calls.propertyValue);
    EXPECT_STREQ(calls.propertyValue, "archive-secret");
    MAL_set_property_val(node, secret, "hidden-before", strlen("hidden-before"));

    // Run an action whose third and fifth parameters are secrets.
    const MAL_ActionParams params{{"Mutual CHAP", "alice", "hidden-first", "bob", "hidden-second"}};
    MAL_do_action(node, chap, &params, &calls.result, CONVERT_STATUS);
    MAL_do_action_with_status(node, chap, &params, &calls.result, &calls.lastStatusCode, calls.lastStatusText);

    // Each character of a secret is replaced by an asterisk. The trace numbers the parameters from 0.
    EXPECT_THAT(readLog(), HasSubstr("val=**************\n"));
    EXPECT_THAT(readLog(), HasSubstr("  params[1]: alice\n  params[2]: ************\n  params[3]: bob\n"));
    EXPECT_THAT(readLog(), Not(HasSubstr("hidden")));
    EXPECT_THAT(readLog(), Not(HasSubstr("archive-secret")));
}

TEST_F(MalTest, TheSimulatedServiceRefusesWrongRequests)
{
    // Other tests check that the library passes the right names, tags and values to the service. This only works if the
    // simulated service refuses wrong names, tags and values.
    const int32_t port = calls.port, otherPort = service.tag(converged::SECOND_PORT);

    const struct {
        const char* fault;
        const char* name;
        MalLookup kind;
    } lookups[] = {
        {"wrong letters", "txthrottle", MAL_PROPERTY}, {"a property, not a node", "TxThrottle", MAL_CHILD},
        {"a node, not an action", "LLDP", MAL_ACTION}, {"a hidden node", ".LinkPartner", MAL_PATH},
        {"not a direct child", "DCBX/PFC", MAL_CHILD}, {"an action of another node", "Login", MAL_ACTION},
    };
    for (const auto& row : lookups)
        EXPECT_EQ(MAL_get_node_tag(port, row.name, &calls.foundTag, row.kind), RM_STATUS_ERROR_MAL) << row.fault;

    // The tag belongs to a property of the first port, and not of the second port.
    EXPECT_EQ(MAL_get_property_val(otherPort, calls.throttleProperty, calls.propertyValue, sizeof calls.propertyValue),
              RM_STATUS_ERROR_MAL);

    // The name of a port is read-only, and the largest value of "TxThrottle" (`calls.throttleProperty`) is 63.
    const int32_t portName = findTag(port, "PortName", MAL_PROPERTY);
    EXPECT_EQ(MAL_set_property_val(port, portName, "7", 1), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(MAL_set_property_val(port, calls.throttleProperty, "64", 2), RM_STATUS_ERROR_MAL);

    // The action `calls.dumpAction` needs one parameter: "A0" or "A2". The byte 0xFF means that the caller omits the
    // parameter.
    const std::pair<const char*, MAL_ActionParams> invalidParameters[] = {
        {"empty", {{""}}}, {"omitted", {{"\xFF"}}}, {"unknown", {{"A1"}}}, {"too many", {{"A0", "more"}}}};
    for (const auto& [fault, params] : invalidParameters)
        EXPECT_EQ(MAL_do_action(port, calls.dumpAction, &params, &calls.result, CONVERT_STATUS), RM_STATUS_ERROR_MAL)
            << fault;
}

TEST_F(MalTest, EachThreadHasItsOwnLastStatusAndDelay)
{
    using namespace std::chrono_literals;

    // Another thread requests a refresh, for which the service needs two minutes. After the refresh, the other thread
    // reads the code that the service has recorded.
    service.injectFault({.verb = "refresh", .code = SECOND_SERVICE_CODE, .delayMs = 120'000});
    auto slowCall = std::async(std::launch::async, [&] {
        int32_t code = 0;
        char text[MAL_STATUS_TEXT_SIZE];
        MAL_refresh_group(calls.port);
        MAL_get_last_status(&code, text);
        return code;
    });
    while (!std::ranges::count(service.calls(), sim::Call{"refresh PortDiscoveryAndConfiguration0"}))
        std::this_thread::yield();

    // Meanwhile, the thread of the test can run an action.
    EXPECT_EQ(MAL_do_action(calls.port, calls.dumpAction, &calls.params, &calls.result, CONVERT_STATUS), RM_STATUS_OK);
    EXPECT_EQ(slowCall.wait_for(0s), std::future_status::timeout);

    // Each thread reads the code of its own last call.
    service.removeAllFaults();  // ends the delay
    EXPECT_EQ(slowCall.get(), SECOND_SERVICE_CODE);
    MAL_get_last_status(&calls.lastStatusCode, calls.lastStatusText);
    EXPECT_EQ(calls.lastStatusCode, 0);
}
