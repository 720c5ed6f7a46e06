// Tables of the channel modes and of the protocols of functions. They contain the codes of the public API and the words
// of the management service.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "RmProfiles.h"

constexpr char CHANNELS_OFF[] = "N/A";  // the mode of a controller that has no channels

struct ChannelMode {
    RM_ChannelMode code;
    std::string_view name;          // the word that the service returns, in upper or lower case
    const char* controllerWord;     // the word that is written to a controller; empty if this is not possible
    const char* profileWord;        // the word that is written to a profile; empty if this is not possible
    uint32_t availableBit;          // the bit of RM_ChannelModeBit, or 0
    uint32_t changeableParameters;  // the bits of RM_ChannelParameter that can be changed in this mode
    bool hasLpvid;                  // if false, a channel reports its outer VLAN id in place of the LPVID
};

std::span<const ChannelMode> channelModes();
// Returns a mode with empty words if the code is unknown.
const ChannelMode& findModeByCode(int32_t code);
// Finds the mode with this name. Returns CHANNEL_MODE_NONE if there is none.
const ChannelMode& findModeByName(std::string_view text);
// Finds the mode whose name is at the start of the text. Returns CHANNEL_MODE_NONE if there is none.
const ChannelMode& findModeAtStart(std::string_view text);
// Parses a list of modes that are separated by commas. Skips unknown modes and modes that have no `availableBit`.
std::vector<const ChannelMode*> parseOfferedModes(std::string_view list);

struct Protocol {
    RM_FunctionProtocol code;
    const char* name;           // the word that the service returns
    const char* channelWord;    // the word that is written to a channel or port; empty if this is not possible
    const char* profileWord;    // the word that is written to a function of a profile
    const char* availableWord;  // the word in the property "AvailableProtocols"
    uint8_t availableFlag;      // the flag of RM_CnaFunctionFlag that reports an available protocol
    uint32_t channelType;       // the value of RM_ChannelFunctionType
};

// Returns all protocols except PROTOCOL_NONE.
std::span<const Protocol> protocols();
// Returns a protocol with empty words if the code is unknown.
const Protocol& findProtocolByCode(uint32_t code);
// Returns PROTOCOL_NONE if the name is unknown. The name can be in upper or lower case.
RM_FunctionProtocol parseProtocol(std::string_view text);
// Like parseProtocol(), but upper and lower case must match.
RM_FunctionProtocol parseProtocolExactly(std::string_view text);
// Returns the first protocol whose name begins with `type`, or PROTOCOL_NONE.
const Protocol& findProtocolByChannelType(std::string_view type);
