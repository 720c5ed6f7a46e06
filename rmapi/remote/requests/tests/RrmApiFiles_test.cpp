// A file is sent in several requests: first the name of the file, and then its content in fragments.
//
// CTest runs this file on a simulated host: --scenario none --net rrm-files=10.34.0.1
#include <thread>

#include "rmapi/remote/requests/tests/RequestTest.h"

namespace {
class FileTransfer : public RequestTest {
protected:
    FileTransfer() : RequestTest("rrm-files") {}

    // Sends a file of the local repository.
    RM_STATUS sendRepositoryFile(const std::string& localName, const std::string& remoteName = "remote.bin") const
    {
        return RRM_SendSoftwareResource(agent.host(), PORT, remoteName.c_str(), localName.c_str(), nullptr);
    }
};
}  // namespace

TEST_F(FileTransfer, SendsTheWholeFile)
{
    // Sizes of requests. The first request contains the name of the file, and the others contain fragments of its
    // content. After a fragment that fills its request, another one must follow, even an empty one.
    constexpr size_t NAME = 180, EMPTY_FRAGMENT = 136, FULL_FRAGMENT = 9216;
    constexpr size_t FRAGMENT_DATA = FULL_FRAGMENT - EMPTY_FRAGMENT;
    const struct {
        size_t fileSize;
        std::vector<size_t> requestSizes;
    } rows[] = {
        {3 * FRAGMENT_DATA + 3480, {NAME, FULL_FRAGMENT, FULL_FRAGMENT, FULL_FRAGMENT, EMPTY_FRAGMENT + 3480}},
        {FRAGMENT_DATA, {NAME, FULL_FRAGMENT, EMPTY_FRAGMENT}},
        {100, {NAME, EMPTY_FRAGMENT + 100}},
        {0, {NAME, EMPTY_FRAGMENT}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "a file of " << row.fileSize << " bytes");
        std::string content(row.fileSize, 0);
        for (size_t i = 0; i < content.size(); ++i)
            content[i] = char(i * 7 + i / 251);  // different bytes in each fragment
        agent.replyNormally();
        EXPECT_EQ(sendFile(content), RM_STATUS_OK);
        EXPECT_EQ(agent.query("file remote.bin"), content);
        std::vector<size_t> sizes;
        for (const std::string& request : agent.receivedRequests())
            sizes.push_back(request.size());
        EXPECT_EQ(sizes, row.requestSizes);
    }
}

// A fragment does not say to which file it belongs. So threads must not send their fragments at the same time.
TEST_F(FileTransfer, SendsFilesToTheSameHostOneAfterAnother)
{
    // Four threads send a file each. The content of a file consists of the first letter of its name, so a mixture of
    // two files would show.
    const std::vector<std::string> names = {"first", "second", "third", "fourth"};
    const auto makeContent = [](const std::string& name) { return std::string(30 * 1024, name[0]); };
    std::vector<std::jthread> threads;
    for (const std::string& name : names)
        threads.emplace_back([&] {
            EXPECT_TRUE(replaceFile((clientRepository + name).c_str(), makeContent(name)));
            EXPECT_EQ(sendRepositoryFile(name, name), RM_STATUS_OK);
        });
    threads.clear();  // waits for the threads
    for (const std::string& name : names)
        EXPECT_TRUE(agent.query("file " + name) == makeContent(name)) << name << " has a wrong content";
}

TEST_F(FileTransfer, SendsRequestsInTheAgreedFormat)
{
    // A short file is sent in two requests: one with its name on the remote host (remote.bin), and one with its
    // content.
    EXPECT_EQ(sendFile("content"), RM_STATUS_OK);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    const std::string &nameRequest = received[0], &fragmentRequest = received[1];

    // The request with the name. The flags, the number and the unused bytes are 0.
    const std::string unused = formatZeros(12);
    EXPECT_EQ(formatHex(nameRequest.substr(CT_GS3_HEADER_SIZE)),
              PAYLOAD_MARK + formatWord(0) + formatWord(0) + unused + formatHex(PORT) + formatFileName("remote.bin"));

    // The only fragment: flags, its number, unused bytes, the port, and the content. Zeros fill the last word.
    constexpr uint32_t FRAGMENT = 1, LAST_FRAGMENT = 2, FIRST_NUMBER = 1;
    EXPECT_EQ(formatHex(fragmentRequest.substr(CT_GS3_HEADER_SIZE)),
              PAYLOAD_MARK + formatWord(FRAGMENT | LAST_FRAGMENT) + formatWord(FIRST_NUMBER) + unused +
                  formatHex(PORT) + formatTextField("content", 8));
}

TEST_F(FileTransfer, StopsAfterTheFirstRefusal)
{
    // A transfer of this file would need four requests: one for its name, and three for its content.
    const std::string contentOfThreeFragments(20000, 'x');

    // The agent refuses the name. No fragment is sent.
    agent.refuse(opcodes::SEND_FILE, RM_STATUS_ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(sendFile(contentOfThreeFragments), RM_STATUS_ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);

    // The agent accepts the name without creating the file. So it cannot write the first fragment, and no other
    // fragment is sent. The second order limits the prepared reply to one request.
    agent.replyNormally();
    agent.sendOrder(formatReplyOrder(opcodes::SEND_FILE, {.payload = formatZeros(4)}));
    agent.sendOrder(formatLimitOrder(opcodes::SEND_FILE, 1));
    EXPECT_EQ(sendFile(contentOfThreeFragments), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_EQ(agent.receivedRequests().size(), 2u);

    // The local file cannot be opened: it does not exist, or its path is too long.
    EXPECT_EQ(sendRepositoryFile("no such file"), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(sendRepositoryFile(std::string(300, 'x')), RM_STATUS_ERROR_OPENING_RESOURCE);
}

TEST_F(FileTransfer, SendsOnlyFilesThatTheCallerMayRead)
{
    // The repository contains a pipe, a link that belongs to root, and a link that another user has created. Both links
    // lead to a file that only root may read.
    const std::string repository = clientRepository, secret = "/etc/secret";
    constexpr uid_t OTHER_USER = 1234;
    ASSERT_TRUE(replaceFile(secret.c_str(), "passwords...", 0600));
    ASSERT_EQ(mkfifo((repository + "pipe").c_str(), 0666), 0);
    for (const char* link : {"link-of-root", "link-of-user"})
        ASSERT_EQ(symlink(secret.c_str(), (repository + link).c_str()), 0);
    ASSERT_EQ(lchown((repository + "link-of-user").c_str(), OTHER_USER, OTHER_USER), 0);

    // A directory, the pipe and the link of the other user are not sent.
    for (const char* name : {".", "pipe", "link-of-user"})
        EXPECT_EQ(sendRepositoryFile(name), RM_STATUS_ERROR_OPENING_RESOURCE) << name;
    EXPECT_TRUE(agent.receivedRequests().empty());

    // The test runs as root, who may read the secret file. The function follows a link of root, because no other user
    // can have created this link.
    EXPECT_EQ(sendRepositoryFile("link-of-root"), RM_STATUS_OK);
    EXPECT_EQ(agent.query("file remote.bin"), "passwords...");
}
