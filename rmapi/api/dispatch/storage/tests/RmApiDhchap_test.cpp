// CTest runs this file on a simulated host: --scenario storage.scn --net storage=10.60.0.1 --clock-speed 5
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
constexpr char WRONG_SECRET[] = "secret-of-the-wrong-port";
// Flags of calls that read entries or secrets. The library acquires the semaphore only for the port in the call, or for
// all ports of the adapter.
constexpr uint8_t LOCK_PORT_DURING_READ = 0, LOCK_ALL_PORTS_DURING_READ = 1;
// With this flag, RM_DeleteAuthenticationConfigV2() deletes only the entries in the list that the caller passes.
constexpr uint8_t DELETE_LISTED = 0;
constexpr uint32_t NO_TRACES = 0, ALL_TRACES = ~0u;  // for captureLog()
// A value for the member `selector` of a list. It makes RM_GetAuthenticationConfigV2() read all entries of the adapter.
constexpr uint32_t ALL_ENTRIES = 0;

// Returns the name of a remote entity: a port or the fabric, with which a port authenticates itself (DH-CHAP). An
// adapter has an entry and two secrets for each such pair.
HBA_NAME getEntityName(int number)
{
    return {{0x20, 0, 0, 0xA5, 0, 0, 0, uint8_t(number)}};
}

// Returns an entry for a port and a remote entity. The timeout and the interval are different for each entity.
Entry createDhchapEntry(HBA_NAME port, int number)
{
    return {.localEntity = port,
            .remoteEntity = getEntityName(number),
            .timeout = uint16_t(300 + number),
            .mode = DHCHAP_ENABLED,
            .typePriority = {1},
            .hashPriority = {DHCHAP_SHA1, DHCHAP_MD5},
            .groupPriority = {5, 4, 3, 2, 1},
            .reauthInterval = 1000u + uint32_t(number)};
}

List createEntryList(const std::vector<Entry>& entries, uint32_t selector = ALL_ENTRIES)
{
    List list = makeEntryList(&_RM_DHCHAP_CONFIG_LIST::count, uint32_t(entries.size()));
    list->selector = selector;
    std::ranges::copy(entries, list->entries);
    return list;
}

EntryList<_RM_DHCHAP_ENTITY_LIST> createEntityList(uint32_t capacity)
{
    const size_t size = sizeof(uint32_t) + capacity * sizeof(HBA_NAME);
    return EntryList<_RM_DHCHAP_ENTITY_LIST>(static_cast<_RM_DHCHAP_ENTITY_LIST*>(calloc(1, size)));
}

_RM_DHCHAP_SECRET createSecret(std::string_view text)
{
    _RM_DHCHAP_SECRET secret{
        uint16_t(text.size()), uint16_t(text.empty() ? DHCHAP_SECRET_NONE : DHCHAP_SECRET_TEXT), {}};
    std::ranges::copy(text, secret.value);
    return secret;
}

std::string getSecretText(const _RM_DHCHAP_SECRET& secret)
{
    return {secret.value, secret.value + secret.length};
}

class Dhchap : public TwoHostsTest {
protected:
    RM_STATUS setEntries(const std::vector<Entry>& entries) const
    {
        return RM_SetAuthenticationConfigV2(LOCAL_HOST, first, createEntryList(entries).get());
    }
    // Changes the secrets of the pair that consists of the first port and the remote entity with this number.
    RM_STATUS setSecrets(int number, std::string_view local, std::string_view remote = "") const
    {
        const _RM_DHCHAP_SECRETS_V2 secrets{first, getEntityName(number), createSecret(local), createSecret(remote)};
        return RM_SetAuthenticationSecret(LOCAL_HOST, first, &secrets);
    }
    // Returns the number of the remote entity in each entry of the adapter. DHCHAP_OF_PORT and DHCHAP_OF_PAIR select
    // only the entries for the port or the pair in `key`. Both ports share the entries, so this function reads them
    // through the second port.
    std::vector<int> listEntities(uint32_t selector = ALL_ENTRIES, const Entry& key = {}) const
    {
        constexpr size_t CAPACITY = 48;
        const List list = createEntryList(std::vector(CAPACITY, key), selector);  // only the first `key` is used
        EXPECT_EQ(RM_GetAuthenticationConfigV2(LOCAL_HOST, second, list.get(), LOCK_PORT_DURING_READ), RM_STATUS_OK);
        std::vector<int> numbers;
        for (const Entry& entry : std::span(list->entries, list->count))
            numbers.push_back(entry.remoteEntity.wwn[7]);  // getEntityName() stores the number in this byte
        return numbers;
    }
    static constexpr char NO_SECRETS[] = "no secrets";
    // Reads the two secrets of the pair that consists of the first port and an entity. Returns them in the form
    // "local/remote", or NO_SECRETS.
    std::string readSecrets(int number) const
    {
        _RM_DHCHAP_SECRETS_V2 secrets{first, getEntityName(number)};
        const RM_STATUS status = RM_GetAuthenticationSecret(LOCAL_HOST, second, &secrets, LOCK_ALL_PORTS_DURING_READ);
        if (status == DHCHAP_STATUS_NOT_CONFIGURED)
            return NO_SECRETS;
        return status != RM_STATUS_OK ? "status " + std::to_string(status)
                                      : getSecretText(secrets.localSecret) + "/" + getSecretText(secrets.remoteSecret);
    }

    // Returns whether the log contains the line that the library writes if it cannot save a change on the adapter. For
    // example: "LRM_SetAuthenticationSecret: Board 0, WWPN 10:00:02:D0:F0:10:00:00 KDL_GetAuthConfigV2, status=0x1."
    static bool hasLineForUnsavedChange(const std::string& log)
    {
        return log.find(": Board 0, WWPN 10:00:02:D0:F0:") != std::string::npos;
    }

    // The two ports of one adapter
    const HBA_NAME first = wwpnOf(port(DIREZOV_G5)), second = wwpnOf(port(DIREZOV_G5, 1));

    static constexpr bool COLD = true, WARM = false;  // after a cold reboot, the adapters have lost their memory
};

}  // namespace

// This must be the first test of the file: it forks, and after later tests the process has several threads.
TEST_F(StorageTest, TwoProcessesCanAddDhchapEntriesAtTheSameTime)
{
    // Each process adds entries for one port of the same adapter. A call can fail because the other process is holding
    // the adapter. Then the process repeats the call.
    constexpr int ENTRIES_PER_PORT = 20;
    const HBA_NAME ports[] = {wwpnOf(port(DIREZOV_G5)), wwpnOf(port(DIREZOV_G5, 1))};
    const auto addEntries = [&](HBA_NAME port) {
        for (int i = 0; i < ENTRIES_PER_PORT; ++i) {
            const List list = createEntryList({createDhchapEntry(port, i)});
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
    int exitStatus = -1;
    waitpid(child, &exitStatus, 0);
    EXPECT_EQ(exitStatus, 0) << "the other process must add its entries, too";

    // All entries have been saved on the adapter.
    constexpr bool COLD = true;
    sim::reboot(COLD);
    constexpr size_t CAPACITY = 48;  // more than the expected number of entries
    const List list = createEntryList(std::vector<Entry>(CAPACITY), ALL_ENTRIES);
    EXPECT_EQ(RM_GetAuthenticationConfigV2({}, ports[0], list.get(), LOCK_ALL_PORTS_DURING_READ), RM_STATUS_OK);
    EXPECT_EQ(list->count, 2u * ENTRIES_PER_PORT);
}

TEST_F(Dhchap, KeepsEntriesAndTheirSecretsAfterReboot)
{
    // `first` and `second` are the ports of one adapter. createDhchapEntry(first, 1) returns an entry for the pair that
    // consists of the first port and the remote entity 1. Three pairs get an entry.
    Entry firstEntry = createDhchapEntry(first, 1);
    firstEntry.flags = 0xFF;  // only the lowest bit is stored: DHCHAP_BIDIRECTIONAL
    ASSERT_EQ(setEntries({firstEntry, createDhchapEntry(first, 2), createDhchapEntry(second, 3)}), RM_STATUS_OK);

    // The first pair gets a local and a remote secret. If a new secret is empty, the old secret remains.
    ASSERT_EQ(setSecrets(1, "local secret", "remote secret"), RM_STATUS_OK);
    ASSERT_EQ(setSecrets(1, "", "new remote secret"), RM_STATUS_OK);

    // The pair with entity 9 gets a secret, but no entry. readSecrets() returns the secrets of a pair as
    // "local/remote".
    ASSERT_EQ(setSecrets(9, "without an entry"), RM_STATUS_OK);
    EXPECT_EQ(readSecrets(9), "without an entry/");
    sim::reboot(COLD);

    // After the reboot, the three entries still exist. The secret of entity 9 is lost, because this pair has no entry.
    EXPECT_THAT(listEntities(), ElementsAre(1, 2, 3));
    constexpr int ANY_ENTITY = 1;  // DHCHAP_OF_PORT uses only the port
    EXPECT_THAT(listEntities(DHCHAP_OF_PORT, createDhchapEntry(second, ANY_ENTITY)), ElementsAre(3));
    EXPECT_THAT(listEntities(DHCHAP_OF_PAIR, createDhchapEntry(first, 2)), ElementsAre(2));
    EXPECT_EQ(readSecrets(1), "local secret/new remote secret");
    EXPECT_EQ(readSecrets(9), NO_SECRETS);

    // A list that is too small receives the first entries. Bit 7 of the flags, the status and the reserved field keep
    // the values of the caller.
    const List shortList = createEntryList({{.flags = 0x80, .status = 7, .reserved = 8}}, ALL_ENTRIES);
    ASSERT_EQ(RM_GetAuthenticationConfigV2(LOCAL_HOST, first, shortList.get(), LOCK_ALL_PORTS_DURING_READ),
              RM_STATUS_OK);
    EXPECT_EQ(shortList->count, 1u);
    Entry expected = firstEntry;
    expected.flags = 0x80 | DHCHAP_BIDIRECTIONAL;
    expected.status = 7;
    expected.reserved = 8;
    EXPECT_EQ(hexText(shortList->entries, sizeof expected), hexText(&expected, sizeof expected));

    // One entry is deleted, and then all others. They are still deleted after a reboot.
    const List secondEntry = createEntryList({createDhchapEntry(first, 2)});
    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, secondEntry.get(), DELETE_LISTED), RM_STATUS_OK);
    sim::reboot(WARM);
    EXPECT_THAT(listEntities(), ElementsAre(1, 3));
    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, nullptr, DHCHAP_DELETE_ALL), RM_STATUS_OK);
    sim::reboot(WARM);
    EXPECT_THAT(listEntities(), testing::IsEmpty());
}

TEST_F(Dhchap, SavesValidEntriesOfListWithInvalidEntry)
{
    // Create entries for the remote entities 1, 2 and 3. The second entry is invalid, because of its mode.
    constexpr uint8_t UNKNOWN_MODE = 9;
    const List list =
        createEntryList({createDhchapEntry(first, 1), createDhchapEntry(first, 2), createDhchapEntry(first, 3)});
    list->entries[0].status = 55;  // must be replaced
    list->entries[1].mode = UNKNOWN_MODE;
    const auto getEntryStatuses = [&] {
        return std::array{list->entries[0].status, list->entries[1].status, list->entries[2].status};
    };
    EXPECT_EQ(RM_SetAuthenticationConfigV2(LOCAL_HOST, first, list.get()), DHCHAP_STATUS_PARTLY_DONE);
    EXPECT_THAT(getEntryStatuses(), ElementsAre(RM_STATUS_OK, DHCHAP_STATUS_BAD_VALUE, RM_STATUS_OK));
    sim::reboot(COLD);
    EXPECT_THAT(listEntities(), ElementsAre(1, 3));

    // Delete three entries, of which the second does not exist.
    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, list.get(), DELETE_LISTED), DHCHAP_STATUS_PARTLY_DONE);
    EXPECT_THAT(getEntryStatuses(), ElementsAre(RM_STATUS_OK, DHCHAP_STATUS_NOT_CONFIGURED, RM_STATUS_OK));

    // Now none of the entries exists. So the library must not save anything.
    constexpr int ANY_BOARD = -1;
    sim::resetCallCounts();
    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, list.get(), DELETE_LISTED), DHCHAP_STATUS_PARTLY_DONE);
    EXPECT_EQ(sim::callCount(ANY_BOARD, "KDL_PersistAuthConfig"), 0u);
}

TEST_F(Dhchap, CallsFailForUnsuitableOrBusyPortAndInvalidArguments)
{
    constexpr RM_STATUS OK = RM_STATUS_OK, BUSY = RM_STATUS_ERROR_HBA_BUSY, LOCAL_ONLY = RM_STATUS_ERROR_LOCAL_ONLY;
    constexpr RM_STATUS UNSUPPORTED = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    _RM_DHCHAP_SECRETS_V2 secrets;
    _RM_DHCHAP_STATE state;
    const auto createListWithOneEntry = [](HBA_NAME port) { return createEntryList({createDhchapEntry(port, 1)}); };
    const auto secretsFor = [&](HBA_NAME port) {
        secrets = {port, getEntityName(1), createSecret(RIGHT_SECRET), createSecret("")};
        return &secrets;
    };
    constexpr int DRIVER_STORE_FAILED = 0x800D;  // the driver could not store the change

    // Each row contains a public function, the driver call that it makes, and the status that it returns in five
    // situations. In one of them, another port of the same adapter is busy. This does not matter to functions that lock
    // only their own port.
    const struct {
        const char* driverCall;
        std::function<RM_STATUS(HBA_NAME host, HBA_NAME port)> call;
        RM_STATUS olderAdapter;          // an SLI-3 adapter: accepts changes, but loses them when the host restarts
        RM_STATUS adapterWithoutDhchap;  // an adapter that does not support DH-CHAP
        RM_STATUS remotePort;            // a port that does not belong to this host
        RM_STATUS busyAdapter;           // another port of the adapter is busy
        RM_STATUS storeFailed;           // the driver call returns DRIVER_STORE_FAILED
    } rows[] = {
        {.driverCall = "KDL_GetAuthConfigV2",
         .call =
             [&](auto host, auto port) {
                 return RM_GetAuthenticationConfigV2(host, port, createListWithOneEntry(port).get(),
                                                     LOCK_ALL_PORTS_DURING_READ);
             },
         .olderAdapter = UNSUPPORTED,
         .adapterWithoutDhchap = UNSUPPORTED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = BUSY,
         .storeFailed = DHCHAP_STATUS_CONFIGURATION_FAILED},
        {.driverCall = "KDL_SetAuthConfigV2",
         .call =
             [&](auto host, auto port) {
                 return RM_SetAuthenticationConfigV2(host, port, createListWithOneEntry(port).get());
             },
         .olderAdapter = OK,
         .adapterWithoutDhchap = UNSUPPORTED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = BUSY,
         .storeFailed = DHCHAP_STATUS_CONFIGURATION_FAILED},
        {.driverCall = "KDL_DeleteAuthConfigV2",
         .call =
             [&](auto host, auto port) {
                 return RM_DeleteAuthenticationConfigV2(host, port, createListWithOneEntry(port).get(), DELETE_LISTED);
             },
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
         .call =
             [&](auto host, auto port) {
                 return RM_GetAuthenticationSecret(host, port, secretsFor(port), LOCK_PORT_DURING_READ);
             },
         .olderAdapter = UNSUPPORTED,
         .adapterWithoutDhchap = UNSUPPORTED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = OK,
         .storeFailed = DHCHAP_STATUS_CONFIGURATION_FAILED},
        {.driverCall = "KDL_InitiateAuthentication",
         .call = [&](auto host, auto port) { return RM_InitiateAuthentication(host, port, getEntityName(1)); },
         .olderAdapter = DHCHAP_STATUS_NOT_OFFERED,
         .adapterWithoutDhchap = DHCHAP_STATUS_NOT_OFFERED,
         .remotePort = LOCAL_ONLY,
         .busyAdapter = OK,
         .storeFailed = DHCHAP_STATUS_STORE_FAILED},
        {.driverCall = "KDL_GetAuthStatus",
         .call =
             [&](auto host, auto port) {
                 state = {port, getEntityName(1)};
                 return RM_GetAuthenticationState(host, port, &state);
             },
         .olderAdapter = DHCHAP_STATUS_NOT_OFFERED,
         .adapterWithoutDhchap = DHCHAP_STATUS_NOT_OFFERED,
         .remotePort = RM_STATUS_ERROR,  // supports remote ports, but LOCAL_HOST is not their host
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
    ASSERT_EQ(setEntries({createDhchapEntry(first, 1)}), RM_STATUS_OK);
    ASSERT_EQ(setSecrets(1, RIGHT_SECRET), RM_STATUS_OK);
    const HBA_NAME remoteEntity = getEntityName(1);  // this host does not have this port
    for (const auto& row : rows) {
        SCOPED_TRACE(row.driverCall);
        EXPECT_EQ(row.call(LOCAL_HOST, wwpnOf(port(PELLIX))), row.olderAdapter);
        EXPECT_EQ(row.call(LOCAL_HOST, wwpnOf(port(SILVAR))), row.adapterWithoutDhchap);
        EXPECT_EQ(row.call(LOCAL_HOST, remoteEntity), row.remotePort);
        sim::injectFault({.call = row.driverCall, .result = DRIVER_STORE_FAILED});
        EXPECT_EQ(row.call(LOCAL_HOST, first), row.storeFailed);
        const AdapterLock operationOnOtherPort(port(DIREZOV_G5, 1)->board);
        EXPECT_EQ(row.call(LOCAL_HOST, first), row.busyAdapter) << "the other port of the adapter is busy";
    }
    EXPECT_EQ(sim::callCount(port(PELLIX)->board, "KDL_PersistAuthConfig"), 0u)
        << "an older adapter cannot save entries";

    // Invalid arguments
    EXPECT_EQ(setEntries(std::vector(DHCHAP_MAX_ENTRIES + 1, createDhchapEntry(first, 1))),
              DHCHAP_STATUS_TOO_MANY_ENTRIES);
    const List emptyList = createEntryList({}, DHCHAP_OF_PORT);  // invalid: the first entry must name the port
    EXPECT_EQ(RM_GetAuthenticationConfigV2(LOCAL_HOST, first, emptyList.get(), LOCK_PORT_DURING_READ),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetAuthenticationState(LOCAL_HOST, first, nullptr), RM_STATUS_ERROR);
    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, nullptr, DELETE_LISTED), RM_STATUS_ERROR);
    EXPECT_EQ(RM_GetAuthConfigList(LOCAL_HOST, first, nullptr), DHCHAP_STATUS_NOT_OFFERED);
}

TEST_F(Dhchap, ReportsFailedChangeAndReleasesAdapter)
{
    // testWithEachCallFailing() repeats each change, and each time a different call to the adapter fails. A successful
    // change must be complete and saved, and a failed change must have no effect. The library makes three attempts to
    // save a change, so one failure must not cause a log line about an unsaved change.
    const List firstEntry = createEntryList({createDhchapEntry(first, 1)});
    const std::pair<const char*, std::function<RM_STATUS()>> CHANGES[] = {
        {"new entry", [&] { return setEntries({createDhchapEntry(first, 2)}); }},
        {"new secret", [&] { return setSecrets(1, RIGHT_SECRET); }},
        {"deleted entry",
         [&] { return RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, firstEntry.get(), DELETE_LISTED); }},
        {"deleted configuration", [&] { return RM_DeleteAuthConfigObject(LOCAL_HOST, first); }},
    };
    const auto readConfiguration = [&] { return testing::PrintToString(listEntities()) + readSecrets(1); };
    const auto startWithOneEntry = [&] {
        simulatedAdapters().restoreInitialState();
        EXPECT_EQ(setEntries({createDhchapEntry(first, 1)}), RM_STATUS_OK);
    };
    for (const auto& [title, change] : CHANGES) {
        SCOPED_TRACE(title);

        // Find out what the configuration must be after a successful change.
        startWithOneEntry();
        change();
        const std::string changedConfiguration = readConfiguration();

        // Repeat the change with failures.
        std::string log;
        const auto changeAndLog = [&] {
            RM_STATUS status = RM_STATUS_OK;
            log = captureLog(NO_TRACES, [&] { status = change(); });
            return status;
        };
        const auto check = [&](const sim::Outcome& outcome) {
            const bool isSuccess = outcome.status == RM_STATUS_OK;
            // An AllPortsLock is true if it could acquire the semaphores of all ports of the adapter.
            EXPECT_TRUE(AllPortsLock(first)) << "the library must have released all ports";
            const bool hasChanged = readConfiguration() == changedConfiguration;
            EXPECT_EQ(hasChanged, isSuccess);
            sim::reboot(WARM);
            if (isSuccess) {
                EXPECT_EQ(readConfiguration(), changedConfiguration) << "a successful change must be saved";
            }
            EXPECT_FALSE(hasLineForUnsavedChange(log)) << log;
        };
        sim::testWithEachCallFailing({.prepare = startWithOneEntry, .operation = changeAndLog, .check = check});
    }
}

TEST_F(Dhchap, SavesChangeUnlessThreeAttemptsFail)
{
    // A change that cannot be saved succeeds nevertheless, but is logged. After a reboot, the old secret is back.
    // readSecrets() returns "local/remote".
    const struct {
        uint32_t failures;
        const char* secretsAfterReboot;
        bool isLogged;
    } rows[] = {{.failures = 3, .secretsAfterReboot = "the old secret/", .isLogged = true},
                {.failures = 2, .secretsAfterReboot = "the new secret/", .isLogged = false}};
    ASSERT_EQ(setEntries({createDhchapEntry(first, 1)}), RM_STATUS_OK);
    ASSERT_EQ(setSecrets(1, "the old secret"), RM_STATUS_OK);
    for (const char* call : {"KDL_GetAuthConfigV2", "KDL_PersistAuthConfig"}) {
        for (const auto& row : rows) {
            SCOPED_TRACE(testing::Message() << call << " fails " << row.failures << " times");
            sim::injectFault({.call = call, .times = row.failures, .result = 1});
            const std::string log =
                captureLog(NO_TRACES, [&] { EXPECT_EQ(setSecrets(1, "the new secret"), RM_STATUS_OK); });
            EXPECT_EQ(hasLineForUnsavedChange(log), row.isLogged) << log;
            sim::reboot(WARM);
            EXPECT_EQ(readSecrets(1), row.secretsAfterReboot);
            ASSERT_EQ(setSecrets(1, "the old secret"), RM_STATUS_OK);
        }
    }
}

TEST_F(Dhchap, RefusesToRemoveConfigurationWhileAnyPortUsesIt)
{
    // `first` and `second` are the ports of one adapter. This adapter has an entry, for its first port. Two ports
    // authenticate: the second port of this adapter, and a port of another adapter.
    constexpr uint32_t ONLY_THIS_PORT = 0;
    ASSERT_EQ(setEntries({createDhchapEntry(first, 1)}), RM_STATUS_OK);
    ASSERT_EQ(RM_SetDriverParam(LOCAL_HOST, wwpnOf(port(DIREZOV_G6)), "enable-auth=1", ONLY_THIS_PORT), RM_STATUS_OK);
    ASSERT_EQ(RM_SetDriverParam(LOCAL_HOST, second, "enable-auth=1", ONLY_THIS_PORT), RM_STATUS_OK);

    // While a port of this adapter authenticates, its configuration must not be removed, even if a read of the driver's
    // settings fails.
    sim::testWithEachCallFailing({
        .prepare = [] {},
        .operation = [&] { return RM_DeleteAuthConfigObject(LOCAL_HOST, first); },
        .check = [&](const sim::Outcome&) { EXPECT_THAT(listEntities(), ElementsAre(1)); },
        .expectedStatus = DHCHAP_STATUS_IN_USE,
    });

    // When no port of this adapter authenticates, the configuration can be removed. The other adapter does not matter.
    ASSERT_EQ(RM_SetDriverParam(LOCAL_HOST, second, "enable-auth=0", ONLY_THIS_PORT), RM_STATUS_OK);
    EXPECT_EQ(RM_DeleteAuthConfigObject(LOCAL_HOST, first), RM_STATUS_OK);
    EXPECT_THAT(listEntities(), testing::IsEmpty());
}

TEST_F(Dhchap, AuthenticatesOnlyWithRightSecretAndLogsNoSecret)
{
    const std::pair<const char*, int> SECRETS_AND_RESULTS[] = {{WRONG_SECRET, DHCHAP_FAILED},
                                                               {RIGHT_SECRET, DHCHAP_AUTHENTICATED}};
    testing::internal::CaptureStdout();
    const std::string log = captureLog(ALL_TRACES, [&] {
        ASSERT_EQ(setEntries({createDhchapEntry(first, 1)}), RM_STATUS_OK);
        for (const auto& [secret, expectedState] : SECRETS_AND_RESULTS) {
            SCOPED_TRACE(secret);
            _RM_DHCHAP_STATE state{first, getEntityName(1)};
            EXPECT_EQ(setSecrets(1, secret), RM_STATUS_OK);
            EXPECT_EQ(readSecrets(1), secret + std::string("/"));  // "local/remote", but there is no remote secret
            EXPECT_EQ(RM_InitiateAuthentication(LOCAL_HOST, first, getEntityName(1)), RM_STATUS_OK);
            EXPECT_EQ(RM_GetAuthenticationState(LOCAL_HOST, first, &state), RM_STATUS_OK);
            EXPECT_EQ(state.state, expectedState);
        }
    });
    const std::string printed = testing::internal::GetCapturedStdout();
    EXPECT_THAT(log, HasSubstr("LRM_GetAuthenticationState: auth state=3, failure reason=0, local=1 and remote=0."));
    EXPECT_THAT(log + printed, Not(HasSubstr("secret-of"))) << "both secrets begin with this text";
}

TEST_F(Dhchap, ConfiguresRemotePortWithFirstVersionOfFunctions)
{
    // The first version of the functions works only for remote ports. Its public functions (RM_) are not supported, so
    // the test calls the internal functions (RRM_).
    const HBA_NAME host = startRemoteHost(), name = remoteWwpnOf(port(DIREZOV_G5));
    const Entry entry = createDhchapEntry(name, 1);
    const auto config = loadLe<_RM_DHCHAP_CONFIG>(&entry);  // this record consists of the first fields of an entry
    const _RM_DHCHAP_SECRET none = createSecret(""), wrong = createSecret(WRONG_SECRET),
                            right = createSecret(RIGHT_SECRET);
    const auto changeSecretAndAuthenticate = [&](const _RM_DHCHAP_SECRET& oldSecret,
                                                 const _RM_DHCHAP_SECRET& newSecret) {
        const _RM_DHCHAP_PASSWORD password{.localEntity = name,
                                           .remoteEntity = getEntityName(1),
                                           .currentLocal = oldSecret,
                                           .currentRemote = none,
                                           .newLocal = newSecret,
                                           .newRemote = none};
        _RM_DHCHAP_STATE state{name, getEntityName(1)};
        EXPECT_EQ(RRM_SetAuthenticationPassWord(host, name, &password), RM_STATUS_OK);
        EXPECT_EQ(RRM_InitiateAuthentication(host, name, getEntityName(1)), RM_STATUS_OK);
        EXPECT_EQ(RM_GetAuthenticationState(host, name, &state), RM_STATUS_OK);
        return state;
    };
    const std::string log = captureLog(ALL_TRACES, [&] {
        // The port authenticates only with the right secret.
        ASSERT_EQ(RRM_SetAuthenticationConfig(host, name, &config, &none), RM_STATUS_OK);
        EXPECT_EQ(changeSecretAndAuthenticate(none, wrong).state, DHCHAP_FAILED);
        const _RM_DHCHAP_STATE state = changeSecretAndAuthenticate(wrong, right);
        EXPECT_EQ(state.state, DHCHAP_AUTHENTICATED);
        constexpr size_t INTERVAL = 1;  // the index in `values`
        constexpr uint32_t SECONDS_PER_MINUTE = 60;
        EXPECT_EQ(state.values[INTERVAL], entry.reauthInterval * SECONDS_PER_MINUTE) << "the interval, in seconds";

        // The agent returns the entry and the secret that were written above.
        _RM_DHCHAP_CONFIG readConfig{name, getEntityName(1)};
        EXPECT_EQ(RRM_GetAuthenticationConfig(host, name, &readConfig), RM_STATUS_OK);
        EXPECT_EQ(hexText(&readConfig, sizeof readConfig), hexText(&config, sizeof config));
        _RM_DHCHAP_PASSWORD password{name, getEntityName(1)};
        EXPECT_EQ(RRM_GetAuthenticationPassWord(host, name, &password), RM_STATUS_OK);
        EXPECT_EQ(getSecretText(password.currentLocal), RIGHT_SECRET);
        EXPECT_EQ(password.newLocal.kind, DHCHAP_SECRET_NONE << 8) << "the byte order of this field is not converted";

        // The agent lists one entity. The capacity of the list can be up to 256 entities.
        constexpr uint32_t MAX_ENTITIES = 256;
        const auto list = createEntityList(MAX_ENTITIES);
        list->count = 0;
        EXPECT_EQ(RRM_GetAuthConfigList(host, name, list.get()), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        EXPECT_EQ(list->count, 1u);
        list->count = MAX_ENTITIES;
        EXPECT_EQ(RRM_GetAuthConfigList(host, name, list.get()), RM_STATUS_OK);
        EXPECT_EQ(list->count, 1u);
        list->count = MAX_ENTITIES + 1;
        EXPECT_EQ(RRM_GetAuthConfigList(host, name, list.get()), RM_STATUS{DHCHAP_STATUS_BAD_VALUE});
        EXPECT_EQ(list->count, MAX_ENTITIES + 1);
        EXPECT_EQ(list->entities[0], getEntityName(1));

        // The entry can be deleted only with the right secret.
        constexpr RM_STATUS SECRET_IS_WRONG = 73;  // a code without a public name
        EXPECT_EQ(RRM_DeleteAuthenticationConfig(host, name, getEntityName(1), &wrong), SECRET_IS_WRONG);
        EXPECT_EQ(RRM_DeleteAuthenticationConfig(host, name, getEntityName(1), &right), RM_STATUS_OK);
        EXPECT_EQ(RRM_GetAuthenticationConfig(host, name, &readConfig), RM_STATUS_ERROR_NOT_CONFIGURED);
    });

    // The log contains the requests, for example this line with the size of the buffer for the reply.
    EXPECT_THAT(log, HasSubstr("dhchapAuthentication: Before call IssueMgmtCmd: rSize=000002b8"));
    // The log does not contain the secrets. Their start, "secr", must not appear as text or as a hexadecimal word, in
    // either byte order.
    for (const char* formattedSecret : {"secr", "rces", "73656372", "72636573"})
        EXPECT_THAT(log, Not(HasSubstr(formattedSecret)));
}
