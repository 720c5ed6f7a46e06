// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "clients/discoveryclient/tests/ClientTest.h"
#include "common/Settings.h"
#include "simulation/testing/TestFolder.h"

namespace {

// Copies a text to a field, which has no terminating NUL if the text fills it.
template <size_t SIZE>
void setText(char (&field)[SIZE], const char* text)
{
    strncpy(field, text, SIZE);
}

TEST(DiscoveryRequests, AreSentToDaemonAndReturnItsReply)
{
    // A request consists of its code and its fields. bytesOf() returns a number or a record as it is in memory.
    CIMCredentials cimHost{};
    setText(cimHost.address, "10.0.0.1");
    cimHost.port = 5988;
    setText(cimHost.password, "secret");
    const HBA_NAME port = {{1, 2, 3, 4, 5, 6, 7, 8}};
    char host[] = "10.0.0.2";
    const std::string hostBytes = bytesOf(int32_t(sizeof host)) + std::string(host, sizeof host);  // length, text
    constexpr uint32_t ITEMS = DISC_UPDATE_ATTRIBUTES | DISC_UPDATE_TARGETS;
    constexpr uint32_t INTERVAL = 30, OOB_INTERVAL = 31;

    constexpr int REPLY = 5;         // the status that the daemon sends
    constexpr int NO_RESULT = 0;     // for functions without a result
    constexpr int CIM_NO_REPLY = 2;  // the functions for CIM hosts did not get a reply, or have not sent the request
    const struct {
        const char* name;
        std::function<int()> function;
        std::string expectedRequest;
        int expectedResult;
        int resultWithoutReply;  // the result if the daemon closes the connection without a reply
    } rows[] = {
        {.name = "HBADisc_StartDiscoveryCycle",
         .function = HBADisc_StartDiscoveryCycle,
         .expectedRequest = bytesOf(ScriptedDaemon::START_CYCLE),
         .expectedResult = REPLY,
         .resultWithoutReply = 0},
        {.name = "HBADisc_ChangeDiscoveryInterval",
         .function =
             [] {
                 HBADisc_ChangeDiscoveryInterval(INTERVAL);
                 return NO_RESULT;
             },
         .expectedRequest = bytesOf(ScriptedDaemon::CHANGE_INTERVAL) + bytesOf(INTERVAL),
         .expectedResult = NO_RESULT,
         .resultWithoutReply = NO_RESULT},
        {.name = "HBADisc_ChangeOOBDiscoveryInterval",
         .function =
             [] {
                 HBADisc_ChangeOOBDiscoveryInterval(OOB_INTERVAL);
                 return NO_RESULT;
             },
         .expectedRequest = bytesOf(ScriptedDaemon::CHANGE_OOB_INTERVAL) + bytesOf(OOB_INTERVAL),
         .expectedResult = NO_RESULT,
         .resultWithoutReply = NO_RESULT},
        {.name = "HBADisc_AddOOBHostA",
         .function = [&] { return HBADisc_AddOOBHostA(host); },
         .expectedRequest = bytesOf(ScriptedDaemon::ADD_OOB_HOST) + hostBytes,
         .expectedResult = REPLY,
         .resultWithoutReply = OOB_HOST_NO_ANSWER},
        {.name = "HBADisc_RemoveOOBHostA",
         .function = [&] { return HBADisc_RemoveOOBHostA(host); },
         .expectedRequest = bytesOf(ScriptedDaemon::REMOVE_OOB_HOST) + hostBytes,
         .expectedResult = REPLY,
         .resultWithoutReply = 0},
        {.name = "HBADisc_AddCimHost",
         .function = [&] { return HBADisc_AddCimHost(&cimHost); },
         .expectedRequest = bytesOf(ScriptedDaemon::ADD_CIM_HOST) + bytesOf(cimHost),
         .expectedResult = REPLY,
         .resultWithoutReply = CIM_NO_REPLY},
        {.name = "HBADisc_RemoveCimHost",
         .function = [&] { return HBADisc_RemoveCimHost(&cimHost); },
         .expectedRequest = bytesOf(ScriptedDaemon::REMOVE_CIM_HOST) + bytesOf(cimHost),
         .expectedResult = REPLY,
         .resultWithoutReply = CIM_NO_REPLY},
        // The daemon never replies to this request, so the result only says that the request has been sent.
        {.name = "HBADisc_DirectedDiscoveryUpdate",
         .function = [&] { return HBADisc_DirectedDiscoveryUpdate(port, ITEMS); },
         .expectedRequest = bytesOf(ScriptedDaemon::DIRECTED_DISCOVERY) + bytesOf(port) + bytesOf(ITEMS),
         .expectedResult = 1,
         .resultWithoutReply = 1},
    };
    ScriptedDaemon daemon;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        daemon.setReplyStatus(REPLY);
        EXPECT_EQ(row.function(), row.expectedResult);
        EXPECT_EQ(daemon.nextRequest(), row.expectedRequest);

        // Now the daemon closes the connection without a reply.
        daemon.setReplyStatus(std::nullopt);
        EXPECT_EQ(row.function(), row.resultWithoutReply);
        EXPECT_EQ(daemon.nextRequest(), row.expectedRequest);
    }
    EXPECT_EQ(HBADisc_AddCimHost(nullptr), CIM_NO_REPLY) << "without a host, no request must be sent";
}

TEST(DiscoveryRequests, DirectedUpdateIsSentAfterRegistration)
{
    // The daemon reports the end of a directed update only to registered clients, so the client must register first. A
    // wrong order would depend on the timing, so the test tries 50 times.
    Callbacks callbacks;
    for (int round = 0; round < 50; ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round);
        ScriptedDaemon daemon;
        ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
        HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_DIRECTED, &callbacks);
        EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate({}, ALL_ITEMS), 1);
        const std::vector<std::string> requests = takeRequestNames(daemon, 2);
        HBADisc_Terminate();
        ASSERT_EQ(requests, (std::vector<std::string>{"REGISTER", "DIRECTED_DISCOVERY"}));
    }
}

TEST(DiscoveryRequests, AreLoggedWithoutPasswords)
{
    // The client logs its requests to the file that the settings name as LOG_PATH.
    constexpr char LOG_FILE[] = "/tmp/client.log", LINK_OF_OTHER_USER[] = "/tmp/foreign";
    constexpr uid_t OTHER_USER = 1234;
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_MODE", "1");
    ScriptedDaemon daemon;

    // The client must not write to a file that another user has selected by a symbolic link.
    ASSERT_EQ(symlink(LOG_FILE, LINK_OF_OTHER_USER), 0);
    ASSERT_EQ(lchown(LINK_OF_OTHER_USER, OTHER_USER, OTHER_USER), 0);
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_PATH", LINK_OF_OTHER_USER);
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    EXPECT_FALSE(std::filesystem::exists(LOG_FILE));

    // The log must contain both requests below and the user name of the CIM host, but not its password.
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_PATH", LOG_FILE);
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    CIMCredentials cimHost{};
    memset(cimHost.userName, 'u', sizeof cimHost.userName);  // without a terminating NUL
    setText(cimHost.password, "secret");
    // The scripted daemon replies to each request with the status 1.
    EXPECT_EQ(HBADisc_AddCimHost(&cimHost), 1);
    HBADisc_ChangeDiscoveryInterval(30);

    const std::string log = readFileContent(LOG_FILE);
    EXPECT_THAT(log, testing::HasSubstr(") HCD: Inside HBADisc_AddCimHost()\n"));
    EXPECT_THAT(log, testing::HasSubstr("user = " + std::string(sizeof cimHost.userName, 'u') + ","));
    EXPECT_THAT(log, testing::ContainsRegex("ChangeDiscoveryInterval: writen on socket [0-9]+ trying to write "
                                            "newInterval = 30 completed\n"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("secret")));
}

TEST(DiscoveryRequests, EachStartReadsLogSettingsAgain)
{
    // Each row changes the log settings. The next call of HBADisc_Startup() must use them.
    const char* const LOG_FILE1 = "/tmp/first.log";
    const char* const LOG_FILE2 = "/tmp/second.log";
    const struct {
        const char *logMode, *logPath;
        std::vector<std::string> expectedLogs;  // the files that are not empty after the start
    } rows[] = {
        {.logMode = "1", .logPath = LOG_FILE1, .expectedLogs = {LOG_FILE1}},
        {.logMode = "1", .logPath = LOG_FILE2, .expectedLogs = {LOG_FILE2}},
        {.logMode = "0", .logPath = LOG_FILE2, .expectedLogs = {}},
        {.logMode = "1", .logPath = LOG_FILE1, .expectedLogs = {LOG_FILE1}},
        {.logMode = "1", .logPath = "/tmp/missing/file.log", .expectedLogs = {}},
    };
    ScriptedDaemon daemon;
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "LOG_MODE " << row.logMode << ", LOG_PATH " << row.logPath);
        replaceKeyValue(DISC_SETTINGS_FILE, "LOG_MODE", row.logMode);
        replaceKeyValue(DISC_SETTINGS_FILE, "LOG_PATH", row.logPath);
        for (const char* log : {LOG_FILE1, LOG_FILE2})
            std::ofstream emptyFile(log);  // empties the log, which may contain lines of the previous row
        ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
        std::vector<std::string> logs;
        for (const char* log : {LOG_FILE1, LOG_FILE2})
            if (!readFileContent(log).empty())
                logs.push_back(log);
        EXPECT_EQ(logs, row.expectedLogs);
    }
}

}  // namespace
