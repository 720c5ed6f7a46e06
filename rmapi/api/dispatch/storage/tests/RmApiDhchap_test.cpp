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

constexpr char RIGHT[] = "secret-of-the-port";

HBA_NAME entity(int number)
{
    return {{0x20, 0, 0, 0xA5, 0, 0, 0, uint8_t(number)}};
}

Entry entryFor(HBA_NAME port, int number)
{
    return {port, entity(number), uint16_t(300 + number), DHCHAP_ENABLED,          0,
            {1},  {2, 1},         {5, 4, 3, 2, 1},        1000u + uint32_t(number)};
}

List listOf(const std::vector<Entry>& entries, uint32_t selector = 0)
{
    List list = makeEntryList(&_RM_DHCHAP_CONFIG_LIST::count, uint32_t(entries.size()));
    list->selector = selector;
    std::ranges::copy(entries, list->entries);
    return list;
}

_RM_DHCHAP_SECRET secret(std::string_view text)
{
    _RM_DHCHAP_SECRET made{uint16_t(text.size()), uint16_t(text.empty() ? DHCHAP_SECRET_NONE : DHCHAP_SECRET_TEXT), {}};
    std::ranges::copy(text, made.value);
    return made;
}

std::string textOf(const _RM_DHCHAP_SECRET& secret)
{
    return {secret.value, secret.value + secret.length};
}

class Dhchap : public TwoHostsTest {
protected:
    RM_STATUS set(const std::vector<Entry>& entries) const
    {
        return RM_SetAuthenticationConfigV2(LOCAL_HOST, first, listOf(entries).get());
    }
    RM_STATUS setSecrets(int number, std::string_view local, std::string_view remote = "") const
    {
        const _RM_DHCHAP_SECRETS_V2 secrets{first, entity(number), secret(local), secret(remote)};
        return RM_SetAuthenticationSecret(LOCAL_HOST, first, &secrets);
    }
    // The numbers of the entities that have an entry, asked through the adapter's other port.
    std::vector<int> entities(uint32_t selector = 0, const Entry& key = {}) const
    {
        const List list = listOf(std::vector(48, key), selector);
        EXPECT_EQ(RM_GetAuthenticationConfigV2(LOCAL_HOST, second, list.get(), 0), 0u);
        std::vector<int> numbers;
        for (const Entry& entry : std::span(list->entries, list->count))
            numbers.push_back(entry.remoteEntity.wwn[7]);
        return numbers;
    }
    // Or the status.
    std::string secretsOf(int number) const
    {
        _RM_DHCHAP_SECRETS_V2 secrets{first, entity(number)};
        const RM_STATUS status = RM_GetAuthenticationSecret(LOCAL_HOST, second, &secrets, 1);
        return status ? std::to_string(status) : textOf(secrets.localSecret) + "/" + textOf(secrets.remoteSecret);
    }

    const HBA_NAME first = wwpnOf(port(0xE200)), second = wwpnOf(port(0xE200, 1));
};

}  // namespace

// Before any test that leaves threads behind.
TEST_F(StorageTest, TwoProcessesChangeOneAdapterAndLoseNothing)
{
    const HBA_NAME ports[] = {wwpnOf(port(0xE200)), wwpnOf(port(0xE200, 1))};
    const auto change = [&](int who) {
        for (int i = 0; i < 20; ++i) {
            RM_STATUS status;
            while ((status = RM_SetAuthenticationConfigV2({}, ports[who], listOf({entryFor(ports[who], i)}).get())) ==
                   64) {
            }
            if (status)
                return false;
        }
        return true;
    };
    const pid_t child = fork();
    if (child == 0)
        _exit(change(1) ? 0 : 1);
    EXPECT_TRUE(change(0));
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);

    sim::reboot(true);
    const List list = listOf(std::vector<Entry>(48));
    EXPECT_EQ(RM_GetAuthenticationConfigV2({}, ports[0], list.get(), 1), 0u);
    EXPECT_EQ(list->count, 40u);
}

TEST_F(Dhchap, EntriesAndTheirSecretsOutlastARestart)
{
    Entry both = entryFor(first, 1);
    both.flags = 0xFF;
    ASSERT_EQ(set({both, entryFor(first, 2), entryFor(second, 3)}), 0u);
    ASSERT_EQ(setSecrets(1, "one", "two"), 0u);
    ASSERT_EQ(setSecrets(1, "", "three"), 0u);
    ASSERT_EQ(setSecrets(9, "without an entry"), 0u);
    EXPECT_EQ(secretsOf(9), "without an entry/");
    sim::reboot(true);

    EXPECT_THAT(entities(), ElementsAre(1, 2, 3));
    EXPECT_THAT(entities(DHCHAP_OF_PORT, entryFor(second, 1)), ElementsAre(3));
    EXPECT_THAT(entities(DHCHAP_OF_PAIR, entryFor(first, 2)), ElementsAre(2));
    EXPECT_EQ(secretsOf(1), "one/three");
    EXPECT_EQ(secretsOf(9), "70");

    const List cut = listOf({{.flags = 0x80, .status = 7, .reserved = 8}});
    ASSERT_EQ(RM_GetAuthenticationConfigV2(LOCAL_HOST, first, cut.get(), 1), 0u);
    EXPECT_EQ(cut->count, 1u);
    both.flags = 0x81, both.status = 7, both.reserved = 8;
    EXPECT_EQ(hexText(cut->entries, sizeof both), hexText(&both, sizeof both));

    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, listOf({entryFor(first, 2)}).get(), 0), 0u);
    sim::reboot(false);
    EXPECT_THAT(entities(), ElementsAre(1, 3));
    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, nullptr, DHCHAP_DELETE_ALL), 0u);
    sim::reboot(false);
    EXPECT_THAT(entities(), ElementsAre());
}

TEST_F(Dhchap, EntriesThatAreTakenAreSavedBesideOneThatIsNot)
{
    const List list = listOf({entryFor(first, 1), entryFor(first, 2), entryFor(first, 3)});
    list->entries[0].status = 55;
    list->entries[1].mode = 9;
    const auto statuses = [&] {
        return std::array{list->entries[0].status, list->entries[1].status, list->entries[2].status};
    };
    EXPECT_EQ(RM_SetAuthenticationConfigV2(LOCAL_HOST, first, list.get()), 93u);
    EXPECT_THAT(statuses(), ElementsAre(0, 74, 0));
    sim::reboot(true);
    EXPECT_THAT(entities(), ElementsAre(1, 3));

    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, list.get(), 0), 93u);
    EXPECT_THAT(statuses(), ElementsAre(0, 70, 0));
    sim::resetCallCounts();
    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, list.get(), 0), 93u);
    EXPECT_EQ(sim::callCount(-1, "KDL_PersistAuthConfig"), 0u) << "nothing has changed";
}

TEST_F(Dhchap, EachCallHasItsGate)
{
    _RM_DHCHAP_SECRETS_V2 secrets;
    _RM_DHCHAP_STATE state;
    const auto one = [](HBA_NAME port) { return listOf({entryFor(port, 1)}); };
    const auto pair = [&](HBA_NAME port) { return &(secrets = {port, entity(1), secret(RIGHT), secret("")}); };
    const struct {
        std::function<RM_STATUS(HBA_NAME host, HBA_NAME port)> call;
        RM_STATUS older, without, elsewhere, busy, driverSays80;
        const char* driverCall;
    } rows[] = {
        {[&](auto host, auto port) { return RM_GetAuthenticationConfigV2(host, port, one(port).get(), 1); }, 251, 251,
         122, 64, 650, "KDL_GetAuthConfigV2"},
        {[&](auto host, auto port) { return RM_SetAuthenticationConfigV2(host, port, one(port).get()); }, 0, 251, 122,
         64, 650, "KDL_SetAuthConfigV2"},
        {[&](auto host, auto port) { return RM_DeleteAuthenticationConfigV2(host, port, one(port).get(), 0); }, 0, 251,
         122, 64, 650, "KDL_DeleteAuthConfigV2"},
        {[&](auto host, auto port) { return RM_SetAuthenticationSecret(host, port, pair(port)); }, 0, 251, 122, 64, 650,
         "KDL_SetAuthPasswordV2"},
        {[&](auto host, auto port) { return RM_GetAuthenticationSecret(host, port, pair(port), 0); }, 251, 251, 122, 0,
         650, "KDL_GetAuthPasswordV2"},
        {[&](auto host, auto port) { return RM_InitiateAuthentication(host, port, entity(1)); }, 86, 86, 122, 0, 80,
         "KDL_InitiateAuthentication"},
        {[&](auto host, auto port) {
             return RM_GetAuthenticationState(host, port, &(state = {port, entity(1)}));
         },
         86, 86, 1, 0, 80, "KDL_GetAuthStatus"},
        {RM_PersistAuthenticationConfig, 251, 251, 122, 64, 80, "KDL_PersistAuthConfig"},
        {RM_DeleteAuthConfigObject, 251, 251, 122, 185, 80, "KDL_DeleteAuthConfigObject"},  // asks each port first
    };
    ASSERT_EQ(set({entryFor(first, 1)}), 0u);
    ASSERT_EQ(setSecrets(1, RIGHT), 0u);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.driverCall);
        EXPECT_EQ(row.call(LOCAL_HOST, wwpnOf(port(0xF100))), row.older);
        EXPECT_EQ(row.call(LOCAL_HOST, wwpnOf(port(0xE100))), row.without);
        EXPECT_EQ(row.call(LOCAL_HOST, entity(1)), row.elsewhere);
        sim::injectFault({.call = row.driverCall, .result = 0x800D});
        EXPECT_EQ(row.call(LOCAL_HOST, first), row.driverSays80);
        const AdapterLock otherPort(port(0xE200, 1)->board);
        EXPECT_EQ(row.call(LOCAL_HOST, first), row.busy) << "while the adapter's other port is held";
    }
    EXPECT_EQ(sim::callCount(port(0xF100)->board, "KDL_PersistAuthConfig"), 0u);

    EXPECT_EQ(set(std::vector(17, entryFor(first, 1))), 653u);
    EXPECT_EQ(RM_GetAuthenticationConfigV2(LOCAL_HOST, first, listOf({}, DHCHAP_OF_PORT).get(), 0), 4u);
    EXPECT_EQ(RM_GetAuthenticationState(LOCAL_HOST, first, nullptr), 1u);
    EXPECT_EQ(RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, nullptr, 0), 1u);
    EXPECT_EQ(RM_GetAuthConfigList(LOCAL_HOST, first, nullptr), 86u);
}

TEST_F(Dhchap, AFailedCallIsReportedAndLeavesTheAdapterFree)
{
    const std::function<RM_STATUS()> changes[] = {
        [&] { return set({entryFor(first, 2)}); },
        [&] { return setSecrets(1, RIGHT); },
        [&] { return RM_DeleteAuthenticationConfigV2(LOCAL_HOST, first, listOf({entryFor(first, 1)}).get(), 0); },
        [&] { return RM_DeleteAuthConfigObject(LOCAL_HOST, first); },
    };
    const auto configuration = [&] { return testing::PrintToString(entities()) + secretsOf(1); };
    const auto prepare = [&] {
        store().reset();
        EXPECT_EQ(set({entryFor(first, 1)}), 0u);
    };
    for (const auto& change : changes) {
        prepare();
        change();
        const std::string changed = configuration();
        std::string log;
        sim::testWithEachCallFailing({
            .prepare = prepare,
            .operation =
                [&] {
                    RM_STATUS status = 0;
                    log = captureLog(0, [&] { status = change(); });
                    return status;
                },
            .check =
                [&](const sim::Outcome& outcome) {
                    EXPECT_TRUE(AllPortsLock(first));
                    EXPECT_EQ(outcome.status == 0, configuration() == changed);
                    sim::reboot(false);
                    EXPECT_TRUE(outcome.status || configuration() == changed) << "it is saved, too";
                    EXPECT_EQ(log.find(": Board 0, WWPN 10:00:02:D0:F0:"), std::string::npos) << log;
                },
        });
    }
}

TEST_F(Dhchap, WhatIsInForceIsSavedOnceTheAdapterIsNoLongerBusy)
{
    ASSERT_EQ(set({entryFor(first, 1)}), 0u);
    ASSERT_EQ(setSecrets(1, "old"), 0u);
    for (const char* call : {"KDL_GetAuthConfigV2", "KDL_PersistAuthConfig"})
        for (const auto& [failures, secret] : {std::pair{3u, "old/"}, {2u, "new/"}}) {
            sim::injectFault({.call = call, .times = failures, .result = 1});
            const std::string log = captureLog(0, [&] { EXPECT_EQ(setSecrets(1, "new"), 0u); });
            EXPECT_EQ(log.find(": Board 0, WWPN 10:00:02:D0:F0:") != std::string::npos, failures == 3) << log;
            sim::reboot(false);
            EXPECT_EQ(secretsOf(1), secret) << call;
            ASSERT_EQ(setSecrets(1, "old"), 0u);
        }
}

TEST_F(Dhchap, ConfigurationStaysWhileAnyPortOfTheAdapterAuthenticates)
{
    ASSERT_EQ(set({entryFor(first, 1)}), 0u);
    ASSERT_EQ(RM_SetDriverParam(LOCAL_HOST, wwpnOf(port(0xE300)), "enable-auth=1", 0), 0u);
    ASSERT_EQ(RM_SetDriverParam(LOCAL_HOST, second, "enable-auth=1", 0), 0u);
    sim::testWithEachCallFailing({
        .prepare = [] {},
        .operation = [&] { return RM_DeleteAuthConfigObject(LOCAL_HOST, first); },
        .check = [&](const sim::Outcome&) { EXPECT_THAT(entities(), ElementsAre(1)); },
        .expectedStatus = 76,
    });
    ASSERT_EQ(RM_SetDriverParam(LOCAL_HOST, second, "enable-auth=0", 0), 0u);
    EXPECT_EQ(RM_DeleteAuthConfigObject(LOCAL_HOST, first), 0u);
    EXPECT_THAT(entities(), ElementsAre());
}

TEST_F(Dhchap, OnlyTheRightSecretAuthenticatesAndNoneIsLogged)
{
    testing::internal::CaptureStdout();
    const std::string log = captureLog(~0u, [&] {
        ASSERT_EQ(set({entryFor(first, 1)}), 0u);
        for (const auto& [text, expected] :
             {std::pair{"secret-of-the-wrong-port", DHCHAP_FAILED}, {RIGHT, DHCHAP_AUTHENTICATED}}) {
            _RM_DHCHAP_STATE state{first, entity(1)};
            EXPECT_EQ(setSecrets(1, text), 0u);
            EXPECT_EQ(secretsOf(1), text + std::string("/"));
            EXPECT_EQ(RM_InitiateAuthentication(LOCAL_HOST, first, entity(1)), 0u);
            EXPECT_EQ(RM_GetAuthenticationState(LOCAL_HOST, first, &state), 0u);
            EXPECT_EQ(state.state, expected);
        }
    });
    const std::string printed = testing::internal::GetCapturedStdout();
    EXPECT_THAT(log, HasSubstr("LRM_GetAuthenticationState: auth state=3, failure reason=0, local=1 and remote=0."));
    EXPECT_THAT(log + printed, Not(HasSubstr("secret-of")));
}

TEST_F(Dhchap, AnotherHostIsSetUpByTheFirstVersionAndTellsItsState)
{
    const HBA_NAME host = startRemoteHost(), name = remoteWwpnOf(port(0xE200));
    const Entry entry = entryFor(name, 1);
    const auto config = loadLe<_RM_DHCHAP_CONFIG>(&entry);
    const _RM_DHCHAP_SECRET none = secret(""), wrong = secret("secret-of-the-wrong-port"), right = secret(RIGHT);
    const auto authenticate = [&](const _RM_DHCHAP_SECRET& before, const _RM_DHCHAP_SECRET& now) {
        const _RM_DHCHAP_PASSWORD password{name, entity(1), before, none, now, none};
        _RM_DHCHAP_STATE state{name, entity(1)};
        EXPECT_EQ(RRM_SetAuthenticationPassWord(host, name, &password), 0u);
        EXPECT_EQ(RRM_InitiateAuthentication(host, name, entity(1)), 0u);
        EXPECT_EQ(RM_GetAuthenticationState(host, name, &state), 0u);
        return state;
    };
    const auto list = static_cast<_RM_DHCHAP_ENTITY_LIST*>(calloc(1, 4 + 256 * 8));
    const EntryList<_RM_DHCHAP_ENTITY_LIST> owner(list);
    const std::string log = captureLog(~0u, [&] {
        ASSERT_EQ(RRM_SetAuthenticationConfig(host, name, &config, &none), 0u);
        EXPECT_EQ(authenticate(none, wrong).state, DHCHAP_FAILED);
        const _RM_DHCHAP_STATE state = authenticate(wrong, right);
        EXPECT_EQ(state.state, DHCHAP_AUTHENTICATED);
        EXPECT_EQ(state.values[1], 1001u * 60);

        _RM_DHCHAP_CONFIG read{name, entity(1)};
        EXPECT_EQ(RRM_GetAuthenticationConfig(host, name, &read), 0u);
        EXPECT_EQ(hexText(&read, sizeof read), hexText(&config, sizeof config));
        _RM_DHCHAP_PASSWORD password{name, entity(1)};
        EXPECT_EQ(RRM_GetAuthenticationPassWord(host, name, &password), 0u);
        EXPECT_EQ(textOf(password.currentLocal), RIGHT);
        EXPECT_EQ(password.newLocal.kind, DHCHAP_SECRET_NONE << 8) << "as it came";

        for (const auto& [room, status] : {std::pair{0u, 191u}, {256, 0}, {257, 74}}) {
            list->count = room;
            EXPECT_EQ(RRM_GetAuthConfigList(host, name, list), status);
            EXPECT_EQ(list->count, status == 74 ? room : 1);
        }
        EXPECT_EQ(list->entities[0], entity(1));
        EXPECT_EQ(RRM_DeleteAuthenticationConfig(host, name, entity(1), &wrong), 73u);
        EXPECT_EQ(RRM_DeleteAuthenticationConfig(host, name, entity(1), &right), 0u);
        EXPECT_EQ(RRM_GetAuthenticationConfig(host, name, &read), 70u);
    });
    EXPECT_THAT(log, HasSubstr("dhchapAuthentication: Before call IssueMgmtCmd: rSize=000002b8"));
    for (const char* shown : {"secr", "rces", "73656372", "72636573"})  // as a text or as a word, in either order
        EXPECT_THAT(log, Not(HasSubstr(shown)));
}
