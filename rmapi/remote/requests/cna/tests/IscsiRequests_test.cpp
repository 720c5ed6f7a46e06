// run: simhost --scenario none --net iscsi=10.52.0.1
#include <vector>

#include "RmIscsi.h"
#include "simulation/testing/CtTest.h"

namespace {

// A port of the remote host, with the board number 8
constexpr HBA_NAME FUNCTION = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};
constexpr HBA_NAME CIM_HOST = {{0xFE}};

class RemoteIscsi : public CtTest {
protected:
    // Reads the targets into a list of this capacity, and lets the function look for new targets.
    RM_STATUS readTargets(uint32_t capacity, HBA_NAME host, HBA_NAME function = FUNCTION)
    {
        m_bytes.assign(sizeof(_RM_ISCSI_TARGET_LIST) + capacity * sizeof(_RM_ISCSI_TARGET), 0);
        list()->num_entries = capacity;
        constexpr uint8_t REFRESH = 1;
        return RM_iSCSI_GetTargets(host, function, REFRESH, list());
    }
    _RM_ISCSI_TARGET_LIST* list() { return reinterpret_cast<_RM_ISCSI_TARGET_LIST*>(m_bytes.data()); }

    sim::TestAgent agent{"iscsi=10.52.0.2", "adapterctl set 8 iscsi-targets 40"};

private:
    std::vector<uint8_t> m_bytes;
};

}  // namespace

TEST_F(RemoteIscsi, ReadsTargetsInPages)
{
    ASSERT_EQ(readTargets(50, agent.host()), RM_STATUS_OK);
    ASSERT_EQ(list()->num_entries, 40u);
    EXPECT_EQ(list()->value, 0x01020304u);
    EXPECT_STREQ(list()->entries[39].name, "iqn.2001-04.com.example:storage39");
    EXPECT_STREQ(list()->entries[39].alias, "Storage 39");
    EXPECT_EQ(list()->entries[0].flags, ISCSI_TARGET_SESSIONS | ISCSI_TARGET_CONNECTED);
    EXPECT_EQ(list()->entries[39].flags, 0);

    // Each request contains the index of its first target. Only the first request lets the function look for targets.
    std::vector<std::string> requested;
    for (const std::string& request : agent.receivedRequests())
        requested.push_back(formatHex(request.substr(112, 8)));
    EXPECT_EQ(requested, (std::vector<std::string>{"0000000000000001", "0000001100000000", "0000002200000000"}));

    // The list is too small.
    EXPECT_EQ(readTargets(39, agent.host()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(list()->num_entries, 40u);

    // An unknown port, hosts that are not out-of-band hosts, and a null pointer
    EXPECT_EQ(readTargets(50, agent.host(), PORT), RM_STATUS_ERROR_INVALID_HANDLE);
    EXPECT_EQ(list()->num_entries, 0u);
    EXPECT_EQ(readTargets(50, CIM_HOST), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(readTargets(50, {}), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(RM_iSCSI_GetTargets(agent.host(), FUNCTION, 0, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
}

TEST_F(RemoteIscsi, ChecksTheCountsOfAReply)
{
    const std::string target = formatHex("iqn.one" + std::string(509, 0));
    const struct {
        std::string payload;  // mark, total, whether more pages follow, entries in the page, a value, and the entries
        RM_STATUS status;
        uint32_t count;
    } rows[] = {
        {.payload = "000000c9 00000001 00000000 00000001 00000000" + target, .status = RM_STATUS_OK, .count = 1},
        {.payload = "000000c9 00000002 00000000 00000002 00000000" + target,
         .status = RM_STATUS_ERROR_BAD_DATA,
         .count = 0},
        {.payload = "000000c9 00000001 00000000", .status = RM_STATUS_ERROR_BAD_DATA, .count = 0},
        // An empty page that announces more pages
        {.payload = "000000c9 00000002 00000001 00000000 00000000", .status = RM_STATUS_OK, .count = 0},
        // More entries than the list can contain
        {.payload = "000000c9 00000001 00000000 00000003 00000000" + target + target + target,
         .status = RM_STATUS_OK,
         .count = 2},
    };
    for (const auto& row : rows) {
        agent.sendOrder(formatAcceptOrder("301", row.payload));
        EXPECT_EQ(readTargets(2, agent.host()), row.status) << row.payload.substr(0, 44);
        EXPECT_EQ(list()->num_entries, row.count) << row.payload.substr(0, 44);
    }
}

TEST_F(RemoteIscsi, ReadsTheInitiatorProperties)
{
    _RM_ISCSI_INITIATOR_PROPERTIES initiator{};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS options{};
    ASSERT_EQ(RM_iSCSI_GetInitiatorProperties(agent.host(), FUNCTION, &initiator, &options), RM_STATUS_OK);
    EXPECT_STREQ(initiator.InitiatoriScsiName, "iqn.2001-04.com.example:initiator");
    EXPECT_STREQ(initiator.InitiatorAlias, "Initiator");
    EXPECT_STREQ(initiator.DefaultiScsiName, "iqn.2001-04.com.example:default");
    EXPECT_EQ(initiator.auth.AuthMethod, 1u);
    EXPECT_EQ(options.MaxConnections, 8u);
    const std::string request = formatHex(agent.receivedRequests().at(0).substr(CT_GS3_HEADER_SIZE));
    EXPECT_EQ(request, "000000c900000000" + formatHex(FUNCTION) + formatHex(agent.host()));

    // After a failure, the record is unchanged.
    agent.sendOrder("refuse 302 ff 0 2");
    EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(agent.host(), FUNCTION, &initiator, &options),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(CIM_HOST, FUNCTION, &initiator, &options), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(agent.host(), FUNCTION, &initiator, nullptr),
              RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_STREQ(initiator.InitiatorAlias, "Initiator");
}
