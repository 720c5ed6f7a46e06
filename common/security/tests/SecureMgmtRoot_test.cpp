// run: simhost
#include <gmock/gmock.h>
#include <unistd.h>

#include "common/security/SecureMgmt.h"
#include "simulation/testing/Processes.h"

class RealUser : public testing::Test {};

TEST_F(RealUser, DecidesWhetherTheProcessIsPrivileged)
{
    constexpr uid_t NOBODY = 65534, ROOT = 0;
    EXPECT_TRUE(IsPrivilegedUser());
    EXPECT_TRUE(runInOtherProcess([] { return seteuid(NOBODY) == 0 && IsPrivilegedUser(); }));
    EXPECT_TRUE(runInOtherProcess([] { return setreuid(NOBODY, ROOT) == 0 && !IsPrivilegedUser(); }));
}
