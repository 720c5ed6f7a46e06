// clientlist NUMBER: a client of the discovery daemon. It waits until the list contains this number of ports, and then
// writes the list to standard output.
#include <semaphore.h>
#include <unistd.h>

#include <cstdlib>

#include "RmLibrary.h"
#include "discovery/tests/portscan/WholeList.h"

static sem_t callbackReceived;  // posted by each callback

static bool hasPorts(int expectedCount)
{
    hba_discovery_info port;
    const int count = HBADisc_GetFirstHba(&port);
    // hbadisc.h requires that each iteration continues to its end, even if only the number of ports is needed.
    for (bool more = count != 0; more;)
        more = HBADisc_GetNextHba(&port) != 0;
    return count == expectedCount;
}

int main(int, char** arguments)
{
    RM_InitLib();  // needed to find the start script of the daemon
    HBADisc_RegisterCallBack([](uint32_t, void*) { sem_post(&callbackReceived); }, DISC_REASON_EVERY, nullptr);
    constexpr uint32_t UNUSED = 0;  // the client library ignores all parameters of the next call
    if (!HBADisc_StartupEx(UNUSED, UNUSED, UNUSED))
        return 1;
    const int expectedPorts = atoi(arguments[1]);
    while (!hasPorts(expectedPorts))
        sem_wait(&callbackReceived);
    const std::string list = readWholeList();
    const bool isWritten = write(STDOUT_FILENO, list.data(), list.size()) == ssize_t(list.size());
    _exit(isWritten ? 0 : 1);  // ends the process without destructors, because threads of the library are still running
}
