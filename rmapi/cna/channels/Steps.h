// Functions that both the channel calls and the profile calls use.
#pragma once

#include <vector>

#include "rmapi/cna/channels/MalChannels.h"
#include "rmapi/cna/channels/MalProfiles.h"
#include "rmapi/cna/channels/Modes.h"
#include "rmapi/cna/mal/MalRows.h"
#include "rmapi/cna/mal/TagList.h"

// The tags of the adapter and of the port that a function belongs to. The constructor finds them. If this fails,
// `status` is the failure, and both tags are 0.
struct PortTags {
    explicit PortTags(HBA_NAME function);

    int32_t adapter = 0, port = 0;
    RM_STATUS status;
};

// Returns RM_STATUS_ERROR_PORT_TOO_SLOW if one of the ports is set to 1 Gbit/s or less. Channels need 10 Gbit/s on all
// ports of the adapter. A port whose speed cannot be read is ignored.
RM_STATUS checkPortSpeedsAllowChannels(const TagList& ports);

// Like PortTags, but also reads the channel modes of the adapter. `status` is RM_STATUS_ERROR_HW_NOT_SUPPORTED if the
// adapter does not support channels, and RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the service reports no channel mode.
struct PortWithModes : PortTags {
    explicit PortWithModes(HBA_NAME function);

    RM_CHANNEL_CNA_INFO modes{};
};

// The first MAL_MAX_CHANNELS channels of a port.
struct PortChannels {
    // Returns RM_STATUS_ERROR if the port has no channels.
    RM_STATUS read(int32_t port);

    std::vector<int32_t> tags;
    MalChannelInfo infos[MAL_MAX_CHANNELS] = {};
};

// Reads a property of a profile. A text of more than 35 characters is cut.
RM_STATUS readProfileText(const MalNode& node, const char* property, std::string& word);
// Reads a property of a profile, and sets `isEqual` to true if its text is `word`. The comparison ignores upper and
// lower case.
RM_STATUS readAndCompareProfileText(const MalNode& node, const char* property, const char* word, bool& isEqual);
RM_STATUS readNumberProperty(const MalNode& node, const char* property, int32_t& number);
