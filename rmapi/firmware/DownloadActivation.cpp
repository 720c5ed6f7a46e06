// A download to one board, and the reset that its result asks for.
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

// One download at a time to a board in this process. Functions of converged adapters have no semaphore for that, so a
// forked child keeps off those that its parent was writing.
class DownloadMark {
public:
    DownloadMark(int board, bool hasSemaphore) : m_mark(board, hasSemaphore ? thisProcess() : 0)
    {
        const std::lock_guard guard(boards().lock);
        m_set = boards().marks.insert(m_mark).second;
    }
    ~DownloadMark()
    {
        const std::lock_guard guard(boards().lock);
        if (m_set)
            boards().marks.erase(m_mark);
    }
    DownloadMark(const DownloadMark&) = delete;
    DownloadMark& operator=(const DownloadMark&) = delete;

    explicit operator bool() const { return m_set; }

private:
    using Mark = std::pair<int, unsigned>;  // the board, and the process if the mark is for that one only
    struct Boards {
        std::mutex lock;
        std::set<Mark> marks;
    };
    static Boards& boards()
    {
        static auto& all = *new Boards;  // stays for threads that outlive main
        return all;
    }

    const Mark m_mark;
    bool m_set;
};

bool isLinkDown(int board)
{
    uint32_t state = HBA_PORTSTATE_UNKNOWN;
    return readPortState(board, state) == RM_STATUS_OK && state == HBA_PORTSTATE_LINKDOWN;
}

// A port whose link is down keeps its firmware busy with looking for one. In loopback it has time for the download.
void quietenLink(int board, std::optional<LoopbackMode>& loopback)
{
    constexpr uint32_t SETTLING_US = 500'000;
    if (!isLinkDown(board) || HasExpansionRom(AdapterFamily(board)) != 0)
        return;
    trace(TRACE_ADAPTER, "*** PORTSTATE: Link Down. Adapter has Exp ROM (new)");
    // Only the reset that follows a whole download may come: with its flash half written the adapter would not start.
    loopback.emplace(board, std::nullopt, Reset::Never);
    if (loopback->enter(KDL_LOOPBACK_INTERNAL) == KDL_OK)
        trace(TRACE_ADAPTER, "Entered Loopback mode\n");
    riz_usleep(SETTLING_US);
}

// ---- What a result asks for

constexpr uint32_t NO_RESET = 0;

struct Decision {
    uint32_t reset;  // its kind
    uint32_t result;
};

enum Boards { ANY_BOARD, NEWER_FC };
constexpr char SIGNATURE_FAILED[] = "ERROR_DIGITAL_SIGNATURE_CHECK_FAILED. SKIPPING RESET!!!...";

// The first row that fits.
constexpr struct {
    uint32_t written;
    Boards boards;
    Decision decision;
    const char* text;
} DECISIONS[] = {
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
     NEWER_FC,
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

RM_STATUS askForWaitingChanges(int board)
{
    constexpr uint8_t OTHER_CHANGES = 0x01, KNOWS_VERSION_1 = 0x80;
    trace(TRACE_ADAPTER,
          "[RMDL_Download] Call GetResetNeededStatus_V1 to determine if there are pending SRB changes...\n");
    uint8_t record[4];
    if (GetResetNeededStatus_V1(board, record) != RM_STATUS_OK || !(record[3] & KNOWS_VERSION_1) ||
        !(record[1] & OTHER_CHANGES))
        return RM_STATUS_OK;
    trace(TRACE_ADAPTER,
          "[RMDL_Download] There are pending SRB changes, but a reset is not required. Reset status to %d. SKIPPING "
          "RESET!!!...\n",
          RM_STATUS_CHANGES_WAIT);
    return RM_STATUS_CHANGES_WAIT;
}

Decision decide(int board, const BoardKind& kind, uint32_t written)
{
    for (const auto& row : DECISIONS) {
        if (row.written == written && (row.boards == ANY_BOARD || kind.isNewerFc)) {
            trace(TRACE_ADAPTER, "[RMDL_Download] %s\n", row.text);
            return row.decision;
        }
    }
    if (written == RM_STATUS_OK && kind.isNewerFc)
        return {NO_RESET, askForWaitingChanges(board)};
    if (const uint8_t parts = written == RM_STATUS_OK ? refreshHalfWrittenParts(board) : uint8_t{0}) {
        trace(TRACE_ADAPTER,
              "[RMDL_Download] An earlier download has left flash half written (0x%x), and this file did not bring it. "
              "SKIPPING RESET!!!...\n",
              parts);
        return {NO_RESET, RM_STATUS_ERROR};
    }
    return {kind.isLegacy() ? uint32_t{KDL_RESET_PORT} : NO_RESET, written};
}

// ---- The reset

bool reset(int board, uint32_t kind)
{
    trace(TRACE_ADAPTER, "\n*** DOWNLOAD SUCCEEDED. CALLING RESET... (board: 0x%x, nResetType: 0x%x)...", board, kind);
    const int refused = resetPort(board, kind);
    if (refused)
        trace(TRACE_ADAPTER, "\n*** RESET failed with status: 0x%x (board: 0x%x)\n", refused, board);
    else
        trace(TRACE_ADAPTER, "\n*** DONE RESET (board: 0x%x)...", board);
    return !refused;
}

// An adapter that can tell it has the last word.
bool runsNewFirmware(int board, const BoardKind& kind, bool wasReset)
{
    if (!kind.isNewerFc)
        return wasReset;
    uint8_t record[4];
    if (GetResetNeededStatus_V0(board, record) != RM_STATUS_OK) {
        trace(TRACE_ADAPTER, "[RMDL_Download] Unable to determine the adapter reset status.\n");
        return wasReset;
    }
    if (record[0] == 0)
        trace(TRACE_ADAPTER, "[RMDL_Download] The adapter reset succeeded.\n");
    else
        trace(TRACE_ADAPTER,
              "[RMDL_Download] The adapter reset failed. A host reboot is required to activate the new firmware. Reset "
              "status to %d.\n",
              RM_STATUS_ERROR_REBOOT_REQUIRED);
    return record[0] == 0;
}

RM_STATUS statusOfFailure(uint32_t result)
{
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

RM_STATUS RMDL_Download(const RMDL_DownloadRequest* request)
{
    riz_usleep(ONE_SECOND);
    if (!request)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    const UncutWork uncut;
    if (!uncut)
        return RM_STATUS_ERROR_HBA_BUSY;
    const int board = static_cast<int>(request->board);
    const BoardKind kind(board);
    if (!kind.isConverged && RizBrdNumToHbaApiBrdNum(board) < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    const DownloadMark mark(board, kind.isNewerFc || kind.isLegacy());
    if (!mark)
        return RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS;

    std::optional<LoopbackMode> loopback;
    if (kind.isLegacy())
        quietenLink(board, loopback);
    trace(TRACE_ADAPTER, "\n*** CALLING DOWNLOAD (board: 0x%x, file: %s)", board, request->path);
    const uint32_t written = UpdateDraxilFirmware(board, request->path);
    trace(TRACE_ENTRY, "\nUpdateDraxilFirmware returned Status = 0x%x ", written);

    const auto [resetKind, result] = decide(board, kind, written);
    if (resetKind == NO_RESET)
        return isInternalCode(result) ? statusOfFailure(result) : result;
    if (result != RM_STATUS_OK && result != RM_STATUS_CHANGES_WAIT) {
        trace(TRACE_ADAPTER, "[RMDL_Download] *** DOWNLOAD FAILED (board: 0x%x). Status = 0x%x\n", board, result);
        return statusOfFailure(result);
    }
    const bool wasReset = reset(board, resetKind);
    if (wasReset)
        clearPortMarks(board, IN_LINK_TEST | RESET_DUE);
    if (wasReset && loopback)
        loopback->dismiss();
    if (wasReset && kind.isLegacy() && GetAdapterState(board) == ADAPTER_READY)
        clearPortMarks(board, KERNEL_WRITTEN);
    return runsNewFirmware(board, kind, wasReset) ? result : RM_STATUS_ERROR_REBOOT_REQUIRED;
}
