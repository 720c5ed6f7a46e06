// CTest runs this file on a simulated host: --scenario firmware.scn --net rm-firmware=10.61.0.1 --clock-speed 20
// Firmware downloads to ports of a remote host, which has the same adapters as this host, with other port names.
#include <future>
#include <iterator>
#include <sstream>
#include <thread>

#include "RmDiag.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

// With this refusal, an agent reports that it does not support a request. The first number is the reason. The
// explanation and the status code are not used.
const std::string UNKNOWN_REQUEST = "1 0 0";

class RemoteFirmware : public FirmwareTest {
protected:
    RemoteFirmware() { OOB_RizOBTcpSockInit(); }
    ~RemoteFirmware() override { OOB_RizOBTcpSockUninit(); }

    static HBA_NAME remoteWwpnOf(uint16_t kind)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(port(kind));
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }
    // Writes a new file, copies it into the repositories of both hosts, and returns its path. Also resets the behaviour
    // of the agent and its list of received requests.
    std::string copyToRepositories(const std::string& name, const std::string& content) const
    {
        const std::string path = folder.write(name, content);
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
        EXPECT_EQ(RM_SendHBAFileA(host, remoteWwpnOf(DIREZOV_G5), path.c_str(), path.c_str()), RM_STATUS_OK);
        agent.replyNormally();
        return path;
    }
    RM_STATUS download(uint16_t kind, const std::string& path, uint32_t flags = 0) const
    {
        return RM_DownloadFirmwareA(host, remoteWwpnOf(kind), path.c_str(), flags);
    }
    std::string readVersion(uint16_t kind) const { return readAttribute(host, remoteWwpnOf(kind), FirmwareVersion); }
    // Counts the requests with this opcode since the last call of copyToRepositories().
    size_t countRequests(const char* opcode) const
    {
        std::istringstream receivedOpcodes(agent.query("opcodes"));
        return size_t(std::count(std::istream_iterator<std::string>(receivedOpcodes), {}, opcode));
    }
    // The library first sends DOWNLOAD_AS_TEST, to which the agent replies at once. Older agents refuse this request.
    // Then the library sends DOWNLOAD, whose reply arrives after the download.
    void makeAgentRefuseNewerRequest() const
    {
        agent.sendOrder(std::string("refuse ") + opcodes::DOWNLOAD_AS_TEST + " " + UNKNOWN_REQUEST);
    }

    struct Requests {
        const char* start;  // starts the download
        const char* poll;   // the library sends this request again and again, until the download has finished
    };
    // Starts a download, stops the library while it polls, and returns the result of the download.
    RM_STATUS stopLibraryDuringDownload(const Requests& requests, uint16_t kind, const std::string& path,
                                        uint32_t flags = 0) const
    {
        const auto waitForNextRequest = [&](const char* opcode, size_t countBefore) {
            while (countRequests(opcode) == countBefore)
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
        };
        const size_t startsBefore = countRequests(requests.start);
        auto result = std::async(std::launch::async, [&] { return download(kind, path, flags); });
        waitForNextRequest(requests.start, startsBefore);
        waitForNextRequest(requests.poll, countRequests(requests.poll));
        OOB_RizOBTcpSockUninit();
        const RM_STATUS status = result.get();
        OOB_RizOBTcpSockInit();
        return status;
    }

    // The remote host must be restarted after a download to its ZEVUDE_PLUS adapter (activation 1).
    sim::TestAgent agent{"rm-firmware=10.61.0.2",
                         "adapterctl set " + std::to_string(port(ZEVUDE_PLUS)->board) + " activation 1",
                         "second_firmware.scn"};
    const HBA_NAME host = agent.host();
};

}  // namespace

TEST_F(RemoteFirmware, FitsOnlyItsOwnAdapterFamily)
{
    // For most adapters here, the family code is the PCI device id. The code of a Caskel adapter also depends on other
    // properties, so read it from the adapter.
    const auto caskelFamily = uint16_t(AdapterFamily(port(CASKEL)->board));
    const std::string silvarFile = folder.write("silvar.all", image::createCompleteFirmwareFile(SILVAR, NEW_RELEASE));
    const struct {
        std::string path;
        std::vector<uint16_t> fittingKinds;
        bool isVerifiedForAllRemotePorts = false;  // true for only two files, to save time
    } files[] = {
        {folder.write("draxil.dwc", image::createDwcImage(DRAXIL, NEW_RELEASE)), {DRAXIL}},
        {folder.write("oskelt.all", image::createCompleteFirmwareFile(OSKELT, NEW_RELEASE)), {OSKELT}},
        {folder.write("pellix.all", image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE)), {PELLIX}, true},
        {folder.write("pellix-s.all", image::createCompleteFirmwareFile(PELLIX_S, SIGNED_RELEASE)), {PELLIX_S}},
        {silvarFile, {}},  // firmware of this adapter cannot be changed
        {folder.write("caskel.all", image::createCompleteFirmwareFile(caskelFamily, NEW_RELEASE)), {CASKEL}},
        {folder.write("tamrel.all", image::createCompleteFirmwareFile(TAMREL, NEW_RELEASE)), {TAMREL}},
        {folder.write("direzov-g5.grp", image::createSli4FirmwareImage(DIREZOV_G5, "15.0")),
         {DIREZOV_G5, DIREZOV_FCOE},
         true},
        {folder.write("direzov-g6.grp", image::createSli4FirmwareImage(DIREZOV_G6, "15.0")), {DIREZOV_G6}},
        {folder.write("zevude.grp", image::createSli4FirmwareImage(ZEVUDE, "15.0")), {ZEVUDE}},
        {folder.write("zevude-plus.grp", image::createSli4FirmwareImage(ZEVUDE_PLUS, "15.0")), {ZEVUDE_PLUS}},
    };
    EXPECT_EQ(RM_VerifyFirmwareA(host, remoteWwpnOf(SILVAR), silvarFile.c_str()), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
        << "firmware of this adapter cannot be changed";

    // Verify each file for each kind of port. A port accepts only the file for its own family. The result for the
    // remote port must be the same as for the local port.
    for (const uint16_t kind : {DRAXIL, OSKELT, PELLIX, PELLIX_S, CASKEL, TAMREL, DIREZOV_G5, DIREZOV_FCOE, DIREZOV_G6,
                                ZEVUDE, ZEVUDE_PLUS}) {
        for (const auto& file : files) {
            SCOPED_TRACE(testing::Message() << file.path << " for PCI device id 0x" << std::hex << kind);
            const bool fits = std::ranges::count(file.fittingKinds, kind) > 0;
            const RM_STATUS status = RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(port(kind)), file.path.c_str());
            EXPECT_EQ(status == RM_STATUS_OK, fits) << "status " << status;
            if (fits || file.isVerifiedForAllRemotePorts) {
                EXPECT_EQ(RM_VerifyFirmwareA(host, remoteWwpnOf(kind), file.path.c_str()), status);
            }
        }
    }
}

TEST_F(RemoteFirmware, IsNotAcceptedIfRequestFails)
{
    // None of these files fits its port. The library must never accept a file because a request to the remote host has
    // failed.
    const std::string wrongFamily = folder.write("a.grp", image::createSli4FirmwareImage(DIREZOV_G5, "15.0")),
                      olderFamily = folder.write("b.grp", image::createSli4FirmwareImage(ZEVUDE, "15.0")),
                      wrongSli3Family = folder.write("c.all", image::createCompleteFirmwareFile(CASKEL, NEW_RELEASE));
    const std::pair<uint16_t, std::string> CASES[] = {
        {DIREZOV_G6, wrongFamily}, {ZEVUDE_PLUS, olderFamily}, {PELLIX, wrongSli3Family}};
    sim::AgentCalls requests(agent);
    for (const auto& [kind, path] : CASES) {
        SCOPED_TRACE(path);
        const auto verify = [&] { return RM_VerifyFirmwareA(host, remoteWwpnOf(kind), path.c_str()); };
        const auto check = [](const sim::Outcome& outcome) { EXPECT_NE(outcome.status, RM_STATUS_OK); };
        sim::testWithEachCallFailing({.operation = verify,
                                      .check = check,
                                      .sources = {&requests},
                                      .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE});
    }

    // An older agent cannot report the features of its ports. The verification works without them.
    agent.sendOrder(std::string("refuse ") + opcodes::FEATURE + " " + UNKNOWN_REQUEST);
    EXPECT_EQ(RM_VerifyFirmwareA(host, remoteWwpnOf(PELLIX), wrongSli3Family.c_str()), RM_STATUS_ERROR_INCOMP_IMAGE);
    const std::string rightFamily = folder.write("d.all", image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE));
    EXPECT_EQ(RM_VerifyFirmwareA(host, remoteWwpnOf(PELLIX), rightFamily.c_str()), RM_STATUS_OK);
}

TEST_F(RemoteFirmware, DownloadReturnsStatusOfRemoteHost)
{
    // The library uses the newer request, DOWNLOAD_AS_TEST: the agent runs the download like a diagnostic test. The
    // older request, DOWNLOAD, and the queries after it are not necessary.
    constexpr size_t FILE_SIZE = 30'000;  // too large for a single request
    const std::string path =
        copyToRepositories("new firmware.grp", image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7", FILE_SIZE));
    EXPECT_EQ(download(DIREZOV_G5, path), RM_STATUS_OK);
    EXPECT_EQ(readVersion(DIREZOV_G5), "14.2.1.7");
    EXPECT_EQ(countRequests(opcodes::DOWNLOAD), 0u);
    EXPECT_EQ(countRequests(opcodes::QUERY_PORT), 0u);

    // The file does not fit an adapter of another family.
    EXPECT_EQ(download(ZEVUDE, path), RM_STATUS_ERROR_INCOMP_IMAGE);

    // After a download to this adapter, the remote host must be restarted.
    const std::string zevudePlusPath =
        copyToRepositories("other.grp", image::createSli4FirmwareImage(ZEVUDE_PLUS, "14.2.1.7"));
    EXPECT_EQ(download(ZEVUDE_PLUS, zevudePlusPath), RM_STATUS_ERROR_REBOOT_REQUIRED);

    // A download to an SLI-3 adapter succeeds, too.
    const std::string pellixFile = image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE);
    EXPECT_EQ(download(PELLIX, copyToRepositories("old.all", pellixFile)), RM_STATUS_OK);
    EXPECT_EQ(readVersion(PELLIX), "3.21a5") << "the version of NEW_RELEASE";

    // The remote host does not have the file.
    EXPECT_EQ(download(DIREZOV_G5, "none.grp"), RM_STATUS_ERROR_OPENING_RESOURCE);

    // A file can get another name on the remote host. Its folder is ignored, and blanks are replaced.
    EXPECT_EQ(RM_SendHBAFileA(host, remoteWwpnOf(DIREZOV_G5), "old.all", "/some/where/re named.all"), RM_STATUS_OK);
    EXPECT_EQ(agent.query("file re_named.all"), pellixFile);
}

TEST_F(RemoteFirmware, DownloadWaitsUntilRemoteHostHasFinished)
{
    const std::string path = copyToRepositories("new.grp", image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7"));
    // The agent runs a download like a diagnostic test. This function lets the agent report a state to the next
    // requests for the results of the test.
    const auto reportState = [&](RM_DiagState state, int requests) {
        const std::string unusedWord = "00000000", downloadTest = "0000000e",
                          stateWord = "0000000" + std::to_string(state), otherResults(80, '0');
        agent.sendOrder(
            formatOrderToReplyWithPayload(opcodes::TEST_RESULTS, unusedWord + downloadTest + stateWord + otherResults));
        agent.sendOrder(std::string("times ") + opcodes::TEST_RESULTS + " " + std::to_string(requests));
    };

    // Two replies say that the download is still running. The third reply contains its result.
    reportState(RM_DIAG_STATE_RUNNING, 2);
    EXPECT_EQ(download(ZEVUDE, path), RM_STATUS_ERROR_INCOMP_IMAGE) << "the file does not fit this adapter";
    EXPECT_GE(countRequests(opcodes::TEST_RESULTS), 3u);

    // Somebody has canceled the download.
    reportState(RM_DIAG_STATE_CANCELED, 1);
    EXPECT_EQ(download(DIREZOV_G5, path), RM_STATUS_ERROR);

    // The library is stopped during the download. The call must not wait for its time limit of 6 minutes, after which
    // it would return the status of a timeout.
    constexpr int ALL_REQUESTS = 1000;
    reportState(RM_DIAG_STATE_RUNNING, ALL_REQUESTS);
    EXPECT_EQ(stopLibraryDuringDownload({.start = opcodes::DOWNLOAD_AS_TEST, .poll = opcodes::TEST_RESULTS}, DIREZOV_G5,
                                        path),
              RM_STATUS(OOB_NOT_RUNNING));

    // The library is stopped during the download, and started again. The call continues to wait for the result.
    constexpr int SOME_REQUESTS = 3;
    reportState(RM_DIAG_STATE_RUNNING, SOME_REQUESTS);
    EXPECT_EQ(runWithLogThatStartsLibrary([&] {
                  return stopLibraryDuringDownload({.start = opcodes::DOWNLOAD_AS_TEST, .poll = opcodes::TEST_RESULTS},
                                                   DIREZOV_G5, path);
              }),
              RM_STATUS_OK);

    // The library is stopped during a download with the older request, whose reply is lost. The file does not fit this
    // adapter, so the library waits for a new firmware version.
    agent.carryOutWithoutReply(opcodes::DOWNLOAD);
    EXPECT_EQ(stopLibraryDuringDownload({.start = opcodes::DOWNLOAD, .poll = opcodes::ADAPTER_ATTRIBUTES}, ZEVUDE, path,
                                        DOWNLOAD_WITH_OPTION),
              RM_STATUS(OOB_NOT_RUNNING));
}

TEST_F(RemoteFirmware, IsDownloadedWithOlderRequests)
{
    // The agent refuses the newer request, DOWNLOAD_AS_TEST. It supports only the older request, DOWNLOAD, whose reply
    // arrives after the download.
    const std::string path = copyToRepositories("new.grp", image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7"));
    makeAgentRefuseNewerRequest();
    EXPECT_EQ(download(DIREZOV_G5, path), RM_STATUS_OK);
    EXPECT_EQ(readVersion(DIREZOV_G5), "14.2.1.7");
    EXPECT_EQ(countRequests(opcodes::DOWNLOAD), 1u);
    EXPECT_EQ(countRequests(opcodes::QUERY_PORT), 1u) << "the library must wait until the adapter replies again";
    EXPECT_EQ(download(ZEVUDE, path), RM_STATUS_ERROR_FIRMWARE_DOWNLOAD) << "the file does not fit this adapter";

    // DOWNLOAD_AS_TEST has no field for flags. So the library sends the older request if the caller passes a flag. It
    // does not wait for the adapter here: the first download needs a restart of the remote host, and the second one has
    // the flag DOWNLOAD_NO_WAIT.
    constexpr uint32_t ANY_FLAG = DOWNLOAD_WITH_OPTION;
    const std::string zevudePlusPath =
        copyToRepositories("other.grp", image::createSli4FirmwareImage(ZEVUDE_PLUS, "14.2.1.7"));
    EXPECT_EQ(download(ZEVUDE_PLUS, zevudePlusPath, ANY_FLAG), RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(download(DIREZOV_G5, path, DOWNLOAD_NO_WAIT), RM_STATUS_OK);
    EXPECT_EQ(countRequests(opcodes::DOWNLOAD_AS_TEST), 0u);
    EXPECT_EQ(countRequests(opcodes::QUERY_PORT), 0u);

    // The restart of the adapter takes longer than the library waits for the reply to the download. So the library
    // reads the firmware version until it changes.
    const std::string laterPath =
        copyToRepositories("later.grp", image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.8"));
    agent.sendOrder("adapterctl fail KDL_ResetAdapter delay=40000 execute=1");
    EXPECT_EQ(download(DIREZOV_G5, laterPath, ANY_FLAG), RM_STATUS_OK);
    EXPECT_EQ(readVersion(DIREZOV_G5), "14.2.1.8");

    // RM_UpgradeFirmwareA() sends a request of its own. Only the agent knows the meaning of the number and the value in
    // this request. The file name ends with a NUL, and is padded to a multiple of 4 bytes.
    copyToRepositories("third.grp", image::createSli4FirmwareImage(DIREZOV_G6, "14.2.1.7"));
    constexpr HBA_NAME VALUE_FOR_AGENT = {{1, 2, 3, 4, 5, 6, 7, 8}};
    const auto upgrade = [&] {
        return RM_UpgradeFirmwareA(host, VALUE_FOR_AGENT, remoteWwpnOf(DIREZOV_G6), "third.grp", nullptr, nullptr);
    };
    EXPECT_EQ(upgrade(), RM_STATUS_OK);
    // The offsets of the payload and its fields in the request
    constexpr size_t PAYLOAD = 104;
    constexpr size_t NUMBER = PAYLOAD + 4;       // always 1
    constexpr size_t VALUE = PAYLOAD + 8;        // VALUE_FOR_AGENT
    constexpr size_t FILE_BLOCK = PAYLOAD + 32;  // the size of the rest of the request
    constexpr size_t FILE_NAME = PAYLOAD + 64;
    const std::string request = agent.receivedRequests().back();
    EXPECT_EQ(loadBe<uint32_t>(&request[NUMBER]), 1u);
    EXPECT_EQ(loadLe<HBA_NAME>(&request[VALUE]), VALUE_FOR_AGENT);
    EXPECT_EQ(loadBe<uint32_t>(&request[FILE_BLOCK]), FILE_NAME - FILE_BLOCK + sizeof "third.grp")
        << "the block of the file begins with its size";
    EXPECT_EQ(request.substr(FILE_NAME), std::string("third.grp\0\0\0", 12));
    EXPECT_EQ(readVersion(DIREZOV_G6), "14.2.1.7");

    // The agent refuses the request of RM_UpgradeFirmwareA(). The function converts only some of the status codes.
    const struct {
        const char* title;
        std::string refusal;  // the reason, an explanation and a status code, in hexadecimal digits
        RM_STATUS status;
    } rows[] = {
        {.title = "mailbox busy", .refusal = "ff 0 13", .status = RM_STATUS_ERROR_MAILBOX_BUSY},
        {.title = "mailbox timeout", .refusal = "ff 0 14", .status = RM_STATUS_ERROR_MAILBOX_TIMEOUT},
        {.title = "mailbox failure", .refusal = "ff 0 15", .status = RM_STATUS_ERROR_MAILBOX_FAILED},
        {.title = "code with an explanation", .refusal = "ff 1 14", .status = RM_STATUS_ERROR},
        {.title = "other code", .refusal = "ff 0 3", .status = RM_STATUS_ERROR},
        {.title = "unknown request", .refusal = UNKNOWN_REQUEST, .status = RM_STATUS_ERROR_NOT_SUPPORTED},
    };
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse ") + opcodes::UPGRADE + " " + row.refusal);
        EXPECT_EQ(upgrade(), row.status) << row.title;
    }
}

TEST_F(RemoteFirmware, DownloadReportsNecessaryRebootEvenIfReplyIsLost)
{
    // The agent carries out each download, but its reply is always lost. So the library must find out from the firmware
    // versions of the adapter whether the host must be restarted.
    const std::string runningVersion = readVersion(ZEVUDE_PLUS);
    const struct {
        const char* title;
        uint16_t kind;
        std::string path;
        RM_STATUS status;
    } rows[] = {
        {"new version, which needs a reboot", ZEVUDE_PLUS,
         copyToRepositories("new.grp", image::createSli4FirmwareImage(ZEVUDE_PLUS, "14.2.1.7")),
         RM_STATUS_ERROR_REBOOT_REQUIRED},
        {"back to the running version", ZEVUDE_PLUS,
         copyToRepositories("old.grp", image::createSli4FirmwareImage(ZEVUDE_PLUS, runningVersion)), RM_STATUS_OK},
        {"SLI-4 adapter without reboot", DIREZOV_G5,
         copyToRepositories("other.grp", image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7")), RM_STATUS_OK},
        {"SLI-3 adapter", PELLIX,
         copyToRepositories("older.all", image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE)), RM_STATUS_OK},
    };
    makeAgentRefuseNewerRequest();  // so that the library uses the older request, DOWNLOAD
    agent.carryOutWithoutReply(opcodes::DOWNLOAD);
    for (const auto& row : rows)
        EXPECT_EQ(download(row.kind, row.path), row.status) << row.title;
}
