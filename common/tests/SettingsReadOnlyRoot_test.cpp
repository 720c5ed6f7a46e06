// CTest runs this file on a simulated host.
// A process checks only once whether the root file system is read-only. So this test needs its own process.
#include <gtest/gtest.h>
#include <sys/mount.h>

#include "common/Settings.h"

TEST(SettingsReadOnlyRoot, RepositoryIsNotUsed)
{
    // Make the root file system read-only.
    ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
    EXPECT_TRUE(IsReadOnlyFS());

    // getRepository() succeeds, but returns no path.
    char path[256] = "untouched";
    EXPECT_EQ(getRepository(path), RM_STATUS_OK);
    EXPECT_STREQ(path, "untouched");

    // A firmware file is not copied to the repository, but used in its own place.
    GenerateRepositoryNameUNIX("/tmp/new fw.grp", path);
    EXPECT_STREQ(path, "/tmp/new fw.grp");
}
