// run: simhost --scenario old_and_new.scn
#include <filesystem>

#include "common/Settings.h"
#include "jni/maintenance/tests/NamesTest.h"
#include "simulation/adapters/Names.h"
#include "simulation/adapters/Restart.h"

namespace {

class NameFailures : public NamesTest {
protected:
    // Restores the names of all ports. The management library keeps names in memory until it is unloaded, and pending
    // changes in a file. So the bridge must be loaded again, and the file must be removed.
    static void restoreFactoryNames()
    {
        char directory[256] = "";
        ASSERT_EQ(getOptDirPath(directory), 0u);
        callNative("JniUnloadRmApi");
        std::filesystem::remove(std::string(directory) + "/logs/wwnmgmt.dat");
        store().reset();
        ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    }

    static void testEachFailure(const sim::Port& adapter, uint32_t kind)
    {
        const NamePair factory = getRunningNames(adapter), changed{WWPN, WWNN};
        const auto readNextNames = [&] {
            const sim::NvParameters& names = sim::nextNames(adapter);
            return NamePair{loadLe<HBA_NAME>(names.wwpn), loadLe<HBA_NAME>(names.wwnn)};
        };
        const auto operation = [&] {
            return uint32_t(changeNames(adapter, changed, kind | WWN_UNCHECKED)[0].number());
        };
        int failures = 0;
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_EQ(sim::getRequestedState(adapter), sim::AdapterState::Online);
            if (outcome.status != RM_STATUS_OK) {
                ++failures;
                EXPECT_TRUE(readNextNames() == factory || readNextNames() == changed)
                    << "both names must change, or neither of them";
                EXPECT_EQ(operation(), 0u) << "a second change must succeed";
            }
            EXPECT_EQ(readNextNames(), changed);
            EXPECT_EQ(read(adapter, WWN_READ_PENDING)[0], WWPN);
        };
        sim::testWithEachCallFailing({.prepare = restoreFactoryNames,
                                      .operation = operation,
                                      .check = check,
                                      .sampleAbove = 3,
                                      .filter = [&](const sim::Call& call) { return call.board == adapter->board; }});
        EXPECT_GT(failures, 0);
    }
};

}  // namespace

TEST_F(NameFailures, FailedChangeIsReportedAndCanBeRepeated)
{
    for (const uint16_t family : {0xF100, 0xE200})
        for (const uint32_t kind : {WWN_CHANGE_NON_VOLATILE, WWN_CHANGE_VOLATILE})
            testEachFailure(port(family), kind);
}
