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

constexpr char CORRECT_SECRET[] = "secret-of-the-port", WRONG_SECRET[] = "secret-of-another-port";
constexpr int TEXT_SECRET = DHCHAP_SECRET_TEXT, BINARY_SECRET = DHCHAP_SECRET_BINARY, NO_SECRET = DHCHAP_SECRET_NONE;
constexpr int BAD_SECRET = 73, BAD_PASSWORD = 71;  // the natives return these codes for an invalid secret or password

HBA_NAME createEntityName(int number)
{
    return {{0x20, 0, 0, 0xA5, 0, 0, 0, uint8_t(number)}};
}

class Dhchap : public LoadedJavaTest {
protected:
    // These natives return this code if Java throws an exception, or if an object is null or an array is too short.
    static constexpr int BRIDGE_EXCEPTION = 1002, BRIDGE_NO_OBJECT = 1003;

    // Creates a Java entry for the local port and a remote entity. `number` determines the entity, and some settings.
    Java createEntry(int number, const char* groups = "54") const
    {
        return createObject("AuthenticateEntry")
            .set("localEntityWwn", name)
            .set("remoteEntityWwn", createEntityName(number))
            .set("timeout", 300 + number)
            .set("mode", DHCHAP_ENABLED)
            .set("reauthInterval", 1000 + number)
            .set("dhPriority", groups);
    }
    // Creates a Java entry with a new secret. `side` is "Local" or "Remote".
    Java createEntryWithSecret(const std::string& side, int type, int length, const Java& characters) const
    {
        const Java newEntry = createEntry(1).set("newLocalSecretType", NO_SECRET);
        const auto set = [&](const char* what, const Java& value) {
            newEntry.set(("new" + side + "Secret" + what).c_str(), value);
        };
        set("Type", type), set("Len", length), set("Bytes", characters);
        return newEntry;
    }

    Java set(const JavaList& entries) const
    {
        return callNative("JniSetAuthenticationCfgV2", {LOCAL_HOST, name, entries});
    }
    Java setSecret(const Java& from) const
    {
        return callNative("JniSetAuthenticationSecret", {LOCAL_HOST, name, JavaList{from}, 0});
    }
    Java readEntries(int status = RM_STATUS_OK, int selector = 0, const Java& local = nullptr,
                     const Java& remote = nullptr) const
    {
        const Java entries = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetAuthenticationCfgV2", {LOCAL_HOST, name, local, remote, entries, true, selector}),
                  status);
        return entries;
    }
    Java readSecrets(int status = RM_STATUS_OK) const
    {
        const Java second = createEntry(1);
        EXPECT_EQ(
            callNative("JniGetAuthenticationSecret", {LOCAL_HOST, name, JavaList{createEntry(2), second}, 1, true}),
            status);
        return second.lastArguments("setAuthenticateEntrySecrets");
    }

    // Returns the entries that the port has stored, as hexadecimal text. The text begins with the timeout.
    std::vector<std::string> readStoredEntries() const
    {
        const auto list = makeEntryList(&_RM_DHCHAP_CONFIG_LIST::count, 16);
        RM_GetAuthenticationConfigV2(LOCAL_HOST, name, list.get(), 0);
        std::vector<std::string> entries;
        for (const _RM_DHCHAP_CONFIG_V2& stored : std::span(list->entries, list->count))
            entries.push_back(hexText(&stored.timeout, 24));
        return entries;
    }
    // Returns the stored secrets of both sides, as hexadecimal text with a slash between them.
    std::string readStoredSecrets() const
    {
        _RM_DHCHAP_SECRETS_V2 both{name, createEntityName(1)};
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
    const JavaList NO_SECRETS = {0, NO_SECRET, "", 0, NO_SECRET, ""};
};

}  // namespace

// ---- Entries

TEST_F(Dhchap, ReportsStatusOfEachEntry)
{
    const JavaList three = {createEntry(1).set("bidirectional", true).set("hashPriority", true),
                            createEntry(2).set("mode", 9),
                            createEntry(3, "3").set("mode", DHCHAP_PASSIVE).set("reauthenticate", false)};
    const auto statuses = [&] { return JavaList{three[0]["status"], three[1]["status"], three[2]["status"]}; };
    EXPECT_EQ(set(three), DHCHAP_STATUS_PARTLY_DONE);
    EXPECT_THAT(statuses(), ElementsAre(RM_STATUS_OK, DHCHAP_STATUS_BAD_VALUE, RM_STATUS_OK));
    EXPECT_THAT(readStoredEntries(), ElementsAre("2d010201"
                                                 "01000000"
                                                 "01020000"
                                                 "0504000000000000"
                                                 "e9030000",
                                                 "2f010300"
                                                 "01000000"
                                                 "02010000"
                                                 "0300000000000000"
                                                 "00000000"));

    // Read all entries, the entries of the port, and the entry of a pair.
    const Java all = readEntries();
    ASSERT_EQ(all.size(), 2);
    EXPECT_EQ(all[0].lastArguments("setAuthenticateEntry"),
              (JavaList{name, createEntityName(1), 301, DHCHAP_ENABLED, true, 1, true, "54", 1001, RM_STATUS_OK}));
    EXPECT_EQ(all[1].lastArguments("setAuthenticateEntry"),
              (JavaList{name, createEntityName(3), 303, DHCHAP_PASSIVE, false, 1, false, "3", 0, RM_STATUS_OK}));
    EXPECT_EQ(readEntries(0, DHCHAP_OF_PORT, name).size(), 2);
    EXPECT_EQ(readEntries(0, DHCHAP_OF_PAIR, name, createEntityName(3))[0]["timeout"], 303);

    // The native cannot delete all entries at once. It deletes those of the list, except for the entry that was
    // refused.
    EXPECT_EQ(callNative("JniDeleteAuthenticationCfgV2", {LOCAL_HOST, name, three, true}), RM_STATUS_ERROR);
    EXPECT_EQ(readStoredEntries().size(), 2u);
    EXPECT_EQ(callNative("JniDeleteAuthenticationCfgV2", {LOCAL_HOST, name, three, false}), DHCHAP_STATUS_PARTLY_DONE);
    EXPECT_THAT(statuses(), ElementsAre(RM_STATUS_OK, DHCHAP_STATUS_NOT_CONFIGURED, RM_STATUS_OK));
    EXPECT_THAT(readStoredEntries(), ElementsAre());
}

TEST_F(Dhchap, ReadWithoutEntriesReturnsEntryWithStatus)
{
    // The port has no entries.
    EXPECT_EQ(readEntries(DHCHAP_STATUS_NOT_CONFIGURED)[0].lastArguments("setStatus"), JavaList{RM_STATUS_OK});

    // The port does not belong to this host. The entry contains the pair that was requested, and the status.
    const Java entries = createObject("ArrayList");
    EXPECT_EQ(callNative("JniGetAuthenticationCfgV2",
                         {LOCAL_HOST, createEntityName(9), name, createEntityName(1), entries, false, DHCHAP_OF_PAIR}),
              RM_STATUS_ERROR_LOCAL_ONLY);
    ASSERT_EQ(entries.size(), 1);
    EXPECT_THAT((JavaList{entries[0]["localEntity"], entries[0]["remoteEntity"], entries[0]["status"]}),
                ElementsAre(name, createEntityName(1), RM_STATUS_ERROR_LOCAL_ONLY));

    // If the whole call fails, the entries receive no status.
    const JavaList tooMany(100, createEntry(1));
    EXPECT_EQ(set(tooMany), DHCHAP_STATUS_TOO_MANY_ENTRIES);
    EXPECT_EQ(tooMany[0].lastArguments("setStatus"), nullptr);
}

TEST_F(Dhchap, ConvertsOrderOfGroups)
{
    // The stored groups end at the first 0. A text that is too long stands for all groups.
    const struct {
        const char *given, *stored, *reported;
    } CASES[] = {{"52", "0502000000000000", "52"},
                 {"5x3", "0500030000000000", "5"},
                 {"1623", "0100020300000000", "1"},
                 {"123451", "0102030405010000", "123451"},
                 {"default", "0504030201000000", "54321"}};
    for (const auto& one : CASES) {
        SCOPED_TRACE(one.given);
        ASSERT_EQ(set({createEntry(1, one.given)}), RM_STATUS_OK);
        EXPECT_EQ(readStoredEntries().at(0).substr(24, 16), one.stored);
        EXPECT_EQ(readEntries()[0]["dhPriority"], one.reported);
    }
}

TEST_F(Dhchap, SavesAndRemovesWholeConfiguration)
{
    ASSERT_EQ(set({createEntry(1)}), RM_STATUS_OK);
    sim::resetCallCounts();
    EXPECT_EQ(callNative("JniPersistAuthConfig", {LOCAL_HOST, name}), RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(-1, "KDL_PersistAuthConfig"), 1u);
    EXPECT_EQ(callNative("JniDeleteAuthenticationCfgObj", {LOCAL_HOST, name}), RM_STATUS_OK);
    EXPECT_THAT(readStoredEntries(), ElementsAre());
}

// ---- Secrets

TEST_F(Dhchap, SetsAndReadsSecretOfEachSide)
{
    EXPECT_EQ(readSecrets(DHCHAP_STATUS_NOT_CONFIGURED), NO_SECRETS);

    // Set a text for the local entity, and a binary secret for the remote entity.
    ASSERT_EQ(set({createEntry(1)}), RM_STATUS_OK);
    EXPECT_EQ(setSecret(createEntryWithSecret("Local", TEXT_SECRET, 12, "abcdefghijkl and more")), RM_STATUS_OK);
    EXPECT_EQ(readSecrets(), (JavaList{12, TEXT_SECRET, "abcdefghijkl", 0, NO_SECRET, ""}));
    EXPECT_EQ(setSecret(createEntryWithSecret("Remote", BINARY_SECRET, 12, "00FFa1B2c3D4e5F607182900")), RM_STATUS_OK);
    EXPECT_EQ(readStoredSecrets(), "6162636465666768696a6b6c/00ffa1b2c3d4e5f607182900");
    EXPECT_EQ(readSecrets(),
              (JavaList{12, TEXT_SECRET, "abcdefghijkl", 12, BINARY_SECRET, "00ffa1b2c3d4e5f607182900"}));

    // Set the longest secrets of both types.
    const std::string longest(128, 'x'), mostDigits(256, 'e');
    EXPECT_EQ(setSecret(createEntryWithSecret("Local", BINARY_SECRET, 128, mostDigits)), RM_STATUS_OK);
    EXPECT_EQ(setSecret(createEntryWithSecret("Remote", TEXT_SECRET, 128, longest)), RM_STATUS_OK);
    EXPECT_EQ(readSecrets(), (JavaList{128, BINARY_SECRET, mostDigits, 128, TEXT_SECRET, longest}));

    // The list has no entry with these indexes.
    for (const int index : {-1, 1})
        EXPECT_EQ(callNative("JniGetAuthenticationSecret", {LOCAL_HOST, name, JavaList{createEntry(1)}, index, true}),
                  RM_STATUS_ERROR);
}

TEST_F(Dhchap, RefusesInvalidSecrets)
{
    const struct {
        int type, length;
        std::string characters;
        bool isSlow;  // the native waits for three seconds before it refuses the secret
    } CASES[] = {
        {TEXT_SECRET, 129, std::string(129, 'x'), false}, {TEXT_SECRET, -1, CORRECT_SECRET, false},
        {TEXT_SECRET, 65548, CORRECT_SECRET, false},      {65537, 12, CORRECT_SECRET, false},
        {TEXT_SECRET, 11, CORRECT_SECRET, true},          {BINARY_SECRET, 12, "00112233445566778899aa-1", true}};
    for (const auto& one : CASES) {
        SCOPED_TRACE(std::to_string(one.length) + " of " + one.characters);
        const JavaList calls[] = {
            {LOCAL_HOST, name, JavaList{createEntryWithSecret("Local", one.type, one.length, one.characters)}, 0},
            {LOCAL_HOST, name, createEntityName(1), one.type, one.length, one.characters}};
        const auto expectRefusal = [&](const char* setter, const JavaList& arguments, int refusal) {
            const auto call = [&] { EXPECT_EQ(callNative(setter, arguments), refusal); };
            bool isSlow = takesThreeSeconds(call);
            for (int again = 0; isSlow && !one.isSlow && again < 10; ++again)  // the machine may be busy
                isSlow = takesThreeSeconds(call);
            EXPECT_EQ(isSlow, one.isSlow) << setter;
        };
        expectRefusal("JniSetAuthenticationSecret", calls[0], BAD_SECRET);
        expectRefusal("JniDeleteAuthenticationCfg", calls[1], BAD_PASSWORD);
    }
    EXPECT_EQ(setSecret(createEntryWithSecret("Local", TEXT_SECRET, 12, std::vector<uint8_t>(12))), BAD_SECRET)
        << "a text ends at its first zero";
    EXPECT_EQ(setSecret(createEntryWithSecret("Local", BINARY_SECRET, 12, CORRECT_SECRET)), BRIDGE_NO_OBJECT)
        << "12 bytes need 24 digits";
    EXPECT_EQ(setSecret(createEntryWithSecret("Remote", NO_SECRET, 12, CORRECT_SECRET)), BAD_SECRET);
    EXPECT_EQ(readStoredSecrets(), "/");
}

// ---- The state

TEST_F(Dhchap, AuthenticatesOnlyWithCorrectSecretAndTracesNoSecret)
{
    ASSERT_EQ(set({createEntry(1)}), RM_STATUS_OK);
    callNative("JniSetJniDebugMode", {1});
    testing::internal::CaptureStdout();
    // Sets the local secret, authenticates, and returns the state that Java receives.
    const auto stateWith = [&](const std::string& secret, bool zeroLocal = false, int status = RM_STATUS_OK) {
        const Java pair = createEntryWithSecret("Local", TEXT_SECRET, int(secret.size()), secret);
        EXPECT_EQ(setSecret(pair), RM_STATUS_OK);
        EXPECT_EQ(readSecrets()[2], secret);
        EXPECT_EQ(callNative("JniInitiateAuthentication", {LOCAL_HOST, name, createEntityName(1)}), RM_STATUS_OK);
        EXPECT_EQ(callNative("JniGetAuthState", {LOCAL_HOST, name, zeroLocal, JavaList{pair}, 0}), status);
        return pair.lastArguments("setAuthenticateEntryState");
    };
    const Java refused = stateWith(WRONG_SECRET), accepted = stateWith(CORRECT_SECRET);
    _RM_DHCHAP_STATE now{name, createEntityName(1)};
    EXPECT_EQ(RM_GetAuthenticationState(LOCAL_HOST, name, &now), RM_STATUS_OK);
    constexpr bool WITHOUT_LOCAL_ENTITY = true;
    const Java withoutLocalEntity = stateWith(CORRECT_SECRET, WITHOUT_LOCAL_ENTITY, DHCHAP_STATUS_NOT_CONFIGURED);
    const std::string printed = testing::internal::GetCapturedStdout();
    callNative("JniSetJniDebugMode", {0});

    EXPECT_EQ(refused[0], DHCHAP_FAILED);
    EXPECT_NE(refused[1], 0);
    EXPECT_EQ(accepted, (JavaList{DHCHAP_AUTHENTICATED, 0, now.details[0], now.details[1], now.details[2], 1, 0,
                                  accepted[7], 1001 * 60}));
    EXPECT_EQ(withoutLocalEntity[0], DHCHAP_INACTIVE);
    EXPECT_THAT(printed, testing::AllOf(HasSubstr("JniGetAuthState()"), Not(HasSubstr("secret-of"))));
}

TEST_F(Dhchap, ReadsStateOfRemotePort)
{
    // Configure a port of the remote host. The natives cannot do this for remote ports.
    const sim::TestAgent agent("javaauth=10.72.0.2", "", "storage_2.scn");
    HBA_NAME remotePort = name;
    remotePort.wwn[5] = 0x20;
    const _RM_DHCHAP_CONFIG config{remotePort, createEntityName(1), 45, DHCHAP_ENABLED, 0, {1}, {1, 2}, {5}, 7};
    const _RM_DHCHAP_SECRET none{0, NO_SECRET};
    _RM_DHCHAP_PASSWORD password{remotePort, createEntityName(1), none, none, none, none};
    ASSERT_EQ(RRM_SetAuthenticationConfig(agent.host(), remotePort, &config, &none), RM_STATUS_OK);

    // Authenticate with a wrong secret, then with the correct secret.
    for (const auto& [text, state] : {std::pair{WRONG_SECRET, DHCHAP_FAILED}, {CORRECT_SECRET, DHCHAP_AUTHENTICATED}}) {
        password.currentLocal = password.newLocal;
        password.newLocal = {uint16_t(strlen(text)), TEXT_SECRET};
        std::copy_n(text, strlen(text), password.newLocal.value);
        ASSERT_EQ(RRM_SetAuthenticationPassWord(agent.host(), remotePort, &password), RM_STATUS_OK);
        ASSERT_EQ(RRM_InitiateAuthentication(agent.host(), remotePort, createEntityName(1)), RM_STATUS_OK);
        const Java pair = createEntry(1).set("localEntityWwn", remotePort);
        EXPECT_EQ(callNative("JniGetAuthState", {agent.host(), remotePort, false, JavaList{pair}, 0}), RM_STATUS_OK);
        EXPECT_EQ(pair["authState"], state);
    }
}

// ---- Failures

TEST_F(Dhchap, ReportsEachFailedChange)
{
    const std::function<Java()> changes[] = {
        [&] {
            return set({createEntry(2), createEntry(3)});
        },
        [&] { return setSecret(createEntryWithSecret("Remote", TEXT_SECRET, 12, CORRECT_SECRET)); },
        [&] {
            return callNative("JniDeleteAuthenticationCfgV2", {LOCAL_HOST, name, JavaList{createEntry(1)}, false});
        },
        [&] {
            return callNative("JniDeleteAuthenticationCfgObj", {LOCAL_HOST, name});
        }};
    const auto configuration = [&] { return testing::PrintToString(readStoredEntries()) + readStoredSecrets(); };
    const auto prepare = [&] {
        store().reset();
        EXPECT_EQ(set({createEntry(1)}), RM_STATUS_OK);
    };
    for (const auto& change : changes) {
        prepare();
        const std::string before = configuration();
        // After an exception, nothing has changed, unless the change had already been sent: afterwards, the native
        // still stores the statuses in the Java entries.
        bool wasSent = false;
        const auto unchanged = [&](const std::string& call, const Java& result) {
            EXPECT_EQ(result, BRIDGE_EXCEPTION) << call;
            const std::vector<std::string> calls = callsIntoJava();
            wasSent |= std::ranges::count(calls, "AuthenticateEntry.getDhPriority") == 2 &&
                       call != "AuthenticateEntry.getDhPriority";
            EXPECT_TRUE(wasSent || configuration() == before) << call;
        };
        EXPECT_EQ(runWithEachCallFailing(change, unchanged), RM_STATUS_OK);
        const std::string after = configuration();
        ASSERT_NE(before, after);

        // If a command to the adapter fails, the native only succeeds if the change has been made.
        sim::testWithEachCallFailing(
            {.prepare = prepare,
             .operation = [&] { return uint32_t(change().number()); },
             .check =
                 [&](const sim::Outcome& outcome) {
                     EXPECT_EQ(outcome.status == RM_STATUS_OK, configuration() == after);
                     EXPECT_EQ(set({createEntry(4)}), RM_STATUS_OK);
                 },
             .filter = [](const sim::Call& call) { return call.name.find("Auth") != std::string::npos; }});
    }
}

TEST_F(Dhchap, FailedReadDiffersFromPortWithoutEntries)
{
    ASSERT_EQ(set({createEntry(1)}), RM_STATUS_OK);
    sim::injectFault({.call = "KDL_GetAuthConfigV2", .result = 1});
    EXPECT_THAT(callNative("JniGetAuthenticationCfgV2",
                           {LOCAL_HOST, name, nullptr, nullptr, createObject("ArrayList"), true, 0})
                    .number(),
                Not(testing::AnyOf(RM_STATUS_OK, DHCHAP_STATUS_NOT_CONFIGURED)));
}

TEST_F(Dhchap, ReportsFailedAuthenticationAndFailedSave)
{
    ASSERT_EQ(set({createEntry(1)}), RM_STATUS_OK);
    ASSERT_EQ(setSecret(createEntryWithSecret("Local", TEXT_SECRET, 12, CORRECT_SECRET)), RM_STATUS_OK);
    const std::pair<const char*, JavaList> CALLS[] = {
        {"JniInitiateAuthentication", {LOCAL_HOST, name, createEntityName(1)}},
        {"JniPersistAuthConfig", {LOCAL_HOST, name}}};
    for (const auto& testCall : CALLS) {
        const auto call = [&] { return uint32_t(callNative(testCall.first, testCall.second).number()); };
        sim::testWithEachCallFailing(
            {.prepare = [] {},  // keeps the entry and its secret
             .operation = call,
             .check =
                 [&](const sim::Outcome& outcome) {
                     EXPECT_NE(outcome.status, RM_STATUS_OK);
                     EXPECT_EQ(call(), RM_STATUS_OK);
                 },
             .filter = [](const sim::Call& newEntry) { return newEntry.name.find("Auth") != std::string::npos; }});
    }
}

// No port supports the first version of the natives. So they return DHCHAP_STATUS_NOT_OFFERED if nothing else fails.
TEST_F(Dhchap, OtherChangesEndAfterJavaException)
{
    ASSERT_EQ(set({createEntry(1)}), RM_STATUS_OK);
    ASSERT_EQ(setSecret(createEntryWithSecret("Local", TEXT_SECRET, 12, CORRECT_SECRET)), RM_STATUS_OK);
    const struct {
        const char* name;
        JavaList arguments;
        int status;
    } CALLS[] = {
        {"JniInitiateAuthentication", {LOCAL_HOST, name, createEntityName(1)}, RM_STATUS_OK},
        {"JniPersistAuthConfig", {LOCAL_HOST, name}, RM_STATUS_OK},
        {"JniSetAuthenticationCfg",
         {LOCAL_HOST, name, createEntityName(1), 2, 1, 45, 1, 300, 2, "54", false, TEXT_SECRET, 12, CORRECT_SECRET},
         DHCHAP_STATUS_NOT_OFFERED},
        {"JniDeleteAuthenticationCfg",
         {LOCAL_HOST, name, createEntityName(1), TEXT_SECRET, 12, CORRECT_SECRET},
         DHCHAP_STATUS_NOT_OFFERED},
        {"JniSetAuthenPassWord",
         {LOCAL_HOST, name, createEntityName(1), CORRECT_SECRET, 12, TEXT_SECRET, nullptr, 0, NO_SECRET, 0},
         DHCHAP_STATUS_NOT_OFFERED},
    };
    for (const auto& testCall : CALLS) {
        SCOPED_TRACE(testCall.name);
        sim::resetCallCounts();
        const auto check = [](const std::string& call, const Java& result) {
            EXPECT_EQ(result, BRIDGE_EXCEPTION) << call;
            EXPECT_EQ(sim::callCount(-1), 0u) << call;
        };
        EXPECT_EQ(runWithEachCallFailing([&] { return callNative(testCall.name, testCall.arguments); }, check),
                  testCall.status);
    }
}

// No port supports the first version of the natives. So DHCHAP_STATUS_NOT_OFFERED shows that all arguments were valid.
TEST_F(Dhchap, FirstVersionConvertsArgumentsAndReportsStatus)
{
    constexpr int NOT_OFFERED = DHCHAP_STATUS_NOT_OFFERED;

    // Read an entry and its secrets. Java needs an entry that can receive the secrets.
    const Java entries = createObject("ArrayList"), list = createObject("HbaAuthenticateTemplate");
    EXPECT_EQ(callNative("JniGetAuthenPassWord", {LOCAL_HOST, name, createEntityName(1), entries}), BRIDGE_EXCEPTION);
    EXPECT_EQ(callNative("JniGetAuthenticationCfg", {LOCAL_HOST, name, createEntityName(1), true, entries}),
              DHCHAP_STATUS_NOT_OFFERED);
    EXPECT_EQ(entries[0].lastArguments("setAuthenticateEntry"),
              (JavaList{HBA_NAME{}, createEntityName(1), 0, 0, false, 0, true, "", 0, NOT_OFFERED}));
    EXPECT_EQ(callNative("JniGetAuthenPassWord", {LOCAL_HOST, name, createEntityName(1), entries}),
              DHCHAP_STATUS_NOT_OFFERED);
    EXPECT_EQ(entries[0].lastArguments("setAuthenticateEntrySecrets"), NO_SECRETS);
    EXPECT_EQ(callNative("JniGetAuthConfigList", {LOCAL_HOST, name, list}), DHCHAP_STATUS_NOT_OFFERED);
    EXPECT_EQ(list.lastArguments("setAuthConfigList"), (JavaList{0, std::vector<uint8_t>(8)}));

    // Change an entry. The password can be missing, but must have a valid length and type.
    const auto configure = [&](int type, int length, const Java& password) {
        return callNative("JniSetAuthenticationCfg", {LOCAL_HOST, name, createEntityName(1), 2, 1, 45, 1, 300, 2, "54",
                                                      false, type, length, password});
    };
    EXPECT_THAT((JavaList{configure(TEXT_SECRET, 12, CORRECT_SECRET), configure(NO_SECRET, 128, nullptr),
                          configure(NO_SECRET, 129, nullptr), configure(4, 12, CORRECT_SECRET)}),
                ElementsAre(NOT_OFFERED, NOT_OFFERED, RM_STATUS_ERROR, RM_STATUS_ERROR));
    EXPECT_EQ(callNative("JniDeleteAuthenticationCfg",
                         {LOCAL_HOST, name, createEntityName(1), TEXT_SECRET, 12, CORRECT_SECRET}),
              DHCHAP_STATUS_NOT_OFFERED);

    // Change the password of the local side (0) or the remote side (1). The new password must not be missing.
    const auto change = [&](int newType, int currentType, int side) {
        return callNative("JniSetAuthenPassWord", {LOCAL_HOST, name, createEntityName(1), CORRECT_SECRET, 12, newType,
                                                   nullptr, 0, currentType, side});
    };
    EXPECT_THAT(
        (JavaList{change(TEXT_SECRET, NO_SECRET, 0), change(TEXT_SECRET, NO_SECRET, 1),
                  change(TEXT_SECRET, NO_SECRET, 2), change(NO_SECRET, NO_SECRET, 0), change(TEXT_SECRET, 65539, 0)}),
        ElementsAre(NOT_OFFERED, NOT_OFFERED, RM_STATUS_ERROR, BAD_SECRET, BAD_SECRET));
}

// ---- The login

TEST_F(Dhchap, LoginReportsGroupOfUser)
{
    // Returns the status, and the group that Java receives, or -1 if it receives none.
    constexpr int NO_GROUP = -1;
    const auto logIn = [](const std::string& user, const std::string& password) {
        const Java result = createObject("SecureManagement");
        const Java status = callNative("JniAuthenticateUser", {user, password, result});
        const Java setterArguments = result.lastArguments("setSecureMgmtGroup");
        return std::pair(status.number(), setterArguments == nullptr ? NO_GROUP : setterArguments[0].number());
    };
    using Outcome = std::pair<int64_t, int64_t>;

    // The groups have the numbers 1 to 4.
    for (int number = 1; const std::string group : {"vtmlocaluser", "vtmuser", "vtmlocaladmin", "vtmadmin"}) {
        addAccount("in" + group, "-G " + group, "s3cret");
        EXPECT_EQ(logIn("in" + group, "s3cret"), Outcome(RM_STATUS_OK, number++));
    }

    // A user without a group cannot log in, nor can a user with a wrong password.
    addAccount("outsider", "", "s3cret");
    EXPECT_EQ(logIn("outsider", "s3cret"), Outcome(RM_STATUS_ERROR_NOT_IN_GROUP, NO_GROUP));
    EXPECT_EQ(logIn("invtmuser", "wrong"), Outcome(RM_STATUS_ERROR_AUTHENTICATION, NO_GROUP));

    // Longer names and passwords are refused, not truncated.
    const std::string longestName(31, 'n'), longestPassword(63, 'p');
    addAccount(longestName, "-G vtmadmin", longestPassword);
    EXPECT_EQ(logIn(longestName, longestPassword), Outcome(RM_STATUS_OK, 4));
    EXPECT_EQ(logIn(longestName + "x", longestPassword), Outcome(RM_STATUS_ERROR_CREDENTIALS, NO_GROUP));
    EXPECT_EQ(logIn(longestName, longestPassword + "x"), Outcome(RM_STATUS_ERROR_CREDENTIALS, NO_GROUP));
}
