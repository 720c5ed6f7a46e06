#include "rmapi/remote/requests/cna/ChannelRequests.h"

#include <algorithm>
#include <optional>
#include <span>

#include "RmAttributes.h"
#include "rmapi/remote/requests/RrmApiNames.h"
#include "rmapi/remote/requests/cna/Styles.h"

constexpr RequestRow GET_MODE = {EXTENDED, 0x601, EXTENDED_REQUEST_SIZE, 280};
constexpr RequestRow SET_MODE = {EXTENDED, 0x602, 296, EXTENDED_STATUS_REPLY_SIZE};
constexpr RequestRow GET_CHANNELS = {EXTENDED, 0x603, 2388, 2372};
constexpr RequestRow SET_CHANNELS = {EXTENDED, 0x604, 2388, 2372, {}, 45};

// ---- The mode of the adapter

RM_STATUS RRM_GetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_CNA_INFO* info)
{
    constexpr size_t WORDS = offsetof(RM_CHANNEL_CNA_INFO, reserved) / sizeof(uint32_t);
    return Request(GET_MODE, host, port).readWords(8, info, WORDS);
}

TRAVELS(RM_CHANNEL_CNA_INFO, FIELD(configuredEnabled), FIELD(configuredMode))

RM_STATUS RRM_SetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_CNA_INFO* info)
{
    return Request(SET_MODE, host, port).record(24, info, convertByFields).send();
}

// ---- The channels of a port

TRAVELS(RM_CHANNEL_ENTRY, FIELDS_TO(functionType, logicalLinkStatus), FIELD(mac), FIELDS_TO(lpvid, maxBandwidth),
        FIELDS_TO(name, name), FIELD(innerVlanId))

constexpr uint32_t CHANNELS = offsetof(RM_CHANNEL_PORT_INFO, channels);

static uint32_t heldChannels(uint32_t count)
{
    return std::min<uint32_t>(count, CHANNELS_OF_A_PORT);
}

RM_STATUS RRM_GetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_PORT_INFO* info)
{
    Request request(GET_CHANNELS, host, port);
    struct {
        uint32_t mask, count;
    } head;
    if (const RM_STATUS failed = request.require(info).read(8, &head, convertByWords))
        return failed;
    const uint32_t count = heldChannels(head.count);
    const uint8_t* channels =
        request.take(8 + CHANNELS, sizeOfRecords<RM_CHANNEL_ENTRY>(count, offsetof(RM_CHANNEL_ENTRY, reserved3)));
    if (!channels)
        return request.status();
    info->parameterMask = head.mask;
    info->channelCount = count;
    for (uint32_t i = 0; i < count; ++i)
        transferFields(&info->channels[i], channels + i * sizeof(RM_CHANNEL_ENTRY), Travels<RM_CHANNEL_ENTRY>::FIELDS);
    return RM_STATUS_OK;
}

static Request& putChannels(Request& request, const RM_CHANNEL_PORT_INFO& info)
{
    request.word(24, info.parameterMask).word(28, info.channelCount);
    for (uint32_t i = 0; i < heldChannels(info.channelCount); ++i)
        request.record(24 + CHANNELS + i * sizeof(RM_CHANNEL_ENTRY), &info.channels[i], convertByFields);
    return request;
}

// ---- Older agents change the bandwidth of enabled channels only, and leave the links to their caller. For them the
// change stands between two requests: all links up, then down with those that have no bandwidth.

static constexpr RequestRow linkStateRow(const char* line)
{
    RequestRow row = SET_CHANNELS;
    row.style.traceFormats = {.entry = nullptr, .before = line, .after = "%s: status=%08x, rSize1=%08x"};
    return row;
}
constexpr RequestRow ENABLE_LINKS = linkStateRow("%s: Enable all channels: rSize1=%08x");
constexpr RequestRow REPLACE_LINKS = linkStateRow("%s: Replacing link state: rSize1=%08x");

static bool needsLinkStates(HBA_NAME host, HBA_NAME port)
{
    uint32_t managesLinks = 0;
    return RRM_GetHBAFeature(host, port, FEATURE_CNA_CHANNEL_MANAGEMENT, &managesLinks) == RM_STATUS_OK &&
           managesLinks != 1;
}

static bool hasBandwidth(const RM_CHANNEL_ENTRY& channel)
{
    return channel.minBandwidth != 0;
}

static RM_CHANNEL_PORT_INFO linkStatesOf(RM_CHANNEL_PORT_INFO info, bool allUp)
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
    putChannels(change, *info);
    if (!needsLinkStates(host, port) || !(info->parameterMask & CHANNEL_BANDWIDTH))
        return change.send();

    Request enable(ENABLE_LINKS, host, port);
    if (const RM_STATUS failed = putChannels(enable, linkStatesOf(*info, true)).status())
        return failed;
    enable.send();
    if (std::ranges::all_of(std::span(info->channels, heldChannels(info->channelCount)), hasBandwidth))
        return change.send();

    Request replace(REPLACE_LINKS, host, port);
    if (const RM_STATUS failed = putChannels(replace, linkStatesOf(*info, false)).status())
        return failed;
    change.send();
    replace.send();
    return change.status();
}
