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

// Addresses in the adapter's memory.
constexpr uint32_t SELF_TEST_RESULT = 164;
constexpr uint32_t SRAM_SIZE = 0x788;
constexpr uint32_t RAM_LIST = 0x794;
constexpr uint32_t FLASH_LIST = 0x79C;
constexpr uint64_t DEFAULT_SRAM_SIZE = 0x3FFFC;

constexpr uint32_t FLASH_NODES = 0x8000;
constexpr uint32_t RAM_NODES = 0xA000;
constexpr uint32_t NODE_SIZE = 0x40;
constexpr uint32_t RAM_PROGRAMS = 0x400000;
constexpr uint32_t PROGRAM_SPACING = 0x10000;

// Addresses in flash. The setting "flash-layout" selects one of two layouts.
struct FlashLayout {
    uint32_t firstProgram;
    uint32_t regions;
};
constexpr FlashLayout LAYOUTS[] = {{0x120000, 0x70000}, {0x140004, 0x1E0000}};

const FlashLayout& layoutOf(const Port& port)
{
    return LAYOUTS[port.settingNumber("flash-layout") % std::size(LAYOUTS)];
}

using Words = std::map<uint32_t, uint32_t>;  // words by address; missing words are 0

// Stores a text. The first character is in the highest byte of its word, as in the real firmware.
void putText(Words& words, uint32_t address, const char (&text)[24])
{
    for (uint32_t i = 0; i < sizeof text; i += 4)
        words[address + i] = loadBe<uint32_t>(text + i);
}

constexpr uint32_t HEADER_SIZE = 48;
constexpr uint32_t TEXT_OFFSET = 32;  // of the program's description, in the body

// Returns where the body of a program holds the address of the description.
uint32_t textPointerOffset(const Program& program)
{
    return program.id.type() == ProgramType::Test ? 4 : 8;
}

// Stores the header and the body of a program in flash.
void putFlashProgram(Words& words, uint32_t address, const Program& program)
{
    constexpr uint32_t LINK_ADDRESS = 0x20000;
    words[address] = program.size;
    words[address + 4] = program.id.first;
    words[address + 8] = program.id.second;
    words[address + 28] = LINK_ADDRESS;
    const uint32_t body = address + HEADER_SIZE;
    words[body + textPointerOffset(program)] = LINK_ADDRESS + TEXT_OFFSET;
    putText(words, body + TEXT_OFFSET, program.text);
}

// Stores the body of a program in RAM. The header is only in flash.
void putRamProgram(Words& words, uint32_t address, const Program& program)
{
    words[address + textPointerOffset(program)] = address + TEXT_OFFSET;
    putText(words, address + TEXT_OFFSET, program.text);
}

// A load list: linked nodes, each of which points at a program. The last node points back at the head.
struct LoadList {
    uint32_t head;
    uint32_t nodes;     // address of the first node
    uint32_t programs;  // address of the first program
    uint32_t idOffset;  // of the program's id, in a node
    void (*put)(Words& words, uint32_t address, const Program& program);
};

void putLoadList(Words& words, const LoadList& list, const std::vector<Program>& programs)
{
    uint32_t link = list.head;
    for (uint32_t i = 0; i < programs.size(); ++i) {
        const uint32_t node = list.nodes + i * NODE_SIZE;
        const uint32_t address = list.programs + i * PROGRAM_SPACING;
        words[link] = node;
        words[node + 8] = address;
        words[node + 12] = programs[i].size;
        words[node + list.idOffset] = programs[i].id.first;
        words[node + list.idOffset + 4] = programs[i].id.second;
        list.put(words, address, programs[i]);
        link = node;
    }
    words[link] = list.head;
}

Words buildMemory(const Port& port)
{
    Words words;
    words[SELF_TEST_RESULT] = static_cast<uint32_t>(port.settingNumber("self-test"));
    words[SRAM_SIZE] = static_cast<uint32_t>(port.settingNumber("sram-size", DEFAULT_SRAM_SIZE));

    const Programs& programs = programsOf(port);
    const std::vector<Program> all(programs.list, programs.list + programs.count);
    const LoadedPrograms loaded = loadedProgramsOf(port);
    const std::vector<Program> running(loaded.programs, loaded.programs + loaded.count);
    words[KERNEL_ID_AT] = loaded.kernel;
    putLoadList(words, {FLASH_LIST, FLASH_NODES, layoutOf(port).firstProgram, 16, putFlashProgram}, all);
    putLoadList(words, {RAM_LIST, RAM_NODES, RAM_PROGRAMS, 28, putRamProgram}, running);
    return words;
}

// Replaces the bytes for which a test has written blobs (see Memory.h).
void applyTestBlobs(const Port& port, uint64_t address, uint8_t* to, size_t size)
{
    const std::string prefix = "memory/";
    for (const std::string& name : port.listBlobs(prefix)) {
        const uint64_t begin = strtoul(name.c_str() + prefix.size(), nullptr, 16), from = std::max(begin, address);
        if (from < address + size)
            port.readBlobAt(name, from - begin, to + (from - address), address + size - from);
    }
}

}  // namespace

void readMemory(const Port& port, uint32_t address, void* to, size_t size)
{
    const Words words = buildMemory(port);
    auto* bytes = static_cast<uint8_t*>(to);
    for (size_t i = 0; i < size; ++i) {
        const uint32_t byteAddress = address + static_cast<uint32_t>(i);
        const auto word = words.find(byteAddress & ~3u);
        const uint32_t value = word == words.end() ? readDumpWord(port, byteAddress & ~3u) : word->second;
        bytes[i] = static_cast<uint8_t>(value >> byteAddress % 4 * 8);
    }
    applyTestBlobs(port, address, bytes, size);
}

uint32_t firstRegionAddressOf(const Port& port)
{
    return layoutOf(port).regions;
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
