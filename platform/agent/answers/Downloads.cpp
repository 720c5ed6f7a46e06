// Firmware downloads: they find their file or not, and end at once. The adapter keeps the firmware that it has.
#include <unistd.h>

#include "platform/agent/Handlers.h"
#include "platform/agent/answers/Repository.h"
#include "rmapi/diag/Diagnostics.h"

namespace agent {

static bool isInRepository(const std::string& name)
{
    return access(repositoryPath(name).c_str(), R_OK) == 0;
}

// 0x123: the file's name stands at byte 56.
static void download(const Request& request, Reply& reply)
{
    if (!isInRepository(request.text(56)))
        reply.refuseWith(RM_STATUS_ERROR_OPENING_RESOURCE);
}
static const Handler downloadHandler(0x123, download);

// 0x12C: as a test, whose handle goes back at byte 4. The length of the file's name stands at byte 28, the name at 32.
static void downloadAsTest(const Request& request, Reply& reply)
{
    const std::string name = request.text(32, request.number(28));
    if (!isInRepository(name))
        return reply.refuseWith(RM_STATUS_ERROR_OPENING_RESOURCE);
    uint32_t handle = 0;
    if (const RM_STATUS status =
            _IntDiagDownloadFW(request.name(8), repositoryPath(name).c_str(), request.number(24), &handle))
        return reply.refuseWith(status);
    reply.number(4, handle);
}
static const Handler downloadAsTestHandler(0x12C, downloadAsTest);

}  // namespace agent
