// CTest runs this file on a simulated host: --scenario storage.scn --net javaauth=10.72.0.1 --clock-speed 10
// docs/testing.md explains these options.
#include <gmock/gmock.h>

#include <chrono>

#include "RmDhchap.h"
#include "common/HexText.h"
#include "jni/support/JniSupportStatus.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/remote/requests/storage/RrmApiDhchap.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/Sweep.h"
#include "simulation/testing/TestAccounts.h"
#include "simulation/testing/TestAgent.h"
#include "simulation/testing/Timing.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// The simulated remote entities only accept the first of these secrets.
constexpr char CORRECT_SECRET[] = "secret-of-the-port", WRONG_SECRET[] = "secret-of-another-port";
constexpr int TEXT_SECRET = DHCHAP_SECRET_TEXT, BINARY_SECRET = DHCHAP_SECRET_BINARY, NO_SECRET = DHCHAP_SECRET_NONE;
constexpr int MIN_LENGTH = 12, MAX_LENGTH = 128;   // of a secret, in bytes
constexpr int BAD_SECRET = 73, BAD_PASSWORD = 71;  // the natives return these codes for an invalid secret or password

// Arguments of JniGetAuthenticationCfgV2(). ALL_ENTRIES selects the entries of all ports of the adapter. The simulated
// driver ignores ANY_DRIVER_FLAG.
constexpr int ALL_ENTRIES = 0;
constexpr bool ANY_DRIVER_FLAG = true;

constexpr int DHCHAP_TYPE = 1;  // the only type of authentication

HBA_NAME createEntityName(int number)
{
    return {{0x20, 0, 0, 0xA5, 0, 0, 0, uint8_t(number)}};
}

class Dhchap : public LoadedJavaTest {
protected:
    // ---- Entries

    // Creates a Java entry for the local port and a remote entity. `number` determines the remote entity, the timeout
    // and the interval of authentications. Each digit of `groups` is a Diffie-Hellman group.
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

    static JavaList readStatuses(const JavaList& entries)
    {
        JavaList statuses;
        for (const Java& entry : entries)
            statuses.push_back(entry["status"]);
        return statuses;
    }

    Java setEntries(const JavaList& entries) const
    {
        return callNative("JniSetAuthenticationCfgV2", {LOCAL_HOST, name, entries});
    }
    Java deleteEntries(const JavaList& entries) const
    {
        constexpr bool ONLY_LISTED_ENTRIES = false;
        return callNative("JniDeleteAuthenticationCfgV2", {LOCAL_HOST, name, entries, ONLY_LISTED_ENTRIES});
    }
    // Deletes all entries and secrets of the adapter.
    Java deleteConfiguration() const { return callNative("JniDeleteAuthenticationCfgObj", {LOCAL_HOST, name}); }
    Java saveConfiguration() const { return callNative("JniPersistAuthConfig", {LOCAL_HOST, name}); }

    // Returns the entries that Java receives. `selector` is ALL_ENTRIES or a value of RM_DhchapSelector.
    Java readEntries(int selector = ALL_ENTRIES, const Java& local = nullptr, const Java& remote = nullptr) const
    {
        const Java entries = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetAuthenticationCfgV2",
                             {LOCAL_HOST, name, local, remote, entries, ANY_DRIVER_FLAG, selector}),
                  RM_STATUS_OK);
        return entries;
    }

    // Returns the stored entries as hexadecimal texts, without the names of the entities. The lengths in bytes are:
    //
    //     timeout, mode, flags             4
    //     types of authentication          4
    //     hash functions                   4
    //     groups                           8
    //     interval in minutes              4
    std::vector<std::string> readStoredEntries() const
    {
        constexpr size_t LENGTH = 4 + 4 + 4 + 8 + 4;
        const auto list = makeEntryList(&_RM_DHCHAP_CONFIG_LIST::count, DHCHAP_MAX_ENTRIES);
        RM_GetAuthenticationConfigV2(LOCAL_HOST, name, list.get(), 0);
        std::vector<std::string> entries;
        for (const _RM_DHCHAP_CONFIG_V2& stored : std::span(list->entries, list->count))
            entries.push_back(hexText(&stored.timeout, LENGTH));
        return entries;
    }
    // Returns the Diffie-Hellman groups of the first stored entry, as a hexadecimal text. See readStoredEntries() for
    // their offset.
    std::string readStoredGroups() const
    {
        constexpr size_t DIGITS_PER_BYTE = 2, OFFSET = 4 + 4 + 4, LENGTH = 8;
        return readStoredEntries().at(0).substr(OFFSET * DIGITS_PER_BYTE, LENGTH * DIGITS_PER_BYTE);
    }

    // ---- Secrets

    // Creates a Java entry for remote entity 1, with a new secret for one of the two sides: "Local" or "Remote".
    Java createEntryWithSecret(const std::string& side, int type, int length, const Java& characters) const
    {
        const Java entry = createEntry(1).set("newLocalSecretType", NO_SECRET);
        const std::string stem = "new" + side + "Secret";
        entry.set((stem + "Type").c_str(), type);
        entry.set((stem + "Len").c_str(), length);
        entry.set((stem + "Bytes").c_str(), characters);
        return entry;
    }
    Java setSecret(const Java& entry) const
    {
        constexpr int INDEX = 0;  // of the entry in the list
        return callNative("JniSetAuthenticationSecret", {LOCAL_HOST, name, JavaList{entry}, INDEX});
    }

    // Returns the secrets that Java receives for remote entity 1: the length, the type and the text of the local
    // secret, and then the same values of the remote secret.
    Java readSecrets(int expectedStatus = RM_STATUS_OK) const
    {
        // The native has to use the index, because the first entry of the list belongs to another entity.
        constexpr int INDEX = 1;
        const Java entry = createEntry(1);
        EXPECT_EQ(callNative("JniGetAuthenticationSecret",
                             {LOCAL_HOST, name, JavaList{createEntry(2), entry}, INDEX, ANY_DRIVER_FLAG}),
                  expectedStatus);
        return entry.lastArguments("setAuthenticateEntrySecrets");
    }

    // Returns the stored secrets of both sides, as hexadecimal text with a slash between them.
    std::string readStoredSecrets() const
    {
        _RM_DHCHAP_SECRETS_V2 secrets{name, createEntityName(1)};
        RM_GetAuthenticationSecret(LOCAL_HOST, name, &secrets, 0);
        return hexText(secrets.localSecret.value, secrets.localSecret.length) + "/" +
               hexText(secrets.remoteSecret.value, secrets.remoteSecret.length);
    }

    // ---- Authentication

    Java authenticate() const
    {
        return callNative("JniInitiateAuthentication", {LOCAL_HOST, name, createEntityName(1)});
    }
    // Sets the secret of the local port, and authenticates with remote entity 1. Returns the Java entry for the port
    // and this remote entity.
    Java authenticateWith(const std::string& secret) const
    {
        const Java entry = createEntryWithSecret("Local", TEXT_SECRET, int(secret.size()), secret);
        EXPECT_EQ(setSecret(entry), RM_STATUS_OK);
        constexpr int TEXT_OF_LOCAL_SECRET = 2;
        EXPECT_EQ(readSecrets()[TEXT_OF_LOCAL_SECRET], secret);
        EXPECT_EQ(authenticate(), RM_STATUS_OK);
        return entry;
    }
    // Reads the state of the authentication into the Java entry. With `ignoresLocalEntity`, reads the state of an entry
    // without a local entity.
    Java readState(const Java& entry, bool ignoresLocalEntity = false) const
    {
        constexpr int INDEX = 0;  // of the entry in the list
        return callNative("JniGetAuthState", {LOCAL_HOST, name, ignoresLocalEntity, JavaList{entry}, INDEX});
    }

    // ---- The first version of the natives. Their changes need a password.

    JavaList getArgumentsForSettings(int passwordType, int passwordLength, const Java& password) const
    {
        constexpr int BIDIRECTIONAL = 1, TIMEOUT = 45, REAUTHENTICATES = 1, INTERVAL = 300;
        constexpr bool IGNORES_LOCAL_ENTITY = false;
        return {LOCAL_HOST,      name,     createEntityName(1), DHCHAP_ENABLED, BIDIRECTIONAL,        TIMEOUT,
                REAUTHENTICATES, INTERVAL, DHCHAP_SHA1,         "54",           IGNORES_LOCAL_ENTITY, passwordType,
                passwordLength,  password};
    }
    JavaList getArgumentsForDeletion(int passwordType, int passwordLength, const Java& password) const
    {
        return {LOCAL_HOST, name, createEntityName(1), passwordType, passwordLength, password};
    }
    // If `currentType` is NO_SECRET, the entity has no password yet. `side` is 0 for the local entity, and 1 for the
    // remote entity.
    JavaList getArgumentsForNewPassword(int newType, int currentType, int side) const
    {
        constexpr int CURRENT_LENGTH = 0;
        return {LOCAL_HOST, name,    createEntityName(1), CORRECT_SECRET, MIN_LENGTH,
                newType,    nullptr, CURRENT_LENGTH,      currentType,    side};
    }

    // ---- Failures

    std::string readConfiguration() const { return testing::PrintToString(readStoredEntries()) + readStoredSecrets(); }
    void prepareOneEntry() const
    {
        simulatedAdapters().restoreInitialState();
        EXPECT_EQ(setEntries({createEntry(1)}), RM_STATUS_OK);
    }
    static bool isDhchapCall(const sim::Call& call) { return call.name.find("Auth") != std::string::npos; }

    // Lets each call from the native into Java throw an exception in turn. Expects that the native then fails, and that
    // the adapter keeps its configuration. Without an exception, the change must succeed.
    void testChangeWithJavaExceptions(const std::function<Java()>& change) const
    {
        const std::string before = readConfiguration();
        // JniSetAuthenticationCfgV2 calls Java again after the change. An exception in these calls does not prevent the
        // change. Before the change, getDhPriority() of the second entry is the last call.
        bool isSent = false;
        const auto expectFailureWithoutChange = [&](const std::string& failedCall, const Java& result) {
            EXPECT_EQ(result, BRIDGE_EXCEPTION) << failedCall;
            constexpr char LAST_GETTER[] = "AuthenticateEntry.getDhPriority";
            if (std::ranges::count(listCallsIntoJava(), LAST_GETTER) == 2 && failedCall != LAST_GETTER)
                isSent = true;
            if (!isSent) {
                EXPECT_EQ(readConfiguration(), before) << failedCall;
            }
        };
        EXPECT_EQ(repeatWithEachJavaCallFailing(change, expectFailureWithoutChange), RM_STATUS_OK);
    }

    // Lets each DH-CHAP call to the driver fail in turn. Expects that the native only reports success if the adapter
    // has the new configuration, and that the adapter accepts another entry afterwards.
    void testChangeWithDriverFailures(const std::function<Java()>& change, const std::string& newConfiguration) const
    {
        const auto checkConfiguration = [&](const sim::Outcome& outcome) {
            const bool hasNewConfiguration = readConfiguration() == newConfiguration;
            EXPECT_EQ(outcome.status == RM_STATUS_OK, hasNewConfiguration);
            EXPECT_EQ(setEntries({createEntry(4)}), RM_STATUS_OK);
        };
        sim::testWithEachCallFailing({.prepare = [&] { prepareOneEntry(); },
                                      .operation = [&] { return uint32_t(change().number()); },
                                      .check = checkConfiguration,
                                      .filter = isDhchapCall});
    }

    const HBA_NAME name = wwpnOf(port(DIREZOV_G5));
    const JavaList NO_SECRETS = {0, NO_SECRET, "", 0, NO_SECRET, ""};  // what readSecrets() returns without secrets
};

}  // namespace

// ---- Entries

TEST_F(Dhchap, SetsReadsAndDeletesSeveralEntries)
{
    // The second of three entries has an invalid mode, so only the others are stored. createEntry() derives the timeout
    // and the interval from the number of the entry.
    constexpr int INVALID_MODE = 9;
    const JavaList entries = {createEntry(1).set("bidirectional", true).set("hashPriority", true),
                              createEntry(2).set("mode", INVALID_MODE),
                              createEntry(3, "3").set("mode", DHCHAP_PASSIVE).set("reauthenticate", false)};
    EXPECT_EQ(setEntries(entries), DHCHAP_STATUS_PARTLY_DONE);
    EXPECT_THAT(readStatuses(entries), ElementsAre(RM_STATUS_OK, DHCHAP_STATUS_BAD_VALUE, RM_STATUS_OK));
    EXPECT_THAT(readStoredEntries(), ElementsAre("2d010201"          // timeout 301 (0x012d), enabled, bidirectional
                                                 "01000000"          // type DH-CHAP
                                                 "01020000"          // first MD5, then SHA-1
                                                 "0504000000000000"  // groups 5 and 4
                                                 "e9030000",         // every 1001 minutes (0x03e9)
                                                 "2f010300"          // timeout 303 (0x012f), passive, not bidirectional
                                                 "01000000"          // type DH-CHAP
                                                 "02010000"          // first SHA-1, then MD5
                                                 "0300000000000000"  // group 3
                                                 "00000000"));       // never again

    // Read all entries. Java receives the two names, the timeout, the mode, whether the entry is bidirectional, the
    // type, whether MD5 comes first, the groups, the interval and the status.
    const Java all = readEntries();
    ASSERT_EQ(all.size(), 2);
    EXPECT_EQ(
        all[0].lastArguments("setAuthenticateEntry"),
        (JavaList{name, createEntityName(1), 301, DHCHAP_ENABLED, true, DHCHAP_TYPE, true, "54", 1001, RM_STATUS_OK}));
    EXPECT_EQ(
        all[1].lastArguments("setAuthenticateEntry"),
        (JavaList{name, createEntityName(3), 303, DHCHAP_PASSIVE, false, DHCHAP_TYPE, false, "3", 0, RM_STATUS_OK}));

    // Read all entries of this port, and then only the entry for this port and one remote entity.
    EXPECT_EQ(readEntries(DHCHAP_OF_PORT, name).size(), 2);
    EXPECT_EQ(readEntries(DHCHAP_OF_PAIR, name, createEntityName(3))[0]["timeout"], 303);

    // The native refuses to delete all entries of the adapter.
    constexpr bool ALL = true;
    EXPECT_EQ(callNative("JniDeleteAuthenticationCfgV2", {LOCAL_HOST, name, entries, ALL}), RM_STATUS_ERROR);
    EXPECT_EQ(readStoredEntries().size(), 2u);

    // Delete the entries of the list. The second entry does not exist, because the driver has refused to store it.
    EXPECT_EQ(deleteEntries(entries), DHCHAP_STATUS_PARTLY_DONE);
    EXPECT_THAT(readStatuses(entries), ElementsAre(RM_STATUS_OK, DHCHAP_STATUS_NOT_CONFIGURED, RM_STATUS_OK));
    EXPECT_THAT(readStoredEntries(), ElementsAre());
}

TEST_F(Dhchap, ReportsStatusIfNoEntryCanBeReadOrSet)
{
    // The adapter has no entries. The management library returns an empty list and RM_STATUS_OK. Java receives this
    // status in an empty entry. But the native itself returns DHCHAP_STATUS_NOT_CONFIGURED.
    const Java emptyEntries = createObject("ArrayList");
    EXPECT_EQ(callNative("JniGetAuthenticationCfgV2",
                         {LOCAL_HOST, name, nullptr, nullptr, emptyEntries, ANY_DRIVER_FLAG, ALL_ENTRIES}),
              DHCHAP_STATUS_NOT_CONFIGURED);
    EXPECT_EQ(emptyEntries[0].lastArguments("setStatus"), JavaList{RM_STATUS_OK});

    // The port does not belong to this host. Java receives an entry with the pair that was requested, and the status.
    const HBA_NAME unknownPort = createEntityName(9);
    const Java entries = createObject("ArrayList");
    EXPECT_EQ(callNative("JniGetAuthenticationCfgV2", {LOCAL_HOST, unknownPort, name, createEntityName(1), entries,
                                                       ANY_DRIVER_FLAG, DHCHAP_OF_PAIR}),
              RM_STATUS_ERROR_LOCAL_ONLY);
    ASSERT_EQ(entries.size(), 1);
    EXPECT_EQ(entries[0]["localEntity"], name);
    EXPECT_EQ(entries[0]["remoteEntity"], createEntityName(1));
    EXPECT_EQ(entries[0]["status"], RM_STATUS_ERROR_LOCAL_ONLY);

    // Set more entries than an adapter can store. No entry is set then, and the entries receive no status.
    const JavaList tooManyEntries(100, createEntry(1));
    EXPECT_EQ(setEntries(tooManyEntries), DHCHAP_STATUS_TOO_MANY_ENTRIES);
    EXPECT_EQ(tooManyEntries[0].lastArguments("setStatus"), nullptr);
}

TEST_F(Dhchap, ConvertsOrderOfGroups)
{
    // Java writes and reads the groups as a text of digits. The adapter stores one byte for each group. There are five
    // groups, and the list of groups ends at the first 0.
    const struct {
        const char* title;
        const char *written, *stored, *read;
    } rows[] = {
        {"two groups", "52", "0502000000000000", "52"},
        {"an invalid character is stored as 0", "5x3", "0500030000000000", "5"},
        {"group 6 does not exist, and is stored as 0", "1623", "0100020300000000", "1"},
        {"six groups, one of them twice", "123451", "0102030405010000", "123451"},
        {"a text with more than six characters stands for all groups", "default", "0504030201000000", "54321"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        ASSERT_EQ(setEntries({createEntry(1, row.written)}), RM_STATUS_OK);
        EXPECT_EQ(readStoredGroups(), row.stored);
        EXPECT_EQ(readEntries()[0]["dhPriority"], row.read);
    }
}

TEST_F(Dhchap, SavesAndRemovesWholeConfiguration)
{
    ASSERT_EQ(setEntries({createEntry(1)}), RM_STATUS_OK);

    constexpr int ANY_BOARD = -1;
    sim::resetCallCounts();
    EXPECT_EQ(saveConfiguration(), RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(ANY_BOARD, "KDL_PersistAuthConfig"), 1u) << "the driver must save the configuration";

    EXPECT_EQ(deleteConfiguration(), RM_STATUS_OK);
    EXPECT_THAT(readStoredEntries(), ElementsAre());
}

// ---- Secrets

TEST_F(Dhchap, SetsAndReadsSecretOfEachSide)
{
    // readSecrets() returns the length, type and text of the local secret, and then of the remote secret. Its argument
    // is the expected status. At first, the port has no entry for secrets.
    EXPECT_EQ(readSecrets(DHCHAP_STATUS_NOT_CONFIGURED), NO_SECRETS);
    ASSERT_EQ(setEntries({createEntry(1)}), RM_STATUS_OK);

    // Set a text of 12 characters for the local entity. Java passes more characters, which are ignored.
    EXPECT_EQ(setSecret(createEntryWithSecret("Local", TEXT_SECRET, 12, "abcdefghijkl and more")), RM_STATUS_OK);
    EXPECT_EQ(readSecrets(), (JavaList{12, TEXT_SECRET, "abcdefghijkl", 0, NO_SECRET, ""}));

    // Set a binary secret for the remote entity. Java has two digits for each of its 12 bytes.
    EXPECT_EQ(setSecret(createEntryWithSecret("Remote", BINARY_SECRET, 12, "00FFa1B2c3D4e5F607182900")), RM_STATUS_OK);
    EXPECT_EQ(readStoredSecrets(), hexText("abcdefghijkl", 12) + "/00ffa1b2c3d4e5f607182900");
    EXPECT_EQ(readSecrets(),
              (JavaList{12, TEXT_SECRET, "abcdefghijkl", 12, BINARY_SECRET, "00ffa1b2c3d4e5f607182900"}));

    // Set the longest secrets of both types.
    const std::string longestText(MAX_LENGTH, 'x'), mostDigits(2 * MAX_LENGTH, 'e');
    EXPECT_EQ(setSecret(createEntryWithSecret("Local", BINARY_SECRET, MAX_LENGTH, mostDigits)), RM_STATUS_OK);
    EXPECT_EQ(setSecret(createEntryWithSecret("Remote", TEXT_SECRET, MAX_LENGTH, longestText)), RM_STATUS_OK);
    EXPECT_EQ(readSecrets(), (JavaList{MAX_LENGTH, BINARY_SECRET, mostDigits, MAX_LENGTH, TEXT_SECRET, longestText}));

    // Read the secrets of an entry that does not exist. The list has a single entry, with the index 0.
    for (const int index : {-1, 1})
        EXPECT_EQ(callNative("JniGetAuthenticationSecret",
                             {LOCAL_HOST, name, JavaList{createEntry(1)}, index, ANY_DRIVER_FLAG}),
                  RM_STATUS_ERROR)
            << "index " << index;
}

TEST_F(Dhchap, RefusesInvalidSecrets)
{
    // The natives refuse an unknown type or an impossible length at once. They refuse other invalid secrets after three
    // seconds, like a wrong password.
    constexpr std::chrono::seconds DELAY(3);
    constexpr int ONE_MORE_BIT = 0x10000;  // is lost if the native converts a number to 16 bits
    const struct {
        const char* title;
        int type, length;
        std::string characters;
        bool isDelayed;
    } rows[] = {
        {"too long", TEXT_SECRET, MAX_LENGTH + 1, std::string(MAX_LENGTH + 1, 'x'), false},
        {"negative length", TEXT_SECRET, -1, CORRECT_SECRET, false},
        {"length with more than 16 bits", TEXT_SECRET, ONE_MORE_BIT + MIN_LENGTH, CORRECT_SECRET, false},
        {"type with more than 16 bits", ONE_MORE_BIT + TEXT_SECRET, MIN_LENGTH, CORRECT_SECRET, false},
        {"too short", TEXT_SECRET, MIN_LENGTH - 1, CORRECT_SECRET, true},
        {"a sign in place of a digit", BINARY_SECRET, MIN_LENGTH, "00112233445566778899aa-1", true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const auto setInvalidSecret = [&] {
            const Java entry = createEntryWithSecret("Local", row.type, row.length, row.characters);
            EXPECT_EQ(setSecret(entry), BAD_SECRET);
        };
        const auto deleteWithInvalidPassword = [&] {
            const JavaList arguments = getArgumentsForDeletion(row.type, row.length, row.characters);
            EXPECT_EQ(callNative("JniDeleteAuthenticationCfg", arguments), BAD_PASSWORD);
        };
        const std::function<void()> calls[] = {setInvalidSecret, deleteWithInvalidPassword};
        for (const auto& call : calls) {
            if (row.isDelayed) {
                const auto start = std::chrono::steady_clock::now();
                call();
                EXPECT_GE(std::chrono::steady_clock::now() - start, DELAY);
            } else {
                EXPECT_TRUE(canBeDoneWithin(DELAY, call));
            }
        }
    }

    // JniSetAuthenticationSecret also refuses these secrets. The second secret has too few characters in the Java
    // array, and so cannot be read.
    EXPECT_EQ(setSecret(createEntryWithSecret("Local", TEXT_SECRET, 12, std::vector<uint8_t>(12))), BAD_SECRET)
        << "a text ends at its first zero";
    EXPECT_EQ(setSecret(createEntryWithSecret("Local", BINARY_SECRET, 12, CORRECT_SECRET)), BRIDGE_NO_OBJECT)
        << "12 bytes need 24 digits";
    EXPECT_EQ(setSecret(createEntryWithSecret("Remote", NO_SECRET, 12, CORRECT_SECRET)), BAD_SECRET)
        << "the entry must have a new secret for one side";

    // readStoredSecrets() returns the secrets of both sides, with a slash between them.
    EXPECT_EQ(readStoredSecrets(), "/") << "no secret must have been stored";
}

// ---- The state

TEST_F(Dhchap, AuthenticatesOnlyWithCorrectSecretAndTracesNoSecret)
{
    ASSERT_EQ(setEntries({createEntry(1)}), RM_STATUS_OK);
    constexpr int SWITCH_TRACES_ON = 1, SWITCH_TRACES_OFF = 0;
    callNative("JniSetJniDebugMode", {SWITCH_TRACES_ON});
    testing::internal::CaptureStdout();

    // Authenticate first with a wrong secret, and then with the correct secret. The states are checked below, when the
    // test no longer captures its output.
    const Java refused = authenticateWith(WRONG_SECRET);
    EXPECT_EQ(readState(refused), RM_STATUS_OK);
    const Java accepted = authenticateWith(CORRECT_SECRET);
    EXPECT_EQ(readState(accepted), RM_STATUS_OK);
    _RM_DHCHAP_STATE state{name, createEntityName(1)};
    EXPECT_EQ(RM_GetAuthenticationState(LOCAL_HOST, name, &state), RM_STATUS_OK);

    // Authenticate again, and then read the state without the local entity. This read fails, because the port only has
    // an entry for both entities.
    constexpr bool IGNORES_LOCAL_ENTITY = true;
    const Java withoutLocalEntity = authenticateWith(CORRECT_SECRET);
    EXPECT_EQ(readState(withoutLocalEntity, IGNORES_LOCAL_ENTITY), DHCHAP_STATUS_NOT_CONFIGURED);

    const std::string traces = testing::internal::GetCapturedStdout();
    callNative("JniSetJniDebugMode", {SWITCH_TRACES_OFF});

    // Check the three states that Java has received.
    EXPECT_EQ(refused["authState"], DHCHAP_FAILED);
    EXPECT_NE(refused["failureReason"], 0);
    EXPECT_EQ(withoutLocalEntity["authState"], DHCHAP_INACTIVE);
    // Java receives the same details of the state as a caller of the management API. Only the local entity had to
    // authenticate. The pair authenticates again after 1001 minutes, as createEntry(1) has set.
    constexpr int NO_FAILURE = 0, LOCAL_SIDE = 1, REMOTE_SIDE = 0, SECONDS_UNTIL_NEXT = 1001 * 60;
    const Java anySeconds = accepted["stateWord1"];  // the time since the authentication, which can have any value
    EXPECT_EQ(accepted.lastArguments("setAuthenticateEntryState"),
              (JavaList{DHCHAP_AUTHENTICATED, NO_FAILURE, state.details[0], state.details[1], state.details[2],
                        LOCAL_SIDE, REMOTE_SIDE, anySeconds, SECONDS_UNTIL_NEXT}));

    // Both secrets begin with the same text, which must not appear in the traces.
    EXPECT_THAT(traces, HasSubstr("JniGetAuthState()"));
    EXPECT_THAT(traces, Not(HasSubstr("secret-of")));
}

TEST_F(Dhchap, ReadsStateOfRemotePort)
{
    constexpr size_t HOST_NUMBER = 5;  // index of the byte that differs between the port names of the two hosts
    const sim::TestAgent agent("javaauth=10.72.0.2", "", "storage_2.scn");  // starts the remote host
    HBA_NAME remotePort = name;
    remotePort.wwn[HOST_NUMBER] = 0x20;
    const HBA_NAME target = createEntityName(1);  // the entity that the port authenticates with

    // Configure a port of the remote host. The natives cannot do this for remote ports, so the test calls functions of
    // the management library that send the requests.
    const _RM_DHCHAP_CONFIG config{.localEntity = remotePort,
                                   .remoteEntity = target,
                                   .timeout = 45,
                                   .mode = DHCHAP_ENABLED,
                                   .flags = 0,
                                   .typePriority = {DHCHAP_TYPE},
                                   .hashPriority = {DHCHAP_MD5, DHCHAP_SHA1},
                                   .groupPriority = {DHCHAP_GROUP_2048},
                                   .reauthInterval = 7};
    const _RM_DHCHAP_SECRET none{.length = 0, .kind = NO_SECRET};
    _RM_DHCHAP_PASSWORD password{remotePort, target, none, none, none, none};
    ASSERT_EQ(RRM_SetAuthenticationConfig(agent.host(), remotePort, &config, &none), RM_STATUS_OK);

    const struct {
        std::string secret;
        int state;
    } rows[] = {{WRONG_SECRET, DHCHAP_FAILED}, {CORRECT_SECRET, DHCHAP_AUTHENTICATED}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.secret);
        // Each change must contain the current secret.
        password.currentLocal = password.newLocal;
        password.newLocal = {.length = uint16_t(row.secret.size()), .kind = TEXT_SECRET};
        row.secret.copy(reinterpret_cast<char*>(password.newLocal.value), row.secret.size());
        ASSERT_EQ(RRM_SetAuthenticationPassWord(agent.host(), remotePort, &password), RM_STATUS_OK);
        ASSERT_EQ(RRM_InitiateAuthentication(agent.host(), remotePort, target), RM_STATUS_OK);

        const Java entry = createEntry(1).set("localEntityWwn", remotePort);
        constexpr bool IGNORES_LOCAL_ENTITY = false;  // the native needs both entities to find the state
        constexpr int INDEX = 0;                      // of the entry in the list
        EXPECT_EQ(
            callNative("JniGetAuthState", {agent.host(), remotePort, IGNORES_LOCAL_ENTITY, JavaList{entry}, INDEX}),
            RM_STATUS_OK);
        EXPECT_EQ(entry["authState"], row.state);
    }
}

// ---- Failures

TEST_F(Dhchap, ReportsEachFailedChange)
{
    // Test each change twice: first with exceptions in calls from the native into Java, and then with failures of the
    // driver.
    const struct {
        const char* title;
        std::function<Java()> change;
    } rows[] = {
        {"add two entries",
         [&] {
             return setEntries({createEntry(2), createEntry(3)});
         }},
        {"set a secret",
         [&] { return setSecret(createEntryWithSecret("Remote", TEXT_SECRET, MIN_LENGTH, CORRECT_SECRET)); }},
        {"delete an entry", [&] { return deleteEntries({createEntry(1)}); }},
        {"delete the whole configuration", [&] { return deleteConfiguration(); }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        prepareOneEntry();
        const std::string before = readConfiguration();
        testChangeWithJavaExceptions(row.change);  // its last run has no exception, and makes the change
        const std::string after = readConfiguration();
        ASSERT_NE(before, after);
        // This function begins again with the first configuration, and lets a different call to the driver fail each
        // time. It needs `after` to find out whether the change was made.
        testChangeWithDriverFailures(row.change, after);
    }
}

TEST_F(Dhchap, FailedReadDiffersFromPortWithoutEntries)
{
    // The driver cannot read the entries. The native must not return the status of a port without entries.
    constexpr int GENERAL_ERROR = 1;
    ASSERT_EQ(setEntries({createEntry(1)}), RM_STATUS_OK);
    sim::injectFault({.call = "KDL_GetAuthConfigV2", .result = GENERAL_ERROR});
    const Java status =
        callNative("JniGetAuthenticationCfgV2",
                   {LOCAL_HOST, name, nullptr, nullptr, createObject("ArrayList"), ANY_DRIVER_FLAG, ALL_ENTRIES});
    EXPECT_NE(status, RM_STATUS_OK);
    EXPECT_NE(status, DHCHAP_STATUS_NOT_CONFIGURED);
}

TEST_F(Dhchap, ReportsFailedAuthenticationAndFailedSave)
{
    ASSERT_EQ(setEntries({createEntry(1)}), RM_STATUS_OK);
    ASSERT_EQ(setSecret(createEntryWithSecret("Local", TEXT_SECRET, MIN_LENGTH, CORRECT_SECRET)), RM_STATUS_OK);
    const struct {
        const char* title;
        std::function<uint32_t()> operation;
    } rows[] = {
        {"authenticate", [&] { return uint32_t(authenticate().number()); }},
        {"save", [&] { return uint32_t(saveConfiguration().number()); }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const auto expectFailureAndRepeat = [&](const sim::Outcome& outcome) {
            EXPECT_NE(outcome.status, RM_STATUS_OK);
            EXPECT_EQ(row.operation(), RM_STATUS_OK) << "a second attempt must succeed";
        };
        const auto keepConfiguration = [] {};  // each operation needs the entry and its secret from above
        sim::testWithEachCallFailing({.prepare = keepConfiguration,
                                      .operation = row.operation,
                                      .check = expectFailureAndRepeat,
                                      .filter = isDhchapCall});
    }
}

TEST_F(Dhchap, SendsNoCommandAfterJavaException)
{
    ASSERT_EQ(setEntries({createEntry(1)}), RM_STATUS_OK);
    ASSERT_EQ(setSecret(createEntryWithSecret("Local", TEXT_SECRET, MIN_LENGTH, CORRECT_SECRET)), RM_STATUS_OK);
    constexpr int LOCAL_SIDE = 0;
    // The last three rows belong to the first version of the DH-CHAP natives, which no adapter supports. These native
    // methods read all their arguments, and then return DHCHAP_STATUS_NOT_OFFERED.
    const struct {
        const char* native;
        JavaList arguments;
        int statusWithoutException;
    } rows[] = {
        {"JniInitiateAuthentication", {LOCAL_HOST, name, createEntityName(1)}, RM_STATUS_OK},
        {"JniPersistAuthConfig", {LOCAL_HOST, name}, RM_STATUS_OK},
        {"JniSetAuthenticationCfg", getArgumentsForSettings(TEXT_SECRET, MIN_LENGTH, CORRECT_SECRET),
         DHCHAP_STATUS_NOT_OFFERED},
        {"JniDeleteAuthenticationCfg", getArgumentsForDeletion(TEXT_SECRET, MIN_LENGTH, CORRECT_SECRET),
         DHCHAP_STATUS_NOT_OFFERED},
        {"JniSetAuthenPassWord", getArgumentsForNewPassword(TEXT_SECRET, NO_SECRET, LOCAL_SIDE),
         DHCHAP_STATUS_NOT_OFFERED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.native);
        constexpr int ANY_BOARD = -1;
        sim::resetCallCounts();
        const auto expectNoCommand = [](const std::string& failedCall, const Java& result) {
            EXPECT_EQ(result, BRIDGE_EXCEPTION) << failedCall;
            EXPECT_EQ(sim::callCount(ANY_BOARD), 0u) << "a command was sent after " << failedCall;
        };
        EXPECT_EQ(repeatWithEachJavaCallFailing([&] { return callNative(row.native, row.arguments); }, expectNoCommand),
                  row.statusWithoutException);
    }
}

TEST_F(Dhchap, FirstVersionOfNativesReportsNotOfferedIfArgumentsAreValid)
{
    // No adapter supports the first version of the natives for DH-CHAP. They return NOT_OFFERED if all arguments are
    // valid, and otherwise another status.
    constexpr int NOT_OFFERED = DHCHAP_STATUS_NOT_OFFERED;
    const Java entries = createObject("ArrayList");

    // Read the secrets into an empty list. This fails, because the native stores the secrets in the first entry. The
    // next native adds this entry.
    EXPECT_EQ(callNative("JniGetAuthenPassWord", {LOCAL_HOST, name, createEntityName(1), entries}), BRIDGE_EXCEPTION);

    // Read an entry. Java receives only the remote entity and the status. All other values are 0 or empty, so the hash
    // function is not SHA-1.
    constexpr bool IGNORES_LOCAL_ENTITY = true, IS_NOT_SHA1 = true;
    EXPECT_EQ(
        callNative("JniGetAuthenticationCfg", {LOCAL_HOST, name, createEntityName(1), IGNORES_LOCAL_ENTITY, entries}),
        NOT_OFFERED);
    EXPECT_EQ(entries[0].lastArguments("setAuthenticateEntry"),
              (JavaList{HBA_NAME{}, createEntityName(1), 0, 0, false, 0, IS_NOT_SHA1, "", 0, NOT_OFFERED}));

    // Read the secrets again. Now the list has an entry that can receive them.
    EXPECT_EQ(callNative("JniGetAuthenPassWord", {LOCAL_HOST, name, createEntityName(1), entries}), NOT_OFFERED);
    EXPECT_EQ(entries[0].lastArguments("setAuthenticateEntrySecrets"), NO_SECRETS);

    // Read the names of all remote entities. After a failure, Java receives the count 0 and one empty name.
    const Java nameList = createObject("HbaAuthenticateTemplate");
    const std::vector<uint8_t> emptyName(sizeof(HBA_NAME));
    EXPECT_EQ(callNative("JniGetAuthConfigList", {LOCAL_HOST, name, nameList}), NOT_OFFERED);
    EXPECT_EQ(nameList.lastArguments("setAuthConfigList"), (JavaList{0, emptyName}));

    // Change an entry. The type NO_SECRET means that there is no password. The native refuses an unknown type, and a
    // length that is too large, even if there is no password.
    const auto changeEntry = [&](int passwordType, int passwordLength, const Java& password) {
        return callNative("JniSetAuthenticationCfg", getArgumentsForSettings(passwordType, passwordLength, password));
    };
    constexpr int UNKNOWN_TYPE = 4;
    EXPECT_EQ(changeEntry(TEXT_SECRET, MIN_LENGTH, CORRECT_SECRET), NOT_OFFERED);
    EXPECT_EQ(changeEntry(NO_SECRET, MAX_LENGTH, nullptr), NOT_OFFERED);
    EXPECT_EQ(changeEntry(NO_SECRET, MAX_LENGTH + 1, nullptr), RM_STATUS_ERROR);
    EXPECT_EQ(changeEntry(UNKNOWN_TYPE, MIN_LENGTH, CORRECT_SECRET), RM_STATUS_ERROR);

    EXPECT_EQ(
        callNative("JniDeleteAuthenticationCfg", getArgumentsForDeletion(TEXT_SECRET, MIN_LENGTH, CORRECT_SECRET)),
        NOT_OFFERED);

    // Change the password of one entity. The current password can be missing, but the new password cannot.
    const auto changePassword = [&](int newType, int currentType, int side) {
        return callNative("JniSetAuthenPassWord", getArgumentsForNewPassword(newType, currentType, side));
    };
    constexpr int LOCAL_SIDE = 0, REMOTE_SIDE = 1, UNKNOWN_SIDE = 2;
    constexpr int TYPE_WITH_17_BITS = 0x10000 + NO_SECRET;  // equals NO_SECRET if it is converted to 16 bits
    EXPECT_EQ(changePassword(TEXT_SECRET, NO_SECRET, LOCAL_SIDE), NOT_OFFERED);
    EXPECT_EQ(changePassword(TEXT_SECRET, NO_SECRET, REMOTE_SIDE), NOT_OFFERED);
    // The native refuses an unknown side, a missing new password, and an unknown type of the current password.
    EXPECT_EQ(changePassword(TEXT_SECRET, NO_SECRET, UNKNOWN_SIDE), RM_STATUS_ERROR);
    EXPECT_EQ(changePassword(NO_SECRET, NO_SECRET, LOCAL_SIDE), BAD_SECRET);
    EXPECT_EQ(changePassword(TEXT_SECRET, TYPE_WITH_17_BITS, LOCAL_SIDE), BAD_SECRET);
}

// ---- The login of users to the front end. It does not use DH-CHAP, but its native is in the same folder.

using Login = LoadedJavaTest;

TEST_F(Login, ReportsGroupOfUser)
{
    constexpr int NO_GROUP = -1;  // Java has received no group
    // Returns the status of the login, and the management group that Java receives.
    const auto logIn = [](const std::string& user, const std::string& password) {
        const Java result = createObject("SecureManagement");
        const Java status = callNative("JniAuthenticateUser", {user, password, result});
        const Java setterArguments = result.lastArguments("setSecureMgmtGroup");
        return std::pair(status.number(), setterArguments == nullptr ? NO_GROUP : setterArguments[0].number());
    };
    using Outcome = std::pair<int64_t, int64_t>;

    // Each member of a management group can log in. Java has a number for each group.
    const std::pair<std::string, int> groupNumbers[] = {
        {"vtmlocaluser", 1}, {"vtmuser", 2}, {"vtmlocaladmin", 3}, {"vtmadmin", 4}};
    for (const auto& [group, number] : groupNumbers) {
        addAccount("in" + group, "-G " + group, "s3cret");
        EXPECT_EQ(logIn("in" + group, "s3cret"), Outcome(RM_STATUS_OK, number)) << group;
    }

    // A user without a group cannot log in, nor can a user with a wrong password.
    addAccount("outsider", "", "s3cret");
    EXPECT_EQ(logIn("outsider", "s3cret"), Outcome(RM_STATUS_ERROR_NOT_IN_GROUP, NO_GROUP));
    EXPECT_EQ(logIn("invtmuser", "wrong"), Outcome(RM_STATUS_ERROR_AUTHENTICATION, NO_GROUP));

    // Names with more than 31 characters and passwords with more than 63 characters are refused, not truncated.
    const std::string longestName(31, 'n'), longestPassword(63, 'p');
    constexpr int ADMINISTRATORS = 4;
    addAccount(longestName, "-G vtmadmin", longestPassword);
    EXPECT_EQ(logIn(longestName, longestPassword), Outcome(RM_STATUS_OK, ADMINISTRATORS));
    EXPECT_EQ(logIn(longestName + "x", longestPassword), Outcome(RM_STATUS_ERROR_CREDENTIALS, NO_GROUP));
    EXPECT_EQ(logIn(longestName, longestPassword + "x"), Outcome(RM_STATUS_ERROR_CREDENTIALS, NO_GROUP));
}
