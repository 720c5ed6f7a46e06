// run: simhost --scenario none --net wwn=10.72.0.1
// run: threads
#include "RmNames.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr HBA_NAME THERE = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // of the second host, a KZ32000
constexpr HBA_NAME WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 7}};

class RemoteNames : public CtTest {
protected:
    RM_STATUS read(uint32_t kind) { return RM_ReadWWN(agent.host(), THERE, kind, &wwpn, &wwnn, &status); }
    static RM_STATUS untilDone(const std::function<RM_STATUS()>& call)
    {
        RM_STATUS result;
        while ((result = call()) == 97)
            usleep(10'000);
        return result;
    }

    sim::TestAgent agent{"wwn=10.72.0.2"};
    HBA_NAME wwpn{}, wwnn{};
    RM_WWN_STATUS status = 99;
};

}  // namespace

TEST_F(RemoteNames, AreReadChangedAndRestored)
{
    uint32_t capability = 0;
    EXPECT_EQ(RM_GetWWNCapability(agent.host(), THERE, &capability), 0u);
    EXPECT_EQ(capability, 0x100Cu);
    ASSERT_EQ(read(WWN_READ_CURRENT), 0u);
    EXPECT_EQ(std::pair(wwpn, status), std::pair(THERE, 4u));
    EXPECT_EQ(RM_ChangeWWN(agent.host(), THERE, wwpn, wwnn, WWN_CHANGE_VOLATILE, &status), 89u);
    EXPECT_EQ(status, 13u) << "a refusal tells it too";

    EXPECT_EQ(
        untilDone([&] { return RM_ChangeWWN(agent.host(), THERE, WWPN, WWNN, WWN_CHANGE_NON_VOLATILE, &status); }), 0u);
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(104)),
              "000000c900000001" + formatHex(WWPN) + formatHex(WWNN) + formatHex(THERE) + formatHex(agent.host()));
    ASSERT_EQ(read(WWN_READ_PENDING), 0u);
    EXPECT_EQ(std::tuple(wwpn, wwnn, status), std::tuple(WWPN, WWNN, 6u));
    EXPECT_EQ(untilDone([&] { return RM_RestoreWWN(agent.host(), THERE, WWN_RESTORE_FACTORY, &status); }), 0u);
    EXPECT_EQ(status, 6u);
}

TEST_F(RemoteNames, AreNotInvented)
{
    EXPECT_EQ(RM_ReadWWN(agent.host(), THERE, WWN_READ_CURRENT, &wwpn, nullptr, &status), 1u);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);
    const std::pair<std::string, RM_STATUS> replies[] = {
        {formatAcceptOrder("1f8", "000000c9 00000004 1000000000000001"), 188},
        {"refuse 1f8 9 59 0 108 7", 1},
        {"refuse 1f8 ff 0 0", 1}};
    for (const auto& [order, result] : replies) {
        agent.sendOrder("normal");
        agent.sendOrder(order);
        EXPECT_EQ(read(WWN_READ_CURRENT), result) << order;
    }
    agent.stop();
    EXPECT_EQ(read(WWN_READ_CURRENT), 1u);
    EXPECT_EQ(std::pair(wwpn, status), std::pair(HBA_NAME{}, 99u));
}
