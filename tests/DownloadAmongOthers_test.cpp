// run: simhost --scenario two_ports_each.scn --speed 10
//
// While one process downloads firmware, others read the adapter, test it, dump it and discover it, and two of them are
// killed. Nothing is left to timing: a process is held in a call to the adapter for as long as the test needs it there.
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

constexpr HBA_NAME HERE{};
constexpr RM_STATUS OK = RM_STATUS_OK, BUSY = RM_STATUS_ERROR_HBA_BUSY;

void await(const std::function<bool()>& isSo, int line = __builtin_LINE())
{
    for (const auto end = std::chrono::steady_clock::now() + 30min; !isSo(); std::this_thread::sleep_for(200ms))
        if (std::chrono::steady_clock::now() > end)
            throw std::runtime_error("waited in vain in line " + std::to_string(line));
}

// ---- What the others do with a port. Each answers 0 when it was done and went well.

RM_STATUS readVersion(HBA_NAME port, std::string& version)
{
    uint32_t block[1024], size = sizeof block;
    const RM_STATUS status = RM_GetHBAAttributes(HERE, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
    version = status == OK ? AttributeValues(block, size).text(FirmwareVersion) : "";
    return status;
}

RM_STATUS awaitResult(HBA_NAME port, uint32_t handle)
{
    rm_diag_results results{};
    await([&] { return RM_DiagGetResults(HERE, port, handle, &results) != RM_STATUS_ERROR_TEST_RUNNING; });
    EXPECT_EQ(results.DiagState, RM_DIAG_STATE_COMPLETE);
    return results.DiagStatus;
}

RM_STATUS testItself(HBA_NAME port)
{
    uint32_t handle = 0;
    const RM_STATUS refused = RM_DiagRunPOST(HERE, port, &handle);
    return refused ? refused : awaitResult(port, handle);
}

RM_STATUS startLoopback(HBA_NAME port, uint32_t& handle)
{
    constexpr uint32_t CYCLES = 10;
    return RM_DiagLoopBackTest(HERE, port, true, CYCLES, true, &handle);
}

RM_STATUS loopBack(HBA_NAME port)
{
    uint32_t handle = 0;
    const RM_STATUS refused = startLoopback(port, handle);
    return refused ? refused : awaitResult(port, handle);
}

RM_STATUS dump(HBA_NAME port)
{
    return RM_GenerateDump(HERE, port);
}

RM_STATUS becomeDaemon(HBA_NAME)
{
    const auto program = std::filesystem::read_symlink("/proc/1/exe").replace_filename("varezuderozuv");
    execl(program.c_str(), program.filename().c_str(), nullptr);
    return RM_STATUS_ERROR;
}

// As a client of the daemon. A cycle that has begun earlier may tell of how things were.
void discoverOnline(std::initializer_list<HBA_NAME> ports)
{
    await([&] {
        HBADisc_StartDiscoveryCycle();
        HBADisc_Startup(0);  // fetches the daemon's list as it is now
        size_t online = 0;
        hba_discovery_info found;
        for (int more = HBADisc_GetFirstHba(&found); more; more = HBADisc_GetNextHba(&found))
            online += std::ranges::count(ports, found.info.wwpn) && uint8_t(found.linkStatus) == HBA_PORTSTATE_ONLINE;
        return online == ports.size();
    });
    HBADisc_Terminate();
}

// ---- The cases

struct Generation {
    uint16_t device;
    const char* file;
    const char* version;
    int writeCommand;  // of a piece of the file
    bool portsShareFirmware;

    std::string image() const
    {
        constexpr size_t SEVERAL_PIECES = 200'000;
        return portsShareFirmware ? sim::image::createGrpImage(device, version, SEVERAL_PIECES)
                                  : sim::image::createAllFile(device, {version, "6.13b2"});
    }
};
constexpr Generation OLDER{0xF100, "new.all", "3.21a5", 0x1C, false}, NEWER{0xE200, "new.grp", "14.2.1.7", 0x1AC, true};

// Who is killed, and in which of his calls. He holds the port then.
struct Victim {
    const char* name;
    Generation generation;
    RM_STATUS (*work)(HBA_NAME);
    sim::Fault place;
    int port = 0;  // the download goes to the first
};
void PrintTo(const Victim& victim, std::ostream* out)
{
    *out << victim.name;
}

const Victim VICTIMS[] = {
    {"SelfTestOfOlder", OLDER, testItself, {.call = "KDL_ResetAdapter"}},
    {"LoopbackOfOlderOtherPort", OLDER, loopBack, {.call = "KDL_RunLoopbackTest"}, 1},
    {"DumpOfOlderOtherPort", OLDER, dump, {.call = "KDL_SetDumpEnv", .skip = 4}, 1},
    {"LoopbackOfNewerOtherPort", NEWER, loopBack, {.call = "KDL_RunLoopbackTest"}, 1},
    {"DumpOfNewer", NEWER, dump, {.command = 0x1AE}},
    {"DaemonOfNewer", NEWER, becomeDaemon, {.call = "GetFcpBindList"}},
};

class CrowdedDownload : public AdapterTest, public testing::WithParamInterface<Victim> {
protected:
    CrowdedDownload() { std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:0\nOOB_DISC_INTERVAL:0\n"; }

    static std::function<void()> withLibrary(std::function<void()> work)
    {
        return [=] {
            ASSERT_EQ(RM_InitLib(), OK);
            work();
            RM_ExitLib();
        };
    }

    static sim::HeldCall hold(const sim::Port& port, sim::Fault call)
    {
        call.board = port->board;
        return sim::HeldCall(call);
    }

    // Apart from the downloader's, the calls that change a port between its first write and its reset.
    std::vector<std::string> intrusionsInto(const ChildProcess& downloader) const
    {
        constexpr std::string_view CHANGES[] = {"KDL_SetDumpEnv",  "KDL_ConfigLoopback", "KDL_RunLoopbackTest",
                                                "KDL_EndLoopback", "KDL_ResetAdapter",   "SetBrdEnv"};
        constexpr int RESTART = 0x1A, DELETE_OBJECT = 0x1AE;
        std::vector<std::string> found;
        bool isWriting = false;
        for (const sim::CallOfProcess& call : sim::callsOfProcesses()) {
            const bool isWritten =
                call.board == first->board || (generation.portsShareFirmware && call.board == second->board);
            if (call.process == downloader.pid())
                isWriting = call.command == generation.writeCommand || (isWriting && call.name != "KDL_ResetAdapter");
            else if (isWriting && isWritten &&
                     (std::ranges::count(CHANGES, call.name) || call.command == RESTART ||
                      call.command == DELETE_OBJECT))
                found.push_back(call.name);
        }
        return found;
    }

    const Victim& victim = GetParam();
    const Generation& generation = victim.generation;
    sim::Port &first = port(generation.device), &second = port(generation.device, 1);
    const HBA_NAME name = wwpnOf(first);
    TestFolder folder;
};

TEST_P(CrowdedDownload, EndsWithTheNewFirmwareAndTheLink)
{
    const std::string file = folder.write(generation.file, generation.image());
    const auto hasCalled = [&](const ChildProcess& actor) {
        return std::ranges::count(sim::callsOfProcesses(), actor.pid(), &sim::CallOfProcess::process) > 0;
    };
    const auto isNoted = [&](const char* note) { return std::filesystem::exists(folder.path(note)); };

    // The victim is in the midst of his work when the download is asked for, and is killed there.
    sim::Port& attacked = victim.port ? second : first;
    sim::HeldCall victimsCall = hold(attacked, victim.place);
    ChildProcess killed(withLibrary([&] { victim.work(wwpnOf(attacked)); }));
    victimsCall.waitUntilMade();
    sim::HeldCall secondPiece = hold(first, {.command = generation.writeCommand, .skip = 1});
    ChildProcess downloader(withLibrary([&] {
        EXPECT_EQ(RM_ImportHBAFileA(file.c_str()), OK);
        folder.write("download asked for", "");
        EXPECT_EQ(RM_DownloadFirmwareA(HERE, name, file.c_str(), 0), OK);
    }));
    await([&] { return isNoted("download asked for"); });
    killed.stop(SIGKILL);
    victimsCall.release();

    // The others begin with the flash half written. A test waits for its turn, and so does the dump of a newer adapter.
    secondPiece.waitUntilMade();
    ChildProcess daemon([] { becomeDaemon({}); });
    ChildProcess reader(withLibrary([&] {
        std::string version;
        for (;;)
            folder.write("read", std::to_string(readVersion(name, version)));
    }));
    ChildProcess tester(withLibrary([&] {
        uint32_t handle = 0;
        EXPECT_EQ(startLoopback(name, handle), OK);
        folder.write("test queued", "");
        EXPECT_EQ(awaitResult(name, handle), RM_DIAG_STATUS_OK);
    }));
    ChildProcess dumper(withLibrary([&] { EXPECT_THAT(dump(name), AnyOf(OK, BUSY)); }));
    await([&] { return isNoted("read") && isNoted("test queued") && hasCalled(dumper) && hasCalled(daemon); });
    EXPECT_EQ(folder.read("read"), std::to_string(BUSY));
    reader.stop(SIGKILL);  // among those who wait for the port

    secondPiece.release();
    for (ChildProcess* actor : {&downloader, &tester, &dumper})
        EXPECT_TRUE(actor->waitForSuccess());
    EXPECT_THAT(intrusionsInto(downloader), testing::IsEmpty());

    ChildProcess client(withLibrary([&] {
        std::string version;
        discoverOnline({name, wwpnOf(second)});
        await([&] { return readVersion(name, version) == OK && !version.empty(); });  // a cycle may still run
        EXPECT_EQ(version, generation.version);
    }));
    EXPECT_TRUE(client.waitForSuccess());
    EXPECT_TRUE(daemon.stop(SIGTERM));
    for (const sim::Port* port : {&first, &second}) {
        const std::lock_guard lock(*port);
        EXPECT_TRUE(sim::isOnline(*port)) << "port " << port->state().board;
    }
}

INSTANTIATE_TEST_SUITE_P(Killed, CrowdedDownload, testing::ValuesIn(VICTIMS), testing::PrintToStringParamName());

}  // namespace
