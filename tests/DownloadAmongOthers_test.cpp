// CTest runs this file on a simulated host: --scenario two_ports_each.scn --clock-speed 10
//
// While a process downloads firmware to an adapter, other processes use this adapter, and two of them are killed. The
// download must succeed, and the adapter must work afterwards.
//
// The test does not depend on timing, because it can hold a process in a call to the adapter.
#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "RmAttributes.h"
#include "RmDiag.h"
#include "RmFirmware.h"
#include "RmLibrary.h"
#include "common/AttributeList.h"
#include "common/Settings.h"
#include "hbadisc.h"
#include "simulation/adapters/CallJournal.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;
using testing::AnyOf;

namespace {

constexpr HBA_NAME LOCAL_HOST{};
constexpr RM_STATUS OK = RM_STATUS_OK, BUSY = RM_STATUS_ERROR_HBA_BUSY;

// Throws an exception with the number of the caller's line if the condition does not become true within 30 minutes.
void waitUntil(const std::function<bool()>& condition, int line = __builtin_LINE())
{
    const auto end = std::chrono::steady_clock::now() + 30min;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            throw std::runtime_error("the condition in line " + std::to_string(line) + " has not become true");
        std::this_thread::sleep_for(200ms);
    }
}

// ---- What the other processes do with a port. These functions return RM_STATUS_OK if they were successful.

RM_STATUS readFirmwareVersion(HBA_NAME port, std::string& version)
{
    uint32_t block[1024], size = sizeof block;
    const RM_STATUS status = RM_GetHBAAttributes(LOCAL_HOST, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
    version = status == OK ? AttributeValues(block, size).text(FirmwareVersion) : "";
    return status;
}

RM_STATUS waitForTestResult(HBA_NAME port, uint32_t handle)
{
    rm_diag_results results{};
    waitUntil([&] { return RM_DiagGetResults(LOCAL_HOST, port, handle, &results) != RM_STATUS_ERROR_TEST_RUNNING; });
    EXPECT_EQ(results.DiagState, RM_DIAG_STATE_COMPLETE);
    return results.DiagStatus;
}

RM_STATUS runSelfTest(HBA_NAME port)
{
    uint32_t handle = 0;
    const RM_STATUS status = RM_DiagRunPOST(LOCAL_HOST, port, &handle);
    return status != RM_STATUS_OK ? status : waitForTestResult(port, handle);
}

RM_STATUS startLoopbackTest(HBA_NAME port, uint32_t& handle)
{
    constexpr uint8_t INTERNAL = 1, STOP_ON_ERROR = 1;
    constexpr uint32_t CYCLES = 10;
    return RM_DiagLoopBackTest(LOCAL_HOST, port, INTERNAL, CYCLES, STOP_ON_ERROR, &handle);
}

RM_STATUS runLoopbackTest(HBA_NAME port)
{
    uint32_t handle = 0;
    const RM_STATUS status = startLoopbackTest(port, handle);
    return status != RM_STATUS_OK ? status : waitForTestResult(port, handle);
}

RM_STATUS createDump(HBA_NAME port)
{
    return RM_GenerateDump(LOCAL_HOST, port);
}

// Replaces this process by the discovery daemon, which uses all ports. Returns only if this fails.
RM_STATUS becomeDaemon(HBA_NAME)
{
    // Process 1 of a simulated host is simhost. The build puts this program and the daemon into the same folder.
    const auto simhost = std::filesystem::read_symlink("/proc/1/exe");
    const auto program = simhost.parent_path() / "varezuderozuv";
    execl(program.c_str(), program.filename().c_str(), nullptr);
    return RM_STATUS_ERROR;
}

// Waits until the discovery daemon reports all these ports as online. The first cycles can still report an earlier
// state.
void waitUntilDiscoveredOnline(std::initializer_list<HBA_NAME> ports)
{
    waitUntil([&] {
        HBADisc_StartDiscoveryCycle();
        HBADisc_Startup(0);  // reads the current list of the daemon
        size_t onlineCount = 0;
        hba_discovery_info found;
        for (int more = HBADisc_GetFirstHba(&found); more; more = HBADisc_GetNextHba(&found)) {
            const auto portState = uint8_t(found.linkStatus);  // the next byte is another state, see hbadisc.h
            onlineCount += std::ranges::count(ports, found.info.wwpn) && portState == HBA_PORTSTATE_ONLINE;
        }
        return onlineCount == ports.size();
    });
    HBADisc_Terminate();
}

// ---- The cases

// Commands to an adapter. LOAD_PROGRAM writes firmware to an SLI-3 adapter, and WRITE_OBJECT to an SLI-4 adapter.
constexpr int LOAD_PROGRAM = 0x1C, WRITE_OBJECT = 0x1AC, DELETE_OBJECT = 0x1AE, RESTART = 0x1A;

// The adapter to which the test downloads firmware, and the new firmware.
struct Generation {
    uint16_t family;
    const char* file;
    const char* version;
    int writeCommand;  // the command that writes a piece of the file
    bool portsShareFirmware;

    // Returns the content for `file`. The firmware is so large that it is written to the adapter in several pieces.
    std::string createFirmware() const
    {
        constexpr size_t SIZE_OF_SEVERAL_PIECES = 200'000;
        constexpr char BOOT_VERSION[] = "6.13b2";
        return portsShareFirmware ? sim::image::createSli4FirmwareImage(family, version, SIZE_OF_SEVERAL_PIECES)
                                  : sim::image::createCompleteFirmwareFile(family, {version, BOOT_VERSION});
    }
};
constexpr Generation OLDER{
    .family = PELLIX,
    .file = "new.all",
    .version = "3.21a5",
    .writeCommand = LOAD_PROGRAM,
    .portsShareFirmware = false,
};
constexpr Generation NEWER{
    .family = DIREZOV_G5,
    .file = "new.grp",
    .version = "14.2.1.7",
    .writeCommand = WRITE_OBJECT,
    .portsShareFirmware = true,
};

// A process that is killed while it uses one of the two ports of the adapter to which the test downloads firmware.
enum UsedPort { DOWNLOAD_PORT, OTHER_PORT };
struct Victim {
    const char* name;  // becomes a part of the name of the test
    Generation generation;
    RM_STATUS (*work)(HBA_NAME);
    sim::Fault lastCall;  // the call to the adapter in which the process is killed
    UsedPort port = DOWNLOAD_PORT;
};
void PrintTo(const Victim& victim, std::ostream* out)
{
    *out << victim.name;
}

// During a dump, the fifth call of KDL_SetDumpEnv() brings the port back into service.
constexpr uint32_t EARLIER_CALLS = 4;

const Victim VICTIMS[] = {
    {"SelfTestOfOlder", OLDER, runSelfTest, {.call = "KDL_ResetAdapter"}},
    {"LoopbackOfOlderOtherPort", OLDER, runLoopbackTest, {.call = "KDL_RunLoopbackTest"}, OTHER_PORT},
    {"DumpOfOlderOtherPort", OLDER, createDump, {.call = "KDL_SetDumpEnv", .skip = EARLIER_CALLS}, OTHER_PORT},
    {"LoopbackOfNewerOtherPort", NEWER, runLoopbackTest, {.call = "KDL_RunLoopbackTest"}, OTHER_PORT},
    {"DumpOfNewer", NEWER, createDump, {.command = DELETE_OBJECT}},
    {"DaemonOfNewer", NEWER, becomeDaemon, {.call = "GetFcpBindList"}},
};

class DownloadAmongOthers : public AdapterTest, public testing::WithParamInterface<Victim> {
protected:
    // With these settings, the daemon runs discovery without pauses.
    DownloadAmongOthers() { std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:0\nOOB_DISC_INTERVAL:0\n"; }

    // Returns a function for a child process: it starts the library, does the work, and ends the library.
    static std::function<void()> withLibrary(std::function<void()> work)
    {
        return [=] {
            ASSERT_EQ(RM_InitLib(), OK);
            work();
            RM_ExitLib();
        };
    }

    // Holds the next call to this port that matches `call`: the calling process waits until the returned object
    // releases the call.
    static sim::HeldCall holdCall(const sim::Port& port, sim::Fault call)
    {
        call.board = port->board;
        return sim::HeldCall(call);
    }

    // Returns the calls by which other processes have changed the firmware or the state of the adapter during the
    // download. The reset of the port ends the download.
    std::vector<std::string> findChangesDuringDownload(const ChildProcess& downloader) const
    {
        std::vector<std::string> found;
        bool isDownloading = false;
        for (const sim::CallOfProcess& call : sim::listRecordedCallsWithProcesses()) {
            if (call.process == downloader.pid()) {
                if (call.command == generation.writeCommand)
                    isDownloading = true;
                else if (call.name == "KDL_ResetAdapter")
                    isDownloading = false;
                continue;
            }
            const bool isForWrittenFirmware =
                call.board == first->board || (generation.portsShareFirmware && call.board == second->board);
            if (isDownloading && isForWrittenFirmware && changesAdapter(call))
                found.push_back(call.name);
        }
        return found;
    }
    static bool changesAdapter(const sim::Call& call)
    {
        constexpr std::string_view CHANGES[] = {"KDL_SetDumpEnv",  "KDL_ConfigLoopback", "KDL_RunLoopbackTest",
                                                "KDL_EndLoopback", "KDL_ResetAdapter",   "SetBrdEnv"};
        return std::ranges::count(CHANGES, call.name) || call.command == RESTART || call.command == DELETE_OBJECT;
    }

    // ---- The work of the processes. They report their progress by creating files in `folder`.

    bool hasReported(const char* step) const { return std::filesystem::exists(folder.path(step)); }

    void downloadFirmware()
    {
        const std::string file = folder.write(generation.file, generation.createFirmware());
        EXPECT_EQ(RM_ImportHBAFileA(file.c_str()), OK);
        folder.write("download requested", "");
        EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, updatedPort, file.c_str(), 0), OK);
    }
    // Reads attributes until the process is killed, and writes each status to the file "read".
    void readAttributesRepeatedly()
    {
        std::string version;
        for (;;)
            folder.write("read", std::to_string(readFirmwareVersion(updatedPort, version)));
    }
    void runDiagnosticTest()
    {
        uint32_t handle = 0;
        EXPECT_EQ(startLoopbackTest(updatedPort, handle), OK);
        folder.write("test queued", "");
        EXPECT_EQ(waitForTestResult(updatedPort, handle), RM_DIAG_STATUS_OK);
    }
    void checkVersionAfterDownload() const
    {
        waitUntilDiscoveredOnline({updatedPort, wwpnOf(second)});
        std::string version;
        // Reads fail while the daemon is still using the port.
        waitUntil([&] { return readFirmwareVersion(updatedPort, version) == OK && !version.empty(); });
        EXPECT_EQ(version, generation.version);
    }

    const Victim& victim = GetParam();
    const Generation& generation = victim.generation;
    sim::Port &first = port(generation.family), &second = port(generation.family, 1);
    const HBA_NAME updatedPort = wwpnOf(first);
    TestFolder folder;
};

TEST_P(DownloadAmongOthers, UpdatesFirmwareAndLeavesPortsOnline)
{
    // The first process starts the work of `victim`, and then waits in a call to the adapter. So it has reserved a
    // port.
    sim::Port& victimsPort = victim.port == OTHER_PORT ? second : first;
    sim::HeldCall victimsCall = holdCall(victimsPort, victim.lastCall);
    ChildProcess killed(withLibrary([&] { victim.work(wwpnOf(victimsPort)); }));
    victimsCall.waitUntilCallIsMade();

    // A second process requests the download, which must wait for the port until the first process is killed. The test
    // holds the download before the second piece.
    sim::HeldCall secondPiece = holdCall(first, {.command = generation.writeCommand, .skip = 1});
    ChildProcess downloader(withLibrary([&] { downloadFirmware(); }));
    waitUntil([&] { return hasReported("download requested"); });
    killed.stop(SIGKILL);
    victimsCall.release();  // only stops holding this call: the killed process does not continue
    secondPiece.waitUntilCallIsMade();

    // Four other processes start during the download:
    // - The daemon runs until the end of the test.
    // - The reader is killed during the download.
    // - The diagnostic test must wait until the download has ended.
    // - The dump must wait, too. For an SLI-4 adapter, it can also fail because the port is busy.
    constexpr HBA_NAME ANY_PORT{};  // the daemon uses all ports
    ChildProcess daemon([] { becomeDaemon(ANY_PORT); });
    ChildProcess reader(withLibrary([&] { readAttributesRepeatedly(); }));
    ChildProcess tester(withLibrary([&] { runDiagnosticTest(); }));
    ChildProcess dumper(withLibrary([&] { EXPECT_THAT(createDump(updatedPort), AnyOf(OK, BUSY)); }));
    const auto hasCalledAdapter = [](const ChildProcess& process) {
        return std::ranges::count(sim::listRecordedCallsWithProcesses(), process.pid(), &sim::CallOfProcess::process) >
               0;
    };
    const auto areAllUsingAdapter = [&] {
        return hasReported("read") && hasReported("test queued") && hasCalledAdapter(dumper) &&
               hasCalledAdapter(daemon);
    };
    waitUntil(areAllUsingAdapter);

    // Each read waits for the port, and fails after a while. Then the reader tries again. It is killed during a read.
    EXPECT_EQ(folder.read("read"), std::to_string(BUSY)) << "the port must be busy during the download";
    reader.stop(SIGKILL);

    // The download continues. All remaining processes must finish their work, and must not disturb the download.
    secondPiece.release();
    EXPECT_TRUE(downloader.waitForSuccess()) << "the download has failed";
    EXPECT_TRUE(tester.waitForSuccess()) << "the diagnostic test has failed";
    EXPECT_TRUE(dumper.waitForSuccess()) << "the dump has failed";
    EXPECT_THAT(findChangesDuringDownload(downloader), testing::IsEmpty())
        << "no other process may change the adapter during the download";

    // The adapter must run the new firmware, and both ports must be online.
    ChildProcess client(withLibrary([&] { checkVersionAfterDownload(); }));
    EXPECT_TRUE(client.waitForSuccess()) << "the adapter does not run the new firmware";
    EXPECT_TRUE(daemon.stop(SIGTERM)) << "the daemon has ended with an error";
    for (const sim::Port* port : {&first, &second}) {
        const std::lock_guard lock(*port);
        EXPECT_TRUE(sim::isOnline(*port)) << "port " << port->state().board;
    }
}

INSTANTIATE_TEST_SUITE_P(Killed, DownloadAmongOthers, testing::ValuesIn(VICTIMS), testing::PrintToStringParamName());

}  // namespace
