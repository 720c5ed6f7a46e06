// run: simhost --scenario firmware.scn --net rm-firmware=10.61.0.1 --speed 20
// Firmware downloads to ports of a remote host, which has the same adapters as this host, with other port names.
#include "RmDiag.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

// The codes of the requests that these tests count, or that fail in these tests.
enum Opcode : uint16_t {
    DOWNLOAD = 0x123,  // the older request: its reply arrives after the download
    UPGRADE = 0x126,
    READ_TEST_RESULTS = 0x128,
    DOWNLOAD_AS_TEST = 0x12C,
    QUERY_ADAPTER = 0x151,
    READ_FEATURE = 0x200,
};

// Returns an opcode as orders to the agent contain it.
std::string formatOpcode(Opcode opcode)
{
    return (testing::Message() << std::hex << int(opcode)).GetString();
}

const std::string UNKNOWN_REQUEST = "1 0 0";  // the refusal of an agent that does not support the request

class RemoteFirmware : public FirmwareTest {
protected:
    RemoteFirmware() { OOB_RizOBTcpSockInit(); }
    ~RemoteFirmware() override { OOB_RizOBTcpSockUninit(); }

    static HBA_NAME remoteWwpnOf(uint16_t deviceId)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(port(deviceId));
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }
    // Copies a file into the repositories of both hosts, and returns its path. Afterwards, the agent has its usual
    // behaviour, and its list of received requests is empty.
    std::string copyToRepositories(const std::string& name, const std::string& content) const
    {
        const std::string path = folder.write(name, content);
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
        EXPECT_EQ(RM_SendHBAFileA(host, remoteWwpnOf(0xE200), path.c_str(), path.c_str()), RM_STATUS_OK);
        agent.sendOrder("normal");
        return path;
    }
    RM_STATUS download(uint16_t device, const std::string& path, uint32_t flags = 0) const
    {
        return RM_DownloadFirmwareA(host, remoteWwpnOf(device), path.c_str(), flags);
    }
    size_t countRequests(Opcode opcode) const
    {
        constexpr size_t OPCODE_OFFSET = 8;
        return size_t(std::ranges::count(agent.receivedRequests(), opcode, [](const std::string& request) {
            return loadBe<uint16_t>(&request[OPCODE_OFFSET]);
        }));
    }

    // The remote host must be restarted after a download to its adapter 0xF500 (activation 1).
    sim::TestAgent agent{"rm-firmware=10.61.0.2",
                         "adapterctl set " + std::to_string(port(0xF500)->board) + " activation 1",
                         "second_firmware.scn"};
    const HBA_NAME host = agent.host();
};

}  // namespace

TEST_F(RemoteFirmware, FitsOnlyItsOwnAdapterFamily)
{
    const struct {
        std::string path;
        std::vector<uint16_t> devices;  // that accept the file
    } files[] = {
        {folder.write("1.dwc", image::createDwcImage(0xF900, NEW_RELEASE)), {0xF900}},
        {folder.write("2.all", image::createAllFile(0xF980, NEW_RELEASE)), {0xF980}},
        {folder.write("3.all", image::createAllFile(0xF100, NEW_RELEASE)), {0xF100}},
        {folder.write("4.all", image::createAllFile(0xF180, SIGNED_RELEASE)), {0xF180}},
        {folder.write("5.all", image::createAllFile(0xE100, NEW_RELEASE)), {}},
        {folder.write("6.all", image::createAllFile(uint16_t(AdapterFamily(port(0xFE00)->board)), NEW_RELEASE)),
         {0xFE00}},
        {folder.write("7.all", image::createAllFile(0xFE05, NEW_RELEASE)), {0xFE05}},
        {folder.write("8.grp", image::createGrpImage(0xE200, "15.0")), {0xE200, 0xE260}},
        {folder.write("9.grp", image::createGrpImage(0xE300, "15.0")), {0xE300}},
        {folder.write("10.grp", image::createGrpImage(0xF400, "15.0")), {0xF400}},
        {folder.write("11.grp", image::createGrpImage(0xF500, "15.0")), {0xF500}},
    };
    constexpr size_t FILE_FOR_F100 = 2, FILE_FOR_E200 = 7;  // both hosts must return the same status for these files
    EXPECT_EQ(RM_VerifyFirmwareA(host, remoteWwpnOf(0xE100), files[4].path.c_str()),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    for (const auto& fittingFile : files) {
        for (const uint16_t device : fittingFile.devices) {
            SCOPED_TRACE(testing::Message() << std::hex << device);
            for (const auto& file : files) {
                const RM_STATUS status = RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(port(device)), file.path.c_str());
                EXPECT_EQ(status == RM_STATUS_OK, &file == &fittingFile) << file.path << ": " << status;
                if (&file == &fittingFile || &file == &files[FILE_FOR_F100] || &file == &files[FILE_FOR_E200]) {
                    EXPECT_EQ(RM_VerifyFirmwareA(host, remoteWwpnOf(device), file.path.c_str()), status) << file.path;
                }
            }
        }
    }
}

TEST_F(RemoteFirmware, IsNotAcceptedIfRequestFails)
{
    const std::string grp = folder.write("a.grp", image::createGrpImage(0xE200, "15.0")),
                      older = folder.write("b.grp", image::createGrpImage(0xF400, "15.0")),
                      all = folder.write("c.all", image::createAllFile(0xFE00, NEW_RELEASE));
    sim::AgentCalls requests(agent);
    for (const auto& [device, path] : {std::pair{0xE300, grp}, {0xF500, older}, {0xF100, all}}) {
        const auto verify = [&] { return RM_VerifyFirmwareA(host, remoteWwpnOf(uint16_t(device)), path.c_str()); };
        sim::testWithEachCallFailing(
            {.operation = verify,
             .check = [](const sim::Outcome& outcome) { EXPECT_NE(outcome.status, RM_STATUS_OK); },
             .sources = {&requests},
             .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE});
    }

    // An older agent cannot report the features of its ports.
    agent.sendOrder("refuse " + formatOpcode(READ_FEATURE) + " " + UNKNOWN_REQUEST);
    EXPECT_EQ(RM_VerifyFirmwareA(host, remoteWwpnOf(0xF100), all.c_str()), RM_STATUS_ERROR_INCOMP_IMAGE);
    folder.write("c.all", image::createAllFile(0xF100, NEW_RELEASE));
    EXPECT_EQ(RM_VerifyFirmwareA(host, remoteWwpnOf(0xF100), all.c_str()), RM_STATUS_OK);
}

TEST_F(RemoteFirmware, DownloadReturnsStatusOfRemoteHost)
{
    const std::string path = copyToRepositories("new firmware.grp", image::createGrpImage(0xE200, "14.2.1.7", 30'000));
    EXPECT_EQ(download(0xE200, path), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(host, remoteWwpnOf(0xE200), FirmwareVersion), "14.2.1.7");
    EXPECT_EQ(countRequests(DOWNLOAD) + countRequests(QUERY_ADAPTER), 0u);
    EXPECT_EQ(download(0xF400, path), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(download(0xF500, copyToRepositories("other.grp", image::createGrpImage(0xF500, "14.2.1.7"))),
              RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(download(0xF100, copyToRepositories("old.all", image::createAllFile(0xF100, NEW_RELEASE))), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(host, remoteWwpnOf(0xF100), FirmwareVersion), "3.21a5");
    EXPECT_EQ(download(0xE200, "none.grp"), RM_STATUS_ERROR_OPENING_RESOURCE);

    // The remote file gets another name.
    EXPECT_EQ(RM_SendHBAFileA(host, remoteWwpnOf(0xE200), "old.all", "/some/where/re named.all"), RM_STATUS_OK);
    EXPECT_EQ(agent.query("file re_named.all"), image::createAllFile(0xF100, NEW_RELEASE));
}

TEST_F(RemoteFirmware, DownloadWaitsUntilRemoteHostHasFinished)
{
    const std::string path = copyToRepositories("new.grp", image::createGrpImage(0xE200, "14.2.1.7"));
    // Lets the agent report this state of the download, which it runs like a diagnostic test.
    const auto reportState = [&](RM_DiagState state, int times) {
        const std::string testType = "0000000e", stateWord = "0000000" + std::to_string(state);
        agent.sendOrder("answer " + formatOpcode(READ_TEST_RESULTS) + " 020000000a10200080024000" +
                        std::string(2 * 96, '0') + testType + stateWord + std::string(80, '0'));
        agent.sendOrder("times " + formatOpcode(READ_TEST_RESULTS) + " " + std::to_string(times));
    };
    reportState(RM_DIAG_STATE_RUNNING, 2);
    EXPECT_EQ(download(0xF400, path), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_GE(countRequests(READ_TEST_RESULTS), 3u);
    reportState(RM_DIAG_STATE_CANCELED, 1);
    EXPECT_EQ(download(0xE200, path), RM_STATUS_ERROR);
}

TEST_F(RemoteFirmware, IsDownloadedWithOlderRequests)
{
    const std::string path = copyToRepositories("new.grp", image::createGrpImage(0xE200, "14.2.1.7"));

    // The agent does not support the newer request for downloads.
    agent.sendOrder("refuse " + formatOpcode(DOWNLOAD_AS_TEST) + " " + UNKNOWN_REQUEST);
    EXPECT_EQ(download(0xE200, path), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(host, remoteWwpnOf(0xE200), FirmwareVersion), "14.2.1.7");
    EXPECT_EQ(std::pair(countRequests(DOWNLOAD), countRequests(QUERY_ADAPTER)), std::pair(1ul, 1ul));
    EXPECT_EQ(download(0xF400, path), RM_STATUS_ERROR_FIRMWARE_DOWNLOAD);
    EXPECT_EQ(download(0xF500, copyToRepositories("other.grp", image::createGrpImage(0xF500, "14.2.1.7")),
                       DOWNLOAD_WITH_OPTION),
              RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(download(0xE200, path, DOWNLOAD_NO_WAIT), RM_STATUS_OK);
    EXPECT_EQ(countRequests(DOWNLOAD_AS_TEST) + countRequests(QUERY_ADAPTER), 0u);

    // The restart of the adapter takes so long that the reply is lost.
    const std::string later = copyToRepositories("later.grp", image::createGrpImage(0xE200, "14.2.1.8"));
    agent.sendOrder("adapterctl fail KDL_ResetAdapter delay=40000 execute=1");
    EXPECT_EQ(download(0xE200, later, DOWNLOAD_WITH_OPTION), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(host, remoteWwpnOf(0xE200), FirmwareVersion), "14.2.1.8");

    copyToRepositories("third.grp", image::createGrpImage(0xE300, "14.2.1.7"));
    // RM_UpgradeFirmwareA() sends a request of its own. These are the offsets of the fields that the test checks.
    constexpr size_t PASSED_BYTES = 108, NAME_SIZE = 136, NAME = 168;
    const auto upgrade = [&] {
        return RM_UpgradeFirmwareA(host, {{1, 2, 3, 4, 5, 6, 7, 8}}, remoteWwpnOf(0xE300), "third.grp", nullptr,
                                   nullptr);
    };
    EXPECT_EQ(upgrade(), RM_STATUS_OK);
    const std::string request = agent.receivedRequests().back();
    EXPECT_EQ(request.substr(NAME), std::string("third.grp\0\0\0", 12));
    EXPECT_EQ(request.substr(PASSED_BYTES, 12) + request.substr(NAME_SIZE, 4),
              std::string("\0\0\0\1\1\2\3\4\5\6\7\10\0\0\0\x2A", 16));
    EXPECT_EQ(readAttribute(host, remoteWwpnOf(0xE300), FirmwareVersion), "14.2.1.7");
    const struct {
        std::string refusal;  // the reason, an explanation and a code of the agent
        RM_STATUS status;
    } rows[] = {
        {.refusal = "ff 0 13", .status = RM_STATUS_ERROR_MAILBOX_BUSY},
        {.refusal = "ff 0 14", .status = RM_STATUS_ERROR_MAILBOX_TIMEOUT},
        {.refusal = "ff 0 15", .status = RM_STATUS_ERROR_MAILBOX_FAILED},
        {.refusal = "ff 1 14", .status = RM_STATUS_ERROR},
        {.refusal = "ff 0 3", .status = RM_STATUS_ERROR},
        {.refusal = UNKNOWN_REQUEST, .status = RM_STATUS_ERROR_NOT_SUPPORTED},
    };
    for (const auto& row : rows) {
        agent.sendOrder("refuse " + formatOpcode(UPGRADE) + " " + row.refusal);
        EXPECT_EQ(upgrade(), row.status) << row.refusal;
    }
}

TEST_F(RemoteFirmware, DownloadReportsNecessaryRebootEvenIfReplyIsLost)
{
    const std::string runningVersion = readAttribute(host, remoteWwpnOf(0xF500), FirmwareVersion);
    const struct {
        uint16_t device;
        std::string path;
        RM_STATUS status;
    } rows[] = {
        {0xF500, copyToRepositories("new.grp", image::createGrpImage(0xF500, "14.2.1.7")),
         RM_STATUS_ERROR_REBOOT_REQUIRED},
        {0xF500, copyToRepositories("old.grp", image::createGrpImage(0xF500, runningVersion)), RM_STATUS_OK},
        {0xE200, copyToRepositories("other.grp", image::createGrpImage(0xE200, "14.2.1.7")), RM_STATUS_OK},
        {0xF100, copyToRepositories("older.all", image::createAllFile(0xF100, NEW_RELEASE)), RM_STATUS_OK},
    };
    agent.sendOrder("refuse " + formatOpcode(DOWNLOAD_AS_TEST) + " " + UNKNOWN_REQUEST);
    agent.sendOrder("silent " + formatOpcode(DOWNLOAD));
    for (const auto& row : rows)
        EXPECT_EQ(download(row.device, row.path), row.status) << row.path;
}
