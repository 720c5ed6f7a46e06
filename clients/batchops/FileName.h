// Prevents firmware jobs from confusing different files of the same name.
//
// The repository of a host stores a file under its name, without its directory. So "/a/firmware.grp" replaces a copy of
// "/b/firmware.grp" there. All firmware jobs of this process share a table that contains, for each name, the file that
// has been copied last.
//
// A job runs in phases (see boe.h). The job reserves the name of its file before a phase, and releases the name at the
// end of the phase. While the name is reserved, no other job can copy a different file of the same name. At the
// beginning of a phase, the job checks whether another job has replaced its file in the repository since the last
// phase.
#pragma once

#include <cstdint>
#include <string>

class CBoeFileName {
public:
    explicit CBoeFileName(const std::string& path);
    ~CBoeFileName() { Release(); }
    CBoeFileName(const CBoeFileName&) = delete;
    CBoeFileName& operator=(const CBoeFileName&) = delete;

    // Returns true if the path leads to a file outside of the repository, which the job must import. Returns false if
    // it is only the name of a file that is already in the repository.
    bool HasLocalFile() const { return m_HasLocalFile; }

    // Reserves the name for a phase of the job. Returns false if this job has a local file, and another job has
    // reserved the name for a different file.
    bool Reserve();
    void Release();
    // Returns whether any job has reserved the name for a different file since the last call of this function for this
    // object. The first call returns true if any job has ever reserved the name for a file outside of the repository.
    // Call the function only while the name is reserved.
    bool HasNewFileSinceLastCall();

    struct TableEntry;

private:
    const std::string m_Path;
    const bool m_HasLocalFile;
    TableEntry& m_TableEntry;
    uint64_t m_LastSeenChange = 0;  // the value of TableEntry::changes at the last call of HasNewFileSinceLastCall()
};
