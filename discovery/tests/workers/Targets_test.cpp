// run: simhost --scenario none --speed 50
#include "discovery/tests/workers/WorkerTest.h"

namespace {

RM_NodeInfoEntry node(uint8_t number, uint32_t state = NODE_STATE_FCP | NODE_STATE_READY)
{
    RM_NodeInfoEntry node = fcTarget(name(number, 0x50));
    node.nodeState = state;
    return node;
}

std::vector<RM_NodeInfoEntry> nodes(uint8_t count)
{
    std::vector<RM_NodeInfoEntry> nodes;
    for (uint8_t i = 0; i < count; ++i)
        nodes.push_back(node(i));
    return nodes;
}

class Targets : public WorkerTest {
protected:
    Targets() { port.AddTarget(node(99)); }

    uint32_t read() { return AddTargetInfo(&port, &worker, true, true); }
    std::string listTargets() const
    {
        std::string text;
        for (const auto& [key, target] : port.CopyTargets())
            text += std::to_string(target.GetTargetEntry().wwpn.wwn[7]) + ' ';
        return text;
    }
};

}  // namespace

TEST_F(Targets, ReplaceTheOldTargets)
{
    api.nodes = {node(2), node(1), node(3, NODE_STATE_NVME | NODE_STATE_READY), node(4, NODE_STATE_FCP)};
    EXPECT_EQ(read(), 3u);
    EXPECT_EQ(listTargets(), "1 2 4 ");
    EXPECT_EQ(port.GetTargetBindType(), uint32_t(BIND_TO_WWNN));
    uint32_t count = 3;
    RM_NodeInfoEntry targets[3];
    port.GetTargets(targets, &count);
    EXPECT_EQ(targets[2].nodeState, uint32_t(NODE_STATE_FCP | NODE_STATE_READY));

    // This driver reports targets only after they have a SCSI address. So targets that are not ready are ignored.
    api.driverType = SOLARIS_TARGET;
    EXPECT_EQ(read(), 2u);
    EXPECT_EQ(listTargets(), "1 2 ");
    api.nodes.clear();
    EXPECT_EQ(read(), 0u);
    EXPECT_EQ(listTargets(), "");
}

TEST_F(Targets, SurviveBusyPortAndFailedCalls)
{
    const struct {
        RM_STATUS status;
        int calls;
        bool targetsStay;
    } rows[] = {
        {.status = BUSY, .calls = 5, .targetsStay = true},
        {.status = UNAVAILABLE, .calls = 5, .targetsStay = true},
        {.status = NOT_RESPONDING, .calls = 5, .targetsStay = false},
        {.status = TIMEOUT, .calls = 1, .targetsStay = false},
        {.status = FAILED, .calls = 1, .targetsStay = false},
        {.status = NO_SUCH_FEATURE, .calls = 1, .targetsStay = false},
    };
    for (const auto& row : rows) {
        api.calls.clear();
        port.AddTarget(node(99));
        api.callStatuses["GetAllNodeInfo"] = {row.status};
        EXPECT_EQ(read(), row.targetsStay ? 1u : 0u) << row.status;
        EXPECT_EQ(listTargets(), row.targetsStay ? "99 " : "") << row.status;
        EXPECT_EQ(api.countCalls("GetAllNodeInfo"), row.calls) << row.status;
    }

    // GetDriverType and GetBindingSupport are called before GetAllNodeInfo, and are also repeated. The targets are read
    // even if these two calls still fail.
    api.nodes = {node(1)};
    api.callStatuses["GetAllNodeInfo"] = {BUSY, NOT_RESPONDING, UNAVAILABLE, BUSY, OK};
    for (const char* call : {"GetDriverType", "GetBindingSupport"}) {
        for (const RM_STATUS status : {BUSY, UNAVAILABLE, NOT_RESPONDING, FAILED}) {
            api.calls.clear();
            api.callStatuses[call] = {status};
            EXPECT_EQ(read(), 1u) << call << status;
            EXPECT_EQ(api.countCalls(call), status == FAILED ? 1 : 5) << status;
        }
    }
}

TEST_F(Targets, AreReadAgainIfTheListIsTooSmall)
{
    const struct {
        std::vector<RM_STATUS> statuses;
        bool isTooSmallReported;
    } rows[] = {{.statuses = {OK}, .isTooSmallReported = true},
                {.statuses = {TOO_SMALL, OK}, .isTooSmallReported = true},
                {.statuses = {OK}, .isTooSmallReported = false}};
    for (const auto& row : rows) {
        api.nodes = nodes(1);
        read();  // the next list has space for one target more than this port has
        api.nodes = nodes(40);
        api.callStatuses["GetAllNodeInfo"] = row.statuses;
        api.isTooSmallReported = row.isTooSmallReported;
        api.capacities.clear();
        EXPECT_EQ(read(), 40u);
        EXPECT_EQ(read(), 40u);
        EXPECT_EQ(api.capacities, (std::vector<uint32_t>{2, 40, 41}));
    }
}

TEST_F(Targets, WrongCountsAreLimitedToTheList)
{
    api.nodes = nodes(1);
    read();
    api.missingEntries = 100000;  // more than a list can contain
    EXPECT_EQ(read(), 0u);
    EXPECT_EQ(listTargets(), "");

    // The count grows with each call.
    api.duringCall = [] { api.missingEntries += 10; };
    api.missingEntries = 0;
    EXPECT_EQ(read(), 1u);
    EXPECT_EQ(listTargets(), "0 ");
    api.duringCall = nullptr;
    api.callStatuses["GetAllNodeInfo"] = {TOO_SMALL};
    EXPECT_EQ(read(), 0u) << "the list must be enlarged only once";
}

TEST_F(Targets, AreNotReadForNicFunctions)
{
    port.GetHbaInfo().functionFlags = FUNCTION_CNA | FUNCTION_NIC;
    EXPECT_EQ(read(), 0u);
    EXPECT_EQ(port.GetTargetBindType(), 0u);
    EXPECT_EQ(listTargets(), "99 ");
    EXPECT_TRUE(api.calls.empty());
}

TEST_F(Targets, AreReadForIscsiFunctions)
{
    port.GetHbaInfo().functionFlags = FUNCTION_CNA | FUNCTION_ISCSI;
    api.iscsiTargets.assign(1, iscsiTarget("iqn.one"));

    // Only RM_STATUS_ERROR causes another call.
    const struct {
        std::vector<RM_STATUS> statuses;
        int calls;
        uint32_t count;
    } rows[] = {
        {.statuses = {OK}, .calls = 1, .count = 1},
        {.statuses = {FAILED, OK}, .calls = 2, .count = 1},
        {.statuses = {FAILED, FAILED, OK}, .calls = 2, .count = 0},
        {.statuses = {BUSY, OK}, .calls = 1, .count = 0},
        {.statuses = {UNAVAILABLE, OK}, .calls = 1, .count = 0},
        {.statuses = {NOT_RESPONDING, OK}, .calls = 1, .count = 0},
    };
    for (const auto& row : rows) {
        api.calls.clear();
        api.callStatuses["iSCSI_GetTargets"] = row.statuses;
        EXPECT_EQ(read(), row.count) << row.statuses[0];
        EXPECT_EQ(port.GetTargetCount(), row.count);
        EXPECT_EQ(api.countCalls("iSCSI_GetTargets"), row.calls) << row.statuses[0];
    }

    // A list that is too small is enlarged.
    api.callStatuses.clear();
    for (int i = 0; i < 200; ++i)
        api.iscsiTargets.push_back(iscsiTarget(("iqn." + std::to_string(i)).c_str()));
    api.capacities.clear();
    EXPECT_EQ(iSCSI_AddTargetInfo(&port, nullptr, false), 201u);
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{128, 201}));
}
