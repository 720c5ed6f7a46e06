// The channels of a port, and the mode in which its adapter has them.
#include <algorithm>

#include "jni/cna/JniCnaConfig.h"
#include "jni/support/JniSupportMembers.h"

namespace {

// A port without channels is an error to the front end.
RM_STATUS readChannels(CnaRecords& records, RM_CHANNEL_PORT_INFO& info)
{
    if (const RM_STATUS failed = records.readChannels(info))
        return failed;
    info.channelCount = uint32_t(getUsedEntries(info.channels, info.channelCount).size());
    return info.channelCount ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// ---- To Java

struct EntryMaker {
    const JavaClass type;
    const Constructor<> make = lookUp(type);
    const Method<Wwn()> getAddress = lookUp(type, "getAddress");
    const Method<void(jint, jint, Wwn, jint, jint, jint, jint)> setQev = lookUp(type, "SetQEVChannelEntry");
    const Method<void(jint, jint, Wwn, jint, String, jint, jint, jint, jint)> setVnic =
        lookUp(type, "SetVNICChannelEntry");
    const Method<void(jint, jint, Wwn, jint, String, jint, jint, jint)> setVoz = lookUp(type, "SetVOZChannelEntry");

    jobject entryOf(const RM_CHANNEL_ENTRY& channel, int32_t mode) const
    {
        const jobject entry = make();
        const auto fill = [&](const auto& set, const auto&... ofTheMode) {
            set(entry, channel.functionNumber, channel.functionType, paddedMac(channel.mac),
                jint(channel.logicalLinkStatus == 1), ofTheMode..., channel.lpvid, channel.minBandwidth,
                channel.maxBandwidth);
        };
        if (mode == CHANNEL_MODE_VNIC1)
            fill(setVnic, channel.name, channel.innerVlanId);
        else if (mode == CHANNEL_MODE_VOZ)
            fill(setVoz, channel.name);
        else
            fill(setQev);
        return entry;
    }
};

// ---- From Java

struct EntryGetters {
    const JavaClass type;
    const Method<jint()> getType = lookUp(type, "getFunctionType"), getNumber = lookUp(type, "getFunctionNumber"),
                         getLink = lookUp(type, "getLogicalLinkStatus"), getLpvid = lookUp(type, "getLpvid"),
                         getInnerVlan = lookUp(type, "getInnerVlanID"),
                         getMinimum = lookUp(type, "getBandwidthMinimumInt"),
                         getMaximum = lookUp(type, "getBandwidthMaximumInt");

    RM_CHANNEL_ENTRY channelOf(jobject entry) const
    {
        return {.functionType = uint32_t(getType(entry)),
                .functionNumber = uint32_t(getNumber(entry)),
                .logicalLinkStatus = uint32_t(getLink(entry)),
                .lpvid = uint32_t(getLpvid(entry)),
                .minBandwidth = uint32_t(getMinimum(entry)),
                .maxBandwidth = uint32_t(getMaximum(entry)),
                .innerVlanId = uint32_t(getInnerVlan(entry))};
    }
};

// The channel of a function, which is added when the port has none for it.
RM_CHANNEL_ENTRY& channelFor(RM_CHANNEL_PORT_INFO& info, uint32_t functionNumber)
{
    const auto channels = getUsedEntries(info.channels, info.channelCount);
    const auto found = std::ranges::find(channels, functionNumber, &RM_CHANNEL_ENTRY::functionNumber);
    if (found != channels.end())
        return *found;
    if (info.channelCount == CHANNELS_OF_A_PORT)
        throw JavaFailure{RM_STATUS_ERROR_INVALID_ARG};
    return info.channels[info.channelCount++] = {.functionNumber = functionNumber};
}

// Takes the values of the allowed kinds over, and tells which kinds have changed (RM_ChannelParameter, both).
uint32_t merge(RM_CHANNEL_ENTRY& channel, const RM_CHANNEL_ENTRY& wanted, uint32_t allowed)
{
    constexpr auto SAME_BANDWIDTH = uint32_t(-1);
    constexpr std::pair<uint32_t, uint32_t RM_CHANNEL_ENTRY::*> VALUES[] = {
        {CHANNEL_PROTOCOL, &RM_CHANNEL_ENTRY::functionType},
        {CHANNEL_LINK_STATE, &RM_CHANNEL_ENTRY::logicalLinkStatus},
        {CHANNEL_LPVID, &RM_CHANNEL_ENTRY::lpvid},
        {CHANNEL_INNER_VLAN, &RM_CHANNEL_ENTRY::innerVlanId},
        {CHANNEL_BANDWIDTH, &RM_CHANNEL_ENTRY::minBandwidth},
        {CHANNEL_BANDWIDTH, &RM_CHANNEL_ENTRY::maxBandwidth},
    };
    uint32_t changed = 0;
    for (const auto& [kind, value] : VALUES) {
        const bool isGiven = kind != CHANNEL_BANDWIDTH || wanted.*value != SAME_BANDWIDTH;
        if ((allowed & kind) && isGiven && channel.*value != wanted.*value) {
            channel.*value = wanted.*value;
            changed |= kind;
        }
    }
    return changed;
}

uint32_t allowedKinds(jint typeChangeGate, bool locksTypeAndLink)
{
    uint32_t kinds = CHANNEL_LPVID | CHANNEL_INNER_VLAN | CHANNEL_BANDWIDTH;
    if (!locksTypeAndLink)
        kinds |= CHANNEL_LINK_STATE | (typeChangeGate > 0 ? CHANNEL_PROTOCOL : 0);
    return kinds;
}

// A write takes one kind of change.
RM_STATUS writeChanges(CnaRecords& records, RM_CHANNEL_PORT_INFO& info, uint32_t changed)
{
    for (const uint32_t kind :
         {CHANNEL_PROTOCOL, CHANNEL_LINK_STATE, CHANNEL_LPVID, CHANNEL_INNER_VLAN, CHANNEL_BANDWIDTH}) {
        if (!(changed & kind))
            continue;
        info.parameterMask = kind;
        if (const RM_STATUS failed = records.writeChannels(info))
            return failed;
    }
    return RM_STATUS_OK;
}

}  // namespace

jint Java_RmApiJni_JniGetChannelInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder,
                                     jboolean adapterOnly)
{
    return runNative(env, [&](Java& java) -> jint {
        constexpr uint32_t KNOWN_MODES = 0x3F;
        const auto setInfo = java.method<void(jint, jint, jint, jint, jint)>("ChannelInfo", "setChannelInfo");
        const auto getList = java.method<ArrayList()>("ChannelInfo", "getChannelList");
        const EntryMaker maker{java.lookUpClass("ChannelEntry")};
        const auto records = createCnaRecords(java, hostArg, portArg);

        RM_CHANNEL_CNA_INFO mode{};
        if (const RM_STATUS failed = records->readMode(mode))
            return failed;
        setInfo(holder, mode.currentMode, mode.configuredMode, mode.configuredEnabled, mode.currentEnabled,
                mode.supportedModes & KNOWN_MODES);
        if (adapterOnly)
            return RM_STATUS_OK;

        RM_CHANNEL_PORT_INFO info{};
        if (const RM_STATUS failed = readChannels(*records, info))
            return failed;
        java.list(getList(holder)).fill(getUsedEntries(info.channels, info.channelCount), [&](const RM_CHANNEL_ENTRY& channel) {
            return maker.entryOf(channel, mode.configuredMode);
        });
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniSetChannelInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder,
                                     jint typeChangeGate, jboolean locksTypeAndLink)
{
    return runNative(env, [&](Java& java) -> jint {
        const auto getList = java.method<ArrayList()>("ChannelInfo", "getChannelList");
        const EntryGetters getters{java.lookUpClass("ChannelEntry")};
        const auto records = createCnaRecords(java, hostArg, portArg);

        RM_CHANNEL_CNA_INFO mode{};  // only to hear of an adapter that has no channels
        if (const RM_STATUS failed = records->readMode(mode))
            return failed;
        RM_CHANNEL_PORT_INFO info{};
        if (const RM_STATUS failed = readChannels(*records, info))
            return failed;
        const JavaList entries = java.list(getList(holder));
        if (entries.size() < jint(info.channelCount))
            return RM_STATUS_ERROR_INVALID_ARG;

        const uint32_t allowed = allowedKinds(typeChangeGate, locksTypeAndLink);
        uint32_t changed = 0;
        entries.forEach([&](jobject entry) {
            const RM_CHANNEL_ENTRY wanted = getters.channelOf(entry);
            changed |= merge(channelFor(info, wanted.functionNumber), wanted, allowed);
        });
        return writeChanges(*records, info, changed);
    });
}

// Demo mode does not know it.
jint Java_RmApiJni_JniSetChannelMgmtState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject enableArg,
                                          jobject modeArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const IntHolder enableHolder = java.intHolder(enableArg), modeHolder = java.intHolder(modeArg);
        const auto [host, port] = java.address(hostArg, portArg);
        const auto enable = uint32_t(enableHolder.get());
        const jint mode = modeHolder.get();

        RM_CHANNEL_CNA_INFO info{};
        if (const RM_STATUS failed = RM_GetChannelMgmtCNAInfo(host, port, &info))
            return failed;
        if (info.configuredEnabled == enable && info.configuredMode == mode)
            return RM_STATUS_OK;
        info.configuredEnabled = enable;
        info.configuredMode = mode;
        return RM_SetChannelMgmtCNAInfo(host, port, &info);
    });
}
