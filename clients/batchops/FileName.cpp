#include "clients/batchops/FileName.h"

#include <pthread.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "common/Settings.h"

struct CBoeFileName::TableEntry {
    std::string path;                      // the file that has this name now
    uint64_t changes = 0;                  // counts how often path has changed
    std::set<const CBoeFileName*> phases;  // the jobs that have reserved the name for a phase
};

namespace {

// The table of file names. Entries are never removed, because jobs refer to them.
struct FileNameTable {
    std::mutex mutex;
    std::map<std::string, CBoeFileName::TableEntry> entries;
};

}  // namespace

// Created before main(), so that the fork handlers can always lock it. Never destroyed, because jobs may still be
// running when the process ends.
static FileNameTable& gTable = *new FileNameTable;

static void clearPhasesInChild()
{
    for (auto& [name, entry] : gTable.entries)
        entry.phases.clear();  // the child has no threads that could finish these phases
    gTable.mutex.unlock();
}

static const int gForkGuard =
    pthread_atfork([] { gTable.mutex.lock(); }, [] { gTable.mutex.unlock(); }, clearPhasesInChild);

static CBoeFileName::TableEntry& findOrAddTableEntry(const std::string& path)
{
    char repositoryPath[256];
    GenerateRepositoryNameUNIX(path.c_str(), repositoryPath);
    const std::string name = std::filesystem::path(repositoryPath).filename();  // remote hosts use only this name
    const std::lock_guard lock(gTable.mutex);
    return gTable.entries[name];
}

CBoeFileName::CBoeFileName(const std::string& path)
    : m_Path(path),
      m_HasLocalFile(path.find('/') != std::string::npos || access(path.c_str(), R_OK) == 0),
      m_TableEntry(findOrAddTableEntry(path))
{
}

bool CBoeFileName::Reserve()
{
    const std::lock_guard lock(gTable.mutex);
    if (m_HasLocalFile && m_TableEntry.path != m_Path) {
        if (!m_TableEntry.phases.empty())
            return false;
        m_TableEntry.path = m_Path;
        ++m_TableEntry.changes;
    }
    m_TableEntry.phases.insert(this);
    return true;
}

void CBoeFileName::Release()
{
    const std::lock_guard lock(gTable.mutex);
    m_TableEntry.phases.erase(this);
}

bool CBoeFileName::HasNewFileSinceLastCall()
{
    const std::lock_guard lock(gTable.mutex);
    return std::exchange(m_LastSeenChange, m_TableEntry.changes) != m_TableEntry.changes;
}
