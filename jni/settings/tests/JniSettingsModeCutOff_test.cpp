// run: simhost --net jni-cutoff=10.81.0.1
#include <climits>
#include <filesystem>

#include "common/SettingsNote.h"
#include "jni/settings/tests/CutOff.h"
#include "jni/settings/tests/ManagementModeTest.h"

using ModeCutOff = ManagementMode;

// Access lists, keys and note: what a member of the groups can do, and what root goes by.
TEST_F(ModeCutOff, IsCompletedByRepeatingTheChange)
{
    const auto accessLists = [] {
        runShell("find /etc/dovove /opt/dovove /var/opt/dovove | sort | getfacl -ps - >/tmp/lists");
        return contentOf("/tmp/lists");
    };
    const auto isNoted = [] { return std::filesystem::exists(SETTINGS_NOTE_FILE); };
    std::string lists[6];
    for (const int mode : {5, 1}) {
        ASSERT_EQ(set(createMode(mode)), 0);
        lists[mode] = accessLists();
    }
    ASSERT_NE(lists[5], lists[1]);

    for (const auto& [from, to] : {std::pair(1, 5), std::pair(5, 1)}) {
        bool isCut = true;
        const int alike = to == 5 ? 12 : INT_MAX;  // from here on it grants and grants
        for (int steps = 0; isCut; steps += steps < alike ? 1 : 20) {
            SCOPED_TRACE(testing::Message() << from << " to " << to << ", cut off after " << steps << " steps");
            ASSERT_EQ(set(createMode(from)), 0);
            {
                const CutOff cutOff(steps);
                set(createMode(to));
                isCut = cutOff.isReached();
            }
            EXPECT_TRUE(isNoted() || accessLists() == lists[1]);
            ASSERT_EQ(set(createMode(to)), 0);
            EXPECT_EQ(readModeSettings(), MODE_SETTINGS[to - 1]);
            EXPECT_EQ(accessLists(), lists[to]);
            EXPECT_EQ(isNoted(), to == 5);
        }
    }
}
