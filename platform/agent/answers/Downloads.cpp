// Firmware downloads: they find their file or not, and end at once. The adapter keeps the firmware that it has.
#include <unistd.h>

#include "platform/agent/Handlers.h"
#include "platform/agent/answers/Repository.h"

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

// The handle of the test: the last bytes of the port's name, and the place of the test among those of the port.
static uint32_t testHandle(HBA_NAME port)
{
    return uint32_t(port.wwn[5]) << 24 | uint32_t(port.wwn[6]) << 16 | uint32_t(port.wwn[7]) << 8;
}

// 0x12C: as a test, whose handle goes back at byte 4. The length of the file's name stands at byte 28, the name at 32.
static void downloadAsTest(const Request& request, Reply& reply)
{
    if (isInRepository(request.text(32, request.number(28))))
        reply.number(4, testHandle(request.name(8)));
    else
        reply.refuseWith(RM_STATUS_ERROR_OPENING_RESOURCE);
}
static const Handler downloadAsTestHandler(0x12C, downloadAsTest);

// 0x128: how the test at byte 4 stands, in twelve words from byte 4.
static void testResults(const Request& request, Reply& reply)
{
    enum { DOWNLOAD = 14, COMPLETE = 6 };
    if (request.number(4) != testHandle(request.name(8)))
        return reply.refuseWith(RM_STATUS_ERROR_INVALID_HANDLE);
    const uint32_t results[12] = {DOWNLOAD, COMPLETE, 1, 1};  // one cycle wanted, one done, no error
    for (size_t i = 0; i < 12; ++i)
        reply.number(4 + 4 * i, results[i]);
}
static const Handler testResultsHandler(0x128, testResults);

}  // namespace agent
