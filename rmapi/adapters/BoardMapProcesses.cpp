// The programs that the management of local ports may have to signal.
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <string>

#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/BoardMap.h"
#include "rmapi/adapters/Capabilities.h"

// Compared in full with the name in /proc, which the kernel cuts to 15 characters; a longer name
// here would never match.
static constexpr char DIZA_PROCESS[] = "diza2d";
static constexpr char ADM_SERVER_PROCESS[] = "zadovaziro";

// Processes come and go while they are looked at: one that is gone is passed over.
int findProcess(const char* process, const char* caller, bool isDaemon)
{
    for (const std::string& entry : directoryEntries("/proc")) {
        if (!isdigit(static_cast<unsigned char>(entry[0])))
            continue;
        const std::string path = "/proc/" + entry + "/stat";
        std::string status;
        if (!readWholeFile(path.c_str(), status)) {
            // A process may end before its file is opened (ENOENT) or while it is read (ESRCH);
            // neither is worth a message.
            if (errno != ENOENT && errno != ESRCH)
                rm_fprintf(LogFp, "\n%s: ERROR: fopen of %s errno = %d", caller, path.c_str(), errno);
            continue;
        }
        int pid = 0;
        char name[64] = "";
        char state;
        int parent = 0;
        // All four fields must be read. "812 (diza2d) S 1 ..." gives pid 812, the name without
        // parentheses, and parent 1. A daemon is recognised by having process 1 as its parent,
        // which passes over children that it forked under the same name.
        if (sscanf(status.c_str(), "%d (%63[^)]) %c %d", &pid, name, &state, &parent) == 4 &&
            (parent == 1 || !isDaemon) && std::string(process) == name)
            return pid;
    }
    // Zero can stand for "not found" because no process listed in /proc has that number.
    return 0;
}

int GetDizaPid()
{
    const int pid = findProcess(DIZA_PROCESS, __func__, true);
    if (pid)
        trace(TRACE_DETAIL, "GetDizaPid succeeded. DizaPid=%d", pid);
    else
        trace(TRACE_DETAIL, "\nGetDizaPid: ERROR: No %s process found!", DIZA_PROCESS);
    return pid;
}

int GetAdmServerPid()
{
    const int pid = findProcess(ADM_SERVER_PROCESS, __func__, true);
    if (!pid)
        rm_fprintf(LogFp, "\nGetAdmServerPid: ERROR: No %s parent process found!", ADM_SERVER_PROCESS);
    return pid;
}

RM_STATUS SynchWithDiza(int operation, int* out)
{
    constexpr int RESTART = 0;
    constexpr int COUNT = 1;
    if (operation == RESTART)
        return RizInitCNAMgmt(1);
    uint32_t count = 0;
    // Any other operation, or a count without a place to put it, does nothing and still succeeds.
    if (operation == COUNT && out) {
        RizGetCNABoardCount(&count);
        *out = int(count);
    }
    return RM_STATUS_OK;
}
