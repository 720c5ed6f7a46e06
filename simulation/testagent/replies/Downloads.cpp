// Requests for firmware downloads from the repository to the adapters of this host.
#include <unistd.h>

#include <map>

#include "RmFirmware.h"
#include "common/Settings.h"
#include "rmapi/diag/Diagnostics.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/replies/Repository.h"

namespace agent {

// Returns the path of a file in the firmware repository, or an empty string if the name is not valid. If the root file
// system is read-only, the library uses no repository, and the name can be a full path.
static std::string findFirmwareFile(const std::string& name)
{
    return IsReadOnlyFS() && name.starts_with('/') ? name : getPathInRepository(name);
}

static RM_STATUS downloadFirmware(HBA_NAME port, const std::string& name)
{
    // LRM_DownloadFirmware() expects the name, and finds the file itself.
    return findFirmwareFile(name).empty() ? RM_STATUS_ERROR_OPENING_RESOURCE
                                          : LRM_DownloadFirmware(port, name.c_str(), 0);
}

// The replies to the requests 0x123 and 0x126 contain a special code instead of a status. FAILED is the code for all
// statuses that are not in this map.
static void replyDownloadStatus(Reply& reply, RM_STATUS status)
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

// Request 0x123 downloads firmware to the adapter, or to its FCoE chip if the flag DOWNLOAD_TO_CHIP is set. If a
// download to the chip fails, byte 4 of the reply contains the status.
static void downloadFirmwareToAdapterOrFcoeChip(const Request& request, Reply& reply)
{
    constexpr uint8_t STATUS_FOLLOWS = 0x17;
    const uint32_t flags = request.number(4);
    if (!(flags & DOWNLOAD_TO_CHIP))
        return replyDownloadStatus(reply, downloadFirmware(request.name(8), request.text(56)));
    if (const RM_STATUS status =
            LRM_ZozoviDownload(request.name(8), findFirmwareFile(request.text(56)).c_str(), flags)) {
        reply.refuse(VENDOR_SPECIFIC, 0, STATUS_FOLLOWS);
        reply.writeNumber(4, status);
    }
}
static const Handler downloadHandler(0x123, downloadFirmwareToAdapterOrFcoeChip);

// Request 0x126: the port is at byte 16, the name of the file at byte 64.
static void upgradeFirmware(const Request& request, Reply& reply)
{
    replyDownloadStatus(reply, downloadFirmware(request.name(16), request.text(64)));
}
static const Handler upgradeHandler(0x126, upgradeFirmware);

// Request 0x12C starts the download as a diagnostic test, and returns the handle of the test. Byte 24 contains an
// option of the test, and byte 28 the length of the file name.
static void downloadFirmwareAsDiagnosticTest(const Request& request, Reply& reply)
{
    const std::string path = findFirmwareFile(request.text(32, request.number(28)));
    if (access(path.c_str(), R_OK) != 0)
        return reply.refuseWith(RM_STATUS_ERROR_OPENING_RESOURCE);
    uint32_t handle = 0;
    if (const RM_STATUS status = _IntDiagDownloadFW(request.name(8), path.c_str(), request.number(24), &handle))
        return reply.refuseWith(status);
    reply.writeNumber(4, handle);
}
static const Handler downloadAsTestHandler(0x12C, downloadFirmwareAsDiagnosticTest);

}  // namespace agent
