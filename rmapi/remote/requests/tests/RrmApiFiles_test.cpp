// run: simhost --scenario none --net rrm-files=10.34.0.1
#include <thread>

#include "rmapi/remote/requests/tests/RequestTest.h"

namespace {
class FileTransfer : public RequestTest {
protected:
    FileTransfer() : RequestTest("rrm-files") {}
};
}  // namespace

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
        agent.sendOrder("normal");
        EXPECT_EQ(sendFile(content), 0u);
        EXPECT_EQ(agent.query("file remote.bin"), content);
        std::vector<size_t> sizes;
        for (const std::string& request : agent.receivedRequests())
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
        EXPECT_TRUE(agent.query("file " + name) == contentOf(name)) << name;
}

TEST_F(FileTransfer, TravelsInTheLayoutThatHostsAgreedOn)
{
    EXPECT_EQ(sendFile("content"), 0u);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(formatHex(received[0].substr(104)), formatHex(parseHex("000000c9") + zeros(20) + parseHex("100002d0f0010203 0000002b") +
                                                zeros(28) + "remote.bin" + zeros(2)));
    EXPECT_EQ(formatHex(received[1].substr(104)),
              formatHex(parseHex("000000c9 00000003 00000001") + zeros(12) + parseHex("100002d0f0010203") + "content" + zeros(1)));
}

TEST_F(FileTransfer, EndsWithTheFirstRefusal)
{
    const std::string content(20000, 'x');
    agent.sendOrder("refuse 133 ff 0 b2");
    EXPECT_EQ(sendFile(content), 178u);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);

    // The name is taken, the first fragment is not.
    agent.sendOrder("normal");
    agent.sendOrder("answer 133 " + formatHex(parseHex("02000000 0a102000 80024000") + zeros(96)));
    agent.sendOrder("times 133 1");
    EXPECT_EQ(sendFile(content), 179u);
    EXPECT_EQ(agent.receivedRequests().size(), 2u);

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
    EXPECT_TRUE(agent.receivedRequests().empty());
    EXPECT_EQ(RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", "link", nullptr), 0u);
    EXPECT_EQ(agent.query("file remote.bin"), "passwords...");
}
