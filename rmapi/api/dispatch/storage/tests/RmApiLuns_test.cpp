// run: simhost --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include "RmLuns.h"
#include "simulation/testing/EitherHostTest.h"

namespace {

using testing::ElementsAre;

class LunPriorities : public EitherHostTest {
protected:
    // Returns "LUN:state:priority" for each LUN that has a priority. Checks that both versions of the function return
    // the same LUNs.
    std::string readPriorities(uint32_t selector) const
    {
        const auto first = makeEntryList(&RM_OAS_LUN_LIST::count, 8);
        const auto second = makeEntryList(&RM_OAS_LUN_LIST_V2::count, 8);
        EXPECT_EQ(RM_GetOASLunList(host, name, name, m_target, selector, first.get()), RM_STATUS_OK);
        EXPECT_EQ(RM_GetOASLunListV2(host, name, name, m_target, selector, second.get()), RM_STATUS_OK);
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

class RemoteLuns : public TwoHostsTest {
protected:
    // The two lists of masks on the remote host.
    enum MaskList : uint32_t { CURRENT = 0, STORED = 1 };

    // Returns "m" for each LUN that is masked, and "-" for each other LUN.
    std::string readMasks(MaskList selector) const
    {
        const auto list = makeEntryList(&RM_LUN_LIST::count, 3);
        EXPECT_EQ(RM_GetLunList(host, name, m_target, selector, list.get()), RM_STATUS_OK);
        EXPECT_EQ(list->reserved, 1u) << "LUN 0 can be masked";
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

TEST_P(LunPriorities, ChangeInListsThatOptionSelects)
{
    constexpr uint32_t DISABLED = 0, ENABLED = 1;
    choosePort(0xE200);
    const auto enablePriority = [&](uint32_t option, uint32_t lun, uint8_t priority) {
        const RM_OAS_LUN_INFO info{.version = 1, .priority = priority, .lun = lun, .state = ENABLED};
        return RM_SetOASLunInfo(host, name, name, m_target, option, &info);
    };
    EXPECT_EQ(enablePriority(OAS_DRIVER_ONLY, 0, 10), RM_STATUS_OK);
    EXPECT_EQ(enablePriority(OAS_CONFIGURATION_ONLY, 1, 11), RM_STATUS_OK);
    EXPECT_EQ(enablePriority(OAS_BOTH, 300, 12), RM_STATUS_OK);
    EXPECT_EQ(readPriorities(OAS_CURRENT), "0:1:10 300:1:12 ");
    EXPECT_EQ(readPriorities(OAS_CONFIGURED), "1:1:11 300:1:12 ");

    EXPECT_EQ(RM_SetOASLunState(host, name, name, m_target, 300, DISABLED, OAS_CONFIGURATION_ONLY), RM_STATUS_OK);
    EXPECT_EQ(RM_SetOASLunState(host, name, name, m_target, OAS_ALL_LUNS, DISABLED, OAS_DRIVER_ONLY), RM_STATUS_OK);
    EXPECT_EQ(readPriorities(OAS_CURRENT), "");
    EXPECT_EQ(readPriorities(OAS_CONFIGURED), "1:1:11 ");

    // Invalid arguments: all LUNs cannot be enabled at once, and the initiator and the target must exist.
    EXPECT_EQ(RM_SetOASLunState(host, name, name, m_target, OAS_ALL_LUNS, ENABLED, OAS_BOTH),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetOASLunState(host, name, m_target, m_target, 0, ENABLED, OAS_BOTH),
              RM_STATUS_ERROR_INITIATOR_NOT_FOUND);
    EXPECT_EQ(RM_SetOASLunState(host, name, name, name, 0, ENABLED, OAS_BOTH), RM_STATUS_ERROR_TARGET_NOT_FOUND);
    EXPECT_EQ(RM_SetOASLunInfo(host, name, name, m_target, OAS_BOTH, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetOASLunList(host, name, name, m_target, 0, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_GetOASLunListV2(host, name, name, m_target, 0, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
}

TEST_F(RemoteLuns, ReadsLongListOfPrioritiesWithSeveralRequests)
{
    constexpr uint32_t PRIORITIES = 600;
    const auto first = makeEntryList(&RM_OAS_LUN_LIST::count, PRIORITIES);
    ASSERT_EQ(RM_GetOASLunList(host, name, name, m_target, 0, first.get()), RM_STATUS_OK);
    EXPECT_EQ(agent->receivedRequests().size(), 3u);
    const auto second = makeEntryList(&RM_OAS_LUN_LIST_V2::count, PRIORITIES + 1);
    ASSERT_EQ(RM_GetOASLunListV2(host, name, name, m_target, 0, second.get()), RM_STATUS_OK);
    EXPECT_EQ(agent->receivedRequests().size(), 3u + 2u) << "the second version needs two requests";
    ASSERT_EQ(second->count, PRIORITIES);
    for (uint32_t i = 0; i < PRIORITIES; ++i) {
        ASSERT_EQ(uint64_t(first->entries[i].lun), sim::MAX_LUNS + i);
        ASSERT_EQ(second->entries[i].priority, i % 127);
    }

    const auto few = makeEntryList(&RM_OAS_LUN_LIST_V2::count, PRIORITIES - 1);
    EXPECT_EQ(RM_GetOASLunListV2(host, name, name, m_target, 0, few.get()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(few->count, PRIORITIES);
}

TEST_F(RemoteLuns, FailIfPrioritiesAreMissing)
{
    const std::string READ_PRIORITIES = "1e7";  // the code of this request
    const std::string refusal = "refuse " + READ_PRIORITIES;
    const std::string afterFirstReply = "after " + READ_PRIORITIES + " 1";
    const std::string head = "000000000000000000000258";  // ends with the count, 600
    const struct {
        std::vector<std::string> orders;
        RM_STATUS status;
        size_t requests;  // the library gives up after 101 requests
    } rows[] = {
        // The agent refuses the second request, twice or always.
        {{refusal + " ff 0 17", afterFirstReply, "times " + READ_PRIORITIES + " 2"}, RM_STATUS_OK, 5},
        {{refusal + " ff 0 17", afterFirstReply}, RM_STATUS_ERROR_FEATURE_DISABLED, 101},
        // The agent refuses the first request, without a status code.
        {{refusal + " ff 0 0"}, RM_STATUS_ERROR, 1},
        // The second reply ends within an entry.
        {{formatAcceptOrder(READ_PRIORITIES, head + std::string(70, '0')), afterFirstReply},
         RM_STATUS_ERROR_BAD_DATA,
         2},
        // Each reply contains only one entry.
        {{formatAcceptOrder(READ_PRIORITIES, head + std::string(72, '0'))}, RM_STATUS_ERROR, 101},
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

TEST_F(RemoteLuns, ListChangedMasks)
{
    constexpr uint32_t CHANGE_STORED = 1, CHANGE_CURRENT = 2;  // scopes
    const auto readUnmaskSettings = [&] {
        int32_t settingOfPort = 7, settingOfTarget = 7;
        EXPECT_EQ(RM_GetLunUnMaskByHba(host, name, STORED, &settingOfPort), RM_STATUS_OK);
        EXPECT_EQ(RM_GetLunUnMaskByTarget(host, name, m_target, STORED, &settingOfTarget), RM_STATUS_OK);
        return std::array{settingOfPort, settingOfTarget};
    };
    ASSERT_EQ(RM_SetLunMask(host, name, m_target, CHANGE_CURRENT, 1, 1, RM_MASKFLAG_MASK_LUN), RM_STATUS_OK);
    ASSERT_EQ(RM_SetLunMask(host, name, m_target, CHANGE_STORED, 0, 0, RM_MASKFLAG_MASK_TARGET), RM_STATUS_OK);
    ASSERT_EQ(RM_SetLunMask(host, name, m_target, CHANGE_STORED, 0, 2, RM_MASKFLAG_UNMASK_LUN), RM_STATUS_OK);
    EXPECT_EQ(readMasks(CURRENT), "-m-");
    EXPECT_EQ(readMasks(STORED), "--m");
    EXPECT_THAT(readUnmaskSettings(), ElementsAre(1, 0));

    // A scan for LUNs activates the stored masks.
    EXPECT_EQ(RM_RescanLuns(host, name, m_target), RM_STATUS_OK);
    EXPECT_EQ(readMasks(CURRENT), "--m");

    // The agent reports four LUNs, but returns only three.
    const auto list = makeEntryList(&RM_LUN_LIST::count, 4);
    agent->sendOrder("surplus 1");
    EXPECT_EQ(RM_GetLunList(host, name, m_target, 0, list.get()), RM_STATUS_ERROR_BAD_DATA);
    list->count = 3;
    EXPECT_EQ(RM_GetLunList(host, name, m_target, 0, list.get()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(list->count, 4u);
    list->count = 0;
    EXPECT_EQ(RM_GetLunList(CIM_HOST, name, m_target, 0, list.get()), RM_STATUS_ERROR_MORE_DATA);
}

TEST_F(TwoHostsTest, ChecksLunMaskBeforeItRefusesLocalPort)
{
    constexpr uint32_t UNKNOWN_OPERATION = 3;
    constexpr RM_STATUS VALID = RM_STATUS_ERROR_NOT_SUPPORTED, INVALID = RM_STATUS_ERROR_PARAM_VALUE;
    const struct {
        uint32_t first, count, operation;
        RM_STATUS status;
    } rows[] = {
        // The last LUN can be 254.
        {200, 55, RM_MASKFLAG_MASK_LUN, VALID},
        {200, 56, RM_MASKFLAG_MASK_LUN, INVALID},
        {UINT32_MAX, 2, RM_MASKFLAG_MASK_LUN, INVALID},
        // Only two operations accept the count 0.
        {0, 0, RM_MASKFLAG_MASK_LUN, INVALID},
        {0, 0, RM_MASKFLAG_UNMASK_TARGET, INVALID},
        {0, 0, RM_MASKFLAG_MASK_TARGET, VALID},
        {0, 0, RM_MASKFLAG_MASK_HBA, VALID},
        {0, 1, RM_MASKFLAG_UNMASK_HBA, VALID},
        {0, 1, UNKNOWN_OPERATION, INVALID},
    };
    for (const auto& row : rows)
        EXPECT_EQ(RM_SetLunMask(LOCAL_HOST, wwpnOf(port(0xE200)), {}, 1, row.first, row.count, row.operation),
                  row.status)
            << row.first << " " << row.count << " " << row.operation;
}
