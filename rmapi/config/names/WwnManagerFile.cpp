// The data file wwnmgmt.dat: one record (CRizWWN::pack) for each board, by its number, without head or tail. An adapter
// does not tell that a change waits for a reboot, nor which names it had before; the file does. Failures are only
// logged.
#include <acl/libacl.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <sstream>

#include "common/FilesLinks.h"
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

void CRizWWNMgmt::ReadExecute(CRizWWN* records, IOBuffer* buffer, size_t count)
{
    std::string content;
    struct stat state;
    const Descriptor opened = openWithoutForeignLinks(m_DataPath, O_RDONLY | O_NONBLOCK);
    const bool isFile = opened && fstat(opened.get(), &state) == 0 && S_ISREG(state.st_mode);
    if (!isFile || !readWholeFile(opened.get(), content))
        content.clear();
    m_IsFileTrusted = isFile && isOwnFile(opened, state);
    std::istringstream file(content);
    for (size_t i = 0; i < count; ++i) {
        if (!buffer->read(file))
            return log("[ReadExecute] Failed to do buff->read(inFile)");
        if (!records[i].unpack(buffer))
            return log("[ReadExecute] Failed to do RizWwnArray[j].unpack(buff)");
    }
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
std::vector<CRizWWN> CRizWWNMgmt::storedRecords()
{
    std::vector<CRizWWN> stored(m_Records.size());
    IOBuffer buffer = recordBuffer();
    ReadExecute(stored.data(), &buffer, stored.size());
    return stored;
}

// What other processes have written of other ports stays.
void CRizWWNMgmt::store(const CRizWWN& record)
{
    const FileChangeLock lock(m_DataPath.c_str());
    std::vector<CRizWWN> stored = storedRecords();
    stored[record.m_Board] = record;
    IOBuffer buffer = recordBuffer();
    WriteExecute(stored.data(), &buffer, stored.size());
}

// ---- Records and file

void CRizWWNMgmt::reconcile(CRizWWN& record, const CRizWWN& stored)
{
    const bool isSamePort = record == stored;
    if (isSamePort && stored.m_Pending == PENDING_VOLATILE && record.m_Pending == PENDING_NONE &&
        record.knowsBothPairs() && record.m_NonVolatile.holds(record.m_Volatile.names)) {
        record.clearPending();
        log("[Resync] Non-Volalatile = Running WWNs (cold reboot detected. Configured Volatile WWN lost!). Board ",
            record.m_Board);
    } else if (stored.m_Pending != PENDING_NONE && record.m_Current == stored.m_Configured) {
        if (record.m_Pending != PENDING_NONE)
            record.m_Initialized = false;  // its non-volatile names are still those from before the change
        record.clearPending();
        store(record);
        if (isSamePort)
            log("[Resync] Configured = Running WWNs (activation detected). Board ", record.m_Board);
    } else if (isSamePort && stored.m_Pending != PENDING_NONE) {
        record.m_Pending = stored.m_Pending;
        record.m_Configured = stored.m_Configured;
        // The adapter may hold the new names already; until the reboot the former ones count. A restore writes
        // them unchecked, so from a file that members may write only such are taken as the adapter bears out.
        const NamePair& former = stored.m_NonVolatile.names;
        const bool isCredible = m_IsFileTrusted || former == record.m_Current || record.m_Factory.holds(former);
        if (isCredible && former != record.m_Configured && CRizWWN::CheckFormat(former.wwpn, former.wwnn))
            record.m_NonVolatile.names = former;
    }
}

// Also while the manager ends: a change that was made must not be forgotten.
void CRizWWNMgmt::Resync(std::vector<CRizWWN>& records, int mode, bool onlyOnePort, HBA_NAME port)
{
    const std::vector<CRizWWN> stored = mode == RESYNC_RECONCILE ? storedRecords() : std::vector<CRizWWN>();
    for (CRizWWN& record : records) {
        if (record.m_Board == NO_BOARD || (onlyOnePort && record.m_Current.wwpn != port))
            continue;
        if (mode == RESYNC_RECONCILE)
            reconcile(record, stored[record.m_Board]);
        else if (mode == RESYNC_WRITE)
            store(record);
    }
    if (mode == RESYNC_WRITE) {
        logComment(m_pLog.get(),
                   "Write objects to file. (after a name change or restore). Time: ", LogFile::todayDate());
        logRecords();
    }
}
