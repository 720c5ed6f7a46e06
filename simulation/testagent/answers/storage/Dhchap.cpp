// DH-CHAP. The library does not offer the records of the first version, so the agent keeps them itself, as they came,
// and hands them to the driver when it is to authenticate. A request has its port at byte 4 and its own fields from 12;
// the reply has a status at byte 4 and its data from 8.
#include <algorithm>
#include <map>

#include "RmDhchap.h"
#include "simulation/testagent/Handlers.h"

namespace agent {
namespace {

constexpr size_t CONFIG_SIZE = 40, SECRET_SIZE = 132;
constexpr RM_STATUS WRONG_SECRET = 73;

Bytes noSecret()
{
    Bytes secret(SECRET_SIZE);
    putNumber(secret, 0, DHCHAP_SECRET_NONE);
    return secret;
}

bool isSecret(const Bytes& secret)
{
    return uint16_t(numberAt(secret, 0)) != DHCHAP_SECRET_NONE;
}

struct Pair {
    Bytes config;
    Bytes secrets[2] = {noSecret(), noSecret()};  // of the port, of the remote entity

    // Who changes a pair has to know the port's secret, once there is one.
    bool admits(const Bytes& secret) const { return !isSecret(secrets[0]) || secret == secrets[0]; }
};

std::map<HBA_NAME, std::map<HBA_NAME, Pair>> pairs;  // by port and remote entity

Pair* findPair(const Request& request, size_t entity)
{
    auto& ofPort = pairs[request.name(4)];
    const auto found = ofPort.find(request.name(entity));
    return found == ofPort.end() ? nullptr : &found->second;
}

template <RM_STATUS (*answer)(const Request&, Reply&)>
void withStatus(const Request& request, Reply& reply)
{
    reply.number(4, findPort(request.name(4)) ? answer(request, reply) : RM_STATUS_ERROR_INVALID_HANDLE);
}

// 0x1EE: the room at byte 12.
RM_STATUS listEntities(const Request& request, Reply& reply)
{
    const auto& ofPort = pairs[request.name(4)];
    reply.count(8, uint32_t(ofPort.size()));
    size_t place = 0;
    for (const auto& [entity, pair] : ofPort)
        if (place < request.number(12))
            reply.bytes(12 + 8 * place++, entity.wwn, 8);
    return RM_STATUS_OK;
}
const Handler list(0x1EE, withStatus<listEntities>);

// 0x1F0: a record that names the pair.
RM_STATUS tellConfig(const Request& request, Reply& reply)
{
    const Pair* pair = findPair(request, 20);
    if (!pair)
        return DHCHAP_STATUS_NOT_CONFIGURED;
    reply.bytes(8, pair->config.data(), CONFIG_SIZE);
    return RM_STATUS_OK;
}
const Handler config(0x1F0, withStatus<tellConfig>);

// 0x1F1: the record, and the port's secret behind it.
RM_STATUS setConfig(const Request& request, Reply&)
{
    Pair& pair = pairs[request.name(4)][request.name(20)];
    if (!pair.admits(request.paddedBytes(52, SECRET_SIZE)))
        return WRONG_SECRET;
    pair.config = request.paddedBytes(12, CONFIG_SIZE);
    return RM_STATUS_OK;
}
const Handler newConfig(0x1F1, withStatus<setConfig>);

// 0x1F2: the entity, and the port's secret behind it.
RM_STATUS deleteConfig(const Request& request, Reply&)
{
    const Pair* pair = findPair(request, 12);
    if (!pair)
        return DHCHAP_STATUS_NOT_CONFIGURED;
    if (!pair->admits(request.paddedBytes(20, SECRET_SIZE)))
        return WRONG_SECRET;
    pairs[request.name(4)].erase(request.name(12));
    return RM_STATUS_OK;
}
const Handler deletion(0x1F2, withStatus<deleteConfig>);

// 0x1F4: the two names and four secrets, of which the first two are the present ones.
RM_STATUS tellPassword(const Request& request, Reply& reply)
{
    const Pair* pair = findPair(request, 20);
    if (!pair)
        return DHCHAP_STATUS_NOT_CONFIGURED;
    reply.bytes(8, request.paddedBytes(12, 16).data(), 16);
    for (size_t i = 0; i < 4; ++i)
        reply.bytes(24 + i * SECRET_SIZE, (i < 2 ? pair->secrets[i] : noSecret()).data(), SECRET_SIZE);
    return RM_STATUS_OK;
}
const Handler password(0x1F4, withStatus<tellPassword>);

// 0x1F5: the same record; the last two are the new ones.
RM_STATUS setPassword(const Request& request, Reply&)
{
    Pair* pair = findPair(request, 20);
    if (!pair)
        return DHCHAP_STATUS_NOT_CONFIGURED;
    if (!pair->admits(request.paddedBytes(28, SECRET_SIZE)))
        return WRONG_SECRET;
    for (size_t i = 0; i < 2; ++i)
        if (const Bytes secret = request.paddedBytes(28 + (2 + i) * SECRET_SIZE, SECRET_SIZE); isSecret(secret))
            pair->secrets[i] = secret;
    return RM_STATUS_OK;
}
const Handler newPassword(0x1F5, withStatus<setPassword>);

_RM_DHCHAP_SECRET secretOf(const Bytes& bytes)
{
    _RM_DHCHAP_SECRET secret{uint16_t(numberAt(bytes, 0) >> 16), uint16_t(numberAt(bytes, 0)), {}};
    std::copy(bytes.begin() + 4, bytes.end(), secret.value);
    return secret;
}

RM_STATUS handToDriver(HBA_NAME port, HBA_NAME entity, const Pair& pair)
{
    uint32_t room[16] = {1, 1};  // a list of one entry
    auto* list = reinterpret_cast<_RM_DHCHAP_CONFIG_LIST*>(room);
    _RM_DHCHAP_CONFIG_V2& entry = list->entries[0];
    entry = {port, entity, uint16_t(numberAt(pair.config, 16) >> 16), pair.config[18], pair.config[19]};
    std::copy_n(&pair.config[20], 4, entry.typePriority);
    std::copy_n(&pair.config[24], 4, entry.hashPriority);
    std::copy_n(&pair.config[28], 8, entry.groupPriority);
    entry.reauthInterval = numberAt(pair.config, 36);
    if (const RM_STATUS failed = LRM_SetAuthenticationConfigV2(port, list))
        return failed;
    const _RM_DHCHAP_SECRETS_V2 secrets{port, entity, secretOf(pair.secrets[0]), secretOf(pair.secrets[1])};
    return LRM_SetAuthenticationSecret(port, &secrets);
}

// 0x1F3: the entity.
RM_STATUS authenticate(const Request& request, Reply&)
{
    if (const Pair* pair = findPair(request, 12))
        if (const RM_STATUS failed = handToDriver(request.name(4), request.name(12), *pair))
            return failed;
    return LRM_InitiateAuthentication(request.name(4), request.name(12));
}
const Handler authentication(0x1F3, withStatus<authenticate>);

// 0x1F6: the two names. The state goes back as this host has it in memory.
RM_STATUS tellState(const Request& request, Reply& reply)
{
    _RM_DHCHAP_STATE state{request.name(12), request.name(20)};
    const RM_STATUS status = LRM_GetAuthenticationState(request.name(4), &state);
    if (status == RM_STATUS_OK)
        reply.bytes(8, &state, 40);
    return status;
}
const Handler state(0x1F6, withStatus<tellState>);

}  // namespace
}  // namespace agent
