// CTest runs this file on a simulated host: --net jni-cutoff=10.81.0.1
// In the simulated network "jni-cutoff", this host has the address 10.81.0.1. docs/testing.md explains the options
// above.
#include <climits>
#include <filesystem>

#include "common/SettingsNote.h"
#include "jni/settings/tests/ManagementModeTest.h"
#include "jni/settings/tests/SimulatedKill.h"

using ModeCutOff = ManagementMode;

// In the mode SECURED, the members of the management groups can write the settings files. During this time, a note must
// exist: a file with copies of some settings. Only root can change these copies (see common/SettingsNote.h).
TEST_F(ModeCutOff, RepeatedCallCompletesInterruptedChange)
{
    const auto readAccessLists = [] {
        runShell("find /etc/dovove /opt/dovove /var/opt/dovove | sort | getfacl -ps - >/tmp/lists");
        return readContent("/tmp/lists");
    };
    const auto hasNote = [] { return std::filesystem::exists(SETTINGS_NOTE_FILE); };

    // Make complete changes, to learn the access lists of both modes.
    std::string accessLists[SECURED + 1];  // the index is the mode; SECURED is the higher one
    for (const Mode mode : {SECURED, LOCAL}) {
        ASSERT_EQ(setMode(createMode(mode)), RM_STATUS_OK);
        accessLists[mode] = readAccessLists();
    }
    ASSERT_NE(accessLists[SECURED], accessLists[LOCAL]);

    const struct {
        const char* title;
        Mode from, to;
        int lastSingleStep;  // after this step, only each 20th step is tested
    } changes[] = {
        // After its 12th step, this change only grants access to many files, one after the other.
        {"LOCAL to SECURED", LOCAL, SECURED, 12},
        {"SECURED to LOCAL", SECURED, LOCAL, INT_MAX},
    };
    for (const auto& [title, from, to, lastSingleStep] : changes) {
        // Each round interrupts the change later than the round before, until the change is complete.
        bool isInterrupted = true;
        int steps = 0;
        while (isInterrupted) {
            SCOPED_TRACE(testing::Message() << title << ", interrupted after step " << steps);
            ASSERT_EQ(setMode(createMode(from)), RM_STATUS_OK);
            {
                // After this number of steps, no file can be changed, and no program can be started.
                const SimulatedKill kill(steps);
                setMode(createMode(to));
                isInterrupted = kill.hasHappened();
            }
            EXPECT_TRUE(hasNote() || readAccessLists() == accessLists[LOCAL])
                << "the groups must not have access without a note";

            // A second call without an interruption must complete the change.
            ASSERT_EQ(setMode(createMode(to)), RM_STATUS_OK);
            EXPECT_EQ(readModeSettings(), getExpectedSettings(to));
            EXPECT_EQ(readAccessLists(), accessLists[to]);
            EXPECT_EQ(hasNote(), to == SECURED);

            steps += steps < lastSingleStep ? 1 : 20;
        }
    }
}
