// CTest runs this file on a simulated host: --scenario none --clock-speed 50
// docs/testing.md explains the line above. The clock is fast because repeated calls have pauses between them.
#include "discovery/tests/workers/WorkerTest.h"

namespace {

// Returns a target for the list that the simulated host reports.
RM_NodeInfoEntry createTarget(uint8_t number, uint32_t state = NODE_STATE_FCP | NODE_STATE_READY)
{
    RM_NodeInfoEntry target = fcTarget(wwn(number, 0x50));
    target.nodeState = state;
    return target;
}

// Returns targets that are numbered from 0.
std::vector<RM_NodeInfoEntry> createTargets(uint8_t count)
{
    std::vector<RM_NodeInfoEntry> targets;
    for (uint8_t i = 0; i < count; ++i)
        targets.push_back(createTarget(i));
    return targets;
}

// The entry of the port contains an old target, which the host does not report any more.
class Targets : public WorkerTest {
protected:
    static constexpr uint8_t OLD_TARGET = 99;

    Targets() { port.AddTarget(createTarget(OLD_TARGET)); }

    // Reads the targets into the entry. Returns the number of targets in the entry after the call.
    uint32_t readTargets() { return AddTargetInfo(&port, &worker, REFRESH_TARGETS, IN_BAND); }
    // Returns the targets in the entry. createTarget() has given each target a number, which is the last byte of its
    // WWPN. The result contains these numbers.
    std::vector<int> listTargets() const
    {
        std::vector<int> numbers;
        for (const auto& [key, target] : port.CopyTargets())
            numbers.push_back(target.GetTargetEntry().wwpn.wwn[7]);
        return numbers;
    }
};

}  // namespace

TEST_F(Targets, ContainOnlyFcpTargetsThatTheHostReports)
{
    // Target 3 is an NVMe target, which is left out. Target 4 is not marked as ready, but must be accepted, because the
    // driver LINUX_UP_TO_7 does not set this mark.
    api.nodes = {createTarget(2), createTarget(1), createTarget(3, NODE_STATE_NVME | NODE_STATE_READY),
                 createTarget(4, NODE_STATE_FCP)};
    EXPECT_EQ(readTargets(), 3u);
    EXPECT_EQ(listTargets(), (std::vector{1, 2, 4}));
    EXPECT_EQ(port.GetTargetBindType(), uint32_t(BIND_TO_WWNN));
    uint32_t count = 3;
    RM_NodeInfoEntry targets[3];
    port.GetTargets(targets, &count);
    EXPECT_EQ(targets[2].nodeState, uint32_t(NODE_STATE_FCP | NODE_STATE_READY));

    // This driver reports targets only after they have a SCSI address. So targets that are not ready are ignored.
    api.driverType = SOLARIS_TARGET;
    EXPECT_EQ(readTargets(), 2u);
    EXPECT_EQ(listTargets(), (std::vector{1, 2}));

    api.nodes.clear();
    EXPECT_EQ(readTargets(), 0u);
    EXPECT_EQ(listTargets(), std::vector<int>());
}

TEST_F(Targets, StayOnlyIfTheFailureIsTemporary)
{
    // After temporary failures, the old target stays. After BUSY, UNAVAILABLE and NOT_RESPONDING, GetAllNodeInfo is
    // called up to five times, and after other failures only once.
    const struct {
        RM_STATUS status;
        int expectedCalls;
        bool targetStays;
    } rows[] = {
        {.status = BUSY, .expectedCalls = 5, .targetStays = true},
        {.status = UNAVAILABLE, .expectedCalls = 5, .targetStays = true},
        {.status = NOT_RESPONDING, .expectedCalls = 5, .targetStays = false},
        {.status = TIMEOUT, .expectedCalls = 1, .targetStays = false},
        {.status = FAILED, .expectedCalls = 1, .targetStays = false},
        {.status = NO_SUCH_FEATURE, .expectedCalls = 1, .targetStays = false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(formatStatuses({row.status}));
        api.calls.clear();
        port.AddTarget(createTarget(OLD_TARGET));
        api.callStatuses["GetAllNodeInfo"] = {row.status};
        EXPECT_EQ(readTargets(), row.targetStays ? 1u : 0u);
        EXPECT_EQ(listTargets(), row.targetStays ? std::vector<int>{OLD_TARGET} : std::vector<int>());
        EXPECT_EQ(api.countCalls("GetAllNodeInfo"), row.expectedCalls);
    }

    // GetDriverType and GetBindingSupport are called before GetAllNodeInfo. The targets must be read even if one of
    // these calls always fails. In the first round, GetAllNodeInfo itself succeeds only at the fifth attempt.
    api.nodes = {createTarget(1)};
    api.callStatuses["GetAllNodeInfo"] = {BUSY, NOT_RESPONDING, UNAVAILABLE, BUSY, OK};
    for (const char* call : {"GetDriverType", "GetBindingSupport"}) {
        for (const RM_STATUS status : {BUSY, UNAVAILABLE, NOT_RESPONDING, FAILED}) {
            SCOPED_TRACE(std::string(call) + " returns " + formatStatuses({status}));
            api.calls.clear();
            api.callStatuses[call] = {status};
            EXPECT_EQ(readTargets(), 1u);
            EXPECT_EQ(api.countCalls(call), status == FAILED ? 1 : 5);
        }
    }
}

TEST_F(Targets, AreReadAgainIfTheListIsTooSmall)
{
    // The API reports in three ways that a list was too small. In each case, the targets must be read again with a list
    // of the right size.
    const struct {
        const char* report;
        std::vector<RM_STATUS> statuses;  // for Api::callStatuses
        bool isTooSmallReported;          // for Api::isTooSmallReported
    } rows[] = {
        // By default, the simulated API reports in this way that a list is too small.
        {.report = "RM_STATUS_ERROR_MORE_DATA", .statuses = {OK}, .isTooSmallReported = true},
        // `statuses` contains the results of the first and the second call.
        {.report = "RM_STATUS_ERROR_BUFFER_TOO_SMALL", .statuses = {TOO_SMALL, OK}, .isTooSmallReported = true},
        // The call succeeds, but the returned count is larger than the list.
        {.report = "success with a larger count", .statuses = {OK}, .isTooSmallReported = false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.report);
        api.nodes = createTargets(1);
        readTargets();  // the next list has space for one target more than this port has
        api.nodes = createTargets(40);
        api.callStatuses["GetAllNodeInfo"] = row.statuses;
        api.isTooSmallReported = row.isTooSmallReported;
        api.capacities.clear();
        EXPECT_EQ(readTargets(), 40u);
        EXPECT_EQ(readTargets(), 40u);
        EXPECT_EQ(api.capacities, (std::vector<uint32_t>{2, 40, 41})) << "only the first list must be too small";
    }
}

TEST_F(Targets, CountsThatNoListCanHoldAreNotTrusted)
{
    // The host announces 100,000 targets more than it has. A list can have at most 65,536 entries, so the targets
    // cannot be read, and `port` must lose its target.
    api.nodes = createTargets(1);
    readTargets();
    api.surplusCount = 100'000;
    EXPECT_EQ(readTargets(), 0u);
    EXPECT_EQ(listTargets(), std::vector<int>());

    // The announced number grows with each call, so each list is too small for it. But the list contains the only real
    // target, which must be accepted.
    api.duringCall = [] { api.surplusCount += 10; };
    api.surplusCount = 0;
    EXPECT_EQ(readTargets(), 1u);
    EXPECT_EQ(listTargets(), std::vector{0});
    api.duringCall = nullptr;

    // Each list is reported as too small. The function must not enlarge its list again and again, but give up.
    api.callStatuses["GetAllNodeInfo"] = {TOO_SMALL};
    EXPECT_EQ(readTargets(), 0u) << "no list was large enough, so the entry must have no targets";
}

TEST_F(Targets, AreNotReadForNicFunctions)
{
    // A NIC function has no targets. So the host must not be called, and the entry `port` keeps the target that it
    // already has.
    port.GetHbaInfo().functionFlags = FUNCTION_CNA | FUNCTION_NIC;
    EXPECT_EQ(readTargets(), 0u);
    EXPECT_EQ(port.GetTargetBindType(), 0u);
    EXPECT_EQ(listTargets(), std::vector<int>{OLD_TARGET});
    EXPECT_EQ(api.calls, std::vector<std::string>());
}

TEST_F(Targets, AreReadForIscsiFunctions)
{
    // The port is an iSCSI function with one target.
    port.GetHbaInfo().functionFlags = FUNCTION_CNA | FUNCTION_ISCSI;
    api.iscsiTargets.assign(1, iscsiTarget("iqn.one"));

    // Only RM_STATUS_ERROR causes another call, and only once.
    const struct {
        std::vector<RM_STATUS> statuses;  // the results of the successive calls
        int expectedCalls;
        uint32_t expectedTargets;
    } rows[] = {
        {.statuses = {OK}, .expectedCalls = 1, .expectedTargets = 1},
        {.statuses = {FAILED, OK}, .expectedCalls = 2, .expectedTargets = 1},
        {.statuses = {FAILED, FAILED, OK}, .expectedCalls = 2, .expectedTargets = 0},
        {.statuses = {BUSY, OK}, .expectedCalls = 1, .expectedTargets = 0},
        {.statuses = {UNAVAILABLE, OK}, .expectedCalls = 1, .expectedTargets = 0},
        {.statuses = {NOT_RESPONDING, OK}, .expectedCalls = 1, .expectedTargets = 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(formatStatuses(row.statuses));
        api.calls.clear();
        api.callStatuses["iSCSI_GetTargets"] = row.statuses;
        EXPECT_EQ(readTargets(), row.expectedTargets);
        EXPECT_EQ(port.GetTargetCount(), row.expectedTargets);
        EXPECT_EQ(api.countCalls("iSCSI_GetTargets"), row.expectedCalls);
    }

    // The iSCSI function has 201 targets, but the first call passes a list for only 128 targets. So the targets are
    // read again.
    api.callStatuses.clear();
    for (int i = 0; i < 200; ++i)
        api.iscsiTargets.push_back(iscsiTarget(("iqn." + std::to_string(i)).c_str()));
    api.capacities.clear();
    EXPECT_EQ(iSCSI_AddTargetInfo(&port, /* worker */ nullptr, KNOWN_TARGETS), 201u);
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{128, 201}));
}
