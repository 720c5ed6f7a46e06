// Prevents firmware jobs from confusing different files of the same name.
//
// The repository of a host stores a file without its directory. So "/a/firmware.grp" replaces a copy of
// "/b/firmware.grp" there. A job reserves the name of its file during each phase (see boe.h), so that no other job
// replaces the file. After a replacement between two phases, the job copies its file again.
#pragma once

#include <cstdint>
#include <string>

class CBoeFileName {
public:
    explicit CBoeFileName(const std::string& path);
    ~CBoeFileName() { ReleaseFileName(); }
    CBoeFileName(const CBoeFileName&) = delete;
    CBoeFileName& operator=(const CBoeFileName&) = delete;

    // Returns true if the path leads to a local file outside of the repository, and false if it only names a file in
    // the repository.
    bool HasLocalFile() const { return m_HasLocalFile; }

    // Prevents other jobs from replacing the file in the repositories until ReleaseFileName() is called. Returns false
    // if another job is using a different file of the same name.
    bool ReserveFileName();
    void ReleaseFileName();
    // Returns true if the job must import its file, and copy it to all remote hosts, because another job may have
    // replaced the file since the last call. For a local file, the first call also returns true. Call this function
    // only while the name is reserved.
    bool TestAndClearMustCopyFile();

    struct TableEntry;

private:
    const std::string m_Path;
    const bool m_HasLocalFile;
    TableEntry& m_TableEntry;
    // The value of TableEntry::changes at the last call of TestAndClearMustCopyFile().
    uint64_t m_LastSeenChange = 0;
};
