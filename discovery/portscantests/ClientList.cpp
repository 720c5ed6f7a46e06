// clientlist NUMBER: writes the list as clients of the discovery daemon have it, once it holds so many ports.
#include <unistd.h>

#include <cstdlib>
#include <semaphore>

#include "RmApi.h"
#include "discovery/portscantests/WholeList.h"

static std::counting_semaphore<> heard{0};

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
    HBADisc_RegisterCallBack([](uint32_t, void*) { heard.release(); }, DISC_REASON_EVERY, nullptr);
    if (!HBADisc_StartupEx(0, 0, 0))
        return 1;
    while (!hasPorts(atoi(arguments[1])))
        heard.acquire();
    const std::string list = wholeList();
    _exit(write(STDOUT_FILENO, list.data(), list.size()) != ssize_t(list.size()));
}
