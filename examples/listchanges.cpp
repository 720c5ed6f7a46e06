// listchanges: prints all adapter ports that discovery finds, and each change of a port, until you press Ctrl+C.
//
// This example uses the list of ports (hbalist.h), which reports each change to a callback. The example watchports uses
// hbadisc.h instead, and has to find the changes itself.
#include <csignal>
#include <cstdio>

#include "Texts.h"
#include "hbalist.h"

static const char* eventText(uint32_t type)
{
    switch (type) {
        case HBALIST_ADDED:
        case HBALIST_REDISCOVERED:
            return "found";
        case HBALIST_UNDISCOVERED:
            return "not found any more";
        case HBALIST_REMOVED:
            return "removed";
        case HBALIST_TARGETS_CHANGED:
            return "targets changed";
        default:
            return "changed";
    }
}

// The callback. The library calls it on one of its own threads.
static void printEvent(uint32_t type, hbalist_entry_info_v5* entry, void*)
{
    if (!entry)  // the event concerns no single port, for example at the end of a discovery cycle
        return;
    const hba_discovery_info_V3& port = entry->discInfo;
    printf("%.*s %s  %s: link %s, %s\n", int(sizeof port.info.hostName), port.info.hostName,
           formatWwn(port.info.wwpn).c_str(), eventText(type), linkText(port.linkStatus).c_str(),
           formatCount(port.targetCount, "target").c_str());
}

int main()
{
    setvbuf(stdout, nullptr, _IOLBF, 0);  // prints each line at once, also into a file or a pipe

    // sigtimedwait() below receives these signals. So they must be blocked in all threads. The threads of the libraries
    // start later, and inherit the blocked signals.
    sigset_t endSignals;
    sigemptyset(&endSignals);
    sigaddset(&endSignals, SIGINT);
    sigaddset(&endSignals, SIGTERM);
    sigprocmask(SIG_BLOCK, &endSignals, nullptr);

    const bool isRunning = startManagementLibrary("listchanges");
    if (isRunning) {
        HBAList_EnumHbasV5(printEvent, nullptr);
        // This call starts a discovery cycle, and also the discovery daemon if it has ended. So the program repeats the
        // call every 5 minutes, until it receives a signal.
        constexpr timespec PAUSE = {.tv_sec = 300, .tv_nsec = 0};
        do
            HBAList_DoDiscoveryNow();
        while (sigtimedwait(&endSignals, nullptr, &PAUSE) < 0);
        HBAList_TerminateEnum();
    }
    RM_ExitLib();
    return isRunning ? 0 : 1;
}
