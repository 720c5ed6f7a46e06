// Firmware downloads, from the repository to the adapters of this host.
#include <unistd.h>

#include <map>

#include "RmFirmware.h"
#include "common/Settings.h"
#include "rmapi/diag/Diagnostics.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/answers/Repository.h"

namespace agent {

// Empty for a name that is none. A host with a read-only root has its files where it is told.
static std::string pathOf(const std::string& name)
{
    return IsReadOnlyFS() && name.starts_with('/') ? name : repositoryPath(name);
}

static RM_STATUS download(HBA_NAME port, const std::string& name)
{
    return pathOf(name).empty() ? RM_STATUS_ERROR_OPENING_RESOURCE : LRM_DownloadFirmware(port, name.c_str(), 0);
}

// The older requests have codes of their own, and only for some statuses.
static void answerWithCode(Reply& reply, RM_STATUS status)
{
    constexpr uint8_t FAILED = 0x03;
    static const std::map<RM_STATUS, uint8_t> CODES = {
        {RM_STATUS_ERROR_RSC_TYPE, 0x08},        {RM_STATUS_ERROR_MAILBOX_BUSY, 0x13},
        {RM_STATUS_ERROR_MAILBOX_TIMEOUT, 0x14}, {RM_STATUS_ERROR_MAILBOX_FAILED, 0x15},
        {RM_STATUS_ERROR_REBOOT_REQUIRED, 0x18}, {RM_STATUS_ERROR_INT_REBOOT_REQ, 0x18},
    };
    if (status != RM_STATUS_OK && status != RM_STATUS_CHANGES_WAIT)
        reply.refuse(VENDOR_SPECIFIC, 0, CODES.contains(status) ? CODES.at(status) : FAILED);
}

// 0x123: flags at byte 4, the port at 8, the file's name at 56. The FCoE chip's status goes back as it is.
static void downloadAtOnce(const Request& request, Reply& reply)
{
    constexpr uint8_t STATUS_FOLLOWS = 0x17;
    const uint32_t flags = request.number(4);
    if (!(flags & DOWNLOAD_TO_CHIP))
        return answerWithCode(reply, download(request.name(8), request.text(56)));
    if (const RM_STATUS status = LRM_ZozoviDownload(request.name(8), pathOf(request.text(56)).c_str(), flags)) {
        reply.refuse(VENDOR_SPECIFIC, 0, STATUS_FOLLOWS);
        reply.number(4, status);
    }
}
static const Handler downloadHandler(0x123, downloadAtOnce);

// 0x126: the port at byte 16, the file's name at 64.
static void upgrade(const Request& request, Reply& reply)
{
    answerWithCode(reply, download(request.name(16), request.text(64)));
}
static const Handler upgradeHandler(0x126, upgrade);

// 0x12C: as a test, whose handle goes back at byte 4. The length of the file's name stands at byte 28, the name at 32.
static void downloadAsTest(const Request& request, Reply& reply)
{
    const std::string path = pathOf(request.text(32, request.number(28)));
    if (access(path.c_str(), R_OK) != 0)
        return reply.refuseWith(RM_STATUS_ERROR_OPENING_RESOURCE);
    uint32_t handle = 0;
    if (const RM_STATUS status = _IntDiagDownloadFW(request.name(8), path.c_str(), request.number(24), &handle))
        return reply.refuseWith(status);
    reply.number(4, handle);
}
static const Handler downloadAsTestHandler(0x12C, downloadAsTest);

}  // namespace agent
