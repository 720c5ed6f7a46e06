#include "jni/cna/JniCnaConfig.h"

#include <bit>

namespace {

// Reads and writes the settings with the management library.
class LibrarySettings : public CnaSettings {
public:
    explicit LibrarySettings(const PortAddress& address) : m_host(address.host), m_port(address.port) {}

    RM_STATUS readMode(RM_CHANNEL_CNA_INFO& mode) override { return RM_GetChannelMgmtCNAInfo(m_host, m_port, &mode); }
    RM_STATUS readChannels(RM_CHANNEL_PORT_INFO& channels) override
    {
        return RM_GetChannelMgmtPortInfo(m_host, m_port, &channels);
    }
    RM_STATUS writeChannels(const RM_CHANNEL_PORT_INFO& channels) override
    {
        return RM_SetChannelMgmtPortInfo(m_host, m_port, &channels);
    }
    RM_STATUS readConfig(RM_ADAPTER_CONFIG_INFO& config) override
    {
        return RM_GetAdapterPortConfig(m_host, m_port, &config);
    }
    RM_STATUS writeConfig(RM_ADAPTER_CONFIG_INFO& config) override
    {
        return RM_SetAdapterPortConfig(m_host, m_port, &config);
    }
    RM_STATUS restoreDefaultConfig() override { return RM_SetAdapterPortConfigDefaults(m_host, m_port); }
    RM_STATUS setFunctionCount(int32_t count) override { return RM_SetAriFuncs(m_host, m_port, count); }
    RM_STATUS listProfiles(RM_PROFILE_LIST* list) override { return RM_ListProfiles(m_host, m_port, list); }

private:
    const HBA_NAME m_host, m_port;
};

}  // namespace

std::unique_ptr<CnaSettings> openCnaSettings(const PortAddress& address)
{
    // This pointer is null if demo mode is not enabled.
    if (auto demoSettings = openSettingsIfDemoMode(address.port))
        return demoSettings;
    return std::make_unique<LibrarySettings>(address);
}

std::unique_ptr<CnaSettings> openCnaSettings(Java& java, jobject host, jobject port)
{
    // Refuse unsupported versions of the front end, which lack this method.
    java.throwIfFrontEndLacksMethod<jbyte(jint)>("Mac", "getMacByte");
    return openCnaSettings(java.readHostAndWwpn(host, port));
}

HBA_NAME convertMacToWwn(const uint8_t (&mac)[6])
{
    HBA_NAME name{};
    memcpy(name.wwn, mac, sizeof mac);
    return name;
}

uint32_t getNumberFromProfileFlags(const RM_PROFILE_CONFIG& profile, uint32_t mask)
{
    const int firstBit = std::countr_zero(mask);
    return (profile.flags & mask) >> firstBit;
}

void storeNumberInProfileFlags(RM_PROFILE_CONFIG& profile, uint32_t mask, uint32_t number)
{
    const int firstBit = std::countr_zero(mask);
    const uint32_t otherFlags = profile.flags & ~mask;
    profile.flags = otherFlags | ((number << firstBit) & mask);
}
