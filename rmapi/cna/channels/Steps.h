// What the calls on channels and profiles share.
#pragma once

#include <vector>

#include "rmapi/cna/channels/MalChannels.h"
#include "rmapi/cna/channels/MalProfiles.h"
#include "rmapi/cna/channels/Modes.h"
#include "rmapi/cna/mal/MalRows.h"
#include "rmapi/cna/mal/TagList.h"

// The nodes of a function's adapter and port; both 0 when it is not known.
struct PortTags {
    explicit PortTags(HBA_NAME function);

    int32_t adapter = 0, port = 0;
    RM_STATUS status;
};

// Channels need 10 Gb on every port of the adapter: 710 when one is known to be set to less.
RM_STATUS checkSpeedsForChannels(const TagList& ports);

// How the calls on channels begin: with the tags, and the modes of the adapter. 248 and 251: it has no channels.
struct ChannelledPort : PortTags {
    explicit ChannelledPort(HBA_NAME function);

    RM_CHANNEL_CNA_INFO modes{};
};

// The channels of a port that the API has room for. 1: it has none.
struct PortChannels {
    RM_STATUS read(int32_t port);

    std::vector<int32_t> tags;
    MalChannelInfo infos[MAL_MAX_CHANNELS] = {};
};

// The words of a profile's properties are short.
RM_STATUS readProfileWord(const MalNode& node, const char* property, std::string& word);
RM_STATUS readAndCompareWord(const MalNode& node, const char* property, const char* word, bool& isEqual);  // in any case
RM_STATUS readNumber(const MalNode& node, const char* property, int32_t& number);
