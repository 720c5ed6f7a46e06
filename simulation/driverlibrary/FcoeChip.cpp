// The commands of the converged FCoE chip: little-endian words, the first of which is the code, or the status.
#include "simulation/adapters/FcoeChip.h"

#include <map>
#include <span>

#include "common/Bytes.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/adapters/Restart.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/mailbox/Transceiver.h"

namespace sim {
namespace {

enum ChipStatus : uint32_t { DONE, UNKNOWN_COMMAND, BAD_LENGTH, BAD_VALUE, WRONG_MODE, NO_ROOM, NO_MODULE };

constexpr uint32_t FIRST_VERSION = 0x04016102, GOLDEN_VERSION = 0x6E010005;

struct Exchange {
    Port& port;  // through which it came: settings that name no channel are those of this port
    const Port& adapter;
    FcoeChip& chip;
    std::span<const uint8_t> command;
    size_t room;
    std::vector<uint8_t> response = {0, 0, 0, 0};

    uint32_t word(size_t index) const { return loadLe<uint32_t>(&command[4 * index]); }
    ChipChannel& ownChannel() const { return chip.channels[port->portNumber & 1]; }
    bool isDamaged(const char* what) const { return adapter.setting("fcoe-chip.damage") == what; }

    void addBytes(const void* from, size_t size)
    {
        std::copy_n(static_cast<const uint8_t*>(from), size, std::back_inserter(response));
    }
    template <typename Number = uint32_t>
    ChipStatus add(std::initializer_list<std::type_identity_t<Number>> numbers)
    {
        addBytes(numbers.begin(), numbers.size() * sizeof(Number));
        return DONE;
    }
    void addText(std::string text, size_t width)
    {
        text.resize(width, !text.empty() && isDamaged("texts") ? '+' : '\0');
        addBytes(text.data(), width);
    }
};

ChipStatus set(uint32_t& setting, uint32_t value)
{
    setting = value;
    return DONE;
}

// ---- Images and modes

uint32_t versionOf(const Exchange& x)
{
    if (x.chip.runsGoldenImage)
        return GOLDEN_VERSION;
    return x.chip.runningVersion ? x.chip.runningVersion
                                 : uint32_t(x.adapter.settingNumber("fcoe-chip.version", FIRST_VERSION));
}

ChipStatus download(Exchange& x)
{
    constexpr size_t FILE_WORD = 3, SMALLEST = 48, TRAILER_WORDS = 4;
    if (!x.chip.isInMaintenance && !x.chip.runsGoldenImage)
        return WRONG_MODE;
    const size_t length = x.word(1), end = x.command.size() / 4;
    if (length != x.command.size() - 4 * FILE_WORD || length < SMALLEST)
        return BAD_LENGTH;
    uint32_t sum = 0;
    for (size_t index = FILE_WORD; index < end - TRAILER_WORDS; ++index)
        sum ^= x.word(index);
    if (sum != x.word(end - 1) || x.word(2) != x.word(end - 3))
        return BAD_VALUE;
    return set(x.chip.flashedVersion, x.word(end - 2));
}

ChipStatus reset(Exchange& x)
{
    if (x.word(1) > 1)
        return BAD_VALUE;
    x.chip.runsGoldenImage = x.word(1) == 1;
    x.chip.isInMaintenance = false;
    x.chip.runningVersion = x.chip.flashedVersion;
    ++x.chip.resets;
    if (!x.chip.runsGoldenImage)
        x.chip.silentUntilNs = steadyTimeNs() + x.adapter.settingNumber("fcoe-chip.silent-ms") * 1'000'000;
    return DONE;
}

ChipStatus setMode(Exchange& x)
{
    if (x.word(1) > 1)
        return BAD_VALUE;
    x.chip.isInMaintenance = x.word(1) == 1;
    return DONE;
}

ChipStatus tellInit(Exchange& x)
{
    constexpr uint32_t CREDIT = 16, FRAME_SIZE = 2112, OPERATIONAL = 0xABCD0001, FRU_VALID = 0x11;
    return x.add({CREDIT, FRAME_SIZE, versionOf(x), 0x50 + x.chip.resets, x.chip.isInMaintenance,
                  OPERATIONAL + x.chip.runsGoldenImage, FRU_VALID});
}

// ---- Memory, counters and the module

ChipStatus accessMemory(Exchange& x, bool writes)
{
    const size_t first = x.word(1) / 4, count = x.word(2);
    if (x.word(1) % 4 != 0 || first + count > std::size(x.chip.memory))
        return BAD_VALUE;
    if (x.command.size() != 4 * (3 + (writes ? count : 0)))
        return BAD_LENGTH;
    for (size_t i = 0; i < count; ++i)
        writes ? set(x.chip.memory[first + i], x.word(3 + i)) : x.add({x.chip.memory[first + i]});
    return DONE;
}

// A counter is 2^32 times its command, 1000 times its port or interface, and its place from 1.
ChipStatus tellCounters(Exchange& x, uint32_t sources, uint32_t count, uint32_t places)
{
    for (uint32_t place = 0; place < places; ++place)
        place < count ? x.add({1000 * x.word(1) + place + 1, x.word(0)}) : x.add({0, 0});
    return x.word(1) < sources ? DONE : BAD_VALUE;
}

ChipStatus tellModule(Exchange& x)
{
    for (const uint32_t address : {0xA0, 0xA2}) {
        std::vector<uint8_t> page;
        if (!readTransceiver(x.port, 0, address, page))
            return NO_MODULE;
        for (size_t i = 0; i < page.size(); i += 4)  // the chip does not turn words round, as the controller does
            x.add({loadBe<uint32_t>(&page[i])});
    }
    return DONE;
}

// ---- Logs

struct Log {
    uint16_t id, entries, entrySize;
    const char* name;
};
constexpr Log LOGS[] = {{11, 8, 32, "events"}, {12, 4, 20, "fcoe"}}, PANIC_LOG = {0, 6, 24, "panic"};
constexpr uint32_t LOG_INFO_SIZE = 28, LOG_NAME_WIDTH = 20, PANIC_HEAD_SIZE = 160;

uint64_t linesWritten(const Exchange& x)
{
    return x.adapter.settingNumber("fcoe-chip.log-lines", 5);
}

uint16_t headOf(const Exchange& x, const Log& log)
{
    return x.isDamaged("log-head") ? log.entries : uint16_t(linesWritten(x) % log.entries);
}

// Line n, from 0, reads "NAME n".
ChipStatus addEntries(Exchange& x, const Log& log)
{
    std::vector<std::string> texts(log.entries);
    for (uint64_t line = 0, lines = linesWritten(x); line < lines; ++line)
        texts[line % log.entries] = log.name + (" " + std::to_string(line));
    for (const std::string& text : texts)
        x.addText(text, log.entrySize);
    return DONE;
}

ChipStatus tellLogs(Exchange& x)
{
    x.add<uint16_t>({uint16_t(std::size(LOGS) + x.isDamaged("log-count")), 0});
    for (const Log& log : LOGS) {
        x.add<uint16_t>({log.id, log.entries, log.entrySize, 0});
        x.addText(log.name, LOG_NAME_WIDTH);
    }
    return DONE;
}

ChipStatus tellLog(Exchange& x)
{
    if (x.word(1) >= std::size(LOGS))
        return BAD_VALUE;
    x.add<uint16_t>({headOf(x, LOGS[x.word(1)]), 0});
    return addEntries(x, LOGS[x.word(1)]);
}

ChipStatus tellPanic(Exchange& x)
{
    x.add({0x77, x.chip.panics, 0x80001234, 0x1C, 0x1000FF03});
    for (uint32_t number = 0; number < 32; ++number)
        x.add({0xAA00 + number});
    x.add<uint16_t>(
        {1, uint16_t(PANIC_LOG.entries + x.isDamaged("panic-entries")), PANIC_LOG.entrySize, headOf(x, PANIC_LOG)});
    return addEntries(x, PANIC_LOG);
}

ChipStatus tellDiagnosticLog(Exchange& x)
{
    x.add({x.chip.diagnosticLoops});
    for (uint32_t place = 0; place < 512; ++place)
        x.add({0xD1A60000 + place});
    return DONE;
}

// ---- Settings. In force is what the switch has asked for, which is never what was configured.

ChipStatus tellConfiguration(Exchange& x)
{
    constexpr uint32_t FORMATS = 0x3;
    const auto& [first, second] = x.chip.channels;
    x.add({first.pauseType, second.pauseType, first.pausePriorities, second.pausePriorities, first.fcoePriority,
           second.fcoePriority, first.portType, second.portType});
    x.add({x.isDamaged("table-size") ? UINT32_MAX : uint32_t(std::size(LOGS)) * LOG_INFO_SIZE,
           x.isDamaged("panic-size") ? 2 : PANIC_HEAD_SIZE + PANIC_LOG.entries * PANIC_LOG.entrySize});
    return x.add({1, 0, 0x21, 0x22, 0x20, 0x40, 5, 6, 0x31, 0x32, x.chip.frameFormat, 0x41, FORMATS});
}

ChipStatus setPause(Exchange& x)
{
    set(x.ownChannel().pauseType, x.word(1));
    return set(x.ownChannel().pausePriorities, x.word(2));
}

ChipStatus setFru(Exchange& x)
{
    memcpy(x.chip.fru, &x.command[4], sizeof x.chip.fru);
    return DONE;
}

ChipStatus tellFru(Exchange& x)
{
    x.addBytes(x.chip.fru, sizeof x.chip.fru);
    return DONE;
}

ChipStatus setGroups(Exchange& x)
{
    if (x.word(1) != 3)
        return BAD_VALUE;
    memcpy(x.chip.priorityGroups, &x.command[8], sizeof x.chip.priorityGroups);
    return DONE;
}

ChipStatus tellGroups(Exchange& x)
{
    x.add({8, 1, 2});
    x.add<uint8_t>({0x18, 0xE7, 0, 0, 0, 0, 0, 0, 60, 40, 0, 0, 0, 0, 0, 0});
    x.add({3});
    x.addBytes(x.chip.priorityGroups, sizeof x.chip.priorityGroups);
    for (uint32_t priority = 0; priority < 8; ++priority)
        x.add({0x5A00 + 0x10 + priority});
    return DONE;
}

ChipStatus setFip(Exchange& x)
{
    if (x.word(2) > 1)
        return BAD_VALUE;
    ChipChannel& channel = x.chip.channels[x.word(2)];
    memcpy(channel.fip, &x.command[12], sizeof channel.fip);
    return set(channel.fipMode, x.word(1));
}

ChipStatus tellFip(Exchange& x)
{
    if (x.word(1) > 1)
        return BAD_VALUE;
    const ChipChannel& channel = x.chip.channels[x.word(1)];
    x.add({channel.fipMode});
    x.addBytes(channel.fip, sizeof channel.fip);
    return x.add<uint16_t>({0, 0, 0});
}

// As many as there is room for.
ChipStatus tellForwarders(Exchange& x)
{
    constexpr size_t HEAD_SIZE = 16, ENTRY_SIZE = 44;
    if (x.word(1) > 1 || x.room < HEAD_SIZE)
        return BAD_VALUE;
    const auto channel = uint8_t(x.word(1));
    const auto seen = uint32_t(std::max<uint64_t>(x.adapter.settingNumber("fcoe-chip.fcfs", 3), channel) - channel);
    const auto told = uint32_t(std::min<size_t>(seen, (x.room - HEAD_SIZE) / ENTRY_SIZE));
    x.add({told + (x.isDamaged("fcf-count") ? 1000 : 0), seen, 0x700u + channel});
    for (uint32_t place = 0; place < told; ++place) {
        const auto n = uint8_t(place);
        x.add({0xEEEEEEEE});
        x.add<uint8_t>({0x0E, 0xFC, 0x00, 0x10, channel, n, n, 0x01});
        x.add<uint8_t>({0x20, 1, 2, 3, 4, 5, channel, n, 0x10, 1, 2, 3, 4, 5, channel, n});
        x.add({0x0EFC00u + n, 8000u + n});
        x.add<uint8_t>({n, 0x02, n, 0x03, n, 0x04, n, 0x05});
    }
    return DONE;
}

// As much as the command names, whatever room the caller has told the library.
ChipStatus tellDcbxMode(Exchange& x)
{
    constexpr uint32_t MODE = 0x80000000, RUBBISH = 0xA5A5A5A5;
    x.room = x.word(2);
    return x.room == 12 ? x.add({MODE, RUBBISH}) : NO_ROOM;
}

// ---- All commands

enum Trait : unsigned {
    NAMES_ROOM = 1,         // in its word 2
    IS_SETTING = 2,         // while the port is not online, it takes maintenance mode
    SECOND_GENERATION = 4,  // of the firmware
    IS_LONGER = 8,          // data follow its words
};

struct Command {
    size_t words;
    unsigned traits;
    ChipStatus (*carryOut)(Exchange& x);
};

// clang-format off
const std::map<uint32_t, Command> COMMANDS = {
    {2,  {3,  IS_LONGER,  download}},
    {3,  {3,  0,          [](Exchange& x) { return accessMemory(x, false); }}},
    {4,  {3,  IS_LONGER,  [](Exchange& x) { return accessMemory(x, true); }}},
    {7,  {3,  NAMES_ROOM, tellInit}},
    {8,  {3,  NAMES_ROOM, tellConfiguration}},
    {9,  {3,  NAMES_ROOM, [](Exchange& x) { return tellCounters(x, 6, x.word(1) < 4 ? 51 : 24, 51); }}},
    {10, {3,  NAMES_ROOM, [](Exchange& x) { return tellCounters(x, 4, 8, 8); }}},
    {11, {3,  NAMES_ROOM, [](Exchange& x) { return tellCounters(x, 1, 191, 191); }}},
    {12, {3,  NAMES_ROOM, tellLogs}},
    {13, {3,  NAMES_ROOM, tellLog}},
    {14, {3,  NAMES_ROOM, tellPanic}},
    {15, {3,  NAMES_ROOM, [](Exchange& x) { return x.word(1) > 1 ? BAD_VALUE : x.add({x.chip.channels[x.word(1)].loopback}); }}},
    {16, {3,  IS_SETTING, setPause}},
    {17, {3,  IS_SETTING, [](Exchange& x) { return set(x.ownChannel().fcoePriority, x.word(1)); }}},
    {18, {3,  IS_SETTING, [](Exchange& x) { return set(x.ownChannel().portType, x.word(1)); }}},
    {19, {2,  0,          [](Exchange& x) { return set(x.chip.diagnosticLoops, x.word(1)); }}},
    {20, {3,  0,          [](Exchange& x) { return x.word(1) > 1 ? BAD_VALUE : set(x.chip.channels[x.word(1)].loopback, x.word(2)); }}},
    {22, {3,  NAMES_ROOM, tellModule}},
    {23, {6,  0,          setFru}},
    {24, {3,  NAMES_ROOM, tellFru}},
    {25, {3,  IS_SETTING, [](Exchange& x) { return set(x.chip.frameFormat, x.word(1)); }}},
    {32, {3,  NAMES_ROOM, tellDiagnosticLog}},
    {33, {1,  0,          [](Exchange& x) { return set(x.chip.panics, x.chip.panics + 1); }}},
    {34, {10, SECOND_GENERATION | IS_SETTING, setFip}},
    {35, {3,  SECOND_GENERATION | NAMES_ROOM, tellFip}},
    {36, {3,  SECOND_GENERATION | NAMES_ROOM, tellForwarders}},
    {41, {6,  SECOND_GENERATION | IS_SETTING, setGroups}},
    {42, {3,  SECOND_GENERATION | NAMES_ROOM, tellGroups}},
    {43, {3,  SECOND_GENERATION | IS_SETTING, [](Exchange& x) { return set(x.chip.pfcFlag, x.word(1)); }}},
    {44, {3,  SECOND_GENERATION | NAMES_ROOM, [](Exchange& x) { return x.add({x.chip.pfcFlag}); }}},
    {45, {3,  SECOND_GENERATION, tellDcbxMode}},
    {0x80000001, {2, 0, reset}},
    {0x80000002, {3, 0, setMode}},
};
// clang-format on

ChipStatus carryOut(Exchange& x)
{
    const auto known = COMMANDS.find(x.word(0));
    if (known == COMMANDS.end() || (known->second.traits & SECOND_GENERATION && versionOf(x) >> 24 == 0))
        return UNKNOWN_COMMAND;
    const auto& [words, traits, function] = known->second;
    if (x.command.size() < 4 * words || (x.command.size() > 4 * words && !(traits & IS_LONGER)))
        return BAD_LENGTH;
    if (traits & NAMES_ROOM && x.word(2) != x.room)
        return NO_ROOM;
    if (traits & IS_SETTING && !isOnline(x.port) && !x.chip.isInMaintenance)
        return WRONG_MODE;
    const ChipStatus status = function(x);
    return status == DONE && x.response.size() > x.room ? NO_ROOM : status;
}

int answer(Port& port, std::span<const uint8_t> command, void* response, uint32_t& length)
{
    if (port->deviceId != 0xFE05 && port->deviceId != 0xFED5)
        return KDL_NOT_SUPPORTED;
    const Port& adapter = firstPortOfAdapter(port);
    const std::lock_guard lock(adapter);
    Exchange x{port, adapter, fcoeChipOf(port), command, length};
    if (steadyTimeNs() < x.chip.silentUntilNs)
        return KDL_NOT_READY;
    if (const ChipStatus failed = carryOut(x)) {
        x.response.clear();
        x.add({failed});
    }
    length = uint32_t(x.response.size());
    memcpy(response, x.response.data(), length);
    return KDL_OK;
}

}  // namespace
}  // namespace sim

using namespace sim;

int KDL_SendZozoviCommand(int board, const void* command, uint32_t length, void* response, uint32_t* responseLength)
{
    Port* port = findBoardPort(board);
    if (!port || !command || length < 4 || length % 4 != 0 || !response || !responseLength || *responseLength < 4)
        return KDL_FAILED;
    Fault fault;
    const bool faulty = applyFaultBeforeCall(board, __func__, chipCommand(loadLe<uint32_t>(command)), fault);
    if (!faulty || fault.takesEffect) {
        const int result = answer(*port, {static_cast<const uint8_t*>(command), length}, response, *responseLength);
        applyFaultAfterCall(fault);
        if (!faulty)
            return result;
    }
    storeLe(response, fault.status);
    return fault.result;
}
