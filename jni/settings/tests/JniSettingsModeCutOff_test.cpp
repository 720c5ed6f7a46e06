// run: simhost --net jni-cutoff=10.81.0.1
#include <climits>
#include <filesystem>

#include "common/SettingsNote.h"
#include "jni/settings/tests/CutOff.h"
#include "jni/settings/tests/ManagementModeTest.h"

using ModeCutOff = ManagementMode;

// The access lists say what the members of the management groups can do. The note tells root that the groups can write
// the settings.
TEST_F(ModeCutOff, RepeatedCallCompletesInterruptedChange)
{
    const auto readAccessLists = [] {
        runShell("find /etc/dovove /opt/dovove /var/opt/dovove | sort | getfacl -ps - >/tmp/lists");
        return readContent("/tmp/lists");
    };
    const auto hasNote = [] { return std::filesystem::exists(SETTINGS_NOTE_FILE); };

    // Complete changes show the access lists of both modes.
    std::string accessLists[SECURED + 1];
    for (const Mode mode : {SECURED, LOCAL}) {
        ASSERT_EQ(setMode(createMode(mode)), RM_STATUS_OK);
        accessLists[mode] = readAccessLists();
    }
    ASSERT_NE(accessLists[SECURED], accessLists[LOCAL]);

    for (const auto& [from, to] : {std::pair(LOCAL, SECURED), std::pair(SECURED, LOCAL)}) {
        // Each round interrupts the change one step later. A change to SECURED only grants access after its 12th step.
        // So it is enough to test some of these steps.
        const int lastSingleStep = to == SECURED ? 12 : INT_MAX;
        bool isInterrupted = true;
        for (int steps = 0; isInterrupted; steps += steps < lastSingleStep ? 1 : 20) {
            SCOPED_TRACE(testing::Message() << "mode " << from << " to " << to << ", interrupted after step " << steps);
            ASSERT_EQ(setMode(createMode(from)), RM_STATUS_OK);
            {
                const CutOff cutOff(steps);
                setMode(createMode(to));
                isInterrupted = cutOff.isReached();
            }
            EXPECT_TRUE(hasNote() || readAccessLists() == accessLists[LOCAL])
                << "the groups must not have access without a note";

            ASSERT_EQ(setMode(createMode(to)), RM_STATUS_OK);
            EXPECT_EQ(readModeSettings(), getExpectedSettings(to));
            EXPECT_EQ(readAccessLists(), accessLists[to]);
            EXPECT_EQ(hasNote(), to == SECURED);
        }
    }
}
