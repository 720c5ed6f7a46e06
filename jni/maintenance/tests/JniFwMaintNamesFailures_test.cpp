// CTest runs this file on a simulated host: --scenario old_and_new.scn
// docs/testing.md explains the options above.
#include <gmock/gmock.h>

#include <filesystem>

#include "common/Settings.h"
#include "jni/maintenance/tests/NamesTest.h"
#include "simulation/adapters/Names.h"
#include "simulation/adapters/Restart.h"

namespace {

class NameFailures : public NamesTest {
protected:
    // Restores the names of all ports. The management library keeps names in memory until it is unloaded, and pending
    // changes in a file.
    static void restoreFactoryNames()
    {
        char directory[256] = "";
        ASSERT_EQ(getOptDirPath(directory), 0u);
        callNative("JniUnloadRmApi");
        std::filesystem::remove(std::string(directory) + "/logs/wwnmgmt.dat");
        simulatedAdapters().restoreInitialState();
        ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    }

    // Returns the names that the port will use after the next restart.
    static NamePair readNextNames(const sim::Port& adapter)
    {
        const sim::NvParameters& names = sim::getNamesForNextDriverLoad(adapter);
        return {loadLe<HBA_NAME>(names.wwpn), loadLe<HBA_NAME>(names.wwnn)};
    }

    // Changes the names repeatedly, and lets each call to the adapter fail in turn.
    static void testEachFailure(const sim::Port& adapter, uint32_t kind)
    {
        const NamePair factory = getRunningNames(adapter), changed{WWPN, WWNN};
        const auto operation = [&] {
            return uint32_t(changeNames(adapter, changed, kind | WWN_UNCHECKED)[0].number());
        };
        // To save time, only some of the calls fail if the change makes the same call more often than this.
        constexpr size_t MAX_SIMILAR_CALLS = 3;
        int failures = 0;
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_EQ(sim::getAdapterStateAfterRestart(adapter), sim::AdapterState::Online);
            if (outcome.status != RM_STATUS_OK) {
                ++failures;
                EXPECT_THAT(readNextNames(adapter), testing::AnyOf(factory, changed))
                    << "both names must change, or neither of them";
                EXPECT_EQ(operation(), RM_STATUS_OK) << "a second change must succeed";
            }
            // The change has succeeded, now or at the second attempt.
            EXPECT_EQ(readNextNames(adapter), changed);
            EXPECT_EQ(readNames(adapter, WWN_READ_PENDING)[0], WWPN);
        };
        sim::testWithEachCallFailing({.prepare = restoreFactoryNames,
                                      .operation = operation,
                                      .check = check,
                                      .maxSimilarCalls = MAX_SIMILAR_CALLS,
                                      .filter = [&](const sim::Call& call) { return call.board == adapter->board; }});
        EXPECT_GT(failures, 0) << "at least one failed call must let the change fail";
    }
};

}  // namespace

TEST_F(NameFailures, FailedChangeIsReportedAndCanBeRepeated)
{
    // testEachFailure() changes the names of a port repeatedly. Each time, a different call to the adapter fails.
    const std::pair<const char*, uint16_t> families[] = {{"older adapter", PELLIX}, {"newer adapter", DIREZOV_G5}};
    const std::pair<const char*, uint32_t> kinds[] = {{"non-volatile names", WWN_CHANGE_NON_VOLATILE},
                                                      {"volatile names", WWN_CHANGE_VOLATILE}};
    for (const auto& [familyTitle, family] : families) {
        for (const auto& [kindTitle, kind] : kinds) {
            SCOPED_TRACE(std::string(familyTitle) + ", " + kindTitle);
            testEachFailure(port(family), kind);
        }
    }
}
