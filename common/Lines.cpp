#include "common/Lines.h"

#include <fcntl.h>

#include <algorithm>
#include <numeric>

#include "common/FilesLinks.h"

bool readLines(const char* path, Lines& lines)
{
    // Many callers change the lines, and write them back to the same path. So this function does not follow foreign
    // links (see FilesLinks.h). Their owner could let them lead to another file before the lines are written.
    const Descriptor file = openWithoutForeignLinks(path, O_RDONLY | O_NONBLOCK);
    std::string text;
    if (!file || !readWholeFile(file.get(), text))
        return false;
    lines.clear();
    for (size_t start = 0, end; start < text.size(); start = end) {
        end = std::min(text.find('\n', start), text.size() - 1) + 1;
        lines.push_back(text.substr(start, end - start));
    }
    return true;
}

std::string joinLines(const Lines& lines)
{
    return std::accumulate(lines.begin(), lines.end(), std::string());
}
