// run: simhost --scenario firmware.scn --speed 50
// Firmware downloads to local ports.
#include <sys/mount.h>

#include <future>

#include "rmapi/adapters/inventory/Capabilities.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/Sweep.h"
#include "simulation/testing/SystemLog.h"

namespace {

constexpr HBA_NAME CIM_HOST{{HOST_CIM}}, UNKNOWN_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};

class LocalFirmware : public FirmwareTest {
protected:
    static std::string repositoryPathOf(const char* name) { return clientRepository + std::string(name); }

    const sim::Port& newerPort = port(0xE200);
    const std::string newFirmware = image::createGrpImage(0xE200, "14.2.1.7");
};

}  // namespace

TEST_F(LocalFirmware, IsLoggedIfItIsIncompatible)
{
    const sim::SystemLog log;
    // Returns the status code, and then the end of the line that the verification writes into the system log, if any.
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
    EXPECT_EQ(verify(0xE300, "x\\", newFirmware),
              "194 using image file '' failed - error 194. Incompatible Image . Secure Firmware is disabled..");

    EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(newerPort), ""), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(RM_VerifyFirmwareA(CIM_HOST, wwpnOf(newerPort), "a.grp"), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_TRUE(log.take().empty());
}

// The product data of this adapter list the programs that it accepts. The program in the file is not in this list.
TEST_F(LocalFirmware, IsNotAcceptedIfReadFails)
{
    const sim::Port& olderPort = port(0xF100);
    const std::string path = folder.write("a.prg", createPrgImage(0xF100, Firmware));
    sim::testWithEachCallFailing(
        {.prepare =
             [&] {
                 store().reset();
                 olderPort.changeSetting("vpd.V3", "T2:E3 T3:E3");
                 RizClearCNAMgmt();
             },
         .operation = [&] { return RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(olderPort), path.c_str()); },
         .check = [](const sim::Outcome& outcome) { EXPECT_NE(outcome.status, RM_STATUS_OK); },
         .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE,
         .sampleAbove = 4,
         .isLasting = true,
         .filter = [&](const sim::Call& call) { return call.board == olderPort->board; }});
}

TEST_F(LocalFirmware, IsAcceptedIfAdapterRefusesToReportProductData)
{
    const sim::Port& olderPort = port(0xF100);
    const std::string path = folder.write("a.prg", createPrgImage(0xF100, Firmware));
    constexpr int STATUS_NOT_WRITTEN = -9, MAILBOX_BUSY = 0xFD;
    constexpr struct {
        int result, mailboxStatus;  // of the command that reads the product data
        RM_STATUS verification, download;
    } ROWS[] = {
        {KDL_MAILBOX_FAILED, STATUS_NOT_WRITTEN, RM_STATUS_OK, RM_STATUS_OK},
        {KDL_MAILBOX_FAILED, 1, RM_STATUS_OK, RM_STATUS_OK},
        {KDL_MAILBOX_FAILED, 0xE0, RM_STATUS_OK, RM_STATUS_OK},
        {KDL_FAILED, 0, RM_STATUS_ERROR_MAILBOX_FAILED, RM_STATUS_OK},
        {KDL_MAILBOX_FAILED, MAILBOX_BUSY, RM_STATUS_ERROR_MAILBOX_BUSY, RM_STATUS_ERROR},
    };
    for (const auto& row : ROWS) {
        SCOPED_TRACE(row.mailboxStatus);
        store().reset();
        RizClearCNAMgmt();
        sim::injectFault({.board = olderPort->board, .call = "GetVPDInfo", .times = 0, .result = KDL_FAILED});
        sim::injectFault({.board = olderPort->board,
                          .call = "KDL_IssueMboxWithRetryEx",
                          .times = 0,
                          .result = row.result,
                          .status = uint16_t(row.mailboxStatus)});
        EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(olderPort), path.c_str()), row.verification);
        EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(olderPort), path.c_str()), row.download);
        sim::removeAllFaults();
    }
}

TEST_F(LocalFirmware, IsVerifiedWhenAdapterIsNoLongerBusy)
{
    const sim::Port& olderPort = port(0xF100);
    const std::string path = folder.write("a.all", image::createAllFile(0xF100, NEW_RELEASE));
    AdapterLock otherOperation(olderPort->board);
    auto status =
        std::async(std::launch::async, [&] { return RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(olderPort), path.c_str()); });
    std::this_thread::sleep_for(std::chrono::seconds(15));
    otherOperation.release();
    EXPECT_EQ(status.get(), RM_STATUS_OK);
}

TEST_F(LocalFirmware, IsDownloadedAfterImport)
{
    std::filesystem::remove_all(clientRepository);
    const std::string path = folder.write("new firmware.grp", newFirmware);
    EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, wwpnOf(newerPort), path.c_str(), 0), RM_STATUS_ERROR_OPENING_RESOURCE);
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
    EXPECT_EQ(std::filesystem::status(clientRepository).permissions(), std::filesystem::perms(0770));
    EXPECT_EQ(RM_ImportHBAFileA(repositoryPathOf("new_firmware.grp").c_str()), RM_STATUS_OK);
    EXPECT_EQ(contentOf(repositoryPathOf("new_firmware.grp")), newFirmware);
    EXPECT_EQ(RM_SendHBAFileA(LOCAL_HOST, wwpnOf(newerPort), "none", "none"), RM_STATUS_OK);
    EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, wwpnOf(newerPort), path.c_str(), 0), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(newerPort, FirmwareVersion), "14.2.1.7");
    EXPECT_EQ(RM_DownloadFirmwareA(CIM_HOST, wwpnOf(newerPort), path.c_str(), 0), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(LocalFirmware, IsRefusedIfItsNameIsTooLongOrLeadsOutOfRepository)
{
    constexpr size_t MAX_PATH_SIZE = 256;
    const std::string name(MAX_PATH_SIZE - strlen(clientRepository), 'a');  // one character too long
    EXPECT_EQ(RM_ImportHBAFileA(folder.write(name, newFirmware).c_str()), RM_STATUS_ERROR_PATH_LENGTH);
    EXPECT_EQ(RM_ImportHBAFileA(folder.write(name.substr(1), newFirmware).c_str()), RM_STATUS_OK);
    EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, wwpnOf(newerPort), name.c_str(), 0), RM_STATUS_ERROR_PATH_LENGTH);
    EXPECT_EQ(RM_DownloadFirmwareUNIX(LOCAL_HOST, wwpnOf(newerPort), name.c_str(), 0), RM_STATUS_ERROR_PATH_LENGTH);
    EXPECT_EQ(RM_ZozoviDownloadUNIX(LOCAL_HOST, wwpnOf(newerPort), name.c_str(), 0), RM_STATUS_ERROR_PATH_LENGTH);
    EXPECT_EQ(RM_SendHBAFileA(LOCAL_HOST, UNKNOWN_PORT, "a.grp", name.c_str()), RM_STATUS_ERROR_PATH_LENGTH);
    EXPECT_EQ(LRM_DownloadFirmware(wwpnOf(newerPort), ("../../../.." + folder.write("a.grp", newFirmware)).c_str(), 0),
              RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(LocalFirmware, StaysInRepositoryIfImportOfNewFileFails)
{
    // The repository has space for the first file, but not for the second.
    ASSERT_EQ(mount("small", clientRepository, "tmpfs", 0, "size=64k"), 0);
    EXPECT_EQ(RM_ImportHBAFileA(folder.write("a.grp", newFirmware).c_str()), RM_STATUS_OK);
    EXPECT_EQ(RM_ImportHBAFileA(folder.write("a.grp", image::createGrpImage(0xE200, "15.0", 100'000)).c_str()), 200u);
    EXPECT_EQ(RM_ImportHBAFileA("/nowhere/a.grp"), RM_STATUS_ERROR);
    EXPECT_EQ(RM_ImportHBAFileA("/tmp"), RM_STATUS_ERROR_READING_RESOURCE);
    EXPECT_EQ(contentOf(repositoryPathOf("a.grp")), newFirmware);
    EXPECT_EQ(listDirectory(clientRepository).size(), 1u);
    umount(clientRepository);
}
