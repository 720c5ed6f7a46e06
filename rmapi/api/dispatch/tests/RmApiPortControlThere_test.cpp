// run: simhost --scenario none --net rm-control-there=10.62.1.1 --speed 10
#include "RmPortControl.h"
#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/TestAccounts.h"

static constexpr char SECURE_HOST[] =
    "useradd -M -G vtmuser guest && echo guest:s3cret | chpasswd\n"
    "echo SecureManagement:enabled >>" MAIN_SETTINGS_FILE;

class PortControlThere : public CtTest {
protected:
    static constexpr HBA_NAME PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 1}};

    static void setSecure(bool isOn)
    {
        replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", isOn ? "enabled" : "disabled");
        ASSERT_EQ(SM_Init(), 0u);
        ASSERT_EQ(getSecureEnabled(), isOn);
    }
};

// A reset needs no login, and the question whether the port is back does.
TEST_F(PortControlThere, AResetHasWorkedWhenItsHostRefusesTheQuestionAfterIt)
{
    addAccount("guest", "-G vtmuser", "s3cret");
    const sim::TestAgent open("rm-control-there=10.62.1.2", "", "second_host.scn");
    const sim::TestAgent secure("rm-control-there=10.62.1.3", SECURE_HOST, "second_host.scn");
    const struct {
        bool isSecureHere;
        const sim::TestAgent& agent;
        const char* login;
        RM_STATUS answer;
    } cases[] = {
        {false, open, nullptr, 0},
        {true, open, nullptr, 143},
        {false, secure, nullptr, 181},
        {true, secure, "guest", 181},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.answer);
        setSecure(each.isSecureHere);
        if (uint32_t group; each.login) {
            ASSERT_EQ(SM_AuthenticateUser(each.login, "s3cret", &group), 0u);
        }
        EXPECT_EQ(RM_QueryHBA(each.agent.host(), PORT), each.answer);
        EXPECT_EQ(RM_ResetHBA(each.agent.host(), PORT), 0u);
    }
    secure.sendOrder("silent 124");
    EXPECT_EQ(RM_ResetHBA(secure.host(), PORT), 0u) << "its reply was lost";
}
