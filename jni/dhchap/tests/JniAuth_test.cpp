// run: simhost --scenario storage.scn --net javaauth=10.72.0.1 --speed 10
#include <gmock/gmock.h>

#include <chrono>

#include "RmDhchap.h"
#include "common/HexText.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/remote/requests/storage/RrmApiDhchap.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/Sweep.h"
#include "simulation/testing/TestAccounts.h"
#include "simulation/testing/TestAgent.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr char RIGHT[] = "secret-of-the-port", WRONG[] = "secret-of-another-port";
constexpr int TEXT = 1, DIGITS = 2, NONE = 3;

HBA_NAME entity(int number)
{
    return {{0x20, 0, 0, 0xA5, 0, 0, 0, uint8_t(number)}};
}

class Dhchap : public LoadedJavaTest {
protected:
    Java entry(int number, const char* groups = "54") const
    {
        return createObject("AuthenticateEntry")
            .set("localEntityWwn", name)
            .set("remoteEntityWwn", entity(number))
            .set("timeout", 300 + number)
            .set("mode", DHCHAP_ENABLED)
            .set("reauthInterval", 1000 + number)
            .set("dhPriority", groups);
    }
    Java withSecret(const std::string& side, int type, int length, const Java& characters) const
    {
        const Java made = entry(1).set("newLocalSecretType", NONE);
        const auto set = [&](const char* what, const Java& value) {
            made.set(("new" + side + "Secret" + what).c_str(), value);
        };
        set("Type", type), set("Len", length), set("Bytes", characters);
        return made;
    }

    Java set(const JavaList& entries) const
    {
        return callNative("JniSetAuthenticationCfgV2", {LOCAL_HOST, name, entries});
    }
    Java setSecret(const Java& from) const
    {
        return callNative("JniSetAuthenticationSecret", {LOCAL_HOST, name, JavaList{from}, 0});
    }
    Java read(int status = 0, int selector = 0, const Java& local = nullptr, const Java& remote = nullptr) const
    {
        const Java entries = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetAuthenticationCfgV2", {LOCAL_HOST, name, local, remote, entries, true, selector}),
                  status);
        return entries;
    }
    Java secrets(int status = 0) const
    {
        const Java second = entry(1);
        EXPECT_EQ(callNative("JniGetAuthenticationSecret", {LOCAL_HOST, name, JavaList{entry(2), second}, 1, true}),
                  status);
        return second.lastArguments("setAuthenticateEntrySecrets");
    }

    // As the API has them, from the time-out on.
    std::vector<std::string> held() const
    {
        const auto list = makeEntryList(&_RM_DHCHAP_CONFIG_LIST::count, 16);
        RM_GetAuthenticationConfigV2(LOCAL_HOST, name, list.get(), 0);
        std::vector<std::string> entries;
        for (const _RM_DHCHAP_CONFIG_V2& each : std::span(list->entries, list->count))
            entries.push_back(hexText(&each.timeout, 24));
        return entries;
    }
    std::string heldSecrets() const
    {
        _RM_DHCHAP_SECRETS_V2 both{name, entity(1)};
        RM_GetAuthenticationSecret(LOCAL_HOST, name, &both, 0);
        return hexText(both.localSecret.value, both.localSecret.length) + "/" +
               hexText(both.remoteSecret.value, both.remoteSecret.length);
    }

    static bool takesThreeSeconds(const std::function<void()>& call)
    {
        const auto begin = std::chrono::steady_clock::now();
        call();
        return std::chrono::steady_clock::now() - begin >= std::chrono::seconds(3);
    }

    const HBA_NAME name = wwpnOf(port(0xE200));
    const JavaList NO_SECRETS = {0, NONE, "", 0, NONE, ""};
};

}  // namespace

// ---- Entries

TEST_F(Dhchap, ThreeEntriesOfWhichTheDriverRefusesOne)
{
    const JavaList three = {entry(1).set("bidirectional", true).set("hashPriority", true), entry(2).set("mode", 9),
                            entry(3, "3").set("mode", DHCHAP_PASSIVE).set("reauthenticate", false)};
    const auto statuses = [&] { return JavaList{three[0]["status"], three[1]["status"], three[2]["status"]}; };
    EXPECT_EQ(set(three), 93);
    EXPECT_THAT(statuses(), ElementsAre(0, 74, 0));
    EXPECT_THAT(held(), ElementsAre("2d010201"
                                    "01000000"
                                    "01020000"
                                    "0504000000000000"
                                    "e9030000",
                                    "2f010300"
                                    "01000000"
                                    "02010000"
                                    "0300000000000000"
                                    "00000000"));

    const Java all = read();
    ASSERT_EQ(all.size(), 2);
    EXPECT_EQ(all[0].lastArguments("setAuthenticateEntry"),
              (JavaList{name, entity(1), 301, 2, true, 1, true, "54", 1001, 0}));
    EXPECT_EQ(all[1].lastArguments("setAuthenticateEntry"),
              (JavaList{name, entity(3), 303, 3, false, 1, false, "3", 0, 0}));
    EXPECT_EQ(read(0, DHCHAP_OF_PORT, name).size(), 2);
    EXPECT_EQ(read(0, DHCHAP_OF_PAIR, name, entity(3))[0]["timeout"], 303);

    EXPECT_EQ(callNative("JniDeleteAuthenticationCfgV2", {LOCAL_HOST, name, three, true}), 1);
    EXPECT_EQ(held().size(), 2u);
    EXPECT_EQ(callNative("JniDeleteAuthenticationCfgV2", {LOCAL_HOST, name, three, false}), 93);
    EXPECT_THAT(statuses(), ElementsAre(0, 70, 0));
    EXPECT_THAT(held(), ElementsAre());
}

TEST_F(Dhchap, AReadWithoutEntriesGivesOneWithItsStatus)
{
    EXPECT_EQ(read(70)[0].lastArguments("setStatus"), JavaList{0});
    const Java entries = createObject("ArrayList");
    EXPECT_EQ(callNative("JniGetAuthenticationCfgV2",
                         {LOCAL_HOST, entity(9), name, entity(1), entries, false, DHCHAP_OF_PAIR}),
              122);
    ASSERT_EQ(entries.size(), 1);
    EXPECT_THAT((JavaList{entries[0]["localEntity"], entries[0]["remoteEntity"], entries[0]["status"]}),
                ElementsAre(name, entity(1), 122));

    const JavaList tooMany(100, entry(1));
    EXPECT_EQ(set(tooMany), 653);
    EXPECT_EQ(tooMany[0].lastArguments("setStatus"), nullptr);
}

TEST_F(Dhchap, TheOrderOfTheGroups)
{
    const struct {
        const char *given, *held, *shown;
    } CASES[] = {{"52", "0502000000000000", "52"},
                 {"5x3", "0500030000000000", "5"},
                 {"1623", "0100020300000000", "1"},
                 {"123451", "0102030405010000", "123451"},
                 {"default", "0504030201000000", "54321"}};
    for (const auto& one : CASES) {
        SCOPED_TRACE(one.given);
        ASSERT_EQ(set({entry(1, one.given)}), 0);
        EXPECT_EQ(held().at(0).substr(24, 16), one.held);
        EXPECT_EQ(read()[0]["dhPriority"], one.shown);
    }
}

TEST_F(Dhchap, TheConfigurationIsSavedAndRemovedAsAWhole)
{
    ASSERT_EQ(set({entry(1)}), 0);
    sim::resetCallCounts();
    EXPECT_EQ(callNative("JniPersistAuthConfig", {LOCAL_HOST, name}), 0);
    EXPECT_EQ(sim::callCount(-1, "KDL_PersistAuthConfig"), 1u);
    EXPECT_EQ(callNative("JniDeleteAuthenticationCfgObj", {LOCAL_HOST, name}), 0);
    EXPECT_THAT(held(), ElementsAre());
}

// ---- Secrets

TEST_F(Dhchap, ASecretForEachSide)
{
    EXPECT_EQ(secrets(70), NO_SECRETS);
    ASSERT_EQ(set({entry(1)}), 0);
    EXPECT_EQ(setSecret(withSecret("Local", TEXT, 12, "abcdefghijkl and more")), 0);
    EXPECT_EQ(secrets(), (JavaList{12, TEXT, "abcdefghijkl", 0, NONE, ""}));
    EXPECT_EQ(setSecret(withSecret("Remote", DIGITS, 12, "00FFa1B2c3D4e5F607182900")), 0);
    EXPECT_EQ(heldSecrets(), "6162636465666768696a6b6c/00ffa1b2c3d4e5f607182900");
    EXPECT_EQ(secrets(), (JavaList{12, TEXT, "abcdefghijkl", 12, DIGITS, "00ffa1b2c3d4e5f607182900"}));

    const std::string longest(128, 'x'), mostDigits(256, 'e');
    EXPECT_EQ(setSecret(withSecret("Local", DIGITS, 128, mostDigits)), 0);
    EXPECT_EQ(setSecret(withSecret("Remote", TEXT, 128, longest)), 0);
    EXPECT_EQ(secrets(), (JavaList{128, DIGITS, mostDigits, 128, TEXT, longest}));

    for (const int index : {-1, 1})
        EXPECT_EQ(callNative("JniGetAuthenticationSecret", {LOCAL_HOST, name, JavaList{entry(1)}, index, true}), 1);
}

TEST_F(Dhchap, SecretsThatAreRefused)
{
    const struct {
        int type, length;
        std::string characters;
        bool isSlow;
    } CASES[] = {{TEXT, 129, std::string(129, 'x'), false},
                 {TEXT, -1, RIGHT, false},
                 {TEXT, 65548, RIGHT, false},
                 {65537, 12, RIGHT, false},
                 {TEXT, 11, RIGHT, true},
                 {DIGITS, 12, "00112233445566778899aa-1", true}};
    for (const auto& one : CASES) {
        SCOPED_TRACE(std::to_string(one.length) + " of " + one.characters);
        const JavaList calls[] = {
            {LOCAL_HOST, name, JavaList{withSecret("Local", one.type, one.length, one.characters)}, 0},
            {LOCAL_HOST, name, entity(1), one.type, one.length, one.characters}};
        const auto tries = [&](const char* setter, const JavaList& arguments, int refusal) {
            const auto call = [&] { EXPECT_EQ(callNative(setter, arguments), refusal); };
            bool isSlow = takesThreeSeconds(call);
            for (int again = 0; isSlow && !one.isSlow && again < 10; ++again)  // the machine may be busy
                isSlow = takesThreeSeconds(call);
            EXPECT_EQ(isSlow, one.isSlow) << setter;
        };
        tries("JniSetAuthenticationSecret", calls[0], 73);
        tries("JniDeleteAuthenticationCfg", calls[1], 71);
    }
    EXPECT_EQ(setSecret(withSecret("Local", TEXT, 12, std::vector<uint8_t>(12))), 73) << "it ends at its first zero";
    EXPECT_EQ(setSecret(withSecret("Local", DIGITS, 12, RIGHT)), 1003) << "18 digits for 12 bytes";
    EXPECT_EQ(setSecret(withSecret("Remote", NONE, 12, RIGHT)), 73);
    EXPECT_EQ(heldSecrets(), "/");
}

// ---- The state

TEST_F(Dhchap, OnlyTheRightSecretAuthenticatesAndNoneIsTraced)
{
    ASSERT_EQ(set({entry(1)}), 0);
    callNative("JniSetJniDebugMode", {1});
    testing::internal::CaptureStdout();
    const auto stateWith = [&](const std::string& secret, bool zeroLocal = false, int status = 0) {
        const Java pair = withSecret("Local", TEXT, int(secret.size()), secret);
        EXPECT_EQ(setSecret(pair), 0);
        EXPECT_EQ(secrets()[2], secret);
        EXPECT_EQ(callNative("JniInitiateAuthentication", {LOCAL_HOST, name, entity(1)}), 0);
        EXPECT_EQ(callNative("JniGetAuthState", {LOCAL_HOST, name, zeroLocal, JavaList{pair}, 0}), status);
        return pair.lastArguments("setAuthenticateEntryState");
    };
    const Java refused = stateWith(WRONG), accepted = stateWith(RIGHT);
    _RM_DHCHAP_STATE now{name, entity(1)};
    EXPECT_EQ(RM_GetAuthenticationState(LOCAL_HOST, name, &now), 0u);
    const Java ofNobody = stateWith(RIGHT, true, 70);
    const std::string printed = testing::internal::GetCapturedStdout();
    callNative("JniSetJniDebugMode", {0});

    EXPECT_EQ(refused[0], DHCHAP_FAILED);
    EXPECT_NE(refused[1], 0);
    EXPECT_EQ(accepted, (JavaList{DHCHAP_AUTHENTICATED, 0, now.details[0], now.details[1], now.details[2], 1, 0,
                                  accepted[7], 1001 * 60}));
    EXPECT_EQ(ofNobody[0], DHCHAP_INACTIVE);
    EXPECT_THAT(printed, testing::AllOf(HasSubstr("JniGetAuthState()"), Not(HasSubstr("secret-of"))));
}

TEST_F(Dhchap, AnotherHostTellsItsState)
{
    const sim::TestAgent agent("javaauth=10.72.0.2", "", "storage_2.scn");
    HBA_NAME there = name;
    there.wwn[5] = 0x20;
    const _RM_DHCHAP_CONFIG config{there, entity(1), 45, DHCHAP_ENABLED, 0, {1}, {1, 2}, {5}, 7};
    const _RM_DHCHAP_SECRET none{0, NONE};
    _RM_DHCHAP_PASSWORD password{there, entity(1), none, none, none, none};
    ASSERT_EQ(RRM_SetAuthenticationConfig(agent.host(), there, &config, &none), 0u);
    for (const auto& [text, state] : {std::pair{WRONG, DHCHAP_FAILED}, {RIGHT, DHCHAP_AUTHENTICATED}}) {
        password.currentLocal = password.newLocal;
        password.newLocal = {uint16_t(strlen(text)), TEXT};
        std::copy_n(text, strlen(text), password.newLocal.value);
        ASSERT_EQ(RRM_SetAuthenticationPassWord(agent.host(), there, &password), 0u);
        ASSERT_EQ(RRM_InitiateAuthentication(agent.host(), there, entity(1)), 0u);
        const Java pair = entry(1).set("localEntityWwn", there);
        EXPECT_EQ(callNative("JniGetAuthState", {agent.host(), there, false, JavaList{pair}, 0}), 0);
        EXPECT_EQ(pair["authState"], state);
    }
}

// ---- Failures

TEST_F(Dhchap, NoFailurePassesForAChange)
{
    const std::function<Java()> changes[] = {
        [&] {
            return set({entry(2), entry(3)});
        },
        [&] { return setSecret(withSecret("Remote", TEXT, 12, RIGHT)); },
        [&] {
            return callNative("JniDeleteAuthenticationCfgV2", {LOCAL_HOST, name, JavaList{entry(1)}, false});
        },
        [&] {
            return callNative("JniDeleteAuthenticationCfgObj", {LOCAL_HOST, name});
        }};
    const auto configuration = [&] { return testing::PrintToString(held()) + heldSecrets(); };
    const auto prepare = [&] {
        store().reset();
        EXPECT_EQ(set({entry(1)}), 0);
    };
    for (const auto& change : changes) {
        prepare();
        const std::string before = configuration();
        bool wasSent = false;  // the statuses go back to the entries afterwards
        const auto unchanged = [&](const std::string& call, const Java& result) {
            EXPECT_EQ(result, 1002) << call;
            const std::vector<std::string> calls = callsIntoJava();
            wasSent |= std::ranges::count(calls, "AuthenticateEntry.getDhPriority") == 2 &&
                       call != "AuthenticateEntry.getDhPriority";
            EXPECT_TRUE(wasSent || configuration() == before) << call;
        };
        EXPECT_EQ(runWithEachCallFailing(change, unchanged), 0);
        const std::string after = configuration();
        ASSERT_NE(before, after);
        sim::testWithEachCallFailing(
            {.prepare = prepare,
             .operation = [&] { return uint32_t(change().number()); },
             .check =
                 [&](const sim::Outcome& outcome) {
                     EXPECT_EQ(outcome.status == 0, configuration() == after);
                     EXPECT_EQ(set({entry(4)}), 0);
                 },
             .filter = [](const sim::Call& call) { return call.name.find("Auth") != std::string::npos; }});
    }
}

TEST_F(Dhchap, AFailedReadIsNotTakenForAPortWithoutEntries)
{
    ASSERT_EQ(set({entry(1)}), 0);
    sim::injectFault({.call = "KDL_GetAuthConfigV2", .result = 1});
    EXPECT_THAT(callNative("JniGetAuthenticationCfgV2",
                           {LOCAL_HOST, name, nullptr, nullptr, createObject("ArrayList"), true, 0})
                    .number(),
                Not(testing::AnyOf(0, 70)));
}

TEST_F(Dhchap, AFailedStartOrSaveIsReported)
{
    ASSERT_EQ(set({entry(1)}), 0);
    ASSERT_EQ(setSecret(withSecret("Local", TEXT, 12, RIGHT)), 0);
    const std::pair<const char*, JavaList> CALLS[] = {{"JniInitiateAuthentication", {LOCAL_HOST, name, entity(1)}},
                                                      {"JniPersistAuthConfig", {LOCAL_HOST, name}}};
    for (const auto& each : CALLS) {
        const auto call = [&] { return uint32_t(callNative(each.first, each.second).number()); };
        sim::testWithEachCallFailing(
            {.prepare = [] {},  // the entry and its secret stay
             .operation = call,
             .check =
                 [&](const sim::Outcome& outcome) {
                     EXPECT_NE(outcome.status, 0u);
                     EXPECT_EQ(call(), 0u);
                 },
             .filter = [](const sim::Call& made) { return made.name.find("Auth") != std::string::npos; }});
    }
}

// No port offers the first version: 86 is its best.
TEST_F(Dhchap, TheOtherChangesEndAtAGetterThatThrows)
{
    ASSERT_EQ(set({entry(1)}), 0);
    ASSERT_EQ(setSecret(withSecret("Local", TEXT, 12, RIGHT)), 0);
    const struct {
        const char* name;
        JavaList arguments;
        int status;
    } CALLS[] = {
        {"JniInitiateAuthentication", {LOCAL_HOST, name, entity(1)}, 0},
        {"JniPersistAuthConfig", {LOCAL_HOST, name}, 0},
        {"JniSetAuthenticationCfg",
         {LOCAL_HOST, name, entity(1), 2, 1, 45, 1, 300, 2, "54", false, TEXT, 12, RIGHT},
         86},
        {"JniDeleteAuthenticationCfg", {LOCAL_HOST, name, entity(1), TEXT, 12, RIGHT}, 86},
        {"JniSetAuthenPassWord", {LOCAL_HOST, name, entity(1), RIGHT, 12, TEXT, nullptr, 0, NONE, 0}, 86},
    };
    for (const auto& each : CALLS) {
        SCOPED_TRACE(each.name);
        sim::resetCallCounts();
        const auto check = [](const std::string& call, const Java& result) {
            EXPECT_EQ(result, 1002) << call;
            EXPECT_EQ(sim::callCount(-1), 0u) << call;
        };
        EXPECT_EQ(runWithEachCallFailing([&] { return callNative(each.name, each.arguments); }, check), each.status);
    }
}

// No port offers it, so 86 shows that all arguments were taken.
TEST_F(Dhchap, TheFirstVersionConvertsAndReports)
{
    const Java entries = createObject("ArrayList"), list = createObject("HbaAuthenticateTemplate");
    EXPECT_EQ(callNative("JniGetAuthenPassWord", {LOCAL_HOST, name, entity(1), entries}), 1002);
    EXPECT_EQ(callNative("JniGetAuthenticationCfg", {LOCAL_HOST, name, entity(1), true, entries}), 86);
    EXPECT_EQ(entries[0].lastArguments("setAuthenticateEntry"),
              (JavaList{HBA_NAME{}, entity(1), 0, 0, false, 0, true, "", 0, 86}));
    EXPECT_EQ(callNative("JniGetAuthenPassWord", {LOCAL_HOST, name, entity(1), entries}), 86);
    EXPECT_EQ(entries[0].lastArguments("setAuthenticateEntrySecrets"), NO_SECRETS);
    EXPECT_EQ(callNative("JniGetAuthConfigList", {LOCAL_HOST, name, list}), 86);
    EXPECT_EQ(list.lastArguments("setAuthConfigList"), (JavaList{0, std::vector<uint8_t>(8)}));

    const auto configure = [&](int type, int length, const Java& password) {
        return callNative("JniSetAuthenticationCfg",
                          {LOCAL_HOST, name, entity(1), 2, 1, 45, 1, 300, 2, "54", false, type, length, password});
    };
    EXPECT_THAT((JavaList{configure(TEXT, 12, RIGHT), configure(NONE, 128, nullptr), configure(NONE, 129, nullptr),
                          configure(4, 12, RIGHT)}),
                ElementsAre(86, 86, 1, 1));
    EXPECT_EQ(callNative("JniDeleteAuthenticationCfg", {LOCAL_HOST, name, entity(1), TEXT, 12, RIGHT}), 86);

    const auto change = [&](int newType, int currentType, int side) {
        return callNative("JniSetAuthenPassWord",
                          {LOCAL_HOST, name, entity(1), RIGHT, 12, newType, nullptr, 0, currentType, side});
    };
    EXPECT_THAT((JavaList{change(TEXT, NONE, 0), change(TEXT, NONE, 1), change(TEXT, NONE, 2), change(NONE, NONE, 0),
                          change(TEXT, 65539, 0)}),
                ElementsAre(86, 86, 1, 73, 73));
}

// ---- The login

TEST_F(Dhchap, ALoginTellsTheGroup)
{
    const auto logIn = [](const std::string& user, const std::string& password) {
        const Java result = createObject("SecureManagement");
        const Java status = callNative("JniAuthenticateUser", {user, password, result});
        const Java told = result.lastArguments("setSecureMgmtGroup");
        return std::pair(status.number(), told == nullptr ? -1 : told[0].number());
    };
    using Outcome = std::pair<int64_t, int64_t>;
    for (int number = 1; const std::string group : {"vtmlocaluser", "vtmuser", "vtmlocaladmin", "vtmadmin"}) {
        addAccount("in" + group, "-G " + group, "s3cret");
        EXPECT_EQ(logIn("in" + group, "s3cret"), Outcome(0, number++));
    }
    addAccount("outsider", "", "s3cret");
    EXPECT_EQ(logIn("outsider", "s3cret"), Outcome(183, -1));
    EXPECT_EQ(logIn("invtmuser", "wrong"), Outcome(206, -1));

    const std::string longestName(31, 'n'), longestPassword(63, 'p');
    addAccount(longestName, "-G vtmadmin", longestPassword);
    EXPECT_EQ(logIn(longestName, longestPassword), Outcome(0, 4));
    EXPECT_EQ(logIn(longestName + "x", longestPassword), Outcome(165, -1));
    EXPECT_EQ(logIn(longestName, longestPassword + "x"), Outcome(165, -1));
}
