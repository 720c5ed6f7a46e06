// run: simhost --scenario firmware.scn --speed 20
// This program is linked with the library for this host alone.
#include <dlfcn.h>
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "LrmApi.h"
#include "common/HexText.h"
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
    LocalOnly() { EXPECT_EQ(LRM_InitLib(), 0u); }
    ~LocalOnly() override { LRM_ExitLib(); }

    // The block's bytes; none when it cannot be read.
    template <typename Read>
    static std::string blockOf(Read read)
    {
        uint32_t block[1024] = {}, size = sizeof block;
        const RM_STATUS status = read(reinterpret_cast<RM_AttributeBlock*>(block), &size);
        return {reinterpret_cast<char*>(block), status == RM_STATUS_OK ? size : 0};
    }
    std::string attributes() const
    {
        return blockOf([&](auto... out) { return LRM_GetHBAAttributes(newer, out...); });
    }

    const HBA_NAME newer = wwpnOf(port(0xE200));
    static constexpr HBA_NAME STRANGER = {{0x10, 0, 0, 1, 2, 3, 4, 5}};
    TestFolder folder;
};

TEST_F(LocalOnly, ItIsUpUntilTheLastExitAndStartsAgain)
{
    const std::string block = attributes();
    ASSERT_NE(block, "");
    EXPECT_EQ(LRM_InitLib(), 0u);
    EXPECT_EQ(LRM_ExitLib(), 0u);
    EXPECT_EQ(attributes(), block);
    EXPECT_EQ(LRM_ExitLib(), 0u);
    EXPECT_EQ(attributes(), "");
    EXPECT_EQ(LRM_ExitLib(), 0u);
    EXPECT_EQ(LRM_InitLib(), 0u);
    EXPECT_EQ(attributes(), block);
    EXPECT_THAT(contentOf("/var/opt/dovove/vorevuzad/logs/rm.log"), HasSubstr("(dudivarid)"));
}

TEST_F(LocalOnly, TheLastExitEndsItsThreads)
{
    const auto useThem = [&] {
        HBA_NAME wwpn, wwnn;
        RM_WWN_STATUS status;
        EXPECT_EQ(LRM_ReadWWN(newer, WWN_READ_CURRENT, &wwpn, &wwnn, &status), 0u);
        EXPECT_EQ(wwpn, newer);
        const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
        void* registration;
        EXPECT_EQ(LRM_RegisterForAdapterPortEvents([](HBA_NAME, CNA_PortEventType_s, void*, uint32_t) {}, newer, &type,
                                                   &registration),
                  0u);
        uint32_t test;
        EXPECT_EQ(LRM_DiagLoopBackTestV2(newer, 1, 1, 0, &test, 1, ""), 0u);
        while (port(0xE200)->link != sim::LinkState::Loopback && !HasFailure())
            usleep(1000);
    };
    useThem();
    LRM_ExitLib();
    const size_t without = countLivingThreads();  // the driver library keeps one
    ASSERT_EQ(LRM_InitLib(), 0u);
    useThem();
    EXPECT_GT(countLivingThreads(), without);
    LRM_ExitLib();
    EXPECT_LE(countLivingThreads(), without);
    EXPECT_EQ(port(0xE200)->link, sim::LinkState::Up);
}

TEST_F(LocalOnly, AFileWithBlanksIsImportedVerifiedAndDownloaded)
{
    const std::string path = folder.write("new firmware.grp", sim::image::createGrpImage(0xE200, "14.2.1.7"));
    EXPECT_EQ(RM_VerifyFirmwareA(STRANGER, newer, path.c_str()), 0u);
    EXPECT_EQ(RM_VerifyFirmwareA({}, wwpnOf(port(0xE300)), path.c_str()), 194u);
    EXPECT_EQ(RM_VerifyFirmwareA({}, newer, ""), 200u);
    EXPECT_EQ(LRM_DownloadFirmware(newer, path.c_str(), 0), 200u) << "it is not in the repository yet";
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), 0u);
    fs::remove(path);
    EXPECT_EQ(LRM_DownloadFirmware(newer, path.c_str(), 0), 0u);
    EXPECT_THAT(attributes(), HasSubstr("14.2.1.7"));
    EXPECT_EQ(LRM_DownloadFirmware(newer, std::string(250, 'a').c_str(), 0), 31u);
}

TEST_F(LocalOnly, ADownloadHasToldTheSystemLogBeforeTheLastExit)
{
    const sim::SystemLog log;
    const std::string path = folder.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.1.7"));
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), 0u);
    sim::HeldCall reset({.call = "KDL_ResetAdapter"});
    auto download = std::async(std::launch::async, [&] { return LRM_DownloadFirmware(newer, path.c_str(), 0); });
    reset.waitUntilMade();
    sim::HeldCall information({.call = "HBA_GetAdapterAttributes"});
    reset.release();
    information.waitUntilMade();
    auto end = std::async(std::launch::async, LRM_ExitLib);
    information.release();
    EXPECT_EQ(end.get(), 0u);
    const std::vector<sim::SystemLog::Line> told = log.take();
    ASSERT_EQ(told.size(), 1u);
    EXPECT_THAT(told[0].text, HasSubstr("to version 14.2.1.7"));
    EXPECT_EQ(download.get(), 0u);
    EXPECT_EQ(LRM_DownloadFirmware(newer, path.c_str(), 0), 64u) << "none begins afterwards";
}

TEST_F(LocalOnly, ChipDownloadsTellStatusesAndNoCodes)
{
    const HBA_NAME converged = wwpnOf(port(0xFE05));
    std::string file = sim::image::createChipImage({.version = 0x0207});
    const std::string good = folder.write("good chip.bin", file);
    file[600] ^= 1;
    const std::string bad = folder.write("bad.bin", file);
    EXPECT_EQ(LRM_ZozoviDownload(STRANGER, good.c_str(), 0), 190u);
    EXPECT_EQ(LRM_ZozoviDownload(converged, good.c_str(), 0), 200u);
    ASSERT_EQ(RM_ImportHBAFileA(good.c_str()), 0u);
    ASSERT_EQ(RM_ImportHBAFileA(bad.c_str()), 0u);
    EXPECT_EQ(LRM_ZozoviDownload(converged, bad.c_str(), 0), 195u);
    EXPECT_EQ(LRM_ZozoviDownload(newer, good.c_str(), 0), 251u);
    EXPECT_EQ(LRM_ZozoviDownload(converged, good.c_str(), 0), 0u);
    EXPECT_EQ(LRM_ZozoviDownload(converged, std::string(250, 'a').c_str(), 0), 31u);
}

TEST_F(LocalOnly, OtherHostsAndReportsAreNotOffered)
{
    HBA_NAME host = STRANGER;
    RM_IP_INFO info{};
    EXPECT_EQ(RM_RemoteOOBHostAddr("127.0.0.1", 0, &host), 2u);
    EXPECT_EQ(host, STRANGER);
    EXPECT_EQ(RM_RemoteOOBHostAddrV2("127.0.0.1", 0, &info), 2u);
    EXPECT_EQ(RM_SetOOBTimeout(5), 0u);
    EXPECT_EQ(RM_SendHBAFileA(STRANGER, STRANGER, "none", "none"), 0u);
    EXPECT_EQ(RM_GenerateSANReport("/tmp/report", 0), 2u);
    EXPECT_FALSE(fs::exists("/tmp/report"));
}

TEST_F(LocalOnly, CallsThatNameAHostAndServeOnlyThisOneAreThere)
{
    uint32_t board = ~0u;
    EXPECT_EQ(RM_GetBoardNumber({}, newer, &board), 0u);
    EXPECT_EQ(int(board), port(0xE200)->board);
}

TEST_F(LocalOnly, OnlyRootMayStartItAlsoWhenItIsUp)
{
    constexpr uid_t NOBODY = 65534;
    ASSERT_EQ(setreuid(NOBODY, 0), 0);
    EXPECT_EQ(LRM_InitLib(), 65u);
    ASSERT_EQ(setreuid(0, 0), 0);
    LRM_ExitLib();
    EXPECT_EQ(attributes(), "") << "the refused start was counted";
}

TEST_F(LocalOnly, ItHasTheLocalCallsOfTheWholeLibraryAndReadsTheSame)
{
    const fs::path build = sim::BUILD_DIR;
    std::ifstream exports(build / "exports/dudivarid.txt");
    int local = 0;
    for (std::string name; getline(exports, name);) {
        const bool isThere = dlsym(RTLD_DEFAULT, name.c_str());
        local += name.starts_with("LRM_");
        EXPECT_TRUE(isThere || !name.starts_with("LRM_")) << name;
        EXPECT_FALSE(isThere && (name.starts_with("RRM_") || name.starts_with("CIM_") || name.starts_with("OOB_")))
            << name;
    }
    EXPECT_GT(local, 100);

    // In a process of its own: two libraries would share the HBA API.
    const std::string block = attributes();
    const std::string command = (build / "tests/wholeblock").string() + " " + hexText(&newer, sizeof newer);
    ASSERT_EQ(system((command + " >/tmp/block").c_str()), 0);
    EXPECT_EQ(contentOf("/tmp/block"), block);
}
