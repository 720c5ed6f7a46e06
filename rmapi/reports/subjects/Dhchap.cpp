#include "rmapi/reports/subjects/Dhchap.h"

#include "rmapi/reports/records/Asking.h"

namespace report {

Text asGroupPriority(Value value)
{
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
               .timeout = 45,
               .mode = DHCHAP_DISABLED,
               .typePriority = {1},
               .hashPriority = {DHCHAP_SHA1, DHCHAP_MD5},
               .groupPriority = {DHCHAP_GROUP_2048, DHCHAP_GROUP_1536, DHCHAP_GROUP_1280, DHCHAP_GROUP_1024,
                                 DHCHAP_GROUP_NULL}};
    return RM_STATUS_OK;
}

RM_STATUS getDhchapSupport(const HBA_NAME& port, _HOSTINFO& host, bool& supported, bool& secondCapability)
{
    constexpr uint32_t DHCHAP = 0x4, SECOND = 0x80;
    const AttributeReply block(host, RM_GetHBAAttributes, port);
    if (!block.hasAdapterAttributes())
        return block.status();
    const auto features = block.values().find32(DriverFeatureList);
    if (!features)
        return DHCHAP_STATUS_NOT_OFFERED;
    supported = *features & DHCHAP;
    secondCapability = *features & SECOND;
    return RM_STATUS_OK;
}

static RM_STATUS readFirstVersion(_HOSTINFO& host, const HBA_NAME& port, _RM_DHCHAP_CONFIG_V2& config)
{
    static_assert(sizeof(_RM_DHCHAP_CONFIG) == offsetof(_RM_DHCHAP_CONFIG_V2, status),
                  "the second begins as the first");
    auto first = loadLe<_RM_DHCHAP_CONFIG>(&config);
    const RM_STATUS status = callHost(host, RM_GetAuthenticationConfig, port, &first);
    storeLe(&config, first);
    return status;
}

RM_STATUS getGetAuthConfig(_HOSTINFO& host, const HBA_NAME& port, const HBA_NAME& entity, _RM_DHCHAP_CONFIG_V2& config)
{
    config = {.localEntity = port, .remoteEntity = entity};
    if (read<uint32_t>(host, RM_GetHBAFeature, port, FEATURE_IS_SLI4_FC_ADAPTER) == 0u)
        return readFirstVersion(host, port, config);

    alignas(_RM_DHCHAP_CONFIG_LIST) uint8_t room[sizeof(_RM_DHCHAP_CONFIG_LIST) + sizeof config] = {};
    auto* list = reinterpret_cast<_RM_DHCHAP_CONFIG_LIST*>(room);
    list->version = 1;
    list->count = 1;
    list->selector = DHCHAP_OF_PAIR;
    list->entries[0] = config;
    const RM_STATUS status = callHost(host, RM_GetAuthenticationConfigV2, port, list, uint8_t(0));
    config = list->entries[0];
    return status;
}

RM_STATUS HBAINFO_GetAuthConfig(_FCPORT& port, const HBA_NAME& entity, _HOSTINFO& host)
{
    reportTrace("HBAINFO_GetAuthConfig(): for host %s", host.hostName.c_str());
    if (loadLe<uint64_t>(&entity) != UINT64_MAX)
        return DHCHAP_STATUS_NOT_OFFERED;
    bool supported = false, unused;
    if (const RM_STATUS status = getDhchapSupport(port.name, host, supported, unused))
        return status;
    if (!supported)
        return DHCHAP_STATUS_NOT_OFFERED;

    _RM_DHCHAP_CONFIG_V2 config;
    RM_STATUS status = getGetAuthConfig(host, port.name, entity, config);
    if (status == DHCHAP_STATUS_NOT_CONFIGURED || status == DHCHAP_STATUS_BAD_VALUE)
        status = setDefaultAuthConfigData(&config);
    if (status != RM_STATUS_OK)
        return status;
    Record& record = port.add(List::dhchapConfigs);
    record.set({sAuth, "TargetWWN"}, wwnText(entity));
    record.fillFrom(sAuth, config);

    _RM_DHCHAP_STATE state{.localEntity = port.name, .remoteEntity = entity};
    status = callHost(host, RM_GetAuthenticationState, port.name, &state);
    record.fillFrom(AUTHENTICATION_STATE, status == RM_STATUS_OK ? state : _RM_DHCHAP_STATE{});
    return status;
}

}  // namespace report
