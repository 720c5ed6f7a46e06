// run: simhost
// run: threads
#include <gmock/gmock.h>

#include <functional>

#include "clients/scanclient/tests/ClientTest.h"
#include "common/Settings.h"
#include "platform/testing/TestFolder.h"

namespace {

template <size_t SIZE>
void setText(char (&field)[SIZE], const char* text)
{
    strncpy(field, text, SIZE);
}

struct Case {
    const char* name;
    std::function<int()> call;
    std::string sent;
    int result;      // the daemon answers 5
    int unanswered;  // it closes instead
};

TEST(DiscoveryRequests, ReachTheDaemonAndReturnItsAnswer)
{
    CIMCredentials cim{};
    setText(cim.address, "10.0.0.1");
    cim.port = 5988;
    setText(cim.password, "secret");
    const HBA_NAME port = {{1, 2, 3, 4, 5, 6, 7, 8}};
    char host[] = "10.0.0.2";
    const std::string hostBytes = bytesOf(9) + std::string("10.0.0.2\0", 9);
    const auto nothing = [](auto call) {
        call();
        return 0;
    };
    const Case cases[] = {
        {"cycle", [] { return HBADisc_StartDiscoveryCycle(); }, bytesOf(2), 5, 0},
        {"interval", [&] { return nothing([] { HBADisc_ChangeDiscoveryInterval(30); }); }, bytesOf(5) + bytesOf(30), 0,
         0},
        {"oob interval", [&] { return nothing([] { HBADisc_ChangeOOBDiscoveryInterval(31); }); },
         bytesOf(6) + bytesOf(31), 0, 0},
        {"add host", [&] { return HBADisc_AddOOBHostA(host); }, bytesOf(7) + hostBytes, 5, 2},
        {"remove host", [&] { return HBADisc_RemoveOOBHostA(host); }, bytesOf(8) + hostBytes, 5, 0},
        {"add CIM host", [&] { return HBADisc_AddCimHost(&cim); }, bytesOf(11) + bytesOf(cim), 5, 2},
        {"remove CIM host", [&] { return HBADisc_RemoveCimHost(&cim); }, bytesOf(12) + bytesOf(cim), 5, 2},
        {"directed", [&] { return HBADisc_DirectedDiscoveryUpdate(port, 3); }, bytesOf(13) + bytesOf(port) + bytesOf(3),
         1, 1},
    };
    ScriptedDaemon daemon;
    for (const Case& row : cases) {
        SCOPED_TRACE(row.name);
        daemon.setAnswer(5);
        EXPECT_EQ(row.call(), row.result);
        EXPECT_EQ(daemon.nextRequest(), row.sent);
        daemon.setAnswer(std::nullopt);
        EXPECT_EQ(row.call(), row.unanswered);
        EXPECT_EQ(daemon.nextRequest(), row.sent);
    }
    EXPECT_EQ(HBADisc_AddCimHost(nullptr), 2);
}

// Or the daemon would have nobody to tell the outcome.
TEST(DiscoveryRequests, DirectedUpdateComesAfterARegistrationUnderWay)
{
    Callbacks callbacks;
    for (int round = 0; round < 50; ++round) {
        ScriptedDaemon daemon;
        ASSERT_TRUE(HBADisc_Startup(0));
        HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_DIRECTED, &callbacks);
        EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate({}, 0), 1);
        std::string codes;
        for (int request = 0; request < 2; ++request)
            codes += daemon.nextRequest().substr(0, 4);
        HBADisc_Terminate();
        ASSERT_EQ(codes, bytesOf(3) + bytesOf(13)) << round;
    }
}

TEST(DiscoveryRequests, AreLoggedWithoutPasswords)
{
    constexpr char LOG[] = "/tmp/client.log";
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_MODE", "1");
    ScriptedDaemon daemon;
    ASSERT_EQ(symlink(LOG, "/tmp/foreign"), 0);
    ASSERT_EQ(lchown("/tmp/foreign", 1234, 1234), 0);
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_PATH", "/tmp/foreign");
    ASSERT_TRUE(HBADisc_Startup(0));
    EXPECT_FALSE(std::filesystem::exists(LOG)) << "a link of somebody else was followed";
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_PATH", LOG);
    ASSERT_TRUE(HBADisc_Startup(0));
    CIMCredentials cim{};
    memset(cim.userName, 'u', sizeof cim.userName);
    setText(cim.password, "secret");
    EXPECT_EQ(HBADisc_AddCimHost(&cim), 1);
    HBADisc_ChangeDiscoveryInterval(30);

    const std::string log = contentOf(LOG);
    EXPECT_THAT(log, testing::HasSubstr(") HCD: Inside HBADisc_AddCimHost()\n"));
    EXPECT_THAT(log, testing::HasSubstr("user = " + std::string(64, 'u') + ","));
    EXPECT_THAT(log, testing::ContainsRegex("ChangeDiscoveryInterval: writen on socket [0-9]+ trying to write "
                                            "newInterval = 30 completed\n"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("secret")));
}

TEST(DiscoveryRequests, AreLoggedAsTheSettingsSayAtEachStart)
{
    const struct {
        const char *mode, *path;
        std::vector<std::string> written;
    } starts[] = {{"1", "/tmp/first.log", {"/tmp/first.log"}},
                  {"1", "/tmp/second.log", {"/tmp/second.log"}},
                  {"0", "/tmp/second.log", {}},
                  {"1", "/tmp/first.log", {"/tmp/first.log"}},
                  {"1", "/tmp/missing/file.log", {}}};
    ScriptedDaemon daemon;
    for (const auto& start : starts) {
        SCOPED_TRACE(testing::Message() << start.mode << ' ' << start.path);
        replaceKeyValue(DISC_SETTINGS_FILE, "LOG_MODE", start.mode);
        replaceKeyValue(DISC_SETTINGS_FILE, "LOG_PATH", start.path);
        std::ofstream("/tmp/first.log"), std::ofstream("/tmp/second.log");
        ASSERT_TRUE(HBADisc_Startup(0));
        std::vector<std::string> written;
        for (const char* log : {"/tmp/first.log", "/tmp/second.log"})
            if (!contentOf(log).empty())
                written.push_back(log);
        EXPECT_EQ(written, start.written);
    }
}

}  // namespace
