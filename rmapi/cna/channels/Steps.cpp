#include "rmapi/cna/channels/Steps.h"

#include <algorithm>

#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/mal/MalPort.h"

PortTags::PortTags(HBA_NAME function)
{
    uint32_t adapterTag = 0, portTag = 0;
    status = RizGetCNAPortDiscoConfigTags(function, &adapterTag, &portTag);
    if (status == RM_STATUS_OK) {
        adapter = int32_t(adapterTag);
        port = int32_t(portTag);
    }
}

// ---- Channels

// Returns true if a port with these speeds is too slow to be divided into channels. "1Gb/100Mb" is too slow, but
// "10Gb/1Gb" and "Auto" are not.
static bool isTooSlowForChannels(std::string_view speeds)
{
    constexpr unsigned long MIN_GIGABITS = 10;
    for (const std::string& speed : splitText(speeds, "/"))
        if (speed.find("Gb") != speed.npos && strtoul(speed.c_str(), nullptr, 10) >= MIN_GIGABITS)
            return false;
    return speeds.starts_with("1Gb") || speeds.find("Mb") != speeds.npos;
}

RM_STATUS checkPortSpeedsAllowChannels(const TagList& ports)
{
    for (const int32_t port : ports) {
        MalPhySpeedSettings settings{};
        if (MAL_GetPhyPortSpeedSettings(port, &settings) == RM_STATUS_OK &&
            isTooSlowForChannels(settings.ConfiguredSpeed))
            return RM_STATUS_ERROR_PORT_TOO_SLOW;
    }
    return ports.status;
}

RM_STATUS PortChannels::read(int32_t port)
{
    if (const RM_STATUS failed = MAL_GetChannelMgmtPortInfo(port, infos))
        return failed;
    TagList listed(MAL_EnumerateChannels, port);
    listed.truncate(MAL_MAX_CHANNELS);
    tags = listed;
    return listed.status;
}

// ---- Profiles

RM_STATUS readProfileText(const MalNode& node, const char* property, std::string& word)
{
    constexpr uint32_t WORD_SIZE = 36;  // has space for the longest text, which is a list of all protocols
    return node.get(property, word, WORD_SIZE);
}

RM_STATUS readAndCompareProfileText(const MalNode& node, const char* property, const char* word, bool& isEqual)
{
    std::string text;
    const RM_STATUS status = readProfileText(node, property, text);
    isEqual = equalsAnyIgnoringCase(text, {word});
    return status;
}

RM_STATUS readNumberProperty(const MalNode& node, const char* property, int32_t& number)
{
    return readProperties(node, {{MAL_INTEGERS, {{property, number}}}});
}
