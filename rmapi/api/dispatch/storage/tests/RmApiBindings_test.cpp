// run: simhost --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include "RmBindings.h"
#include "common/Settings.h"
#include "rmapi/config/driver/DriverParams.h"
#include "simulation/adapters/Bindings.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/EitherHostTest.h"
#include "simulation/testing/Sweep.h"

namespace {

using testing::ElementsAre;
using Numbers = std::vector<uint32_t>;
using List = EntryList<RM_BindingList>;

List createList(uint32_t count)
{
    return makeEntryList(&RM_BindingList::NumberOfEntries, count);
}

// Returns this member of each entry.
Numbers valuesOf(const List& list, uint32_t RM_NodeInfoEntry::*member)
{
    Numbers numbers;
    for (uint32_t i = 0; i < list->NumberOfEntries; ++i)
        numbers.push_back(list->entries[i].*member);
    return numbers;
}

// Returns the SCSI target numbers that are bound.
Numbers readBoundNumbers(HBA_NAME host, HBA_NAME port, int source)
{
    const List list = createList(64);
    EXPECT_EQ(RM_GetPersistentBinding(host, port, source, list.get()), RM_STATUS_OK);
    return valuesOf(list, &RM_NodeInfoEntry::targetID);
}

constexpr uint32_t UNTOUCHED = 0x23;  // a state that lists of targets contain; a binding replaces it by a status code

// Creates a binding of a target to the number that it already has, a binding of an absent target, and a third one that
// conflicts with the second: both request the number 9.
List createThreeBindings(HBA_NAME presentTarget)
{
    List list = createList(3);
    list->entries[0] = {.Type = NODE_BY_WWPN, .targetID = 1, .wwpn = presentTarget, .nodeState = UNTOUCHED};
    list->entries[1] = {.Type = NODE_BY_WWNN, .targetID = 9, .wwnn = {{0x50, 1, 2, 3}}, .nodeState = UNTOUCHED};
    list->entries[2] = {.Type = NODE_BY_D_ID, .targetID = 9, .d_id = 0x010203, .nodeState = UNTOUCHED};
    return list;
}

class Bindings : public EitherHostTest {
protected:
    Numbers readRunning() const { return readBoundNumbers(host, name, BINDINGS_CURRENT); }
    Numbers readStored() const { return readBoundNumbers(host, name, BINDINGS_CONFIGURED); }
};
ON_EITHER_HOST(Bindings);

using BindingFailures = TwoHostsTest;

}  // namespace

TEST_P(Bindings, AreStoredOrActiveDependingOnMode)
{
    constexpr uint32_t NO_MODE = 0, UNKNOWN_FLAG = 4;
    constexpr uint32_t CONFLICT = HBA_STATUS_ERROR_LOCAL_SCSIID_BOUND;
    const Numbers none, both = {1, 9}, unchangedStatuses = {UNTOUCHED, UNTOUCHED, UNTOUCHED};
    const struct {
        uint32_t mode;
        Numbers statuses, active, activeAfterReload;
    } rows[] = {
        {NO_MODE, unchangedStatuses, none, none},
        {BIND_STORED, {0, 0, CONFLICT}, none, both},
        {BIND_NOW, {0, 0, RM_STATUS_ERROR_SCSI_ID_BOUND}, both, none},
        {BIND_STORED | BIND_NOW, {0, 0, CONFLICT}, both, both},
        // A remote host ignores this mode. For a local port, it means the same as BIND_STORED | BIND_NOW.
        {BIND_STORED | UNKNOWN_FLAG, isLocal() ? Numbers{0, 0, CONFLICT} : unchangedStatuses, isLocal() ? both : none,
         isLocal() ? both : none},
    };
    choosePort(0xE200);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.mode);
        const List list = createThreeBindings(targetWwpn(port(0xE200), 1));
        EXPECT_EQ(RM_SetPersistentBinding(host, name, row.mode, list.get()), RM_STATUS_OK);
        EXPECT_EQ(valuesOf(list, &RM_NodeInfoEntry::nodeState), row.statuses);
        EXPECT_EQ(readRunning(), row.active);
        EXPECT_EQ(readStored(), row.activeAfterReload);
        reloadDriver();
        EXPECT_EQ(readRunning(), row.activeAfterReload);

        EXPECT_EQ(RM_RemoveAllPersistentBindings(host, name), RM_STATUS_OK);
        EXPECT_EQ(readRunning(), row.activeAfterReload) << "only the stored bindings must be removed";
        reloadDriver();
    }
}

TEST_P(Bindings, ChangeTargetNumberWhenDriverIsLoadedAgain)
{
    choosePort(0xE200);
    const auto readTargetNumbers = [&] {
        const List nodes = createList(8);
        EXPECT_EQ(RM_GetAllNodeInfo(host, name, nodes.get()), RM_STATUS_OK);
        return valuesOf(nodes, &RM_NodeInfoEntry::targetID);
    };
    const List list = createList(1);
    list->entries[0] = {.Type = NODE_BY_WWPN, .targetID = 0, .wwpn = targetWwpn(port(0xE200), 2)};
    strcpy(list->entries[0].LUID, "mine");
    ASSERT_EQ(RM_SetPersistentBinding(host, name, BIND_STORED | BIND_NOW, list.get()), RM_STATUS_OK);
    EXPECT_EQ(list->entries[0].nodeState, RM_STATUS_ERROR_SCSI_ID_BOUND)
        << "the running driver refuses the binding, although it has been stored";
    EXPECT_STREQ(list->entries[0].LUID, "mine");
    EXPECT_THAT(readTargetNumbers(), ElementsAre(0, 1, 2));
    reloadDriver();
    EXPECT_THAT(readTargetNumbers(), ElementsAre(1, 2, 0));

    // The second removal of the same binding fails.
    for (const uint32_t status : {0, HBA_STATUS_ERROR_NO_SUCH_BINDING}) {
        ASSERT_EQ(RM_RemovePersistentBinding(host, name, list.get()), RM_STATUS_OK);
        EXPECT_EQ(list->entries[0].nodeState, status);
    }
    reloadDriver();
    EXPECT_THAT(readTargetNumbers(), ElementsAre(0, 1, 2));
}

TEST_P(Bindings, AreReadCompletelyOrNotAtAll)
{
    choosePort(0xE200);
    const List written = createList(40);
    for (uint32_t i = 0; i < 40; ++i)
        written->entries[i] = {
            .Type = NODE_BY_D_ID, .targetID = 100 + i, .d_id = 0x020000 + i, .wwpn = {{0x50, uint8_t(i)}}};
    ASSERT_EQ(RM_SetPersistentBinding(host, name, BIND_STORED, written.get()), RM_STATUS_OK);

    // The list is too small, or just big enough.
    const List few = createList(39);
    EXPECT_EQ(RM_GetPersistentBinding(host, name, BINDINGS_CONFIGURED, few.get()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(few->NumberOfEntries, 40u);
    EXPECT_EQ(few->entries[0].Type, 0u);
    const List all = createList(40);
    ASSERT_EQ(RM_GetPersistentBinding(host, name, BINDINGS_CONFIGURED, all.get()), RM_STATUS_OK);
    EXPECT_EQ(memcmp(all->entries, written->entries, 40 * sizeof(RM_NodeInfoEntry)), 0);
    if (isLocal())
        return;

    // A remote host returns the bindings in several replies: first their number, and then pages of 16, 16 and 8
    // entries. These orders change one of the replies.
    const std::string READ_BINDINGS = "171";  // the code of this request
    constexpr size_t HEADER = 16, ENTRY = sizeof(RM_NodeInfoEntry);
    const auto replyWithPage = [&](size_t size) {
        return formatAcceptOrder(READ_BINDINGS, std::string(2 * (HEADER + size), '0'));
    };
    const struct {
        const char* what;
        std::string order;
        int normalReplies;  // before the changed reply
        RM_STATUS status;
    } rows[] = {
        {"page ends within an entry", replyWithPage(ENTRY * 2 - 4), 2, RM_STATUS_ERROR_BAD_DATA},
        {"last page has 9 entries", replyWithPage(ENTRY * 9), 3, RM_STATUS_ERROR_BAD_DATA},
        {"last page is empty", replyWithPage(0), 3, RM_STATUS_ERROR_BAD_DATA},
        {"page is refused", "refuse " + READ_BINDINGS + " ff 0 5", 2, RM_STATUS_ERROR},
        {"count is refused", "refuse " + READ_BINDINGS + " ff 0 5", 0, RM_STATUS_ERROR_WWN_FORMAT},
    };
    for (const auto& row : rows) {
        agent->sendOrder("normal");
        agent->sendOrder(row.order);
        agent->sendOrder("after " + READ_BINDINGS + " " + std::to_string(row.normalReplies));
        EXPECT_EQ(RM_GetPersistentBinding(host, name, BINDINGS_CONFIGURED, createList(40).get()), row.status)
            << row.what;
    }
}

TEST_P(Bindings, ReportSupportedMethods)
{
    choosePort(0xE200);
    uint32_t capability = 0;
    EXPECT_EQ(RM_GetBindingCapability(host, name, &capability), RM_STATUS_OK);
    EXPECT_EQ(capability, BIND_TO_D_ID | BIND_TO_WWPN | BIND_TO_WWNN | BIND_AUTOMAP | BIND_CONFIGURED);
    int32_t value = 77;
    EXPECT_EQ(RM_GetBindingSupport(host, name, BINDINGS_CONFIGURED, &value), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetBindingSupport(host, name, BINDINGS_CURRENT, &value), RM_STATUS_OK);
    EXPECT_EQ(value, BIND_AUTOMAP | BIND_TO_WWPN);
    EXPECT_EQ(RM_SetBindingSupport(host, name, BIND_TO_WWPN | BIND_TO_WWNN), RM_STATUS_ERROR_INVALID_ARG);
    RM_BindingRange range;
    memset(&range, 0xEE, sizeof range);
    EXPECT_EQ(RM_GetRangeValue(host, name, &range), RM_STATUS_OK);
    EXPECT_THAT((std::bit_cast<std::array<uint32_t, 7>>(range)), ElementsAre(0, 0, 0, 254, 0, 0, 0));

    EXPECT_EQ(RM_AutoPBConfigure(host, name, 2), isLocal() ? 2u : 0u);
    EXPECT_EQ(RM_AutoPBState(host, name, &value), RM_STATUS_OK);
    EXPECT_EQ(value, isLocal() ? 4 : 2);

    // Null pointers are refused.
    EXPECT_THAT(
        (Numbers{RM_GetPersistentBinding(host, name, 0, nullptr), RM_SetPersistentBinding(host, name, 1, nullptr),
                 RM_RemovePersistentBinding(host, name, nullptr)}),
        testing::Each(RM_STATUS_ERROR_NULL_BUFFER));
    EXPECT_THAT((Numbers{RM_GetBindingCapability(host, name, nullptr), RM_GetBindingSupport(host, name, 1, nullptr),
                         RM_GetRangeValue(host, name, nullptr), RM_AutoPBState(host, name, nullptr)}),
                testing::Each(RM_STATUS_ERROR_INVALID_ARG));
}

TEST_F(BindingFailures, ReportsSuccessOnlyForExistingBinding)
{
    sim::Port& port = this->port(0xE200);
    const HBA_NAME name = wwpnOf(port);
    List list;
    for (const uint32_t mode : {BIND_STORED, BIND_NOW, BIND_STORED | BIND_NOW}) {
        SCOPED_TRACE(mode);
        const auto isBoundIn = [&](sim::BindingSet from, const RM_NodeInfoEntry& entry) {
            const sim::BindBy by = entry.Type == NODE_BY_WWPN   ? sim::BindBy::Wwpn
                                   : entry.Type == NODE_BY_WWNN ? sim::BindBy::Wwnn
                                                                : sim::BindBy::FcId;
            return std::ranges::count(sim::bindings(port, from), by, &sim::Binding::by) == 1;
        };
        sim::testWithEachCallFailing({
            .operation =
                [&] {
                    list = createThreeBindings(targetWwpn(port, 1));
                    return RM_SetPersistentBinding(LOCAL_HOST, name, mode, list.get());
                },
            .check =
                [&](const sim::Outcome& outcome) {
                    for (const RM_NodeInfoEntry& entry : std::span(list->entries, 3)) {
                        const bool isReportedAsBound = outcome.status == RM_STATUS_OK && entry.nodeState == 0;
                        EXPECT_TRUE(!isReportedAsBound || !(mode & BIND_NOW) ||
                                    isBoundIn(sim::BindingSet::Running, entry));
                        EXPECT_TRUE(!isReportedAsBound || !(mode & BIND_STORED) ||
                                    isBoundIn(sim::BindingSet::Stored, entry));
                    }
                },
        });
    }
}

TEST_F(BindingFailures, ReportsFailureIfAgentRefusesRequest)
{
    const HBA_NAME host = startRemoteHost(), name = remoteWwpnOf(port(0xE200));
    // The agent refuses a request with status 1, with status 0, or because it does not support the request.
    sim::AgentCalls withStatus(*agent), withStatusZero(*agent, "refuse", "ff 0 0"),
        unsupported(*agent, "refuse", "1 0 0");
    List list;
    sim::testWithEachCallFailing({
        .prepare = [&] { EXPECT_EQ(RM_RemoveAllPersistentBindings(host, name), RM_STATUS_OK); },
        .operation =
            [&] {
                list = createThreeBindings(targetWwpn(port(0xE200), 1));
                return RM_SetPersistentBinding(host, name, BIND_STORED, list.get());
            },
        .check =
            [&](const sim::Outcome& outcome) {
                EXPECT_NE(outcome.status, RM_STATUS_OK);
                EXPECT_THAT(valuesOf(list, &RM_NodeInfoEntry::nodeState), testing::Each(UNTOUCHED));
                EXPECT_THAT(readBoundNumbers(host, name, BINDINGS_CONFIGURED), ElementsAre());
            },
        .sources = {&withStatus, &withStatusZero, &unsupported},
    });
}

TEST_F(BindingFailures, WritesMethodIntoConfigurationOfOldDriver)
{
    const HBA_NAME name = wwpnOf(port(0xE200));
    // Returns the two settings of the port as they appear in the file.
    const auto formatSettings = [key = "int frfc" + std::to_string(adapters[port(0xE200)->board].driverInstance)](
                                    const char* automap, const char* method) {
        return key + "_automap = " + automap + ";\n" + key + "_fcp_bind_method = " + method + ";\n";
    };
    initDirPaths();
    std::filesystem::create_directories("/etc/frfc");
    std::filesystem::remove(FRFC_CONF_FILE);
    std::filesystem::create_symlink("frfc/frfc.conf", FRFC_CONF_FILE);
    ASSERT_TRUE(replaceFile(FRFC_CONF_FILE, formatSettings("1", "2"), 0644));

    EXPECT_EQ(RM_SetBindingSupport(LOCAL_HOST, name, BIND_TO_WWNN), RM_STATUS_OK);
    std::string text;
    EXPECT_TRUE(readWholeFile(FRFC_CONF_FILE, text));
    EXPECT_EQ(text, formatSettings("0", "1"));
}

TEST_F(BindingFailures, ReturnsNoListIfReadFails)
{
    sim::Port& port = this->port(0xE200);
    const HBA_NAME name = wwpnOf(port);
    constexpr int UNKNOWN_SOURCE = 2;
    EXPECT_THAT(readBoundNumbers(LOCAL_HOST, name, UNKNOWN_SOURCE), ElementsAre());
    EXPECT_THAT(readBoundNumbers(CIM_HOST, name, BINDINGS_CONFIGURED), ElementsAre());

    // The HBA API returns success and the count 2, although the list has a capacity of 1.
    ASSERT_EQ(RM_SetPersistentBinding(LOCAL_HOST, name, BIND_STORED, createThreeBindings(targetWwpn(port, 1)).get()),
              RM_STATUS_OK);
    sim::injectFault({.call = "HBA_GetPersistentBindingV2", .result = 0, .status = 1, .takesEffect = true});
    EXPECT_EQ(RM_GetPersistentBinding(LOCAL_HOST, name, BINDINGS_CONFIGURED, createList(1).get()),
              RM_STATUS_ERROR_MORE_DATA);

    // The port does not support lists of targets.
    inventory.GetHbaPortObject(name)->m_Features[FEATURE_TARGETMAP] = 0;
    int32_t support;
    EXPECT_EQ(RM_GetBindingSupport(LOCAL_HOST, name, UNKNOWN_SOURCE, &support), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_SetPersistentBinding(LOCAL_HOST, name, 0, createList(1).get()), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}
