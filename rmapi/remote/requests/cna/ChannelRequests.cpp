#include "rmapi/remote/requests/cna/ChannelRequests.h"

#include <algorithm>
#include <optional>
#include <span>

#include "RmAttributes.h"
#include "rmapi/remote/requests/RrmApiNames.h"
#include "rmapi/remote/requests/cna/Styles.h"

// Each format lists its style, opcode, request size, reply capacity, offsets of the port and the host, and timeout in
// seconds (see RequestFormat).
constexpr RequestFormat GET_MODE = {GS4, 0x601, GS4_REQUEST_SIZE, 280};
constexpr RequestFormat SET_MODE = {GS4, 0x602, 296, GS4_STATUS_REPLY_SIZE};
constexpr RequestFormat GET_CHANNELS = {GS4, 0x603, 2388, 2372};
constexpr RequestFormat SET_CHANNELS = {GS4, 0x604, 2388, 2372, {}, 45};

constexpr uint32_t SENT_RECORD_OFFSET = 24, RECEIVED_RECORD_OFFSET = 8;  // offsets in the payload

// ---- The mode of the adapter

// Reads the channel mode of the adapter, which says how its ports are split into channels.
RM_STATUS RRM_GetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_CNA_INFO* info)
{
    constexpr size_t WORDS = offsetof(RM_CHANNEL_CNA_INFO, reserved) / sizeof(uint32_t);
    return Request(GET_MODE, host, port).readWords(RECEIVED_RECORD_OFFSET, info, WORDS);
}

SENT_FIELDS(RM_CHANNEL_CNA_INFO, FIELD(configuredEnabled), FIELD(configuredMode))

// Selects the channel mode of the adapter. The mode becomes active when the host restarts.
RM_STATUS RRM_SetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_CNA_INFO* info)
{
    return Request(SET_MODE, host, port).writeRecord(SENT_RECORD_OFFSET, info, convertByFields).send();
}

// ---- The channels of a port

SENT_FIELDS(RM_CHANNEL_ENTRY, FIELD_RANGE(functionType, logicalLinkStatus), FIELD(mac),
            FIELD_RANGE(lpvid, maxBandwidth), FIELD_RANGE(name, name), FIELD(innerVlanId))

constexpr uint32_t CHANNELS_OFFSET = offsetof(RM_CHANNEL_PORT_INFO, channels);

// Returns the count, but not more than the number of channels that the record can contain. Both the caller and the
// agent can pass a larger count.
static uint32_t limitChannelCount(uint32_t count)
{
    return std::min<uint32_t>(count, CHANNELS_OF_A_PORT);
}

RM_STATUS RRM_GetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_PORT_INFO* info)
{
    Request request(GET_CHANNELS, host, port);
    // readRecord() below sends the request. The calls after it read further parts of the same reply.
    struct {
        uint32_t mask, count;
    } head;
    if (const RM_STATUS failed =
            request.markFailedIfNull(info).readRecord(RECEIVED_RECORD_OFFSET, &head, convertByWords))
        return failed;

    const uint32_t count = limitChannelCount(head.count);
    // The last field of a channel, reserved3, is not copied. So the reply may end before this field.
    constexpr size_t MIN_SIZE_OF_LAST_CHANNEL = offsetof(RM_CHANNEL_ENTRY, reserved3);
    const uint8_t* channels =
        request.findReplyBytes(RECEIVED_RECORD_OFFSET + CHANNELS_OFFSET,
                               getMinLengthOfRecords<RM_CHANNEL_ENTRY>(count, MIN_SIZE_OF_LAST_CHANNEL));
    if (!channels)
        return request.status();

    info->parameterMask = head.mask;
    info->channelCount = count;
    for (uint32_t i = 0; i < count; ++i)
        convertFieldsByteOrder(&info->channels[i], channels + i * sizeof(RM_CHANNEL_ENTRY),
                               SentFields<RM_CHANNEL_ENTRY>::FIELDS);
    return RM_STATUS_OK;
}

static Request& writeChannelSettingsToRequest(Request& request, const RM_CHANNEL_PORT_INFO& info)
{
    request.writeWord(SENT_RECORD_OFFSET + offsetof(RM_CHANNEL_PORT_INFO, parameterMask), info.parameterMask)
        .writeWord(SENT_RECORD_OFFSET + offsetof(RM_CHANNEL_PORT_INFO, channelCount), info.channelCount);
    for (uint32_t i = 0; i < limitChannelCount(info.channelCount); ++i)
        request.writeRecord(SENT_RECORD_OFFSET + CHANNELS_OFFSET + i * sizeof(RM_CHANNEL_ENTRY), &info.channels[i],
                            convertByFields);
    return request;
}

// ---- Older agents
//
// When the bandwidths change, newer agents enable the channels with a bandwidth, and disable all others. Older agents
// do not, and change only enabled channels. So they need three requests: enable all channels, change the bandwidths,
// and disable the channels without bandwidth.

// Returns the format of a request that only enables or disables channels. It is the request SET_CHANNELS with other
// trace lines. makeChannelStateRecord() makes its record, which says what to change.
static constexpr RequestFormat makeChannelStateFormat(const char* traceBefore)
{
    RequestFormat format = SET_CHANNELS;
    format.style.traceFormats = {.entry = nullptr, .before = traceBefore, .after = "%s: status=%08x, rSize1=%08x"};
    return format;
}
constexpr RequestFormat ENABLE_CHANNELS = makeChannelStateFormat("%s: Enable all channels: rSize1=%08x");
constexpr RequestFormat DISABLE_CHANNELS = makeChannelStateFormat("%s: Replacing link state: rSize1=%08x");

// Returns true if the agent does not enable and disable channels itself. Returns false if the feature cannot be read.
static bool needsChannelStateRequests(HBA_NAME host, HBA_NAME port)
{
    uint32_t enablesChannelsItself = 0;
    return RRM_GetHBAFeature(host, port, FEATURE_CNA_CHANNEL_MANAGEMENT, &enablesChannelsItself) == RM_STATUS_OK &&
           enablesChannelsItself != 1;
}

static bool hasBandwidth(const RM_CHANNEL_ENTRY& channel)
{
    return channel.minBandwidth != 0;
}

enum ChannelStates { ENABLE_ALL, DISABLE_WITHOUT_BANDWIDTH };

// Returns a copy of the record that only enables and disables channels. With DISABLE_WITHOUT_BANDWIDTH, it enables the
// channels that have a bandwidth, and disables all other channels.
static RM_CHANNEL_PORT_INFO makeChannelStateRecord(RM_CHANNEL_PORT_INFO info, ChannelStates states)
{
    info.parameterMask = CHANNEL_LINK_STATE;
    for (RM_CHANNEL_ENTRY& channel : info.channels)
        channel.logicalLinkStatus = states == ENABLE_ALL || hasBandwidth(channel);
    return info;
}

RM_STATUS RRM_SetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_PORT_INFO* info)
{
    Request change(SET_CHANNELS, host, port);
    if (const RM_STATUS failed = change.markFailedIfNull(info).status())
        return failed;
    writeChannelSettingsToRequest(change, *info);
    const bool changesBandwidths = info->parameterMask & CHANNEL_BANDWIDTH;
    if (!needsChannelStateRequests(host, port) || !changesBandwidths)
        return change.send();

    // Older agents change the bandwidth only of enabled channels. So first enable all channels.
    Request enable(ENABLE_CHANNELS, host, port);
    if (const RM_STATUS failed =
            writeChannelSettingsToRequest(enable, makeChannelStateRecord(*info, ENABLE_ALL)).status())
        return failed;
    // The status of this request is not needed: if a channel is still disabled, the agent refuses the change of the
    // bandwidths, and this function returns the status of that request.
    enable.send();
    if (std::ranges::all_of(std::span(info->channels, limitChannelCount(info->channelCount)), hasBandwidth))
        return change.send();

    // After the change of the bandwidths, disable the channels without bandwidth again.
    Request disable(DISABLE_CHANNELS, host, port);
    if (const RM_STATUS failed =
            writeChannelSettingsToRequest(disable, makeChannelStateRecord(*info, DISABLE_WITHOUT_BANDWIDTH)).status())
        return failed;
    change.send();
    disable.send();
    return change.status();  // whether the bandwidths have changed
}
