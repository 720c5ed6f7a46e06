// The real daemon with a fake discovery library (see FakeDiscovery.h). The environment variable DELAY delays its start
// by this number of seconds.
#include "daemon/Daemon.h"

#include <unistd.h>

#include <cstdlib>
#include <thread>

#include "daemon/tests/FakeDiscovery.h"

// Runs the daemon. Its only port has a WWPN that ends with the number in the first argument. A thread reports a change
// every 200 ms.
int main(int argumentCount, char** arguments)
{
    if (const char* delay = getenv("DELAY"))
        sleep(atoi(delay));
    fakediscovery::clearPortsHostsAndCalls();
    fakediscovery::ports.resize(1);
    fakediscovery::ports[0].info.info.wwpn.wwn[7] = uint8_t(atoi(arguments[1]));
    std::thread([] {
        for (;;) {
            usleep(200'000);
            fakediscovery::triggerCallback(DISC_REASON_EVERY | DISC_REASON_CHANGED);
        }
    }).detach();
    return runDaemon(argumentCount, arguments);
}
