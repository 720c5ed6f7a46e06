// The program holdport acquires the semaphore of a port, which does not have to exist. Tests use this program to check
// that 32-bit and 64-bit programs respect each other's semaphores.
//
//     holdport keep        prints "held", and keeps the semaphore until the process is killed
//     holdport try         prints the status of acquiring the semaphore
//     holdport turns FILE  two threads increase the number in the file, 200 times each. No increase may be lost
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string_view>
#include <thread>

#include "common/locks/Semaphores.h"

static constexpr SemaphorePort PORT = {{{0x10, 0, 0, 0, 0, 0, 0, 1}}, "S1", 200};

// Adds 1 to the number in the file, 200 times. Acquires the semaphore for each addition, so that other threads and
// processes get their turns.
static void incrementNumberInFileRepeatedly(const char* file)
{
    constexpr int TURNS = 200;
    for (int turn = 0; turn < TURNS;) {
        const AdapterLock lock(PORT.board);
        if (lock.status() == RM_STATUS_ERROR_HBA_BUSY)
            continue;  // can happen on a slow machine, because waiting for the semaphore has a time limit
        if (!lock)
            _exit(1);
        ++turn;
        int number = 0;
        std::ifstream(file) >> number;
        usleep(200);  // if the semaphore does not work, another process changes the file now
        std::ofstream(file) << number + 1;
    }
}

int main(int count, char** arguments)
{
    const std::string_view command = count > 1 ? arguments[1] : "";
    if (openSemaphoresOfPorts({&PORT, 1}) != RM_STATUS_OK)
        return 1;
    if (command == "turns" && count == 3) {
        const char* const file = arguments[2];
        // Two threads compete for the semaphore. Both increase the number in the file.
        const std::jthread other(incrementNumberInFileRepeatedly, file);
        incrementNumberInFileRepeatedly(file);
        return 0;
    }
    const AdapterLock lock(PORT.board);
    if (command == "try") {  // prints the status of acquiring the semaphore
        const bool isPrinted = printf("%u\n", lock.status()) > 0;
        return isPrinted ? 0 : 1;
    }
    if (command != "keep" || !lock)
        return 1;
    puts("held");
    fflush(stdout);
    pause();  // keeps the semaphore until the process is killed
}
