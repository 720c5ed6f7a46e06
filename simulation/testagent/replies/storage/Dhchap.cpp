// Requests for DH-CHAP, the authentication between a port and a remote entity. They contain the first version of the
// DH-CHAP records, which the library does not support for local ports. So the agent stores the records, and passes them
// to the driver for an authentication.
//
// Byte 4 of a request contains the port. Byte 4 of a reply contains a status, and the data begin at byte 8.
#include <algorithm>
#include <map>

#include "RmDhchap.h"
#include "simulation/testagent/Handlers.h"

namespace agent {
namespace {

constexpr size_t CONFIG_SIZE = 40, SECRET_SIZE = 132;
// Offsets in the record of CONFIG_SIZE bytes. The record begins with the names of the port and of the remote entity.
constexpr size_t TIMEOUT = 16, MODE = 18, FLAGS = 19, TYPE_PRIORITY = 20, HASH_PRIORITY = 24, GROUP_PRIORITY = 28,
                 REAUTHENTICATION_INTERVAL = 36;
constexpr RM_STATUS WRONG_SECRET = 73;

// Requests 0x1F0, 0x1F1 and 0x1F4 to 0x1F6 contain a record at byte 12. It begins with the names of the port and of the
// remote entity.
constexpr size_t RECORD_IN_REQUEST = 12, REMOTE_ENTITY_IN_REQUEST = RECORD_IN_REQUEST + 8;
constexpr size_t BOTH_NAMES_SIZE = 16;

uint16_t readHalfWordAt(const Bytes& bytes, size_t position)
{
    return uint16_t(readNumberAt(bytes, position) >> 16);
}

Bytes createEmptySecret()
{
    Bytes secret(SECRET_SIZE);
    storeNumber(secret, 0, DHCHAP_SECRET_NONE);
    return secret;
}

// Returns false if the record says that there is no secret.
bool containsSecret(const Bytes& record)
{
    return uint16_t(readNumberAt(record, 0)) != DHCHAP_SECRET_NONE;
}

// The settings with which a port authenticates itself to a remote entity.
struct AuthenticationSettings {
    Bytes config;  // a record of CONFIG_SIZE bytes, in network byte order
    Bytes secrets[2] = {createEmptySecret(), createEmptySecret()};  // secret of the port, secret of the remote entity

    // A request that changes these settings must contain the current secret of the port, if the port has a secret.
    bool allowsChangeWithSecret(const Bytes& secret) const
    {
        return !containsSecret(secrets[0]) || secret == secrets[0];
    }
};

// The first key is the port, the second key the remote entity.
std::map<HBA_NAME, std::map<HBA_NAME, AuthenticationSettings>> storedSettings;

// Returns the settings for the port at byte 4 of the request and the remote entity at `entityOffset`, or null if there
// are none.
AuthenticationSettings* findAuthenticationSettings(const Request& request, size_t entityOffset)
{
    auto& settingsOfPort = storedSettings[request.name(4)];
    const auto found = settingsOfPort.find(request.name(entityOffset));
    return found == settingsOfPort.end() ? nullptr : &found->second;
}

// Calls `handle`, and writes the status that it returns into the reply. If the port does not exist, the function does
// not call `handle`, and writes RM_STATUS_ERROR_INVALID_HANDLE.
template <RM_STATUS (*handle)(const Request&, Reply&)>
void handleAndReplyStatus(const Request& request, Reply& reply)
{
    reply.writeNumber(4, findPort(request.name(4)) ? handle(request, reply) : RM_STATUS_ERROR_INVALID_HANDLE);
}

// Request 0x1EE lists the remote entities of a port. Byte 12 contains the capacity of the caller's list.
RM_STATUS listDhchapRemoteEntities(const Request& request, Reply& reply)
{
    const auto& settingsOfPort = storedSettings[request.name(4)];
    reply.writeCount(8, uint32_t(settingsOfPort.size()));
    size_t count = 0;
    for (const auto& [entity, settings] : settingsOfPort) {
        if (count == request.number(12))
            break;
        reply.writeBytes(12 + 8 * count, entity.wwn, 8);
        ++count;
    }
    return RM_STATUS_OK;
}
const Handler list(0x1EE, handleAndReplyStatus<listDhchapRemoteEntities>);

// Request 0x1F0: the record in the request only contains the names of the port and the remote entity.
RM_STATUS replyAuthenticationSettings(const Request& request, Reply& reply)
{
    const AuthenticationSettings* settings = findAuthenticationSettings(request, REMOTE_ENTITY_IN_REQUEST);
    if (!settings)
        return DHCHAP_STATUS_NOT_CONFIGURED;
    reply.writeBytes(8, settings->config.data(), CONFIG_SIZE);
    return RM_STATUS_OK;
}
const Handler config(0x1F0, handleAndReplyStatus<replyAuthenticationSettings>);

// Request 0x1F1 contains the new record, and then the current secret of the port.
RM_STATUS setAuthenticationSettings(const Request& request, Reply&)
{
    constexpr size_t CURRENT_SECRET = RECORD_IN_REQUEST + CONFIG_SIZE;
    const HBA_NAME port = request.name(4), remoteEntity = request.name(REMOTE_ENTITY_IN_REQUEST);
    AuthenticationSettings& settings = storedSettings[port][remoteEntity];
    if (!settings.allowsChangeWithSecret(request.zeroPaddedBytes(CURRENT_SECRET, SECRET_SIZE)))
        return WRONG_SECRET;
    settings.config = request.zeroPaddedBytes(RECORD_IN_REQUEST, CONFIG_SIZE);
    return RM_STATUS_OK;
}
const Handler newConfig(0x1F1, handleAndReplyStatus<setAuthenticationSettings>);

// Request 0x1F2: the name of the port is at byte 4, the name of the remote entity at byte 12, and the current secret of
// the port at byte 20.
RM_STATUS removeAuthenticationSettings(const Request& request, Reply&)
{
    const AuthenticationSettings* settings = findAuthenticationSettings(request, 12);
    if (!settings)
        return DHCHAP_STATUS_NOT_CONFIGURED;
    if (!settings->allowsChangeWithSecret(request.zeroPaddedBytes(20, SECRET_SIZE)))
        return WRONG_SECRET;
    storedSettings[request.name(4)].erase(request.name(12));
    return RM_STATUS_OK;
}
const Handler deletion(0x1F2, handleAndReplyStatus<removeAuthenticationSettings>);

// Requests 0x1F4 and 0x1F5 use a record with the two names and four secrets: the current secrets of the port and of the
// remote entity, and then their new secrets.

// Request 0x1F4 reads the current secrets. The new secrets in the reply are empty.
RM_STATUS replyDhchapSecrets(const Request& request, Reply& reply)
{
    const AuthenticationSettings* settings = findAuthenticationSettings(request, REMOTE_ENTITY_IN_REQUEST);
    if (!settings)
        return DHCHAP_STATUS_NOT_CONFIGURED;
    const Bytes names = request.zeroPaddedBytes(RECORD_IN_REQUEST, BOTH_NAMES_SIZE);
    size_t offset = 8;
    reply.writeBytes(offset, names.data(), names.size());
    offset += names.size();
    for (const Bytes& secret : {settings->secrets[0], settings->secrets[1], createEmptySecret(), createEmptySecret()}) {
        reply.writeBytes(offset, secret.data(), SECRET_SIZE);
        offset += SECRET_SIZE;
    }
    return RM_STATUS_OK;
}
const Handler password(0x1F4, handleAndReplyStatus<replyDhchapSecrets>);

// Request 0x1F5 changes the secrets. The request must contain the current secret of the port. If a new secret is empty,
// the old one remains.
RM_STATUS setDhchapSecrets(const Request& request, Reply&)
{
    constexpr size_t CURRENT_SECRETS = RECORD_IN_REQUEST + BOTH_NAMES_SIZE,
                     NEW_SECRETS = CURRENT_SECRETS + 2 * SECRET_SIZE;
    AuthenticationSettings* settings = findAuthenticationSettings(request, REMOTE_ENTITY_IN_REQUEST);
    if (!settings)
        return DHCHAP_STATUS_NOT_CONFIGURED;
    if (!settings->allowsChangeWithSecret(request.zeroPaddedBytes(CURRENT_SECRETS, SECRET_SIZE)))
        return WRONG_SECRET;
    for (size_t i = 0; i < 2; ++i) {
        const Bytes newSecret = request.zeroPaddedBytes(NEW_SECRETS + i * SECRET_SIZE, SECRET_SIZE);
        if (containsSecret(newSecret))
            settings->secrets[i] = newSecret;
    }
    return RM_STATUS_OK;
}
const Handler newPassword(0x1F5, handleAndReplyStatus<setDhchapSecrets>);

// Converts the record of a secret in a request to the format of the driver.
_RM_DHCHAP_SECRET parseSecretRecord(const Bytes& bytes)
{
    // The first word consists of the length and the kind of the secret, with 2 bytes each.
    const uint32_t lengthAndKind = readNumberAt(bytes, 0);
    _RM_DHCHAP_SECRET secret{uint16_t(lengthAndKind >> 16), uint16_t(lengthAndKind), {}};
    std::copy(bytes.begin() + 4, bytes.end(), secret.value);
    return secret;
}

// Passes these settings, including the secrets, to the driver.
RM_STATUS passAuthenticationSettingsToDriver(HBA_NAME port, HBA_NAME entity, const AuthenticationSettings& settings)
{
    uint32_t buffer[16] = {};  // the list has a head of 16 bytes, and one entry of 48 bytes
    auto* list = reinterpret_cast<_RM_DHCHAP_CONFIG_LIST*>(buffer);
    list->version = 1;
    list->count = 1;
    _RM_DHCHAP_CONFIG_V2& entry = list->entries[0];
    entry = {port, entity, readHalfWordAt(settings.config, TIMEOUT), settings.config[MODE], settings.config[FLAGS]};
    std::copy_n(&settings.config[TYPE_PRIORITY], 4, entry.typePriority);
    std::copy_n(&settings.config[HASH_PRIORITY], 4, entry.hashPriority);
    std::copy_n(&settings.config[GROUP_PRIORITY], 8, entry.groupPriority);
    entry.reauthInterval = readNumberAt(settings.config, REAUTHENTICATION_INTERVAL);
    if (const RM_STATUS status = LRM_SetAuthenticationConfigV2(port, list))
        return status;
    const _RM_DHCHAP_SECRETS_V2 secrets{port, entity, parseSecretRecord(settings.secrets[0]),
                                        parseSecretRecord(settings.secrets[1])};
    return LRM_SetAuthenticationSecret(port, &secrets);
}

// Request 0x1F3: the remote entity is at byte 12.
RM_STATUS startDhchapAuthentication(const Request& request, Reply&)
{
    // The settings are stored in the agent. The driver needs them for the authentication.
    if (const AuthenticationSettings* settings = findAuthenticationSettings(request, 12))
        if (const RM_STATUS status = passAuthenticationSettingsToDriver(request.name(4), request.name(12), *settings))
            return status;
    return LRM_InitiateAuthentication(request.name(4), request.name(12));
}
const Handler authentication(0x1F3, handleAndReplyStatus<startDhchapAuthentication>);

// Request 0x1F6 reads the state of an authentication. The reply contains the whole record in the byte order of this
// host.
RM_STATUS replyAuthenticationState(const Request& request, Reply& reply)
{
    _RM_DHCHAP_STATE state{.localEntity = request.name(RECORD_IN_REQUEST),
                           .remoteEntity = request.name(REMOTE_ENTITY_IN_REQUEST)};
    const RM_STATUS status = LRM_GetAuthenticationState(request.name(4), &state);
    if (status == RM_STATUS_OK)
        reply.writeBytes(8, &state, sizeof state);
    return status;
}
const Handler state(0x1F6, handleAndReplyStatus<replyAuthenticationState>);

}  // namespace
}  // namespace agent
