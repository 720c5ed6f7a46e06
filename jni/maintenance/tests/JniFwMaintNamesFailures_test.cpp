// run: simhost --scenario old_and_new.scn
#include <filesystem>

#include "common/Settings.h"
#include "jni/maintenance/tests/NamesTest.h"
#include "simulation/adapters/Names.h"
#include "simulation/adapters/Restart.h"

namespace {

class NameFailures : public NamesTest {
protected:
    // The library keeps what it has read until the unload, and pending changes in a file.
    static void startAnew()
    {
        char directory[256] = "";
        ASSERT_EQ(getOptDirPath(directory), 0u);
        callNative("JniUnloadRmApi");
        std::filesystem::remove(std::string(directory) + "/logs/wwnmgmt.dat");
        store().reset();
        ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    }

    static void sweep(const sim::Port& adapter, uint32_t kind)
    {
        const Pair factory = getRunningNames(adapter), changed{WWPN, WWNN};
        const auto next = [&] {
            const sim::NvParameters& names = sim::nextNames(adapter);
            return Pair{loadLe<HBA_NAME>(names.wwpn), loadLe<HBA_NAME>(names.wwnn)};
        };
        const auto operation = [&] {
            return uint32_t(changeNames(adapter, changed, kind | WWN_UNCHECKED)[0].number());
        };
        int failures = 0;
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_EQ(sim::environmentOf(adapter), sim::AdapterState::Online);
            if (outcome.status != 0) {
                ++failures;
                EXPECT_TRUE(next() == factory || next() == changed) << "never half of each";
                EXPECT_EQ(operation(), 0u) << "once more";
            }
            EXPECT_EQ(next(), changed);
            EXPECT_EQ(read(adapter, WWN_READ_PENDING)[0], WWPN);
        };
        sim::testWithEachCallFailing({.prepare = startAnew,
                                      .operation = operation,
                                      .check = check,
                                      .sampleAbove = 3,
                                      .filter = [&](const sim::Call& call) { return call.board == adapter->board; }});
        EXPECT_GT(failures, 0);
    }
};

}  // namespace

TEST_F(NameFailures, AChangeIsDoneOrSaysThatItIsNot)
{
    for (const uint16_t family : {0xF100, 0xE200})
        for (const uint32_t kind : {WWN_CHANGE_NON_VOLATILE, WWN_CHANGE_VOLATILE})
            sweep(port(family), kind);
}
