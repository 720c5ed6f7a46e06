// CTest runs this file with: simhost --scenario firmware.scn --speed 50
// The update of an older adapter fails while its flash is half written. Then no call that normally restarts the adapter
// may do so, because the adapter would not start. A second update must repair it. Adapters with complete firmware must
// restart as usual.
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

// Starts a diagnostic test and returns its result.
template <typename Start>
RM_STATUS runTest(HBA_NAME port, Start start)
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
    return runTest(port, [&](uint32_t* handle) {
        return RM_DiagLoopBackTest(LOCAL_HOST, port, RM_DIAG_LB_INTERNAL, CYCLES, STOP_ON_ERROR, handle);
    });
}

// Repeats the call until the change of the port's names has finished.
template <typename Call>
RM_STATUS repeatUntilDone(Call call)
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
RM_STATUS changeNames(HBA_NAME port)
{
    constexpr HBA_NAME PORT{{0x10, 0, 1, 2, 3, 4, 5, 6}}, NODE{{0x20, 0, 1, 2, 3, 4, 5, 6}};
    return repeatUntilDone([&](auto* status) { return RM_ChangeWWN(LOCAL_HOST, port, PORT, NODE, KIND, status); });
}

template <uint32_t KIND>
RM_STATUS restoreNames(HBA_NAME port)
{
    return repeatUntilDone([&](auto* status) { return RM_RestoreWWN(LOCAL_HOST, port, KIND, status); });
}

void setVolatileNames(sim::Port& port)
{
    sim::writeVolatileNames(port, {{0x10, 0, 7, 2}, {0x20, 0, 7, 2}});
}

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

// Puts the port into service. Returns RM_STATUS_OK if this takes effect at once, and otherwise what it still needs.
RM_STATUS enable(HBA_NAME port)
{
    uint8_t activation = 0;
    const RM_STATUS status = RM_SetPortEnabled(LOCAL_HOST, port, true, &activation);
    return status || activation == PARAM_AT_ONCE ? status : activation;
}

RM_STATUS readAttributes(HBA_NAME port)
{
    uint32_t block[1024], size = sizeof block;
    return RM_GetHBAAttributes(LOCAL_HOST, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
}

void holdLinkDown(sim::Port& port)
{
    port->persistLinkDown = true;
    sim::setLink(port, sim::LinkState::Down);
}

void leaveResetDue(sim::Port& port)
{
    const AdapterLock lock(port->board);
    addPortMarks(port->board, RESET_DUE);
    sim::setLink(port, sim::LinkState::Down);
}

// The calls that restart an adapter. The other versions of the loopback test and the LRM_ functions work in the same
// way.
const struct Restarter {
    const char* name;
    RM_STATUS (*call)(HBA_NAME port);
    RM_STATUS refused;  // the result for a half-written adapter; for a complete one it is RM_STATUS_OK
    sim::Fault fault = {.call = "none"};
    void (*prepare)(sim::Port& port) = [](sim::Port&) {};
    size_t logLines = 1;  // the number of lines in the system log if the restart is refused
    // Some calls only restart certain adapters. For all others, they return otherStatus.
    bool (*restarts)(uint16_t device) = [](uint16_t) { return true; };
    RM_STATUS otherStatus = RM_STATUS_OK;
} RESTARTERS[] = {
    {.name = "reset by name",
     .call = [](HBA_NAME port) { return RM_ResetHBA(LOCAL_HOST, port); },
     .refused = RM_STATUS_ERROR_LIBKDL},
    {.name = "self test",
     .call =
         [](HBA_NAME port) {
             return runTest(port, [&](uint32_t* handle) { return RM_DiagRunPOST(LOCAL_HOST, port, handle); });
         },
     .refused = RM_STATUS_ERROR},
    {.name = "loopback that does not begin",
     .call = runLoopbackTest,
     .refused = RM_STATUS_ERROR_BAD_TARGET,
     .fault = {.call = "KDL_ConfigLoopback", .times = 2, .result = KDL_FAILED}},
    {.name = "loopback that does not end",
     .call = runLoopbackTest,
     .refused = RM_STATUS_ERROR_BAD_TARGET,
     .fault = {.call = "KDL_EndLoopback", .result = KDL_FAILED}},
    // The first four calls take the adapter out of service. The next three calls, which would bring it back, fail.
    {.name = "dump that does not end",
     .call = [](HBA_NAME port) { return RM_GenerateDump(LOCAL_HOST, port); },
     .refused = RM_STATUS_ERROR_LIBKDL,
     .fault = {.call = "KDL_SetDumpEnv", .skip = 4, .times = 3, .result = -1}},
    {.name = "driver's dump",
     .call = [](HBA_NAME port) { return Dump_DriverDumpEpt(RizGetBoardNumber(&port), nullptr, 0); },
     .refused = RM_STATUS_OK,
     .restarts = [](uint16_t device) { return device == TAMREL; }},
    {.name = "volatile names",
     .call = changeNames<WWN_CHANGE_VOLATILE>,
     .refused = RM_STATUS_ERROR_LIBKDL,
     .restarts = supportsVolatileNames,
     .otherStatus = RM_STATUS_ERROR_WWN_NOT_SUPPORTED},
    {.name = "permanent names instead of volatile ones",
     .call = changeNames<WWN_CHANGE_NON_VOLATILE>,
     .refused = RM_STATUS_ERROR_LIBKDL,
     .prepare = setVolatileNames,
     .restarts = supportsVolatileNames},
    {.name = "own names instead of volatile ones",
     .call = restoreNames<WWN_RESTORE_NON_VOLATILE>,
     .refused = RM_STATUS_ERROR_LIBKDL,
     .prepare = setVolatileNames,
     .restarts = supportsVolatileNames},
    {.name = "factory names instead of volatile ones",
     .call = restoreNames<WWN_RESTORE_FACTORY>,
     .refused = RM_STATUS_ERROR_LIBKDL,
     .prepare = setVolatileNames,
     .restarts = supportsVolatileNames},
    {.name = "enabling", .call = enable, .refused = PARAM_AFTER_RESET, .prepare = holdLinkDown},
    {.name = "any call after a killed process",
     .call = readAttributes,
     .refused = RM_STATUS_OK,
     .prepare = leaveResetDue,
     .logLines = 0},
};

class BrokenUpdate : public FirmwareTest {
protected:
    static constexpr uint16_t OLDER[] = {DRAXIL, OSKELT, PELLIX, PELLIX_S, CASKEL, TAMREL};

    // Returns false if the adapter was restarted with incomplete firmware.
    static bool isRunning(const sim::Port& adapter)
    {
        return sim::getRequestedState(adapter) != sim::AdapterState::Dead;
    }

    // Makes the call in a process of its own, and checks its status and the number of lines in the system log.
    static void checkCall(const Restarter& restarter, const sim::Port& adapter, RM_STATUS status, size_t logLines)
    {
        const sim::SystemLog log;
        sim::Fault fault = restarter.fault;
        fault.board = adapter->board;
        sim::injectFault(fault);
        ChildProcess user([&] {
            ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
            EXPECT_EQ(restarter.call(wwpnOf(adapter)), status);
            RM_ExitLib();
        });
        EXPECT_TRUE(user.waitForSuccess());
        sim::removeAllFaults();
        EXPECT_EQ(log.take().size(), logLines);
    }
};

}  // namespace

TEST_F(BrokenUpdate, AdapterIsNotRestartedAndCanBeRepaired)
{
    for (const uint16_t device : OLDER) {
        sim::Port& adapter = port(device);
        const std::string update = image::createAllFile(static_cast<uint16_t>(AdapterFamily(adapter->board)),
                                                        device == PELLIX_S ? SIGNED_RELEASE : NEW_RELEASE);
        for (const Restarter& restarter : RESTARTERS) {
            SCOPED_TRACE(testing::Message() << "device 0x" << std::hex << device << ", " << restarter.name);
            store().reset();
            restarter.prepare(adapter);

            // The update fails when the flash is half written. The adapter still runs, but would not start again.
            failWhileFlashIsWritten(adapter);
            ASSERT_EQ(downloadFirmware(adapter, "new.all", update), RM_STATUS_ERROR);
            sim::removeAllFaults();
            const sim::NextStart& next = sim::nextStartOf(adapter);
            ASSERT_TRUE(next.isPending && !next.comesUp);

            // A call that normally restarts the adapter must not do so now.
            if (restarter.restarts(device))
                checkCall(restarter, adapter, restarter.refused, restarter.logLines);
            else
                checkCall(restarter, adapter, restarter.otherStatus, 0);
            EXPECT_TRUE(isRunning(adapter));

            // A second update repairs the adapter.
            EXPECT_EQ(downloadFirmware(adapter, "new.all", update), RM_STATUS_OK);
            EXPECT_EQ(adapter->firmwareVersion, NEW_RELEASE.version);
        }
    }
}

TEST_F(BrokenUpdate, CompleteAdaptersAreRestarted)
{
    constexpr size_t NO_LOG_LINES = 0;
    for (const uint16_t device : OLDER) {
        sim::Port& adapter = port(device);
        for (const Restarter& restarter : RESTARTERS) {
            SCOPED_TRACE(testing::Message() << "device 0x" << std::hex << device << ", " << restarter.name);
            store().reset();
            restarter.prepare(adapter);
            // The adapter has complete new firmware, which it will use from its next start on.
            sim::NextStart& next = sim::nextStartOf(adapter);
            next = {.isPending = true, .comesUp = true};

            const bool restarts = restarter.restarts(device);
            checkCall(restarter, adapter, restarts ? RM_STATUS_OK : restarter.otherStatus, NO_LOG_LINES);
            EXPECT_EQ(next.isPending, !restarts) << "the call must restart the adapter, unless it never does";
        }
    }
}

TEST_F(BrokenUpdate, AdapterIsNotRestartedUnderAnyNameOfThePort)
{
    // The driver has restarted and has given the port another name. Processes that are older than this still use the
    // old name. This process is one of them.
    sim::Port& adapter = port(PELLIX);
    const HBA_NAME oldName = wwpnOf(adapter);
    adapter->wwpn[7] ^= 0x10;
    const HBA_NAME newName = wwpnOf(adapter);

    const std::string path = folder.write("new.all", image::createAllFile(PELLIX, NEW_RELEASE));
    const auto failUpdate = [&](HBA_NAME name) {
        failWhileFlashIsWritten(adapter);
        EXPECT_EQ(RM_LocalDownloadFirmware(name, path.c_str()), RM_STATUS_ERROR);
        sim::removeAllFaults();
    };
    const auto runInNewProcess = [](const auto& call) {
        ChildProcess newProcess([&] {
            startLocalAdapters();  // reads the new name
            call();
        });
        EXPECT_TRUE(newProcess.waitForSuccess());
    };

    // The update fails under the new name. The reset must be refused under the old name.
    runInNewProcess([&] { failUpdate(newName); });
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, oldName), RM_STATUS_ERROR_LIBKDL);
    EXPECT_TRUE(isRunning(adapter));
    runInNewProcess([&] { EXPECT_EQ(RM_LocalDownloadFirmware(newName, path.c_str()), RM_STATUS_OK); });

    // Now the update fails under the old name. The reset must be refused under the new name.
    failUpdate(oldName);
    runInNewProcess([&] { EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, newName), RM_STATUS_ERROR_LIBKDL); });
    EXPECT_TRUE(isRunning(adapter));
    EXPECT_EQ(RM_LocalDownloadFirmware(oldName, path.c_str()), RM_STATUS_OK);
}
