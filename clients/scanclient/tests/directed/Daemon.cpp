// The daemon, on discovery that finds one port, named by the argument, and tells again and again that the list has
// changed. DELAY: seconds before the daemon listens.
#include "daemon/Daemon.h"

#include <unistd.h>

#include <cstdlib>
#include <thread>

#include "daemon/tests/DirectedDiscovery.h"

int main(int argumentCount, char** arguments)
{
    if (const char* delay = getenv("DELAY"))
        sleep(atoi(delay));
    directed::prepare();
    directed::ports.resize(1);
    directed::ports[0].info.info.wwpn.wwn[7] = uint8_t(atoi(arguments[1]));
    std::thread([] {
        for (;;) {
            usleep(200'000);
            directed::callBack(DISC_REASON_EVERY | DISC_REASON_CHANGED);
        }
    }).detach();
    return runDaemon(argumentCount, arguments);
}
