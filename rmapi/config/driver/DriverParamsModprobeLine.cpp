// Edits the line that contains the driver's options for modprobe: "options frfc frfc_nodev_tmo=30 ...".
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "common/Log.h"
#include "rmapi/config/driver/DriverParamsFiles.h"

static std::string getOptionName(const std::string& entry)
{
    return entry.substr(0, entry.find('='));
}

namespace {
// A line of the form "options frfc KEY=VALUE ... # comment".
struct OptionsLine {
    Lines entries;
    Lines comment;  // the words of the comment, the first of which begins with '#'

    // Returns false if the line has less than two words.
    bool parse(const std::string& line)
    {
        const Lines words = splitModprobeLine(line);
        if (words.size() < 2)
            return false;
        const auto first = words.begin() + 2;  // after "options frfc"
        const auto end = std::find_if(first, words.end(), [](const std::string& word) { return word[0] == '#'; });
        entries.assign(first, end);
        comment.assign(end, words.end());
        return true;
    }
    // Returns whether the line contained the entry.
    bool remove(const std::string& key)
    {
        return std::erase_if(entries, [&](const std::string& entry) { return getOptionName(entry) == key; }) > 0;
    }
    std::string format() const
    {
        if (entries.empty())
            return {};
        std::string text = "options frfc";
        for (const Lines* words : {&entries, &comment})
            for (const std::string& word : *words)
                text += ' ' + word;
        return text;
    }
};
}  // namespace

// Sets the value of `key` in a line of the form "options frfc KEY=VALUE ...". A comment at the end of the line is lost.
int updateEntry(std::string& optionsLine, const char* key, uint32_t value)
{
    OptionsLine options;
    if (!options.parse(optionsLine))
        return RM_STATUS_ERROR_PARAM_INTERNAL;
    const bool useHex = strstr(key, "log_verbose");  // this parameter is a bit mask
    char number[16];
    snprintf(number, sizeof number, useHex ? "=0x%x" : "=%u", value);
    options.remove(key);
    options.entries.push_back(key + std::string(number));
    options.comment.clear();
    optionsLine = options.format();
    return RM_STATUS_OK;
}

// Removes the entry `key` from a line of the form "options frfc KEY=VALUE ...".
int removeEntry(std::string& optionsLine, const char* key)
{
    OptionsLine options;
    if (!options.parse(optionsLine))
        return RM_STATUS_ERROR_PARAM_INTERNAL;
    options.remove(key);
    optionsLine = options.format();
    return RM_STATUS_OK;
}

// Adds the entries of `furtherLine` to `optionsLine`, except for `key`. If an option occurs several times, the last
// value remains, because the driver uses this value. A comment at the end of `optionsLine` is lost.
int mergeEntry(std::string& optionsLine, const std::string& furtherLine, const char* key)
{
    OptionsLine options, further;
    if ((!optionsLine.empty() && !options.parse(optionsLine)) || !further.parse(furtherLine))
        return RM_STATUS_ERROR_PARAM_INTERNAL;
    further.remove(key);
    for (const std::string& entry : further.entries) {
        const bool isRepeated = options.remove(getOptionName(entry));
        if (isRepeated)
            rm_printf("Warning: Multiple entries found in config file for %s; only one entry retained.\n\n",
                      entry.c_str());
        options.entries.push_back(entry);
    }
    options.comment.clear();
    optionsLine = options.format();
    return RM_STATUS_OK;
}
