#include "common/Lines.h"

#include <fcntl.h>

#include <numeric>

#include "common/FilesLinks.h"

bool readLines(const char* path, Lines& lines)
{
    // Do not follow links of other users. Many callers write the lines back to the same path, and the link could lead
    // to another file by then.
    const Descriptor file = openUnlessLinkOfOtherUser(path, O_RDONLY | O_NONBLOCK);
    std::string text;
    if (!file || !readWholeFile(file.get(), text))
        return false;
    lines.clear();
    size_t start = 0;
    while (start < text.size()) {
        const size_t lineEnd = text.find('\n', start);
        const size_t nextStart = lineEnd == std::string::npos ? text.size() : lineEnd + 1;
        lines.push_back(text.substr(start, nextStart - start));
        start = nextStart;
    }
    return true;
}

std::string joinLines(const Lines& lines)
{
    return std::accumulate(lines.begin(), lines.end(), std::string());
}
