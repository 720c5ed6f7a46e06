// run: simhost --speed 10
//
// The library or its process ends while a job writes the first of three adapters.
#include "clients/batchops/tests/BatchTest.h"

namespace {

class EndDuringAJob : public BatchTest {
protected:
    static constexpr char NEW[] = "14.2.1.7";

    EndDuringAJob() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

    void endDuringAJob(const std::function<void()>& end) const
    {
        atexit([] { _exit(0); });  // the job goes on, so what it uses is not taken down
        Batch batch(BOE_JOB_FIRMWARE, folder.write("new.grp", sim::image::createGrpImage(0xE200, NEW)));
        for (const sim::Port* adapter : adapters)
            batch.add(BOE_LOCAL_HOST, wwpnOf(*adapter));
        sim::injectFault({.call = "KDL_ResetAdapter", .delayMs = 5000, .takesEffect = true});
        sim::resetCallCounts();
        BOE_ExecuteBatchJob(batch.id);
        while (sim::callCount(-1, "KDL_ResetAdapter") == 0)
            std::this_thread::sleep_for(1ms);
        end();
    }
    void expectOneAdapterToBeWhole() const
    {
        constexpr int WRITE_OBJECT = 0x1AC;
        Batch::Texts versions;
        for (const sim::Port* adapter : adapters)
            if (sim::callCount((*adapter)->board, "", WRITE_OBJECT))
                versions.push_back(readFirmwareVersion({}, wwpnOf(*adapter)));
        EXPECT_THAT(versions, testing::ElementsAre(NEW));
    }

    const sim::Port* const adapters[3] = {&port(0xE200), &port(0xE200, 2), &port(0xE200, 4)};
};

}  // namespace

TEST_F(EndDuringAJob, OfTheLibrary)
{
    const auto end = [] {
        RM_ExitLib();
        _exit(0);
    };
    EXPECT_EXIT(endDuringAJob(end), testing::ExitedWithCode(0), "");
    expectOneAdapterToBeWhole();
}

TEST_F(EndDuringAJob, OfTheProcess)
{
    EXPECT_EXIT(endDuringAJob([] { exit(0); }), testing::ExitedWithCode(0), "");
    expectOneAdapterToBeWhole();
}
