// The files of one dump. Each dump has a text file. The other files depend on the family of the adapter:
//
//   image      the dump that the firmware has created; only for newer adapters
//   records    memory and settings in binary form (see DumpWriters.h); only for older adapters
//   chip log   logs of the FCoE chip, if the adapter has this chip
//
// A text-only dump has neither an image nor records.
#pragma once

#include <cstdio>
#include <string>

#include "RmTypes.h"

// Creates the files that a dump of this family needs, and stores their streams. Does not change the other pointers.
// Returns RM_STATUS_ERROR_CREATE_DUMP if a file cannot be created, or if the pointer for a necessary file is null. No
// file is open then.
RM_API RM_STATUS Dump_CreateDumpFiles(const char* id, FILE** text, FILE** records, FILE** chipLog, FILE** image,
                                      uint32_t family, bool textOnly);
// Writes the marks that end the files. Ignores null streams, and always returns RM_STATUS_OK.
RM_API RM_STATUS Dump_TerminateDumpFiles(FILE* text, FILE* records, FILE* chipLog, uint32_t family);
// Closes the files. Ignores null streams. Returns RM_STATUS_ERROR_DUMP_NOT_CLOSED if a file cannot be closed.
RM_API RM_STATUS Dump_CloseDumpFiles(FILE* text, FILE* records, FILE* chipLog, FILE* image, uint32_t family);

// Creates the files of a dump, and closes them when the dump ends, also after a failure. Files that could not be
// written completely are removed. Otherwise, they would count as a dump, and an older complete dump would be deleted
// for them.
class DumpFileSet {
public:
    // If callerStream is not null, all text is written to this stream. No files are created, and the stream stays open.
    explicit DumpFileSet(uint32_t family, FILE* callerStream = nullptr);
    ~DumpFileSet() { finish(); }
    DumpFileSet(const DumpFileSet&) = delete;
    DumpFileSet& operator=(const DumpFileSet&) = delete;

    RM_STATUS create(const std::string& id, bool textOnly);
    // Writes the image to the disk, so that the adapter's copy can be deleted. finish() never removes a saved image,
    // and always removes an image that was not saved. Returns RM_STATUS_ERROR_WRITING_FILE if the image or the text is
    // not complete.
    RM_STATUS saveImage();
    // Closes the files. Returns RM_STATUS_ERROR_WRITING_FILE if a file could not be written completely, or the status
    // of Dump_CloseDumpFiles(). If the dump was interrupted, writesEndMarks must be false.
    RM_STATUS finish(bool writesEndMarks = true);

    FILE* text;
    FILE* records = nullptr;
    FILE* chipLog = nullptr;
    FILE* image = nullptr;

private:
    const uint32_t m_family;
    const bool m_isCallerStream;
    bool m_isImageSaved = false;
    std::string m_base;  // the path of the files without the extension
};
