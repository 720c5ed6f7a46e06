// run: simhost
// Whether the root can be written is found out once: this test needs a process of its own.
#include <sys/mount.h>

#include "simulation/testing/AttributeBlocksTest.h"

// Leaves what must not get into a block where the builder will keep its texts.
__attribute__((noinline)) static void litterStack()
{
    volatile char litter[32768];
    for (volatile char& byte : litter)
        byte = 'x';
}

TEST(AttributeBlocksReadOnlyRoot, HasNoRepository)
{
    ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
    const Block block(4096, [&](auto... arguments) {
        litterStack();
        return buildServerAttributes(nullptr, arguments...);
    });
    EXPECT_EQ(block.status, RM_STATUS_OK);
    EXPECT_EQ(block.text(ServerRepositoryDir), "");
    EXPECT_EQ(block.text(ServerRepositoryDirCopy), "");
}
