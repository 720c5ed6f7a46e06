// The management service as a tree in memory: absent, busy or answering.
#include "rmapi/cna/mal/Mal.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "common/Log.h"

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr int32_t CHAP_ACTION = 40, OTHER_ACTION = 41, SECRET = 42, HOST_NAME = 43, NIC_PORTS = 44;

struct Tree {
    uint32_t status = MAL_SUCCESS;  // of every call
    uint32_t lastStatusFetch = MAL_SUCCESS;
    std::map<std::string, int32_t> tags = {{"ConfigureCHAP", CHAP_ACTION}, {"Reset", OTHER_ACTION},
                                           {"TargetSecret", SECRET},       {"HostName", HOST_NAME},
                                           {"DIZAServiceVersion", 1},      {"DIZAHierarchyVersion", 2}};
    std::map<int32_t, std::string> values = {{1, "4.1"}, {2, "17"}, {SECRET, "0123456789ab"}, {HOST_NAME, "tamarind"}};
    std::vector<uint32_t> ports = {0, 3};
    int refreshes = 0;
    std::string lastAction;  // its first parameter
} tree;

constexpr MalService SERVICE = {
    .nodeTag = [](int32_t, const char* name, int32_t* tag, int) -> uint32_t {
        const auto found = tree.tags.find(name);
        if (tree.status || found == tree.tags.end())
            return std::max(tree.status, 1u);
        *tag = found->second;
        return MAL_SUCCESS;
    },
    .validInstances =
        [](int32_t, const char*, uint32_t* instances, uint32_t* count) {
            if (!tree.status) {
                std::copy(tree.ports.begin(), tree.ports.end(), instances);
                *count = uint32_t(tree.ports.size());
            }
            return tree.status;
        },
    .getProperty =
        [](int32_t, int32_t property, char* value, uint32_t size) {
            if (!tree.status)
                snprintf(value, size, "%s", tree.values[property].c_str());
            return tree.status;
        },
    .setProperty =
        [](int32_t, int32_t property, const char* value, uint32_t length) {
            if (!tree.status)
                tree.values[property].assign(value, length);
            return tree.status;
        },
    .refreshGroup =
        [](int32_t) {
            tree.refreshes += !tree.status;
            return tree.status;
        },
    .doAction =
        [](int32_t, int32_t, const MAL_ActionParams* params, MAL_ActionResult* result) {
            if (!tree.status) {
                tree.lastAction = params->texts[0];
                result->value = 77;
            }
            return tree.status;
        },
    .lastStatus =
        [](int32_t* code, char* text) {
            if (!tree.lastStatusFetch) {
                *code = 21;
                strcpy(text, "a target with this name exists");
            }
            return tree.lastStatusFetch;
        },
    .init = [] { return tree.status; },
    .exit = [] { return tree.status; },
};

// One call of each primitive with its outcome.
struct Outcomes {
    int32_t tag = -5;
    uint32_t instances[MAL_MAX_INSTANCES] = {};
    uint32_t count = MAL_MAX_INSTANCES;
    char value[256] = "unread";
    MAL_ActionParams params{};
    MAL_ActionResult result{};
    int32_t code = 5;
    char text[MAL_STATUS_TEXT] = "";
    char serviceVersion[256] = "unread", hierarchyVersion[256] = "unread";

    std::vector<RM_STATUS> run()
    {
        strcpy(params.texts[0], "now");
        return {MAL_get_node_tag(0, "HostName", &tag, MAL_PROPERTY),
                MAL_get_valid_instances(0, "NICPhysicalHBA", instances, &count),
                MAL_get_property_val(0, HOST_NAME, value, sizeof value),
                MAL_set_property_val(0, HOST_NAME, "fig", 3),
                MAL_refresh_group(NIC_PORTS),
                MAL_do_action(0, OTHER_ACTION, &params, &result, 0),
                MAL_do_action(0, OTHER_ACTION, &params, &result, 1),
                MAL_do_action_with_status(0, OTHER_ACTION, &params, &result, &code, text),
                MAL_DIZA_Init(serviceVersion, hierarchyVersion),
                MAL_DIZA_Exit()};
    }
};

class MalTest : public testing::Test {
protected:
    MalTest()
    {
        tree = {};
        setMalService(&SERVICE);
        LogFp = open_memstream(&m_log, &m_logSize);
        Options.traceFlags = TRACE_MAL;
    }
    ~MalTest() override
    {
        setMalService(nullptr);
        Options.traceFlags = 0;
        fclose(std::exchange(LogFp, m_formerLog));
        free(m_log);
    }

    std::string log()
    {
        fflush(LogFp);
        return {m_log, m_logSize};
    }

private:
    FILE* m_formerLog = LogFp;
    char* m_log = nullptr;
    size_t m_logSize = 0;
};

using Statuses = std::vector<RM_STATUS>;

}  // namespace

TEST_F(MalTest, AServiceThatAnswers)
{
    Outcomes outcomes;
    EXPECT_EQ(outcomes.run(), Statuses(10, RM_STATUS_OK));
    EXPECT_EQ(outcomes.tag, HOST_NAME);
    EXPECT_EQ(outcomes.count, 2u);
    EXPECT_EQ(outcomes.instances[1], 3u);
    EXPECT_STREQ(outcomes.value, "tamarind");
    EXPECT_EQ(tree.values[HOST_NAME], "fig");
    EXPECT_EQ(tree.refreshes, 1);
    EXPECT_EQ(tree.lastAction, "now");
    EXPECT_EQ(outcomes.result.value, 77);
    EXPECT_EQ(outcomes.code, 21);
    EXPECT_STREQ(outcomes.text, "a target with this name exists");
    EXPECT_STREQ(outcomes.serviceVersion, "4.1");
    EXPECT_STREQ(outcomes.hierarchyVersion, "17");
}

TEST_F(MalTest, ABusyAdapterIsToldFromOtherFailures)
{
    constexpr uint32_t FAILED = 1;
    tree.status = MAL_ADAPTER_BUSY;
    EXPECT_EQ(Outcomes().run(), (Statuses{114, 114, 64, 64, 64, 64, 64, 64, 64, 114}));
    tree.status = FAILED;
    EXPECT_EQ(Outcomes().run(), (Statuses{114, 114, 114, 114, 114, 114, FAILED, FAILED, 114, 114}));
}

TEST_F(MalTest, WithoutAServiceNothingIsWritten)
{
    setMalService(nullptr);
    Outcomes outcomes;
    EXPECT_EQ(outcomes.run(), (Statuses{114, 114, 114, 114, 114, 114, 2, 2, 114, 114}));
    EXPECT_EQ(outcomes.tag, -5);
    EXPECT_EQ(outcomes.count, MAL_MAX_INSTANCES);
    EXPECT_STREQ(outcomes.value, "unread");
    EXPECT_EQ(outcomes.code, -1);
    EXPECT_STREQ(outcomes.serviceVersion, "unread");
    EXPECT_EQ(MAL_get_last_status(&outcomes.code, outcomes.text), MAL_VERSION_MISMATCH);
    EXPECT_THAT(log(), HasSubstr("get_node_tag:     parent=0, name=HostName, type=2: ERROR: status=2\n"));
}

TEST_F(MalTest, TracesTellTheCallAndItsOutcome)
{
    Outcomes().run();
    for (const char* line :
         {"get_node_tag:     parent=0, name=HostName, type=2: tag=43\n",
          "get_valid_inst:   parent=0, name=NICPhysicalHBA:  count=2\n",
          "get_property_val: parent=0, tag=43:  val=tamarind\n",
          "set_property_val: parent=0, tag=43, val=fig, len=3:  OK\n", "refresh_group:    group=44: OK\n",
          "do_action:        parent=0, action=41:  \n  params[0]: now\nOK\n",
          "  DIZA_get_last_status: OK\n  status_code = 21\n  status_string = a target with this name exists\n"})
        EXPECT_THAT(log(), HasSubstr(line));

    MAL_ActionParams params{};
    for (char(&text)[256] : params.texts)
        memset(text, 'x', sizeof text - 1);
    MAL_ActionResult result;
    const size_t before = log().size();
    MAL_do_action(0, OTHER_ACTION, &params, &result, 0);
    EXPECT_EQ(log().size() - before, 1 + 511u);  // a line end and what fits
}

TEST_F(MalTest, SecretsAreMaskedWhereverTheyTravel)
{
    int32_t tag;
    char value[256];
    ASSERT_EQ(MAL_get_node_tag(0, "TargetSecret", &tag, MAL_PROPERTY), 0);
    MAL_get_property_val(0, tag, value, sizeof value);
    EXPECT_STREQ(value, "0123456789ab");
    MAL_set_property_val(0, tag, "hidden-before", 13);

    MAL_ActionParams params{{"Mutual CHAP", "alice", "hidden-first", "bob", "hidden-second"}};
    MAL_ActionResult result;
    ASSERT_EQ(MAL_get_node_tag(0, "ConfigureCHAP", &tag, MAL_ACTION), 0);
    MAL_do_action(0, tag, &params, &result, 0);
    char text[MAL_STATUS_TEXT];
    int32_t code;
    MAL_do_action_with_status(0, tag, &params, &result, &code, text);

    EXPECT_THAT(log(), HasSubstr("val=************\n"));
    EXPECT_THAT(log(), HasSubstr("  params[1]: alice\n  params[2]: ************\n  params[3]: bob\n"));
    EXPECT_THAT(log(), Not(HasSubstr("hidden")));
    EXPECT_THAT(log(), Not(HasSubstr("0123456789ab")));
}
