// CTest runs this file on a simulated host: --scenario none --net wwn=10.72.0.1
// ./test.sh tsan also runs this file, to find data races.
#include "RmNames.h"
#include "simulation/testing/CtTest.h"

namespace {

// A port of the simulated second host, on an adapter of the model KZ32000
constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};
constexpr HBA_NAME NEW_WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, NEW_WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 7}};

class RemoteNames : public CtTest {
protected:
    static constexpr RM_WWN_STATUS UNCHANGED = 99;  // not a value of RM_WWN_STATUS

    // What RM_ReadWWN() returns. If the call does not write a value, the member keeps its initial value.
    struct ReadResult {
        RM_STATUS status = RM_STATUS_OK;
        HBA_NAME wwpn{}, wwnn{};
        RM_WWN_STATUS details = UNCHANGED;
    };
    ReadResult readNames(uint32_t kind) const
    {
        ReadResult result;
        result.status = RM_ReadWWN(agent.host(), REMOTE_PORT, kind, &result.wwpn, &result.wwnn, &result.details);
        return result;
    }
    // Repeats the call while it reports a running change, and returns the result of the change.
    static RM_STATUS retryUntilDone(const std::function<RM_STATUS()>& call)
    {
        RM_STATUS result;
        while ((result = call()) == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS)
            usleep(10'000);
        return result;
    }

    // Returns the payload of the last request that the agent has received, in hexadecimal digits.
    std::string getLastPayload() const
    {
        constexpr size_t HEADER_SIZE = 104;
        return formatHex(agent.receivedRequests().back().substr(HEADER_SIZE));
    }

    sim::TestAgent agent{"wwn=10.72.0.2"};
};

}  // namespace

TEST_F(RemoteNames, CanBeReadChangedAndRestored)
{
    uint32_t capability = 0;
    EXPECT_EQ(RM_GetWWNCapability(agent.host(), REMOTE_PORT, &capability), RM_STATUS_OK);
    EXPECT_EQ(capability, WWN_CAN_CHANGE | WWN_CAN_BE_VOLATILE | WWN_NEEDS_REBOOT);

    // At the beginning, the port uses its factory names.
    const ReadResult current = readNames(WWN_READ_CURRENT);
    ASSERT_EQ(current.status, RM_STATUS_OK);
    EXPECT_EQ(current.wwpn, REMOTE_PORT);
    EXPECT_EQ(current.details, RM_WWN_STATUS_CURRENT_NON_VOLATILE);

    // The remote host refuses the factory names as volatile names.
    RM_WWN_STATUS details = UNCHANGED;
    EXPECT_EQ(RM_ChangeWWN(agent.host(), REMOTE_PORT, current.wwpn, current.wwnn, WWN_CHANGE_VOLATILE, &details),
              RM_STATUS_ERROR_WWN_NOT_SUPPORTED);
    EXPECT_EQ(details, RM_WWN_STATUS_SAME_AS_FACTORY) << "the reason must be reported as well";

    // New names are accepted, and are pending until the remote host restarts.
    const auto changeNames = [&] {
        return RM_ChangeWWN(agent.host(), REMOTE_PORT, NEW_WWPN, NEW_WWNN, WWN_CHANGE_NON_VOLATILE, &details);
    };
    EXPECT_EQ(retryUntilDone(changeNames), RM_STATUS_OK);
    const std::string requestMark = "000000c9";  // the payload of each request begins with this word
    const std::string nonVolatile = "00000001";
    EXPECT_EQ(getLastPayload(), requestMark + nonVolatile + formatHex(NEW_WWPN) + formatHex(NEW_WWNN) +
                                    formatHex(REMOTE_PORT) + formatHex(agent.host()));
    const ReadResult pending = readNames(WWN_READ_PENDING);
    ASSERT_EQ(pending.status, RM_STATUS_OK);
    EXPECT_EQ(pending.wwpn, NEW_WWPN);
    EXPECT_EQ(pending.wwnn, NEW_WWNN);
    EXPECT_EQ(pending.details, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT);

    // The factory names can be restored. This replaces the pending change. The library always reports that a restore
    // needs a reboot, although the port still uses its factory names here.
    const auto restoreNames = [&] { return RM_RestoreWWN(agent.host(), REMOTE_PORT, WWN_RESTORE_FACTORY, &details); };
    EXPECT_EQ(retryUntilDone(restoreNames), RM_STATUS_OK);
    EXPECT_EQ(details, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT);
}

TEST_F(RemoteNames, DoNotChangeIfThePointerForTheDetailsIsNull)
{
    const auto changeNames = [&](RM_WWN_STATUS* details) {
        return retryUntilDone([&] {
            return RM_ChangeWWN(agent.host(), REMOTE_PORT, NEW_WWPN, NEW_WWNN, WWN_CHANGE_NON_VOLATILE, details);
        });
    };
    EXPECT_EQ(changeNames(nullptr), RM_STATUS_ERROR);
    EXPECT_EQ(readNames(WWN_READ_PENDING).details, RM_WWN_STATUS_NO_SUCH_NAMES) << "the change has failed";

    // Now change the names, so that there is something to restore.
    RM_WWN_STATUS details = UNCHANGED;
    ASSERT_EQ(changeNames(&details), RM_STATUS_OK);
    const auto restoreNames = [&] { return RM_RestoreWWN(agent.host(), REMOTE_PORT, WWN_RESTORE_FACTORY, nullptr); };
    EXPECT_EQ(retryUntilDone(restoreNames), RM_STATUS_ERROR);
    EXPECT_EQ(readNames(WWN_READ_PENDING).wwpn, NEW_WWPN) << "the restore has failed";
}

// A refusal lacks the details if its reason is not vendor-specific, for example if a login is missing.
TEST_F(RemoteNames, FailedChangeHasNoDetailsIfTheRefusalHasNone)
{
    for (const std::string opcode : {opcodes::CHANGE_NAMES, opcodes::RESTORE_NAMES})
        agent.sendOrder("refuse " + opcode + " 9 0 0");  // reason, explanation, vendor code
    RM_WWN_STATUS details = UNCHANGED;
    EXPECT_EQ(RM_ChangeWWN(agent.host(), REMOTE_PORT, NEW_WWPN, NEW_WWNN, WWN_CHANGE_NON_VOLATILE, &details),
              RM_STATUS_ERROR);
    EXPECT_EQ(details, RM_WWN_STATUS_NONE);
    details = UNCHANGED;
    EXPECT_EQ(RM_RestoreWWN(agent.host(), REMOTE_PORT, WWN_RESTORE_FACTORY, &details), RM_STATUS_ERROR);
    EXPECT_EQ(details, RM_WWN_STATUS_NONE);
}

TEST_F(RemoteNames, FailedReadDoesNotChangeVariablesOfCaller)
{
    // The pointer for the WWNN is null. The library notices this only after it has sent the request, and then fails.
    HBA_NAME wwpn{};
    RM_WWN_STATUS details = UNCHANGED;
    EXPECT_EQ(RM_ReadWWN(agent.host(), REMOTE_PORT, WWN_READ_CURRENT, &wwpn, nullptr, &details), RM_STATUS_ERROR);
    EXPECT_EQ(agent.receivedRequests().size(), 1u) << "the request must be sent, although a pointer is null";
    EXPECT_EQ(wwpn, HBA_NAME{});
    EXPECT_EQ(details, UNCHANGED);

    // The agent sends replies that do not contain both names. An order tells the agent how to reply to the next
    // request.
    const std::string opcode = opcodes::PORT_NAMES;
    const struct {
        const char* title;
        std::string order;
        RM_STATUS expectedStatus;
    } rows[] = {
        {"the reply ends after the WWPN",
         formatOrderToReplyWithPayload(opcode, "000000c9 00000004 1000000000000001"),  // fixed word, details, WWPN
         RM_STATUS_ERROR_BAD_DATA},
        {"a refusal with a reason that is not vendor-specific: the other fields have no meaning",
         "refuse " + opcode + " 9 59 0 108 7",  // reason, explanation, vendor code; details at byte 108
         RM_STATUS_ERROR},
        {"a vendor-specific refusal without a status",
         "refuse " + opcode + " ff 0 0",  // reason, explanation, vendor code
         RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        agent.replyNormally();
        agent.sendOrder(row.order);
        const ReadResult result = readNames(WWN_READ_CURRENT);
        EXPECT_EQ(result.status, row.expectedStatus);
        EXPECT_EQ(result.wwpn, HBA_NAME{});
        EXPECT_EQ(result.details, UNCHANGED);
    }

    // The remote host does not reply.
    agent.stop();
    const ReadResult result = readNames(WWN_READ_CURRENT);
    EXPECT_EQ(result.status, RM_STATUS_ERROR);
    EXPECT_EQ(result.wwpn, HBA_NAME{});
    EXPECT_EQ(result.details, UNCHANGED);
}
