// Channel modes and the protocols of functions: their codes in the API, and the service's words for them.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "RmProfiles.h"

constexpr char CHANNELS_OFF[] = "N/A";  // as the mode of a controller

struct ChannelMode {
    RM_ChannelMode code;
    std::string_view name;     // as it is read, in any case
    const char* controllerWord;  // as it is written; empty where it cannot be; as the next
    const char* profileWord;
    uint32_t availableBit;    // RM_ChannelModeBit
    uint32_t changeableParameters;  // RM_ChannelParameter: what it lets change
    bool hasLpvid;        // else a channel shows its outer VLAN id in that place
};

std::span<const ChannelMode> channelModes();
const ChannelMode& findModeByCode(int32_t code);  // one without any words for an unknown code
// CHANNEL_MODE_NONE for what is unknown.
const ChannelMode& findModeByName(std::string_view text);
const ChannelMode& findModeAtStart(std::string_view text);
// Those of a list with commas that an adapter can offer, in its order.
std::vector<const ChannelMode*> parseOfferedModes(std::string_view list);

struct Protocol {
    RM_FunctionProtocol code;
    const char* name;       // as it is read
    const char* channelWord;   // as it is given to a channel, or in a list to a port; empty where it cannot be
    const char* profileWord;  // as it is given to the function of a profile
    const char* availableWord;      // among the available ones, and
    uint8_t availableFlag;      // the RM_CnaFunctionFlag for that
    uint32_t channelType;   // RM_ChannelFunctionType
};

std::span<const Protocol> protocols();            // without PROTOCOL_NONE
const Protocol& findProtocolByCode(uint32_t code);  // one without any words for an unknown code
// PROTOCOL_NONE for what is unknown.
RM_FunctionProtocol parseProtocol(std::string_view text);
RM_FunctionProtocol parseProtocolExactly(std::string_view text);
const Protocol& findProtocolByChannelType(std::string_view type);  // the first whose name begins so
