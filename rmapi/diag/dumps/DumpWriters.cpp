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

static RM_STATUS writeBytes(FILE* file, std::string_view bytes)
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
    return writeBytes(text, formatText("%s: %s\n %s\n\n", heading, label, value));
}

// Writes a space and the value, without a heading ("legend").
RM_STATUS Dump_WriteStringToTxtFileNoLegend(FILE* text, const char* value)
{
    return writeBytes(text, formatText(" %s", value));
}

// Writes only the value, without a heading ("legend") and without a space.
RM_STATUS Dump_WritePureStringToTxtFileNoLegend(FILE* text, const char* value)
{
    return writeBytes(text, value);
}

RM_STATUS Dump_DumpBufferToTxtFile_Word(FILE* text, const void* words, uint32_t count, const char* heading,
                                        const char* label)
{
    constexpr size_t BYTES_PER_LINE = 16;
    std::string section = formatText("%s: %s\n", heading, label);
    for (size_t offset = 0; offset < size_t{count} * 4; offset += 4) {
        if (offset % BYTES_PER_LINE == 0)
            section += formatText("\n%04zx:", offset);
        section += formatText(" %08x", loadLe<uint32_t>(static_cast<const uint8_t*>(words) + offset));
    }
    return writeBytes(text, section + "\n\n");
}

// Writes a section with the hexadecimal values of bytes, and with their ASCII characters.
RM_STATUS Dump_DumpBufferToTxtFile_Byte_Ascii(FILE* text, const void* bytes, uint32_t count, const char* heading,
                                              const char* label)
{
    constexpr size_t BYTES_PER_LINE = 16;
    std::string section = formatText("%s: %s\n", heading, label);
    for (size_t offset = 0; offset < count; offset += BYTES_PER_LINE) {
        std::string numbers, characters;
        for (size_t i = offset; i < count && i < offset + BYTES_PER_LINE; ++i) {
            const uint8_t byte = static_cast<const uint8_t*>(bytes)[i];
            numbers += formatText(" %02x", byte);
            characters += byte > ' ' && byte <= '~' ? char(byte) : '.';
        }
        section += formatText("\n%04zx:%-48s %s", offset, numbers.c_str(), characters.c_str());
    }
    return writeBytes(text, section + "\n\n");
}

// ---- Records

constexpr size_t SIZE_BYTES = 3;  // a record contains its size in 3 bytes

// Returns the lowest `count` bytes of a number, the lowest byte first. All supported hosts store numbers in this order.
static std::string toLittleEndianBytes(uint64_t number, size_t count)
{
    return {reinterpret_cast<const char*>(&number), count};
}

// Returns the start of a record with data of the host: all bytes before the size. The format requires the id twice,
// before and after the text (see DumpWriters.h).
static std::string makeHostRecordHeader(uint8_t id, const char* heading, const char* label)
{
    trace(TRACE_DUMP, ", sid=%x", id);
    return std::string{char(SID_LEGEND), char(id)} + formatText("%s: %s", heading, label) + '\0' + char(id);
}

static RM_STATUS writeDumpRecord(FILE* records, const std::string& recordStart, const void* words, uint32_t size,
                                 int swap)
{
    const RM_STATUS failed = writeBytes(records, recordStart);
    return failed ? failed : Dump_WriteBufferToDmpFile(records, words, size, swap);
}

// Writes the words without changing the order of their bytes: `swap` has no effect, and only appears in the trace.
RM_STATUS Dump_WriteBufferToDmpFile(FILE* records, const void* words, uint32_t size, int swap)
{
    trace(TRACE_DUMP, "\n fpDmpFile=%zx, pBuf=%zx, bufLen=%x, fSwap=%x", uintptr_t(records), uintptr_t(words), size,
          swap);
    // The data consist of 32-bit words. If the last word is not complete, it is omitted.
    return writeBytes(records, {static_cast<const char*>(words), size - size % 4});
}

RM_STATUS Dump_WriteStringToDmpFile(FILE* records, const char* value, uint8_t id, const char* heading,
                                    const char* label)
{
    if (!records)
        return RM_STATUS_ERROR_DUMP_FAILED;
    const auto position = size_t(ftell(records));
    trace(TRACE_DUMP, "\n   DmpFilePosition(start): pos=%04zx", position);
    std::string record =
        makeHostRecordHeader(id, heading, label) + toLittleEndianBytes(strlen(value) + 1, SIZE_BYTES) + value + '\0';
    const size_t padding = -(position + record.size()) % 4;  // makes the length of the file a multiple of 4
    return writeBytes(records, record.append(padding, '\0'));
}

// Writes a record with data that come from this host, for example from the driver. For an array, use
// Dump_WriteHostStructToDmpFile().
RM_STATUS Dump_WriteHostBlockToDmpFile(FILE* records, const void* words, uint32_t size, uint8_t id, const char* heading,
                                       const char* label, int swap)
{
    if (!records)
        return RM_STATUS_OK;
    return writeDumpRecord(records, makeHostRecordHeader(id, heading, label) + toLittleEndianBytes(size, SIZE_BYTES),
                           words, size, swap);
}

// Writes a record with an array that comes from this host, for example from the driver.
RM_STATUS Dump_WriteHostStructToDmpFile(FILE* records, const void* words, uint32_t size, uint32_t elementSize,
                                        uint32_t elements, uint8_t id, const char* heading, const char* label, int swap)
{
    trace(TRACE_DUMP, ", eleLen=%x, eleCnt=%x", elementSize, elements);
    const std::string recordStart = makeHostRecordHeader(id, heading, label) + toLittleEndianBytes(elementSize, 1) +
                                    toLittleEndianBytes(elements, 2);
    return writeDumpRecord(records, recordStart, words, size, swap);
}

// Writes a record to the dump file. The record contains a part of the adapter's memory that is not an array.
RM_STATUS Dump_WritePortBlockToDmpFile(FILE* records, const void* words, uint32_t size, uint64_t entry, int swap)
{
    // The entry of the dump table consists of the size (3 bytes), the type (1 byte) and the address (4 bytes).
    const uint64_t type = entry >> 24, address = entry >> 32;
    const std::string recordStart =
        toLittleEndianBytes(type, 1) + toLittleEndianBytes(entry, SIZE_BYTES) + toLittleEndianBytes(address, 4);
    return writeDumpRecord(records, recordStart, words, size, swap);
}

// Writes a record to the dump file. The record contains an array from the adapter's memory.
RM_STATUS Dump_WritePortStructToDmpFile(FILE* records, const void* words, uint32_t size, uint64_t entry, int swap)
{
    // The record contains the values of the table entry in another order. toLittleEndianBytes() takes only the lowest
    // bytes of a number, so the higher bytes need not be removed here.
    const uint64_t type = entry >> 24, elementSize = entry >> 16, elementCount = entry, address = entry >> 32;
    const std::string recordStart = toLittleEndianBytes(type, 1) + toLittleEndianBytes(elementSize, 1) +
                                    toLittleEndianBytes(elementCount, 2) + toLittleEndianBytes(address, 4);
    return writeDumpRecord(records, recordStart, words, size, swap);
}

// ---- Writing a text to both files

RM_STATUS writeDumpSection(const DumpSection& section, const std::string& value, FILE* text, FILE* records,
                           const char* name)
{
    trace(TRACE_DUMP, "\nEPT: %s:\n %s", name, value.c_str());
    const RM_STATUS status = Dump_WriteStringToTxtFile(text, value.c_str(), section.heading, section.label);
    // If another program passes a stream for a dump about a temperature event, only the driver parameters are written
    // to this stream. The reason is unknown.
    const bool omitsRecord = gDumpType == DUMP_FOR_TEMPERATURE && section.id != SID_DRIVER_PARAMS;
    if (!records || omitsRecord)
        return status;
    return Dump_WriteStringToDmpFile(records, value.c_str(), section.id, section.heading, section.label);
}
