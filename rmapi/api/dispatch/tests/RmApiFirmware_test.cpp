// run: simhost --scenario firmware.scn --speed 50
// Firmware for ports of this host.
#include <sys/mount.h>

#include <future>

#include "rmapi/adapters/inventory/Capabilities.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/Sweep.h"
#include "simulation/testing/SystemLog.h"

namespace {

constexpr HBA_NAME CIM_HOST{{HOST_CIM}}, STRANGER{{0x10, 0, 0, 0, 0, 0, 0, 9}};

class FirmwareHere : public FirmwareTest {
protected:
    static std::string inRepository(const char* name) { return clientRepository + std::string(name); }

    const sim::Port& newer = port(0xE200);
    const std::string grp = image::createGrpImage(0xE200, "14.2.1.7");
};

}  // namespace

TEST_F(FirmwareHere, SomeRefusalsLeaveALine)
{
    const sim::SystemLog log;
    const auto verify = [&](uint16_t device, const char* name, const std::string& file) {
        const std::string path = folder.write(name, file);
        const RM_STATUS status = RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(port(device)), path.c_str());
        EXPECT_EQ(VerifyFirmwareA(wwpnOf(port(device)), path.c_str()), status);
        const auto lines = log.take();
        EXPECT_TRUE(lines.empty() ||
                    (lines.size() == 2 && lines[0].text == lines[1].text && lines[0].level == LOG_ERR));
        return std::to_string(status) + (lines.empty() ? "" : lines[0].text.substr(lines[0].text.find(" using")));
    };
    EXPECT_EQ(verify(0xF100, "a.all", image::createAllFile(0xF100, NEW_RELEASE)), "0");
    EXPECT_EQ(verify(0xF100, "a.prg", createPrgImage(0xFE00, Firmware)), "194");
    EXPECT_EQ(verify(0xF100, "x\\a.all", image::createAllFile(0xFE00, NEW_RELEASE)),
              "194 using image file 'a.all' failed - error 194. Incompatible Image .");
    EXPECT_EQ(verify(0xE300, "x\\", grp),
              "194 using image file '' failed - error 194. Incompatible Image . Secure Firmware is disabled..");

    EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(newer), ""), 200u);
    EXPECT_EQ(RM_VerifyFirmwareA(CIM_HOST, wwpnOf(newer), "a.grp"), 2u);
    EXPECT_TRUE(log.take().empty());
}

// The adapter's product data name the programs that it takes, and these are others.
TEST_F(FirmwareHere, NoFileFitsWhileSomethingCannotBeRead)
{
    const sim::Port& older = port(0xF100);
    const std::string path = folder.write("a.prg", createPrgImage(0xF100, Firmware));
    sim::testWithEachCallFailing(
        {.prepare =
             [&] {
                 store().reset();
                 older.changeSetting("vpd.V3", "T2:E3 T3:E3");
                 RizClearCNAMgmt();
             },
         .operation = [&] { return RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(older), path.c_str()); },
         .check = [](const sim::Outcome& outcome) { EXPECT_NE(outcome.status, 0u); },
         .expectedStatus = 194,
         .sampleAbove = 4,
         .isLasting = true,
         .filter = [&](const sim::Call& call) { return call.board == older->board; }});
}

TEST_F(FirmwareHere, AnAdapterThatRefusesItsProductDataTakesFirmware)
{
    const sim::Port& older = port(0xF100);
    const std::string path = folder.write("a.prg", createPrgImage(0xF100, Firmware));
    constexpr struct {
        int result, mailboxStatus;
        RM_STATUS verification, download;
    } ROWS[] = {{KDL_MAILBOX_FAILED, -9, 0, 0},  // never written
                {KDL_MAILBOX_FAILED, 1, 0, 0},
                {KDL_MAILBOX_FAILED, 0xE0, 0, 0},
                {KDL_FAILED, 0, 148, 0},
                {KDL_MAILBOX_FAILED, 0xFD, 150, 1}};  // busy
    for (const auto& row : ROWS) {
        SCOPED_TRACE(row.mailboxStatus);
        store().reset();
        RizClearCNAMgmt();
        sim::injectFault({.board = older->board, .call = "GetVPDInfo", .times = 0, .result = KDL_FAILED});
        sim::injectFault({.board = older->board,
                          .call = "KDL_IssueMboxWithRetryEx",
                          .times = 0,
                          .result = row.result,
                          .status = uint16_t(row.mailboxStatus)});
        EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(older), path.c_str()), row.verification);
        EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(older), path.c_str()), row.download);
        sim::removeAllFaults();
    }
}

TEST_F(FirmwareHere, VerificationWaitsForABusyAdapter)
{
    const sim::Port& older = port(0xF100);
    const std::string path = folder.write("a.all", image::createAllFile(0xF100, NEW_RELEASE));
    AdapterLock lock(older->board);
    auto status =
        std::async(std::launch::async, [&] { return RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(older), path.c_str()); });
    std::this_thread::sleep_for(std::chrono::seconds(15));
    lock.release();
    EXPECT_EQ(status.get(), 0u);
}

TEST_F(FirmwareHere, ImportedFileIsDownloaded)
{
    std::filesystem::remove_all(clientRepository);
    const std::string path = folder.write("new firmware.grp", grp);
    EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, wwpnOf(newer), path.c_str(), 0), 200u);
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), 0u);
    EXPECT_EQ(std::filesystem::status(clientRepository).permissions(), std::filesystem::perms(0770));
    EXPECT_EQ(RM_ImportHBAFileA(inRepository("new_firmware.grp").c_str()), 0u);
    EXPECT_EQ(contentOf(inRepository("new_firmware.grp")), grp);
    EXPECT_EQ(RM_SendHBAFileA(LOCAL_HOST, wwpnOf(newer), "none", "none"), 0u);
    EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, wwpnOf(newer), path.c_str(), 0), 0u);
    EXPECT_EQ(readAttribute(newer, FirmwareVersion), "14.2.1.7");
    EXPECT_EQ(RM_DownloadFirmwareA(CIM_HOST, wwpnOf(newer), path.c_str(), 0), 2u);
}

TEST_F(FirmwareHere, NamesThatWouldMeanAnotherFile)
{
    const std::string name(256 - strlen(clientRepository), 'a');
    EXPECT_EQ(RM_ImportHBAFileA(folder.write(name, grp).c_str()), 31u);
    EXPECT_EQ(RM_ImportHBAFileA(folder.write(name.substr(1), grp).c_str()), 0u);
    EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, wwpnOf(newer), name.c_str(), 0), 31u);
    EXPECT_EQ(RM_DownloadFirmwareUNIX(LOCAL_HOST, wwpnOf(newer), name.c_str(), 0), 31u);
    EXPECT_EQ(RM_ZozoviDownloadUNIX(LOCAL_HOST, wwpnOf(newer), name.c_str(), 0), 31u);
    EXPECT_EQ(RM_SendHBAFileA(LOCAL_HOST, STRANGER, "a.grp", name.c_str()), 31u);
    EXPECT_EQ(LRM_DownloadFirmware(wwpnOf(newer), ("../../../.." + folder.write("a.grp", grp)).c_str(), 0), 4u);
}

TEST_F(FirmwareHere, FailedImportLeavesTheOldFile)
{
    ASSERT_EQ(mount("small", clientRepository, "tmpfs", 0, "size=64k"), 0);
    EXPECT_EQ(RM_ImportHBAFileA(folder.write("a.grp", grp).c_str()), 0u);
    EXPECT_EQ(RM_ImportHBAFileA(folder.write("a.grp", image::createGrpImage(0xE200, "15.0", 100'000)).c_str()), 200u);
    EXPECT_EQ(RM_ImportHBAFileA("/nowhere/a.grp"), 1u);
    EXPECT_EQ(RM_ImportHBAFileA("/tmp"), 199u);
    EXPECT_EQ(contentOf(inRepository("a.grp")), grp);
    EXPECT_EQ(listDirectory(clientRepository).size(), 1u);
    umount(clientRepository);
}
