// The forms of a dump's files.
//
// The text file consists of sections: a line "HEADING: LABEL", then the value. The file of records begins with the word
// 0x80 and ends with the byte 0x82; counts in it are little-endian. Its records:
//
//     of the host    0x83, id, "HEADING: LABEL" and a NUL, id, three bytes of size, the data
//     of the port    its entry of the adapter's dump table (type, three bytes of size, address), the data
//
// The size of a block is its bytes; that of structures the bytes of one, then two bytes of their number. Data are whole
// words, but for a text, which has its NUL and is filled up until the file's length is a multiple of 4.
//
// All writers flush. 179 when the stream has failed, now or before; RM_STATUS_ERROR_DUMP_FAILED without one.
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

enum DumpType : int32_t { DUMP_BY_USER = 0, DUMP_BY_DRIVER = 1, DUMP_FOR_TEMPERATURE = 2 };  // the last has no records
extern thread_local DumpType gDumpType;  // of the dump that this thread writes

// For what an adapter or its driver says that it will deliver: zeros, or null without memory.
using DumpBuffer = std::unique_ptr<uint8_t[], FreeMemory>;
DumpBuffer allocateDumpBuffer(size_t size);

// ---- Text

RM_API RM_STATUS Dump_WriteStringToTxtFile(FILE* text, const char* value, const char* heading, const char* label);
RM_API RM_STATUS Dump_WriteStringToTxtFileNoLegend(FILE* text, const char* value);  // behind a blank
RM_API RM_STATUS Dump_WritePureStringToTxtFileNoLegend(FILE* text, const char* value);
RM_API RM_STATUS Dump_DumpBufferToTxtFile_Word(FILE* text, const void* words, uint32_t count, const char* heading,
                                               const char* label);
RM_API RM_STATUS Dump_DumpBufferToTxtFile_Byte_Ascii(FILE* text, const void* bytes, uint32_t count, const char* heading,
                                                     const char* label);

// ---- Records. Sizes count bytes; swap is only traced.

RM_API RM_STATUS Dump_WriteBufferToDmpFile(FILE* records, const void* words, uint32_t size, int swap);
RM_API RM_STATUS Dump_WriteStringToDmpFile(FILE* records, const char* value, uint8_t id, const char* heading,
                                           const char* label);
// 0 without a stream.
RM_API RM_STATUS Dump_WriteHostBlockToDmpFile(FILE* records, const void* words, uint32_t size, uint8_t id,
                                              const char* heading, const char* label, int swap);
RM_API RM_STATUS Dump_WriteHostStructToDmpFile(FILE* records, const void* words, uint32_t size, uint32_t elementSize,
                                               uint32_t elements, uint8_t id, const char* heading, const char* label,
                                               int swap);
// entry: its first word in the lower half.
RM_API RM_STATUS Dump_WritePortBlockToDmpFile(FILE* records, const void* words, uint32_t size, uint64_t entry,
                                              int swap);
RM_API RM_STATUS Dump_WritePortStructToDmpFile(FILE* records, const void* words, uint32_t size, uint64_t entry,
                                               int swap);

// ---- A text as a section and as a record

struct DumpSection {
    const char* heading;
    const char* label;
    DumpRecordId id;
};
// The status of the last write. The name is for the trace.
RM_STATUS writeSection(const DumpSection& section, const std::string& value, FILE* text, FILE* records = nullptr,
                       const char* name = __builtin_FUNCTION());
