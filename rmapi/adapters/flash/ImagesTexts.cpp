// What users read of a program: its type, its version, its description.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/Images.h"

static bool isUnused(uint32_t id)
{
    return id == 0 || id == 0xFFFFFFFF;
}

int GetProgramTypeString(const uint32_t* id, char* out)
{
    constexpr const char* TYPES[] = {
        "Test Program",
        "Utility Program",
        "Functional Firmware",
        "Boot Bios Firmware ",
        "Configuration Data",
        "Sequencer Code",
        "SLI-1 Overlay",
        "SLI-2 Overlay",
        "Gasket",
        "Hardware Image",
        "Unknown",
        "SLI-3 Overlay",
        "Unused Space",
    };
    const uint32_t type = *id >> 24, flavour = *id >> 8 & 0xF;
    if (isUnused(*id))
        strcpy(out, TYPES[PROGRAM_UNUSED]);
    else if (type >= std::size(TYPES))
        strcpy(out, "Unknown Program Type");
    else if (type == PROGRAM_BOOT_BIOS && flavour == 2)
        strcpy(out, "Fcode Firmware ");
    else if (type == PROGRAM_BOOT_BIOS && flavour == 3)
        strcpy(out, "Universal Firmware ");
    else
        strcpy(out, TYPES[type]);
    return 0;
}

// ---- versions

// As in 2.11a1; the last kind without a number is a final release and shows neither.
static void writeVersion(uint32_t id, const char* kinds, char* out)
{
    const uint32_t kind = id >> 4 & 3, release = id & 0xF;
    out += sprintf(out, "%d.%d%d", id >> 12 & 0xF, id >> 8 & 0xF, id >> 6 & 3);
    if (kind != 3 || release != 0)
        sprintf(out, "%c%d", kinds[kind], release);
}

int GetVersionString(const uint8_t* revision, char* out)
{
    writeVersion(loadLe<uint32_t>(revision), "nabx", out);
    return 0;
}

void ShowEncodedRevHelper(const uint32_t* id, char* out)
{
    writeVersion(*id, "nabx", out);
}

void ShowEncodedRev(const uint32_t* id, char* out, int)
{
    constexpr uint32_t DIGITS = 0xFFC0;
    if (id && (*id >> 24 != PROGRAM_TEST || (*id & DIGITS)))
        ShowEncodedRevHelper(id, out);
}

void show_encoded_rev1(const uint8_t* id, char* out)
{
    // By bits 3 to 7 of the id's family byte: the family's letter and those of its kinds 1 to 7.
    constexpr struct {
        char family;
        const char* kinds;
    } LETTERS[32] = {
        {'F', "B      "}, {},
        {'S', "BOCREP "}, {'Y', "BOCLEPU"},
        {'D', "BOCREP "}, {'O', "BOCLEPU"},
        {'Q', "BOC EP "}, {},
        {'C', "BOCREP "}, {'P', "BOCLEPU"},
        {'R', "BOC EP "}, {'A', "BO    U"},
        {'H', "BOCREPU"}, {},
        {'L', "BOC EPU"}, {'U', "BOCLEPU"},
        {'T', "BOC EPU"}, {},
        {'M', "BOC EPU"}, {},
        {'V', "BOC EPU"}, {'I', "BOCLEPU"},
        {'E', "BOC EPU"}, {},
        {'B', "BOCLEPU"}, {},
        {'J', "BOC EPU"}, {},
        {'Z', "BOCLEPU"}, {},
        {'W', "BOC EPU"}, {},
    };
    constexpr uint8_t SPECIAL = 0x80;
    const uint32_t word = loadLe<uint32_t>(id);
    const uint8_t family = static_cast<uint8_t>(word >> 16), kind = family & 7;
    const auto& letters = LETTERS[family >> 3];
    char prefix[] = "XX";
    if (family == SPECIAL) {
        memcpy(prefix, "PB", 2);
    } else if (letters.family && kind && letters.kinds[kind - 1] != ' ') {
        prefix[0] = letters.family;
        prefix[1] = letters.kinds[kind - 1];
    }
    memcpy(out, prefix, 2);
    writeVersion(word, "NABX", out + 2);
}

// ---- the description that a program in an adapter carries

static int readWord(int board, uint64_t address, uint32_t& word)
{
    return DumpMemory(board, &word, static_cast<uint32_t>(address), 1);
}

// Keeps the text up to its end or a new line; nothing of one that does not end.
static void describe(LoadListEntry* entry, const char (&text)[24])
{
    const char* end = std::find_if(text, std::end(text), [](char c) { return c == '\0' || c == '\n'; });
    copyText(entry->description, end == std::end(text) ? "" : std::string_view(text, static_cast<size_t>(end - text)));
}

int GetProgramDescription(int board, short fromFlash, LoadListEntry* entry)
{
    constexpr int LEADS_OUT = -1;
    constexpr uint32_t FLAGS = 12, LINK_ADDRESS = 28;  // of the header before a program in flash
    constexpr uint32_t EXTENDED_HEADER = 0x08;
    const uint8_t type = entry->id.type();
    const bool unused = isUnused(entry->id.words[0]);
    if (unused || type > PROGRAM_SLI3) {
        copyText(entry->description, unused ? "<Available>" : "<Unknown>");
        return 0;
    }

    // The program lies from address to end; its body follows the header, which only flash has.
    const uint64_t address = entry->words[2], end = address + entry->words[3];
    uint64_t body = address;
    if (fromFlash == 1) {
        uint32_t flags = 0;
        if (const int failed = readWord(board, address + FLAGS, flags))
            return failed;
        body += flags & EXTENDED_HEADER ? 100 : sizeof(Image_header);
    }

    const uint64_t pointerPlace = body + (type == PROGRAM_TEST ? 4 : 8);
    if (pointerPlace > end)
        return LEADS_OUT;
    uint32_t pointer = 0;
    if (const int failed = readWord(board, pointerPlace, pointer))
        return failed;
    pointer &= ~3u;
    uint64_t textPlace = pointer;
    if (fromFlash == 1) {
        uint32_t linkAddress = 0;
        if (const int failed = readWord(board, address + LINK_ADDRESS, linkAddress))
            return failed;
        if (pointer < linkAddress)
            return LEADS_OUT;
        textPlace = body + pointer - linkAddress;
    }

    char text[sizeof entry->description] = {};
    if (type == PROGRAM_BOOT_BIOS) {
        show_encoded_rev1(reinterpret_cast<const uint8_t*>(&entry->id), text);
    } else {
        if (textPlace > end)
            return LEADS_OUT;
        uint32_t words[sizeof text / 4];
        if (const int failed = DumpMemory(board, words, static_cast<uint32_t>(textPlace), std::size(words)))
            return failed;
        // The first character stands in the highest byte of a word.
        SwapDataBlock(text, words, sizeof text);
    }
    describe(entry, text);
    return 0;
}
