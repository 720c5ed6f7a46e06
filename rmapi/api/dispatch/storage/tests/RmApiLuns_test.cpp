// CTest runs this file on a simulated host: --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include "RmLuns.h"
#include "RmScsi.h"
#include "simulation/testing/EitherHostTest.h"

namespace {

using testing::ElementsAre;

class LunPriorities : public EitherHostTest {
protected:
    // Reads the priorities from one of the driver's two lists: OAS_CURRENT or OAS_CONFIGURED. Returns
    // "LUN:state:priority" for each LUN that has a priority. Checks that RM_GetOASLunList() and RM_GetOASLunListV2()
    // return the same LUNs.
    std::string readPriorities(uint32_t selector) const
    {
        constexpr uint32_t CAPACITY = 8;
        const auto first = makeEntryList(&RM_OAS_LUN_LIST::count, CAPACITY);
        const auto second = makeEntryList(&RM_OAS_LUN_LIST_V2::count, CAPACITY);
        EXPECT_EQ(RM_GetOASLunList(host, name, m_initiator, m_target, selector, first.get()), RM_STATUS_OK);
        EXPECT_EQ(RM_GetOASLunListV2(host, name, m_initiator, m_target, selector, second.get()), RM_STATUS_OK);
        EXPECT_EQ(uint32_t(first->count), second->count);
        std::string text;
        for (uint32_t i = 0; i < second->count; ++i) {
            // Both versions have the same fields, but only the second version also contains the priority.
            const RM_OAS_LUN_ENTRY_V2& entry = second->entries[i];
            EXPECT_EQ(memcmp(&first->entries[i], &entry, offsetof(RM_OAS_LUN_ENTRY_V2, priority)), 0);
            EXPECT_EQ(loadLe<uint64_t>(entry.fcpLun), fcpLun(uint32_t(entry.lun)));
            if (entry.state)  // 0: the LUN has lost its priority
                text += std::to_string(entry.lun) + ":" + std::to_string(entry.state) + ":" +
                        std::to_string(entry.priority) + " ";
        }
        return text;
    }

    const HBA_NAME& m_initiator = name;  // the port itself, and not one of its virtual ports
    const HBA_NAME m_target = targetWwpn(port(DIREZOV_G5), 0);
};
ON_EITHER_HOST(LunPriorities);

class RemoteLuns : public TwoHostsTest {
protected:
    // The two lists of masks on the remote host. A port cannot use a masked LUN.
    enum MaskList : uint32_t { CURRENT = 0, STORED = 1 };

    // The target has three LUNs: 0, 1 and 300. Returns "m" for each LUN that is masked, and "-" for each other LUN.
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

    // Returns the numbers of the target's LUNs that the operating system of the remote host has found.
    std::vector<uint32_t> listFoundLuns() const
    {
        const auto mapping = makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, 64);
        EXPECT_EQ(RM_GetFcpTargetMapping(host, name, mapping.get()), RM_STATUS_OK);
        std::vector<uint32_t> numbers;
        for (const RM_FcpScsiEntry& entry : std::span(mapping->entries, mapping->NumberOfEntries))
            if (entry.PortWWN == m_target)
                numbers.push_back(entry.ScsiOSLun);
        return numbers;
    }

    static constexpr uint32_t PRIORITY_COUNT = 600;  // too many for a single reply

    const HBA_NAME host = startRemoteHost("adapterctl set 0 oas.entries " + std::to_string(PRIORITY_COUNT));
    const HBA_NAME name = remoteWwpnOf(port(DIREZOV_G5)), m_target = targetWwpn(port(DIREZOV_G5), 0);
    const HBA_NAME& m_initiator = name;  // the port itself, and not one of its virtual ports
};

}  // namespace

TEST_P(LunPriorities, ChangeInRunningDriverOrItsConfigurationOrBoth)
{
    constexpr uint32_t DISABLED = 0, ENABLED = 1;
    choosePort(DIREZOV_G5);

    // Three LUNs get a priority: in the running driver, in its configuration, and in both. readPriorities() returns
    // "LUN:state:priority" for each of them.
    const auto enablePriority = [&](uint32_t option, uint32_t lun, uint8_t priority) {
        const RM_OAS_LUN_INFO info{.version = 1, .priority = priority, .lun = lun, .state = ENABLED};
        return RM_SetOASLunInfo(host, name, m_initiator, m_target, option, &info);
    };
    EXPECT_EQ(enablePriority(OAS_DRIVER_ONLY, 0, 10), RM_STATUS_OK);
    EXPECT_EQ(enablePriority(OAS_CONFIGURATION_ONLY, 1, 11), RM_STATUS_OK);
    EXPECT_EQ(enablePriority(OAS_BOTH, 300, 12), RM_STATUS_OK);
    EXPECT_EQ(readPriorities(OAS_CURRENT), "0:1:10 300:1:12 ");
    EXPECT_EQ(readPriorities(OAS_CONFIGURED), "1:1:11 300:1:12 ");

    // One LUN is disabled in the configuration, and all LUNs in the running driver.
    EXPECT_EQ(RM_SetOASLunState(host, name, m_initiator, m_target, 300, DISABLED, OAS_CONFIGURATION_ONLY),
              RM_STATUS_OK);
    EXPECT_EQ(RM_SetOASLunState(host, name, m_initiator, m_target, OAS_ALL_LUNS, DISABLED, OAS_DRIVER_ONLY),
              RM_STATUS_OK);
    EXPECT_EQ(readPriorities(OAS_CURRENT), "");
    EXPECT_EQ(readPriorities(OAS_CONFIGURED), "1:1:11 ");

    // One call can disable all LUNs, but not enable all of them. The initiator and the target must exist.
    const HBA_NAME unknownInitiator = m_target, unknownTarget = name;
    EXPECT_EQ(RM_SetOASLunState(host, name, m_initiator, m_target, OAS_ALL_LUNS, ENABLED, OAS_BOTH),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetOASLunState(host, name, unknownInitiator, m_target, 0, ENABLED, OAS_BOTH),
              RM_STATUS_ERROR_INITIATOR_NOT_FOUND);
    EXPECT_EQ(RM_SetOASLunState(host, name, m_initiator, unknownTarget, 0, ENABLED, OAS_BOTH),
              RM_STATUS_ERROR_TARGET_NOT_FOUND);

    EXPECT_EQ(RM_SetOASLunInfo(host, name, m_initiator, m_target, OAS_BOTH, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetOASLunList(host, name, m_initiator, m_target, OAS_CURRENT, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_GetOASLunListV2(host, name, m_initiator, m_target, OAS_CURRENT, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
}

TEST_F(RemoteLuns, ReadsLongListOfPrioritiesWithSeveralRequests)
{
    // One reply has at most 9216 bytes, and cannot contain all 600 priorities (PRIORITY_COUNT). In the first version of
    // the function, an entry has 36 bytes, so three requests are necessary.
    const auto listV1 = makeEntryList(&RM_OAS_LUN_LIST::count, PRIORITY_COUNT);
    ASSERT_EQ(RM_GetOASLunList(host, name, m_initiator, m_target, OAS_CURRENT, listV1.get()), RM_STATUS_OK);
    EXPECT_EQ(agent->receivedRequests().size(), 3u);

    // In the second version, an entry has only 24 bytes, so two requests are sufficient.
    const auto listV2 = makeEntryList(&RM_OAS_LUN_LIST_V2::count, PRIORITY_COUNT + 1);
    ASSERT_EQ(RM_GetOASLunListV2(host, name, m_initiator, m_target, OAS_CURRENT, listV2.get()), RM_STATUS_OK);
    EXPECT_EQ(agent->receivedRequests().size(), 3u + 2u);

    // The agent adds simulated LUNs to the list. Their numbers are above those of all real LUNs. The priorities count
    // from 0 to 126, and then begin with 0 again.
    ASSERT_EQ(listV2->count, PRIORITY_COUNT);
    for (uint32_t i = 0; i < PRIORITY_COUNT; ++i) {
        ASSERT_EQ(uint64_t(listV1->entries[i].lun), sim::MAX_LUNS + i);
        ASSERT_EQ(listV2->entries[i].priority, i % 127);
    }

    const auto smallList = makeEntryList(&RM_OAS_LUN_LIST_V2::count, PRIORITY_COUNT - 1);
    EXPECT_EQ(RM_GetOASLunListV2(host, name, m_initiator, m_target, OAS_CURRENT, smallList.get()),
              RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(smallList->count, PRIORITY_COUNT);
}

TEST_F(RemoteLuns, FailUnlessAllPrioritiesArrive)
{
    // The complete list of priorities needs three requests. In each row, the agent refuses some of these requests, or
    // sends wrong replies. The strings are parts of the orders to the agent.
    const std::string opcode = opcodes::LUN_PRIORITIES;
    // The numbers of a refusal are its reason, its explanation and its status, in hexadecimal digits.
    const std::string refuse = "refuse " + opcode + " ff 0 17";  // 0x17 is RM_STATUS_ERROR_FEATURE_DISABLED
    const std::string refuseWithoutStatus = "refuse " + opcode + " ff 0 0";
    const std::string onlyAfterFirstReply = "after " + opcode + " 1", onlyTwice = "times " + opcode + " 2";
    // A reply begins with two words that the library does not use, and the number of priorities. An entry has 36 bytes.
    const std::string unusedWords(16, '0'), count = "00000258";
    constexpr size_t ENTRY_SIZE = 36, HEX_DIGITS_PER_BYTE = 2;
    const auto replyWithEntriesOfSize = [&](size_t size) {
        return formatOrderToReplyWithPayload(opcode,
                                             unusedWords + count + std::string(HEX_DIGITS_PER_BYTE * size, '0'));
    };
    // If the agent refuses the first request, the call fails at once. If it refuses a later request, the library
    // repeats this request. After the first request, the library sends at most 100 requests.
    constexpr size_t MAX_REQUESTS = 1 + 100;
    const struct {
        const char* title;
        std::vector<std::string> orders;
        RM_STATUS status;
        size_t requests;
    } rows[] = {
        {"second request is refused twice", {refuse, onlyAfterFirstReply, onlyTwice}, RM_STATUS_OK, 3 + 2},
        {"second request is always refused",
         {refuse, onlyAfterFirstReply},
         RM_STATUS_ERROR_FEATURE_DISABLED,
         MAX_REQUESTS},
        {"first request is refused without a status", {refuseWithoutStatus}, RM_STATUS_ERROR, 1},
        {"second reply ends within an entry",
         {replyWithEntriesOfSize(ENTRY_SIZE - 1), onlyAfterFirstReply},
         RM_STATUS_ERROR_BAD_DATA,
         2},
        {"each reply contains only one entry", {replyWithEntriesOfSize(ENTRY_SIZE)}, RM_STATUS_ERROR, MAX_REQUESTS},
    };
    static_assert(PRIORITY_COUNT == 0x258);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        agent->replyNormally();
        for (const std::string& order : row.orders)
            agent->sendOrder(order);
        const auto list = makeEntryList(&RM_OAS_LUN_LIST::count, PRIORITY_COUNT);
        EXPECT_EQ(RM_GetOASLunList(host, name, m_initiator, m_target, OAS_CURRENT, list.get()), row.status);
        EXPECT_EQ(agent->receivedRequests().size(), row.requests);
    }
}

TEST_F(RemoteLuns, ListChangedMasks)
{
    // The remote host has two lists of masks. In the current list, mask the second LUN. In the stored list, mask the
    // whole target, and then unmask its first two LUNs.
    constexpr uint32_t CHANGE_STORED = 1, CHANGE_CURRENT = 2;  // RM_SetLunMask() has its own numbers for the two lists
    constexpr uint32_t FIRST_LUN = 0, SECOND_LUN = 1, NO_COUNT = 0;
    ASSERT_EQ(RM_SetLunMask(host, name, m_target, CHANGE_CURRENT, SECOND_LUN, 1, RM_MASKFLAG_MASK_LUN), RM_STATUS_OK);
    ASSERT_EQ(RM_SetLunMask(host, name, m_target, CHANGE_STORED, FIRST_LUN, NO_COUNT, RM_MASKFLAG_MASK_TARGET),
              RM_STATUS_OK);
    ASSERT_EQ(RM_SetLunMask(host, name, m_target, CHANGE_STORED, FIRST_LUN, 2, RM_MASKFLAG_UNMASK_LUN), RM_STATUS_OK);
    // readMasks() returns one character for each of the three LUNs of the target: 'm' if the LUN is masked.
    EXPECT_EQ(readMasks(CURRENT), "-m-");
    EXPECT_EQ(readMasks(STORED), "--m");

    // The list also contains a setting for the whole port, and one for the whole target. The target remains masked,
    // although two of its LUNs were unmasked later.
    constexpr int32_t UNTOUCHED = 7;
    int32_t isPortUnmasked = UNTOUCHED, isTargetUnmasked = UNTOUCHED;
    EXPECT_EQ(RM_GetLunUnMaskByHba(host, name, STORED, &isPortUnmasked), RM_STATUS_OK);
    EXPECT_EQ(RM_GetLunUnMaskByTarget(host, name, m_target, STORED, &isTargetUnmasked), RM_STATUS_OK);
    EXPECT_EQ(isPortUnmasked, 1);
    EXPECT_EQ(isTargetUnmasked, 0);

    // The operating system of the remote host only finds LUNs that are not masked in the current list. A scan for LUNs
    // activates the stored masks.
    EXPECT_THAT(listFoundLuns(), ElementsAre(0, 300));
    EXPECT_EQ(RM_RescanLuns(host, name, m_target), RM_STATUS_OK);
    EXPECT_EQ(readMasks(CURRENT), "--m");
    EXPECT_THAT(listFoundLuns(), ElementsAre(0, 1));

    // After the order "surplus 1", the agent reports four LUNs, but its reply contains only three. So the call fails if
    // the list has the capacity four.
    const auto list = makeEntryList(&RM_LUN_LIST::count, 4);
    agent->sendOrder("surplus 1");
    EXPECT_EQ(RM_GetLunList(host, name, m_target, CURRENT, list.get()), RM_STATUS_ERROR_BAD_DATA);

    // With the capacity three, the list is too small for the reported number, and receives only this number.
    list->count = 3;
    EXPECT_EQ(RM_GetLunList(host, name, m_target, CURRENT, list.get()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(list->count, 4u);

    // If the capacity is 0, RM_GetLunList() reports that the list is too small, and does not check the host.
    list->count = 0;
    EXPECT_EQ(RM_GetLunList(CIM_HOST, name, m_target, CURRENT, list.get()), RM_STATUS_ERROR_MORE_DATA);
}

TEST_F(TwoHostsTest, ChecksLunMaskBeforeItRefusesLocalPort)
{
    // RM_SetLunMask() first checks its arguments, and then refuses a local port. So a call with valid arguments returns
    // RM_STATUS_ERROR_NOT_SUPPORTED.
    constexpr RM_STATUS VALID = RM_STATUS_ERROR_NOT_SUPPORTED, INVALID = RM_STATUS_ERROR_PARAM_VALUE;
    constexpr uint32_t UNKNOWN_OPERATION = 3;
    const struct {
        const char* title;
        uint32_t firstLun, count, operation;
        RM_STATUS status;
    } rows[] = {
        {"up to the largest LUN, 254", 200, 55, RM_MASKFLAG_MASK_LUN, VALID},
        {"one LUN too many", 200, 56, RM_MASKFLAG_MASK_LUN, INVALID},
        {"sum of more than 32 bits", UINT32_MAX, 2, RM_MASKFLAG_MASK_LUN, INVALID},
        {"mask no LUN", 0, 0, RM_MASKFLAG_MASK_LUN, INVALID},
        {"unmask a target without a count", 0, 0, RM_MASKFLAG_UNMASK_TARGET, INVALID},
        {"mask a target without a count", 0, 0, RM_MASKFLAG_MASK_TARGET, VALID},
        {"mask a port without a count", 0, 0, RM_MASKFLAG_MASK_HBA, VALID},
        {"unmask a port", 0, 1, RM_MASKFLAG_UNMASK_HBA, VALID},
        {"unknown operation", 0, 1, UNKNOWN_OPERATION, INVALID},
    };
    constexpr HBA_NAME ANY_TARGET = {};
    constexpr uint32_t CHANGE_STORED = 1;
    for (const auto& row : rows)
        EXPECT_EQ(RM_SetLunMask(LOCAL_HOST, wwpnOf(port(DIREZOV_G5)), ANY_TARGET, CHANGE_STORED, row.firstLun,
                                row.count, row.operation),
                  row.status)
            << row.title;
}
