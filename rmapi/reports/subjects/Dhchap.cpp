#include "rmapi/reports/subjects/Dhchap.h"

#include "rmapi/reports/records/HostCalls.h"

namespace report {

// Lists the Diffie-Hellman groups with which a port can authenticate itself, beginning with the preferred group. Each
// byte of the value is a DHCHAP_GROUP_ constant.
Text formatDiffieHellmanGroups(Value value)
{
    // The names of the groups are their sizes in bits. With the null group, there is no Diffie-Hellman exchange.
    constexpr const char* GROUPS[] = {"", " Null", " 1024", " 1280", " 1536", " 2048"};
    const std::string groups = value.text();
    std::string text;
    for (size_t i = 0; i < groups.size(); ++i) {
        const uint8_t group = uint8_t(groups[i]);
        text += i ? " :" : "";
        text += group < std::size(GROUPS) ? GROUPS[group] : "";
    }
    return text;
}

RM_STATUS setDefaultAuthConfigData(_RM_DHCHAP_CONFIG_V2* config)
{
    if (!config)
        return RM_STATUS_ERROR_INVALID_ARG;
    *config = {.localEntity = config->localEntity,
               .remoteEntity = config->remoteEntity,
               .timeout = 45,  // the driver defines the unit
               .mode = DHCHAP_DISABLED,
               .typePriority = {1},  // DH-CHAP, the only type of authentication
               .hashPriority = {DHCHAP_SHA1, DHCHAP_MD5},
               .groupPriority = {DHCHAP_GROUP_2048, DHCHAP_GROUP_1536, DHCHAP_GROUP_1280, DHCHAP_GROUP_1024,
                                 DHCHAP_GROUP_NULL}};
    return RM_STATUS_OK;
}

RM_STATUS getDhchapSupport(const HBA_NAME& port, _HOSTINFO& host, bool& supportsDhchap, bool& hasUnknownFeature)
{
    // The meaning of the second bit is not known, and at present no caller uses hasUnknownFeature.
    constexpr uint32_t DHCHAP_FEATURE = 0x4, UNKNOWN_FEATURE = 0x80;
    const AttributeReply block(host, RM_GetHBAAttributes, port);
    if (!block.hasAdapterAttributes())
        return block.status();
    const auto features = block.values().findNumber32(DriverFeatureList);
    if (!features)
        return DHCHAP_STATUS_NOT_OFFERED;
    supportsDhchap = *features & DHCHAP_FEATURE;
    hasUnknownFeature = *features & UNKNOWN_FEATURE;
    return RM_STATUS_OK;
}

// Reads the DH-CHAP settings with RM_GetAuthenticationConfig(), because adapters before SLI-4 do not support
// RM_GetAuthenticationConfigV2().
static RM_STATUS readDhchapSettingsV1(_HOSTINFO& host, const HBA_NAME& port, _RM_DHCHAP_CONFIG_V2& config)
{
    static_assert(sizeof(_RM_DHCHAP_CONFIG) == offsetof(_RM_DHCHAP_CONFIG_V2, status),
                  "version 2 starts with the members of version 1");
    _RM_DHCHAP_CONFIG configV1;
    memcpy(&configV1, &config, sizeof configV1);
    const RM_STATUS status = callHost(host, RM_GetAuthenticationConfig, port, &configV1);
    memcpy(&config, &configV1, sizeof configV1);
    return status;
}

// Reads the settings with the function that the adapter supports: RM_GetAuthenticationConfigV2() since SLI-4, and
// RM_GetAuthenticationConfig() before.
RM_STATUS getGetAuthConfig(_HOSTINFO& host, const HBA_NAME& port, const HBA_NAME& entity, _RM_DHCHAP_CONFIG_V2& config)
{
    config = {.localEntity = port, .remoteEntity = entity};
    if (readRecord<uint32_t>(host, RM_GetHBAFeature, port, FEATURE_IS_SLI4_FC_ADAPTER) == 0u)
        return readDhchapSettingsV1(host, port, config);

    constexpr uint8_t NO_FLAGS = 0;
    alignas(_RM_DHCHAP_CONFIG_LIST) uint8_t buffer[sizeof(_RM_DHCHAP_CONFIG_LIST) + sizeof config] = {};
    auto* list = reinterpret_cast<_RM_DHCHAP_CONFIG_LIST*>(buffer);
    list->version = 1;
    list->count = 1;
    list->selector = DHCHAP_OF_PAIR;
    list->entries[0] = config;
    const RM_STATUS status = callHost(host, RM_GetAuthenticationConfigV2, port, list, NO_FLAGS);
    config = list->entries[0];
    return status;
}

// Adds a record to the port, with the settings for the authentication between the port and the fabric.
RM_STATUS HBAINFO_GetAuthConfig(_FCPORT& port, const HBA_NAME& entity, _HOSTINFO& host)
{
    reportTrace("HBAINFO_GetAuthConfig(): for host %s", host.hostName.c_str());
    // A port can also authenticate itself to other ports, but reports show only its settings for the fabric.
    const bool isFabric = loadLe<uint64_t>(&entity) == UINT64_MAX;  // all 8 bytes of its name are 0xFF
    if (!isFabric)
        return DHCHAP_STATUS_NOT_OFFERED;
    bool supportsDhchap = false, unusedFeature;
    if (const RM_STATUS status = getDhchapSupport(port.name, host, supportsDhchap, unusedFeature))
        return status;
    if (!supportsDhchap)
        return DHCHAP_STATUS_NOT_OFFERED;

    _RM_DHCHAP_CONFIG_V2 config;
    RM_STATUS status = getGetAuthConfig(host, port.name, entity, config);  // reads the settings from the host
    // The port supports DH-CHAP, but has no settings for the fabric, or settings that are not valid. In both cases, the
    // report shows the default settings.
    if (status == DHCHAP_STATUS_NOT_CONFIGURED || status == DHCHAP_STATUS_BAD_VALUE)
        status = setDefaultAuthConfigData(&config);
    if (status != RM_STATUS_OK)
        return status;
    Record& record = port.add(List::dhchapConfigs);
    record.set({sAuth, "TargetWWN"}, formatNameAsWwn(entity));
    record.fillFrom(sAuth, config);

    // If only the state cannot be read, the record contains the settings and the state "UNKNOWN".
    _RM_DHCHAP_STATE state{.localEntity = port.name, .remoteEntity = entity};
    status = callHost(host, RM_GetAuthenticationState, port.name, &state);
    record.fillFrom(AUTHENTICATION_STATE, status == RM_STATUS_OK ? state : _RM_DHCHAP_STATE{});
    return status;
}

}  // namespace report
