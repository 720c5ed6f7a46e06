// For tests that look for threads that were left behind.
#pragma once

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

// Of this process. One that was joined is listed until it gets a processor once more, but is marked as ending.
inline size_t countLivingThreads()
{
    constexpr unsigned ENDING = 0x4;  // among the flags, the seventh field behind the name
    std::thread([] {}).join();        // the thread sanitizer starts one of its own beside the first
    size_t count = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::string fields;
        std::getline(std::ifstream(thread.path() / "stat"), fields);
        unsigned flags = ENDING;
        sscanf(fields.c_str() + fields.rfind(')') + 1, " %*c %*d %*d %*d %*d %*d %u", &flags);
        count += !(flags & ENDING);
    }
    return count;
}
