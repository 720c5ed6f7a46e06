// Creates and closes the files of a dump. Each dump has a text file. The other files depend on the family of the
// adapter:
//
//   image      The dump that the firmware of a newer adapter has created.
//   records    The memory and the settings of an older adapter (see DumpWriters.h).
//   chip log   The logs of the FCoE chip, if the adapter has this chip.
//
// If textOnly is true, the dump has neither an image nor records.
#pragma once

#include <cstdio>
#include <string>

#include "RmTypes.h"

// Creates the files that a dump for this family needs, and sets only their streams. Returns RM_STATUS_ERROR_CREATE_DUMP
// if a file cannot be created, or if a necessary argument is null. Then no file stays open.
RM_API RM_STATUS Dump_CreateDumpFiles(const char* id, FILE** text, FILE** records, FILE** chipLog, FILE** image,
                                      uint32_t family, bool textOnly);
// Writes the line or the byte that ends each file. Ignores null streams.
//
// If gDumpType is DUMP_FOR_TEMPERATURE, this function and Dump_CloseDumpFiles() ignore `records`, because
// Dump_CreateDumpFiles() has not set this stream.
RM_API RM_STATUS Dump_TerminateDumpFiles(FILE* text, FILE* records, FILE* chipLog, uint32_t family);
// Closes the files. Ignores null streams. Returns RM_STATUS_ERROR_DUMP_NOT_CLOSED if a file cannot be closed.
RM_API RM_STATUS Dump_CloseDumpFiles(FILE* text, FILE* records, FILE* chipLog, FILE* image, uint32_t family);

// Creates the files of a dump. The destructor removes incomplete files: only a limited number of dumps is kept, so an
// incomplete dump could displace a complete one.
class DumpFileSet {
public:
    // If callerStream is not null, create() creates no files, and the text of the dump is written to this stream, which
    // stays open.
    explicit DumpFileSet(uint32_t family, FILE* callerStream = nullptr);
    ~DumpFileSet() { closeAndRemoveIncompleteFiles(); }
    DumpFileSet(const DumpFileSet&) = delete;
    DumpFileSet& operator=(const DumpFileSet&) = delete;

    RM_STATUS create(const std::string& id, bool textOnly = false);
    // Waits until the image file is on the disk, so that the caller can delete the dump on the adapter. Without this
    // call, closeAndRemoveIncompleteFiles() removes the image. Returns RM_STATUS_ERROR_WRITING_FILE if the image or the
    // text is not complete.
    RM_STATUS flushImageToDisk();
    // Closes the files, but not the stream of the caller. If one of them is incomplete, removes them and returns
    // RM_STATUS_ERROR_WRITING_FILE. Otherwise, returns the status of Dump_CloseDumpFiles(). Callers set writesEndMarks
    // to false after a dump has failed.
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
