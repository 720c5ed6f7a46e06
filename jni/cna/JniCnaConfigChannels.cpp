// Natives for the channels of a converged adapter. A channel is one PCI function's share of the bandwidth of a port.
// The channel mode says how the bandwidth is divided.
#include <algorithm>

#include "jni/cna/JniCnaConfig.h"
#include "jni/support/JniSupportMembers.h"

namespace {

// Reads the channels of a port. Returns RM_STATUS_ERROR if the port has no channels.
RM_STATUS readChannelsOfPort(CnaSettings& settings, RM_CHANNEL_PORT_INFO& info)
{
    if (const RM_STATUS failed = settings.readChannels(info))
        return failed;
    // A remote host can report a count that is larger than the array. So count only the channels in the array.
    info.channelCount = uint32_t(getUsedEntries(info.channels, info.channelCount).size());
    return info.channelCount ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// ---- Creating Java objects from records

constexpr uint32_t LINK_UP = 1;  // a value of `logicalLinkStatus`

// Creates a Java object for each channel. The Java class of a channel has a different setter for each channel mode.
struct EntryFactory {
    const JavaClass type;
    const Constructor<> make = lookUpJavaConstructor(type);
    const Method<Wwn()> getAddress = lookUp(type, "getAddress");
    const Method<void(jint, jint, Wwn, jint, jint, jint, jint)> setQev = lookUp(type, "SetQEVChannelEntry");
    const Method<void(jint, jint, Wwn, jint, String, jint, jint, jint, jint)> setVnic =
        lookUp(type, "SetVNICChannelEntry");
    const Method<void(jint, jint, Wwn, jint, String, jint, jint, jint)> setVoz = lookUp(type, "SetVOZChannelEntry");

    jobject createEntry(const RM_CHANNEL_ENTRY& channel, int32_t mode) const
    {
        const jobject entry = make();
        // `set` is the setter for the channel mode. `modeValues` are the arguments that only this setter has.
        const auto fill = [&](const auto& set, const auto&... modeValues) {
            set(entry, channel.functionNumber, channel.functionType, convertMacToWwn(channel.mac),
                jint(channel.logicalLinkStatus == LINK_UP), modeValues..., channel.lpvid, channel.minBandwidth,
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

// ---- Reading records from Java objects

struct EntryGetters {
    const JavaClass type;
    const Method<jint()> getType = lookUp(type, "getFunctionType"), getNumber = lookUp(type, "getFunctionNumber"),
                         getLink = lookUp(type, "getLogicalLinkStatus"), getLpvid = lookUp(type, "getLpvid"),
                         getInnerVlan = lookUp(type, "getInnerVlanID"),
                         getMinimum = lookUp(type, "getBandwidthMinimumInt"),
                         getMaximum = lookUp(type, "getBandwidthMaximumInt");

    RM_CHANNEL_ENTRY readChannel(jobject entry) const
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

// Returns the channel of a function. If the function has no channel, adds one. If there is no space for a new channel,
// the native ends with RM_STATUS_ERROR_INVALID_ARG.
RM_CHANNEL_ENTRY& findOrAddChannel(RM_CHANNEL_PORT_INFO& info, uint32_t functionNumber)
{
    const auto channels = getUsedEntries(info.channels, info.channelCount);
    const auto found = std::ranges::find(channels, functionNumber, &RM_CHANNEL_ENTRY::functionNumber);
    if (found != channels.end())
        return *found;
    if (info.channelCount == CHANNELS_OF_A_PORT)
        throw JavaFailure{RM_STATUS_ERROR_INVALID_ARG};
    RM_CHANNEL_ENTRY& channel = info.channels[info.channelCount];
    ++info.channelCount;
    channel = {.functionNumber = functionNumber};
    return channel;
}

// Stores the values of `entered` in `channel`. `changeable` says which values can be changed. The result says which
// values have changed. Both consist of bits of RM_ChannelParameter.
uint32_t copyChangedValues(RM_CHANNEL_ENTRY& channel, const RM_CHANNEL_ENTRY& entered, uint32_t changeable)
{
    constexpr auto KEEP_BANDWIDTH = uint32_t(-1);  // Java passes this number if the bandwidth must not change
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
        const bool isEntered = kind != CHANNEL_BANDWIDTH || entered.*value != KEEP_BANDWIDTH;
        if ((changeable & kind) && isEntered && channel.*value != entered.*value) {
            channel.*value = entered.*value;
            changed |= kind;
        }
    }
    return changed;
}

// Returns which values of a channel the user can change, as bits of RM_ChannelParameter.
uint32_t getChangeableChannelValues(bool canChangeProtocol, bool locksProtocolAndLink)
{
    uint32_t values = CHANNEL_LPVID | CHANNEL_INNER_VLAN | CHANNEL_BANDWIDTH;
    if (!locksProtocolAndLink)
        values |= CHANNEL_LINK_STATE | (canChangeProtocol ? CHANNEL_PROTOCOL : 0);
    return values;
}

// Writes the channels once for each kind of value that has changed, because each call of writeChannels() can change
// only one kind of value.
RM_STATUS writeChangedChannels(CnaSettings& settings, RM_CHANNEL_PORT_INFO& info, uint32_t changed)
{
    for (const uint32_t kind :
         {CHANNEL_PROTOCOL, CHANNEL_LINK_STATE, CHANNEL_LPVID, CHANNEL_INNER_VLAN, CHANNEL_BANDWIDTH}) {
        if (!(changed & kind))
            continue;
        info.parameterMask = kind;
        if (const RM_STATUS failed = settings.writeChannels(info))
            return failed;
    }
    return RM_STATUS_OK;
}

}  // namespace

// Reads the channel mode of an adapter and the channels of a port. If `adapterOnly` is set, Java receives only the
// mode.
jint Java_RmApiJni_JniGetChannelInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder,
                                     jboolean adapterOnly)
{
    return runNative(env, [&](Java& java) -> jint {
        // Java receives only the bits that have a meaning.
        constexpr uint32_t DEFINED_MODES = CHANNEL_OFFERS_QEV | CHANNEL_OFFERS_VNIC1 | CHANNEL_OFFERS_VNIC2 |
                                           CHANNEL_OFFERS_VOZ | CHANNEL_OFFERS_NPAR | CHANNEL_OFFERS_ZJQEV;
        // If one of the Java methods does not exist, the native ends before it sends a request.
        const auto setInfo = java.method<void(jint, jint, jint, jint, jint)>("ChannelInfo", "setChannelInfo");
        const auto getList = java.method<ArrayList()>("ChannelInfo", "getChannelList");
        const EntryFactory factory{java.lookUpClass("ChannelEntry")};
        const auto settings = openCnaSettings(java, hostArg, portArg);

        RM_CHANNEL_CNA_INFO mode{};
        if (const RM_STATUS failed = settings->readMode(mode))
            return failed;
        setInfo(holder, mode.currentMode, mode.configuredMode, mode.configuredEnabled, mode.currentEnabled,
                mode.supportedModes & DEFINED_MODES);
        if (adapterOnly)
            return RM_STATUS_OK;

        RM_CHANNEL_PORT_INFO info{};
        if (const RM_STATUS failed = readChannelsOfPort(*settings, info))
            return failed;
        java.wrapList(getList(holder))
            .fill(getUsedEntries(info.channels, info.channelCount),
                  [&](const RM_CHANNEL_ENTRY& channel) { return factory.createEntry(channel, mode.configuredMode); });
        return RM_STATUS_OK;
    });
}

// Writes the channels that the user has changed. If `locksProtocolAndLink` is set, changes of the protocol and of the
// link state are ignored. Changes of the protocol are also ignored if `protocolChange` is not positive.
jint Java_RmApiJni_JniSetChannelInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder,
                                     jint protocolChange, jboolean locksProtocolAndLink)
{
    return runNative(env, [&](Java& java) -> jint {
        const auto getList = java.method<ArrayList()>("ChannelInfo", "getChannelList");
        const EntryGetters getters{java.lookUpClass("ChannelEntry")};
        const auto settings = openCnaSettings(java, hostArg, portArg);

        // The mode is not used. The call only checks that the adapter has channels.
        RM_CHANNEL_CNA_INFO mode{};
        if (const RM_STATUS failed = settings->readMode(mode))
            return failed;
        RM_CHANNEL_PORT_INFO info{};
        if (const RM_STATUS failed = readChannelsOfPort(*settings, info))
            return failed;
        const JavaList entries = java.wrapList(getList(holder));
        // The list must contain all channels that the port has. It can also contain new channels.
        if (entries.size() < jint(info.channelCount))
            return RM_STATUS_ERROR_INVALID_ARG;

        const uint32_t changeable = getChangeableChannelValues(protocolChange > 0, locksProtocolAndLink);
        uint32_t changed = 0;
        entries.forEach([&](jobject entry) {
            const RM_CHANNEL_ENTRY entered = getters.readChannel(entry);
            RM_CHANNEL_ENTRY& channel = findOrAddChannel(info, entered.functionNumber);
            changed |= copyChangedValues(channel, entered, changeable);
        });
        return writeChangedChannels(*settings, info, changed);
    });
}

// Enables or disables channels, and sets the channel mode. Demo mode does not support this.
jint Java_RmApiJni_JniSetChannelMgmtState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject enableArg,
                                          jobject modeArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const IntHolder enableHolder = java.wrapIntHolder(enableArg), modeHolder = java.wrapIntHolder(modeArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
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
