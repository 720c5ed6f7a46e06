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
    std::string path;      // of the file that has the name
    uint64_t changes = 0;  // of that file
    std::set<const CBoeFileName*> phases;
};

namespace {

// Entries stay: a job may come back to its file at any time.
struct Names {
    std::mutex mutex;
    std::map<std::string, CBoeFileName::TableEntry> uses;
};

}  // namespace

// Made before any thread can fork, and never destroyed: jobs may still run while the process ends.
static Names& gNames = *new Names;

static void clearInChild()
{
    for (auto& [name, use] : gNames.uses)
        use.phases.clear();  // their threads are the parent's
    gNames.mutex.unlock();
}

static const int gForkGuard = pthread_atfork([] { gNames.mutex.lock(); }, [] { gNames.mutex.unlock(); }, clearInChild);

static CBoeFileName::TableEntry& useOf(const std::string& path)
{
    char inRepository[256];
    GenerateRepositoryNameUNIX(path.c_str(), inRepository);
    const std::string name = std::filesystem::path(inRepository).filename();  // all that other hosts know it by
    const std::lock_guard lock(gNames.mutex);
    return gNames.uses[name];
}

CBoeFileName::CBoeFileName(const std::string& path)
    : m_Path(path),
      m_HasLocalFile(path.find('/') != std::string::npos || access(path.c_str(), R_OK) == 0),
      m_TableEntry(useOf(path))
{
}

bool CBoeFileName::Reserve()
{
    const std::lock_guard lock(gNames.mutex);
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
    const std::lock_guard lock(gNames.mutex);
    m_TableEntry.phases.erase(this);
}

bool CBoeFileName::HasNewFileSinceLastCall()
{
    const std::lock_guard lock(gNames.mutex);
    return std::exchange(m_LastSeenChange, m_TableEntry.changes) != m_TableEntry.changes;
}
