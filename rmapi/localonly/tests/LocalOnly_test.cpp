// CTest runs this file on a simulated host: --scenario firmware.scn --clock-speed 20
// Tests libadmlocal, the library that manages only this host. The test program is linked with this library.
#include <dlfcn.h>
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "LrmApi.h"
#include "common/HexText.h"
#include "simulation/adapters/Faults.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/images/Images.h"
#include "simulation/simhost/Host.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LivingThreads.h"
#include "simulation/testing/SystemLog.h"
#include "simulation/testing/TestFolder.h"

namespace fs = std::filesystem;
using testing::HasSubstr;

class LocalOnly : public AdapterTest {
protected:
    LocalOnly() { EXPECT_EQ(LRM_InitLib(), RM_STATUS_OK); }
    ~LocalOnly() override { LRM_ExitLib(); }

    // Returns the bytes of the port's attribute block, or an empty string if the block cannot be read.
    std::string readAttributes() const
    {
        uint32_t block[1024] = {}, size = sizeof block;
        const RM_STATUS status = LRM_GetHBAAttributes(sli4Port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
        return {reinterpret_cast<char*>(block), status == RM_STATUS_OK ? size : 0};
    }

    // Makes the library start two threads: one for port events, and one for a loopback test. Also checks that a port
    // name can be read.
    void startThreads() const
    {
        HBA_NAME wwpn, wwnn;
        RM_WWN_STATUS wwnStatus;
        EXPECT_EQ(LRM_ReadWWN(sli4Port, WWN_READ_CURRENT, &wwpn, &wwnn, &wwnStatus), RM_STATUS_OK);
        EXPECT_EQ(wwpn, sli4Port);

        const auto ignoreEvent = [](HBA_NAME, CNA_PortEventType_s, void*, uint32_t) {};
        const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
        void* registration;
        EXPECT_EQ(LRM_RegisterForAdapterPortEvents(ignoreEvent, sli4Port, &type, &registration), RM_STATUS_OK);

        // With a limited number of cycles, the loopback test could end before this thread sees the loopback. Each cycle
        // takes 2 ms, so that the endless test does not use all processor time.
        sim::injectFault(
            {.call = "KDL_RunLoopbackTest", .times = sim::ALL_CALLS, .delayMs = 2, .callTakesEffect = true});
        constexpr uint8_t INTERNAL = 1, CONTINUE_ON_ERROR = 0;
        constexpr int32_t INFINITE = 1;
        uint32_t test;
        EXPECT_EQ(
            LRM_DiagLoopBackTestV2(sli4Port, INTERNAL, RM_DIAG_UNTIL_CANCELED, CONTINUE_ON_ERROR, &test, INFINITE, ""),
            RM_STATUS_OK);
        while (port(DIREZOV_G5)->link != sim::LinkState::Loopback && !HasFailure())
            usleep(1000);
    }

    const HBA_NAME sli4Port = wwpnOf(port(DIREZOV_G5));
    static constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 0, 1, 2, 3, 4, 5}};
    static constexpr uint32_t NO_FLAGS = 0;  // of a download
    TestFolder folder;
};

TEST_F(LocalOnly, WorksUntilTheLastExitAndCanBeStartedAgain)
{
    // If the library is running, it can read the attributes of a port.
    const std::string block = readAttributes();
    ASSERT_NE(block, "");

    // The fixture has started the library once. After a second start, the first exit has no effect.
    EXPECT_EQ(LRM_InitLib(), RM_STATUS_OK);
    EXPECT_EQ(LRM_ExitLib(), RM_STATUS_OK);
    EXPECT_EQ(readAttributes(), block);

    // The second exit stops the library. A further exit does nothing.
    EXPECT_EQ(LRM_ExitLib(), RM_STATUS_OK);
    EXPECT_EQ(readAttributes(), "");
    EXPECT_EQ(LRM_ExitLib(), RM_STATUS_OK);

    // The library can be started again.
    EXPECT_EQ(LRM_InitLib(), RM_STATUS_OK);
    EXPECT_EQ(readAttributes(), block);

    // The library writes this name to the log when it starts.
    EXPECT_THAT(readFileContent("/var/opt/dovove/vorevuzad/logs/rm.log"), HasSubstr("(dudivarid)"));
}

TEST_F(LocalOnly, EndsItsThreadsWithTheLastExit)
{
    // The driver library has a thread that never ends. So the test first stops libadmlocal, and counts the threads that
    // remain.
    startThreads();
    LRM_ExitLib();
    const size_t remaining = countLivingThreads();

    // After the next start and exit, there must not be more threads than `remaining`. The exit also cancels the
    // loopback test, so the port has a link again.
    ASSERT_EQ(LRM_InitLib(), RM_STATUS_OK);
    startThreads();
    EXPECT_GT(countLivingThreads(), remaining);
    LRM_ExitLib();
    EXPECT_LE(countLivingThreads(), remaining);
    EXPECT_EQ(port(DIREZOV_G5)->link, sim::LinkState::Up);
}

TEST_F(LocalOnly, VerifiesImportsAndDownloadsAFileWithBlanksInItsName)
{
    const std::string path =
        folder.write("new firmware.grp", sim::image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7"));

    // The file is for the adapter of `sli4Port`, and not for adapters of the next generation. In libadmlocal,
    // RM_VerifyFirmwareA() ignores the address of the host.
    constexpr HBA_NAME LOCAL_HOST{}, ANY_HOST = UNKNOWN_PORT;
    EXPECT_EQ(RM_VerifyFirmwareA(ANY_HOST, sli4Port, path.c_str()), RM_STATUS_OK);
    EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(port(DIREZOV_G6)), path.c_str()), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, sli4Port, ""), RM_STATUS_ERROR_OPENING_RESOURCE);

    // A download needs the file in the repository. After the import, the original file is no longer necessary.
    EXPECT_EQ(LRM_DownloadFirmware(sli4Port, path.c_str(), NO_FLAGS), RM_STATUS_ERROR_OPENING_RESOURCE);
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
    fs::remove(path);
    EXPECT_EQ(LRM_DownloadFirmware(sli4Port, path.c_str(), NO_FLAGS), RM_STATUS_OK);
    EXPECT_THAT(readAttributes(), HasSubstr("14.2.1.7"));

    const std::string longName(250, 'a');
    EXPECT_EQ(LRM_DownloadFirmware(sli4Port, longName.c_str(), NO_FLAGS), RM_STATUS_ERROR_PATH_LENGTH);
}

TEST_F(LocalOnly, ReportsADownloadToTheSystemLogBeforeTheLastExitReturns)
{
    // At its end, a download writes a line to the system log. LRM_ExitLib() must wait for this line.
    const sim::SystemLog log;
    const std::string path = folder.write("new.grp", sim::image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7"));
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);

    // Start a download in another thread. Hold the download after the firmware has been written, while the library
    // reads the new version from the restarted adapter.
    sim::HeldCall reset({.call = "KDL_ResetAdapter"});
    auto download =
        std::async(std::launch::async, [&] { return LRM_DownloadFirmware(sli4Port, path.c_str(), NO_FLAGS); });
    reset.waitUntilCallIsMade();
    sim::HeldCall versionRead({.call = "HBA_GetAdapterAttributes"});
    reset.release();
    versionRead.waitUntilCallIsMade();

    // The last exit waits until the download has written its line to the system log.
    auto exit = std::async(std::launch::async, LRM_ExitLib);
    versionRead.release();
    EXPECT_EQ(exit.get(), RM_STATUS_OK);
    const std::vector<sim::SystemLog::Line> lines = log.take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_THAT(lines[0].text, HasSubstr("to version 14.2.1.7"));

    // The download has succeeded. No other download can start after the last exit.
    EXPECT_EQ(download.get(), RM_STATUS_OK);
    EXPECT_EQ(LRM_DownloadFirmware(sli4Port, path.c_str(), NO_FLAGS), RM_STATUS_ERROR_HBA_BUSY);
}

TEST_F(LocalOnly, DownloadsOnlyGoodImportedFilesToTheFcoeChip)
{
    const HBA_NAME portWithChip = wwpnOf(port(TAMREL));
    std::string file = sim::image::createFcoeChipImage({.version = 0x0207});
    const std::string good = folder.write("good chip.bin", file);
    file[600] ^= 1;  // so the checksum is wrong
    const std::string damaged = folder.write("damaged.bin", file);

    // The host does not have this port, or the file is not in the repository yet.
    EXPECT_EQ(LRM_ZozoviDownload(UNKNOWN_PORT, good.c_str(), NO_FLAGS), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
    EXPECT_EQ(LRM_ZozoviDownload(portWithChip, good.c_str(), NO_FLAGS), RM_STATUS_ERROR_OPENING_RESOURCE);

    // Both files are in the repository. Only the good file is written, and only to an adapter with the chip.
    ASSERT_EQ(RM_ImportHBAFileA(good.c_str()), RM_STATUS_OK);
    ASSERT_EQ(RM_ImportHBAFileA(damaged.c_str()), RM_STATUS_OK);
    EXPECT_EQ(LRM_ZozoviDownload(portWithChip, damaged.c_str(), NO_FLAGS), RM_STATUS_ERROR_CHECKSUM);
    EXPECT_EQ(LRM_ZozoviDownload(sli4Port, good.c_str(), NO_FLAGS), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(LRM_ZozoviDownload(portWithChip, good.c_str(), NO_FLAGS), RM_STATUS_OK);

    const std::string longName(250, 'a');
    EXPECT_EQ(LRM_ZozoviDownload(portWithChip, longName.c_str(), NO_FLAGS), RM_STATUS_ERROR_PATH_LENGTH);
}

TEST_F(LocalOnly, DoesNotSupportRemoteHostsOrSanReports)
{
    // The library cannot build addresses of remote hosts. `host` keeps its value.
    constexpr uint16_t DEFAULT_TCP_PORT = 0;
    const HBA_NAME oldValue = UNKNOWN_PORT;
    HBA_NAME host = oldValue;
    RM_IP_INFO address{};
    EXPECT_EQ(RM_RemoteOOBHostAddr("127.0.0.1", DEFAULT_TCP_PORT, &host), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(host, oldValue);
    EXPECT_EQ(RM_RemoteOOBHostAddrV2("127.0.0.1", DEFAULT_TCP_PORT, &address), RM_STATUS_ERROR_NOT_SUPPORTED);

    // These two functions do nothing, and report success.
    EXPECT_EQ(RM_SetOOBTimeout(5), RM_STATUS_OK);
    EXPECT_EQ(RM_SendHBAFileA(UNKNOWN_PORT, UNKNOWN_PORT, "none", "none"), RM_STATUS_OK);

    constexpr uint32_t CSV = 0;
    EXPECT_EQ(RM_GenerateSANReport("/tmp/report", CSV), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_FALSE(fs::exists("/tmp/report"));
}

TEST_F(LocalOnly, SupportsLocalPortsInFunctionsForAnyHost)
{
    // libadmlocal also contains some functions with the prefix RM_, which have a parameter for the host.
    // RM_GetBoardNumber() is an example. `sli4Port` is the port of the adapter DIREZOV_G5.
    constexpr HBA_NAME LOCAL_HOST{};
    uint32_t board = ~0u;
    EXPECT_EQ(RM_GetBoardNumber(LOCAL_HOST, sli4Port, &board), RM_STATUS_OK);
    EXPECT_EQ(int(board), port(DIREZOV_G5)->board);
}

TEST_F(LocalOnly, CanBeStartedOnlyByRoot)
{
    // The library is already running. Another user cannot start it a second time.
    constexpr uid_t ROOT = 0, NOBODY = 65534;
    ASSERT_EQ(setreuid(NOBODY, ROOT), 0);
    EXPECT_EQ(LRM_InitLib(), RM_STATUS_ERROR_NOT_PRIVILEGED);
    ASSERT_EQ(setreuid(ROOT, ROOT), 0);

    // The refused start does not count, so one exit stops the library.
    LRM_ExitLib();
    EXPECT_EQ(readAttributes(), "");
}

TEST_F(LocalOnly, HasTheSameLocalFunctionsAsLibdudivarid)
{
    // libadmlocal must export all functions for local ports (LRM_), and no functions for remote hosts (RRM_, CIM_ and
    // OOB_).
    const fs::path build = sim::BUILD_DIR;
    std::ifstream exportsOfLibdudivarid(build / "exports/dudivarid.txt");
    int localCount = 0;
    for (std::string name; getline(exportsOfLibdudivarid, name);) {
        const bool isExported = dlsym(RTLD_DEFAULT, name.c_str());
        if (name.starts_with("LRM_")) {
            ++localCount;
            EXPECT_TRUE(isExported) << name;
        }
        if (name.starts_with("RRM_") || name.starts_with("CIM_") || name.starts_with("OOB_")) {
            EXPECT_FALSE(isExported) << name;
        }
    }
    EXPECT_GT(localCount, 100) << "the list of exports must be complete";

    // libadmlocal and libdudivarid read the same attributes. A separate program uses libdudivarid, because two
    // libraries in one process would share the HBA API.
    const std::string block = readAttributes();
    const std::string command = (build / "tests/wholeblock").string() + " " + hexText(&sli4Port, sizeof sli4Port);
    ASSERT_EQ(system((command + " >/tmp/block").c_str()), 0);
    EXPECT_EQ(readFileContent("/tmp/block"), block);
}
