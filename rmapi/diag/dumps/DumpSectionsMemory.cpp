// The memory of an older adapter in a dump. Its firmware lists the regions in a table, whose entries begin with a word
// of type and size; most have a second one, the address.
#include <algorithm>
#include <vector>

#include "common/Log.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/diag/dumps/DumpSections.h"
#include "rmapi/diag/dumps/DumpWriters.h"

namespace {

constexpr uint32_t TABLE_POINTER = 0x654;
constexpr uint32_t MOST_WORDS_READ = 24;

struct Entry {
    uint32_t first, address;

    uint8_t type() const { return uint8_t(first >> 24); }
    bool isLast() const { return type() >= 2 && type() <= 4; }
    bool hasRegion() const { return type() != 1 && !isLast(); }
    bool isArray() const { return type() & 0x20; }
    uint32_t words() const { return hasRegion() ? 2 : 1; }
    uint32_t regionSize() const
    {
        const uint32_t elementSize = first >> 16 & 0xFF, count = first & 0xFFFF;
        return isArray() ? elementSize * (count ? count : 256) : first & 0xFFFFFF;
    }
};

RM_STATUS readMemory(int board, uint32_t address, uint32_t words, SliMailbox& mailbox)
{
    constexpr uint32_t MEMORY = 1;
    constexpr int REPLY_SIZE = 120;
    mailbox = {};
    mailbox.command() = MBX_DUMP_MEMORY;
    mailbox.setWord(1, MEMORY);
    mailbox.setWord(3, address);
    mailbox.setWord(4, words);
    return RM_STATUS(IssueMboxWithRetry(board, &mailbox, REPLY_SIZE, REPLY_SIZE));
}

// For the table and what it points at.
template <typename Words>
RM_STATUS readWords(int board, uint32_t address, Words& words, SliMailbox& mailbox)
{
    const RM_STATUS status = readMemory(board, address, sizeof words / 4, mailbox);
    if (status != RM_STATUS_OK)
        rm_fprintf(LogFp, "\n  mbxCommand=%04x, mbxStatus =%04x", mailbox.command(), mailbox.status());
    words = loadLe<Words>(mailbox.data());
    return status;
}

// ---- The table

struct Table {
    uint32_t address = 0;
    std::vector<Entry> entries;
    uint32_t words = 0;
};

RM_STATUS readTable(int board, Table& table)
{
    constexpr size_t MOST_ENTRIES = 1024;
    SliMailbox mailbox;
    const RM_STATUS status = readWords(board, TABLE_POINTER, table.address, mailbox);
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
    while (table.entries.size() < MOST_ENTRIES) {
        Entry& entry = table.entries.emplace_back();
        if (const RM_STATUS failed = readWords(board, table.address + 4 * table.words, entry, mailbox))
            return failed;
        table.words += entry.words();
        if (entry.isLast()) {
            trace(TRACE_DUMP, "\n tableSize=%x", table.words);
            return RM_STATUS_OK;
        }
    }
    return RM_STATUS_ERROR_DUMP_NO_TABLE;
}

std::string textOf(const Table& table)
{
    constexpr size_t LONGEST = 32 * 1024;
    std::string text = formatText("Addr=%08x: w0=%08x", TABLE_POINTER, table.address);
    uint32_t address = table.address;
    for (const Entry& entry : table.entries) {
        const std::string line = formatText("\n Addr=%08x: w0=%08x", address, entry.first) +
                                 (entry.hasRegion() ? formatText(", w1=%08x", entry.address) : "");
        if (text.size() + line.size() >= LONGEST)
            break;
        text += line;
        address += 4 * entry.words();
    }
    return text;
}

// ---- The regions

RM_STATUS resolve(int board, uint32_t& address)
{
    constexpr uint32_t INDIRECT = 0x80000000, POINTER_BITS = 0x1FFFFFF;
    if (!(address & INDIRECT))
        return RM_STATUS_OK;
    trace(TRACE_DUMP, "\n  Obtaining Indirect Address...");
    const uint32_t pointer = address & POINTER_BITS;
    SliMailbox mailbox;
    const RM_STATUS status = readWords(board, pointer, address, mailbox);
    trace(TRACE_DUMP, "\n  Dump: Addr=%08x, wc=%08x, status=%08x, w[0]=%08x", pointer, 1, status, address);
    return status;
}

RM_STATUS readRegion(int board, uint32_t address, uint8_t* region, uint32_t size)
{
    for (uint32_t done = 0, words; (words = std::min((size - done) / 4, MOST_WORDS_READ)) > 0; done += 4 * words) {
        SliMailbox mailbox;
        if (const RM_STATUS failed = readMemory(board, address + done, words, mailbox)) {
            rm_fprintf(LogFp, "\n ERROR: DUMP Cmd (%08x), mbxStatus =%04x", address + done, mailbox.status());
            return failed;
        }
        memcpy(region + done, mailbox.data(), 4 * words);
    }
    return RM_STATUS_OK;
}

}  // namespace

RM_STATUS Dump_CheckDumpTable(int board, uint32_t* words)
{
    Table table;
    const RM_STATUS status = readTable(board, table);
    *words = status == RM_STATUS_OK ? table.words : 0;
    return status;
}

// It is walked once, so that text, copy and size cannot differ.
RM_STATUS Dump_ReadDumpTable(int board, FILE* text, uint32_t** copy)
{
    *copy = nullptr;
    Table table;
    if (const RM_STATUS failed = readTable(board, table))
        return failed;
    uint32_t* next = *copy = static_cast<uint32_t*>(calloc(table.words, sizeof **copy));
    if (!next)
        return RM_STATUS_ERROR_MEMORY;
    for (const Entry& entry : table.entries) {
        *next++ = entry.first;
        if (entry.hasRegion())
            *next++ = entry.address;
    }
    return Dump_WriteStringToTxtFile(text, textOf(table).c_str(), "HBA Memory Dump", "Dump Table");
}

RM_STATUS Dump_HbaMemDump(int board, FILE* records, const uint32_t* table)
{
    constexpr uint32_t BAD_ADDRESS = 0x3E0000;
    RM_STATUS status = RM_STATUS_OK;
    for (Entry entry{}; !(entry = {.first = *table}).isLast(); table += entry.words()) {
        if (!entry.hasRegion())
            continue;
        uint32_t address = table[1];
        trace(TRACE_DUMP, "\nDump Table Entry: w0=%08x, w1=%08x", entry.first, address);
        if (address == BAD_ADDRESS) {
            trace(TRACE_DUMP, "\n  Skipping bad address...");
            continue;
        }
        if (const RM_STATUS failed = resolve(board, address))
            return failed;
        const uint32_t size = entry.regionSize();
        const DumpBuffer region = allocateDumpBuffer(size);
        if (!region)
            return RM_STATUS_ERROR_MEMORY;
        const auto write = entry.isArray() ? Dump_WritePortStructToDmpFile : Dump_WritePortBlockToDmpFile;
        status = readRegion(board, address, region.get(), size);
        if (status == RM_STATUS_OK)
            status = write(records, region.get(), size, loadLe<uint64_t>(table), 0);
    }
    return status;
}

RM_STATUS Dump_HbaDump(int board, FILE* text, FILE* records)
{
    if (Options.debugMode & DEBUG_NO_MEMORY_DUMP)
        return RM_STATUS_OK;
    uint32_t* table = nullptr;
    const RM_STATUS failed = Dump_ReadDumpTable(board, text, &table);
    const std::unique_ptr<uint32_t, FreeMemory> owner(table);
    if (failed)
        return failed;
    return records ? Dump_HbaMemDump(board, records, table) : RM_STATUS_ERROR;
}
