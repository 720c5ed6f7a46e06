// CTest runs this file with: simhost --scenario small_host.scn --speed 20
// Lets each call to the adapter fail in turn. The events of the batch job must always report whether the port was
// really updated.
#include "RmParams.h"
#include "jni/batch/tests/BatchJobsTest.h"
#include "simulation/testing/Sweep.h"

namespace {

class FailingBatchJobs : public BatchJobs {
protected:
    // Runs a job for the local port. Returns the reason of the last event about this port, or NO_EVENT.
    static constexpr uint32_t NO_EVENT = 0;
    uint32_t runJob(int type, const std::string& file) const
    {
        const Java job =
            startBatch(createBatch(type, file, {createSelectedPort(localPort, LOCAL_HOST, BOE_LOCAL_HOST)}));
        if (type == BOE_JOB_FIRMWARE) {
            collectEventsUntil(job, BOE_CB_PREEXEC_DONE);
            EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {job}), BOE_RSLT_SUCCESS);
        }
        const std::vector<std::string> events = collectEventsUntil(job, BOE_CB_JOB_DONE);
        EXPECT_EQ(callNative("JniBOECloseBatchJob", {job}), BOE_RSLT_SUCCESS);
        return events.empty() ? NO_EVENT : uint32_t(std::stoul(events.back()));  // an event begins with its reason
    }

    // Runs the job repeatedly, and lets each call to the adapter fail in turn. The last event about the port must be
    // - `success`, and isWritten() must return true; or
    // - `failure`, and a second job must succeed.
    void testEachFailure(int type, const std::string& file, uint32_t success, uint32_t failure,
                         std::function<bool()> isWritten)
    {
        int failures = 0;
        const auto expectCorrectEvent = [&](const sim::Outcome& outcome) {
            if (outcome.failedCall.name == "KDL_ResetAdapter") {  // the new firmware is stored, but not running yet
                EXPECT_EQ(outcome.status, BOE_CB_FWDL_REBOOT_REQUIRED);
                return;
            }
            if (outcome.status == failure) {
                ++failures;
                EXPECT_EQ(runJob(type, file), success) << "a second job must succeed";
            } else {
                EXPECT_EQ(outcome.status, success);
            }
            EXPECT_TRUE(isWritten());
        };
        sim::testWithEachCallFailing({.operation = [&] { return runJob(type, file); },
                                      .check = expectCorrectEvent,
                                      .expectedStatus = success,
                                      .sampleAbove = 3});
        EXPECT_GT(failures, 0) << "at least one failed call must let the job fail";
    }
};

}  // namespace

TEST_F(FailingBatchJobs, FailedDownloadIsReportedAndCanBeRepeated)
{
    const auto isRunningNewFirmware = [&] { return readFirmwareVersion(LOCAL_HOST, localPort) == NEW_VERSION; };
    testEachFailure(BOE_JOB_FIRMWARE, writeFirmwareFile(), BOE_CB_FWDL_SUCCESS, BOE_CB_FWDL_FAILED,
                    isRunningNewFirmware);
}

TEST_F(FailingBatchJobs, FailedParameterIsReportedAndCanBeSetAgain)
{
    const auto isParameterSet = [&] {
        RM_DriverParam params[64];
        uint32_t count = std::size(params);
        if (RM_GetDriverParams(LOCAL_HOST, localPort, params, &count) != RM_STATUS_OK)
            return false;
        return std::any_of(params, params + count, [](const RM_DriverParam& param) {
            return param.name == std::string_view("nodev-tmo") && param.current == 17;
        });
    };
    testEachFailure(BOE_JOB_DRIVER_PARAMS, writeParameterFile({"nodev-tmo=17"}), BOE_CB_DPDL_SUCCESS,
                    BOE_CB_DPDL_FAILED, isParameterSet);
}
