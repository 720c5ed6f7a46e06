#include "simulation/driverlibrary/mailbox/Memory.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <vector>

#include "common/Bytes.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/DumpContents.h"
#include "simulation/driverlibrary/mailbox/Flash.h"

namespace sim {
namespace {

// Addresses in the memory of the adapter.
constexpr uint32_t SELF_TEST_RESULT = 164;
constexpr uint32_t SRAM_SIZE = 0x788;                         // the word at this address contains the size of the SRAM
constexpr uint32_t RAM_LIST = 0x794, FLASH_LIST = 0x79C;      // the heads of the two load lists, see LoadList
constexpr uint32_t RAM_NODES = 0xA000, FLASH_NODES = 0x8000;  // the first nodes of these lists
constexpr uint32_t RAM_PROGRAMS = 0x400000;                   // the first program in the RAM

constexpr uint32_t NODE_SPACING = 0x40;        // distance between the addresses of two nodes
constexpr uint32_t PROGRAM_SPACING = 0x10000;  // distance between the addresses of two programs
constexpr uint64_t DEFAULT_SRAM_SIZE = 0x3FFFC;

// Addresses of the flash in the memory of the adapter. The setting "flash-layout" (0 or 1) selects one of two layouts.
struct FlashLayout {
    uint32_t firstProgram;
    uint32_t firstRegion;
};
constexpr FlashLayout LAYOUTS[] = {{0x120000, 0x70000}, {0x140004, 0x1E0000}};

// Returns where the programs and the configuration regions begin in the flash.
const FlashLayout& getFlashLayout(const Port& port)
{
    return LAYOUTS[port.getNumericSetting("flash-layout") % std::size(LAYOUTS)];
}

using MemoryWords = std::map<uint32_t, uint32_t>;  // the key is the address; missing words are 0

// Stores the description of a program. The first character of each word is in its highest byte.
void putProgramDescription(MemoryWords& words, uint32_t address, const char (&text)[sizeof Program::description])
{
    for (uint32_t i = 0; i < sizeof text; i += 4)
        words[address + i] = loadBe<uint32_t>(text + i);
}

// A program consists of a header and a body. The body contains a description, such as "SLI-1 Overlay", and a pointer by
// which other programs find the description.
constexpr uint32_t HEADER_SIZE = 48;
constexpr uint32_t DESCRIPTION_OFFSET = 32;  // offset of the description in the body

// Returns the offset in the body at which the pointer to the description is stored.
uint32_t descriptionPointerOffset(const Program& program)
{
    constexpr uint32_t SECOND_WORD = 4, THIRD_WORD = 8;
    return program.id.type() == ProgramType::Test ? SECOND_WORD : THIRD_WORD;
}

// Writes the header and the body of a program in the flash.
void writeProgramToFlash(MemoryWords& words, uint32_t address, const Program& program)
{
    constexpr uint32_t LINK_ADDRESS = 0x20000;  // the pointers in a program are valid if its body is at this address
    constexpr uint32_t ID = 4, LINK_ADDRESS_AT = 28;  // offsets in the header
    words[address] = program.size;
    words[address + ID] = program.id.first;
    words[address + ID + 4] = program.id.second;
    words[address + LINK_ADDRESS_AT] = LINK_ADDRESS;
    const uint32_t body = address + HEADER_SIZE;
    // The pointer contains the address that the description has after the body was copied to LINK_ADDRESS.
    words[body + descriptionPointerOffset(program)] = LINK_ADDRESS + DESCRIPTION_OFFSET;
    putProgramDescription(words, body + DESCRIPTION_OFFSET, program.description);
}

// Writes the body of a program in the RAM. Programs in the RAM have no header.
void writeProgramToRam(MemoryWords& words, uint32_t address, const Program& program)
{
    words[address + descriptionPointerOffset(program)] = address + DESCRIPTION_OFFSET;
    putProgramDescription(words, address + DESCRIPTION_OFFSET, program.description);
}

// A linked list of programs. Each node contains the address of a program, and the last node points to the head of the
// list. There is one list for the flash, and one for the RAM.
struct LoadList {
    uint32_t headAddress;  // the word at this address points to the first node
    uint32_t firstNodeAddress;
    uint32_t firstProgramAddress;
    uint32_t idOffset;  // offset of the program's id in a node, which is different for the two lists
    void (*putProgram)(MemoryWords& words, uint32_t address, const Program& program);
};

// Writes the nodes of a load list, and the programs to which they refer.
void putLoadList(MemoryWords& words, const LoadList& list, const std::vector<Program>& programs)
{
    constexpr uint32_t PROGRAM_ADDRESS = 8, PROGRAM_SIZE = 12;  // offsets in a node
    uint32_t previousNode = list.headAddress;
    for (uint32_t i = 0; i < programs.size(); ++i) {
        const uint32_t node = list.firstNodeAddress + i * NODE_SPACING;
        const uint32_t address = list.firstProgramAddress + i * PROGRAM_SPACING;
        words[previousNode] = node;
        words[node + PROGRAM_ADDRESS] = address;
        words[node + PROGRAM_SIZE] = programs[i].size;
        words[node + list.idOffset] = programs[i].id.first;
        words[node + list.idOffset + 4] = programs[i].id.second;
        list.putProgram(words, address, programs[i]);
        previousNode = node;
    }
    // The last node points to the head of the list.
    words[previousNode] = list.headAddress;
}

// Returns the simulated words of the adapter's memory: the load lists of the programs in the flash and in the RAM, the
// result of the self test, and the size of the SRAM.
MemoryWords createMemoryWithPrograms(const Port& port)
{
    MemoryWords words;
    words[SELF_TEST_RESULT] = static_cast<uint32_t>(port.getNumericSetting("self-test"));
    words[SRAM_SIZE] = static_cast<uint32_t>(port.getNumericSetting("sram-size", DEFAULT_SRAM_SIZE));

    const Programs& flash = getFlashPrograms(port);
    const std::vector<Program> stored(flash.list, flash.list + flash.count);
    const LoadedPrograms loaded = getRunningPrograms(port);
    const std::vector<Program> running(loaded.programs, loaded.programs + loaded.count);
    words[KERNEL_ID_AT] = loaded.kernel;
    constexpr uint32_t FLASH_ID_OFFSET = 16, RAM_ID_OFFSET = 28;
    putLoadList(words,
                {.headAddress = FLASH_LIST,
                 .firstNodeAddress = FLASH_NODES,
                 .firstProgramAddress = getFlashLayout(port).firstProgram,
                 .idOffset = FLASH_ID_OFFSET,
                 .putProgram = writeProgramToFlash},
                stored);
    putLoadList(words,
                {.headAddress = RAM_LIST,
                 .firstNodeAddress = RAM_NODES,
                 .firstProgramAddress = RAM_PROGRAMS,
                 .idOffset = RAM_ID_OFFSET,
                 .putProgram = writeProgramToRam},
                running);
    return words;
}

// `to` contains the bytes that were read from `address`. Overwrites those for which a test has written blobs, see
// Memory.h.
void overwriteMemoryWithTestData(const Port& port, uint64_t address, uint8_t* to, size_t size)
{
    const std::string prefix = "memory/";
    for (const std::string& name : port.listBlobs(prefix)) {
        const uint64_t blobAddress = strtoul(name.c_str() + prefix.size(), nullptr, 16);
        const uint64_t begin = std::max(blobAddress, address), end = address + size;
        if (begin < end)
            port.readBlobAt(name, begin - blobAddress, to + (begin - address), end - begin);
    }
}

}  // namespace

// The content of the memory comes from three places: createMemoryWithPrograms() returns the lists of programs,
// readAdapterMemoryWord() returns all other words, and a test can replace any part by a blob.
void readMemory(const Port& port, uint32_t address, void* to, size_t size)
{
    const MemoryWords words = createMemoryWithPrograms(port);
    auto* bytes = static_cast<uint8_t*>(to);
    for (size_t i = 0; i < size; ++i) {
        const uint32_t byteAddress = address + static_cast<uint32_t>(i);
        const uint32_t byteInWord = byteAddress % 4, wordAddress = byteAddress - byteInWord;
        const auto word = words.find(wordAddress);
        const uint32_t value = word == words.end() ? readAdapterMemoryWord(port, wordAddress) : word->second;
        bytes[i] = static_cast<uint8_t>(value >> 8 * byteInWord);
    }
    overwriteMemoryWithTestData(port, address, bytes, size);
}

uint32_t getFirstConfigRegionAddress(const Port& port)
{
    return getFlashLayout(port).firstRegion;
}

}  // namespace sim

using namespace sim;

int ReadMem(int board, void* buffer, uint32_t offset, uint32_t length)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        if (!buffer)
            return KDL_FAILED;
        readMemory(port, offset, buffer, length);
        return KDL_OK;
    });
}
