// run: simhost --scenario none --net iscsi=10.52.0.1
#include <vector>

#include "RmIscsi.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr HBA_NAME FUNCTION = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // of the second host, its board 8
constexpr HBA_NAME CIM_HOST = {{0xFE}};

class RemoteIscsi : public CtTest {
protected:
    RM_STATUS read(uint32_t room, HBA_NAME host, HBA_NAME function = FUNCTION)
    {
        m_bytes.assign(sizeof(_RM_ISCSI_TARGET_LIST) + room * sizeof(_RM_ISCSI_TARGET), 0);
        list()->num_entries = room;
        return RM_iSCSI_GetTargets(host, function, 1, list());
    }
    _RM_ISCSI_TARGET_LIST* list() { return reinterpret_cast<_RM_ISCSI_TARGET_LIST*>(m_bytes.data()); }

    sim::TestAgent agent{"iscsi=10.52.0.2", "adapterctl set 8 iscsi-targets 40"};

private:
    std::vector<uint8_t> m_bytes;
};

}  // namespace

TEST_F(RemoteIscsi, TargetsComePageByPage)
{
    ASSERT_EQ(read(50, agent.host()), 0u);
    ASSERT_EQ(list()->num_entries, 40u);
    EXPECT_EQ(list()->value, 0x01020304u);
    EXPECT_STREQ(list()->entries[39].name, "iqn.2001-04.com.example:storage39");
    EXPECT_STREQ(list()->entries[39].alias, "Storage 39");
    EXPECT_EQ(list()->entries[0].flags, ISCSI_TARGET_SESSIONS | ISCSI_TARGET_CONNECTED);
    EXPECT_EQ(list()->entries[39].flags, 0);

    std::vector<std::string> asked;  // from which target on, and whether to look for them first
    for (const std::string& request : agent.receivedRequests())
        asked.push_back(formatHex(request.substr(112, 8)));
    EXPECT_EQ(asked, (std::vector<std::string>{"0000000000000001", "0000001100000000", "0000002200000000"}));

    EXPECT_EQ(read(39, agent.host()), 7u);
    EXPECT_EQ(list()->num_entries, 40u);
    EXPECT_EQ(read(50, agent.host(), PORT), 3u);
    EXPECT_EQ(list()->num_entries, 0u);
    EXPECT_EQ(read(50, CIM_HOST), 106u);
    EXPECT_EQ(read(50, {}), 106u);
    EXPECT_EQ(RM_iSCSI_GetTargets(agent.host(), FUNCTION, 0, nullptr), 186u);
}

TEST_F(RemoteIscsi, RepliesThatDoNotHoldWhatTheySay)
{
    const std::string target = formatHex("iqn.one" + std::string(509, 0));
    const struct {
        std::string payload;
        RM_STATUS status;
        uint32_t count;
    } rows[] = {
        {"000000c9 00000001 00000000 00000001 00000000" + target, 0, 1},
        {"000000c9 00000002 00000000 00000002 00000000" + target, 188, 0},
        {"000000c9 00000001 00000000", 188, 0},
        {"000000c9 00000002 00000001 00000000 00000000", 0, 0},  // says that more follow, but none does
        {"000000c9 00000001 00000000 00000003 00000000" + target + target + target, 0, 2},  // more than fit
    };
    for (const auto& row : rows) {
        agent.sendOrder(formatAcceptOrder("301", row.payload));
        EXPECT_EQ(read(2, agent.host()), row.status) << row.payload.substr(0, 44);
        EXPECT_EQ(list()->num_entries, row.count) << row.payload.substr(0, 44);
    }
}

TEST_F(RemoteIscsi, InitiatorIsRead)
{
    _RM_ISCSI_INITIATOR_PROPERTIES initiator{};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS options{};
    ASSERT_EQ(RM_iSCSI_GetInitiatorProperties(agent.host(), FUNCTION, &initiator, &options), 0u);
    EXPECT_STREQ(initiator.InitiatoriScsiName, "iqn.2001-04.com.example:initiator");
    EXPECT_STREQ(initiator.InitiatorAlias, "Initiator");
    EXPECT_STREQ(initiator.DefaultiScsiName, "iqn.2001-04.com.example:default");
    EXPECT_EQ(initiator.auth.AuthMethod, 1u);
    EXPECT_EQ(options.MaxConnections, 8u);
    const std::string request = formatHex(agent.receivedRequests().at(0).substr(104));
    EXPECT_EQ(request, "000000c900000000" + formatHex(FUNCTION) + formatHex(agent.host()));

    agent.sendOrder("refuse 302 ff 0 2");
    EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(agent.host(), FUNCTION, &initiator, &options), 2u);
    EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(CIM_HOST, FUNCTION, &initiator, &options), 106u);
    EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(agent.host(), FUNCTION, &initiator, nullptr), 186u);
    EXPECT_STREQ(initiator.InitiatorAlias, "Initiator");
}
