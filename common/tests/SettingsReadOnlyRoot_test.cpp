// run: simhost
// The answer is kept for the life of a process: these tests need one of their own.
#include <gtest/gtest.h>
#include <sys/mount.h>

#include "common/Settings.h"

TEST(SettingsReadOnlyRoot, RepositoryIsNotUsed)
{
    ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
    char path[256] = "untouched";
    EXPECT_TRUE(IsReadOnlyFS());
    EXPECT_EQ(getRepository(path), 0u);
    EXPECT_STREQ(path, "untouched");
    GenerateRepositoryNameUNIX("/tmp/new fw.grp", path);
    EXPECT_STREQ(path, "/tmp/new fw.grp");
}
