// The files of one dump. Every dump has a text. Adapters with a dump object have its image beside it; the others
// records, and a chip log where there is such a chip. A dump of text only has neither image nor records.
#pragma once

#include <cstdio>
#include <string>

#include "RmTypes.h"

// 33, and nothing is open, also when a stream that the family needs is not asked for. Streams that it does not need
// are left alone.
RM_API RM_STATUS Dump_CreateDumpFiles(const char* id, FILE** text, FILE** records, FILE** chipLog, FILE** image,
                                      uint32_t family, bool textOnly);
// Null streams are passed over. The first writes the end marks and gives 0; the second 0 or
// RM_STATUS_ERROR_DUMP_NOT_CLOSED.
RM_API RM_STATUS Dump_TerminateDumpFiles(FILE* text, FILE* records, FILE* chipLog, uint32_t family);
RM_API RM_STATUS Dump_CloseDumpFiles(FILE* text, FILE* records, FILE* chipLog, FILE* image, uint32_t family);

// The same for the entry points: however a dump ends, its files are terminated and closed. Those that could not be
// written whole are removed, since they would count as a dump and push an older one out.
class DumpFileSet {
public:
    // A stream of the caller takes the place of all files, and stays open.
    explicit DumpFileSet(uint32_t family, FILE* callerStream = nullptr);
    ~DumpFileSet() { finish(); }
    DumpFileSet(const DumpFileSet&) = delete;
    DumpFileSet& operator=(const DumpFileSet&) = delete;

    RM_STATUS create(const std::string& id, bool textOnly);
    // Brings the image to the disk; 179 when it, or the text so far, is not all there. In the end an image that was not
    // kept so is removed. One that was stays in any case: the adapter may have deleted its own.
    RM_STATUS saveImage();
    // 179 when anything could not be written, else as Dump_CloseDumpFiles. A dump that broke off has no end marks.
    RM_STATUS finish(bool isTerminated = true);

    FILE* text;
    FILE* records = nullptr;
    FILE* chipLog = nullptr;
    FILE* image = nullptr;

private:
    const uint32_t m_family;
    const bool m_isCallerStream;
    bool m_isImageSaved = false;
    std::string m_base;
};
