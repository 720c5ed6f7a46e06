// Which file a name means at the moment. Repositories and agents know a file by its bare name alone, so the firmware
// jobs of a process share a table of names: while a phase works with a file, no other file gets its name, and a job
// notices when another file has had the name since.
#pragma once

#include <cstdint>
#include <string>

class CBoeFileName {
public:
    explicit CBoeFileName(const std::string& path);
    ~CBoeFileName() { Release(); }
    CBoeFileName(const CBoeFileName&) = delete;
    CBoeFileName& operator=(const CBoeFileName&) = delete;

    // Whether there is a file to import. Else the name means what the repository holds, whosever it is.
    bool HasLocalFile() const { return m_HasLocalFile; }

    // For a phase. False while one with another file of that name is under way.
    bool Reserve();
    void Release();
    // Whether another file got the name since the last call. To be asked while it is taken.
    bool HasNewFileSinceLastCall();

    struct TableEntry;

private:
    const std::string m_Path;
    const bool m_HasLocalFile;
    TableEntry& m_TableEntry;
    uint64_t m_LastSeenChange = 0;  // the last that this job knows of
};
