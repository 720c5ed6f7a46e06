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

List listOf(uint32_t count)
{
    return makeEntryList(&RM_BindingList::NumberOfEntries, count);
}

Numbers column(const List& list, uint32_t RM_NodeInfoEntry::*member)
{
    Numbers numbers;
    for (uint32_t i = 0; i < list->NumberOfEntries; ++i)
        numbers.push_back(list->entries[i].*member);
    return numbers;
}

Numbers boundNumbers(HBA_NAME host, HBA_NAME port, int source)
{
    const List list = listOf(64);
    EXPECT_EQ(RM_GetPersistentBinding(host, port, source, list.get()), 0u);
    return column(list, &RM_NodeInfoEntry::targetID);
}

// A target at the number that it has, one that is not there yet, and a third that wants the number of the second. Their
// status words hold what a list of targets leaves there.
List threeBindings(HBA_NAME present)
{
    List list = listOf(3);
    list->entries[0] = {.Type = NODE_BY_WWPN, .targetID = 1, .wwpn = present, .nodeState = 0x23};
    list->entries[1] = {.Type = NODE_BY_WWNN, .targetID = 9, .wwnn = {{0x50, 1, 2, 3}}, .nodeState = 0x23};
    list->entries[2] = {.Type = NODE_BY_D_ID, .targetID = 9, .d_id = 0x010203, .nodeState = 0x23};
    return list;
}

class Bindings : public EitherHostTest {
protected:
    Numbers running() const { return boundNumbers(host, name, BINDINGS_CURRENT); }
    Numbers stored() const { return boundNumbers(host, name, BINDINGS_CONFIGURED); }
};
ON_EITHER_HOST(Bindings);

using BindingsOfOneHost = TwoHostsTest;

}  // namespace

TEST_P(Bindings, EachModeBindsWhereItSays)
{
    const Numbers none, both = {1, 9};
    const struct {
        uint32_t mode;
        Numbers statuses, now, afterReload;
    } rows[] = {
        {0, {0x23, 0x23, 0x23}, none, none},
        {BIND_STORED, {0, 0, HBA_STATUS_ERROR_LOCAL_SCSIID_BOUND}, none, both},
        {BIND_NOW, {0, 0, 224}, both, none},
        {BIND_STORED | BIND_NOW, {0, 0, HBA_STATUS_ERROR_LOCAL_SCSIID_BOUND}, both, both},
        {5, isLocal() ? Numbers{0, 0, HBA_STATUS_ERROR_LOCAL_SCSIID_BOUND} : Numbers{0x23, 0x23, 0x23},
         isLocal() ? both : none, isLocal() ? both : none},
    };
    choosePort(0xE200);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.mode);
        const List list = threeBindings(targetWwpn(port(0xE200), 1));
        EXPECT_EQ(RM_SetPersistentBinding(host, name, row.mode, list.get()), 0u);
        EXPECT_EQ(column(list, &RM_NodeInfoEntry::nodeState), row.statuses);
        EXPECT_EQ(running(), row.now);
        EXPECT_EQ(stored(), row.afterReload);
        reloadDriver();
        EXPECT_EQ(running(), row.afterReload);

        EXPECT_EQ(RM_RemoveAllPersistentBindings(host, name), 0u);
        EXPECT_EQ(running(), row.afterReload) << "only the stored ones go";
        reloadDriver();
    }
}

TEST_P(Bindings, ATargetMovesToItsNumberWithTheNextStart)
{
    choosePort(0xE200);
    const auto numbers = [&] {
        const List nodes = listOf(8);
        EXPECT_EQ(RM_GetAllNodeInfo(host, name, nodes.get()), 0u);
        return column(nodes, &RM_NodeInfoEntry::targetID);
    };
    const List list = listOf(1);
    list->entries[0] = {.Type = NODE_BY_WWPN, .targetID = 0, .wwpn = targetWwpn(port(0xE200), 2)};
    strcpy(list->entries[0].LUID, "mine");
    ASSERT_EQ(RM_SetPersistentBinding(host, name, BIND_STORED | BIND_NOW, list.get()), 0u);
    EXPECT_EQ(list->entries[0].nodeState, 224u) << "the running driver's refusal stays, although it was stored";
    EXPECT_STREQ(list->entries[0].LUID, "mine");
    EXPECT_THAT(numbers(), ElementsAre(0, 1, 2));
    reloadDriver();
    EXPECT_THAT(numbers(), ElementsAre(1, 2, 0));

    for (const uint32_t status : {0, HBA_STATUS_ERROR_NO_SUCH_BINDING}) {
        ASSERT_EQ(RM_RemovePersistentBinding(host, name, list.get()), 0u);
        EXPECT_EQ(list->entries[0].nodeState, status);
    }
    reloadDriver();
    EXPECT_THAT(numbers(), ElementsAre(0, 1, 2));
}

TEST_P(Bindings, FortyComeBackWholeOrNotAtAll)
{
    choosePort(0xE200);
    const List set = listOf(40);
    for (uint32_t i = 0; i < 40; ++i)
        set->entries[i] = {
            .Type = NODE_BY_D_ID, .targetID = 100 + i, .d_id = 0x020000 + i, .wwpn = {{0x50, uint8_t(i)}}};
    ASSERT_EQ(RM_SetPersistentBinding(host, name, BIND_STORED, set.get()), 0u);

    const List few = listOf(39);
    EXPECT_EQ(RM_GetPersistentBinding(host, name, BINDINGS_CONFIGURED, few.get()), 7u);
    EXPECT_EQ(few->NumberOfEntries, 40u);
    EXPECT_EQ(few->entries[0].Type, 0u);
    const List all = listOf(40);
    ASSERT_EQ(RM_GetPersistentBinding(host, name, BINDINGS_CONFIGURED, all.get()), 0u);
    EXPECT_EQ(memcmp(all->entries, set->entries, 40 * sizeof(RM_NodeInfoEntry)), 0);
    if (isLocal())
        return;

    const auto page = [](size_t size) { return formatAcceptOrder("171", std::string(2 * (16 + size), '0')); };
    const struct {
        const char* what;
        std::string order;
        int served;  // before: the count, then pages of 16, 16 and 8
        RM_STATUS status;
    } rows[] = {
        {"short", page(568 * 2 - 4), 2, 188},   {"surplus", page(568 * 9), 3, 188},      {"empty", page(0), 3, 188},
        {"missing", "refuse 171 ff 0 5", 2, 1}, {"no count", "refuse 171 ff 0 5", 0, 5},
    };
    for (const auto& row : rows) {
        agent->sendOrder("normal");
        agent->sendOrder(row.order);
        agent->sendOrder("after 171 " + std::to_string(row.served));
        EXPECT_EQ(RM_GetPersistentBinding(host, name, BINDINGS_CONFIGURED, listOf(40).get()), row.status) << row.what;
    }
}

TEST_P(Bindings, PortTellsWhatItCanBind)
{
    choosePort(0xE200);
    uint32_t capability = 0;
    EXPECT_EQ(RM_GetBindingCapability(host, name, &capability), 0u);
    EXPECT_EQ(capability, 0x3007u);
    int32_t value = 77;
    EXPECT_EQ(RM_GetBindingSupport(host, name, BINDINGS_CONFIGURED, &value), 2u);
    EXPECT_EQ(RM_GetBindingSupport(host, name, BINDINGS_CURRENT, &value), 0u);
    EXPECT_EQ(value, BIND_AUTOMAP | BIND_TO_WWPN);
    EXPECT_EQ(RM_SetBindingSupport(host, name, BIND_TO_WWPN | BIND_TO_WWNN), 4u);
    RM_BindingRange range;
    memset(&range, 0xEE, sizeof range);
    EXPECT_EQ(RM_GetRangeValue(host, name, &range), 0u);
    EXPECT_THAT((std::bit_cast<std::array<uint32_t, 7>>(range)), ElementsAre(0, 0, 0, 254, 0, 0, 0));

    EXPECT_EQ(RM_AutoPBConfigure(host, name, 2), isLocal() ? 2u : 0u);
    EXPECT_EQ(RM_AutoPBState(host, name, &value), 0u);
    EXPECT_EQ(value, isLocal() ? 4 : 2);

    EXPECT_THAT(
        (Numbers{RM_GetPersistentBinding(host, name, 0, nullptr), RM_SetPersistentBinding(host, name, 1, nullptr),
                 RM_RemovePersistentBinding(host, name, nullptr)}),
        testing::Each(186u));
    EXPECT_THAT((Numbers{RM_GetBindingCapability(host, name, nullptr), RM_GetBindingSupport(host, name, 1, nullptr),
                         RM_GetRangeValue(host, name, nullptr), RM_AutoPBState(host, name, nullptr)}),
                testing::Each(4u));
}

TEST_F(BindingsOfOneHost, NothingReadsAsBoundThatIsNot)
{
    sim::Port& port = this->port(0xE200);
    const HBA_NAME name = wwpnOf(port);
    List list;
    for (const uint32_t mode : {BIND_STORED, BIND_NOW, BIND_STORED | BIND_NOW}) {
        SCOPED_TRACE(mode);
        const auto isIn = [&](sim::BindingSet from, const RM_NodeInfoEntry& entry) {
            const sim::BindBy by = entry.Type == NODE_BY_WWPN   ? sim::BindBy::Wwpn
                                   : entry.Type == NODE_BY_WWNN ? sim::BindBy::Wwnn
                                                                : sim::BindBy::FcId;
            return std::ranges::count(sim::bindings(port, from), by, &sim::Binding::by) == 1;
        };
        sim::testWithEachCallFailing({
            .operation =
                [&] {
                    list = threeBindings(targetWwpn(port, 1));
                    return RM_SetPersistentBinding(LOCAL_HOST, name, mode, list.get());
                },
            .check =
                [&](const sim::Outcome& outcome) {
                    for (const RM_NodeInfoEntry& entry : std::span(list->entries, 3)) {
                        const bool readsAsBound = outcome.status == 0 && entry.nodeState == 0;
                        EXPECT_TRUE(!readsAsBound || !(mode & BIND_NOW) || isIn(sim::BindingSet::Running, entry));
                        EXPECT_TRUE(!readsAsBound || !(mode & BIND_STORED) || isIn(sim::BindingSet::Stored, entry));
                    }
                },
        });
    }
}

TEST_F(BindingsOfOneHost, NothingReadsAsBoundThatAnAgentRefused)
{
    const HBA_NAME host = startRemoteHost(), name = remoteWwpnOf(port(0xE200));
    sim::AgentCalls withStatus(*agent), withStatusZero(*agent, "refuse", "ff 0 0"), unknown(*agent, "refuse", "1 0 0");
    List list;
    sim::testWithEachCallFailing({
        .prepare = [&] { EXPECT_EQ(RM_RemoveAllPersistentBindings(host, name), 0u); },
        .operation =
            [&] {
                list = threeBindings(targetWwpn(port(0xE200), 1));
                return RM_SetPersistentBinding(host, name, BIND_STORED, list.get());
            },
        .check =
            [&](const sim::Outcome& outcome) {
                EXPECT_NE(outcome.status, 0u);
                EXPECT_THAT(column(list, &RM_NodeInfoEntry::nodeState), testing::Each(0x23u));
                EXPECT_THAT(boundNumbers(host, name, BINDINGS_CONFIGURED), ElementsAre());
            },
        .sources = {&withStatus, &withStatusZero, &unknown},
    });
}

TEST_F(BindingsOfOneHost, TheWayOfBindingIsWrittenIntoTheDriversFile)
{
    const HBA_NAME name = wwpnOf(port(0xE200));
    const auto lines = [key = "int frfc" + std::to_string(adapters[port(0xE200)->board].driverInstance)](
                           const char* automap, const char* method) {
        return key + "_automap = " + automap + ";\n" + key + "_fcp_bind_method = " + method + ";\n";
    };
    initDirPaths();
    std::filesystem::create_directories("/etc/frfc");
    std::filesystem::remove(FRFC_CONF_FILE);
    std::filesystem::create_symlink("frfc/frfc.conf", FRFC_CONF_FILE);
    ASSERT_TRUE(replaceFile(FRFC_CONF_FILE, lines("1", "2"), 0644));

    EXPECT_EQ(RM_SetBindingSupport(LOCAL_HOST, name, BIND_TO_WWNN), 0u);
    std::string text;
    EXPECT_TRUE(readWholeFile(FRFC_CONF_FILE, text));
    EXPECT_EQ(text, lines("0", "1"));
}

TEST_F(BindingsOfOneHost, WhatCannotBeReadIsNoList)
{
    sim::Port& port = this->port(0xE200);
    const HBA_NAME name = wwpnOf(port);
    EXPECT_THAT(boundNumbers(LOCAL_HOST, name, 2), ElementsAre());
    EXPECT_THAT(boundNumbers(CIM_HOST, name, BINDINGS_CONFIGURED), ElementsAre());

    ASSERT_EQ(RM_SetPersistentBinding(LOCAL_HOST, name, BIND_STORED, threeBindings(targetWwpn(port, 1)).get()), 0u);
    sim::injectFault({.call = "HBA_GetPersistentBindingV2", .result = 0, .status = 1, .takesEffect = true});
    EXPECT_EQ(RM_GetPersistentBinding(LOCAL_HOST, name, BINDINGS_CONFIGURED, listOf(1).get()), 7u)
        << "0 with a count of 2";

    inventory.GetHbaPortObject(name)->m_Features[FEATURE_TARGETMAP] = 0;
    int32_t support;
    EXPECT_EQ(RM_GetBindingSupport(LOCAL_HOST, name, 2, &support), 251u);
    EXPECT_EQ(RM_SetPersistentBinding(LOCAL_HOST, name, 0, listOf(1).get()), 251u);
}
