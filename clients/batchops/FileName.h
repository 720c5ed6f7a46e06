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
    ~CBoeFileName() { ReleaseFileName(); }
    CBoeFileName(const CBoeFileName&) = delete;
    CBoeFileName& operator=(const CBoeFileName&) = delete;

    // Returns true if the path leads to a file outside of the repository, which the job must import. Returns false if
    // it is only the name of a file that is already in the repository.
    bool HasLocalFile() const { return m_HasLocalFile; }

    // Reserves the file name, for example "firmware.grp", until ReleaseName() is called. Until then, no other job can
    // replace the file of this name in the repositories. Returns false if this job would itself replace a file that
    // another job is using.
    bool ReserveFileName();
    void ReleaseFileName();
    // Returns true if the job must import its file, and copy it to all remote hosts. For a job with a local file, the
    // first call returns true. All other calls return true if another job has reserved the name for a different file
    // since the last call. The function assumes that the caller then copies the file, so the next call returns false.
    // Call the function only while the name is reserved.
    bool TestAndClearMustCopyFile();

    struct TableEntry;

private:
    const std::string m_Path;
    const bool m_HasLocalFile;
    TableEntry& m_TableEntry;
    // The value of TableEntry::changes at the last call of TestAndClearMustCopyFile().
    uint64_t m_LastSeenChange = 0;
};
