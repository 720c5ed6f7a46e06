// These tables translate channel modes and protocols between the codes of the public API and the words of the
// management service.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "RmProfiles.h"

constexpr char CHANNELS_OFF[] = "N/A";  // the service returns this word if a controller has no channels

struct ChannelMode {
    RM_ChannelMode code;
    std::string_view name;          // the word that the service returns; it can be in upper or lower case
    const char* controllerWord;     // the word that selects the mode for a controller; empty if this is not possible
    const char* profileWord;        // the word that selects the mode for a profile; empty if this is not possible
    uint32_t availableBit;          // the RM_ChannelModeBit that reports this mode as available; 0 if there is none
    uint32_t changeableParameters;  // the parameters that can be changed in this mode (bits of RM_ChannelParameter)
    bool hasLpvid;                  // if false, RM_CHANNEL_ENTRY::lpvid contains the outer VLAN id instead
};

std::span<const ChannelMode> channelModes();
// If the mode is unknown, the next three functions return a mode with the code CHANNEL_MODE_NONE and empty texts.
const ChannelMode& findModeByCode(int32_t code);
const ChannelMode& findModeByName(std::string_view text);
// Finds the mode whose name is at the start of the text. Other text can follow the name.
const ChannelMode& findModeAtStartOf(std::string_view text);
// Parses a list of modes that are separated by commas. Skips unknown modes, and modes without an `availableBit`,
// because the public API cannot report them as available.
std::vector<const ChannelMode*> parseOfferedModes(std::string_view list);

struct Protocol {
    RM_FunctionProtocol code;
    const char* name;           // the word that the service returns
    const char* channelWord;    // the word that selects the protocol for a channel; empty if this is not possible
    const char* profileWord;    // the word that selects the protocol for a PCI function in a profile
    const char* availableWord;  // the word that the property "AvailableProtocols" contains if the protocol is available
    uint8_t availableFlag;      // the RM_CnaFunctionFlag that reports the protocol as available
    uint32_t channelType;       // the RM_ChannelFunctionType of a channel with this protocol
};

// Returns all protocols except PROTOCOL_NONE.
std::span<const Protocol> protocols();
// Returns a protocol with the code PROTOCOL_NONE and empty texts if the code is unknown.
const Protocol& findProtocolByCode(uint32_t code);
// Returns the protocol with this name, or PROTOCOL_NONE if the name is unknown. The comparison ignores upper and lower
// case.
RM_FunctionProtocol parseProtocolIgnoringCase(std::string_view text);
// Like parseProtocolIgnoringCase(), but the name must also have the same upper and lower case.
RM_FunctionProtocol parseProtocolMatchingCase(std::string_view text);
// Finds the protocol of a channel by its property "Type": the first protocol whose name begins with `type`. Returns a
// protocol with the code PROTOCOL_NONE if no name begins with `type`.
const Protocol& findProtocolByChannelType(std::string_view type);
