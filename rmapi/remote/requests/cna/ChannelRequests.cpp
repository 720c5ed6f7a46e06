#include "rmapi/remote/requests/cna/ChannelRequests.h"

#include <algorithm>
#include <optional>
#include <span>

#include "RmAttributes.h"
#include "rmapi/remote/requests/RrmApiNames.h"
#include "rmapi/remote/requests/cna/Styles.h"

// The numbers of a row are: opcode, size of the request, capacity of the reply, offsets of the port and the host, and
// the timeout in seconds.
constexpr RequestRow GET_MODE = {EXTENDED, 0x601, EXTENDED_REQUEST_SIZE, 280};
constexpr RequestRow SET_MODE = {EXTENDED, 0x602, 296, EXTENDED_STATUS_REPLY_SIZE};
constexpr RequestRow GET_CHANNELS = {EXTENDED, 0x603, 2388, 2372};
constexpr RequestRow SET_CHANNELS = {EXTENDED, 0x604, 2388, 2372, {}, 45};

constexpr uint32_t SENT_RECORD = 24, RECEIVED_RECORD = 8;  // offsets in the payload

// ---- The mode of the adapter

RM_STATUS RRM_GetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_CNA_INFO* info)
{
    constexpr size_t WORDS = offsetof(RM_CHANNEL_CNA_INFO, reserved) / sizeof(uint32_t);
    return Request(GET_MODE, host, port).readWords(RECEIVED_RECORD, info, WORDS);
}

TRAVELS(RM_CHANNEL_CNA_INFO, FIELD(configuredEnabled), FIELD(configuredMode))

RM_STATUS RRM_SetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_CNA_INFO* info)
{
    return Request(SET_MODE, host, port).record(SENT_RECORD, info, convertByFields).send();
}

// ---- The channels of a port

TRAVELS(RM_CHANNEL_ENTRY, FIELDS_TO(functionType, logicalLinkStatus), FIELD(mac), FIELDS_TO(lpvid, maxBandwidth),
        FIELDS_TO(name, name), FIELD(innerVlanId))

constexpr uint32_t CHANNELS = offsetof(RM_CHANNEL_PORT_INFO, channels);

// Limits a received or passed count to the number of channels that the record can contain.
static uint32_t limitChannelCount(uint32_t count)
{
    return std::min<uint32_t>(count, CHANNELS_OF_A_PORT);
}

RM_STATUS RRM_GetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_PORT_INFO* info)
{
    Request request(GET_CHANNELS, host, port);
    struct {
        uint32_t mask, count;
    } head;
    if (const RM_STATUS failed = request.require(info).read(RECEIVED_RECORD, &head, convertByWords))
        return failed;
    const uint32_t count = limitChannelCount(head.count);
    const uint8_t* channels = request.take(
        RECEIVED_RECORD + CHANNELS, sizeOfRecords<RM_CHANNEL_ENTRY>(count, offsetof(RM_CHANNEL_ENTRY, reserved3)));
    if (!channels)
        return request.status();
    info->parameterMask = head.mask;
    info->channelCount = count;
    for (uint32_t i = 0; i < count; ++i)
        transferFields(&info->channels[i], channels + i * sizeof(RM_CHANNEL_ENTRY), Travels<RM_CHANNEL_ENTRY>::FIELDS);
    return RM_STATUS_OK;
}

static Request& writeChannels(Request& request, const RM_CHANNEL_PORT_INFO& info)
{
    request.word(SENT_RECORD + offsetof(RM_CHANNEL_PORT_INFO, parameterMask), info.parameterMask)
        .word(SENT_RECORD + offsetof(RM_CHANNEL_PORT_INFO, channelCount), info.channelCount);
    for (uint32_t i = 0; i < limitChannelCount(info.channelCount); ++i)
        request.record(SENT_RECORD + CHANNELS + i * sizeof(RM_CHANNEL_ENTRY), &info.channels[i], convertByFields);
    return request;
}

// ---- Older agents
//
// Older agents change the bandwidth only for enabled channels, and do not enable or disable channels themselves. For
// such an agent, we first enable all channels, then change the bandwidth, and then disable the channels without
// bandwidth.

static constexpr RequestRow makeLinkStateRow(const char* line)
{
    RequestRow row = SET_CHANNELS;
    row.style.traceFormats = {.entry = nullptr, .before = line, .after = "%s: status=%08x, rSize1=%08x"};
    return row;
}
constexpr RequestRow ENABLE_LINKS = makeLinkStateRow("%s: Enable all channels: rSize1=%08x");
constexpr RequestRow REPLACE_LINKS = makeLinkStateRow("%s: Replacing link state: rSize1=%08x");

static bool needsLinkStateRequests(HBA_NAME host, HBA_NAME port)
{
    uint32_t managesLinks = 0;
    return RRM_GetHBAFeature(host, port, FEATURE_CNA_CHANNEL_MANAGEMENT, &managesLinks) == RM_STATUS_OK &&
           managesLinks != 1;
}

static bool hasBandwidth(const RM_CHANNEL_ENTRY& channel)
{
    return channel.minBandwidth != 0;
}

static RM_CHANNEL_PORT_INFO makeLinkStates(RM_CHANNEL_PORT_INFO info, bool allUp)
{
    info.parameterMask = CHANNEL_LINK_STATE;
    for (RM_CHANNEL_ENTRY& channel : info.channels)
        channel.logicalLinkStatus = allUp || hasBandwidth(channel);
    return info;
}

RM_STATUS RRM_SetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_PORT_INFO* info)
{
    Request change(SET_CHANNELS, host, port);
    if (const RM_STATUS refused = change.require(info).status())
        return refused;
    writeChannels(change, *info);
    if (!needsLinkStateRequests(host, port) || !(info->parameterMask & CHANNEL_BANDWIDTH))
        return change.send();

    Request enable(ENABLE_LINKS, host, port);
    if (const RM_STATUS failed = writeChannels(enable, makeLinkStates(*info, true)).status())
        return failed;
    enable.send();
    if (std::ranges::all_of(std::span(info->channels, limitChannelCount(info->channelCount)), hasBandwidth))
        return change.send();

    Request replace(REPLACE_LINKS, host, port);
    if (const RM_STATUS failed = writeChannels(replace, makeLinkStates(*info, false)).status())
        return failed;
    change.send();
    replace.send();
    return change.status();
}
