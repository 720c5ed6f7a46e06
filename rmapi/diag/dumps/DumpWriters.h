// Writes the two formats of dump files.
//
// The text file consists of sections. A section begins with the line "HEADING: LABEL". The value follows.
//
// The binary file consists of records. It begins with the 32-bit word 0x80 and ends with the byte 0x82. Numbers are
// little-endian. There are two kinds of records:
//
//     data of the host    0x83, the id of the record, "HEADING: LABEL" and a NUL, the id again, 3 bytes for the size,
//     data memory of the port  the entry of the adapter's dump table (type, 3 bytes for the size, address), data
//
// The 3 bytes contain the number of bytes for a block. For an array, they contain the size of an element (1 byte) and
// the number of elements (2 bytes). The data consist of 32-bit words. If the data are a text, it ends with a NUL, and
// zeros follow until the length of the file is a multiple of 4.
//
// Each function flushes the stream. It returns RM_STATUS_ERROR_WRITING_FILE if this or an earlier write to the stream
// has failed, and RM_STATUS_ERROR_DUMP_FAILED if the stream is null.
#pragma once

#include <cstdio>
#include <memory>
#include <string>

#include "RmTypes.h"
#include "common/FormattedText.h"
#include "common/FreeMemory.h"

enum DumpRecordId : uint8_t {
    SID_BEGIN = 0x80,
    SID_END = 0x82,
    SID_LEGEND = 0x83,
    SID_IMAGE = 0x8A,
    SID_REVISION = 0x90,
    SID_ADAPTER = 0x91,
    SID_DRIVER_PARAMS = 0x92,
    SID_CONFIG_REGION = 0x9A,
    SID_EVENT_LOG = 0x9B,
    SID_TEXT = 0xF0,
};

// A dump with the type DUMP_FOR_TEMPERATURE has no binary file.
enum DumpType : int32_t { DUMP_BY_USER = 0, DUMP_BY_DRIVER = 1, DUMP_FOR_TEMPERATURE = 2 };
extern thread_local DumpType gDumpType;  // the type of the dump that this thread writes

// Allocates a buffer that is filled with zeros. Returns null if there is not enough memory, because an adapter or a
// driver may report a wrong size.
using DumpBuffer = std::unique_ptr<uint8_t[], FreeMemory>;
DumpBuffer allocateDumpBuffer(size_t size);

// ---- Text

RM_API RM_STATUS Dump_WriteStringToTxtFile(FILE* text, const char* value, const char* heading, const char* label);
RM_API RM_STATUS Dump_WriteStringToTxtFileNoLegend(FILE* text, const char* value);  // writes a space first
RM_API RM_STATUS Dump_WritePureStringToTxtFileNoLegend(FILE* text, const char* value);
RM_API RM_STATUS Dump_DumpBufferToTxtFile_Word(FILE* text, const void* words, uint32_t count, const char* heading,
                                               const char* label);
RM_API RM_STATUS Dump_DumpBufferToTxtFile_Byte_Ascii(FILE* text, const void* bytes, uint32_t count, const char* heading,
                                                     const char* label);

// ---- Records. Sizes are in bytes. The argument `swap` only appears in traces.

RM_API RM_STATUS Dump_WriteBufferToDmpFile(FILE* records, const void* words, uint32_t size, int swap);
RM_API RM_STATUS Dump_WriteStringToDmpFile(FILE* records, const char* value, uint8_t id, const char* heading,
                                           const char* label);
// Returns RM_STATUS_OK if the stream is null.
RM_API RM_STATUS Dump_WriteHostBlockToDmpFile(FILE* records, const void* words, uint32_t size, uint8_t id,
                                              const char* heading, const char* label, int swap);
RM_API RM_STATUS Dump_WriteHostStructToDmpFile(FILE* records, const void* words, uint32_t size, uint32_t elementSize,
                                               uint32_t elements, uint8_t id, const char* heading, const char* label,
                                               int swap);
// The entry of the dump table consists of two words. The lower half of the argument is the first word.
RM_API RM_STATUS Dump_WritePortBlockToDmpFile(FILE* records, const void* words, uint32_t size, uint64_t entry,
                                              int swap);
RM_API RM_STATUS Dump_WritePortStructToDmpFile(FILE* records, const void* words, uint32_t size, uint64_t entry,
                                               int swap);

// ---- Writing a text to both files

struct DumpSection {
    const char* heading;
    const char* label;
    DumpRecordId id;
};
// Writes a text to the text file and, if records is not null, to the binary file. Returns the status of the last write.
// The name only appears in traces.
RM_STATUS writeSection(const DumpSection& section, const std::string& value, FILE* text, FILE* records = nullptr,
                       const char* name = __builtin_FUNCTION());
