// Downloads a firmware file to the adapter of a local port: acquires the semaphores, and writes the result to the
// system log. DownloadActivation.cpp writes and activates the firmware.
#include "rmapi/firmware/Download.h"

#include <syslog.h>

#include <optional>

#include "RmFirmware.h"
#include "common/FieldText.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "common/SystemLog.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/adapters/readings/Readings.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "rmapi/firmware/LogTexts.h"
#include "rmapi/firmware/checks/BootCode.h"

namespace {

struct FirmwareVersions {
    std::string firmware = "n/a";
    std::string bootCode = "n/a";
};

FirmwareVersions readFirmwareVersionsOfPciFunction(const HBA_NAME& function, uint32_t firmwareTag, uint32_t bootCodeTag)
{
    FirmwareVersions versions;
    char text[256];
    if (RizGetCNAAttrString(function, firmwareTag, text, sizeof text) == RM_STATUS_OK)
        versions.firmware = text;
    if (RizGetCNAAttrString(function, bootCodeTag, text, sizeof text) == RM_STATUS_OK)
        versions.bootCode = text;
    return versions;
}

FirmwareVersions readFirmwareVersionsOfAdapter(HBA_HANDLE handle)
{
    HBA_ADAPTERATTRIBUTES attributes{};
    if (readAndRefreshIfStale(handle, [&] { return HBA_GetAdapterAttributes(handle, &attributes); }) != HBA_STATUS_OK)
        return {};
    return {attributes.FirmwareVersion, attributes.OptionROMVersion};
}

class PortDownload {
public:
    PortDownload(const HBA_NAME& port, const char* path)
        : m_port(port), m_path(path), m_isConverged(IsDrusselUsingHbaName(port))
    {
    }

    RM_STATUS checkDownloadSupportAndReadVersions();
    RM_STATUS waitForPortAndDownload();
    void writeSystemLog(RM_STATUS status) const;

private:
    bool downloadIfPortIsFree(RM_STATUS& status);
    template <typename Lock>
    bool downloadIfLockIsHeld(const Lock& lock, RM_STATUS& status);
    FirmwareVersions readNewFirmwareVersions() const;
    void logSuccess(const char* content, const std::string& oldVersion, const std::string& newVersion) const;
    void logUpdateFailure(const char* content, const std::string& oldVersion, RM_STATUS status) const;

    const HBA_NAME m_port;
    const char* const m_path;
    const bool m_isConverged;
    // True if all ports of the adapter run the same firmware. A download then needs the semaphores of all these ports.
    bool m_portsShareFirmware = false;
    bool m_isSecureFirmwareOff = false;
    HBA_HANDLE m_handle = 0;  // only for traces
    int m_board = -1;
    FirmwareVersions m_oldVersions;
    // Delays an exit of the process, from the start of the download until the result is in the system log.
    std::optional<UncutWork> m_uncutWork;
};

RM_STATUS PortDownload::checkDownloadSupportAndReadVersions()
{
    if (m_isConverged) {
        m_oldVersions = readFirmwareVersionsOfPciFunction(m_port, OperationalName, BootCodeVersion);
    } else {
        if (lacksFeature(m_port, FEATURE_FWDOWNLOAD))
            return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
        // On the adapters with one of these features, all ports run the same firmware.
        m_portsShareFirmware = hasFeature(m_port, FEATURE_DIREZOV_FC) || hasFeature(m_port, FEATURE_ZEVUDE) ||
                               hasFeature(m_port, FEATURE_DIREZOV_CNA);
        const LocalAdapterHandle adapter(m_port);
        if (!adapter) {
            rm_printf("RMDL_DownloadHBA: Can't find adapter.\n");
            return RM_STATUS_ERROR_WWN_FORMAT;
        }
        m_handle = adapter.handle();
        m_oldVersions = readFirmwareVersionsOfAdapter(m_handle);
    }
    m_board = RizGetBoardNumber(&m_port);
    return m_board < 0 ? RM_STATUS_ERROR_INVALID_HANDLE : RM_STATUS_OK;
}

// Returns false if `lock` does not hold its semaphores. Otherwise, sets `status` to the result of the download.
template <typename Lock>
bool PortDownload::downloadIfLockIsHeld(const Lock& lock, RM_STATUS& status)
{
    if (!lock)
        return false;
    m_uncutWork.emplace();  // from now on, the process does not exit before the result is in the system log
    const RMDL_DownloadRequest request{m_path, static_cast<uint32_t>(m_board)};
    status = RMDL_Download(&request);
    // The system log contains this state also after a failed download.
    m_isSecureFirmwareOff = m_portsShareFirmware && readWhetherSecureFirmwareIsOff(m_port, m_board);
    return true;
}

// Returns false if the semaphores are not available. Otherwise, sets `status` to the result of the download.
bool PortDownload::downloadIfPortIsFree(RM_STATUS& status)
{
    constexpr bool NO_LOCK_NEEDED = true;  // functions of converged adapters have no semaphore
    if (m_isConverged)
        return downloadIfLockIsHeld(NO_LOCK_NEEDED, status);
    return m_portsShareFirmware ? downloadIfLockIsHeld(AllPortsLock(m_port), status)
                                : downloadIfLockIsHeld(AdapterLock(m_board), status);
}

// Writes the firmware as soon as the semaphores are available. Gives up after 90 attempts to acquire them, with a pause
// of a second after each attempt.
RM_STATUS PortDownload::waitForPortAndDownload()
{
    constexpr int ATTEMPTS = 90;
    RM_STATUS status = RM_STATUS_ERROR_HBA_BUSY;
    // UncutWork::isNewUninterruptibleWorkAllowed() returns false if the process or the library is ending. Then the
    // download must not begin.
    for (int attempt = 0; attempt < ATTEMPTS && UncutWork::isNewUninterruptibleWorkAllowed(); ++attempt) {
        if (downloadIfPortIsFree(status))
            break;
        trace(TRACE_SEMAPHORE, "RMDL_DownloadFirmware: ERROR: could not acquire semaphore: handle=%x, retryCount=%d",
              m_handle, attempt);
        riz_usleep(ONE_SECOND);
    }
    return status;
}

FirmwareVersions PortDownload::readNewFirmwareVersions() const
{
    if (m_isConverged) {
        RizRefreshCNAAttrs(m_port, CNA_GROUP_ALL);
        return readFirmwareVersionsOfPciFunction(m_port, FirmwareVersionOnFlash, BootBiosVersion);
    }
    const LocalAdapterHandle adapter(m_port);
    FirmwareVersions versions = adapter ? readFirmwareVersionsOfAdapter(adapter.handle()) : FirmwareVersions{};
    // After the download, a newer adapter may still run the old firmware. But it also reports the version of the new
    // firmware, which is in flash.
    AddlHbaAttributesSLI4 firmware;
    if (m_portsShareFirmware &&
        getAddlHbaAttributesSLI4(&m_port, m_handle, &firmware, nullptr, FUNCTION_TYPE_FC_SLI4) == RM_STATUS_OK &&
        firmware.hasFirmwareVersions)
        versions.firmware = fieldText(firmware.flashFwVersion);
    return versions;
}

// Returns whether the new firmware is in flash, also if it does not run yet.
bool isFirmwareWritten(RM_STATUS status)
{
    return status == RM_STATUS_OK || status == RM_STATUS_ERROR_REBOOT_REQUIRED ||
           status == RM_STATUS_ERROR_INT_REBOOT_REQ || status == RM_STATUS_CHANGES_WAIT;
}

// These functions write a line to the system log. `content` is "firmware" or "bootcode".
void PortDownload::logSuccess(const char* content, const std::string& oldVersion, const std::string& newVersion) const
{
    CRM_SystemLog(LOG_INFO, "Adapter %s has been updated from version %s to version %s using %s file '%s'. %s",
                  formatWwpnInUpperCase(m_port).c_str(), oldVersion.c_str(), newVersion.c_str(), content,
                  getPathForLog(m_path), m_isSecureFirmwareOff ? "Secure Firmware is disabled." : "");
}

void PortDownload::logUpdateFailure(const char* content, const std::string& oldVersion, RM_STATUS status) const
{
    CRM_SystemLog(LOG_ERR,
                  "Attempt to update active %s %s on adapter %s to new version using %s file '%s' failed - "
                  "error %d. %s. %s.",
                  content, oldVersion.c_str(), formatWwpnInUpperCase(m_port).c_str(), content, getPathForLog(m_path),
                  status, getStatusText(status).c_str(), m_isSecureFirmwareOff ? "Secure Firmware is disabled" : "");
}

void PortDownload::writeSystemLog(RM_STATUS status) const
{
    // Files for newer and for converged adapters always count as firmware.
    char hasFirmware = 1, hasBootCode = 0;
    const bool isOlderAdapter = !m_portsShareFirmware && !m_isConverged;  // the ports of newer adapters share firmware
    if (isOlderAdapter) {
        // Finds out whether the file contains firmware or boot code. If it contains neither of them, the system log
        // gets no line.
        int ignoredFileKind = 0;
        LegacyDownloadLog(m_path, &ignoredFileKind, &hasFirmware, &hasBootCode);
    }
    if (!isFirmwareWritten(status)) {
        if (hasFirmware)
            logUpdateFailure("firmware", m_oldVersions.firmware, status);
        if (hasBootCode)
            logUpdateFailure("bootcode", m_oldVersions.bootCode, status);
        return;
    }
    const FirmwareVersions newVersions = readNewFirmwareVersions();
    if (hasFirmware)
        logSuccess("firmware", m_oldVersions.firmware, newVersions.firmware);
    if (hasBootCode)
        logSuccess("bootcode", m_oldVersions.bootCode, newVersions.bootCode);
}

}  // namespace

RM_STATUS RMDL_DownloadFirmware(const HBA_NAME* port, const char* path)
{
    if (!port || !path)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (isTracing(TRACE_ENTRY)) {
        LogMessage(LogFp, "\nEPT: RMDL_DownloadFirmware: ");
        rm_fprintf(LogFp, "\n  pResourceName=%s, ", path);
        logPrintfWwn(*port);
    }
    // An exit of the process must not interrupt a download (see UncutWork.h). So if the process or the library is
    // already ending, no download begins, as if the port were in use.
    if (!UncutWork::isNewUninterruptibleWorkAllowed())
        return RM_STATUS_ERROR_HBA_BUSY;
    PortDownload download(*port, path);
    if (const RM_STATUS failed = download.checkDownloadSupportAndReadVersions())
        return failed;
    const RM_STATUS status = download.waitForPortAndDownload();
    download.writeSystemLog(status);
    return status;
}

// A placeholder: checks nothing, and has no callers. verifyFirmwareFile() (Verification.h) checks firmware files.
RM_STATUS RMDL_VerifyFirmware()
{
    return RM_STATUS_OK;
}
