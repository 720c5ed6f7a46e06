// CTest runs this file on a simulated host.
// This test has a program of its own, because the library checks only once whether the root file system can be written.
#include <sys/mount.h>

#include "simulation/testing/AttributeBlocksTest.h"

// Fills the unused part of the stack with 'x'. If buildServerAttributes() then uses a text that it has not initialized,
// the block contains this character.
__attribute__((noinline)) static void fillUnusedStack()
{
    volatile char unused[32768];
    for (volatile char& byte : unused)
        byte = 'x';
}

TEST(AttributeBlocksReadOnlyRoot, HostHasNoRepository)
{
    // From now on, this program cannot write to the root file system. The simulated host has its own mounts, so there
    // is no need to undo this.
    ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);

    // The library has no repository if the root file system cannot be written. So the path of the repository must be
    // empty.
    const Block block(4096, [&](auto... arguments) {
        fillUnusedStack();
        return buildServerAttributes(nullptr, arguments...);
    });
    EXPECT_EQ(block.status, RM_STATUS_OK);
    EXPECT_EQ(block.text(ServerRepositoryDir), "");
    EXPECT_EQ(block.text(ServerRepositoryDirCopy), "");
}
