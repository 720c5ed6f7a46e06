#pragma once

#include <algorithm>
#include <vector>

#include "rmapi/cna/mal/MalNodes.h"

// The tags that one of the MAL_Enumerate… functions lists. The constructor calls this function. If the call fails, the
// list is empty. For example, TagList(MAL_EnumerateChannels, port) contains the channels of a port.
struct TagList : std::vector<int32_t> {
    template <typename Enumerate, typename... Arguments>
    explicit TagList(Enumerate enumerate, Arguments... arguments)
    {
        uint32_t tags[MAL_MAX_INSTANCES], count = MAL_MAX_INSTANCES;
        status = enumerate(arguments..., &count, tags);
        if (status == RM_STATUS_OK)
            assign(tags, tags + count);
    }

    void truncate(size_t maxCount) { resize(std::min(size(), maxCount)); }

    RM_STATUS status;  // the status that the MAL_Enumerate… function has returned
};
