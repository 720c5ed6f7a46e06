// Prevents firmware jobs from confusing different files of the same name.
//
// The repository of a host contains a file without its directory. So "/a/firmware.grp" and "/b/firmware.grp" are the
// same file there. All firmware jobs of this process share a table that says which of these files has been copied last.
// While a phase of a job uses a file, no other job can replace this file by another one of the same name. Before its
// next phase, a job can find out whether its file has been replaced.
#pragma once

#include <cstdint>
#include <string>

class CBoeFileName {
public:
    explicit CBoeFileName(const std::string& path);
    ~CBoeFileName() { Release(); }
    CBoeFileName(const CBoeFileName&) = delete;
    CBoeFileName& operator=(const CBoeFileName&) = delete;

    // Returns whether the path means a file outside of the repository, which the job must import. Otherwise the path is
    // the name of a file that is already in the repository.
    bool HasLocalFile() const { return m_HasLocalFile; }

    // Reserves the name for a phase of the job. Returns false if the phase of another job is using a different file of
    // this name.
    bool Reserve();
    void Release();
    // Returns whether the name has got another file since the last call. The first call also returns true if any job
    // has reserved this name for a local file. Call the function only while the name is reserved.
    bool HasNewFileSinceLastCall();

    struct TableEntry;

private:
    const std::string m_Path;
    const bool m_HasLocalFile;
    TableEntry& m_TableEntry;
    uint64_t m_LastSeenChange = 0;  // the value of TableEntry::changes at the last call of HasNewFileSinceLastCall()
};
