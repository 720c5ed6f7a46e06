// run: simhost --scenario firmware.scn --net rm-firmware=10.61.0.1 --speed 20
// Firmware for ports of another host, which has the same adapters as this one under names of their own.
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

class FirmwareThere : public FirmwareTest {
protected:
    FirmwareThere() { OOB_RizOBTcpSockInit(); }
    ~FirmwareThere() override { OOB_RizOBTcpSockUninit(); }

    static HBA_NAME there(uint16_t device)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(port(device));
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }
    // Brings the file into the other host's repository, and has the agent forget what that took.
    std::string send(const std::string& name, const std::string& content) const
    {
        const std::string path = folder.write(name, content);
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), 0u);
        EXPECT_EQ(RM_SendHBAFileA(host, there(0xE200), path.c_str(), path.c_str()), 0u);
        agent.sendOrder("normal");
        return path;
    }
    RM_STATUS update(uint16_t device, const std::string& path, uint32_t flags = 0) const
    {
        return RM_DownloadFirmwareA(host, there(device), path.c_str(), flags);
    }
    size_t asked(uint16_t opcode) const
    {
        return size_t(std::ranges::count(agent.receivedRequests(), opcode,
                                         [](auto& request) { return loadBe<uint16_t>(&request[8]); }));
    }

    // Its 0xF500 needs a reboot for new firmware.
    sim::TestAgent agent{"rm-firmware=10.61.0.2",
                         "adapterctl set " + std::to_string(port(0xF500)->board) + " activation 1",
                         "second_firmware.scn"};
    const HBA_NAME host = agent.host();
};

}  // namespace

TEST_F(FirmwareThere, EachFamilyTakesOnlyItsOwnFile)
{
    const struct {
        std::string path;
        std::vector<uint16_t> fits;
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
    EXPECT_EQ(RM_VerifyFirmwareA(host, there(0xE100), files[4].path.c_str()), 251u);
    for (const auto& own : files) {
        for (const uint16_t device : own.fits) {
            SCOPED_TRACE(testing::Message() << std::hex << device);
            for (const auto& file : files) {
                const RM_STATUS status = RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(port(device)), file.path.c_str());
                EXPECT_EQ(status == 0, &file == &own) << file.path << ": " << status;
                if (&file == &own || &file == &files[2] || &file == &files[7]) {
                    EXPECT_EQ(RM_VerifyFirmwareA(host, there(device), file.path.c_str()), status) << file.path;
                }
            }
        }
    }
}

TEST_F(FirmwareThere, NoFileFitsWhileAQuestionIsUnanswered)
{
    const std::string grp = folder.write("a.grp", image::createGrpImage(0xE200, "15.0")),
                      older = folder.write("b.grp", image::createGrpImage(0xF400, "15.0")),
                      all = folder.write("c.all", image::createAllFile(0xFE00, NEW_RELEASE));
    sim::AgentCalls questions(agent);
    for (const auto& [device, path] : {std::pair{0xE300, grp}, {0xF500, older}, {0xF100, all}}) {
        const auto verify = [&] { return RM_VerifyFirmwareA(host, there(uint16_t(device)), path.c_str()); };
        sim::testWithEachCallFailing({.operation = verify,
                                      .check = [](const sim::Outcome& outcome) { EXPECT_NE(outcome.status, 0u); },
                                      .sources = {&questions},
                                      .expectedStatus = 194});
    }
    // An older agent knows no capabilities.
    agent.sendOrder("refuse 200 1 0 0");
    EXPECT_EQ(RM_VerifyFirmwareA(host, there(0xF100), all.c_str()), 194u);
    folder.write("c.all", image::createAllFile(0xF100, NEW_RELEASE));
    EXPECT_EQ(RM_VerifyFirmwareA(host, there(0xF100), all.c_str()), 0u);
}

TEST_F(FirmwareThere, DownloadEndsHereAsItEndsThere)
{
    const std::string path = send("new firmware.grp", image::createGrpImage(0xE200, "14.2.1.7", 30'000));
    EXPECT_EQ(update(0xE200, path), 0u);
    EXPECT_EQ(readAttribute(host, there(0xE200), FirmwareVersion), "14.2.1.7");
    EXPECT_EQ(asked(0x123) + asked(0x151), 0u);
    EXPECT_EQ(update(0xF400, path), 194u);
    EXPECT_EQ(update(0xF500, send("other.grp", image::createGrpImage(0xF500, "14.2.1.7"))), 247u);
    EXPECT_EQ(update(0xF100, send("old.all", image::createAllFile(0xF100, NEW_RELEASE))), 0u);
    EXPECT_EQ(readAttribute(host, there(0xF100), FirmwareVersion), "3.21a5");
    EXPECT_EQ(update(0xE200, "none.grp"), 200u);

    EXPECT_EQ(RM_SendHBAFileA(host, there(0xE200), "old.all", "/some/where/re named.all"), 0u);
    EXPECT_EQ(agent.query("file re_named.all"), image::createAllFile(0xF100, NEW_RELEASE));
}

TEST_F(FirmwareThere, ResultsAreAskedForUntilTheTestHasEnded)
{
    const std::string path = send("new.grp", image::createGrpImage(0xE200, "14.2.1.7"));
    const auto answerWithState = [&](char state, int times) {
        agent.sendOrder("answer 128 020000000a10200080024000" + std::string(2 * 96, '0') + "0000000e0000000" + state +
                        std::string(80, '0'));
        agent.sendOrder("times 128 " + std::to_string(times));
    };
    answerWithState('2', 2);
    EXPECT_EQ(update(0xF400, path), 194u);
    EXPECT_GE(asked(0x128), 3u);
    answerWithState('5', 1);
    EXPECT_EQ(update(0xE200, path), 1u);
}

TEST_F(FirmwareThere, OlderRequestsDownloadToo)
{
    const std::string path = send("new.grp", image::createGrpImage(0xE200, "14.2.1.7"));
    agent.sendOrder("refuse 12c 1 0 0");
    EXPECT_EQ(update(0xE200, path), 0u);
    EXPECT_EQ(readAttribute(host, there(0xE200), FirmwareVersion), "14.2.1.7");
    EXPECT_EQ(std::pair(asked(0x123), asked(0x151)), std::pair(1ul, 1ul));
    EXPECT_EQ(update(0xF400, path), 151u);
    EXPECT_EQ(update(0xF500, send("other.grp", image::createGrpImage(0xF500, "14.2.1.7")), DOWNLOAD_WITH_OPTION), 247u);
    EXPECT_EQ(update(0xE200, path, DOWNLOAD_NO_WAIT), 0u);
    EXPECT_EQ(asked(0x12C) + asked(0x151), 0u);

    // An adapter that restarts may cost the reply.
    const std::string later = send("later.grp", image::createGrpImage(0xE200, "14.2.1.8"));
    agent.sendOrder("adapterctl fail KDL_ResetAdapter delay=40000 execute=1");
    EXPECT_EQ(update(0xE200, later, DOWNLOAD_WITH_OPTION), 0u);
    EXPECT_EQ(readAttribute(host, there(0xE200), FirmwareVersion), "14.2.1.8");

    send("third.grp", image::createGrpImage(0xE300, "14.2.1.7"));
    const auto upgrade = [&] {
        return RM_UpgradeFirmwareA(host, {{1, 2, 3, 4, 5, 6, 7, 8}}, there(0xE300), "third.grp", nullptr, nullptr);
    };
    EXPECT_EQ(upgrade(), 0u);
    const std::string request = agent.receivedRequests().back();
    EXPECT_EQ(request.substr(168), std::string("third.grp\0\0\0", 12));
    EXPECT_EQ(request.substr(108, 12) + request.substr(136, 4), std::string("\0\0\0\1\1\2\3\4\5\6\7\10\0\0\0\x2A", 16));
    EXPECT_EQ(readAttribute(host, there(0xE300), FirmwareVersion), "14.2.1.7");
    for (const auto& [refusal, status] : {std::pair{"ff 0 15", 148u},
                                          {"ff 0 13", 150},
                                          {"ff 0 14", 149},
                                          {"ff 1 14", 1},
                                          {"ff 0 3", 1},
                                          {"1 0 0", 2}}) {
        agent.sendOrder(std::string("refuse 126 ") + refusal);
        EXPECT_EQ(upgrade(), status) << refusal;
    }
}

TEST_F(FirmwareThere, ARebootIsAskedForAlsoWhenTheAnswerIsLost)
{
    const std::string running = readAttribute(host, there(0xF500), FirmwareVersion);
    const struct {
        uint16_t device;
        std::string path;
        RM_STATUS status;
    } rows[] = {
        {0xF500, send("new.grp", image::createGrpImage(0xF500, "14.2.1.7")), 247},
        {0xF500, send("old.grp", image::createGrpImage(0xF500, running)), 0},
        {0xE200, send("other.grp", image::createGrpImage(0xE200, "14.2.1.7")), 0},
        {0xF100, send("older.all", image::createAllFile(0xF100, NEW_RELEASE)), 0},
    };
    agent.sendOrder("refuse 12c 1 0 0");
    agent.sendOrder("silent 123");
    for (const auto& row : rows)
        EXPECT_EQ(update(row.device, row.path), row.status) << row.path;
}
