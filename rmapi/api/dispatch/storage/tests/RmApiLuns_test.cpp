// run: simhost --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include "RmLuns.h"
#include "simulation/testing/EitherHostTest.h"

namespace {

using testing::ElementsAre;

class LunPriorities : public EitherHostTest {
protected:
    // "LUN:state:priority" of those that are on. Both versions have to agree.
    std::string listed(uint32_t selector) const
    {
        const auto first = makeEntryList(&RM_OAS_LUN_LIST::count, 8);
        const auto second = makeEntryList(&RM_OAS_LUN_LIST_V2::count, 8);
        EXPECT_EQ(RM_GetOASLunList(host, name, name, m_target, selector, first.get()), 0u);
        EXPECT_EQ(RM_GetOASLunListV2(host, name, name, m_target, selector, second.get()), 0u);
        EXPECT_EQ(uint32_t(first->count), second->count);
        std::string text;
        for (uint32_t i = 0; i < second->count; ++i) {
            const RM_OAS_LUN_ENTRY_V2& entry = second->entries[i];
            EXPECT_EQ(memcmp(&first->entries[i], &entry, offsetof(RM_OAS_LUN_ENTRY_V2, priority)), 0);
            EXPECT_EQ(loadLe<uint64_t>(entry.fcpLun), fcpLun(uint32_t(entry.lun)));
            if (entry.state)
                text += std::to_string(entry.lun) + ":" + std::to_string(entry.state) + ":" +
                        std::to_string(entry.priority) + " ";
        }
        return text;
    }

    const HBA_NAME m_target = targetWwpn(port(0xE200), 0);
};
ON_EITHER_HOST(LunPriorities);

class LunsOfOtherHost : public TwoHostsTest {
protected:
    // "m" for each LUN that is masked, "-" for the others.
    std::string masks(uint32_t selector) const
    {
        const auto list = makeEntryList(&RM_LUN_LIST::count, 3);
        EXPECT_EQ(RM_GetLunList(host, name, m_target, selector, list.get()), 0u);
        EXPECT_EQ(list->reserved, 1u);
        EXPECT_EQ(loadLe<uint64_t>(list->entries[2].fcpLun), fcpLun(300));
        std::string text;
        for (const RM_LunEntry& entry : std::span(list->entries, list->count)) {
            EXPECT_EQ(entry.maskState, entry.flags);
            text += entry.flags ? '-' : 'm';
        }
        return text;
    }

    const HBA_NAME host = startRemoteHost("adapterctl set 0 oas.entries 600");
    const HBA_NAME name = remoteWwpnOf(port(0xE200)), m_target = targetWwpn(port(0xE200), 0);
};

}  // namespace

TEST_P(LunPriorities, EachOptionChangesItsLists)
{
    choosePort(0xE200);
    const auto set = [&](uint32_t option, uint32_t lun, uint8_t priority) {
        const RM_OAS_LUN_INFO info{.version = 1, .priority = priority, .lun = lun, .state = 1};
        return RM_SetOASLunInfo(host, name, name, m_target, option, &info);
    };
    EXPECT_EQ(set(OAS_DRIVER_ONLY, 0, 10), 0u);
    EXPECT_EQ(set(OAS_CONFIGURATION_ONLY, 1, 11), 0u);
    EXPECT_EQ(set(OAS_BOTH, 300, 12), 0u);
    EXPECT_EQ(listed(OAS_CURRENT), "0:1:10 300:1:12 ");
    EXPECT_EQ(listed(OAS_CONFIGURED), "1:1:11 300:1:12 ");

    EXPECT_EQ(RM_SetOASLunState(host, name, name, m_target, 300, 0, OAS_CONFIGURATION_ONLY), 0u);
    EXPECT_EQ(RM_SetOASLunState(host, name, name, m_target, OAS_ALL_LUNS, 0, OAS_DRIVER_ONLY), 0u);
    EXPECT_EQ(listed(OAS_CURRENT), "");
    EXPECT_EQ(listed(OAS_CONFIGURED), "1:1:11 ");

    EXPECT_EQ(RM_SetOASLunState(host, name, name, m_target, OAS_ALL_LUNS, 1, OAS_BOTH), 4u);
    EXPECT_EQ(RM_SetOASLunState(host, name, m_target, m_target, 0, 1, OAS_BOTH), 22u);
    EXPECT_EQ(RM_SetOASLunState(host, name, name, name, 0, 1, OAS_BOTH), 27u);
    EXPECT_EQ(RM_SetOASLunInfo(host, name, name, m_target, OAS_BOTH, nullptr), 4u);
    EXPECT_EQ(RM_GetOASLunList(host, name, name, m_target, 0, nullptr), 186u);
    EXPECT_EQ(RM_GetOASLunListV2(host, name, name, m_target, 0, nullptr), 186u);
}

TEST_F(LunsOfOtherHost, SixHundredPrioritiesComeInPages)
{
    const auto first = makeEntryList(&RM_OAS_LUN_LIST::count, 600);
    ASSERT_EQ(RM_GetOASLunList(host, name, name, m_target, 0, first.get()), 0u);
    EXPECT_EQ(agent->receivedRequests().size(), 3u);
    const auto second = makeEntryList(&RM_OAS_LUN_LIST_V2::count, 601);
    ASSERT_EQ(RM_GetOASLunListV2(host, name, name, m_target, 0, second.get()), 0u);
    EXPECT_EQ(agent->receivedRequests().size(), 3u + 2u);
    ASSERT_EQ(second->count, 600u);
    for (uint32_t i = 0; i < 600; ++i) {
        ASSERT_EQ(uint64_t(first->entries[i].lun), sim::MAX_LUNS + i);
        ASSERT_EQ(second->entries[i].priority, i % 127);
    }

    const auto few = makeEntryList(&RM_OAS_LUN_LIST_V2::count, 599);
    EXPECT_EQ(RM_GetOASLunListV2(host, name, name, m_target, 0, few.get()), 7u);
    EXPECT_EQ(few->count, 600u);
}

TEST_F(LunsOfOtherHost, MissingPrioritiesAreNeverASuccess)
{
    const std::string head = "000000000000000000000258";
    const struct {
        std::vector<std::string> orders;
        RM_STATUS status;
        size_t requests;
    } rows[] = {
        {{"refuse 1e7 ff 0 17", "after 1e7 1", "times 1e7 2"}, 0, 5},
        {{"refuse 1e7 ff 0 17", "after 1e7 1"}, 23, 101},
        {{"refuse 1e7 ff 0 0"}, 1, 1},
        {{formatAcceptOrder("1e7", head + std::string(70, '0')), "after 1e7 1"}, 188, 2},
        {{formatAcceptOrder("1e7", head + std::string(72, '0'))}, 1, 101},  // one entry at a time
    };
    for (const auto& row : rows) {
        agent->sendOrder("normal");
        for (const std::string& order : row.orders)
            agent->sendOrder(order);
        const auto list = makeEntryList(&RM_OAS_LUN_LIST::count, 600);
        EXPECT_EQ(RM_GetOASLunList(host, name, name, m_target, 0, list.get()), row.status) << row.orders[0];
        EXPECT_EQ(agent->receivedRequests().size(), row.requests) << row.orders[0];
    }
}

TEST_F(LunsOfOtherHost, MasksAreSetAndListed)
{
    constexpr uint32_t STORED = 1, IN_FORCE = 2;
    const auto unmasked = [&] {
        int32_t ofPort = 7, ofTarget = 7;
        EXPECT_EQ(RM_GetLunUnMaskByHba(host, name, 1, &ofPort), 0u);
        EXPECT_EQ(RM_GetLunUnMaskByTarget(host, name, m_target, 1, &ofTarget), 0u);
        return std::array{ofPort, ofTarget};
    };
    ASSERT_EQ(RM_SetLunMask(host, name, m_target, IN_FORCE, 1, 1, RM_MASKFLAG_MASK_LUN), 0u);
    ASSERT_EQ(RM_SetLunMask(host, name, m_target, STORED, 0, 0, RM_MASKFLAG_MASK_TARGET), 0u);
    ASSERT_EQ(RM_SetLunMask(host, name, m_target, STORED, 0, 2, RM_MASKFLAG_UNMASK_LUN), 0u);
    EXPECT_EQ(masks(0), "-m-");
    EXPECT_EQ(masks(1), "--m");
    EXPECT_THAT(unmasked(), ElementsAre(1, 0));
    EXPECT_EQ(RM_RescanLuns(host, name, m_target), 0u);
    EXPECT_EQ(masks(0), "--m");

    const auto list = makeEntryList(&RM_LUN_LIST::count, 4);
    agent->sendOrder("surplus 1");
    EXPECT_EQ(RM_GetLunList(host, name, m_target, 0, list.get()), 188u);
    list->count = 3;
    EXPECT_EQ(RM_GetLunList(host, name, m_target, 0, list.get()), 7u);
    EXPECT_EQ(list->count, 4u);
    list->count = 0;
    EXPECT_EQ(RM_GetLunList(CIM_HOST, name, m_target, 0, list.get()), 7u);
}

TEST_F(TwoHostsTest, MasksAreCheckedBeforeThisHostRefusesThem)
{
    const struct {
        uint32_t first, count, operation;
        RM_STATUS status;
    } rows[] = {
        {200, 55, RM_MASKFLAG_MASK_LUN, 2},
        {200, 56, RM_MASKFLAG_MASK_LUN, 21},
        {UINT32_MAX, 2, RM_MASKFLAG_MASK_LUN, 21},
        {0, 0, RM_MASKFLAG_MASK_LUN, 21},
        {0, 0, RM_MASKFLAG_UNMASK_TARGET, 21},
        {0, 0, RM_MASKFLAG_MASK_TARGET, 2},
        {0, 0, RM_MASKFLAG_MASK_HBA, 2},
        {0, 1, RM_MASKFLAG_UNMASK_HBA, 2},
        {0, 1, 3, 21},
    };
    for (const auto& row : rows)
        EXPECT_EQ(RM_SetLunMask(LOCAL_HOST, wwpnOf(port(0xE200)), {}, 1, row.first, row.count, row.operation),
                  row.status)
            << row.first << " " << row.count << " " << row.operation;
}
