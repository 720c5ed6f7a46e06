// DH-CHAP. Entries and secrets belong to the adapter, whichever port is asked; the driver begins with those that were
// saved. The remote entities of a port know its secret ("authentication.secret") and have one of their own
// ("authentication.remote-secret"), which counts when an entry asks for both directions.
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
    SWITCHED_OFF = 0x8002,
    NO_LINK = 0x8003,
    BAD_SECRET = 0x8004,
    FOREIGN_PORT = 0x8005,
    BAD_VALUE = 0x8007,
    NO_ROOM = 0x8008,
    NOT_OFFERED = 0x8031,
    PARTLY_DONE = 0x8032,
};

using Entry = _RM_DHCHAP_CONFIG_V2;
using Secrets = _RM_DHCHAP_SECRETS_V2;

// Records that each name a pair of a local port and a remote entity.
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
    bool put(const Record& record)
    {
        Record* place = find(record);
        if (!place && count == std::size(records))
            return false;
        *(place ? place : &records[count++]) = record;
        return true;
    }
    bool remove(const auto& pair)
    {
        Record* place = find(pair);
        if (place)
            std::copy(place + 1, records + count--, place);
        return place;
    }
};

struct Configuration {
    PairTable<Entry> entries;
    PairTable<Secrets> secrets;
};

struct Authentication {
    uint32_t loads;  // of the driver, when it took the saved configuration
    Configuration running;
    Configuration saved;
    PairTable<_RM_DHCHAP_STATE> states;
};

// Runs work(port, authentication) with the adapter locked.
template <typename Work>
int onAdapter(int board, const char* call, Work work)
{
    return runOnBoard(board, call, [&](Port& port) -> int {
        const Port& adapter = firstPortOfAdapter(port);
        const std::lock_guard lock(adapter);
        Authentication& known = adapter.record<Authentication>("authentication");
        if (const uint32_t loads = driverRecordOf(adapter).reloadCount; known.loads != loads) {
            known.loads = loads;
            known.running = known.saved;
            known.states = {};
        }
        return work(port, known);
    });
}

Entry* entriesOf(KdlAuthConfig* config)
{
    return reinterpret_cast<Entry*>(config + 1);
}

bool isOfAdapter(const Port& port, const HBA_NAME& name)
{
    return std::ranges::any_of(portsOfAdapter(port),
                               [&](const Port* one) { return memcmp((*one)->wwpn, name.wwn, sizeof name) == 0; });
}

int check(const Port& port, const Entry& entry)
{
    constexpr uint16_t SHORTEST = 20, LONGEST = 999;
    if (!isOfAdapter(port, entry.localEntity))
        return FOREIGN_PORT;
    const bool good = entry.timeout >= SHORTEST && entry.timeout <= LONGEST && entry.mode >= DHCHAP_DISABLED &&
                      entry.mode <= DHCHAP_PASSIVE && std::ranges::max(entry.hashPriority) <= DHCHAP_SHA1 &&
                      std::ranges::max(entry.groupPriority) <= DHCHAP_GROUP_2048;
    return good ? int{KDL_OK} : BAD_VALUE;
}

// An entry that is refused does not keep the others from being taken.
template <typename Change>
int changeEach(KdlAuthConfig* config, Change change)
{
    if (!config || config->version != 1)
        return KDL_FAILED;
    int result = KDL_OK;
    for (Entry& entry : std::span(entriesOf(config), config->count)) {
        entry.status = static_cast<uint32_t>(change(entry));
        if (entry.status)
            result = PARTLY_DONE;
    }
    return result;
}

Secrets secretsOf(Configuration& configuration, const auto& pair)
{
    const Secrets* known = configuration.secrets.find(pair);
    const _RM_DHCHAP_SECRET none{.kind = DHCHAP_SECRET_NONE};
    return known ? *known : Secrets{pair.localEntity, pair.remoteEntity, none, none};
}

bool replace(_RM_DHCHAP_SECRET& secret, const _RM_DHCHAP_SECRET& by)
{
    if (by.kind == DHCHAP_SECRET_NONE)
        return true;
    if ((by.kind != DHCHAP_SECRET_TEXT && by.kind != DHCHAP_SECRET_BINARY) || !by.length || by.length > sizeof by.value)
        return false;
    secret = {by.length, by.kind, {}};
    std::copy_n(by.value, by.length, secret.value);
    return true;
}

bool is(const _RM_DHCHAP_SECRET& secret, const std::string& expected)
{
    return std::string(secret.value, secret.value + secret.length) == expected;
}

void authenticate(const Port& port, const Entry& entry, const Secrets& secrets, _RM_DHCHAP_STATE& state)
{
    constexpr uint8_t REJECTED_BY_PEER = 5, PEER_REJECTED = 6;
    const bool both = entry.flags & DHCHAP_BIDIRECTIONAL;
    state.state = DHCHAP_FAILED;
    if (!is(secrets.localSecret, port.setting("authentication.secret", "secret-of-the-port"))) {
        state.failureReason = REJECTED_BY_PEER;
    } else if (both &&
               !is(secrets.remoteSecret, port.setting("authentication.remote-secret", "secret-of-the-fabric"))) {
        state.failureReason = PEER_REJECTED;
    } else {
        state.state = DHCHAP_AUTHENTICATED;
        state.flags = DHCHAP_STATE_LOCAL | (both ? DHCHAP_STATE_REMOTE : 0);
        // What was agreed on, and the seconds since then and until the next time.
        state.details[0] = entry.typePriority[0];
        state.details[1] = entry.hashPriority[0];
        state.details[2] = entry.groupPriority[0];
        state.values[0] = 1;
        state.values[1] = entry.reauthInterval * 60;
    }
}

}  // namespace

int KDL_GetAuthConfigV2(int board, HBA_NAME key, KdlAuthConfig* config, uint8_t)
{
    return onAdapter(board, __func__, [&](Port&, Authentication& known) -> int {
        const bool ofPair = key == HBA_NAME{};
        const bool all = std::ranges::count(key.wwn, 0xFF) == sizeof key;
        if (!config || config->version != 1 || (ofPair && config->count == 0))
            return KDL_FAILED;
        std::vector<Entry> found;
        if (ofPair) {
            const Entry* entry = known.running.entries.find(*entriesOf(config));
            if (!entry)
                return NOT_CONFIGURED;
            found.push_back(*entry);
        } else {
            std::ranges::copy_if(known.running.entries.all(), std::back_inserter(found),
                                 [&](const Entry& entry) { return all || entry.localEntity == key; });
        }
        const size_t room = config->count, told = std::min(room, found.size());
        std::copy_n(found.begin(), told, entriesOf(config));
        fillUnusedBytes(entriesOf(config), told * sizeof(Entry), room * sizeof(Entry));
        config->count = static_cast<uint32_t>(found.size());
        return KDL_OK;
    });
}

int KDL_SetAuthConfigV2(int board, KdlAuthConfig* config)
{
    return onAdapter(board, __func__, [&](Port& port, Authentication& known) {
        return changeEach(config, [&](const Entry& entry) -> int {
            if (const int refused = check(port, entry))
                return refused;
            return known.running.entries.put(entry) ? int{KDL_OK} : NO_ROOM;
        });
    });
}

int KDL_DeleteAuthConfigV2(int board, KdlAuthConfig* config, uint8_t flag)
{
    return onAdapter(board, __func__, [&](Port&, Authentication& known) -> int {
        if (flag == DHCHAP_DELETE_ALL && !config) {
            known.running = {};
            return KDL_OK;
        }
        return changeEach(config, [&](const Entry& entry) -> int {
            if (!known.running.entries.remove(entry))
                return NOT_CONFIGURED;
            known.running.secrets.remove(entry);
            return KDL_OK;
        });
    });
}

int KDL_PersistAuthConfig(int board)
{
    return onAdapter(board, __func__, [](Port& port, Authentication& known) -> int {
        if (port->sliMode < KDL_SLI_4)
            return NOT_OFFERED;  // it has no store of objects
        known.saved = known.running;
        return KDL_OK;
    });
}

int KDL_DeleteAuthConfigObject(int board)
{
    return onAdapter(board, __func__, [](Port& port, Authentication& known) -> int {
        if (port->sliMode < KDL_SLI_4)
            return NOT_OFFERED;
        known.saved = known.running = {};
        return KDL_OK;
    });
}

int KDL_GetAuthPasswordV2(int board, Secrets* secrets, uint8_t)
{
    return onAdapter(board, __func__, [&](Port&, Authentication& known) -> int {
        if (!secrets)
            return KDL_FAILED;
        *secrets = secretsOf(known.running, *secrets);
        return KDL_OK;
    });
}

int KDL_SetAuthPasswordV2(int board, const Secrets* secrets)
{
    return onAdapter(board, __func__, [&](Port& port, Authentication& known) -> int {
        if (!secrets)
            return KDL_FAILED;
        if (!isOfAdapter(port, secrets->localEntity))
            return FOREIGN_PORT;
        Secrets changed = secretsOf(known.running, *secrets);
        if (!replace(changed.localSecret, secrets->localSecret) ||
            !replace(changed.remoteSecret, secrets->remoteSecret))
            return BAD_SECRET;
        return known.running.secrets.put(changed) ? int{KDL_OK} : NO_ROOM;
    });
}

int KDL_InitiateAuthentication(int board, HBA_NAME name, HBA_NAME entity)
{
    return onAdapter(board, __func__, [&](Port& port, Authentication& known) -> int {
        _RM_DHCHAP_STATE state{name, entity};
        const Entry* entry = known.running.entries.find(state);
        if (!entry)
            return NOT_CONFIGURED;
        if (entry->mode == DHCHAP_DISABLED)
            return SWITCHED_OFF;
        if (!isOnline(port))
            return NO_LINK;
        authenticate(port, *entry, secretsOf(known.running, state), state);
        return known.states.put(state) ? int{KDL_OK} : NO_ROOM;
    });
}

int KDL_GetAuthStatus(int board, _RM_DHCHAP_STATE* state)
{
    return onAdapter(board, __func__, [&](Port&, Authentication& known) -> int {
        if (!state)
            return KDL_FAILED;
        if (!known.running.entries.find(*state))
            return NOT_CONFIGURED;
        const _RM_DHCHAP_STATE* last = known.states.find(*state);
        *state = last ? *last : _RM_DHCHAP_STATE{state->localEntity, state->remoteEntity, DHCHAP_INACTIVE};
        return KDL_OK;
    });
}
