// run: simhost --scenario none --net rrm-files=10.34.0.1
#include <thread>

#include "rmapi/remote/requests/tests/RequestTest.h"

namespace {
class FileTransfer : public RequestTest {
protected:
    FileTransfer() : RequestTest("rrm-files") {}
};
}  // namespace

TEST_F(FileTransfer, SendsTheWholeFile)
{
    const struct {
        size_t size;
        std::vector<size_t> requests;  // the sizes of all requests, including their headers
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
        EXPECT_EQ(sendFile(content), RM_STATUS_OK);
        EXPECT_EQ(agent.query("file remote.bin"), content);
        std::vector<size_t> sizes;
        for (const std::string& request : agent.receivedRequests())
            sizes.push_back(request.size());
        EXPECT_EQ(sizes, row.requests);
    }
}

TEST_F(FileTransfer, SendsFilesToTheSameHostOneAfterAnother)
{
    const std::vector<std::string> names = {"first", "second", "third", "fourth"};
    const auto makeContent = [](const std::string& name) { return std::string(30 * 1024, name[0]); };
    std::vector<std::jthread> threads;
    for (const std::string& name : names)
        threads.emplace_back([&] {
            EXPECT_TRUE(replaceFile((clientRepository + name).c_str(), makeContent(name)));
            EXPECT_EQ(RRM_SendSoftwareResource(agent.host(), PORT, name.c_str(), name.c_str(), nullptr), RM_STATUS_OK);
        });
    threads.clear();  // waits for the threads
    for (const std::string& name : names)
        EXPECT_TRUE(agent.query("file " + name) == makeContent(name)) << name;
}

TEST_F(FileTransfer, SendsRequestsInTheAgreedFormat)
{
    EXPECT_EQ(sendFile("content"), RM_STATUS_OK);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(formatHex(received[0].substr(CT_GS3_HEADER_SIZE)),
              formatHex(parseHex("000000c9") + zeros(20) + parseHex("100002d0f0010203 0000002b") + zeros(28) +
                        "remote.bin" + zeros(2)));
    EXPECT_EQ(formatHex(received[1].substr(CT_GS3_HEADER_SIZE)),
              formatHex(parseHex("000000c9 00000003 00000001") + zeros(12) + parseHex("100002d0f0010203") + "content" +
                        zeros(1)));
}

TEST_F(FileTransfer, StopsAfterTheFirstRefusal)
{
    const std::string content(20000, 'x');

    // The agent refuses the name with the vendor byte 0xB2.
    agent.sendOrder("refuse 133 ff 0 b2");
    EXPECT_EQ(sendFile(content), RM_STATUS_ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);

    // The agent accepts the name without creating the file, so it cannot write the first fragment.
    agent.sendOrder("normal");
    agent.sendOrder("answer 133 " + formatHex(parseHex("02000000 0a102000 80024000") + zeros(96)));
    agent.sendOrder("times 133 1");
    EXPECT_EQ(sendFile(content), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_EQ(agent.receivedRequests().size(), 2u);

    // The local file does not exist, or its path is too long.
    EXPECT_EQ(RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", "no such file", nullptr),
              RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", std::string(300, 'x').c_str(), nullptr),
              RM_STATUS_ERROR_OPENING_RESOURCE);
}

TEST_F(FileTransfer, SendsOnlyFilesThatTheCallerMayRead)
{
    // The repository contains a pipe, a link that belongs to root, and a link that another user has created.
    const std::string repository = clientRepository, secret = "/etc/secret";
    ASSERT_TRUE(replaceFile(secret.c_str(), "passwords...", 0600));
    ASSERT_EQ(mkfifo((repository + "pipe").c_str(), 0666), 0);
    for (const char* link : {"link", "planted"})
        ASSERT_EQ(symlink(secret.c_str(), (repository + link).c_str()), 0);
    ASSERT_EQ(lchown((repository + "planted").c_str(), 1234, 1234), 0);

    // Only the link of root is followed.
    for (const char* name : {".", "pipe", "planted"})
        EXPECT_EQ(RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", name, nullptr),
                  RM_STATUS_ERROR_OPENING_RESOURCE)
            << name;
    EXPECT_TRUE(agent.receivedRequests().empty());
    EXPECT_EQ(RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", "link", nullptr), RM_STATUS_OK);
    EXPECT_EQ(agent.query("file remote.bin"), "passwords...");
}
