#pragma once

#include <algorithm>
#include <vector>

#include "rmapi/cna/mal/MalNodes.h"

// Calls one of the MAL_Enumerate… functions, and holds the tags that it lists. The list is empty if the call fails.
// Example: TagList(MAL_EnumerateChannels, port)
struct TagList : std::vector<int32_t> {
    template <typename Enumerate, typename... Arguments>
    explicit TagList(Enumerate enumerate, Arguments... arguments)
    {
        uint32_t tags[MAL_MAX_INSTANCES], count = MAL_MAX_INSTANCES;
        if ((status = enumerate(arguments..., &count, tags)) == RM_STATUS_OK)
            assign(tags, tags + count);
    }

    // Keeps only the first `maxCount` tags.
    void truncate(size_t maxCount) { resize(std::min(size(), maxCount)); }

    RM_STATUS status;  // of the call
};
