#include "rmapi/cna/channels/Modes.h"

#include <algorithm>

#include "rmapi/cna/mal/MalTexts.h"

static bool beginsWithIgnoringCase(std::string_view text, std::string_view start)
{
    return equalsAnyIgnoringCase(text.substr(0, start.size()), {start});
}

template <typename Row, typename Matches>
static const Row& findRowOrDefault(std::span<const Row> rows, const Row& defaultRow, Matches matches)
{
    const auto found = std::ranges::find_if(rows, matches);
    return found == rows.end() ? defaultRow : *found;
}

// ---- Modes

static constexpr uint32_t LPVID_AND_BANDWIDTH = CHANNEL_LPVID | CHANNEL_BANDWIDTH;

// Modes.h explains the members of each row. ZJFLEXQBG must stand before ZJFLEX, because findModeAtStartOf() returns the
// first mode whose name matches.
static constexpr ChannelMode MODES[] = {
    {CHANNEL_MODE_NONE, "none", "", "none", 0, 0, false},
    {CHANNEL_MODE_QEV, "QEV", "QEV", "QEV", CHANNEL_OFFERS_QEV, LPVID_AND_BANDWIDTH, true},
    {CHANNEL_MODE_VNIC1, "VNIC1", "vNIC1", "vNIC1", CHANNEL_OFFERS_VNIC1, CHANNEL_INNER_VLAN, false},
    {CHANNEL_MODE_VNIC2, "VNIC2", "vNIC2", "vNIC2", CHANNEL_OFFERS_VNIC2, LPVID_AND_BANDWIDTH, true},
    {CHANNEL_MODE_VOZ, "VOZ", "VOZ", "VOZ", CHANNEL_OFFERS_VOZ, 0, false},
    {CHANNEL_MODE_NPAR, "NPAR", "NPAR", "NPAR", CHANNEL_OFFERS_NPAR, CHANNEL_PROTOCOL | CHANNEL_BANDWIDTH, true},
    {CHANNEL_MODE_ZJFLEXQBG, "ZJFLEXQBG", "", "", 0, 0, false},
    {CHANNEL_MODE_ZJFLEX, "ZJFLEX", "", "", 0, 0, false},
    {CHANNEL_MODE_ZJQEV, "ZJQEV", "", "ZJQEV", CHANNEL_OFFERS_ZJQEV, LPVID_AND_BANDWIDTH, true},
};
static constexpr ChannelMode UNKNOWN_MODE = {CHANNEL_MODE_NONE, "", "", "", 0, 0, false};

std::span<const ChannelMode> channelModes()
{
    return MODES;
}

const ChannelMode& findModeByCode(int32_t code)
{
    return findRowOrDefault(channelModes(), UNKNOWN_MODE, [=](const ChannelMode& mode) { return mode.code == code; });
}

const ChannelMode& findModeByName(std::string_view text)
{
    return findRowOrDefault(channelModes(), UNKNOWN_MODE,
                            [=](const ChannelMode& mode) { return equalsAnyIgnoringCase(text, {mode.name}); });
}

const ChannelMode& findModeAtStartOf(std::string_view text)
{
    return findRowOrDefault(channelModes(), UNKNOWN_MODE,
                            [=](const ChannelMode& mode) { return beginsWithIgnoringCase(text, mode.name); });
}

std::vector<const ChannelMode*> parseOfferedModes(std::string_view list)
{
    std::vector<const ChannelMode*> modes;
    for (const std::string& name : splitText(list, ","))
        if (const ChannelMode& mode = findModeAtStartOf(name); mode.availableBit)
            modes.push_back(&mode);
    return modes;
}

// ---- Protocols

// Modes.h explains the members of each row: code, name, channelWord, profileWord, availableWord, availableFlag and
// channelType.
static constexpr Protocol PROTOCOLS[] = {
    {PROTOCOL_NIC, "NIC", "NIC", "NIC", "NIC", FUNCTION_NIC_AVAILABLE, CHANNEL_NIC},
    {PROTOCOL_ROCE, "NIC+RoCE", "", "ROCE", "RoCE", FUNCTION_ROCE_AVAILABLE, CHANNEL_ROCE},
    {PROTOCOL_FCOE, "FCoE", "FCoE", "FCOE", "FCoE", FUNCTION_FCOE_AVAILABLE, CHANNEL_FCOE},
    {PROTOCOL_ISCSI, "iSCSI", "iSCSI", "ISCSI", "iSCSI", FUNCTION_ISCSI_AVAILABLE, CHANNEL_ISCSI},
};
static constexpr Protocol NO_PROTOCOL = {PROTOCOL_NONE, "", "", "NONE", "None", FUNCTION_MAY_BE_OFF, 0};
static constexpr Protocol UNKNOWN_PROTOCOL = {PROTOCOL_NONE, "", "", "", "", 0, 0};

std::span<const Protocol> protocols()
{
    return PROTOCOLS;
}

const Protocol& findProtocolByCode(uint32_t code)
{
    return findRowOrDefault(protocols(), code == PROTOCOL_NONE ? NO_PROTOCOL : UNKNOWN_PROTOCOL,
                            [=](const Protocol& protocol) { return protocol.code == code; });
}

RM_FunctionProtocol parseProtocolIgnoringCase(std::string_view text)
{
    return findRowOrDefault(protocols(), NO_PROTOCOL,
                            [=](const Protocol& protocol) { return equalsAnyIgnoringCase(text, {protocol.name}); })
        .code;
}

RM_FunctionProtocol parseProtocolMatchingCase(std::string_view text)
{
    return findRowOrDefault(protocols(), NO_PROTOCOL, [=](const Protocol& protocol) { return text == protocol.name; })
        .code;
}

const Protocol& findProtocolByChannelType(std::string_view type)
{
    return findRowOrDefault(protocols(), NO_PROTOCOL, [=](const Protocol& protocol) {
        return !type.empty() && beginsWithIgnoringCase(protocol.name, type);
    });
}
