// CTest runs this file on a simulated host.
#include <gmock/gmock.h>
#include <unistd.h>

#include "common/security/SecureMgmt.h"
#include "simulation/testing/Processes.h"

class RealUser : public testing::Test {};

TEST_F(RealUser, DecidesWhetherTheProcessIsPrivileged)
{
    constexpr uid_t NOBODY = 65534, ROOT = 0;

    // A process of root remains privileged if only its effective user changes.
    EXPECT_TRUE(IsPrivilegedUser());
    EXPECT_TRUE(runInOtherProcess([] { return seteuid(NOBODY) == 0 && IsPrivilegedUser(); }));

    // A process of another user is not privileged, even if its effective user is root.
    EXPECT_TRUE(runInOtherProcess([] { return setreuid(NOBODY, ROOT) == 0 && !IsPrivilegedUser(); }));
}
