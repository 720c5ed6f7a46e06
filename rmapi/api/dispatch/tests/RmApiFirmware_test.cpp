// CTest runs this file on a simulated host: --scenario firmware.scn --clock-speed 50
// Firmware downloads to local ports.
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <future>

#include "RmServices.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/Sweep.h"
#include "simulation/testing/SystemLog.h"
#include "simulation/testing/TestAccounts.h"

namespace {

constexpr HBA_NAME CIM_HOST{{HOST_CIM}}, UNKNOWN_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};

class LocalFirmware : public FirmwareTest {
protected:
    static constexpr uint32_t NO_FLAGS = 0;  // of a download

    static std::string repositoryPathOf(const char* name) { return clientRepository + std::string(name); }

    const sim::Port& sli4Port = port(DIREZOV_G5);
    const std::string newFirmware = image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7");
};

}  // namespace

TEST_F(LocalFirmware, IsLoggedIfItIsIncompatible)
{
    const sim::SystemLog log;
    using StatusAndLine = std::pair<RM_STATUS, std::string>;
    // Verifies a file with RM_VerifyFirmwareA() and VerifyFirmwareA(). Both must return the same status and log the
    // same line. Returns this status, and the line from the word "using" on.
    const auto verify = [&](uint16_t kind, const char* name, const std::string& file) -> StatusAndLine {
        const HBA_NAME port = wwpnOf(this->port(kind));
        const std::string path = folder.write(name, file);
        const RM_STATUS status = RM_VerifyFirmwareA(LOCAL_HOST, port, path.c_str());
        EXPECT_EQ(VerifyFirmwareA(port, path.c_str()), status);
        const auto lines = log.take();
        if (lines.empty())
            return {status, ""};
        EXPECT_EQ(lines.size(), 2u);
        EXPECT_EQ(lines[0].text, lines.back().text);
        EXPECT_EQ(lines[0].level, LOG_ERR);
        return {status, lines[0].text.substr(lines[0].text.find("using"))};
    };
    EXPECT_EQ(verify(PELLIX, "a.all", image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE)),
              StatusAndLine(RM_STATUS_OK, ""));

    // If the file contains a single program, the failure is not logged.
    EXPECT_EQ(verify(PELLIX, "a.prg", createPrgImage(CASKEL, Firmware)),
              StatusAndLine(RM_STATUS_ERROR_INCOMP_IMAGE, ""));

    // Both files are for adapters of another family. The log contains only the part of the path after the last
    // backslash, which can be empty. For an SLI-4 adapter, the log also says whether the adapter accepts only signed
    // firmware.
    EXPECT_EQ(verify(PELLIX, "x\\a.all", image::createCompleteFirmwareFile(CASKEL, NEW_RELEASE)),
              StatusAndLine(RM_STATUS_ERROR_INCOMP_IMAGE,
                            "using image file 'a.all' failed - error 194. Incompatible Image ."));
    const std::string& fileForG5Adapter = newFirmware;
    EXPECT_EQ(
        verify(DIREZOV_G6, "x\\", fileForG5Adapter),
        StatusAndLine(RM_STATUS_ERROR_INCOMP_IMAGE,
                      "using image file '' failed - error 194. Incompatible Image . Secure Firmware is disabled.."));

    // These calls fail before the file is read.
    EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(sli4Port), ""), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(RM_VerifyFirmwareA(CIM_HOST, wwpnOf(sli4Port), "a.grp"), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_TRUE(log.take().empty());
}

TEST_F(LocalFirmware, IsNotAcceptedIfReadFails)
{
    // The product data of the adapter list the programs that it accepts. The program in the file is not in this list.
    // If the product data cannot be read, the library must not accept the file.
    const sim::Port& sli3Port = port(PELLIX);
    const std::string path = folder.write("a.prg", createPrgImage(PELLIX, Firmware));
    const auto setAcceptedPrograms = [&] {
        // Each element of the list is a program type and an id. The id E3 belongs to programs of another family.
        constexpr char PROGRAMS_OF_OTHER_FAMILY[] = "T2:E3 T3:E3";
        simulatedAdapters().restoreInitialState();
        sli3Port.changeSetting("vpd.V3", PROGRAMS_OF_OTHER_FAMILY);
        RizClearCNAMgmt();  // the process forgets earlier product data
    };
    sim::testWithEachCallFailing(
        {.prepare = setAcceptedPrograms,
         .operation = [&] { return RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(sli3Port), path.c_str()); },
         .check = [](const sim::Outcome& outcome) { EXPECT_NE(outcome.status, RM_STATUS_OK); },
         .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE,
         .maxSimilarCalls = 4,
         .isLasting = true,
         .filter = [&](const sim::Call& call) { return call.board == sli3Port->board; }});
}

TEST_F(LocalFirmware, IsAcceptedIfAdapterRefusesToReportProductData)
{
    // The command that reads the adapter's list of accepted programs fails in different ways:
    // - The adapter refuses to report the list: the library accepts the file.
    // - The driver library does not send the command: only the verification fails. The download continues, because it
    //   can repair damaged firmware.
    // - The adapter is busy: both the verification and the download fail.
    const sim::Port& sli3Port = port(PELLIX);
    const std::string path = folder.write("a.prg", createPrgImage(PELLIX, Firmware));
    constexpr int STATUS_NOT_WRITTEN = -9, GENERAL_ERROR = 1, OTHER_ERROR = 0xE0, MAILBOX_BUSY = 0xFD;
    constexpr struct {
        const char* title;
        int result, mailboxStatus;         // of the command
        RM_STATUS verification, download;  // the expected results for the file
    } ROWS[] = {
        {"refused without a status", KDL_MAILBOX_FAILED, STATUS_NOT_WRITTEN, RM_STATUS_OK, RM_STATUS_OK},
        {"refused with a general error", KDL_MAILBOX_FAILED, GENERAL_ERROR, RM_STATUS_OK, RM_STATUS_OK},
        {"refused with another error", KDL_MAILBOX_FAILED, OTHER_ERROR, RM_STATUS_OK, RM_STATUS_OK},
        {"not sent", KDL_FAILED, 0, RM_STATUS_ERROR_MAILBOX_FAILED, RM_STATUS_OK},
        {"adapter busy", KDL_MAILBOX_FAILED, MAILBOX_BUSY, RM_STATUS_ERROR_MAILBOX_BUSY, RM_STATUS_ERROR},
    };
    for (const auto& row : ROWS) {
        SCOPED_TRACE(row.title);
        simulatedAdapters().restoreInitialState();
        RizClearCNAMgmt();  // the process forgets earlier product data
        // The library can read the product data with GetVPDInfo() or with the command. So both must fail.
        sim::injectFault(
            {.board = sli3Port->board, .call = "GetVPDInfo", .times = sim::ALL_CALLS, .result = KDL_FAILED});
        sim::injectFault({.board = sli3Port->board,
                          .call = "KDL_IssueMboxWithRetryEx",
                          .times = sim::ALL_CALLS,
                          .result = row.result,
                          .status = uint16_t(row.mailboxStatus)});
        EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(sli3Port), path.c_str()), row.verification);
        EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(sli3Port), path.c_str()), row.download);
        sim::removeAllFaults();
    }

    // This old adapter has no product data at all.
    port(DRAXIL).changeSetting("vpd", "none");
    const std::string fileForOldAdapter = folder.write("a.dwc", image::createDwcImage(DRAXIL, NEW_RELEASE));
    EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(port(DRAXIL)), fileForOldAdapter.c_str()), RM_STATUS_OK);
}

TEST_F(LocalFirmware, IsVerifiedWhenAdapterIsNoLongerBusy)
{
    // Another operation holds the port for 15 seconds. The verification must wait until the port is released.
    const sim::Port& sli3Port = port(PELLIX);
    const std::string path = folder.write("a.all", image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE));
    AdapterLock otherOperation(sli3Port->board);
    auto status =
        std::async(std::launch::async, [&] { return RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(sli3Port), path.c_str()); });
    std::this_thread::sleep_for(std::chrono::seconds(15));
    otherOperation.release();
    EXPECT_EQ(status.get(), RM_STATUS_OK);
}

TEST_F(LocalFirmware, IsDownloadedAfterImport)
{
    // A file that is not in the repository cannot be downloaded.
    std::filesystem::remove_all(clientRepository);
    const std::string path = folder.write("new firmware.grp", newFirmware);
    EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, wwpnOf(sli4Port), path.c_str(), NO_FLAGS),
              RM_STATUS_ERROR_OPENING_RESOURCE);

    // The import creates the repository, and replaces the blank in the name. If the file is already in the repository,
    // the import succeeds, too.
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
    constexpr auto OWNER_AND_GROUP = std::filesystem::perms(0770);
    EXPECT_EQ(std::filesystem::status(clientRepository).permissions(), OWNER_AND_GROUP);
    EXPECT_EQ(RM_ImportHBAFileA(repositoryPathOf("new_firmware.grp").c_str()), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(repositoryPathOf("new_firmware.grp")), newFirmware);

    // For a local port, there is nothing to send.
    EXPECT_EQ(RM_SendHBAFileA(LOCAL_HOST, wwpnOf(sli4Port), "none", "none"), RM_STATUS_OK);

    // Now the download to the local port succeeds: the library finds the copy in the repository by the name of the
    // original file. A CIM host does not support downloads.
    EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, wwpnOf(sli4Port), path.c_str(), NO_FLAGS), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(sli4Port, FirmwareVersion), "14.2.1.7");
    EXPECT_EQ(RM_DownloadFirmwareA(CIM_HOST, wwpnOf(sli4Port), path.c_str(), NO_FLAGS), RM_STATUS_ERROR_NOT_SUPPORTED);
}

namespace {

// On this host, the members of all management groups can write to the repository, but only administrators may change
// adapters.
class SharedRepository : public LocalFirmware {
protected:
    void SetUp() override
    {
        addAccount("reader", "-G vtmuser", "s3cret");
        addAccount("admin", "-G vtmadmin", "s3cret");
        ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
        std::filesystem::permissions(folder.path(""), std::filesystem::perms::all);
    }
    void TearDown() override { EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK); }

    void replaceInRepository(const char* user, const char* name, const std::string& content) const
    {
        runShell("runuser -u " + std::string(user) + " -- cp --remove-destination " + folder.write("other", content) +
                 " " + repositoryPathOf(name));
    }
    static RM_STATUS download(const sim::Port& port, const std::string& path)
    {
        return RM_DownloadFirmwareA(LOCAL_HOST, wwpnOf(port), path.c_str(), NO_FLAGS);
    }

    const std::string otherFirmware = image::createSli4FirmwareImage(DIREZOV_G5, "14.4.0.9");
};

}  // namespace

TEST_F(SharedRepository, ImportedFileIsNotUsedIfReaderHasReplacedIt)
{
    const std::string path = folder.write("new.grp", newFirmware);
    const std::string oldVersion = readAttribute(sli4Port, FirmwareVersion);
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
    replaceInRepository("reader", "new.grp", otherFirmware);
    std::vector<sim::SystemLog::Line> lines;
    {
        const sim::SystemLog log;
        EXPECT_EQ(download(sli4Port, path), RM_STATUS_ERROR_OPENING_RESOURCE);
        lines = log.take();
    }
    EXPECT_EQ(readAttribute(sli4Port, FirmwareVersion), oldVersion);
    ASSERT_FALSE(lines.empty());
    EXPECT_NE(lines[0].text.find(repositoryPathOf("new.grp")), std::string::npos) << lines[0].text;
    EXPECT_NE(lines[0].text.find("belongs to reader"), std::string::npos) << lines[0].text;

    // The file is neither sent to another host, nor downloaded by the agent of this host, to which programs without
    // root send their requests. Both hosts have no agent, so that another status would show that a request was sent.
    HBA_NAME remotePort = wwpnOf(sli4Port);
    remotePort.wwn[7] ^= 0xFF;
    constexpr HBA_NAME OTHER_HOST{{HOST_OUT_OF_BAND, 0, 0, 0, 127, 0, 0, 2}};
    constexpr HBA_NAME AGENT_OF_THIS_HOST{{HOST_OUT_OF_BAND, 0, 0, 0, 127, 0, 0, 1}};
    EXPECT_EQ(RM_SendHBAFileA(OTHER_HOST, remotePort, path.c_str(), path.c_str()), RM_STATUS_ERROR_OPENING_RESOURCE);
    for (const auto function : {RM_DownloadFirmwareA, RM_DownloadFirmwareUNIX, RM_ZozoviDownloadUNIX})
        EXPECT_EQ(function(AGENT_OF_THIS_HOST, remotePort, path.c_str(), NO_FLAGS), RM_STATUS_ERROR_OPENING_RESOURCE);

    // Other code reads the files for older adapters.
    const std::string olderPath = folder.write("new.all", image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE));
    ASSERT_EQ(RM_ImportHBAFileA(olderPath.c_str()), RM_STATUS_OK);
    replaceInRepository("reader", "new.all", image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE));
    EXPECT_EQ(download(port(PELLIX), olderPath), RM_STATUS_ERROR);
    EXPECT_EQ(countFlashChanges(port(PELLIX)), 0u);

    // A reader can also write some files of root, such as logs, and can move them to the repository.
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
    replaceInRepository("root", "new.grp", otherFirmware);
    runShell("setfacl -m g:vtmuser:rw " + repositoryPathOf("new.grp"));
    EXPECT_EQ(download(sli4Port, path), RM_STATUS_ERROR_OPENING_RESOURCE);
}

TEST_F(SharedRepository, FileOfReaderIsReplacedByImport)
{
    // The reader must not be able to change the new file. But all users can read it, even if only root can read the
    // original file: other administrators may send it to their hosts.
    const std::string path = folder.write("new.grp", newFirmware);
    ASSERT_EQ(chmod(path.c_str(), 0600), 0);
    replaceInRepository("reader", "new.grp", otherFirmware);
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
    struct stat file;
    ASSERT_EQ(stat(repositoryPathOf("new.grp").c_str(), &file), 0);
    EXPECT_EQ(file.st_uid, 0u);
    EXPECT_EQ(file.st_mode & ACCESSPERMS, 0644u);
    EXPECT_EQ(download(sli4Port, path), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(sli4Port, FirmwareVersion), "14.2.1.7");

    // An administrator may replace the file.
    replaceInRepository("admin", "new.grp", otherFirmware);
    EXPECT_EQ(download(sli4Port, path), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(sli4Port, FirmwareVersion), "14.4.0.9");

    // The new file must also be usable if readers have lost their access since an earlier import.
    replaceInRepository("reader", "new.grp", otherFirmware);
    ASSERT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
    EXPECT_EQ(download(sli4Port, path), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(sli4Port, FirmwareVersion), "14.2.1.7");
}

TEST_F(SharedRepository, ImportDoesNotShowSecretOfRoot)
{
    const std::string secret = folder.write("secret", "content");
    ASSERT_EQ(chmod(secret.c_str(), 0600), 0);
    // Imports the file through a link of this user. The repository already has a file with this name, which all users
    // can read. Returns the mode of the copy.
    const auto importThroughLink = [&](const std::string& user, const char* name) {
        const std::string link = folder.path(name), copy = repositoryPathOf(name);
        runShell("runuser -u " + user + " -- ln -s " + secret + " " + link + "; install -m 644 /dev/null " + copy);
        EXPECT_EQ(RM_ImportHBAFileA(link.c_str()), RM_STATUS_OK);
        return unsigned(std::filesystem::status(copy).permissions());
    };
    EXPECT_EQ(importThroughLink("root", "first.grp"), 0644u) << "other administrators need the file";
    EXPECT_EQ(importThroughLink("reader", "second.grp"), 0600u);

    // A mounted file cannot be replaced, but only overwritten. All users could then read the secret.
    const std::string copy = repositoryPathOf("second.grp");
    runShell("chmod 644 " + copy + "; mount --bind " + copy + " " + copy);
    EXPECT_EQ(RM_ImportHBAFileA(folder.path("second.grp").c_str()), RM_STATUS_ERROR_OPENING_RESOURCE);
    runShell("umount " + copy);

    ASSERT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(importThroughLink("reader", "third.grp"), 0600u) << "readers have lost their access";
}

TEST_F(SharedRepository, PipeIsNotReplacedByImport)
{
    const std::string pipe = repositoryPathOf("pipe.grp"), link = repositoryPathOf("link.grp");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0666), 0);
    ASSERT_EQ(symlink(pipe.c_str(), link.c_str()), 0);
    for (const char* name : {"pipe.grp", "link.grp"}) {
        EXPECT_EQ(RM_ImportHBAFileA(folder.write(name, newFirmware).c_str()), RM_STATUS_ERROR_OPENING_RESOURCE) << name;
        EXPECT_TRUE(std::filesystem::is_fifo(pipe)) << name;
    }
    unlink(link.c_str());
    unlink(pipe.c_str());
}

TEST_F(SharedRepository, FileWithoutImportIsUsedWhoeverOwnsIt)
{
    // An agent that receives a file can overwrite an older file of a reader, which keeps its owner. The owner of a file
    // that root has copied by hand can also be a reader.
    replaceInRepository("reader", "received.grp", newFirmware);
    EXPECT_EQ(download(sli4Port, "received.grp"), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(sli4Port, FirmwareVersion), "14.2.1.7");
}

TEST_F(LocalFirmware, KeepsOwnerAndModeIfItIsImportedAgain)
{
    const std::string path = folder.write("kept.grp", newFirmware), copy = repositoryPathOf("kept.grp");
    constexpr uid_t OWNER = 1234;
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
    ASSERT_EQ(chown(copy.c_str(), OWNER, OWNER), 0);
    ASSERT_EQ(chmod(copy.c_str(), 0644), 0);
    ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
    struct stat file;
    ASSERT_EQ(stat(copy.c_str(), &file), 0);
    EXPECT_EQ(file.st_uid, OWNER);
    EXPECT_EQ(file.st_mode & ACCESSPERMS, 0644u);
}

TEST_F(LocalFirmware, IsRefusedIfItsNameIsTooLongOrLeadsOutOfRepository)
{
    // With the first name, the path of the file in the repository would have one character too many. The second name is
    // shorter by one character.
    constexpr size_t MAX_PATH_SIZE = 256;  // with the terminating NUL
    const std::string tooLong(MAX_PATH_SIZE - strlen(clientRepository), 'a'), longest = tooLong.substr(1);
    const HBA_NAME port = wwpnOf(sli4Port);
    EXPECT_EQ(RM_ImportHBAFileA(folder.write(tooLong, newFirmware).c_str()), RM_STATUS_ERROR_PATH_LENGTH);
    EXPECT_EQ(RM_ImportHBAFileA(folder.write(longest, newFirmware).c_str()), RM_STATUS_OK);
    EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, port, tooLong.c_str(), NO_FLAGS), RM_STATUS_ERROR_PATH_LENGTH);
    EXPECT_EQ(RM_DownloadFirmwareUNIX(LOCAL_HOST, port, tooLong.c_str(), NO_FLAGS), RM_STATUS_ERROR_PATH_LENGTH);
    EXPECT_EQ(RM_ZozoviDownloadUNIX(LOCAL_HOST, port, tooLong.c_str(), NO_FLAGS), RM_STATUS_ERROR_PATH_LENGTH);
    EXPECT_EQ(RM_SendHBAFileA(LOCAL_HOST, UNKNOWN_PORT, "a.grp", tooLong.c_str()), RM_STATUS_ERROR_PATH_LENGTH);

    // This path leads from the repository to an existing file in another directory.
    const std::string pathOutOfRepository = "../../../.." + folder.write("a.grp", newFirmware);
    EXPECT_EQ(LRM_DownloadFirmware(port, pathOutOfRepository.c_str(), NO_FLAGS), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(LocalFirmware, StaysInRepositoryIfImportOfNewFileFails)
{
    // The repository has space for the first file, but not for a second, larger file with the same name.
    ASSERT_EQ(mount("small", clientRepository, "tmpfs", 0, "size=64k"), 0);
    EXPECT_EQ(RM_ImportHBAFileA(folder.write("a.grp", newFirmware).c_str()), RM_STATUS_OK);
    const std::string largeFile = image::createSli4FirmwareImage(DIREZOV_G5, "15.0", 100'000);
    EXPECT_EQ(RM_ImportHBAFileA(folder.write("a.grp", largeFile).c_str()), RM_STATUS_ERROR_OPENING_RESOURCE);

    // These files cannot be read.
    EXPECT_EQ(RM_ImportHBAFileA("/nowhere/a.grp"), RM_STATUS_ERROR);
    EXPECT_EQ(RM_ImportHBAFileA("/tmp"), RM_STATUS_ERROR_READING_RESOURCE);

    // The first file is unchanged, and nothing else is in the repository.
    EXPECT_EQ(readFileContent(repositoryPathOf("a.grp")), newFirmware);
    EXPECT_EQ(listDirectory(clientRepository).size(), 1u);
    umount(clientRepository);
}
