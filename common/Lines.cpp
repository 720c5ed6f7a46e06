#include "common/Lines.h"

#include <algorithm>
#include <numeric>

#include "common/Files.h"

bool readLines(const char* path, Lines& lines)
{
    std::string text;
    if (!readWholeFile(path, text))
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
