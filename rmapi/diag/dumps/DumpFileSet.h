// Creates and closes the files of a dump. Each dump has a text file. The other files depend on the family of the
// adapter:
//
//   image      The dump that the firmware has created. Only newer adapters have such a dump.
//   records    The memory and the settings of an older adapter in binary form (see DumpWriters.h).
//   chip log   The logs of the FCoE chip, if the adapter has this chip.
//
// If textOnly is true, the dump has neither an image nor records.
#pragma once

#include <cstdio>
#include <string>

#include "RmTypes.h"

// Creates the files that a dump for this family needs, and stores their streams. Does not change the stream arguments
// of the other files. Returns RM_STATUS_ERROR_CREATE_DUMP if a file cannot be created, or if the argument for a
// necessary file is null. In both cases, the function leaves no files open.
RM_API RM_STATUS Dump_CreateDumpFiles(const char* id, FILE** text, FILE** records, FILE** chipLog, FILE** image,
                                      uint32_t family, bool textOnly);
// Writes the line or the byte that ends each file. Ignores null streams, and always returns RM_STATUS_OK.
//
// If gDumpType is DUMP_FOR_TEMPERATURE, this function and Dump_CloseDumpFiles() ignore `records`.
// Dump_CreateDumpFiles() has not set this stream for such a dump, so the variable of the caller may contain any value.
RM_API RM_STATUS Dump_TerminateDumpFiles(FILE* text, FILE* records, FILE* chipLog, uint32_t family);
// Closes the files. Ignores null streams. Returns RM_STATUS_ERROR_DUMP_NOT_CLOSED if a file cannot be closed.
RM_API RM_STATUS Dump_CloseDumpFiles(FILE* text, FILE* records, FILE* chipLog, FILE* image, uint32_t family);

// Creates the files of a dump. The destructor closes them, and removes them if they are not complete. Only a limited
// number of dumps is kept, so an incomplete dump could displace a complete one.
class DumpFileSet {
public:
    // If callerStream is not null, create() creates no files, and the text of the dump is written to this stream, which
    // stays open.
    explicit DumpFileSet(uint32_t family, FILE* callerStream = nullptr);
    ~DumpFileSet() { closeAndRemoveIncompleteFiles(); }
    DumpFileSet(const DumpFileSet&) = delete;
    DumpFileSet& operator=(const DumpFileSet&) = delete;

    RM_STATUS create(const std::string& id, bool textOnly);
    // Waits until the image file, which contains the dump of the firmware, is on the disk. After a success, the caller
    // can delete the dump on the adapter. An image file counts as incomplete until this function has succeeded, so
    // closeAndRemoveIncompleteFiles() would remove it. Returns RM_STATUS_ERROR_WRITING_FILE if the image file or the
    // text file is not complete.
    RM_STATUS flushImageToDisk();
    // Closes the files, and removes them if one of them could not be written completely. In this case, returns
    // RM_STATUS_ERROR_WRITING_FILE. Otherwise, returns the status of Dump_CloseDumpFiles(). If writesEndMarks is false,
    // the function does not call Dump_TerminateDumpFiles() first. Callers pass false after a dump has failed.
    RM_STATUS closeAndRemoveIncompleteFiles(bool writesEndMarks = true);

    FILE* text;
    FILE* records = nullptr;
    FILE* chipLog = nullptr;
    FILE* image = nullptr;

private:
    const uint32_t m_family;
    const bool m_isCallerStream;
    bool m_isImageSaved = false;
    std::string m_base;  // the path of the files, without the extension
};
