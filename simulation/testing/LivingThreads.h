// Counts threads. Tests use this to check that the tested code has ended all threads that it has started.
#pragma once

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

// Returns the number of threads of this process, without those that are ending. After a thread has been joined, the
// kernel can still list it for a moment.
inline size_t countLivingThreads()
{
    constexpr unsigned ENDING = 0x4;  // PF_EXITING in the flags, which are the seventh field after the name in "stat"
    // When a process starts its first thread, the thread sanitizer also starts one. This must happen before
    // the threads are counted.
    std::thread([] {}).join();
    size_t count = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::string statLine;
        std::getline(std::ifstream(thread.path() / "stat"), statLine);
        unsigned flags = ENDING;
        sscanf(statLine.c_str() + statLine.rfind(')') + 1, " %*c %*d %*d %*d %*d %*d %u", &flags);
        count += !(flags & ENDING);
    }
    return count;
}
