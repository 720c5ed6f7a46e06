// A scripted daemon in a process of its own. It has one port, named by its argument, and tells again and again that the
// list has changed. DELAY: seconds before it listens.
#include <cstdlib>

#include "clients/scanclient/ScriptedDaemon.h"

int main(int, char** arguments)
{
    if (const char* delay = getenv("DELAY"))
        sleep(atoi(delay));
    ScriptedDaemon daemon({portBytes(uint8_t(atoi(arguments[1])))});
    for (;;) {
        daemon.push(5);
        usleep(200'000);
    }
}
