// listchanges: prints what happens to the adapter ports that the discovery daemon knows, until it is interrupted.
//
// An example of the cached list. Unlike watchports it compares nothing: the library tells each change by its kind.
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
            return "missing";
        case HBALIST_REMOVED:
            return "given up";
        case HBALIST_TARGETS_CHANGED:
            return "other targets";
        default:
            return "changed";
    }
}

// On a thread of the library.
static void showEvent(uint32_t type, hbalist_entry_info_v5* entry, void*)
{
    if (!entry)  // the end of a cycle
        return;
    const hba_discovery_info_V3& port = entry->discInfo;
    printf("%.*s %s  %s: link %s, %s\n", int(sizeof port.info.hostName), port.info.hostName,
           nameText(port.info.wwpn).c_str(), eventText(type), linkText(port.linkStatus).c_str(),
           countText(port.targetCount, "target").c_str());
}

int main()
{
    setvbuf(stdout, nullptr, _IOLBF, 0);  // events are to be seen at once, in a file or a pipe too
    sigset_t ends;
    sigemptyset(&ends);
    sigaddset(&ends, SIGINT);
    sigaddset(&ends, SIGTERM);
    sigprocmask(SIG_BLOCK, &ends, nullptr);  // before the libraries start threads, which inherit it

    const bool isUp = startLibrary("listchanges");
    if (isUp) {
        HBAList_EnumHbasV5(showEvent, nullptr);
        HBAList_DoDiscoveryNow();
        int signal;
        sigwait(&ends, &signal);
        HBAList_TerminateEnum();
    }
    RM_ExitLib();
    return isUp ? 0 : 1;
}
