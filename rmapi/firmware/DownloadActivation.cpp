// Writes a firmware file to one board, and then resets the adapter to activate the new firmware.
#include <mutex>
#include <optional>
#include <set>

#include "RmFirmware.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "common/ThisProcess.h"
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/adapters/flash/Images.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "rmapi/adapters/outofservice/Restarts.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/firmware/Download.h"
#include "rmapi/firmware/DownloadPaths.h"

namespace {

// Marks a board while a download to it is running. If the board is already marked, the object converts to false, and
// the second download must not begin.
class DownloadMark {
public:
    // A forked child has a copy of its parent's marks, which nothing removes. If the board has a semaphore, the child
    // ignores them, because the semaphore keeps the two processes apart.
    DownloadMark(int board, bool hasSemaphore) : m_mark(board, hasSemaphore ? getForkDepth() : ALSO_IN_FORKED_CHILDREN)
    {
        const std::lock_guard guard(getMarkedBoards().lock);
        m_isSet = getMarkedBoards().marks.insert(m_mark).second;
    }
    ~DownloadMark()
    {
        const std::lock_guard guard(getMarkedBoards().lock);
        if (m_isSet)
            getMarkedBoards().marks.erase(m_mark);
    }
    DownloadMark(const DownloadMark&) = delete;
    DownloadMark& operator=(const DownloadMark&) = delete;

    explicit operator bool() const { return m_isSet; }

private:
    static constexpr unsigned ALSO_IN_FORKED_CHILDREN = 0;
    using Mark = std::pair<int, unsigned>;  // the board, and the process in which the mark is valid
    struct MarkedBoards {
        std::mutex lock;
        std::set<Mark> marks;
    };
    static MarkedBoards& getMarkedBoards()
    {
        // The set is never deleted, because other threads may still use it after main() has returned.
        static auto& markedBoards = *new MarkedBoards;
        return markedBoards;
    }

    const Mark m_mark;
    bool m_isSet;
};

bool isLinkDown(int board)
{
    uint32_t state = HBA_PORTSTATE_UNKNOWN;
    return readPortState(board, state) == RM_STATUS_OK && state == HBA_PORTSTATE_LINKDOWN;
}

// If the port has no link, switches it to loopback mode. Otherwise, the firmware would search for a link during the
// download. It is unknown why adapters without an expansion ROM do not need this.
void enterLoopbackIfLinkIsDown(int board, std::optional<LoopbackMode>& loopback)
{
    constexpr uint32_t PAUSE = 500'000;  // in microseconds; the reason for this pause is unknown
    constexpr std::nullopt_t NO_TRUNK_LINK = std::nullopt;
    if (!isLinkDown(board))
        return;
    const bool hasExpansionRom = HasExpansionRom(AdapterFamily(board)) == 0;  // 0 means yes
    if (!hasExpansionRom)
        return;
    trace(TRACE_ADAPTER, "*** PORTSTATE: Link Down. Adapter has Exp ROM (new)");
    // The destructor of `loopback` ends the loopback mode. It must never reset the port: after a failed download, the
    // flash may contain incomplete firmware, and the adapter would not start again.
    loopback.emplace(board, NO_TRUNK_LINK, Reset::Never);
    if (loopback->enter(KDL_LOOPBACK_INTERNAL) == KDL_OK)
        trace(TRACE_ADAPTER, "Entered Loopback mode\n");
    riz_usleep(PAUSE);
}

// ---- The reset that the result of a download needs

constexpr uint32_t NO_RESET = 0;

struct ResetDecision {
    uint32_t resetKind;  // NO_RESET, or one of the constants KDL_RESET_...
    uint32_t result;     // the result of the whole download if the reset succeeds
};

enum BoardFilter { ANY_BOARD, ONLY_NEWER_FC };
constexpr char SIGNATURE_FAILED[] = "ERROR_DIGITAL_SIGNATURE_CHECK_FAILED. SKIPPING RESET!!!...";

// Says which reset is necessary after which result of UpdateDraxilFirmware(). The first matching row applies.
constexpr struct {
    uint32_t downloadResult;
    BoardFilter boards;
    ResetDecision decision;
    const char* traceText;
} RESET_DECISIONS[] = {
    {IMAGE_BAD_SIGNATURE, ANY_BOARD, {NO_RESET, RM_STATUS_ERROR_FW_SIGNATURE_INVALID}, SIGNATURE_FAILED},
    {RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS,
     ANY_BOARD,
     {NO_RESET, RM_STATUS_OK},
     "RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS. SKIPPING RESET!!!..."},
    {ACTIVATION_REBOOT,
     ANY_BOARD,
     {NO_RESET, RM_STATUS_ERROR_REBOOT_REQUIRED},
     "ERROR_REBOOT_REQUIRED. SKIPPING RESET!!!..."},
    {ACTIVATION_RESET,
     ONLY_NEWER_FC,
     {KDL_RESET_ALL_FIRMWARE, RM_STATUS_OK},
     "ERROR_RESET_REQUIRED. Setting nResetType = RM_DIREZOV_ALLFW_RESET."},
    {ACTIVATION_RESET,
     ANY_BOARD,
     {NO_RESET, RM_STATUS_ERROR_REBOOT_REQUIRED},
     "ERROR_RESET_REQUIRED not supported. Skipping reset and returning RM_STATUS_ERROR_REBOOT_REQUIRED."},
    {ACTIVATION_PENDING_RESET,
     ANY_BOARD,
     {KDL_RESET_ALL_FIRMWARE, RM_STATUS_CHANGES_WAIT},
     "ERROR_RESET_REQUIRED and there are pending SRB changes. Setting nResetType = RM_DIREZOV_ALLFW_RESET."},
    {ACTIVATION_PCI_RESET,
     ANY_BOARD,
     {KDL_RESET_PCI, RM_STATUS_OK},
     "ERROR_PCI_RESET_REQUIRED. Setting nResetType = RM_PCI_RESET."},
    {RM_STATUS_ERROR_INT_REBOOT_REQ,
     ANY_BOARD,
     {NO_RESET, RM_STATUS_ERROR_INT_REBOOT_REQ},
     "RM_STATUS_ERROR_INT_REBOOT_REQ. SKIPPING RESET!!!..."},
    {RM_STATUS_ERROR_FW_SIGNATURE_INVALID,
     ANY_BOARD,
     {NO_RESET, RM_STATUS_ERROR_FW_SIGNATURE_INVALID},
     SIGNATURE_FAILED},
    {RM_STATUS_ERROR_FW_SIGNATURE_MISSING,
     ANY_BOARD,
     {NO_RESET, RM_STATUS_ERROR_FW_SIGNATURE_MISSING},
     "ERROR_DIGITAL_SIGNATURE_MISSING. SKIPPING RESET!!!..."},
};

// Returns RM_STATUS_CHANGES_WAIT if settings of the adapter were changed that take effect only after a reset, and
// otherwise RM_STATUS_OK. Called when the new firmware itself needs no reset. The trace calls the settings "SRB
// changes".
RM_STATUS checkNoSettingsWaitForReset(int board)
{
    constexpr size_t CHANGES_OFFSET = 1, VERSION_OFFSET = 3;
    constexpr uint8_t SETTINGS_CHANGED = 0x01, SUPPORTS_VERSION_1 = 0x80;
    trace(TRACE_ADAPTER,
          "[RMDL_Download] Call GetResetNeededStatus_V1 to determine if there are pending SRB changes...\n");
    uint8_t record[4];
    if (GetResetNeededStatus_V1(board, record) != RM_STATUS_OK || !(record[VERSION_OFFSET] & SUPPORTS_VERSION_1) ||
        !(record[CHANGES_OFFSET] & SETTINGS_CHANGED))
        return RM_STATUS_OK;
    trace(TRACE_ADAPTER,
          "[RMDL_Download] There are pending SRB changes, but a reset is not required. Reset status to %d. SKIPPING "
          "RESET!!!...\n",
          RM_STATUS_CHANGES_WAIT);
    return RM_STATUS_CHANGES_WAIT;
}

// Decides which reset must follow the download, and which result the whole download has if this reset succeeds.
//
// If the download to an older adapter has failed, the decision can contain a reset and the failure. Then the caller
// must not reset the port.
ResetDecision decideResetAndDownloadResult(int board, const BoardKind& kind, uint32_t downloadResult)
{
    for (const auto& row : RESET_DECISIONS) {
        if (row.downloadResult == downloadResult && (row.boards != ONLY_NEWER_FC || kind.isNewerFc)) {
            trace(TRACE_ADAPTER, "[RMDL_Download] %s\n", row.traceText);
            return row.decision;
        }
    }
    if (downloadResult == RM_STATUS_OK && kind.isNewerFc)
        return {NO_RESET, checkNoSettingsWaitForReset(board)};
    // If an earlier download was interrupted, some parts of the firmware may still be incomplete, because this file did
    // not contain them. The adapter would not start again after a reset.
    const uint8_t incompleteParts = downloadResult == RM_STATUS_OK ? findHalfWrittenFirmwareParts(board) : uint8_t{0};
    if (incompleteParts) {
        trace(TRACE_ADAPTER,
              "[RMDL_Download] An earlier download has left flash half written (0x%x), and this file did not bring it. "
              "SKIPPING RESET!!!...\n",
              incompleteParts);
        return {NO_RESET, RM_STATUS_ERROR};
    }
    return {kind.isOlderFc ? uint32_t{KDL_RESET_PORT} : NO_RESET, downloadResult};
}

// ---- The reset

// Clears the marks of a port whose adapter has restarted.
void clearMarksAfterReset(int board, const BoardKind& kind, std::optional<LoopbackMode>& loopback)
{
    // No link test is running any more (IN_LINK_TEST), and no other reset is due (RESET_DUE).
    clearCrashRecoveryMarks(board, IN_LINK_TEST | RESET_DUE);
    // The reset has ended the loopback mode, so the destructor of `loopback` must not end it again.
    if (loopback)
        loopback->leavePortAsItIs();
    // The mark KERNEL_WRITTEN means that an older adapter may not have started the new kernel yet. If the adapter is
    // ready again, it has started this kernel.
    if (kind.isOlderFc && GetAdapterState(board) == ADAPTER_READY)
        clearCrashRecoveryMarks(board, KERNEL_WRITTEN);
}

bool resetAdapter(int board, uint32_t resetKind)
{
    trace(TRACE_ADAPTER, "\n*** DOWNLOAD SUCCEEDED. CALLING RESET... (board: 0x%x, nResetType: 0x%x)...", board,
          resetKind);
    const int failed = resetPort(board, resetKind);
    if (failed)
        trace(TRACE_ADAPTER, "\n*** RESET failed with status: 0x%x (board: 0x%x)\n", failed, board);
    else
        trace(TRACE_ADAPTER, "\n*** DONE RESET (board: 0x%x)...", board);
    return !failed;
}

// Returns whether the adapter runs the new firmware. A newer Fibre Channel adapter reports this itself. Any other
// adapter runs the new firmware if it was reset.
bool runsNewFirmware(int board, const BoardKind& kind, bool wasReset)
{
    if (!kind.isNewerFc)
        return wasReset;
    uint8_t record[4];
    if (GetResetNeededStatus_V0(board, record) != RM_STATUS_OK) {
        trace(TRACE_ADAPTER, "[RMDL_Download] Unable to determine the adapter reset status.\n");
        return wasReset;
    }
    const bool isActive = record[0] == 0;  // otherwise the adapter still needs a reset
    if (isActive)
        trace(TRACE_ADAPTER, "[RMDL_Download] The adapter reset succeeded.\n");
    else
        trace(TRACE_ADAPTER,
              "[RMDL_Download] The adapter reset failed. A host reboot is required to activate the new firmware. Reset "
              "status to %d.\n",
              RM_STATUS_ERROR_REBOOT_REQUIRED);
    return isActive;
}

RM_STATUS convertDownloadFailureToRmStatus(uint32_t result)
{
    // If a mailbox command has failed, the lowest byte of the result is a MailboxStatus. The codes of Images.h do not
    // end in one of these bytes.
    switch (static_cast<uint8_t>(result)) {
        case MAILBOX_STATUS_HARD_FAILURE:
            return RM_STATUS_ERROR_MAILBOX_FAILED;
        case MAILBOX_STATUS_BUSY_RETRY:
            return RM_STATUS_ERROR_MAILBOX_BUSY;
        case MAILBOX_STATUS_TIMEOUT:
            return RM_STATUS_ERROR_MAILBOX_TIMEOUT;
    }
    switch (result) {
        case IMAGE_INCOMPATIBLE:
            return RM_STATUS_ERROR_INCOMP_IMAGE;
        case IMAGE_NOT_SIGNED:
            return RM_STATUS_ERROR_FW_SIGNATURE;
        default:
            return RM_STATUS_ERROR;
    }
}

}  // namespace

// Writes a firmware file to an adapter. If the adapter needs a reset to start the new firmware, also resets the
// adapter.
RM_STATUS RMDL_Download(const RMDL_DownloadRequest* request)
{
    // The reason for this pause is unknown.
    riz_usleep(ONE_SECOND);
    if (!request)
        return RM_STATUS_ERROR_BUFFER_ALLOC;  // the documented status for this case, although its name does not fit

    const UncutWork uncutWork;  // from now on, an exit of the process waits until the download has finished
    if (!uncutWork)             // the process or the library is ending
        return RM_STATUS_ERROR_HBA_BUSY;

    const int board = static_cast<int>(request->board);
    const BoardKind kind(board);
    if (!kind.isConverged && RizBrdNumToHbaApiBrdNum(board) < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;

    // Only one download to a board may run at a time. If the board has no semaphore, the mark must also keep forked
    // children from starting a download.
    const bool hasSemaphore = kind.isNewerFc || kind.isOlderFc;
    const DownloadMark mark(board, hasSemaphore);
    if (!mark)
        return RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS;

    std::optional<LoopbackMode> loopback;
    if (kind.isOlderFc)
        enterLoopbackIfLinkIsDown(board, loopback);
    trace(TRACE_ADAPTER, "\n*** CALLING DOWNLOAD (board: 0x%x, file: %s)", board, request->path);
    const uint32_t downloadResult = UpdateDraxilFirmware(board, request->path);
    trace(TRACE_ENTRY, "\nUpdateDraxilFirmware returned Status = 0x%x ", downloadResult);

    const auto [resetKind, result] = decideResetAndDownloadResult(board, kind, downloadResult);
    if (resetKind == NO_RESET)  // then the result can already be an RM_STATUS
        return isInternalResultCode(result) ? convertDownloadFailureToRmStatus(result) : result;
    const bool hasOlderAdapterFailed = result != RM_STATUS_OK && result != RM_STATUS_CHANGES_WAIT;
    if (hasOlderAdapterFailed) {
        trace(TRACE_ADAPTER, "[RMDL_Download] *** DOWNLOAD FAILED (board: 0x%x). Status = 0x%x\n", board, result);
        return convertDownloadFailureToRmStatus(result);
    }

    const bool wasReset = resetAdapter(board, resetKind);
    if (wasReset)
        clearMarksAfterReset(board, kind, loopback);
    return runsNewFirmware(board, kind, wasReset) ? result : RM_STATUS_ERROR_REBOOT_REQUIRED;
}
