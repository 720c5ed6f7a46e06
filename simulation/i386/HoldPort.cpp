// holdport: takes the semaphore of a port that needs no adapter.
//
//     holdport keep        says "held", and keeps it until it is killed
//     holdport try         prints the status of taking it
//     holdport turns FILE  two threads each add 1 to the file's number 200 times, slowly, while they hold it
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string_view>
#include <thread>

#include "common/locks/Semaphores.h"

static constexpr SemaphorePort PORT = {{{0x10, 0, 0, 0, 0, 0, 0, 1}}, "S1", 200};

static void takeTurns(const char* file)
{
    constexpr int TURNS = 200;
    for (int turn = 0; turn < TURNS;) {
        const AdapterLock lock(PORT.board);
        if (lock.status() == RM_STATUS_ERROR_HBA_BUSY)  // on a slow machine the others' turns outlast the wait
            continue;
        if (!lock)
            _exit(1);
        ++turn;
        int number = 0;
        std::ifstream(file) >> number;
        usleep(200);
        std::ofstream(file) << number + 1;
    }
}

int main(int count, char** arguments)
{
    const std::string_view command = count > 1 ? arguments[1] : "";
    if (fillSemaphoreTable({&PORT, 1}) != RM_STATUS_OK)
        return 1;
    if (command == "turns" && count == 3) {
        const std::jthread other(takeTurns, arguments[2]);
        takeTurns(arguments[2]);
        return 0;
    }
    const AdapterLock lock(PORT.board);
    if (command == "try")
        return printf("%u\n", lock.status()) < 0;
    if (command != "keep" || !lock)
        return 1;
    puts("held");
    fflush(stdout);
    pause();
}
