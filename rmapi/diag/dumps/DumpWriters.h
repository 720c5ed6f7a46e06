// Writes dump files. There are two formats.
//
// A text file consists of sections. A section begins with the line "HEADING: LABEL". The value follows.
//
// A binary file begins with the 32-bit word 0x80, and ends with the byte 0x82. Between them are records. Numbers are
// little-endian. A record with data of the host consists of:
//
//     1 byte     0x83
//     1 byte     the id of the record (a DumpRecordId)
//     a text     "HEADING: LABEL" and a terminating zero
//     1 byte     the id again
//     3 bytes    the size
//     the data
//
// A record with memory of the adapter begins with an entry of the adapter's dump table:
//
//     1 byte     the type of the entry
//     3 bytes    the size
//     4 bytes    the address in memory
//     the data
//
// For an array, the size consists of the size of an element (1 byte) and the number of elements (2 bytes). For all
// other data, it is the number of bytes.
//
// The data are 32-bit words or a text. After a text, zeros follow until the length of the file is a multiple of 4.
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

using DumpBuffer = std::unique_ptr<uint8_t[], FreeMemory>;
// Allocates a buffer that is filled with zeros. Returns null if there is not enough memory, because the reported size
// may be much too large.
DumpBuffer allocateDumpBuffer(size_t size);

// ---- Text

// Writes a section: the line "HEADING: LABEL", and then the value.
RM_API RM_STATUS Dump_WriteStringToTxtFile(FILE* text, const char* value, const char* heading, const char* label);
// Writes a space and the value.
RM_API RM_STATUS Dump_WriteStringToTxtFileNoLegend(FILE* text, const char* value);
// Writes only the value, without a heading ("legend"), a space or a newline.
RM_API RM_STATUS Dump_WritePureStringToTxtFileNoLegend(FILE* text, const char* value);
// These functions write a section with the hexadecimal values of words or bytes.
RM_API RM_STATUS Dump_DumpBufferToTxtFile_Word(FILE* text, const void* words, uint32_t count, const char* heading,
                                               const char* label);
RM_API RM_STATUS Dump_DumpBufferToTxtFile_Byte_Ascii(FILE* text, const void* bytes, uint32_t count, const char* heading,
                                                     const char* label);

// ---- Records
//
// Sizes are in bytes. The argument `swap` has no effect, and only appears in the trace. All callers pass NO_SWAP.

constexpr int NO_SWAP = 0;

// Writes only the data, without a record. If the size is not a multiple of 4, omits the last bytes.
RM_API RM_STATUS Dump_WriteBufferToDmpFile(FILE* records, const void* words, uint32_t size, int swap);
// Writes a record with a text.
RM_API RM_STATUS Dump_WriteStringToDmpFile(FILE* records, const char* value, uint8_t id, const char* heading,
                                           const char* label);
// Writes a record with a block of data. Returns RM_STATUS_OK if the stream is null.
RM_API RM_STATUS Dump_WriteHostBlockToDmpFile(FILE* records, const void* words, uint32_t size, uint8_t id,
                                              const char* heading, const char* label, int swap);
// Writes a record with an array.
RM_API RM_STATUS Dump_WriteHostStructToDmpFile(FILE* records, const void* words, uint32_t size, uint32_t elementSize,
                                               uint32_t elements, uint8_t id, const char* heading, const char* label,
                                               int swap);
// These functions write a record with memory of the adapter. `entry` is an entry of the adapter's dump table: the type
// and the size in the lower 32 bits, and the address in the upper 32 bits.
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
// Writes a section to the text file, and the same text to `records`, if this stream is not null. `name` only appears in
// the trace.
RM_STATUS writeDumpSection(const DumpSection& section, const std::string& value, FILE* text, FILE* records = nullptr,
                           const char* name = __builtin_FUNCTION());
