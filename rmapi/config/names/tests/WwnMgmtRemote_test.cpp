// run: simhost --scenario none --net wwn=10.72.0.1
// run: threads
#include "RmNames.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // a KZ32000 of the simulated second host
constexpr HBA_NAME NEW_WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, NEW_WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 7}};

class RemoteNames : public CtTest {
protected:
    static constexpr RM_WWN_STATUS UNCHANGED = 99;
    static constexpr size_t HEADER_SIZE = 104;  // size of a request's header

    RM_STATUS read(uint32_t kind) { return RM_ReadWWN(agent.host(), REMOTE_PORT, kind, &wwpn, &wwnn, &status); }
    static RM_STATUS retryUntilDone(const std::function<RM_STATUS()>& call)
    {
        RM_STATUS result;
        while ((result = call()) == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS)
            usleep(10'000);
        return result;
    }

    sim::TestAgent agent{"wwn=10.72.0.2"};
    HBA_NAME wwpn{}, wwnn{};
    RM_WWN_STATUS status = UNCHANGED;
};

}  // namespace

TEST_F(RemoteNames, CanBeReadChangedAndRestored)
{
    uint32_t capability = 0;
    EXPECT_EQ(RM_GetWWNCapability(agent.host(), REMOTE_PORT, &capability), RM_STATUS_OK);
    EXPECT_EQ(capability, WWN_CAN_CHANGE | WWN_CAN_BE_VOLATILE | WWN_NEEDS_REBOOT);
    ASSERT_EQ(read(WWN_READ_CURRENT), RM_STATUS_OK);
    EXPECT_EQ(wwpn, REMOTE_PORT);
    EXPECT_EQ(status, RM_WWN_STATUS_CURRENT_NON_VOLATILE);

    // The remote host refuses the factory names as volatile names.
    EXPECT_EQ(RM_ChangeWWN(agent.host(), REMOTE_PORT, wwpn, wwnn, WWN_CHANGE_VOLATILE, &status),
              RM_STATUS_ERROR_WWN_NOT_SUPPORTED);
    EXPECT_EQ(status, RM_WWN_STATUS_SAME_AS_FACTORY) << "the reason must be reported as well";

    // New names are accepted, and are pending until the remote host restarts.
    EXPECT_EQ(retryUntilDone([&] {
                  return RM_ChangeWWN(agent.host(), REMOTE_PORT, NEW_WWPN, NEW_WWNN, WWN_CHANGE_NON_VOLATILE, &status);
              }),
              RM_STATUS_OK);
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(HEADER_SIZE)),
              "000000c900000001" + formatHex(NEW_WWPN) + formatHex(NEW_WWNN) + formatHex(REMOTE_PORT) +
                  formatHex(agent.host()));
    ASSERT_EQ(read(WWN_READ_PENDING), RM_STATUS_OK);
    EXPECT_EQ(std::pair(wwpn, wwnn), std::pair(NEW_WWPN, NEW_WWNN));
    EXPECT_EQ(status, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT);

    EXPECT_EQ(retryUntilDone([&] { return RM_RestoreWWN(agent.host(), REMOTE_PORT, WWN_RESTORE_FACTORY, &status); }),
              RM_STATUS_OK);
    EXPECT_EQ(status, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT);
}

TEST_F(RemoteNames, AreUnchangedAfterFailure)
{
    EXPECT_EQ(RM_ReadWWN(agent.host(), REMOTE_PORT, WWN_READ_CURRENT, &wwpn, nullptr, &status), RM_STATUS_ERROR);
    EXPECT_EQ(agent.receivedRequests().size(), 1u) << "the request must still be sent";

    // Replies that are too short, or refuse the request. The request has the opcode 0x1f8.
    const std::pair<std::string, RM_STATUS> replies[] = {
        {formatAcceptOrder("1f8", "000000c9 00000004 1000000000000001"), RM_STATUS_ERROR_BAD_DATA},
        {"refuse 1f8 9 59 0 108 7", RM_STATUS_ERROR},
        {"refuse 1f8 ff 0 0", RM_STATUS_ERROR}};
    for (const auto& [order, result] : replies) {
        agent.sendOrder("normal");
        agent.sendOrder(order);
        EXPECT_EQ(read(WWN_READ_CURRENT), result) << order;
    }

    // The remote host does not reply.
    agent.stop();
    EXPECT_EQ(read(WWN_READ_CURRENT), RM_STATUS_ERROR);
    EXPECT_EQ(std::pair(wwpn, status), std::pair(HBA_NAME{}, UNCHANGED));
}
