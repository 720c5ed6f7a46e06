// Reads and writes the data file wwnmgmt.dat, which contains one record for each board (see CRizWWN::pack()).
//
// The file contains what an adapter does not report: the pending change, and the names before this change. A change is
// written first to the file, and then to the adapter. If a process is killed in between, the names in the file are
// wrong, and the names on the adapter are right.
//
// Failures are only logged. A file that cannot be read is never overwritten, because it can contain changes of other
// ports.
#include <acl/libacl.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <sstream>
#include <utility>

#include "common/FilesLinks.h"
#include "common/locks/RootLock.h"
#include "rmapi/config/names/IOBuffer.h"
#include "rmapi/config/names/WwnManager.h"

static IOBuffer createWwnRecordBuffer()
{
    constexpr int MAX_FIELDS = 25, CAPACITY = 4096;  // more than enough for one record
    IOBuffer buffer(MAX_FIELDS, CAPACITY);
    CRizWWN::initBuffer(&buffer);
    return buffer;
}

// Returns true if only root and the user of this process can write the file.
static bool isProtectedFromOtherUsers(const Descriptor& file, const struct stat& state)
{
    // If the file has an access control list, the permission of the group can also apply to other users.
    const bool isWritableForGroup = state.st_mode & S_IWGRP && (state.st_gid != 0 || acl_extended_fd(file.get()) > 0);
    return (state.st_uid == 0 || state.st_uid == geteuid()) && !(state.st_mode & S_IWOTH) && !isWritableForGroup;
}

// ---- Reading and writing

// Returns false if the data file cannot be read. A missing file is no failure. A directory or a FIFO counts as an empty
// file.
bool CRizWWNMgmt::ReadExecute(CRizWWN* records, IOBuffer* buffer, size_t count)
{
    std::string content;
    struct stat state;
    // The path can be a symbolic link that belongs to another user. Such a link is not opened, because this user could
    // make it lead to any other file.
    const Descriptor opened = openUnlessLinkOfOtherUser(m_DataPath, O_RDONLY | O_NONBLOCK);
    const bool isMissing = !opened && errno == ENOENT;
    const bool isFound = opened && fstat(opened.get(), &state) == 0;
    const bool isFile = isFound && S_ISREG(state.st_mode);
    m_IsFileTrusted = isFile && isProtectedFromOtherUsers(opened, state);
    const bool isInaccessible = !isFound && !isMissing;
    if (isInaccessible || (isFile && !readWholeFile(opened.get(), content))) {
        log("[ReadExecute] Failed to do buff->read(inFile)");
        return false;
    }
    // If the file is missing or too short, the remaining records stay empty. This is logged, but it is no failure.
    std::istringstream file(content);
    for (size_t i = 0; i < count; ++i) {
        if (!buffer->read(file)) {
            log("[ReadExecute] Failed to do buff->read(inFile)");
            break;
        }
        if (!records[i].unpack(buffer)) {
            log("[ReadExecute] Failed to do RizWwnArray[j].unpack(buff)");
            break;
        }
    }
    return true;
}

// Replaces the data file by these records. A failure is only written to the log.
void CRizWWNMgmt::WriteExecute(const CRizWWN* records, IOBuffer* buffer, size_t count)
{
    std::ostringstream file;
    for (size_t i = 0; i < count; ++i) {
        if (!records[i].pack(buffer))
            return log("[WriteExecute] Failed to do RizWwnArray[i].pack(buff)");
        buffer->write(file);
    }
    if (!file || !replaceFile(m_DataPath.c_str(), file.view()))
        log("[WriteExecute] Failed to do buff->write(outFile)");
}

// Reads the file, and returns one record for each board. If the file does not contain the record of a board, the
// returned record has the board number NO_BOARD.
std::vector<CRizWWN> CRizWWNMgmt::readWwnRecordsFromFile()
{
    std::vector<CRizWWN> stored(m_Records.size());
    IOBuffer recordFormat = createWwnRecordBuffer();
    m_IsFileRead = ReadExecute(stored.data(), &recordFormat, stored.size());  // reads the file into `stored`
    return stored;
}

// Writes all records to the file. The caller must have locked the file, and must have read its records with
// readWwnRecordsFromFile() before.
void CRizWWNMgmt::writeWwnRecordsToFile(const std::vector<CRizWWN>& records)
{
    if (!m_IsFileRead)  // the file can contain changes of other ports, so it must not be overwritten
        return log("[WriteExecute] Failed to do buff->write(outFile)");
    IOBuffer recordFormat = createWwnRecordBuffer();
    WriteExecute(records.data(), &recordFormat, records.size());  // replaces the file
}

// Replaces the record of one board in the file. The records of the other boards do not change.
void CRizWWNMgmt::updateWwnRecordInFile(uint32_t board, const CRizWWN& record)
{
    const FileChangeLock lock(m_DataPath.c_str());
    if (!lock)
        return log("[WriteExecute] Others keep the file locked");  // the same prefix as for all failed writes
    std::vector<CRizWWN> stored = readWwnRecordsFromFile();
    stored[board] = record;
    writeWwnRecordsToFile(stored);
}

// ---- Changes in the file

// Returns the record of another port whose pending change has the same WWPN as the planned change, or null. `stored`
// contains the records in the data file.
const CRizWWN* CRizWWNMgmt::findPortWithSamePendingWwpn(const CRizWWN& planned,
                                                        const std::vector<CRizWWN>& stored) const
{
    for (size_t board = 0; board < stored.size(); ++board) {
        const CRizWWN &other = stored[board], &port = m_Records[board];
        const bool hasSamePendingWwpn =
            other.m_Pending != PENDING_NONE && other.m_Configured.wwpn == planned.m_Configured.wwpn;
        if (!hasSamePendingWwpn || board == planned.m_Board)
            continue;
        // The record has no WWPN if the adapter has not replied to this process. But the kernel knows whether this host
        // still has the port. If another record contains its WWPN, the file describes a port that was replaced.
        const bool isWwpnUnknown = port.m_Current.wwpn == HBA_NAME{};
        const bool isPresent =
            isWwpnUnknown ? isWwpnOfPortWithoutRecord(planned, other.m_Current.wwpn) : other.isSamePort(port);
        if (isPresent)
            return &other;
    }
    return nullptr;
}

// Writes a planned change to the data file. `former` receives the old record of the port. The file is locked, so that
// two processes cannot reserve the same WWPN. The caller must hold the semaphore of the port.
CRizWWNMgmt::ChangeResult CRizWWNMgmt::checkAndWriteWwnChangeToFile(const CRizWWN& planned, CRizWWN& former)
{
    const FileChangeLock lock(m_DataPath.c_str());
    if (!lock)
        return {RM_STATUS_ERROR_HBA_BUSY};
    std::vector<CRizWWN> stored = readWwnRecordsFromFile();
    const CRizWWN* duplicate = planned.m_WwpnMustBeUnique ? findPortWithSamePendingWwpn(planned, stored) : nullptr;
    if (duplicate) {
        log("[WWNMgmtChange] RM_STATUS_ERROR_WWN_DUPLICATE on Board ", planned.m_Board, " with Board ",
            duplicate->m_Board);
        return {RM_STATUS_ERROR_WWN_DUPLICATE, RM_WWN_STATUS_DUPLICATE};
    }
    // Another process may have just set the same names as non-volatile names of this port. An SLI-3 adapter must not
    // get them as volatile names, too.
    CRizWWN& own = stored[planned.m_Board];
    if (planned.m_Pending == PENDING_VOLATILE && own.isSamePort(planned) &&
        own.areForbiddenAsVolatileWwns(planned.m_Configured)) {
        log("[WWNMgmtChange] Restore NV with Volatile flag. Returning RM_STATUS_ERROR_WWN_NOT_SUPPORTED");
        return {RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_SAME_AS_NON_VOLATILE};
    }
    former = std::exchange(own, planned);
    writeWwnRecordsToFile(stored);
    return {};
}

// Returns the names that the port will use after the next restart, according to the data file. Returns an empty value
// if the file does not contain this port or cannot be read.
std::optional<WwnPair> CRizWWNMgmt::readWwnsForNextRestartFromFile(const CRizWWN& record)
{
    const CRizWWN stored = readWwnRecordsFromFile()[record.m_Board];
    if (!stored.isSamePort(record))
        return std::nullopt;
    return stored.m_Pending == PENDING_NONE ? record.m_Current : stored.m_Configured;
}

// Copies the pending change of a port from its record in the file (`stored`) to its record in this process.
void CRizWWNMgmt::copyPendingWwnChangeFromFile(CRizWWN& record, const CRizWWN& stored) const
{
    // Until the host restarts, the old names in the file count as the non-volatile names, and a restore would write
    // them to the adapter. If other users can write the file, accept only the current names and the factory names of
    // this port.
    const WwnPair& oldNames = stored.m_NonVolatile.names;
    const bool isCredible = m_IsFileTrusted || oldNames == record.m_Current || record.m_Factory.matches(oldNames);
    if (isCredible && CRizWWN::CheckFormat(oldNames.wwpn, oldNames.wwnn))
        record.m_NonVolatile.names = oldNames;
    record.setWwnsPendingUntilRestart(stored.m_Pending, stored.m_Configured);
    record.m_IsPendingInFile = true;
}

// Updates the names in a record after its pending change has taken effect, or was undone. If isPortHeld is true, the
// caller has just read the names again.
void CRizWWNMgmt::updateWwnsAfterPendingChange(CRizWWN& record, const CRizWWN& stored, bool isPortHeld)
{
    // If the file contains a volatile change, nothing shows that the names in flash have changed. So keep them.
    if (stored.m_Pending != PENDING_VOLATILE) {
        if (!isPortHeld)
            record.m_FlashNames.reset();
        if (!isPortHeld || record.m_Volatile.failure)
            record.m_Volatile.names = record.m_Current;
    }
    if (!record.m_FlashNames)
        record.m_Initialized = false;  // so that the non-volatile names are read again
}

// Updates the pending change of a record from the data file. If the change is no longer pending, also updates the names
// that depend on it. If isPortHeld is true, the caller holds the semaphore of the port, and has just read the names.
void CRizWWNMgmt::Resync(CRizWWN& record, bool isPortHeld)
{
    const CRizWWN stored = readWwnRecordsFromFile()[record.m_Board];
    const bool isSamePort = record.isSamePort(stored);
    const bool isChangeInFile = stored.m_Pending != PENDING_NONE;
    const bool hasTakenEffect = isChangeInFile && record.m_Current == stored.m_Configured;
    const bool wasPending = record.m_Pending != PENDING_NONE;
    if (isChangeInFile && isSamePort) {
        copyPendingWwnChangeFromFile(record, stored);  // clears the change if the port already uses the new names
    } else if (hasTakenEffect) {  // isSamePort is false, because the port has restarted with a new WWPN
        record.clearPendingWwnChange();
    } else if (wasPending) {
        // Only the record contains a pending change. If the file contained this change before, another process has
        // undone it. Otherwise this process could not write the file, and the change is still pending.
        const bool isUndone = isSamePort && record.m_IsPendingInFile;
        const WwnPair& nextNames = isUndone ? record.m_Current : record.m_Configured;
        record.setWwnsPendingUntilRestart(record.m_Pending, nextNames);
    } else {
        return;  // no change was pending
    }
    const bool isStillPending = record.m_Pending != PENDING_NONE;
    if (isStillPending)
        return;

    // The change has taken effect, was undone or was lost. So the names in flash are the non-volatile names of the
    // port.
    if (wasPending)
        updateWwnsAfterPendingChange(record, stored, isPortHeld);
    if (record.m_FlashNames)
        record.m_NonVolatile.names = *record.m_FlashNames;
    if (hasTakenEffect && isPortHeld)
        updateWwnRecordInFile(record.m_Board, record);
    if (hasTakenEffect && isSamePort)
        log("[Resync] Configured = Running WWNs (activation detected). Board ", record.m_Board);
    else if (isSamePort && stored.m_Pending == PENDING_VOLATILE)
        log("[Resync] Non-Volalatile = Running WWNs (cold reboot detected. Configured Volatile WWN lost!). Board ",
            record.m_Board);
}
