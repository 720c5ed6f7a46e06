// Converts the tags of an attribute block to text. If a test compares two such texts, and they differ, the output shows
// the names of the attributes that are missing or surplus.
#pragma once

#include "simulation/testing/AttributeBlocksTest.h"

inline std::string getAttributeName(uint16_t tag)
{
#define RETURN_NAME(name, number, type) \
    case number:                        \
        return #name;
    switch (tag) {
        RM_SERVER_ATTRIBUTES(RETURN_NAME)
        RM_HBA_ATTRIBUTES(RETURN_NAME)
        RM_PORT_ATTRIBUTES(RETURN_NAME)
        RM_STATISTICS_ATTRIBUTES(RETURN_NAME)
        default:
            return "tag " + std::to_string(tag);
    }
#undef RETURN_NAME
}

// Returns a text with one line for each tag.
inline std::string toNames(const Tags& tags)
{
    std::string names;
    for (const uint16_t tag : tags)
        names += getAttributeName(tag) + "\n";
    return names;
}
