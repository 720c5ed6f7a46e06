// run: simhost --scenario firmware.scn --speed 50
// An update breaks off in the flash of an older adapter. Whatever would restart it then leaves it running, and the
// repeated update cures it. A whole adapter is refused nothing.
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

constexpr HBA_NAME HERE{};

template <typename Start>
RM_STATUS resultOf(HBA_NAME port, Start start)
{
    uint32_t handle = 0;
    rm_diag_results results{};
    if (const RM_STATUS refused = start(&handle))
        return refused;
    while (RM_DiagGetResults(HERE, port, handle, &results) == RM_STATUS_ERROR_TEST_RUNNING)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    return results.DiagStatus;
}

RM_STATUS loopBack(HBA_NAME port)
{
    return resultOf(port, [&](uint32_t* handle) { return RM_DiagLoopBackTest(HERE, port, true, 2, true, handle); });
}

template <typename Call>
RM_STATUS untilDone(Call call)
{
    constexpr RM_STATUS GOES_ON = 97;
    RM_STATUS status = GOES_ON;
    for (RM_WWN_STATUS unused; status == GOES_ON; std::this_thread::sleep_for(std::chrono::milliseconds(100)))
        status = call(&unused);
    return status;
}

template <uint32_t KIND>
RM_STATUS changeNames(HBA_NAME port)
{
    constexpr HBA_NAME PORT{{0x10, 0, 1, 2, 3, 4, 5, 6}}, NODE{{0x20, 0, 1, 2, 3, 4, 5, 6}};
    return untilDone([&](auto* status) { return RM_ChangeWWN(HERE, port, PORT, NODE, KIND, status); });
}

template <uint32_t KIND>
RM_STATUS restoreNames(HBA_NAME port)
{
    return untilDone([&](auto* status) { return RM_RestoreWWN(HERE, port, KIND, status); });
}

void setVolatileNames(sim::Port& port)
{
    sim::writeVolatileNames(port, {{0x10, 0, 7, 2}, {0x20, 0, 7, 2}});
}

bool knowsVolatileNames(uint16_t device)
{
    return device != 0xF900 && device != 0xF980;
}

// 0 when the port is in service at once, else what brings it back.
RM_STATUS enable(HBA_NAME port)
{
    uint8_t activation = 0;
    const RM_STATUS status = RM_SetPortEnabled(HERE, port, true, &activation);
    return status || activation == PARAM_AT_ONCE ? status : activation;
}

RM_STATUS readAttributes(HBA_NAME port)
{
    uint32_t block[1024], size = sizeof block;
    return RM_GetHBAAttributes(HERE, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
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

// The other versions of the loopback, and the LRM_ forms, come to the same.
const struct Restarter {
    const char* name;
    RM_STATUS (*call)(HBA_NAME port);
    RM_STATUS refused;  // what a half-written adapter gives; a whole one 0
    sim::Fault fault = {.call = "none"};
    void (*prepare)(sim::Port& port) = [](sim::Port&) {};
    size_t lines = 1;  // in the system log, when it is refused
    // Other adapters are not restarted by it, and give another status.
    bool (*restarts)(uint16_t device) = [](uint16_t) { return true; };
    RM_STATUS elsewhere = 0;
} RESTARTERS[] = {
    {"reset by name", [](HBA_NAME port) { return RM_ResetHBA(HERE, port); }, 12},
    {"self test",
     [](HBA_NAME port) { return resultOf(port, [&](uint32_t* handle) { return RM_DiagRunPOST(HERE, port, handle); }); },
     1},
    {"loopback that does not begin", loopBack, 18, {.call = "KDL_ConfigLoopback", .times = 2, .result = 1}},
    {"loopback that does not end", loopBack, 18, {.call = "KDL_EndLoopback", .result = 1}},
    {"dump that does not end",
     [](HBA_NAME port) { return RM_GenerateDump(HERE, port); },
     12,
     {.call = "KDL_SetDumpEnv", .skip = 4, .times = 3, .result = -1}},
    {.name = "driver's dump",
     .call = [](HBA_NAME port) { return Dump_DriverDumpEpt(RizGetBoardNumber(&port), nullptr, 0); },
     .refused = 0,
     .restarts = [](uint16_t device) { return device == 0xFE05; }},
    {.name = "volatile names",
     .call = changeNames<WWN_CHANGE_VOLATILE>,
     .refused = 12,
     .restarts = knowsVolatileNames,
     .elsewhere = 89},
    {.name = "lasting names in place of volatile ones",
     .call = changeNames<WWN_CHANGE_NON_VOLATILE>,
     .refused = 12,
     .prepare = setVolatileNames,
     .restarts = knowsVolatileNames},
    {.name = "own names in place of volatile ones",
     .call = restoreNames<WWN_RESTORE_NON_VOLATILE>,
     .refused = 12,
     .prepare = setVolatileNames,
     .restarts = knowsVolatileNames},
    {.name = "the factory's in place of volatile ones",
     .call = restoreNames<WWN_RESTORE_FACTORY>,
     .refused = 12,
     .prepare = setVolatileNames,
     .restarts = knowsVolatileNames},
    {.name = "enabling", .call = enable, .refused = PARAM_AFTER_RESET, .prepare = holdLinkDown},
    {.name = "any call after a killed process",
     .call = readAttributes,
     .refused = 0,
     .prepare = leaveResetDue,
     .lines = 0},
};

class BrokenUpdate : public FirmwareTest {
protected:
    static constexpr uint16_t OLDER[] = {0xF900, 0xF980, 0xF100, 0xF180, 0xFE00, 0xFE05};

    static bool runs(const sim::Port& adapter) { return sim::environmentOf(adapter) != sim::AdapterState::Dead; }

    static void make(const Restarter& restarter, const sim::Port& adapter, RM_STATUS status, size_t lines)
    {
        const sim::SystemLog log;
        sim::Fault fault = restarter.fault;
        fault.board = adapter->board;
        sim::injectFault(fault);
        ChildProcess user([&] {
            ASSERT_EQ(RM_InitLib(), 0u);
            EXPECT_EQ(restarter.call(wwpnOf(adapter)), status);
            RM_ExitLib();
        });
        EXPECT_TRUE(user.waitForSuccess());
        sim::removeAllFaults();
        EXPECT_EQ(log.take().size(), lines);
    }
};

}  // namespace

TEST_F(BrokenUpdate, CostsNoAdapter)
{
    for (const uint16_t device : OLDER) {
        sim::Port& adapter = port(device);
        const std::string update = image::createAllFile(static_cast<uint16_t>(AdapterFamily(adapter->board)),
                                                        device == 0xF180 ? SIGNED_RELEASE : NEW_RELEASE);
        for (const Restarter& restarter : RESTARTERS) {
            SCOPED_TRACE(testing::Message() << std::hex << device << ", " << restarter.name);
            store().reset();
            restarter.prepare(adapter);
            sim::injectFault({.command = device == 0xF900 ? MBX_LOAD_FLASH : MBX_LOAD_AREA,
                              .skip = 3,
                              .times = 0,
                              .result = 1,
                              .status = 1});
            ASSERT_EQ(downloadFirmware(adapter, "new.all", update), 1u);
            sim::removeAllFaults();
            const sim::NextStart& next = sim::nextStartOf(adapter);
            ASSERT_TRUE(next.isPending && !next.comesUp);

            const bool restarts = restarter.restarts(device);
            make(restarter, adapter, restarts ? restarter.refused : restarter.elsewhere,
                 restarts ? restarter.lines : 0);
            EXPECT_TRUE(runs(adapter));
            EXPECT_EQ(downloadFirmware(adapter, "new.all", update), 0u);
            EXPECT_EQ(adapter->firmwareVersion, NEW_RELEASE.version);
        }
    }
}

TEST_F(BrokenUpdate, IsNoMatterOfWholeAdapters)
{
    for (const uint16_t device : OLDER) {
        sim::Port& adapter = port(device);
        for (const Restarter& restarter : RESTARTERS) {
            SCOPED_TRACE(testing::Message() << std::hex << device << ", " << restarter.name);
            store().reset();
            restarter.prepare(adapter);
            sim::NextStart& next = sim::nextStartOf(adapter);
            next = {.isPending = true, .comesUp = true};

            const bool restarts = restarter.restarts(device);
            make(restarter, adapter, restarts ? 0 : restarter.elsewhere, 0);
            EXPECT_EQ(next.isPending, !restarts);
        }
    }
}

// The driver was reloaded and gave the port another name: processes from before know it by the former one.
TEST_F(BrokenUpdate, IsKnownUnderAnyNameOfThePort)
{
    sim::Port& adapter = port(0xF100);
    const HBA_NAME former = wwpnOf(adapter);
    adapter->wwpn[7] ^= 0x10;
    const HBA_NAME present = wwpnOf(adapter);
    const std::string path = folder.write("new.all", image::createAllFile(0xF100, NEW_RELEASE));
    const auto breakOff = [&](HBA_NAME name) {
        sim::injectFault({.command = MBX_LOAD_AREA, .skip = 3, .times = 0, .result = 1, .status = 1});
        EXPECT_EQ(RM_LocalDownloadFirmware(name, path.c_str()), 1u);
        sim::removeAllFaults();
    };
    const auto inNewProcess = [](const auto& call) {
        EXPECT_TRUE(ChildProcess([&] {
                        startLocalAdapters();
                        call();
                    }).waitForSuccess());
    };

    inNewProcess([&] { breakOff(present); });
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, former), 12u);
    EXPECT_TRUE(runs(adapter));
    inNewProcess([&] { EXPECT_EQ(RM_LocalDownloadFirmware(present, path.c_str()), 0u); });

    breakOff(former);
    inNewProcess([&] { EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, present), 12u); });
    EXPECT_TRUE(runs(adapter));
    EXPECT_EQ(RM_LocalDownloadFirmware(former, path.c_str()), 0u);
}
