// Simulates the driver calls for DH-CHAP authentication. All ports of an adapter share one set of configuration entries
// and secrets.
//
// Settings of a port in the scenario:
//   authentication.secret         the local secret that the remote entities expect
//   authentication.remote-secret  the secret that the remote entities use; only checked if an entry is bidirectional
#include <algorithm>
#include <span>

#include "RmDhchap.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/adapters/Driver.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/driverlibrary/Calls.h"

using namespace sim;

namespace {

enum Result : int {
    NOT_CONFIGURED = 0x8001,
    AUTHENTICATION_DISABLED = 0x8002,
    NO_LINK = 0x8003,
    UNKNOWN_LOCAL_PORT = 0x8005,
    BAD_SECRET = 0x8006,
    BAD_VALUE = 0x8007,
    LIST_FULL = 0x8008,
    NO_OBJECT_STORE = 0x8031,
    SOME_ENTRIES_FAILED = 0x8032,
};

using Entry = _RM_DHCHAP_CONFIG_V2;
using Secrets = _RM_DHCHAP_SECRETS_V2;

// Identifies a connection by its two ends. The records Entry, Secrets and _RM_DHCHAP_STATE have the same two members.
// So PairTable::find() accepts each of these records instead of an EntityPair.
struct EntityPair {
    HBA_NAME localEntity;  // the name of a local port
    HBA_NAME remoteEntity;
};

// A list of records, at most one for each pair of a local port and a remote entity.
template <typename Record>
struct PairTable {
    uint32_t count;
    Record records[64];

    std::span<Record> all() { return {records, count}; }
    Record* find(const auto& pair)
    {
        for (Record& record : all())
            if (record.localEntity == pair.localEntity && record.remoteEntity == pair.remoteEntity)
                return &record;
        return nullptr;
    }
    // Returns false if the table is full.
    bool addOrReplace(const Record& record)
    {
        Record* place = find(record);
        if (!place) {
            if (count == std::size(records))
                return false;
            place = &records[count++];
        }
        *place = record;
        return true;
    }
    // Returns false if the table has no record for this pair.
    bool remove(const auto& pair)
    {
        Record* place = find(pair);
        if (!place)
            return false;
        std::copy(place + 1, records + count, place);
        --count;
        return true;
    }
};

struct Configuration {
    PairTable<Entry> entries;
    PairTable<Secrets> secrets;
};

struct Authentication {
    uint32_t reloadCount;         // DriverRecord::reloadCount at the time when the saved configuration was restored
    Configuration configuration;  // the configuration that the driver uses now
    Configuration savedConfiguration;
    PairTable<_RM_DHCHAP_STATE> states;  // the results of the last authentications
};

// Locks the adapter, runs work(port, authentication), and returns its result. If the driver was reloaded since the last
// call, first restores the saved configuration.
template <typename Work>
int runWithAuthenticationData(int board, const char* call, Work work)
{
    return runOnBoard(board, call, [&](Port& port) -> int {
        const Port& adapter = firstPortOfAdapter(port);
        const std::lock_guard lock(adapter);
        Authentication& authentication = adapter.record<Authentication>("authentication");
        const uint32_t reloadCount = getDriverRecord(adapter).reloadCount;
        if (authentication.reloadCount != reloadCount) {
            authentication.reloadCount = reloadCount;
            authentication.configuration = authentication.savedConfiguration;
            authentication.states = {};
        }
        return work(port, authentication);
    });
}

// Returns the first entry. The entries follow the record in memory.
Entry* getAuthenticationEntries(KdlAuthConfig* config)
{
    return reinterpret_cast<Entry*>(config + 1);
}

bool isOnSameAdapter(const Port& port, const HBA_NAME& name)
{
    return std::ranges::any_of(portsOfAdapter(port),
                               [&](const Port* one) { return memcmp((*one)->wwpn, name.wwn, sizeof name) == 0; });
}

int checkAuthenticationEntry(const Port& port, const Entry& entry)
{
    constexpr uint16_t MIN_TIMEOUT = 20, MAX_TIMEOUT = 999;
    if (!isOnSameAdapter(port, entry.localEntity))
        return UNKNOWN_LOCAL_PORT;
    const bool isValid = entry.timeout >= MIN_TIMEOUT && entry.timeout <= MAX_TIMEOUT &&
                         entry.mode >= DHCHAP_DISABLED && entry.mode <= DHCHAP_PASSIVE &&
                         std::ranges::max(entry.hashPriority) <= DHCHAP_SHA1 &&
                         std::ranges::max(entry.groupPriority) <= DHCHAP_GROUP_2048;
    return isValid ? int{KDL_OK} : BAD_VALUE;
}

// Calls change(entry) for every entry of the caller's list, and stores the result in Entry::status. It continues with
// the next entry if a change fails.
template <typename Change>
int changeEachEntry(KdlAuthConfig* config, Change change)
{
    if (!config || config->version != 1)
        return KDL_FAILED;
    int result = KDL_OK;
    for (Entry& entry : std::span(getAuthenticationEntries(config), config->count)) {
        entry.status = static_cast<uint32_t>(change(entry));
        if (entry.status)
            result = SOME_ENTRIES_FAILED;
    }
    return result;
}

// Returns the secrets for the connection between a local port and a remote entity. `pair` contains the names of both,
// see EntityPair. Returns a record without secrets if none are stored.
Secrets getSecretsForConnection(Configuration& configuration, const auto& pair)
{
    const Secrets* stored = configuration.secrets.find(pair);
    const _RM_DHCHAP_SECRET none{.kind = DHCHAP_SECRET_NONE};
    return stored ? *stored : Secrets{pair.localEntity, pair.remoteEntity, none, none};
}

// Returns false if the new secret is not valid. If its kind is DHCHAP_SECRET_NONE, the old secret does not change.
bool replaceSecret(_RM_DHCHAP_SECRET& secret, const _RM_DHCHAP_SECRET& newSecret)
{
    if (newSecret.kind == DHCHAP_SECRET_NONE)
        return true;
    constexpr uint16_t MIN_LENGTH = 12;
    if ((newSecret.kind != DHCHAP_SECRET_TEXT && newSecret.kind != DHCHAP_SECRET_BINARY) ||
        newSecret.length < MIN_LENGTH || newSecret.length > sizeof newSecret.value)
        return false;
    secret = {newSecret.length, newSecret.kind, {}};
    std::copy_n(newSecret.value, newSecret.length, secret.value);
    return true;
}

bool isSecretEqualTo(const _RM_DHCHAP_SECRET& secret, const std::string& expected)
{
    return std::string(secret.value, secret.value + secret.length) == expected;
}

// Simulates an authentication with the remote entity, and stores its result in `state`.
void simulateAuthentication(const Port& port, const Entry& entry, const Secrets& secrets, _RM_DHCHAP_STATE& state)
{
    // Reasons for a failure
    constexpr uint8_t LOCAL_SECRET_REJECTED = 5, REMOTE_SECRET_REJECTED = 6;
    enum { TYPE, HASH, GROUP };                       // indexes in state.details: what both sides have agreed on
    enum { SECONDS_SINCE_LAST, SECONDS_UNTIL_NEXT };  // indexes in state.values
    constexpr uint32_t SECONDS_PER_MINUTE = 60;
    const bool isBidirectional = entry.flags & DHCHAP_BIDIRECTIONAL;
    state.state = DHCHAP_FAILED;
    // The settings are the secrets that the remote entity has stored. The adapter must have stored the same secrets.
    if (!isSecretEqualTo(secrets.localSecret, port.setting("authentication.secret", "secret-of-the-port"))) {
        state.failureReason = LOCAL_SECRET_REJECTED;
    } else if (isBidirectional && !isSecretEqualTo(secrets.remoteSecret, port.setting("authentication.remote-secret",
                                                                                      "secret-of-the-fabric"))) {
        state.failureReason = REMOTE_SECRET_REJECTED;
    } else {
        state.state = DHCHAP_AUTHENTICATED;
        state.flags = DHCHAP_STATE_LOCAL | (isBidirectional ? DHCHAP_STATE_REMOTE : 0);
        state.details[TYPE] = entry.typePriority[0];
        state.details[HASH] = entry.hashPriority[0];
        state.details[GROUP] = entry.groupPriority[0];
        state.values[SECONDS_SINCE_LAST] = 1;
        state.values[SECONDS_UNTIL_NEXT] = entry.reauthInterval * SECONDS_PER_MINUTE;
    }
}

}  // namespace

int KDL_GetAuthConfigV2(int board, HBA_NAME key, KdlAuthConfig* config, uint8_t /*flag*/)
{
    return runWithAuthenticationData(board, __func__, [&](Port&, Authentication& authentication) -> int {
        // The name of a local port selects its entries. A key of zeros selects the entry for the two names in the first
        // record of `config`. A key of 0xFF bytes selects all entries.
        const bool selectsPair = key == HBA_NAME{};
        const bool selectsAll = std::ranges::count(key.wwn, 0xFF) == sizeof key;
        if (!config || config->version != 1 || (selectsPair && config->count == 0))
            return KDL_FAILED;
        std::vector<Entry> found;
        if (selectsPair) {
            const Entry* entry = authentication.configuration.entries.find(*getAuthenticationEntries(config));
            if (!entry)
                return NOT_CONFIGURED;
            found.push_back(*entry);
        } else {
            std::ranges::copy_if(authentication.configuration.entries.all(), std::back_inserter(found),
                                 [&](const Entry& entry) { return selectsAll || entry.localEntity == key; });
        }
        const size_t capacity = config->count;
        const size_t copied = std::min(capacity, found.size());
        std::copy_n(found.begin(), copied, getAuthenticationEntries(config));
        fillRestWithMeaninglessBytes(getAuthenticationEntries(config), copied * sizeof(Entry),
                                     capacity * sizeof(Entry));
        config->count = static_cast<uint32_t>(found.size());
        return KDL_OK;
    });
}

int KDL_SetAuthConfigV2(int board, KdlAuthConfig* config)
{
    return runWithAuthenticationData(board, __func__, [&](Port& port, Authentication& authentication) {
        // Stores each entry of the caller's list in the configuration of the driver.
        return changeEachEntry(config, [&](const Entry& entry) -> int {
            if (const int error = checkAuthenticationEntry(port, entry))
                return error;
            return authentication.configuration.entries.addOrReplace(entry) ? int{KDL_OK} : LIST_FULL;
        });
    });
}

int KDL_DeleteAuthConfigV2(int board, KdlAuthConfig* config, uint8_t flag)
{
    return runWithAuthenticationData(board, __func__, [&](Port&, Authentication& authentication) -> int {
        if (flag == DHCHAP_DELETE_ALL && !config) {
            authentication.configuration = {};
            return KDL_OK;
        }
        return changeEachEntry(config, [&](const Entry& entry) -> int {
            if (!authentication.configuration.entries.remove(entry))
                return NOT_CONFIGURED;
            authentication.configuration.secrets.remove(entry);
            return KDL_OK;
        });
    });
}

int KDL_PersistAuthConfig(int board)
{
    return runWithAuthenticationData(board, __func__, [](Port& port, Authentication& authentication) -> int {
        if (port->sliMode < KDL_SLI_4)
            return NO_OBJECT_STORE;
        authentication.savedConfiguration = authentication.configuration;
        return KDL_OK;
    });
}

// Deletes all entries and secrets of the adapter: those in use, and also those that were saved for the next start of
// the driver.
int KDL_DeleteAuthConfigObject(int board)
{
    return runWithAuthenticationData(board, __func__, [](Port& port, Authentication& authentication) -> int {
        if (port->sliMode < KDL_SLI_4)
            return NO_OBJECT_STORE;
        authentication.savedConfiguration = authentication.configuration = {};
        return KDL_OK;
    });
}

int KDL_GetAuthPasswordV2(int board, Secrets* secrets, uint8_t /*flag*/)
{
    return runWithAuthenticationData(board, __func__, [&](Port&, Authentication& authentication) -> int {
        if (!secrets)
            return KDL_FAILED;
        // The caller passes the names of the two entities in *secrets.
        *secrets = getSecretsForConnection(authentication.configuration, *secrets);
        return KDL_OK;
    });
}

int KDL_SetAuthPasswordV2(int board, const Secrets* secrets)
{
    return runWithAuthenticationData(board, __func__, [&](Port& port, Authentication& authentication) -> int {
        if (!secrets)
            return KDL_FAILED;
        if (!isOnSameAdapter(port, secrets->localEntity))
            return UNKNOWN_LOCAL_PORT;
        // If the caller sets only one of the two secrets, the other one does not change.
        Secrets changed = getSecretsForConnection(authentication.configuration, *secrets);
        if (!replaceSecret(changed.localSecret, secrets->localSecret) ||
            !replaceSecret(changed.remoteSecret, secrets->remoteSecret))
            return BAD_SECRET;
        return authentication.configuration.secrets.addOrReplace(changed) ? int{KDL_OK} : LIST_FULL;
    });
}

int KDL_InitiateAuthentication(int board, HBA_NAME localPort, HBA_NAME remoteEntity)
{
    return runWithAuthenticationData(board, __func__, [&](Port& port, Authentication& authentication) -> int {
        const EntityPair pair{localPort, remoteEntity};
        const Entry* entry = authentication.configuration.entries.find(pair);
        if (!entry)
            return NOT_CONFIGURED;
        if (entry->mode == DHCHAP_DISABLED)
            return AUTHENTICATION_DISABLED;
        if (!isOnline(port))
            return NO_LINK;
        // A failed authentication also has a state, and KDL_GetAuthStatus() reports this state.
        _RM_DHCHAP_STATE newState{pair.localEntity, pair.remoteEntity};
        simulateAuthentication(port, *entry, getSecretsForConnection(authentication.configuration, pair), newState);
        return authentication.states.addOrReplace(newState) ? int{KDL_OK} : LIST_FULL;
    });
}

int KDL_GetAuthStatus(int board, _RM_DHCHAP_STATE* state)
{
    return runWithAuthenticationData(board, __func__, [&](Port&, Authentication& authentication) -> int {
        if (!state)
            return KDL_FAILED;
        if (!authentication.configuration.entries.find(*state))
            return NOT_CONFIGURED;
        const _RM_DHCHAP_STATE* last = authentication.states.find(*state);
        *state = last ? *last : _RM_DHCHAP_STATE{state->localEntity, state->remoteEntity, DHCHAP_INACTIVE};
        return KDL_OK;
    });
}
