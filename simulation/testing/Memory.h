// For tests of what becomes of secrets.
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

// Whether the text stands somewhere in this process's memory, twice in a row: once it always does.
inline bool isInMemoryTwice(const std::string& text)
{
    constexpr size_t PART = 1 << 20;
    const Descriptor memory(open("/proc/self/mem", O_RDONLY | O_CLOEXEC));
    std::string part(PART, 0);
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) {
        size_t begin = 0, end = 0;
        char mayWrite = 0;
        sscanf(line.c_str(), "%zx-%zx %*c%c", &begin, &end, &mayWrite);
        if (mayWrite != 'w' || end - begin > 1 << 30)  // a sanitizer's
            continue;
        for (; begin < end; begin += PART) {
            const ssize_t size = pread(memory.get(), part.data(), std::min(PART, end - begin), off_t(begin));
            const std::string_view read(part.data(), size_t(std::max<ssize_t>(size, 0)));
            for (size_t at = 0; (at = read.find(text, at)) != read.npos; ++at)
                if (read.substr(at + text.size()).starts_with(text)) {
                    explicit_bzero(part.data(), part.size());
                    return true;
                }
        }
    }
    return false;
}
