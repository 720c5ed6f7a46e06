// run: simhost --scenario storage.scn --net storage=10.60.0.1 --speed 5
#include <gmock/gmock.h>

#include "RmDhchap.h"
#include "RmParams.h"
#include "rmapi/remote/requests/storage/RrmApiDhchap.h"
#include "simulation/testing/EitherHostTest.h"
#include "simulation/testing/Sweep.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Entry = _RM_DHCHAP_CONFIG_V2;
using List = EntryList<_RM_DHCHAP_CONFIG_LIST>;

constexpr char RIGHT_SECRET[] = "secret-of-the-port";  // the simulated fabric accepts only this secret

// Returns the name of another port with which the adapter authenticates.
HBA_NAME entity(int number)
{
    return {{0x20, 0, 0, 0xA5, 0, 0, 0, uint8_t(number)}};
}

Entry createEntry(HBA_NAME port, int number)
{
    return {port, entity(number), uint16_t(300 + number), DHCHAP_ENABLED,          0,
            {1},  {2, 1},         {5, 4, 3, 2, 1},        1000u + uint32_t(number)};
}

List createList(const std::vector<Entry>& entries, uint32_t selector = 0)
{
    List list = makeEntryList(&_RM_DHCHAP_CONFIG_LIST::count, uint32_t(entries.size()));
    list->selector = selector;
    std::ranges::copy(entries, list->entries);
    return list;
}

_RM_DHCHAP_SECRET createSecret(std::string_view text)
{
    _RM_DHCHAP_SECRET secret{
        uint16_t(text.size()), uint16_t(text.empty() ? DHCHAP_SECRET_NONE : DHCHAP_SECRET_TEXT), {}};
    std::ranges::copy(text, secret.value);
    return secret;
}

std::string textOf(const _RM_DHCHAP_SECRET& secret)
{
    return {secret.value, secret.value + secret.length};
}

class Dhchap : public TwoHostsTest {
protected:
    RM_STATUS setEntries(const std::vector<Entry>& entries) const
    {
        return RM_SetAuthenticationConfigV2(LOCAL_HOST, first, createList(entries).get());
    }
    RM_STATUS setSecrets(int number, std::string_view local, std::string_view remote = "") const
    {
        const _RM_DHCHAP_SECRETS_V2 secrets{first, entity(number), createSecret(local), createSecret(remote)};
        return RM_SetAuthenticationSecret(LOCAL_HOST, first, &secrets);
    }
    // Returns the numbers of the entities that have an entry. Reads them through the other port of the adapter.
    std::vector<int> listEntities(uint32_t selector = 0, const Entry& key = {}) const
    {
        const List list = createList(std::vector(48, key), selector);
        EXPECT_EQ(RM_GetAuthenticationConfigV2(LOCAL_HOST, second, list.get(), 0), RM_STATUS_OK);
        std::vector<int> numbers;
        for (const Entry& entry : std::span(list->entries, list->count))
            numbers.push_back(entry.remoteEntity.wwn[7]);
        return numbers;
    }
    // Returns both secrets as "local/remote", or the status code if they cannot be read.
    std::string readSecrets(int number) const
    {
        _RM_DHCHAP_SECRETS_V2 secrets{first, entity(number)};
        const RM_STATUS status = RM_GetAuthenticationSecret(LOCAL_HOST, second, &secrets, 1);
        return status != RM_STATUS_OK ? std::to_string(status)
                                      : textOf(secrets.localSecret) + "/" + textOf(secrets.remoteSecret);
    }

    const HBA_NAME first = wwpnOf(port(0xE200)), second = wwpnOf(port(0xE200, 1));
};

}  // namespace

// This must be the first test of the file: it forks, and after later tests the process has several threads.
TEST_F(StorageTest, TwoProcessesCanAddDhchapEntriesAtTheSameTime)
{
    const HBA_NAME ports[] = {wwpnOf(port(0xE200)), wwpnOf(port(0xE200, 1))};
    const auto addEntries = [&](HBA_NAME port) {
        for (int i = 0; i < 20; ++i) {
            const List list = createList({createEntry(port, i)});
            RM_STATUS status = RM_STATUS_ERROR_HBA_BUSY;
            while (status == RM_STATUS_ERROR_HBA_BUSY)
                status = RM_SetAuthenticationConfigV2({}, port, list.get());
            if (status != RM_STATUS_OK)
                return false;
        }
        return true;
    };
    const pid_t child = fork();
    if (child == 0)
        _exit(addEntries(ports[1]) ? 0 : 1);
    EXPECT_TRUE(addEntries(ports[0]));
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, RM_STATUS_OK);

    sim::reboot(true);
    const List list = createList(std::vector<Entry>(48));
    EXPECT_EQ(RM_GetAuthenticationConfigV2({}, ports[0], list.get(), 1), RM_STATUS_OK);
    EXPECT_EQ(list->count, 40u);
}

TEST_F(Dhchap, KeepsEntriesAndTheirSecretsAfterReboot)
{
    Entry entry = createEntry(first, 1);
    entry.flags = 0xFF;
    ASSERT_EQ(setEntries({entry, createEntry(first, 2), createEntry(second, 3)}), RM_STATUS_OK);
    ASSERT_EQ(setSecrets(1, "one", "two"), RM_STATUS_OK);
    ASSERT_EQ(setSecrets(1, "", "three"), RM_STATUS_OK);
    ASSERT_EQ(setSecrets(9, "without an entry"), RM_STATUS_OK);
    EXPECT_EQ(readSecrets(9), "without an entry/");
    sim::reboot(true);

    EXPECT_THAT(listEntities(), ElementsAre(1, 2, 3));
    EXPECT_THAT(listEntities(DHCHAP_OF_PORT, createEntry(second, 1)), ElementsAre(3));
    EXPECT_THAT(listEntities(DHCHAP_OF_PAIR, createEntry(first, 2)), ElementsAre(2));
    EXPECT_EQ(readSecrets(1), "one/three");
    EXPECT_EQ(readSecrets(9), "70");

    // A list that is too small receives the first entries. Some fields keep the values of the caller: bit 7 of the
    // flags, the status and the reserved field.
    const List shortList = createList({{.flags = 0x80, .status = 7, .reserved = 8}});
    ASSERT_EQ(RM_GetAuthenticationConfigV2(LOCAL_HOST, first, shortList.get(), 1), RM_STATUS_OK);
    EXPECT_EQ(shortList->count, 1u);
    entry.flags = 0x81;
    entry.status = 7;
    entry.reserved = 8;
    EXPECT_EQ(hexText(shortList->entries, sizeof entry), hexText(&entry, sizeof entry));

    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, createList({createEntry(first, 2)}).get(), 0),
              RM_STATUS_OK);
    sim::reboot(false);
    EXPECT_THAT(listEntities(), ElementsAre(1, 3));
    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, nullptr, DHCHAP_DELETE_ALL), RM_STATUS_OK);
    sim::reboot(false);
    EXPECT_THAT(listEntities(), ElementsAre());
}

TEST_F(Dhchap, SavesValidEntriesOfListWithInvalidEntry)
{
    const List list = createList({createEntry(first, 1), createEntry(first, 2), createEntry(first, 3)});
    constexpr uint8_t UNKNOWN_MODE = 9;
    list->entries[0].status = 55;  // must be replaced
    list->entries[1].mode = UNKNOWN_MODE;
    const auto entryStatuses = [&] {
        return std::array{list->entries[0].status, list->entries[1].status, list->entries[2].status};
    };
    EXPECT_EQ(RM_SetAuthenticationConfigV2(LOCAL_HOST, first, list.get()), DHCHAP_STATUS_PARTLY_DONE);
    EXPECT_THAT(entryStatuses(), ElementsAre(RM_STATUS_OK, DHCHAP_STATUS_BAD_VALUE, RM_STATUS_OK));
    sim::reboot(true);
    EXPECT_THAT(listEntities(), ElementsAre(1, 3));

    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, list.get(), 0), DHCHAP_STATUS_PARTLY_DONE);
    EXPECT_THAT(entryStatuses(), ElementsAre(RM_STATUS_OK, DHCHAP_STATUS_NOT_CONFIGURED, RM_STATUS_OK));
    sim::resetCallCounts();
    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, list.get(), 0), DHCHAP_STATUS_PARTLY_DONE);
    EXPECT_EQ(sim::callCount(-1, "KDL_PersistAuthConfig"), 0u) << "unchanged entries must not be saved again";
}

TEST_F(Dhchap, CallsFailForUnsuitableOrBusyPort)
{
    constexpr RM_STATUS OK = RM_STATUS_OK, BUSY = RM_STATUS_ERROR_HBA_BUSY, LOCAL_ONLY = RM_STATUS_ERROR_LOCAL_ONLY;
    constexpr RM_STATUS UNSUPPORTED = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    _RM_DHCHAP_SECRETS_V2 secrets;
    _RM_DHCHAP_STATE state;
    const auto oneEntry = [](HBA_NAME port) { return createList({createEntry(port, 1)}); };
    const auto secretsFor = [&](HBA_NAME port) {
        secrets = {port, entity(1), createSecret(RIGHT_SECRET), createSecret("")};
        return &secrets;
    };
    const struct {
        const char* driverCall;
        std::function<RM_STATUS(HBA_NAME host, HBA_NAME port)> call;
        RM_STATUS olderAdapter, adapterWithoutDhchap, remotePort, busyAdapter;
        RM_STATUS storeFailed;  // the status if the driver reports that it could not store the change (0x800D)
    } rows[] = {
        {.driverCall = "KDL_GetAuthConfigV2",
         .call = [&](auto host,
                     auto port) { return RM_GetAuthenticationConfigV2(host, port, oneEntry(port).get(), 1); },
         .olderAdapter = UNSUPPORTED,
         .adapterWithoutDhchap = UNSUPPORTED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = BUSY,
         .storeFailed = DHCHAP_STATUS_CONFIGURATION_FAILED},
        {.driverCall = "KDL_SetAuthConfigV2",
         .call = [&](auto host, auto port) { return RM_SetAuthenticationConfigV2(host, port, oneEntry(port).get()); },
         .olderAdapter = OK,
         .adapterWithoutDhchap = UNSUPPORTED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = BUSY,
         .storeFailed = DHCHAP_STATUS_CONFIGURATION_FAILED},
        {.driverCall = "KDL_DeleteAuthConfigV2",
         .call = [&](auto host,
                     auto port) { return RM_DeleteAuthenticationConfigV2(host, port, oneEntry(port).get(), 0); },
         .olderAdapter = OK,
         .adapterWithoutDhchap = UNSUPPORTED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = BUSY,
         .storeFailed = DHCHAP_STATUS_CONFIGURATION_FAILED},
        {.driverCall = "KDL_SetAuthPasswordV2",
         .call = [&](auto host, auto port) { return RM_SetAuthenticationSecret(host, port, secretsFor(port)); },
         .olderAdapter = OK,
         .adapterWithoutDhchap = UNSUPPORTED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = BUSY,
         .storeFailed = DHCHAP_STATUS_CONFIGURATION_FAILED},
        {.driverCall = "KDL_GetAuthPasswordV2",
         .call = [&](auto host, auto port) { return RM_GetAuthenticationSecret(host, port, secretsFor(port), 0); },
         .olderAdapter = UNSUPPORTED,
         .adapterWithoutDhchap = UNSUPPORTED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = OK,
         .storeFailed = DHCHAP_STATUS_CONFIGURATION_FAILED},
        {.driverCall = "KDL_InitiateAuthentication",
         .call = [&](auto host, auto port) { return RM_InitiateAuthentication(host, port, entity(1)); },
         .olderAdapter = DHCHAP_STATUS_NOT_OFFERED,
         .adapterWithoutDhchap = DHCHAP_STATUS_NOT_OFFERED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = OK,
         .storeFailed = DHCHAP_STATUS_STORE_FAILED},
        {.driverCall = "KDL_GetAuthStatus",
         .call =
             [&](auto host, auto port) {
                 state = {port, entity(1)};
                 return RM_GetAuthenticationState(host, port, &state);
             },
         .olderAdapter = DHCHAP_STATUS_NOT_OFFERED,
         .adapterWithoutDhchap = DHCHAP_STATUS_NOT_OFFERED,
         .remotePort = RM_STATUS_ERROR,
         .busyAdapter = OK,
         .storeFailed = DHCHAP_STATUS_STORE_FAILED},
        {.driverCall = "KDL_PersistAuthConfig",
         .call = RM_PersistAuthenticationConfig,
         .olderAdapter = UNSUPPORTED,
         .adapterWithoutDhchap = UNSUPPORTED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = BUSY,
         .storeFailed = DHCHAP_STATUS_STORE_FAILED},
        // This function first reads the driver type of each port, which fails on a busy adapter.
        {.driverCall = "KDL_DeleteAuthConfigObject",
         .call = RM_DeleteAuthConfigObject,
         .olderAdapter = UNSUPPORTED,
         .adapterWithoutDhchap = UNSUPPORTED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = RM_STATUS_ERROR_DRIVER_TYPE,
         .storeFailed = DHCHAP_STATUS_STORE_FAILED},
    };
    ASSERT_EQ(setEntries({createEntry(first, 1)}), RM_STATUS_OK);
    ASSERT_EQ(setSecrets(1, RIGHT_SECRET), RM_STATUS_OK);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.driverCall);
        EXPECT_EQ(row.call(LOCAL_HOST, wwpnOf(port(0xF100))), row.olderAdapter);
        EXPECT_EQ(row.call(LOCAL_HOST, wwpnOf(port(0xE100))), row.adapterWithoutDhchap);
        EXPECT_EQ(row.call(LOCAL_HOST, entity(1)), row.remotePort);
        sim::injectFault({.call = row.driverCall, .result = 0x800D});
        EXPECT_EQ(row.call(LOCAL_HOST, first), row.storeFailed);
        const AdapterLock operationOnOtherPort(port(0xE200, 1)->board);
        EXPECT_EQ(row.call(LOCAL_HOST, first), row.busyAdapter) << "the other port of the adapter is busy";
    }
    EXPECT_EQ(sim::callCount(port(0xF100)->board, "KDL_PersistAuthConfig"), 0u);

    // Invalid arguments
    EXPECT_EQ(setEntries(std::vector(DHCHAP_MAX_ENTRIES + 1, createEntry(first, 1))), DHCHAP_STATUS_TOO_MANY_ENTRIES);
    EXPECT_EQ(RM_GetAuthenticationConfigV2(LOCAL_HOST, first, createList({}, DHCHAP_OF_PORT).get(), 0),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetAuthenticationState(LOCAL_HOST, first, nullptr), RM_STATUS_ERROR);
    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, nullptr, 0), RM_STATUS_ERROR);
    EXPECT_EQ(RM_GetAuthConfigList(LOCAL_HOST, first, nullptr), DHCHAP_STATUS_NOT_OFFERED);
}

TEST_F(Dhchap, ReportsFailedChangeAndReleasesAdapter)
{
    const std::function<RM_STATUS()> changes[] = {
        [&] { return setEntries({createEntry(first, 2)}); },
        [&] { return setSecrets(1, RIGHT_SECRET); },
        [&] {
            return RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, createList({createEntry(first, 1)}).get(), 0);
        },
        [&] { return RM_DeleteAuthConfigObject(LOCAL_HOST, first); },
    };
    const auto readConfiguration = [&] { return testing::PrintToString(listEntities()) + readSecrets(1); };
    const auto prepare = [&] {
        store().reset();
        EXPECT_EQ(setEntries({createEntry(first, 1)}), RM_STATUS_OK);
    };
    for (const auto& change : changes) {
        // Find out what the configuration must be after a successful change.
        prepare();
        change();
        const std::string changedConfiguration = readConfiguration();
        std::string log;
        sim::testWithEachCallFailing({
            .prepare = prepare,
            .operation =
                [&] {
                    RM_STATUS status = RM_STATUS_OK;
                    log = captureLog(0, [&] { status = change(); });
                    return status;
                },
            .check =
                [&](const sim::Outcome& outcome) {
                    EXPECT_TRUE(AllPortsLock(first)) << "the adapter must not be held any more";
                    EXPECT_EQ(outcome.status == RM_STATUS_OK, readConfiguration() == changedConfiguration);
                    sim::reboot(false);
                    EXPECT_TRUE(outcome.status != RM_STATUS_OK || readConfiguration() == changedConfiguration)
                        << "a successful change must be saved";
                    EXPECT_EQ(log.find(": Board 0, WWPN 10:00:02:D0:F0:"), std::string::npos) << log;
                },
        });
    }
}

TEST_F(Dhchap, SavesChangeUnlessThreeAttemptsFail)
{
    ASSERT_EQ(setEntries({createEntry(first, 1)}), RM_STATUS_OK);
    ASSERT_EQ(setSecrets(1, "old"), RM_STATUS_OK);
    for (const char* call : {"KDL_GetAuthConfigV2", "KDL_PersistAuthConfig"})
        for (const auto& [failures, secret] : {std::pair{3u, "old/"}, {2u, "new/"}}) {
            sim::injectFault({.call = call, .times = failures, .result = 1});
            const std::string log = captureLog(0, [&] { EXPECT_EQ(setSecrets(1, "new"), RM_STATUS_OK); });
            const bool isFailureLogged = log.find(": Board 0, WWPN 10:00:02:D0:F0:") != std::string::npos;
            EXPECT_EQ(isFailureLogged, failures == 3) << log;
            sim::reboot(false);
            EXPECT_EQ(readSecrets(1), secret) << call;
            ASSERT_EQ(setSecrets(1, "old"), RM_STATUS_OK);
        }
}

TEST_F(Dhchap, RefusesToRemoveConfigurationWhileAnyPortUsesIt)
{
    ASSERT_EQ(setEntries({createEntry(first, 1)}), RM_STATUS_OK);
    // Both a port of another adapter and the second port of this adapter authenticate.
    ASSERT_EQ(RM_SetDriverParam(LOCAL_HOST, wwpnOf(port(0xE300)), "enable-auth=1", 0), RM_STATUS_OK);
    ASSERT_EQ(RM_SetDriverParam(LOCAL_HOST, second, "enable-auth=1", 0), RM_STATUS_OK);
    sim::testWithEachCallFailing({
        .prepare = [] {},
        .operation = [&] { return RM_DeleteAuthConfigObject(LOCAL_HOST, first); },
        .check = [&](const sim::Outcome&) { EXPECT_THAT(listEntities(), ElementsAre(1)); },
        .expectedStatus = DHCHAP_STATUS_IN_USE,
    });
    ASSERT_EQ(RM_SetDriverParam(LOCAL_HOST, second, "enable-auth=0", 0), RM_STATUS_OK);
    EXPECT_EQ(RM_DeleteAuthConfigObject(LOCAL_HOST, first), RM_STATUS_OK);
    EXPECT_THAT(listEntities(), ElementsAre());
}

TEST_F(Dhchap, AuthenticatesOnlyWithRightSecretAndLogsNoSecret)
{
    testing::internal::CaptureStdout();
    const std::string log = captureLog(~0u, [&] {
        ASSERT_EQ(setEntries({createEntry(first, 1)}), RM_STATUS_OK);
        for (const auto& [text, expected] :
             {std::pair{"secret-of-the-wrong-port", DHCHAP_FAILED}, {RIGHT_SECRET, DHCHAP_AUTHENTICATED}}) {
            _RM_DHCHAP_STATE state{first, entity(1)};
            EXPECT_EQ(setSecrets(1, text), RM_STATUS_OK);
            EXPECT_EQ(readSecrets(1), text + std::string("/"));
            EXPECT_EQ(RM_InitiateAuthentication(LOCAL_HOST, first, entity(1)), RM_STATUS_OK);
            EXPECT_EQ(RM_GetAuthenticationState(LOCAL_HOST, first, &state), RM_STATUS_OK);
            EXPECT_EQ(state.state, expected);
        }
    });
    const std::string printed = testing::internal::GetCapturedStdout();
    EXPECT_THAT(log, HasSubstr("LRM_GetAuthenticationState: auth state=3, failure reason=0, local=1 and remote=0."));
    EXPECT_THAT(log + printed, Not(HasSubstr("secret-of")));
}

TEST_F(Dhchap, ConfiguresRemotePortWithOlderFunctions)
{
    const HBA_NAME host = startRemoteHost(), name = remoteWwpnOf(port(0xE200));
    const Entry entry = createEntry(name, 1);
    const auto config = loadLe<_RM_DHCHAP_CONFIG>(&entry);
    const _RM_DHCHAP_SECRET none = createSecret(""), wrong = createSecret("secret-of-the-wrong-port"),
                            right = createSecret(RIGHT_SECRET);
    // Replaces the old secret, authenticates, and returns the result.
    const auto authenticate = [&](const _RM_DHCHAP_SECRET& oldSecret, const _RM_DHCHAP_SECRET& newSecret) {
        const _RM_DHCHAP_PASSWORD password{name, entity(1), oldSecret, none, newSecret, none};
        _RM_DHCHAP_STATE state{name, entity(1)};
        EXPECT_EQ(RRM_SetAuthenticationPassWord(host, name, &password), RM_STATUS_OK);
        EXPECT_EQ(RRM_InitiateAuthentication(host, name, entity(1)), RM_STATUS_OK);
        EXPECT_EQ(RM_GetAuthenticationState(host, name, &state), RM_STATUS_OK);
        return state;
    };
    constexpr uint32_t MAX_ENTITIES = 256;
    const auto list =
        static_cast<_RM_DHCHAP_ENTITY_LIST*>(calloc(1, sizeof(uint32_t) + MAX_ENTITIES * sizeof(HBA_NAME)));
    const EntryList<_RM_DHCHAP_ENTITY_LIST> owner(list);
    const std::string log = captureLog(~0u, [&] {
        ASSERT_EQ(RRM_SetAuthenticationConfig(host, name, &config, &none), RM_STATUS_OK);
        EXPECT_EQ(authenticate(none, wrong).state, DHCHAP_FAILED);
        const _RM_DHCHAP_STATE state = authenticate(wrong, right);
        EXPECT_EQ(state.state, DHCHAP_AUTHENTICATED);
        EXPECT_EQ(state.values[1], 1001u * 60) << "the interval of the entry, in seconds";

        _RM_DHCHAP_CONFIG read{name, entity(1)};
        EXPECT_EQ(RRM_GetAuthenticationConfig(host, name, &read), RM_STATUS_OK);
        EXPECT_EQ(hexText(&read, sizeof read), hexText(&config, sizeof config));
        _RM_DHCHAP_PASSWORD password{name, entity(1)};
        EXPECT_EQ(RRM_GetAuthenticationPassWord(host, name, &password), RM_STATUS_OK);
        EXPECT_EQ(textOf(password.currentLocal), RIGHT_SECRET);
        EXPECT_EQ(password.newLocal.kind, DHCHAP_SECRET_NONE << 8) << "the byte order of this field is not converted";

        for (const auto& [capacity, status] : {std::pair{0u, RM_STATUS_ERROR_BUFFER_TOO_SMALL},
                                               {MAX_ENTITIES, RM_STATUS_OK},
                                               {MAX_ENTITIES + 1, RM_STATUS{DHCHAP_STATUS_BAD_VALUE}}}) {
            list->count = capacity;
            EXPECT_EQ(RRM_GetAuthConfigList(host, name, list), status);
            EXPECT_EQ(list->count, status == DHCHAP_STATUS_BAD_VALUE ? capacity : 1);
        }
        EXPECT_EQ(list->entities[0], entity(1));
        constexpr RM_STATUS WRONG_SECRET = 73;  // a code without a public name
        EXPECT_EQ(RRM_DeleteAuthenticationConfig(host, name, entity(1), &wrong), WRONG_SECRET);
        EXPECT_EQ(RRM_DeleteAuthenticationConfig(host, name, entity(1), &right), RM_STATUS_OK);
        EXPECT_EQ(RRM_GetAuthenticationConfig(host, name, &read), RM_STATUS_ERROR_NOT_CONFIGURED);
    });
    EXPECT_THAT(log, HasSubstr("dhchapAuthentication: Before call IssueMgmtCmd: rSize=000002b8"));
    // The start of the secret, "secr", must not appear as text or as a hexadecimal word, in either byte order.
    for (const char* formattedSecret : {"secr", "rces", "73656372", "72636573"})
        EXPECT_THAT(log, Not(HasSubstr(formattedSecret)));
}
