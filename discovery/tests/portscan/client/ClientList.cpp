// clientlist NUMBER: writes the list as clients of the discovery daemon have it, once it holds so many ports.
#include <semaphore.h>
#include <unistd.h>

#include <cstdlib>

#include "RmLibrary.h"
#include "discovery/tests/portscan/WholeList.h"

static sem_t heard;  // a callback

static bool hasPorts(int number)
{
    hba_discovery_info port;
    const int found = HBADisc_GetFirstHba(&port);
    for (bool more = found != 0; more;)
        more = HBADisc_GetNextHba(&port) != 0;
    return found == number;
}

int main(int, char** arguments)
{
    RM_InitLib();  // tells where the daemon's start script lies
    HBADisc_RegisterCallBack([](uint32_t, void*) { sem_post(&heard); }, DISC_REASON_EVERY, nullptr);
    if (!HBADisc_StartupEx(0, 0, 0))
        return 1;
    while (!hasPorts(atoi(arguments[1])))
        sem_wait(&heard);
    const std::string list = readWholeList();
    _exit(write(STDOUT_FILENO, list.data(), list.size()) != ssize_t(list.size()));
}
