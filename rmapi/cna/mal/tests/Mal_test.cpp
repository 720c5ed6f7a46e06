// The primitives, with a service that is absent, busy or answering.
// run: threads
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

int32_t lookUp(int32_t parent, const char* name, MalLookup kind)
{
    int32_t tag = 0;
    EXPECT_EQ(MAL_get_node_tag(parent, name, &tag, kind), 0u) << name;
    return tag;
}

// One call of each primitive with its outcome.
struct Outcomes {
    explicit Outcomes(TestService& service)
        : controller(service.tag(converged::OLDER_ADAPTER)),
          port(service.tag(converged::PORT)),
          throttle(lookUp(port, "TxThrottle", MAL_PROPERTY)),
          dump(lookUp(port, "DumpTransceiverData", MAL_ACTION))
    {
    }

    const int32_t controller, port, throttle, dump;
    int32_t tag = -5;
    uint32_t instances[MAL_MAX_INSTANCES] = {};
    uint32_t count = MAL_MAX_INSTANCES;
    char value[256] = "unread";
    MAL_ActionParams params{{"A2"}};
    MAL_ActionResult result{.value = 77};
    int32_t code = 5;
    char text[MAL_STATUS_TEXT_SIZE] = "";
    char serviceVersion[256] = "unread", hierarchyVersion[256] = "unread";

    std::vector<RM_STATUS> run()
    {
        return {MAL_get_node_tag(port, "TxThrottle", &tag, MAL_PROPERTY),
                MAL_get_valid_instances(controller, "NICPhysicalHBA", instances, &count),
                MAL_get_property_val(port, throttle, value, sizeof value),
                MAL_set_property_val(port, throttle, "12", 2),
                MAL_refresh_group(port),
                MAL_do_action(port, dump, &params, &result, 0),
                MAL_do_action(port, dump, &params, &result, 1),
                MAL_do_action_with_status(port, dump, &params, &result, &code, text),
                MAL_DIZA_Init(serviceVersion, hierarchyVersion),
                MAL_DIZA_Exit()};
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

    std::string log()
    {
        fflush(LogFp);
        return {m_log, m_logSize};
    }

    TestService service;
    Outcomes outcomes{service};

private:
    FILE* m_formerLog = LogFp;
    char* m_log = nullptr;
    size_t m_logSize = 0;
};

using Statuses = std::vector<RM_STATUS>;

}  // namespace

TEST_F(MalTest, AServiceThatAnswers)
{
    EXPECT_EQ(outcomes.run(), Statuses(10, RM_STATUS_OK));
    EXPECT_EQ(outcomes.tag, outcomes.throttle);
    EXPECT_EQ(outcomes.count, 3u);
    EXPECT_EQ(outcomes.instances[2], 4u);
    EXPECT_STREQ(outcomes.value, "1");
    EXPECT_EQ(service.at(converged::PORT).text("TxThrottle"), "12");
    EXPECT_EQ(std::ranges::count(service.calls(), sim::Call{"refresh PortDiscoveryAndConfiguration0"}), 1);
    EXPECT_EQ(outcomes.result.value, 0);
    EXPECT_EQ(outcomes.code, 0);
    EXPECT_THAT(outcomes.text, testing::StartsWith("A2000000 A2000001 "));
    EXPECT_STREQ(outcomes.serviceVersion, "10.6.231.0");
    EXPECT_STREQ(outcomes.hierarchyVersion, "4.2.17");
}

TEST_F(MalTest, ABusyAdapterIsToldFromOtherFailures)
{
    constexpr uint32_t FAILED = 1;
    service.injectFault({.status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(outcomes.run(), (Statuses{114, 114, 64, 64, 64, 64, 64, 64, 64, 114}));
    service.removeAllFaults();
    service.injectFault({.status = FAILED, .code = 21});
    EXPECT_EQ(outcomes.run(), (Statuses{114, 114, 114, 114, 114, 114, FAILED, FAILED, 114, 114}));
    EXPECT_EQ(outcomes.code, 21);
}

TEST_F(MalTest, WithoutAServiceNothingIsWritten)
{
    setMalService(nullptr);
    EXPECT_EQ(outcomes.run(), (Statuses{114, 114, 114, 114, 114, 114, 2, 2, 114, 114}));
    EXPECT_EQ(outcomes.tag, -5);
    EXPECT_EQ(outcomes.count, MAL_MAX_INSTANCES);
    EXPECT_STREQ(outcomes.value, "unread");
    EXPECT_EQ(outcomes.code, -1);
    EXPECT_STREQ(outcomes.serviceVersion, "unread");
    EXPECT_EQ(MAL_get_last_status(&outcomes.code, outcomes.text), MAL_VERSION_MISMATCH);
    MalActionDescription description;
    EXPECT_EQ(malDescribeAction(outcomes.port, outcomes.dump, description), 2u);
    EXPECT_THAT(log(), HasSubstr(", name=TxThrottle, type=2: ERROR: status=2\n"));
}

TEST_F(MalTest, TracesTellTheCallAndItsOutcome)
{
    service.injectFault({.verb = "do", .skip = 2, .times = 1, .code = 21, .text = "a target with this name exists"});
    outcomes.run();
    const std::string port = std::to_string(outcomes.port), throttle = std::to_string(outcomes.throttle);
    for (const std::string& line : std::vector<std::string>{
             "get_node_tag:     parent=" + port + ", name=TxThrottle, type=2: tag=" + throttle + "\n",
             "get_valid_inst:   parent=" + std::to_string(outcomes.controller) + ", name=NICPhysicalHBA:  count=3\n",
             "get_property_val: parent=" + port + ", tag=" + throttle + ":  val=1\n",
             "set_property_val: parent=" + port + ", tag=" + throttle + ", val=12, len=2:  OK\n",
             "refresh_group:    group=" + port + ": OK\n",
             "do_action:        parent=" + port + ", action=" + std::to_string(outcomes.dump) +
                 ":  \n  params[0]: A2\nOK\n",
             "  DIZA_get_last_status: OK\n  status_code = 21\n  status_string = a target with this name exists\n"})
        EXPECT_THAT(log(), HasSubstr(line));

    for (char(&text)[256] : outcomes.params.texts)
        memset(text, 'x', sizeof text - 1);
    const size_t before = log().size();
    MAL_do_action(outcomes.port, outcomes.dump, &outcomes.params, &outcomes.result, 0);
    EXPECT_EQ(log().find("\nget_last_status", before) - before, 1 + 511u);  // a line end and what fits
}

TEST_F(MalTest, SecretsAreMaskedWhereverTheyTravel)
{
    const int32_t node = service.at(TARGET).at("TargetLoginOptions/Authentication").tag();
    const int32_t secret = lookUp(node, "TargetSecret", MAL_PROPERTY), chap = lookUp(node, "ConfigureCHAP", MAL_ACTION);
    MAL_get_property_val(node, secret, outcomes.value, sizeof outcomes.value);
    EXPECT_STREQ(outcomes.value, "archive-secret");
    MAL_set_property_val(node, secret, "hidden-before", 13);

    const MAL_ActionParams params{{"Mutual CHAP", "alice", "hidden-first", "bob", "hidden-second"}};
    MAL_do_action(node, chap, &params, &outcomes.result, 0);
    MAL_do_action_with_status(node, chap, &params, &outcomes.result, &outcomes.code, outcomes.text);

    EXPECT_THAT(log(), HasSubstr("val=**************\n"));
    EXPECT_THAT(log(), HasSubstr("  params[1]: alice\n  params[2]: ************\n  params[3]: bob\n"));
    EXPECT_THAT(log(), Not(HasSubstr("hidden")));
    EXPECT_THAT(log(), Not(HasSubstr("archive-secret")));
}

// What the other tests prove is worth as much as this one.
TEST_F(MalTest, TheSimulatedServiceIsStrict)
{
    const int32_t port = outcomes.port, other = service.tag(converged::SECOND_PORT);
    for (const auto& [name, kind] : {std::pair{"txthrottle", MAL_PROPERTY},
                                     {"TxThrottle", MAL_CHILD},
                                     {"LLDP", MAL_ACTION},
                                     {".LinkPartner", MAL_PATH},
                                     {"DCBX/PFC", MAL_CHILD},
                                     {"Login", MAL_ACTION}})
        EXPECT_EQ(MAL_get_node_tag(port, name, &outcomes.tag, kind), 114u) << name;
    EXPECT_EQ(MAL_get_property_val(other, outcomes.throttle, outcomes.value, sizeof outcomes.value), 114u);
    EXPECT_EQ(MAL_set_property_val(port, lookUp(port, "PortName", MAL_PROPERTY), "7", 1), 114u);
    EXPECT_EQ(MAL_set_property_val(port, outcomes.throttle, "64", 2), 114u);
    for (const MAL_ActionParams& params : {MAL_ActionParams{{""}}, {{"\xFF"}}, {{"A1"}}, {{"A0", "more"}}})
        EXPECT_EQ(MAL_do_action(port, outcomes.dump, &params, &outcomes.result, 0), 114u);
}

TEST_F(MalTest, ThreadsHaveTheirOwnLastStatusAndDelays)
{
    using namespace std::chrono_literals;
    service.injectFault({.verb = "refresh", .code = 50, .delayMs = 120'000});
    auto slow = std::async(std::launch::async, [&] {
        int32_t code = 0;
        char text[MAL_STATUS_TEXT_SIZE];
        MAL_refresh_group(outcomes.port);
        MAL_get_last_status(&code, text);
        return code;
    });
    while (!std::ranges::count(service.calls(), sim::Call{"refresh PortDiscoveryAndConfiguration0"}))
        std::this_thread::yield();
    EXPECT_EQ(MAL_do_action(outcomes.port, outcomes.dump, &outcomes.params, &outcomes.result, 0), 0u);
    EXPECT_EQ(slow.wait_for(0s), std::future_status::timeout);
    service.removeAllFaults();  // ends the delay
    EXPECT_EQ(slow.get(), 50);
    MAL_get_last_status(&outcomes.code, outcomes.text);
    EXPECT_EQ(outcomes.code, 0);
}
