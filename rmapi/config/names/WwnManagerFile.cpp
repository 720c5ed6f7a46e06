// The data file wwnmgmt.dat: one record (CRizWWN::pack) for each board, by its number, without head or tail. An adapter
// does not tell that a change waits for a reboot, nor which names it had before; the file does. It is written before
// the adapter, so it may tell of names that no adapter got: what waits is then what the adapter holds. Failures are
// only logged, and a file that could not be read is not written over: it may tell of other ports.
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

static IOBuffer recordBuffer()
{
    constexpr int FIELDS = 25, CAPACITY = 4096;
    IOBuffer buffer(FIELDS, CAPACITY);
    CRizWWN::initBuffer(&buffer);
    return buffer;
}

// Whether nobody but root and the caller can have written it.
static bool isOwnFile(const Descriptor& file, const struct stat& state)
{
    const bool isOpenToMembers = state.st_mode & S_IWGRP && (state.st_gid != 0 || acl_extended_fd(file.get()) > 0);
    return (state.st_uid == 0 || state.st_uid == geteuid()) && !(state.st_mode & S_IWOTH) && !isOpenToMembers;
}

// ---- Reading and writing

bool CRizWWNMgmt::ReadExecute(CRizWWN* records, IOBuffer* buffer, size_t count)
{
    std::string content;
    struct stat state;
    const Descriptor opened = openWithoutForeignLinks(m_DataPath, O_RDONLY | O_NONBLOCK);
    const bool isMissing = !opened && errno == ENOENT;
    const bool isFound = opened && fstat(opened.get(), &state) == 0;
    const bool isFile = isFound && S_ISREG(state.st_mode);
    m_IsFileTrusted = isFile && isOwnFile(opened, state);
    if ((!isFound && !isMissing) || (isFile && !readWholeFile(opened.get(), content))) {
        log("[ReadExecute] Failed to do buff->read(inFile)");
        return false;
    }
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

// Those that the file lacks are not bound to a board.
std::vector<CRizWWN> CRizWWNMgmt::readStoredRecords()
{
    std::vector<CRizWWN> stored(m_Records.size());
    IOBuffer buffer = recordBuffer();
    m_IsFileRead = ReadExecute(stored.data(), &buffer, stored.size());
    return stored;
}

// They come from storedRecords, under the same lock of the file.
void CRizWWNMgmt::writeStoredRecords(const std::vector<CRizWWN>& records)
{
    if (!m_IsFileRead)
        return log("[WriteExecute] Failed to do buff->write(outFile)");
    IOBuffer buffer = recordBuffer();
    WriteExecute(records.data(), &buffer, records.size());
}

// What other processes have written of other ports stays.
void CRizWWNMgmt::updateStoredRecord(uint32_t board, const CRizWWN& record)
{
    const FileChangeLock lock(m_DataPath.c_str());
    if (!lock)
        return log("[WriteExecute] Others keep the file locked");
    std::vector<CRizWWN> stored = readStoredRecords();
    stored[board] = record;
    writeStoredRecords(stored);
}

// ---- Records and file

// Writes down a change before it is made. One lock lies over the look at the others' changes and this: of two processes
// that want one name, the second finds it taken. The caller holds the port.
CRizWWNMgmt::ChangeResult CRizWWNMgmt::reserveNames(const CRizWWN& planned, CRizWWN& former)
{
    const FileChangeLock lock(m_DataPath.c_str());
    if (!lock)
        return {RM_STATUS_ERROR_HBA_BUSY};
    std::vector<CRizWWN> stored = readStoredRecords();
    for (const CRizWWN& port : m_Records) {
        if (!planned.m_ChangeNeedsCheck || port.m_Board == NO_BOARD || port.m_Board == planned.m_Board)
            continue;
        const CRizWWN& other = stored[port.m_Board];
        if (other == port && other.m_Pending != PENDING_NONE && other.m_Configured.wwpn == planned.m_Configured.wwpn) {
            log("[WWNMgmtChange] RM_STATUS_ERROR_WWN_DUPLICATE on Board ", planned.m_Board, " with Board ",
                port.m_Board);
            return {RM_STATUS_ERROR_WWN_DUPLICATE, RM_WWN_STATUS_DUPLICATE};
        }
    }
    CRizWWN& own = stored[planned.m_Board];
    if (planned.m_Pending == PENDING_VOLATILE && own == planned && own.cannotBeVolatile(planned.m_Configured)) {
        log("[WWNMgmtChange] Restore NV with Volatile flag. Returning RM_STATUS_ERROR_WWN_NOT_SUPPORTED");
        return {RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_SAME_AS_NON_VOLATILE};
    }
    former = std::exchange(own, planned);
    writeStoredRecords(stored);
    return {};
}

// With which the port will start. Nothing when the file does not know it, or could not be read.
std::optional<WwnPair> CRizWWNMgmt::readNextNamesFromFile(const CRizWWN& record)
{
    const CRizWWN stored = readStoredRecords()[record.m_Board];
    if (!(stored == record))
        return std::nullopt;
    return stored.m_Pending == PENDING_NONE ? record.m_Current : stored.m_Configured;
}

void CRizWWNMgmt::Resync(CRizWWN& record, bool isPortHeld)
{
    const CRizWWN stored = readStoredRecords()[record.m_Board];
    const bool isTold = stored.m_Pending != PENDING_NONE, isSamePort = record == stored;
    const bool isActive = isTold && record.m_Current == stored.m_Configured;
    const bool wasPending = record.m_Pending != PENDING_NONE;
    if (isTold && isSamePort) {
        // The adapter may hold the new names already; until the reboot the former ones count. A restore writes
        // them unchecked, so from a file that members may write only such are taken as the adapter bears out.
        const WwnPair& former = stored.m_NonVolatile.names;
        const bool isCredible = m_IsFileTrusted || former == record.m_Current || record.m_Factory.matches(former);
        if (isCredible && CRizWWN::CheckFormat(former.wwpn, former.wwnn))
            record.m_NonVolatile.names = former;
        record.setPendingIfConfirmed(stored.m_Pending, stored.m_Configured);
        record.m_IsPendingInFile = true;
    } else if (isActive) {
        record.clearPending();
    } else if (wasPending) {
        // Either another process has ended what the file told of, or this one could not write it.
        const bool isOver = isSamePort && record.m_IsPendingInFile;
        record.setPendingIfConfirmed(record.m_Pending, isOver ? record.m_Current : record.m_Configured);
    } else {
        return;
    }
    if (record.m_Pending != PENDING_NONE)
        return;

    // Read before another process ended the change, these hold no longer. Other names may wait behind volatile ones.
    if (wasPending && stored.m_Pending != PENDING_VOLATILE) {
        if (!isPortHeld)
            record.m_FlashNames.reset();
        if (!isPortHeld || record.m_Volatile.failure)
            record.m_Volatile.names = record.m_Current;
    }
    if (record.m_FlashNames)
        record.m_NonVolatile.names = *record.m_FlashNames;
    else if (wasPending)
        record.m_Initialized = false;  // its non-volatile names are still those from before the change
    if (isActive && isPortHeld)
        updateStoredRecord(record.m_Board, record);
    if (isActive && isSamePort)
        log("[Resync] Configured = Running WWNs (activation detected). Board ", record.m_Board);
    else if (isSamePort && stored.m_Pending == PENDING_VOLATILE)
        log("[Resync] Non-Volalatile = Running WWNs (cold reboot detected. Configured Volatile WWN lost!). Board ",
            record.m_Board);
}
