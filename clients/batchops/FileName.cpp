#include "clients/batchops/FileName.h"

#include <pthread.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "common/Settings.h"

// What the table stores for one file name, for example "firmware.grp".
struct CBoeFileName::TableEntry {
    std::string path;      // the last file for which a job has reserved this name, for example "/a/firmware.grp"
    uint64_t changes = 0;  // counts how often path has changed
    std::set<const CBoeFileName*> reservations;
};

namespace {

// The table of file names. Entries are never removed, because jobs refer to them.
struct FileNameTable {
    std::mutex mutex;
    std::map<std::string, CBoeFileName::TableEntry> entries;
};

}  // namespace

// The table is created before main(), so that the fork handlers below can always lock it. It is never destroyed,
// because jobs may still be running when the process ends.
static FileNameTable& gTable = *new FileNameTable;

// Runs in a forked child. gForkGuard has locked the mutex before the fork.
static void clearFileNameReservationsInChild()
{
    for (auto& [name, entry] : gTable.entries)
        entry.reservations.clear();  // the child does not have the threads that would release these names
    gTable.mutex.unlock();
}

static const int gForkGuard =
    pthread_atfork([] { gTable.mutex.lock(); }, [] { gTable.mutex.unlock(); }, clearFileNameReservationsInChild);

// Returns the entry for the name that this file has in repositories. The reference stays valid, because entries are
// never removed from the table.
static CBoeFileName::TableEntry& findOrAddFileNameEntry(const std::string& path)
{
    char repositoryPath[256];
    GenerateRepositoryNameUNIX(path.c_str(), repositoryPath);
    const std::string name = std::filesystem::path(repositoryPath).filename();  // the name of the file on remote hosts
    const std::lock_guard lock(gTable.mutex);
    return gTable.entries[name];
}

// A path with a slash always means a local file, even if this file is missing. A name without a slash can also mean a
// file in the repository.
CBoeFileName::CBoeFileName(const std::string& path)
    : m_Path(path),
      m_HasLocalFile(path.find('/') != std::string::npos || access(path.c_str(), R_OK) == 0),
      m_TableEntry(findOrAddFileNameEntry(path))
{
}

bool CBoeFileName::ReserveFileName()
{
    const std::lock_guard lock(gTable.mutex);
    // The import of a local file replaces the file of the same name in the repository. If that file came from another
    // path, no other job may have reserved the name.
    if (m_HasLocalFile && m_TableEntry.path != m_Path) {
        if (!m_TableEntry.reservations.empty())
            return false;
        m_TableEntry.path = m_Path;
        ++m_TableEntry.changes;
    }
    m_TableEntry.reservations.insert(this);
    return true;
}

void CBoeFileName::ReleaseFileName()
{
    const std::lock_guard lock(gTable.mutex);
    m_TableEntry.reservations.erase(this);
}

// `changes` counts how often the name was reserved for a different file. That file may have replaced the file of this
// job in the repositories.
bool CBoeFileName::TestAndClearMustCopyFile()
{
    const std::lock_guard lock(gTable.mutex);
    const uint64_t formerChange = std::exchange(m_LastSeenChange, m_TableEntry.changes);
    return formerChange != m_TableEntry.changes;
}
