#include "rmapi/config/driver/DriverParamsFiles.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <sstream>

#include "common/Files.h"

// Copies the lines into one block, in which all lines have the same width: the length of the longest line plus
// `spareBytes`.
char* allocateBlockWithLines(const Lines& lines, size_t spareBytes, uint32_t* count, uint32_t* width, RM_STATUS* status)
{
    size_t longest = 0;
    for (const std::string& line : lines)
        longest = std::max(longest, line.size());
    const size_t lineSize = longest + spareBytes;
    auto* block = static_cast<char*>(calloc(std::max<size_t>(lines.size(), 1), lineSize));
    *status = block ? RM_STATUS_OK : RM_STATUS_ERROR_BUFFER_ALLOC;
    if (!block)
        return nullptr;
    for (size_t i = 0; i < lines.size(); ++i)
        memcpy(block + i * lineSize, lines[i].data(), lines[i].size());
    *count = static_cast<uint32_t>(lines.size());
    *width = static_cast<uint32_t>(lineSize);
    return block;
}

bool writeDriverOptionsFile(const std::string& path, std::string_view content)
{
    constexpr mode_t MODE = 0644;
    // replaceFile() keeps the mode of an existing file. So chmod() must set the mode.
    return replaceFile(path.c_str(), content, MODE) && chmod(path.c_str(), MODE) == 0;
}

// Returns 1 for a comment, or else 0. `position` receives the index of the first character after blanks and tabs.
int IsCommentLine(const char* line, int* position)
{
    const size_t first = strspn(line, " \t");
    if (position)
        *position = static_cast<int>(first);
    return line[first] == '#';
}

Lines splitModprobeLine(std::string line)
{
    constexpr std::string_view CONTINUATION = "\\\n";
    size_t position = line.find(CONTINUATION);
    while (position != std::string::npos) {
        line.erase(position, CONTINUATION.size());
        position = line.find(CONTINUATION);
    }
    std::istringstream in(line);
    return {std::istream_iterator<std::string>(in), {}};
}

bool isDriverOptionsLine(const std::string& line)
{
    const Lines words = splitModprobeLine(line);
    return words.size() >= 2 && words[0] == "options" && words[1] == "frfc";
}
