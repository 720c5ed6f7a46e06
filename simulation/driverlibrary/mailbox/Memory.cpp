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

// The two ways in which flash is laid out.
struct FlashLayout {
    uint32_t firstProgram;
    uint32_t regions;
};
constexpr FlashLayout LAYOUTS[] = {{0x120000, 0x70000}, {0x140004, 0x1E0000}};

const FlashLayout& layoutOf(const Port& port)
{
    return LAYOUTS[port.settingNumber("flash-layout") % std::size(LAYOUTS)];
}

using Words = std::map<uint32_t, uint32_t>;  // by address; what is not there is zero

// A text as the firmware keeps it: the first character in the highest byte of a word.
void putText(Words& words, uint32_t address, const char (&text)[24])
{
    for (uint32_t i = 0; i < sizeof text; i += 4)
        words[address + i] = loadBe<uint32_t>(text + i);
}

constexpr uint32_t HEADER_SIZE = 48;
constexpr uint32_t TEXT_OFFSET = 32;  // in the body

uint32_t textPointerOffset(const Program& program)
{
    return program.id.type() == ProgramType::Test ? 4 : 8;
}

// Header, pointer to the description, description.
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

// In RAM lies only the body.
void putRamProgram(Words& words, uint32_t address, const Program& program)
{
    words[address + textPointerOffset(program)] = address + TEXT_OFFSET;
    putText(words, address + TEXT_OFFSET, program.text);
}

// A chain of nodes, whose last one points back at the head.
struct Chain {
    uint32_t head;
    uint32_t nodes;
    uint32_t programs;
    uint32_t idOffset;
    void (*put)(Words& words, uint32_t address, const Program& program);
};

void putChain(Words& words, const Chain& chain, const std::vector<Program>& programs)
{
    uint32_t link = chain.head;
    for (uint32_t i = 0; i < programs.size(); ++i) {
        const uint32_t node = chain.nodes + i * NODE_SIZE;
        const uint32_t address = chain.programs + i * PROGRAM_SPACING;
        words[link] = node;
        words[node + 8] = address;
        words[node + 12] = programs[i].size;
        words[node + chain.idOffset] = programs[i].id.first;
        words[node + chain.idOffset + 4] = programs[i].id.second;
        chain.put(words, address, programs[i]);
        link = node;
    }
    words[link] = chain.head;
}

Words layOut(const Port& port)
{
    Words words;
    words[SELF_TEST_RESULT] = static_cast<uint32_t>(port.settingNumber("self-test"));
    words[SRAM_SIZE] = static_cast<uint32_t>(port.settingNumber("sram-size", DEFAULT_SRAM_SIZE));

    const Programs& programs = programsOf(port);
    const std::vector<Program> all(programs.list, programs.list + programs.count);
    const LoadedPrograms loaded = loadedProgramsOf(port);
    const std::vector<Program> running(loaded.programs, loaded.programs + loaded.count);
    words[KERNEL_ID_AT] = loaded.kernel;
    putChain(words, {FLASH_LIST, FLASH_NODES, layoutOf(port).firstProgram, 16, putFlashProgram}, all);
    putChain(words, {RAM_LIST, RAM_NODES, RAM_PROGRAMS, 28, putRamProgram}, running);
    return words;
}

// Only what is asked for is read of them, however large they are.
void layOverTestWords(const Port& port, uint64_t address, uint8_t* to, size_t size)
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
    const Words words = layOut(port);
    auto* bytes = static_cast<uint8_t*>(to);
    for (size_t i = 0; i < size; ++i) {
        const uint32_t place = address + static_cast<uint32_t>(i);
        const auto word = words.find(place & ~3u);
        const uint32_t value = word == words.end() ? readDumpWord(port, place & ~3u) : word->second;
        bytes[i] = static_cast<uint8_t>(value >> place % 4 * 8);
    }
    layOverTestWords(port, address, bytes, size);
}

uint32_t regionBase(const Port& port)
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
