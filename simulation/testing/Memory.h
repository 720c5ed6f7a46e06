// Searches the memory of the process. Tests use this to check that a secret has been erased.
#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <string>
#include <string_view>

#include "common/Files.h"

// Returns whether the memory of this process contains the text twice in succession. Pass one half of a secret with two
// equal halves. Otherwise the function would also find its own argument.
inline bool isRepeatedInProcessMemory(const std::string& text)
{
    constexpr size_t PART_SIZE = 1 << 20;
    const Descriptor memory(open("/proc/self/mem", O_RDONLY | O_CLOEXEC));
    std::string part(PART_SIZE, 0);
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) {
        size_t begin = 0, end = 0;
        char mayWrite = 0;
        sscanf(line.c_str(), "%zx-%zx %*c%c", &begin, &end, &mayWrite);
        const bool isReservedBySanitizer = end - begin > 1 << 30;  // it reserves very large areas
        if (mayWrite != 'w' || isReservedBySanitizer)
            continue;
        for (; begin < end; begin += PART_SIZE) {
            const ssize_t size = pread(memory.get(), part.data(), std::min(PART_SIZE, end - begin), off_t(begin));
            const std::string_view content(part.data(), size_t(std::max<ssize_t>(size, 0)));
            for (size_t position = content.find(text); position != content.npos;
                 position = content.find(text, position + 1)) {
                const bool isFollowedBySameText = content.substr(position + text.size()).starts_with(text);
                if (isFollowedBySameText) {
                    explicit_bzero(part.data(), part.size());  // so that the next search does not find this copy
                    return true;
                }
            }
        }
    }
    return false;
}
