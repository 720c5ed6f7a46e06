#include "jni/cna/JniCnaDemo.h"

#include <algorithm>
#include <mutex>

#include "jni/cna/JniCnaConfig.h"

namespace {

// ---- The table of demo adapters

std::atomic<bool> demoMode;  // true if demo mode is enabled; it cannot be disabled again

std::mutex tableLock;  // guards the variables below
size_t testAdapterID;  // the adapter that the front end shows, as an index of the table
bool isMockMorvaneInitialized;
MockAdapterList mockMorvaneAdapterList;  // the demo adapters; "mock" and "Morvane" also mean "demo"

bool isDemoAdapterIndex(jint index)
{
    return size_t(index) < mockMorvaneAdapterList.size();
}

// Gives access to an adapter of the table. The table is locked as long as this object exists. The first object of this
// class fills the table.
class LockedAdapter {
public:
    explicit LockedAdapter(size_t adapterIndex) : m_record(mockMorvaneAdapterList[adapterIndex])
    {
        // The table is already locked, because `m_lock` is the first member.
        if (!isMockMorvaneInitialized) {
            isMockMorvaneInitialized = true;
            initializeMockMorvaneStructures(mockMorvaneAdapterList);
        }
    }

    MockAdapterRecord* operator->() const { return &m_record; }

private:
    const std::lock_guard<std::mutex> m_lock{tableLock};
    MockAdapterRecord& m_record;
};

// Returns the index of the port whose first function has this MAC address, or -1 if there is no such port.
int findPortNumByMac(const RM_PROFILE_CONFIG& profile, const HBA_NAME& address)
{
    const auto ports = getProfilePorts(profile);
    const auto found = std::ranges::find_if(ports, [&](const RM_PORT_CONFIG& port) {
        const auto& mac = port.funcConfig.Function[0].mac;
        return memcmp(mac, address.wwn, sizeof mac) == 0;
    });
    return found == ports.end() ? -1 : int(found - ports.begin());
}

// ---- Demo mode

// Reads and writes the settings of a demo adapter. The front end can select a different adapter while a native method
// is running. But this object continues to use the same adapter.
class DemoSettings : public CnaSettings {
public:
    DemoSettings(size_t adapterIndex, HBA_NAME port) : m_adapterIndex(adapterIndex), m_port(port) {}

    RM_STATUS readMode(RM_CHANNEL_CNA_INFO& mode) override
    {
        mode = LockedAdapter(m_adapterIndex)->cnaInfo;
        return RM_STATUS_OK;
    }

    RM_STATUS readChannels(RM_CHANNEL_PORT_INFO& channels) override
    {
        return callWithChannels([&](const RM_CHANNEL_PORT_INFO& stored) { channels = stored; });
    }

    RM_STATUS writeChannels(const RM_CHANNEL_PORT_INFO& channels) override
    {
        return callWithChannels([&](RM_CHANNEL_PORT_INFO& stored) { stored = channels; });
    }

    void updateSriovFlags() override
    {
        const LockedAdapter adapter(m_adapterIndex);
        RM_PROFILE_CONFIG& profile = adapter->portConfig.Configured;
        const auto enabled = size_t(std::ranges::count_if(getProfilePorts(profile), [](const RM_PORT_CONFIG& port) {
            return port.funcConfig.Function[0].flags & SRIOV_Enabled;
        }));
        profile.flags &= ~(PROFILE_SRIOV_ENABLED | PROFILE_SRIOV_MIXED);
        if (enabled > 0)
            profile.flags |= enabled == getProfilePorts(profile).size() ? PROFILE_SRIOV_ENABLED : PROFILE_SRIOV_MIXED;
    }

    RM_STATUS readConfig(RM_ADAPTER_CONFIG_INFO& config) override
    {
        config = LockedAdapter(m_adapterIndex)->portConfig;
        return RM_STATUS_OK;
    }

    RM_STATUS writeConfig(RM_ADAPTER_CONFIG_INFO& config) override
    {
        config.rebootRequired = 1;
        LockedAdapter(m_adapterIndex)->portConfig = config;
        return RM_STATUS_OK;
    }

    // Does nothing, because demo adapters have no default settings.
    RM_STATUS restoreDefaultConfig() override { return RM_STATUS_OK; }

    RM_STATUS setFunctionCount(int32_t count) override
    {
        constexpr int32_t DEFAULT_COUNT = -1;  // this number requests the default, which demo adapters do not have
        if (count < 0)
            return count == DEFAULT_COUNT ? RM_STATUS_OK : RM_STATUS_ERROR_INVALID_ARG;
        const LockedAdapter adapter(m_adapterIndex);
        RM_PROFILE_CONFIG& profile = adapter->portConfig.Configured;
        const uint32_t functionsPerPort = profile.PortList.count ? uint32_t(count) / profile.PortList.count : 0;
        if (functionsPerPort > ADAPTER_CONFIG_MAX_FUNCTIONS)
            return RM_STATUS_ERROR_INVALID_ARG;
        storeNumberInProfileFlags(profile, PROFILE_MAX_FUNCTIONS, uint32_t(count));
        for (RM_PORT_CONFIG& port : getProfilePorts(profile))
            port.functionCount = functionsPerPort;
        return RM_STATUS_OK;
    }

    RM_STATUS listProfiles(RM_PROFILE_LIST* list) override
    {
        const LockedAdapter adapter(m_adapterIndex);
        const auto& stored = adapter->profiles;
        const uint32_t capacity = list->count;
        list->count = stored.count;
        if (capacity < stored.count)
            return RM_STATUS_ERROR_MORE_DATA;
        list->activeProfile = stored.activeProfile;
        list->configuredProfile = stored.configuredProfile;
        std::copy_n(stored.entries, stored.count, list->entries);
        return RM_STATUS_OK;
    }

private:
    // Calls `use` with the channels of the port. Does nothing if the adapter does not have this port. The result is
    // always RM_STATUS_OK.
    RM_STATUS callWithChannels(Callback<void(RM_CHANNEL_PORT_INFO&)> use) const
    {
        const LockedAdapter adapter(m_adapterIndex);
        if (const int port = findPortNumByMac(adapter->portConfig.Configured, m_port); port >= 0)
            use(adapter->portInfo[port]);
        return RM_STATUS_OK;
    }

    const size_t m_adapterIndex;
    const HBA_NAME m_port;
};

}  // namespace

std::unique_ptr<CnaSettings> openSettingsIfDemoMode(HBA_NAME port)
{
    if (!demoMode)
        return nullptr;
    const std::lock_guard lock(tableLock);
    return std::make_unique<DemoSettings>(testAdapterID, port);
}

// ---- Natives. `index` is the index of an adapter in the table.

void Java_RmApiJni_JniMorvaneMockupEnabled(JNIEnv*, jobject)
{
    demoMode = true;
}

// Selects the demo adapter that natives use in demo mode. An index that is not in the table has no effect, and is not
// an error: the result is always RM_STATUS_OK.
jint Java_RmApiJni_JniSetAdapterTestID(JNIEnv*, jobject, jint index)
{
    const std::lock_guard lock(tableLock);
    if (isDemoAdapterIndex(index))
        testAdapterID = size_t(index);
    return RM_STATUS_OK;
}

// Simulates a restart of a demo adapter: its new configuration becomes active. An index that is not in the table has no
// effect.
void Java_RmApiJni_JniMorvaneMockReboot(JNIEnv*, jobject, jint index)
{
    if (!isDemoAdapterIndex(index))
        return;
    const LockedAdapter adapter{size_t(index)};
    adapter->portConfig.Active = adapter->portConfig.Configured;
    adapter->portConfig.rebootRequired = 0;
}
