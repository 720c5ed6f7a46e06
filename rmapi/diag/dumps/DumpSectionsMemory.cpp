// Writes the memory of an older adapter to a dump. The dump table of the firmware lists the necessary areas. Each entry
// contains a type and a size, and in most cases an address.
#include <algorithm>
#include <vector>

#include "common/Log.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/diag/dumps/DumpSections.h"
#include "rmapi/diag/dumps/DumpWriters.h"

namespace {

constexpr uint32_t DUMP_TABLE_POINTER = 0x654;  // where the adapter's memory contains the address of the dump table
constexpr uint32_t MAX_WORDS_PER_COMMAND = 24;

struct TableEntry {
    enum Type : uint8_t { WITHOUT_AREA = 1, FIRST_END_TYPE = 2, LAST_END_TYPE = 4, ARRAY_FLAG = 0x20 };

    uint32_t typeAndSize, address;

    uint8_t type() const { return uint8_t(typeAndSize >> 24); }
    bool isLast() const { return type() >= FIRST_END_TYPE && type() <= LAST_END_TYPE; }
    bool hasArea() const { return type() != WITHOUT_AREA && !isLast(); }
    bool isArray() const { return type() & ARRAY_FLAG; }
    uint32_t countWords() const { return hasArea() ? 2 : 1; }
    uint32_t getAreaSize() const
    {
        if (!isArray())
            return typeAndSize & 0xFFFFFF;
        // One byte contains the size of an element, and two bytes contain the number of elements. 0 stands for 256
        // elements.
        const uint32_t elementSize = typeAndSize >> 16 & 0xFF, elementCount = typeAndSize & 0xFFFF;
        return elementSize * (elementCount ? elementCount : 256);
    }
};

// Reads up to MAX_WORDS_PER_COMMAND words of the adapter's memory into the mailbox.
RM_STATUS readMemory(int board, uint32_t address, uint32_t words, SliMailbox& mailbox)
{
    enum Word { KIND = 1, ADDRESS = 3, COUNT = 4 };
    constexpr uint32_t KIND_MEMORY = 1;
    constexpr int REQUEST_SIZE = 120, REPLY_SIZE = 120;
    mailbox = {};
    mailbox.command() = MBX_DUMP_MEMORY;
    mailbox.setWord(KIND, KIND_MEMORY);
    mailbox.setWord(ADDRESS, address);
    mailbox.setWord(COUNT, words);
    return RM_STATUS(IssueMboxWithRetry(board, &mailbox, REQUEST_SIZE, REPLY_SIZE));
}

// Reads a value from the memory of the adapter. The value may have any type that consists of words.
template <typename Value>
RM_STATUS readMemoryValue(int board, uint32_t address, Value& value, SliMailbox& mailbox)
{
    const RM_STATUS status = readMemory(board, address, sizeof value / 4, mailbox);
    if (status != RM_STATUS_OK)
        rm_fprintf(LogFp, "\n  mbxCommand=%04x, mbxStatus =%04x", mailbox.command(), mailbox.status());
    value = loadLe<Value>(mailbox.data());  // also after a failure, because a caller writes the value to the trace
    return status;
}

// ---- The dump table

struct DumpTable {
    uint32_t address = 0;  // in the memory of the adapter
    std::vector<TableEntry> entries;
    uint32_t words = 0;  // the size of the table
};

RM_STATUS readDumpTable(int board, DumpTable& table)
{
    constexpr size_t MAX_ENTRIES = 1024;
    SliMailbox mailbox;
    const RM_STATUS status = readMemoryValue(board, DUMP_TABLE_POINTER, table.address, mailbox);
    trace(TRACE_DUMP,
          "\n  Issuing 1st MBX Command: \n  W0=%08x | \n  W1=%08x | \n  W2=%08x | \n  W3=%08x | \n  W4=%08x | \n  "
          "W5=%08x",
          mailbox.word(0), mailbox.word(1), mailbox.word(2), mailbox.word(3), mailbox.word(4), mailbox.word(5));
    if (status != RM_STATUS_OK)
        return status;
    if (table.address == 0) {
        trace(TRACE_DUMP, "\n  Dump_CheckDumpTable: No Dump Table");
        return RM_STATUS_ERROR_DUMP_NO_TABLE;
    }
    while (table.entries.size() < MAX_ENTRIES) {
        TableEntry& entry = table.entries.emplace_back();
        if (const RM_STATUS failed = readMemoryValue(board, table.address + 4 * table.words, entry, mailbox))
            return failed;
        table.words += entry.countWords();
        if (entry.isLast()) {
            trace(TRACE_DUMP, "\n tableSize=%x", table.words);
            return RM_STATUS_OK;
        }
    }
    return RM_STATUS_ERROR_DUMP_NO_TABLE;  // no entry is marked as the last one, so this is not a valid dump table
}

// Returns a text with a line for each entry of the dump table: w0 contains the type and the size, and w1 the address.
// Omits the last lines of a very large table.
std::string formatDumpTable(const DumpTable& table)
{
    constexpr size_t MAX_TEXT_SIZE = 32 * 1024;  // in bytes
    std::string text = formatText("Addr=%08x: w0=%08x", DUMP_TABLE_POINTER, table.address);
    uint32_t address = table.address;
    for (const TableEntry& entry : table.entries) {
        const std::string line = formatText("\n Addr=%08x: w0=%08x", address, entry.typeAndSize) +
                                 (entry.hasArea() ? formatText(", w1=%08x", entry.address) : "");
        if (text.size() + line.size() >= MAX_TEXT_SIZE)
            break;
        text += line;
        address += 4 * entry.countWords();
    }
    return text;
}

// ---- The areas of memory

// If the highest bit of `address` is set, the lower bits say where the adapter's memory contains the real address,
// which this function reads.
RM_STATUS resolveIndirectAddress(int board, uint32_t& address)
{
    constexpr uint32_t INDIRECT = 0x80000000, POINTER_BITS = 0x1FFFFFF;
    if (!(address & INDIRECT))
        return RM_STATUS_OK;
    trace(TRACE_DUMP, "\n  Obtaining Indirect Address...");
    const uint32_t pointer = address & POINTER_BITS;
    SliMailbox mailbox;
    const RM_STATUS status = readMemoryValue(board, pointer, address, mailbox);
    trace(TRACE_DUMP, "\n  Dump: Addr=%08x, wc=%08x, status=%08x, w[0]=%08x", pointer, 1, status, address);
    return status;
}

// Reads an area of memory. A large area needs several commands. The commands only read whole words of 4 bytes, so the
// function omits up to three bytes at the end.
RM_STATUS readMemoryArea(int board, uint32_t address, uint8_t* area, uint32_t size)
{
    uint32_t bytesRead = 0;
    while (size - bytesRead >= 4) {
        const uint32_t words = std::min((size - bytesRead) / 4, MAX_WORDS_PER_COMMAND);
        SliMailbox mailbox;
        if (const RM_STATUS failed = readMemory(board, address + bytesRead, words, mailbox)) {
            rm_fprintf(LogFp, "\n ERROR: DUMP Cmd (%08x), mbxStatus =%04x", address + bytesRead, mailbox.status());
            return failed;
        }
        memcpy(area + bytesRead, mailbox.data(), 4 * words);
        bytesRead += 4 * words;
    }
    return RM_STATUS_OK;
}

}  // namespace

// Reads the whole dump table to determine its size in words.
RM_STATUS Dump_CheckDumpTable(int board, uint32_t* words)
{
    DumpTable table;
    const RM_STATUS status = readDumpTable(board, table);
    *words = status == RM_STATUS_OK ? table.words : 0;
    return status;
}

// Reads the dump table, and writes it to the text file. The caller must free the copy.
RM_STATUS Dump_ReadDumpTable(int board, FILE* text, uint32_t** copy)
{
    *copy = nullptr;
    DumpTable table;
    if (const RM_STATUS failed = readDumpTable(board, table))
        return failed;
    *copy = static_cast<uint32_t*>(calloc(table.words, sizeof **copy));
    if (!*copy)
        return RM_STATUS_ERROR_MEMORY;
    uint32_t* nextWord = *copy;
    for (const TableEntry& entry : table.entries) {
        *nextWord++ = entry.typeAndSize;
        if (entry.hasArea())
            *nextWord++ = entry.address;
    }
    return Dump_WriteStringToTxtFile(text, formatDumpTable(table).c_str(), "HBA Memory Dump", "Dump Table");
}

// If an area cannot be read, continues with the next area, and returns the status of the last area. But if the address
// of an area cannot be read, returns this failure at once.
RM_STATUS Dump_HbaMemDump(int board, FILE* records, const uint32_t* table)
{
    constexpr uint32_t BAD_ADDRESS = 0x3E0000;  // the area at this address is never saved; the reason is unknown
    RM_STATUS statusOfLastArea = RM_STATUS_OK;
    const uint32_t* nextEntry = table;
    for (;;) {
        const uint32_t* const entryWords = nextEntry;
        const TableEntry entry{.typeAndSize = entryWords[0]};
        if (entry.isLast())
            return statusOfLastArea;
        nextEntry += entry.countWords();
        if (!entry.hasArea())
            continue;
        uint32_t address = entryWords[1];
        trace(TRACE_DUMP, "\nDump Table Entry: w0=%08x, w1=%08x", entry.typeAndSize, address);
        if (address == BAD_ADDRESS) {
            trace(TRACE_DUMP, "\n  Skipping bad address...");
            continue;
        }
        if (const RM_STATUS failed = resolveIndirectAddress(board, address))
            return failed;
        const uint32_t size = entry.getAreaSize();
        const DumpBuffer area = allocateDumpBuffer(size);
        if (!area)
            return RM_STATUS_ERROR_MEMORY;
        const auto write = entry.isArray() ? Dump_WritePortStructToDmpFile : Dump_WritePortBlockToDmpFile;
        statusOfLastArea = readMemoryArea(board, address, area.get(), size);
        if (statusOfLastArea == RM_STATUS_OK) {
            const auto bothEntryWords = loadLe<uint64_t>(entryWords);  // the record begins with them
            statusOfLastArea = write(records, area.get(), size, bothEntryWords, NO_SWAP);
        }
    }
}

// Writes the dump table to the text file, and the areas of memory that it lists to the binary file. Returns
// RM_STATUS_ERROR if there is no binary file, because the dump then lacks the memory.
RM_STATUS Dump_HbaDump(int board, FILE* text, FILE* records)
{
    if (Options.debugMode & DEBUG_NO_MEMORY_DUMP)
        return RM_STATUS_OK;
    uint32_t* table = nullptr;
    const RM_STATUS failed = Dump_ReadDumpTable(board, text, &table);
    const std::unique_ptr<uint32_t, FreeMemory> tableOwner(table);
    if (failed)
        return failed;
    return records ? Dump_HbaMemDump(board, records, table) : RM_STATUS_ERROR;
}
