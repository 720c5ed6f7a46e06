// run: simhost --scenario none --net special-requests=10.34.0.1
#include "rmapi/remote/requests/RrmApiFiles.h"

#include <numeric>
#include <thread>

#include "RmHost.h"
#include "common/Settings.h"
#include "platform/testing/CtTest.h"
#include "platform/testing/TestFolder.h"

static constexpr char NETWORK[] = "special-requests=10.34.0.2,fd34::2";
static constexpr char SECOND_ADDRESS[] = "echo fd34::2 $(hostname) >>/etc/hosts";

class SpecialRequests : public CtTest {
protected:
    SpecialRequests() { getRepository(clientRepository); }

    // The payload of the latest request.
    std::string payload(size_t headerSize = 104) const { return agent.received().back().substr(headerSize); }

    sim::TestAgent agent{NETWORK, SECOND_ADDRESS};
};

// As the host's address and the port's name travel in most payloads.
static const std::string PORT_AND_HOST = bytes("10000090fa010203 ff00255b0a220002");

static std::string zeros(size_t count)
{
    return std::string(count, 0);
}

// ---- Echo

TEST_F(SpecialRequests, EchoSendsPatterns)
{
    const struct {
        RM_TestRecord record;
        const char* pattern;
    } rows[] = {
        {{.length = 10, .compareLength = 4, .patternKind = 0}, "00000000 01000000 0000"},
        {{.length = 10, .compareLength = 10, .patternKind = 1}, "00010203040506070809"},
        {{.length = 10, .compareLength = 10, .patternKind = 2, .patternWord = 0x11223344}, "44332211 44332211 0000"},
        {{.length = 4, .compareLength = 99, .patternKind = 3}, "00000000"},
        {{.length = 0, .compareLength = 0}, ""},
    };
    for (const auto& row : rows) {
        RM_TestRecord record = row.record;
        record.sequence = 7;
        EXPECT_EQ(RRM_Test(agent.host(), PORT, &record), 0u);
        EXPECT_EQ(record.sequence, 8);
        const std::string head = bytes("000000c9 000000") + char(row.record.length) + bytes("000000") +
                                 char(row.record.compareLength) + bytes("00000007");
        const std::string sent = payload();
        EXPECT_EQ(hex(sent.substr(0, 16 + size_t(record.length))), hex(head + bytes(row.pattern)));
        EXPECT_EQ(sent.size() % 4, 0u);
    }
    RM_TestRecord record{.length = -1};
    EXPECT_EQ(RRM_Test(agent.host(), PORT, &record), 4u);
}

TEST_F(SpecialRequests, EchoLogsWhatCameBackWrong)
{
    RM_TestRecord record{.length = 12, .compareLength = 12, .patternKind = 1};
    const std::string good = bytes("02000000 0a102000 80024000") + zeros(108) + bytes("fffefdfc fbfaf9f8 f7f6f5f4");
    auto logFor = [&](const std::string& reply) {
        agent.tell("answer 1ff " + hex(reply));
        return logOf(0, [&] { EXPECT_EQ(RRM_Test(agent.host(), PORT, &record), 0u); });
    };
    EXPECT_EQ(logFor(good), "");
    std::string wrong = good;
    wrong[120 + 5] = 0;
    const std::string log = logFor(wrong);
    EXPECT_NE(log.find("First Data Error at Data Offset 0005, Buffer Offset 007d"), std::string::npos) << log;
    EXPECT_NE(log.find("TEST:Response"), std::string::npos);
    EXPECT_EQ(logFor(good.substr(0, 123)), "") << "what did not arrive is not compared";
    EXPECT_EQ(logFor(good.substr(0, 108)), "");
}

TEST_F(SpecialRequests, QueryCountsEveryReply)
{
    EXPECT_EQ(RRM_QueryHBA(agent.host(), PORT), 0u);
    EXPECT_EQ(hex(payload()), hex(bytes("000000c9 00000000") + PORT_AND_HOST));
    agent.tell("refuse 151 1 0 0");
    EXPECT_EQ(RRM_QueryHBA(agent.host(), PORT), 0u);
    EXPECT_EQ(RRM_QueryHBA(agent.host(4000), PORT), 304u);
}

// ---- Files

class FileTransfer : public SpecialRequests {
protected:
    RM_STATUS send(const std::string& content) const
    {
        EXPECT_TRUE(replaceFile((clientRepository + std::string("local.bin")).c_str(), content));
        return RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", "local.bin", nullptr);
    }
};

TEST_F(FileTransfer, BringsEveryByte)
{
    const struct {
        size_t size;
        std::vector<size_t> requests;  // their sizes
    } rows[] = {
        {30 * 1024, {180, 9216, 9216, 9216, 3616}},
        {9080, {180, 9216, 136}},
        {100, {180, 236}},
        {0, {180, 136}},
    };
    for (const auto& row : rows) {
        std::string content(row.size, 0);
        for (size_t i = 0; i < content.size(); ++i)
            content[i] = char(i * 7 + i / 251);
        agent.tell("normal");
        EXPECT_EQ(send(content), 0u);
        EXPECT_EQ(agent.ask("file remote.bin"), content);
        std::vector<size_t> sizes;
        for (const std::string& request : agent.received())
            sizes.push_back(request.size());
        EXPECT_EQ(sizes, row.requests);
    }
}

TEST_F(FileTransfer, TakesTurnsWithOthersToTheSameHost)
{
    const std::vector<std::string> names = {"first", "second", "third", "fourth"};
    const auto contentOf = [](const std::string& name) { return std::string(30 * 1024, name[0]); };
    std::vector<std::jthread> threads;
    for (const std::string& name : names)
        threads.emplace_back([&] {
            EXPECT_TRUE(replaceFile((clientRepository + name).c_str(), contentOf(name)));
            EXPECT_EQ(RRM_SendSoftwareResource(agent.host(), PORT, name.c_str(), name.c_str(), nullptr), 0u);
        });
    threads.clear();
    for (const std::string& name : names)
        EXPECT_TRUE(agent.ask("file " + name) == contentOf(name)) << name;
}

TEST_F(FileTransfer, TravelsInTheLayoutThatHostsAgreedOn)
{
    EXPECT_EQ(send("content"), 0u);
    const auto received = agent.received();
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(hex(received[0].substr(104)), hex(bytes("000000c9") + zeros(20) + bytes("10000090fa010203 0000002b") +
                                                zeros(28) + "remote.bin" + zeros(2)));
    EXPECT_EQ(hex(received[1].substr(104)),
              hex(bytes("000000c9 00000003 00000001") + zeros(12) + bytes("10000090fa010203") + "content" + zeros(1)));
}

TEST_F(FileTransfer, EndsWithTheFirstRefusal)
{
    const std::string content(20000, 'x');
    agent.tell("refuse 133 ff 0 b2");
    EXPECT_EQ(send(content), 178u);
    EXPECT_EQ(agent.received().size(), 1u);

    // The name is taken, the first fragment is not.
    agent.tell("normal");
    agent.tell("answer 133 " + hex(bytes("02000000 0a102000 80024000") + zeros(96)));
    agent.tell("times 133 1");
    EXPECT_EQ(send(content), 179u);
    EXPECT_EQ(agent.received().size(), 2u);

    EXPECT_EQ(RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", "no such file", nullptr), 200u);
    EXPECT_EQ(RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", std::string(300, 'x').c_str(), nullptr), 200u);
}

TEST_F(FileTransfer, SendsNothingButFilesThatTheCallerMayRead)
{
    const std::string repository = clientRepository, secret = "/etc/secret";
    ASSERT_TRUE(replaceFile(secret.c_str(), "passwords...", 0600));
    ASSERT_EQ(mkfifo((repository + "pipe").c_str(), 0666), 0);
    for (const char* link : {"link", "planted"})
        ASSERT_EQ(symlink(secret.c_str(), (repository + link).c_str()), 0);
    ASSERT_EQ(lchown((repository + "planted").c_str(), 1234, 1234), 0);

    for (const char* name : {".", "pipe", "planted"})
        EXPECT_EQ(RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", name, nullptr), 200u) << name;
    EXPECT_TRUE(agent.received().empty());
    EXPECT_EQ(RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", "link", nullptr), 0u);
    EXPECT_EQ(agent.ask("file remote.bin"), "passwords...");
}

// ---- Firmware

TEST_F(FileTransfer, DownloadsNameTheirFile)
{
    constexpr uint32_t WITH_OPTION = 2;
    EXPECT_EQ(send("firmware"), 0u);
    EXPECT_EQ(RRM_DownloadFirmware(agent.host(), PORT, "remote.bin", WITH_OPTION), 151u)
        << "that host has no such port";
    EXPECT_EQ(hex(agent.received().back().substr(4, 4)), "0a106000");
    EXPECT_EQ(hex(payload()), hex(bytes("000000c9 00000002") + PORT_AND_HOST + bytes("0000002b") + zeros(28) +
                                  "remote.bin" + zeros(2)));

    uint32_t handle = 0;
    agent.tell(acceptWith("12c", "00000000 01020300"));
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0x01020304, &handle), 0u);
    EXPECT_EQ(handle, 0x01020300u);
    EXPECT_EQ(hex(payload()),
              hex(bytes("000000c9 00000000") + PORT_AND_HOST + bytes("01020304 0000000a") + "remote.bin" + zeros(6)));

    agent.tell("normal");
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), 190u) << "no port of that host";
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "missing", 0, &handle), 200u);
}

TEST_F(SpecialRequests, DownloadsTellWhyTheyWereRefused)
{
    constexpr uint32_t TO_CHIP = 8;
    const struct {
        const char* refusal;
        uint32_t flags;
        RM_STATUS status;
    } rows[] = {
        {"ff 0 8", 0, 207},
        {"ff 0 3", 0, 151},
        {"ff 0 15", 0, 148},
        {"ff 0 13", 0, 150},
        {"ff 0 14", 0, 149},
        {"ff 0 18", 0, 247},
        {"ff 0 0", 0, 1},
        {"ff 1 8", 0, 1},
        {"9 0 8", 0, 1},
        {"ff 0 17 108 1f5", TO_CHIP, 501},
        {"ff 0 17 108 0", TO_CHIP, 1},
        {"ff 0 17 108 1f5", 0, 1},
        {"ff 0 8", TO_CHIP, 1},
    };
    for (const auto& row : rows) {
        agent.tell(std::string("refuse 123 ") + row.refusal);
        EXPECT_EQ(RRM_DownloadFirmware(agent.host(), PORT, "remote.bin", row.flags), row.status) << row.refusal;
    }
}

TEST_F(SpecialRequests, DownloadsAsTestsTellWhyTheyWereRefused)
{
    const struct {
        const char* refusal;
        RM_STATUS status;
    } rows[] = {{"1 0 0", 2}, {"ff 0 0 112 c5", 197}, {"ff 0 0 112 0", 1}, {"9 0 0", 1}};
    uint32_t handle = 99;
    for (const auto& row : rows) {
        agent.tell(std::string("refuse 12c ") + row.refusal);
        EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), row.status) << row.refusal;
    }
    agent.tell("normal");
    agent.tell("answer 12c " + hex(bytes("02000000 0a102000 80024000") + zeros(99)));
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), 188u);
    EXPECT_EQ(handle, 99u);
}

// ---- Hosts

TEST_F(SpecialRequests, HostsRegisterAndLeave)
{
    const std::string longest(64, 'h');
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", 0, nullptr, agent.address()), 0u);
    EXPECT_EQ(hex(payload(240)), hex(bytes("000000c9") + zeros(8) + "here" + zeros(60)));
    EXPECT_EQ(RRM_RegisterWithManagementHost((longest + "more").c_str(), 0, nullptr, agent.address()), 0u);
    EXPECT_EQ(agent.ask("hosts"), "here\n" + longest + "\n");
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", 1, nullptr, agent.address()), 0u);
    EXPECT_EQ(agent.ask("hosts"), longest + "\n");

    agent.tell("refuse 460 ff 0 0 112 133");
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", 0, nullptr, agent.address()), 307u);
    agent.tell("refuse 460 1 0 0");
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", 0, nullptr, agent.address()), 2u);
}

TEST_F(SpecialRequests, HostsTellTheirAddresses)
{
    RM_IP_INFO addresses[3] = {};
    uint32_t count = 3;
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), 0u);
    ASSERT_EQ(count, 2u);
    EXPECT_TRUE(OOB_RizIpInfoEqual(&addresses[0], &addresses[1]) == 0);

    RM_IP_INFO untouched{.port = 77};
    count = 1;
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, &untouched, agent.address()), 7u);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(untouched.port, 77);

    for (const char* surplus : {"1", "500", "858993459", "4294967290"}) {
        agent.tell(std::string("surplus ") + surplus);
        count = 3;
        EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), 188u) << surplus;
        EXPECT_EQ(count, 3u);
    }
    EXPECT_EQ(RRM_GetHostIpAddrs(nullptr, nullptr, agent.address()), 0u);
    agent.tell("answer 461 " + hex(bytes("03000000 0a102400 80024000") + zeros(239)));
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), 188u) << "no count";
}
