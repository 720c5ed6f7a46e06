// run: simhost --scenario firmware.scn --speed 50
// Whether the root can be written is found out once: this test needs a process of its own.
#include <sys/mount.h>

#include "platform/testing/FirmwareTest.h"

class FirmwareOnReadOnlyRoot : public FirmwareTest {
protected:
    static void SetUpTestSuite()
    {
        ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
    }
};

TEST_F(FirmwareOnReadOnlyRoot, IsTakenWhereItLies)
{
    const std::string path = folder.write("new firmware.grp", image::grp(0xE200, "14.2.1.7"));
    EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), 0u);
    EXPECT_TRUE(directoryEntries(clientRepository).empty());
    EXPECT_EQ(RM_DownloadFirmwareA(HERE, nameOf(port(0xE200)), path.c_str(), 0), 0u);
    EXPECT_STREQ(port(0xE200)->firmwareVersion, "14.2.1.7");
}
