// CTest runs this file on a simulated host: --scenario none --net rm-control-there=10.62.1.1 --clock-speed 10
#include "RmPortControl.h"
#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/TestAccounts.h"

// Commands that enable secure management on a remote host, and create a user there.
static constexpr char ENABLE_SECURE_MANAGEMENT[] =
    "useradd -M -G vtmuser guest && echo guest:s3cret | chpasswd\n"
    "echo SecureManagement:enabled >>" MAIN_SETTINGS_FILE;

class RemotePortControl : public CtTest {
protected:
    static constexpr HBA_NAME PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 1}};

    static void setSecureManagement(bool isEnabled)
    {
        replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", isEnabled ? "enabled" : "disabled");
        ASSERT_EQ(SM_Init(), RM_STATUS_OK);
        ASSERT_EQ(getSecureEnabled(), isEnabled);
    }
};

TEST_F(RemotePortControl, ResetSucceedsEvenIfHostRefusesQueries)
{
    // With secure management, a reset needs no login, but the queries after the reset need one. A refused query also
    // shows that the agent is running.
    addAccount("guest", "-G vtmuser", "s3cret");
    const sim::TestAgent openAgent("rm-control-there=10.62.1.2", "", "second_host.scn");
    const sim::TestAgent secureAgent("rm-control-there=10.62.1.3", ENABLE_SECURE_MANAGEMENT, "second_host.scn");
    const struct {
        const char* title;
        bool isLocalHostSecure;
        const sim::TestAgent& agent;
        const char* user;  // null: nobody logs in
        RM_STATUS queryStatus;
    } cases[] = {
        {.title = "no secure management",
         .isLocalHostSecure = false,
         .agent = openAgent,
         .user = nullptr,
         .queryStatus = RM_STATUS_OK},
        {.title = "only this host is secure",
         .isLocalHostSecure = true,
         .agent = openAgent,
         .user = nullptr,
         .queryStatus = RM_STATUS_ERROR_SECURE_MODE_OFF},
        {.title = "only the remote host is secure",
         .isLocalHostSecure = false,
         .agent = secureAgent,
         .user = nullptr,
         .queryStatus = RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS},
        {.title = "both hosts are secure, but the login is not sufficient",
         .isLocalHostSecure = true,
         .agent = secureAgent,
         .user = "guest",
         .queryStatus = RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.title);
        setSecureManagement(row.isLocalHostSecure);
        if (row.user) {
            uint32_t group;
            ASSERT_EQ(SM_AuthenticateUser(row.user, "s3cret", &group), RM_STATUS_OK);
        }
        EXPECT_EQ(RM_QueryHBA(row.agent.host(), PORT), row.queryStatus);
        EXPECT_EQ(RM_ResetHBA(row.agent.host(), PORT), RM_STATUS_OK);
    }

    // Now the reply to the reset is lost, and RM_QueryHBA() is still refused. The reset must succeed nevertheless.
    secureAgent.carryOutWithoutReply(opcodes::RESET);
    EXPECT_EQ(RM_ResetHBA(secureAgent.host(), PORT), RM_STATUS_OK);
}
