// CTest runs this file on a simulated host: --scenario small_host.scn --clock-speed 20
// docs/testing.md explains these options.
//
// Lets each call to the adapter fail in turn. The events of the batch job must always report whether the port was
// really updated.
#include "RmParams.h"
#include "jni/batch/tests/BatchJobsTest.h"
#include "simulation/testing/Sweep.h"

namespace {

class FailingBatchJobs : public BatchJobs {
protected:
    static constexpr uint32_t NO_EVENT = 0;

    // Runs a job for the local port. Returns the reason of the last event about this port, or NO_EVENT.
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

    struct TestedJob {
        int type;
        std::string file;
        uint32_t successEvent, failureEvent;  // possible reasons of the last event about the port
        std::function<bool()> isWritten;      // returns whether the port has the new firmware or the new parameter
    };
    // Runs the job repeatedly, and lets each call to the adapter fail in turn. After each failure that the job reports,
    // a second job must succeed. After each success, isWritten() must return true.
    void testEachFailure(const TestedJob& job)
    {
        int failures = 0;
        const auto expectCorrectEvent = [&](const sim::Outcome& outcome) {
            if (outcome.failedCall.name == "KDL_ResetAdapter") {  // the new firmware is stored, but not running yet
                EXPECT_EQ(outcome.status, BOE_CB_FWDL_REBOOT_REQUIRED);
                return;
            }
            if (outcome.status == job.failureEvent) {
                ++failures;
                EXPECT_EQ(runJob(job.type, job.file), job.successEvent) << "a second job must succeed";
            } else {
                EXPECT_EQ(outcome.status, job.successEvent);
            }
            EXPECT_TRUE(job.isWritten());
        };
        sim::testWithEachCallFailing({.operation = [&] { return runJob(job.type, job.file); },
                                      .check = expectCorrectEvent,
                                      .expectedStatus = job.successEvent,
                                      .maxSimilarCalls = 3});
        EXPECT_GT(failures, 0) << "at least one failed call must let the job fail";
    }
};

}  // namespace

TEST_F(FailingBatchJobs, FailedDownloadIsReportedAndCanBeRepeated)
{
    const auto isRunningNewFirmware = [&] { return readFirmwareVersion(LOCAL_HOST, localPort) == NEW_VERSION; };
    // Each call to the adapter fails in turn. The last event must report whether the port runs the new firmware.
    testEachFailure({.type = BOE_JOB_FIRMWARE,
                     .file = writeFirmwareFile(),
                     .successEvent = BOE_CB_FWDL_SUCCESS,
                     .failureEvent = BOE_CB_FWDL_FAILED,
                     .isWritten = isRunningNewFirmware});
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
    // testEachFailure() repeats the job. Each time, a different call to the adapter fails. If the job reports a
    // failure, a second job must succeed. Afterwards the parameter must always have its new value.
    testEachFailure({.type = BOE_JOB_DRIVER_PARAMS,
                     .file = writeParameterFile({"nodev-tmo=17"}),
                     .successEvent = BOE_CB_DPDL_SUCCESS,
                     .failureEvent = BOE_CB_DPDL_FAILED,
                     .isWritten = isParameterSet});
}
