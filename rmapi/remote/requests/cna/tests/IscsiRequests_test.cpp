// CTest runs this file on a simulated host: --scenario none --net iscsi=10.52.0.1
#include <vector>

#include "RmIscsi.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"

namespace {

// A port of the remote host, with the board number 8
constexpr HBA_NAME FUNCTION = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};
constexpr HBA_NAME CIM_HOST = {{HOST_CIM}}, LOCAL_HOST = {};  // hosts that are not managed through an agent

class RemoteIscsi : public CtTest {
protected:
    // Makes the port search for new targets, and then reads all targets into a list of this capacity.
    RM_STATUS readTargets(uint32_t capacity, HBA_NAME host, HBA_NAME function = FUNCTION)
    {
        m_bytes.assign(sizeof(_RM_ISCSI_TARGET_LIST) + capacity * sizeof(_RM_ISCSI_TARGET), 0);
        list()->num_entries = capacity;
        constexpr uint8_t REFRESH = 1;
        return RM_iSCSI_GetTargets(host, function, REFRESH, list());
    }
    _RM_ISCSI_TARGET_LIST* list() { return reinterpret_cast<_RM_ISCSI_TARGET_LIST*>(m_bytes.data()); }

    static constexpr uint32_t TARGETS = 40;  // the number of targets that the port has
    sim::TestAgent agent{"iscsi=10.52.0.2", "adapterctl set 8 iscsi-targets " + std::to_string(TARGETS)};

private:
    std::vector<uint8_t> m_bytes;
};

}  // namespace

TEST_F(RemoteIscsi, ReadsTargetsInPages)
{
    // The port has 40 targets, and the list has space for 50. The simulated port defines the expected values.
    ASSERT_EQ(readTargets(50, agent.host()), RM_STATUS_OK);
    ASSERT_EQ(list()->num_entries, TARGETS);
    EXPECT_EQ(list()->value, 0x01020304u);
    EXPECT_STREQ(list()->entries[39].name, "iqn.2001-04.com.example:storage39");
    EXPECT_STREQ(list()->entries[39].alias, "Storage 39");
    EXPECT_EQ(list()->entries[0].flags, ISCSI_TARGET_SESSIONS | ISCSI_TARGET_CONNECTED);
    EXPECT_EQ(list()->entries[39].flags, 0);

    // A page contains 17 targets. Each request contains the index of its first target, and a flag. Only the first
    // request makes the port search for new targets.
    constexpr size_t FIRST_INDEX = 112;  // position in the request; the flag follows
    const std::string refresh = formatWord(1), noRefresh = formatWord(0);
    std::vector<std::string> requested;
    for (const std::string& request : agent.receivedRequests())
        requested.push_back(formatHex(request.substr(FIRST_INDEX, 8)));
    EXPECT_EQ(requested,
              (std::vector{formatWord(0) + refresh, formatWord(17) + noRefresh, formatWord(34) + noRefresh}));

    // The list is too small.
    EXPECT_EQ(readTargets(TARGETS - 1, agent.host()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(list()->num_entries, TARGETS);

    // An unknown port, hosts that are not managed through an agent, and a null pointer
    EXPECT_EQ(readTargets(50, agent.host(), PORT), RM_STATUS_ERROR_INVALID_HANDLE);
    EXPECT_EQ(list()->num_entries, 0u);
    EXPECT_EQ(readTargets(50, CIM_HOST), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(readTargets(50, LOCAL_HOST), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(RM_iSCSI_GetTargets(agent.host(), FUNCTION, 0, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
}

TEST_F(RemoteIscsi, ChecksTheCountsOfAReply)
{
    // A payload begins with the number of all targets, a flag that says whether more pages follow, the number of
    // targets in this page, and a word without a known meaning.
    const auto formatPage = [](uint32_t total, bool hasSuccessor, uint32_t countInPage) {
        return PAYLOAD_MARK + formatWord(total) + formatWord(hasSuccessor) + formatWord(countInPage) + formatWord(0);
    };
    const std::string target = formatTextField("iqn.one", 516);
    constexpr uint32_t CAPACITY = 2;
    const struct {
        const char* scenario;
        std::string payload;
        RM_STATUS status;
        uint32_t count;
    } rows[] = {
        {"one target", formatPage(1, false, 1) + target, RM_STATUS_OK, 1},
        {"two targets, of which one is missing", formatPage(2, false, 2) + target, RM_STATUS_ERROR_BAD_DATA, 0},
        {"an incomplete head", PAYLOAD_MARK + formatWord(1) + formatWord(0), RM_STATUS_ERROR_BAD_DATA, 0},
        // An empty page must end the list. Otherwise, the function could request such pages forever.
        {"an empty page that announces more pages", formatPage(2, true, 0), RM_STATUS_OK, 0},
        // Only the targets that fit into the caller's list are copied.
        {"a page of three targets that reports a total of one", formatPage(1, false, 3) + target + target + target,
         RM_STATUS_OK, CAPACITY},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(formatOrderToReplyWithPayload(opcodes::ISCSI_TARGETS, row.payload));
        EXPECT_EQ(readTargets(CAPACITY, agent.host()), row.status);
        EXPECT_EQ(list()->num_entries, row.count);
    }
}

TEST_F(RemoteIscsi, ReadsTheInitiatorProperties)
{
    // The expected values are those of the simulated port.
    _RM_ISCSI_INITIATOR_PROPERTIES initiator{};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS options{};
    ASSERT_EQ(RM_iSCSI_GetInitiatorProperties(agent.host(), FUNCTION, &initiator, &options), RM_STATUS_OK);
    EXPECT_STREQ(initiator.InitiatoriScsiName, "iqn.2001-04.com.example:initiator");
    EXPECT_STREQ(initiator.InitiatorAlias, "Initiator");
    EXPECT_STREQ(initiator.DefaultiScsiName, "iqn.2001-04.com.example:default");
    constexpr uint32_t ONE_WAY_CHAP = 1;
    EXPECT_EQ(initiator.auth.AuthMethod, ONE_WAY_CHAP);
    EXPECT_EQ(options.MaxConnections, 8u);
    // The request must contain the port and the host.
    const std::string payload = formatHex(agent.receivedRequests().at(0).substr(CT_GS3_HEADER_SIZE));
    EXPECT_EQ(payload, PAYLOAD_MARK + formatWord(0) + formatHex(FUNCTION) + formatHex(agent.host()));

    // After a failure, the record is unchanged.
    agent.refuse(opcodes::INITIATOR, RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(agent.host(), FUNCTION, &initiator, &options),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(CIM_HOST, FUNCTION, &initiator, &options), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(agent.host(), FUNCTION, &initiator, nullptr),
              RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_STREQ(initiator.InitiatorAlias, "Initiator");
}
