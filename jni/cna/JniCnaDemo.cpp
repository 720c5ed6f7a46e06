#include "jni/cna/JniCnaDemo.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "jni/cna/JniCnaConfig.h"

namespace {

// ---- The table

std::atomic<bool> demoMode;  // it never ends

std::mutex tableLock;
size_t testAdapterID;
bool isMockMorvaneInitialized;
MockAdapterList mockMorvaneAdapterList;

bool isSlot(jint index)
{
    return size_t(index) < mockMorvaneAdapterList.size();
}

// An adapter of the table, which nobody else uses meanwhile.
class HeldAdapter {
public:
    explicit HeldAdapter(size_t slot) : m_record(mockMorvaneAdapterList[slot])
    {
        if (!std::exchange(isMockMorvaneInitialized, true))
            initializeMockMorvaneStructures(mockMorvaneAdapterList);
    }

    MockAdapterRecord* operator->() const { return &m_record; }

private:
    const std::lock_guard<std::mutex> m_lock{tableLock};
    MockAdapterRecord& m_record;
};

// A port goes by the MAC of its first function. -1 when there is none.
int findPortNumByMac(const RM_PROFILE_CONFIG& profile, const HBA_NAME& address)
{
    const auto ports = getUsedPorts(profile);
    const auto found = std::ranges::find_if(ports, [&](const RM_PORT_CONFIG& port) {
        const auto& mac = port.funcConfig.Function[0].mac;
        return memcmp(mac, address.wwn, sizeof mac) == 0;
    });
    return found == ports.end() ? -1 : int(found - ports.begin());
}

// ---- In the place of the library

// It stays with its slot, so that what a native has read from one adapter is not written to another.
class DemoRecords : public CnaRecords {
public:
    DemoRecords(size_t slot, HBA_NAME port) : m_slot(slot), m_port(port) {}

    RM_STATUS readMode(RM_CHANNEL_CNA_INFO& mode) override
    {
        mode = HeldAdapter(m_slot)->cnaInfo;
        return RM_STATUS_OK;
    }

    RM_STATUS readChannels(RM_CHANNEL_PORT_INFO& channels) override
    {
        return withChannels([&](const RM_CHANNEL_PORT_INFO& held) { channels = held; });
    }

    RM_STATUS writeChannels(const RM_CHANNEL_PORT_INFO& channels) override
    {
        return withChannels([&](RM_CHANNEL_PORT_INFO& held) { held = channels; });
    }

    void updateSriovFlags() override
    {
        const HeldAdapter adapter(m_slot);
        RM_PROFILE_CONFIG& profile = adapter->portConfig.Configured;
        const auto enabled = size_t(std::ranges::count_if(getUsedPorts(profile), [](const RM_PORT_CONFIG& port) {
            return port.funcConfig.Function[0].flags & SRIOV_Enabled;
        }));
        profile.flags &= ~(PROFILE_SRIOV_ENABLED | PROFILE_SRIOV_MIXED);
        if (enabled > 0)
            profile.flags |= enabled == getUsedPorts(profile).size() ? PROFILE_SRIOV_ENABLED : PROFILE_SRIOV_MIXED;
    }

    RM_STATUS readConfig(RM_ADAPTER_CONFIG_INFO& config) override
    {
        config = HeldAdapter(m_slot)->portConfig;
        return RM_STATUS_OK;
    }

    RM_STATUS writeConfig(RM_ADAPTER_CONFIG_INFO& config) override
    {
        config.rebootRequired = 1;
        HeldAdapter(m_slot)->portConfig = config;
        return RM_STATUS_OK;
    }

    // Invented adapters have no defaults to go back to, here and in the next.
    RM_STATUS restoreConfig() override { return RM_STATUS_OK; }

    RM_STATUS setFunctionCount(int32_t count) override
    {
        constexpr int32_t DEFAULT_COUNT = -1;
        if (count < 0)
            return count == DEFAULT_COUNT ? RM_STATUS_OK : RM_STATUS_ERROR_INVALID_ARG;
        const HeldAdapter adapter(m_slot);
        RM_PROFILE_CONFIG& profile = adapter->portConfig.Configured;
        const uint32_t ofAPort = profile.PortList.count ? uint32_t(count) / profile.PortList.count : 0;
        if (ofAPort > ADAPTER_CONFIG_MAX_FUNCTIONS)
            return RM_STATUS_ERROR_INVALID_ARG;
        setProfileField(profile, PROFILE_MAX_FUNCTIONS, uint32_t(count));
        for (RM_PORT_CONFIG& port : getUsedPorts(profile))
            port.functionCount = ofAPort;
        return RM_STATUS_OK;
    }

    RM_STATUS listProfiles(RM_PROFILE_LIST* list) override
    {
        const HeldAdapter adapter(m_slot);
        const auto& held = adapter->profiles;
        if (std::exchange(list->count, held.count) < held.count)
            return RM_STATUS_ERROR_MORE_DATA;
        list->activeProfile = held.activeProfile;
        list->configuredProfile = held.configuredProfile;
        std::copy_n(held.entries, held.count, list->entries);
        return RM_STATUS_OK;
    }

private:
    // A port that the adapter does not have is passed over.
    RM_STATUS withChannels(Callback<void(RM_CHANNEL_PORT_INFO&)> use) const
    {
        const HeldAdapter adapter(m_slot);
        if (const int port = findPortNumByMac(adapter->portConfig.Configured, m_port); port >= 0)
            use(adapter->portInfo[port]);
        return RM_STATUS_OK;
    }

    const size_t m_slot;
    const HBA_NAME m_port;
};

}  // namespace

std::unique_ptr<CnaRecords> createDemoRecords(HBA_NAME port)
{
    if (!demoMode)
        return nullptr;
    const std::lock_guard lock(tableLock);
    return std::make_unique<DemoRecords>(testAdapterID, port);
}

// ---- The natives. An index that is no slot is ignored.

void Java_RmApiJni_JniMorvaneMockupEnabled(JNIEnv*, jobject)
{
    demoMode = true;
}

jint Java_RmApiJni_JniSetAdapterTestID(JNIEnv*, jobject, jint index)
{
    const std::lock_guard lock(tableLock);
    if (isSlot(index))
        testAdapterID = size_t(index);
    return RM_STATUS_OK;
}

void Java_RmApiJni_JniMorvaneMockReboot(JNIEnv*, jobject, jint index)
{
    if (!isSlot(index))
        return;
    const HeldAdapter adapter{size_t(index)};
    adapter->portConfig.Active = adapter->portConfig.Configured;
    adapter->portConfig.rebootRequired = 0;
}
