// CTest runs this file on a simulated host: --scenario firmware.scn --clock-speed 50
// The update of an older adapter fails while its flash is half written. No call may restart the adapter now, because it
// would not start again. A second update must repair it. Adapters with complete firmware must restart as usual.
#include "RmDiag.h"
#include "RmLibrary.h"
#include "RmNames.h"
#include "RmParams.h"
#include "RmPortControl.h"
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/diag/dumps/Dumps.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Names.h"
#include "simulation/adapters/Restart.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/SystemLog.h"

namespace {

constexpr HBA_NAME LOCAL_HOST{};

// Starts a diagnostic test, waits until it has finished, and returns its status.
template <typename Start>
RM_STATUS runDiagnosticTest(HBA_NAME port, Start start)
{
    uint32_t handle = 0;
    rm_diag_results results{};
    if (const RM_STATUS refused = start(&handle))
        return refused;
    while (RM_DiagGetResults(LOCAL_HOST, port, handle, &results) == RM_STATUS_ERROR_TEST_RUNNING)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    return results.DiagStatus;
}

RM_STATUS runLoopbackTest(HBA_NAME port)
{
    constexpr uint32_t CYCLES = 2;
    constexpr uint8_t STOP_ON_ERROR = 1;
    return runDiagnosticTest(port, [&](uint32_t* handle) {
        return RM_DiagLoopBackTest(LOCAL_HOST, port, RM_DIAG_LB_INTERNAL, CYCLES, STOP_ON_ERROR, handle);
    });
}

RM_STATUS runSelfTest(HBA_NAME port)
{
    return runDiagnosticTest(port, [&](uint32_t* handle) { return RM_DiagRunPOST(LOCAL_HOST, port, handle); });
}

// Repeats a call that changes the names (WWNs) of a port, and returns its last status. The change takes some time.
// Until it has finished, the call returns RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS.
template <typename Call>
RM_STATUS repeatUntilNamesAreChanged(Call call)
{
    RM_STATUS status;
    do {
        RM_WWN_STATUS unused;
        status = call(&unused);
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    } while (status == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
    return status;
}

template <uint32_t KIND>
RM_STATUS changeWwnsOfPort(HBA_NAME port)
{
    constexpr HBA_NAME NEW_PORT_NAME{{0x10, 0, 1, 2, 3, 4, 5, 6}}, NEW_NODE_NAME{{0x20, 0, 1, 2, 3, 4, 5, 6}};
    return repeatUntilNamesAreChanged(
        [&](auto* status) { return RM_ChangeWWN(LOCAL_HOST, port, NEW_PORT_NAME, NEW_NODE_NAME, KIND, status); });
}

// Gives the port its former names again: KIND says whether these are the factory names or the permanent names.
template <uint32_t KIND>
RM_STATUS restoreWwnsOfPort(HBA_NAME port)
{
    return repeatUntilNamesAreChanged([&](auto* status) { return RM_RestoreWWN(LOCAL_HOST, port, KIND, status); });
}

void setVolatileNames(sim::Port& port)
{
    constexpr sim::NvParameters NEW_NAMES{.wwpn = {0x10, 0, 7, 2}, .wwnn = {0x20, 0, 7, 2}};  // any other names
    sim::writeVolatileNames(port, NEW_NAMES);
}

// Returns whether the ports of the adapter support volatile names, which last until the adapter loses power.
bool supportsVolatileNames(uint16_t device)
{
    return device != DRAXIL && device != OSKELT;
}

// Lets all commands that write the flash fail, after the first three have succeeded. So a download leaves the flash
// half written.
void failWhileFlashIsWritten(const sim::Port& port)
{
    sim::injectFault({.command = port->deviceId == DRAXIL ? MBX_LOAD_FLASH : MBX_LOAD_AREA,
                      .skip = 3,
                      .times = sim::ALL_CALLS,
                      .result = KDL_FAILED,
                      .status = 1});
}

// Puts the port into service. If this needs another step, such as a reset, returns this step (a value of
// RM_ParamActivation) in place of the status, because RESTARTERS has only one number for the result.
RM_STATUS enablePort(HBA_NAME port)
{
    uint8_t activation = 0;
    if (const RM_STATUS failed = RM_SetPortEnabled(LOCAL_HOST, port, true, &activation))
        return failed;
    return activation == PARAM_AT_ONCE ? RM_STATUS_OK : activation;
}

// Reads the attributes of the port, and returns only the status. The attributes do not matter: the call is one of those
// that must reset a port with the mark RESET_DUE.
RM_STATUS requestAttributes(HBA_NAME port)
{
    uint32_t block[1024], size = sizeof block;  // has space for all attributes
    return RM_GetHBAAttributes(LOCAL_HOST, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
}

// Takes the port out of service permanently.
void holdLinkDown(sim::Port& port)
{
    port->persistLinkDown = true;
    port->isLinkHeldDown = true;
    sim::setLink(port, sim::LinkState::Down);
}

// Sets the mark RESET_DUE, which says that the next process must reset the port. The link is down, because a port that
// is online would not be reset.
void markPortForReset(sim::Port& port)
{
    const AdapterLock lock(port->board);
    addCrashRecoveryMarks(port->board, RESET_DUE);
    sim::setLink(port, sim::LinkState::Down);
}

// The calls that normally restart an adapter. They must not restart an adapter with incomplete (half-written) firmware.
const struct Restarter {
    const char* name;
    RM_STATUS (*call)(HBA_NAME port);
    RM_STATUS statusIfRefused;  // what the call returns for a half-written adapter
    // A failure that makes the restart necessary. The default does not affect any call of the driver.
    sim::Fault fault = {.call = "none"};
    void (*prepare)(sim::Port& port) = [](sim::Port&) {};
    size_t logLinesIfRefused = 1;  // the number of lines in the system log
    // Some calls restart only certain adapters. For the other adapters, they return statusWithoutRestart.
    bool (*restarts)(uint16_t device) = [](uint16_t) { return true; };
    RM_STATUS statusWithoutRestart = RM_STATUS_OK;
} RESTARTERS[] = {
    {.name = "reset by name",
     .call = [](HBA_NAME port) { return RM_ResetHBA(LOCAL_HOST, port); },
     .statusIfRefused = RM_STATUS_ERROR_LIBKDL},
    {.name = "self test", .call = runSelfTest, .statusIfRefused = RM_STATUS_ERROR},
    {.name = "loopback that does not begin",
     .call = runLoopbackTest,
     .statusIfRefused = RM_STATUS_ERROR_BAD_TARGET,
     .fault = {.call = "KDL_ConfigLoopback", .times = 2, .result = KDL_FAILED}},
    {.name = "loopback that does not end",
     .call = runLoopbackTest,
     .statusIfRefused = RM_STATUS_ERROR_BAD_TARGET,
     .fault = {.call = "KDL_EndLoopback", .result = KDL_FAILED}},
    // The first four calls take the adapter out of service. The next three calls, which would bring it back, fail.
    {.name = "dump that does not end",
     .call = [](HBA_NAME port) { return RM_GenerateDump(LOCAL_HOST, port); },
     .statusIfRefused = RM_STATUS_ERROR_LIBKDL,
     .fault = {.call = "KDL_SetDumpEnv", .skip = 4, .times = 3, .result = -1}},
    {.name = "driver's dump",
     .call = [](HBA_NAME port) { return Dump_DriverDumpEpt(RizGetBoardNumber(&port), nullptr, 0); },
     .statusIfRefused = RM_STATUS_OK,
     .restarts = [](uint16_t device) { return device == TAMREL; }},
    {.name = "volatile names",
     .call = changeWwnsOfPort<WWN_CHANGE_VOLATILE>,
     .statusIfRefused = RM_STATUS_ERROR_LIBKDL,
     .restarts = supportsVolatileNames,
     .statusWithoutRestart = RM_STATUS_ERROR_WWN_NOT_SUPPORTED},
    {.name = "permanent names instead of volatile ones",
     .call = changeWwnsOfPort<WWN_CHANGE_NON_VOLATILE>,
     .statusIfRefused = RM_STATUS_ERROR_LIBKDL,
     .prepare = setVolatileNames,
     .restarts = supportsVolatileNames},
    {.name = "own names instead of volatile ones",
     .call = restoreWwnsOfPort<WWN_RESTORE_NON_VOLATILE>,
     .statusIfRefused = RM_STATUS_ERROR_LIBKDL,
     .prepare = setVolatileNames,
     .restarts = supportsVolatileNames},
    {.name = "factory names instead of volatile ones",
     .call = restoreWwnsOfPort<WWN_RESTORE_FACTORY>,
     .statusIfRefused = RM_STATUS_ERROR_LIBKDL,
     .prepare = setVolatileNames,
     .restarts = supportsVolatileNames},
    {.name = "putting the port into service",
     .call = enablePort,
     .statusIfRefused = PARAM_AFTER_RESET,
     .prepare = holdLinkDown},
    {.name = "reading attributes after a process was killed",
     .call = requestAttributes,
     .statusIfRefused = RM_STATUS_OK,
     .prepare = markPortForReset,
     .logLinesIfRefused = 0},
};

class BrokenUpdate : public FirmwareTest {
protected:
    static constexpr uint16_t OLDER_ADAPTERS[] = {DRAXIL, OSKELT, PELLIX, PELLIX_S, CASKEL, TAMREL};

    // Returns false if the adapter is dead, because it was restarted with incomplete firmware.
    static bool isRunning(const sim::Port& adapter)
    {
        return sim::getAdapterStateAfterRestart(adapter) != sim::AdapterState::Dead;
    }

    // Makes the call in a process of its own, and checks its status and the number of lines in the system log.
    static void callAndCheck(const Restarter& restarter, const sim::Port& adapter, RM_STATUS expectedStatus,
                             size_t expectedLogLines)
    {
        const sim::SystemLog log;
        sim::Fault fault = restarter.fault;
        fault.board = adapter->board;
        sim::injectFault(fault);
        ChildProcess user([&] {
            ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
            EXPECT_EQ(restarter.call(wwpnOf(adapter)), expectedStatus);
            RM_ExitLib();
        });
        EXPECT_TRUE(user.waitForSuccess());
        sim::removeAllFaults();
        EXPECT_EQ(log.take().size(), expectedLogLines) << "lines in the system log";
    }
};

}  // namespace

TEST_F(BrokenUpdate, AdapterIsNotRestartedAndCanBeRepaired)
{
    // RESTARTERS contains the calls that normally restart an adapter. callAndCheck() makes such a call, and checks its
    // status and the number of lines in the system log.
    constexpr size_t NO_LOG_LINES = 0;
    for (const uint16_t device : OLDER_ADAPTERS) {
        sim::Port& adapter = port(device);
        const std::string update = image::createCompleteFirmwareFile(
            static_cast<uint16_t>(AdapterFamily(adapter->board)), device == PELLIX_S ? SIGNED_RELEASE : NEW_RELEASE);
        for (const Restarter& restarter : RESTARTERS) {
            SCOPED_TRACE(testing::Message() << "device 0x" << std::hex << device << ", " << restarter.name);
            simulatedAdapters().restoreInitialState();
            restarter.prepare(adapter);

            // The update fails when the flash is half written. The adapter still runs, but would not start again.
            failWhileFlashIsWritten(adapter);
            ASSERT_EQ(downloadFirmware(adapter, "new.all", update), RM_STATUS_ERROR);
            sim::removeAllFaults();
            const sim::NextStart& nextStart = sim::getFirmwareForNextStart(adapter);
            ASSERT_TRUE(nextStart.isPending && !nextStart.comesUp) << "the adapter must be half written";

            // If the call normally restarts an adapter of this kind, the library must refuse the restart now, and the
            // call returns statusIfRefused.
            if (restarter.restarts(device))
                callAndCheck(restarter, adapter, restarter.statusIfRefused, restarter.logLinesIfRefused);
            else
                callAndCheck(restarter, adapter, restarter.statusWithoutRestart, NO_LOG_LINES);
            EXPECT_TRUE(isRunning(adapter)) << "the adapter was restarted";

            // A second update repairs the adapter.
            EXPECT_EQ(downloadFirmware(adapter, "new.all", update), RM_STATUS_OK);
            EXPECT_EQ(adapter->firmwareVersion, NEW_RELEASE.version);
        }
    }
}

TEST_F(BrokenUpdate, CompleteAdaptersAreRestarted)
{
    // RESTARTERS contains the calls that normally restart an adapter. callAndCheck() makes such a call, and checks its
    // status and the number of lines in the system log.
    constexpr size_t NO_LOG_LINES = 0;
    for (const uint16_t device : OLDER_ADAPTERS) {
        sim::Port& adapter = port(device);
        for (const Restarter& restarter : RESTARTERS) {
            SCOPED_TRACE(testing::Message() << "device 0x" << std::hex << device << ", " << restarter.name);
            simulatedAdapters().restoreInitialState();
            restarter.prepare(adapter);

            // The adapter has complete new firmware, and will use it from its next start on.
            sim::NextStart& nextStart = sim::getFirmwareForNextStart(adapter);
            nextStart = {.isPending = true, .comesUp = true};

            // The call must restart the adapter, unless it never restarts adapters of this kind.
            const bool mustRestart = restarter.restarts(device);
            callAndCheck(restarter, adapter, mustRestart ? RM_STATUS_OK : restarter.statusWithoutRestart, NO_LOG_LINES);
            const bool hasRestarted = !nextStart.isPending;
            EXPECT_EQ(hasRestarted, mustRestart);
        }
    }
}

TEST_F(BrokenUpdate, AdapterIsNotRestartedUnderAnyNameOfThePort)
{
    // The driver has restarted, and has given the port a new name. This process has started before that, so it still
    // uses the old name. Processes that start now use the new name.
    sim::Port& adapter = port(PELLIX);
    const HBA_NAME oldName = wwpnOf(adapter);
    adapter->wwpn[7] ^= 0x10;
    const HBA_NAME newName = wwpnOf(adapter);

    const std::string path = folder.write("new.all", image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE));
    const auto failUpdate = [&](HBA_NAME name) {
        failWhileFlashIsWritten(adapter);
        EXPECT_EQ(RM_LocalDownloadFirmware(name, path.c_str()), RM_STATUS_ERROR);
        sim::removeAllFaults();
    };
    const auto runInNewProcess = [](const auto& call) {
        ChildProcess newProcess([&] {
            initializeLocalAdapters();  // reads the new name
            call();
        });
        EXPECT_TRUE(newProcess.waitForSuccess());
    };

    // An update in a new process fails. The process of the test must not reset the half-written adapter.
    runInNewProcess([&] { failUpdate(newName); });
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, oldName), RM_STATUS_ERROR_LIBKDL);
    EXPECT_TRUE(isRunning(adapter));
    runInNewProcess([&] { EXPECT_EQ(RM_LocalDownloadFirmware(newName, path.c_str()), RM_STATUS_OK); });

    // Now an update in the process of the test fails. A new process must not reset the half-written adapter.
    failUpdate(oldName);
    runInNewProcess([&] { EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, newName), RM_STATUS_ERROR_LIBKDL); });
    EXPECT_TRUE(isRunning(adapter));
    EXPECT_EQ(RM_LocalDownloadFirmware(oldName, path.c_str()), RM_STATUS_OK);
}
