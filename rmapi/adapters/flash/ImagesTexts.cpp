// Texts about a program for users: its type, its version and its description.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/Images.h"

static bool isUnusedProgramId(uint32_t id)
{
    return id == 0 || id == 0xFFFFFFFF;
}

int GetProgramTypeString(const uint32_t* id, char* out)
{
    // Programs that use the library also receive the blanks at the end of some texts. So these blanks must not change.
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
    enum { FCODE = 2, UNIVERSAL = 3 };
    const uint32_t type = *id >> 24, bootCodeType = *id >> 8 & 0xF;
    if (isUnusedProgramId(*id))
        strcpy(out, TYPES[PROGRAM_UNUSED]);
    else if (type >= std::size(TYPES))
        strcpy(out, "Unknown Program Type");
    else if (type == PROGRAM_BOOT_BIOS && bootCodeType == FCODE)
        strcpy(out, "Fcode Firmware ");
    else if (type == PROGRAM_BOOT_BIOS && bootCodeType == UNIVERSAL)
        strcpy(out, "Universal Firmware ");
    else
        strcpy(out, TYPES[type]);
    return 0;
}

// ---- Versions

// The letters for the four kinds of release. The index is the kind, as the program id contains it.
static constexpr char RELEASE_LETTERS[] = "nabx", CAPITAL_RELEASE_LETTERS[] = "NABX";

// Writes a version such as "2.11a1", where "a1" is the kind and the number of the release. For a final release (last
// kind, number 0), they are omitted.
static void formatProgramVersion(uint32_t id, const char* releaseLetters, char* out)
{
    const uint32_t kind = id >> 4 & 3, release = id & 0xF;
    out += sprintf(out, "%d.%d%d", id >> 12 & 0xF, id >> 8 & 0xF, id >> 6 & 3);
    constexpr uint32_t LAST_KIND = 3;
    if (kind != LAST_KIND || release != 0)
        sprintf(out, "%c%d", releaseLetters[kind], release);
}

// Writes the version of a program to the buffer, for example "2.11a1".
int GetVersionString(const uint8_t* revision, char* out)
{
    formatProgramVersion(loadLe<uint32_t>(revision), RELEASE_LETTERS, out);
    return 0;
}

// Writes the version of a program to the buffer, for example "2.11a1".
void ShowEncodedRevHelper(const uint32_t* id, char* out)
{
    formatProgramVersion(*id, RELEASE_LETTERS, out);
}

// Writes the version of a program to the buffer, for example "2.11a1". Writes nothing if the id contains no version.
void ShowEncodedRev(const uint32_t* id, char* out, int)
{
    constexpr uint32_t DIGITS = 0xFFC0;
    // The id of a test program contains a version only if one of these bits is set.
    if (id && (*id >> 24 != PROGRAM_TEST || (*id & DIGITS)))
        ShowEncodedRevHelper(id, out);
}

// Writes a letter for the family of a program, a letter for its kind, and its version, for example "SB2.11A1".
void show_encoded_rev1(const uint8_t* id, char* out)
{
    // Each row contains the letter of a family, and the letters for the kinds 1 to 7. A blank means that this kind does
    // not exist.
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
    constexpr uint8_t PB = 0x80;                 // has the letters "PB"; not in the table, because its kind is 0
    const uint32_t word = loadLe<uint32_t>(id);  // type (8 bits), family (5 bits), kind (3 bits), version (16 bits)
    const uint8_t familyAndKind = static_cast<uint8_t>(word >> 16), kind = familyAndKind & 7;
    const auto& letters = LETTERS[familyAndKind >> 3];
    const bool isInTable = letters.family && kind && letters.kinds[kind - 1] != ' ';
    char prefix[] = "XX";  // for an unknown family or kind
    if (familyAndKind == PB) {
        memcpy(prefix, "PB", 2);
    } else if (isInTable) {
        prefix[0] = letters.family;
        prefix[1] = letters.kinds[kind - 1];
    }
    memcpy(out, prefix, 2);
    formatProgramVersion(word, CAPITAL_RELEASE_LETTERS, out + 2);
}

// ---- The description of a program in the memory of an adapter

// Reads a word of the adapter's memory. Addresses have 32 bits, but callers calculate them with 64 bits to notice an
// overflow.
static int readMemoryWord(int board, uint64_t address, uint32_t& word)
{
    return DumpMemory(board, &word, static_cast<uint32_t>(address), 1);
}

// Stores the text up to the terminating zero or a new line. If the text contains neither, stores an empty description.
static void setDescription(LoadListEntry* entry, const char (&text)[24])
{
    const char* end = std::find_if(text, std::end(text), [](char c) { return c == '\0' || c == '\n'; });
    copyText(entry->description, end == std::end(text) ? "" : std::string_view(text, static_cast<size_t>(end - text)));
}

static constexpr int INVALID_POINTER = -1;

// Indexes in LoadListEntry::words: the address of the program in the adapter's memory, and its length.
static constexpr size_t ADDRESS_WORD = 2, LENGTH_WORD = 3;

// Returns the address of the first byte after a program.
static uint64_t getEndOfProgram(const LoadListEntry& entry)
{
    return uint64_t{entry.words[ADDRESS_WORD]} + entry.words[LENGTH_WORD];
}

// Finds the address of a program's description in the adapter's memory. The description is a text in the body of the
// program. Returns 0, INVALID_POINTER, or a failure of DumpMemory().
static int findProgramDescriptionAddress(int board, bool isInFlash, const LoadListEntry& entry, uint64_t& textAddress)
{
    constexpr uint32_t FLAGS_OFFSET = 12, LINK_ADDRESS_OFFSET = 28;  // in the header, which only programs in flash have
    constexpr uint32_t HAS_EXTENDED_HEADER = 0x08;                   // one of the flags
    constexpr uint32_t EXTENDED_HEADER_SIZE = 100;
    // In flash, the program begins with a header, and its body follows. In RAM, there is only the body.
    const uint64_t program = entry.words[ADDRESS_WORD];
    uint64_t body = program;
    if (isInFlash) {
        uint32_t flags = 0;
        if (const int failed = readMemoryWord(board, program + FLAGS_OFFSET, flags))
            return failed;
        body += flags & HAS_EXTENDED_HEADER ? EXTENDED_HEADER_SIZE : sizeof(Image_header);
    }

    // The body contains a pointer to the description.
    const uint64_t pointerOffset = entry.id.type() == PROGRAM_TEST ? 4 : 8;
    const uint64_t pointerAddress = body + pointerOffset;
    if (pointerAddress > getEndOfProgram(entry))
        return INVALID_POINTER;
    uint32_t pointer = 0;
    if (const int failed = readMemoryWord(board, pointerAddress, pointer))
        return failed;
    pointer &= ~3u;  // round down to the start of a 32-bit word, because the memory can only be read in whole words
    textAddress = pointer;
    if (!isInFlash)
        return 0;

    // The pointer is an address in RAM. It is correct only if the body is at its link address. In flash, the
    // description has the same distance from the start of the body.
    uint32_t linkAddress = 0;
    if (const int failed = readMemoryWord(board, program + LINK_ADDRESS_OFFSET, linkAddress))
        return failed;
    if (pointer < linkAddress)
        return INVALID_POINTER;
    textAddress = body + pointer - linkAddress;
    return 0;
}

int GetProgramDescription(int board, short fromFlash, LoadListEntry* entry)
{
    const uint8_t type = entry->id.type();
    const bool unused = isUnusedProgramId(entry->id.words[0]);
    if (unused || type > PROGRAM_SLI3) {
        copyText(entry->description, unused ? "<Available>" : "<Unknown>");
        return 0;
    }
    // A boot BIOS must also have a valid address, although it does not need the text: its description is its version.
    const bool isInFlash = fromFlash == 1;  // any other value means that the program is in RAM
    uint64_t textAddress = 0;
    if (const int failed = findProgramDescriptionAddress(board, isInFlash, *entry, textAddress))
        return failed;

    char text[sizeof entry->description] = {};
    if (type == PROGRAM_BOOT_BIOS) {
        show_encoded_rev1(reinterpret_cast<const uint8_t*>(&entry->id), text);
    } else {
        if (textAddress > getEndOfProgram(*entry))
            return INVALID_POINTER;
        uint32_t words[sizeof text / 4];
        if (const int failed = DumpMemory(board, words, static_cast<uint32_t>(textAddress), std::size(words)))
            return failed;
        // The adapter stores the first of four characters in the highest byte of a word.
        SwapDataBlock(text, words, sizeof text);
    }
    setDescription(entry, text);  // only the first line
    return 0;
}
