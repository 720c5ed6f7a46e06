#include "rmapi/diag/dumps/DumpWriters.h"

#include <algorithm>
#include <cctype>

#include "common/Bytes.h"
#include "common/Log.h"

thread_local DumpType gDumpType = DUMP_BY_USER;

DumpBuffer allocateDumpBuffer(size_t size)
{
    return DumpBuffer(static_cast<uint8_t*>(calloc(1, std::max<size_t>(size, 1))));
}

static RM_STATUS put(FILE* file, std::string_view bytes)
{
    if (!file)
        return RM_STATUS_ERROR_DUMP_FAILED;
    if (!bytes.empty())
        fwrite(bytes.data(), 1, bytes.size(), file);
    return fflush(file) != 0 || ferror(file) ? RM_STATUS_ERROR_WRITING_FILE : RM_STATUS_OK;
}

// ---- Text

RM_STATUS Dump_WriteStringToTxtFile(FILE* text, const char* value, const char* heading, const char* label)
{
    return put(text, formatText("%s: %s\n %s\n\n", heading, label, value));
}

RM_STATUS Dump_WriteStringToTxtFileNoLegend(FILE* text, const char* value)
{
    return put(text, formatText(" %s", value));
}

RM_STATUS Dump_WritePureStringToTxtFileNoLegend(FILE* text, const char* value)
{
    return put(text, value);
}

RM_STATUS Dump_DumpBufferToTxtFile_Word(FILE* text, const void* words, uint32_t count, const char* heading,
                                        const char* label)
{
    constexpr size_t LINE = 16;
    std::string section = formatText("%s: %s\n", heading, label);
    for (size_t at = 0; at < size_t{count} * 4; at += 4) {
        if (at % LINE == 0)
            section += formatText("\n%04zx:", at);
        section += formatText(" %08x", loadLe<uint32_t>(static_cast<const uint8_t*>(words) + at));
    }
    return put(text, section + "\n\n");
}

RM_STATUS Dump_DumpBufferToTxtFile_Byte_Ascii(FILE* text, const void* bytes, uint32_t count, const char* heading,
                                              const char* label)
{
    constexpr size_t LINE = 16;
    std::string section = formatText("%s: %s\n", heading, label);
    for (size_t at = 0; at < count; at += LINE) {
        std::string numbers, characters;
        for (size_t i = at; i < count && i < at + LINE; ++i) {
            const uint8_t byte = static_cast<const uint8_t*>(bytes)[i];
            numbers += formatText(" %02x", byte);
            characters += byte > ' ' && byte <= '~' ? char(byte) : '.';
        }
        section += formatText("\n%04zx:%-48s %s", at, numbers.c_str(), characters.c_str());
    }
    return put(text, section + "\n\n");
}

// ---- Records

static std::string lowBytes(uint64_t number, size_t count)
{
    return {reinterpret_cast<const char*>(&number), count};
}

static std::string legend(uint8_t id, const char* heading, const char* label)
{
    trace(TRACE_DUMP, ", sid=%x", id);
    return std::string{char(SID_LEGEND), char(id)} + formatText("%s: %s", heading, label) + '\0' + char(id);
}

static RM_STATUS putRecord(FILE* records, const std::string& head, const void* words, uint32_t size, int swap)
{
    const RM_STATUS failed = put(records, head);
    return failed ? failed : Dump_WriteBufferToDmpFile(records, words, size, swap);
}

RM_STATUS Dump_WriteBufferToDmpFile(FILE* records, const void* words, uint32_t size, int swap)
{
    trace(TRACE_DUMP, "\n fpDmpFile=%zx, pBuf=%zx, bufLen=%x, fSwap=%x", uintptr_t(records), uintptr_t(words), size,
          swap);
    return put(records, {static_cast<const char*>(words), size - size % 4});
}

RM_STATUS Dump_WriteStringToDmpFile(FILE* records, const char* value, uint8_t id, const char* heading,
                                    const char* label)
{
    if (!records)
        return RM_STATUS_ERROR_DUMP_FAILED;
    const auto position = size_t(ftell(records));
    trace(TRACE_DUMP, "\n   DmpFilePosition(start): pos=%04zx", position);
    std::string record = legend(id, heading, label) + lowBytes(strlen(value) + 1, 3) + value + '\0';
    return put(records, record.append(-(position + record.size()) % 4, '\0'));
}

RM_STATUS Dump_WriteHostBlockToDmpFile(FILE* records, const void* words, uint32_t size, uint8_t id, const char* heading,
                                       const char* label, int swap)
{
    if (!records)
        return RM_STATUS_OK;
    return putRecord(records, legend(id, heading, label) + lowBytes(size, 3), words, size, swap);
}

RM_STATUS Dump_WriteHostStructToDmpFile(FILE* records, const void* words, uint32_t size, uint32_t elementSize,
                                        uint32_t elements, uint8_t id, const char* heading, const char* label, int swap)
{
    trace(TRACE_DUMP, ", eleLen=%x, eleCnt=%x", elementSize, elements);
    const std::string head = legend(id, heading, label) + lowBytes(elementSize, 1) + lowBytes(elements, 2);
    return putRecord(records, head, words, size, swap);
}

RM_STATUS Dump_WritePortBlockToDmpFile(FILE* records, const void* words, uint32_t size, uint64_t entry, int swap)
{
    const std::string head = lowBytes(entry >> 24, 1) + lowBytes(entry, 3) + lowBytes(entry >> 32, 4);
    return putRecord(records, head, words, size, swap);
}

RM_STATUS Dump_WritePortStructToDmpFile(FILE* records, const void* words, uint32_t size, uint64_t entry, int swap)
{
    const std::string head =
        lowBytes(entry >> 24, 1) + lowBytes(entry >> 16, 1) + lowBytes(entry, 2) + lowBytes(entry >> 32, 4);
    return putRecord(records, head, words, size, swap);
}

// ---- Both

RM_STATUS writeSection(const DumpSection& section, const std::string& value, FILE* text, FILE* records,
                       const char* name)
{
    trace(TRACE_DUMP, "\nEPT: %s:\n %s", name, value.c_str());
    const RM_STATUS status = Dump_WriteStringToTxtFile(text, value.c_str(), section.heading, section.label);
    if (!records || (gDumpType == DUMP_FOR_TEMPERATURE && section.id != SID_DRIVER_PARAMS))
        return status;
    return Dump_WriteStringToDmpFile(records, value.c_str(), section.id, section.heading, section.label);
}
