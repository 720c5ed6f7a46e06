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
    std::string numbers() const
    {
        std::string text;
        for (const auto& [key, target] : port.CopyTargets())
            text += std::to_string(target.GetTargetEntry().wwpn.wwn[7]) + ' ';
        return text;
    }
};

}  // namespace

TEST_F(Targets, TakeThePlaceOfTheFormerOnes)
{
    api.nodes = {node(2), node(1), node(3, NODE_STATE_NVME | NODE_STATE_READY), node(4, NODE_STATE_FCP)};
    EXPECT_EQ(read(), 3u);
    EXPECT_EQ(numbers(), "1 2 4 ");
    EXPECT_EQ(port.GetTargetBindType(), uint32_t(BIND_TO_WWNN));
    uint32_t count = 3;
    RM_NodeInfoEntry targets[3];
    port.GetTargets(targets, &count);
    EXPECT_EQ(targets[2].nodeState, uint32_t(NODE_STATE_FCP | NODE_STATE_READY));

    // This driver gives its targets an address before it reports them.
    api.driverType = 9;
    EXPECT_EQ(read(), 2u);
    EXPECT_EQ(numbers(), "1 2 ");
    api.nodes.clear();
    EXPECT_EQ(read(), 0u);
    EXPECT_EQ(numbers(), "");
}

TEST_F(Targets, StayWhileThePortIsBusy)
{
    const struct {
        RM_STATUS status;
        int calls;
        bool stay;
    } rows[] = {{64, 5, true}, {253, 5, true}, {303, 5, false}, {302, 1, false}, {1, 1, false}, {251, 1, false}};
    for (const auto& row : rows) {
        api.calls.clear();
        port.AddTarget(node(99));
        api.callStatuses["GetAllNodeInfo"] = {row.status};
        EXPECT_EQ(read(), row.stay ? 1u : 0u) << row.status;
        EXPECT_EQ(numbers(), row.stay ? "99 " : "") << row.status;
        EXPECT_EQ(api.countCalls("GetAllNodeInfo"), row.calls) << row.status;
    }

    // The questions before are as patient, and do without an answer in the end.
    api.nodes = {node(1)};
    api.callStatuses["GetAllNodeInfo"] = {64, 303, 253, 64, 0};
    for (const char* call : {"GetDriverType", "GetBindingSupport"}) {
        for (const RM_STATUS status : {64, 253, 303, 1}) {
            api.calls.clear();
            api.callStatuses[call] = {status};
            EXPECT_EQ(read(), 1u) << call << status;
            EXPECT_EQ(api.countCalls(call), status == 1 ? 1 : 5) << status;
        }
    }
}

TEST_F(Targets, AreReadAgainWhenThereIsTooLittleRoom)
{
    const struct {
        std::vector<RM_STATUS> answers;
        bool admitsShortage;
    } rows[] = {{{0}, true}, {{191, 0}, true}, {{0}, false}};
    for (const auto& row : rows) {
        api.nodes = nodes(1);
        read();  // the next port is given room for one more than this one had
        api.nodes = nodes(40);
        api.callStatuses["GetAllNodeInfo"] = row.answers;
        api.isTooSmallReported = row.admitsShortage;
        api.capacities.clear();
        EXPECT_EQ(read(), 40u);
        EXPECT_EQ(read(), 40u);
        EXPECT_EQ(api.capacities, (std::vector<uint32_t>{2, 40, 41}));
    }
}

TEST_F(Targets, AreNotReadBeyondTheList)
{
    api.nodes = nodes(1);
    read();
    api.missingEntries = 100000;  // more than can be
    EXPECT_EQ(read(), 0u);
    EXPECT_EQ(numbers(), "");

    api.duringCall = [] { api.missingEntries += 10; };
    api.missingEntries = 0;
    EXPECT_EQ(read(), 1u);
    EXPECT_EQ(numbers(), "0 ");
    api.duringCall = nullptr;
    api.callStatuses["GetAllNodeInfo"] = {191};
    EXPECT_EQ(read(), 0u) << "the list grows once";
}

TEST_F(Targets, OfNicFunctionsAreNotAsked)
{
    port.GetHbaInfo().functionFlags = FUNCTION_CNA | FUNCTION_NIC;
    EXPECT_EQ(read(), 0u);
    EXPECT_EQ(port.GetTargetBindType(), 0u);
    EXPECT_EQ(numbers(), "99 ");
    EXPECT_TRUE(api.calls.empty());
}

TEST_F(Targets, OfIscsiFunctions)
{
    port.GetHbaInfo().functionFlags = FUNCTION_CNA | FUNCTION_ISCSI;
    api.iscsiTargets.assign(1, iscsiTarget("iqn.one"));
    const struct {
        std::vector<RM_STATUS> answers;
        int calls;
        uint32_t count;
    } rows[] = {{{0}, 1, 1}, {{1, 0}, 2, 1}, {{1, 1, 0}, 2, 0}, {{64, 0}, 1, 0}, {{253, 0}, 1, 0}, {{303, 0}, 1, 0}};
    for (const auto& row : rows) {
        api.calls.clear();
        api.callStatuses["iSCSI_GetTargets"] = row.answers;
        EXPECT_EQ(read(), row.count) << row.answers[0];
        EXPECT_EQ(port.GetTargetCount(), row.count);
        EXPECT_EQ(api.countCalls("iSCSI_GetTargets"), row.calls) << row.answers[0];
    }

    api.callStatuses.clear();
    for (int i = 0; i < 200; ++i)
        api.iscsiTargets.push_back(iscsiTarget(("iqn." + std::to_string(i)).c_str()));
    api.capacities.clear();
    EXPECT_EQ(iSCSI_AddTargetInfo(&port, nullptr, false), 201u);
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{128, 201}));
}
