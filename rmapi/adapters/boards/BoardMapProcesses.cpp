// Finds the processes of the management service and of the daemon for remote requests.
#include <cerrno>

#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"

static constexpr char DIZA_PROCESS[] = "diza2d";
static constexpr char ADM_SERVER_PROCESS[] = "zadovaziro";
static constexpr bool IS_DAEMON = true;

// Returns the process id of a running program, or 0.
int findProcess(const char* name, const char* caller, bool isDaemon)
{
    // findProcess() in common/Files.h calls the lambda for each process that it cannot examine.
    return findProcess(name, isDaemon, [=](const char* path) {
        rm_fprintf(LogFp, "\n%s: ERROR: fopen of %s errno = %d", caller, path, errno);
    });
}

int GetDizaPid()
{
    const int pid = findProcess(DIZA_PROCESS, __func__, IS_DAEMON);
    if (pid)
        trace(TRACE_DETAIL, "GetDizaPid succeeded. DizaPid=%d", pid);
    else
        trace(TRACE_DETAIL, "\nGetDizaPid: ERROR: No %s process found!", DIZA_PROCESS);
    return pid;
}

int GetAdmServerPid()
{
    const int pid = findProcess(ADM_SERVER_PROCESS, __func__, IS_DAEMON);
    if (!pid)
        rm_fprintf(LogFp, "\nGetAdmServerPid: ERROR: No %s parent process found!", ADM_SERVER_PROCESS);
    return pid;
}

// In spite of its name, this function does not contact "Diza", the management service for converged adapters.
RM_STATUS SynchWithDiza(int operation, int* out)
{
    constexpr int RECREATE_LIST = 0;
    constexpr int COUNT_FUNCTIONS = 1;
    constexpr uint8_t REPLACE_EXISTING_LIST = 1;
    if (operation == RECREATE_LIST)
        return RizInitCNAMgmt(REPLACE_EXISTING_LIST);
    uint32_t count = 0;
    if (operation == COUNT_FUNCTIONS && out) {
        RizGetCNABoardCount(&count);
        *out = int(count);
    }
    return RM_STATUS_OK;
}
