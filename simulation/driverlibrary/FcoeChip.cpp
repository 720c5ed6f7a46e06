// Simulates the FCoE chip. Commands and responses consist of little-endian words of 32 bits. The first word is the code
// of the command, or the status of the response.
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

enum ChipStatus : uint32_t {
    CHIP_OK,
    UNKNOWN_COMMAND,
    BAD_LENGTH,
    BAD_VALUE,
    WRONG_MODE,
    BAD_RESPONSE_SIZE,
    NO_MODULE
};

// The default version of the operational image, which a scenario can replace, and the version of the golden image.
constexpr uint32_t DEFAULT_VERSION = 0x04016102, GOLDEN_VERSION = 0x6E010005;

// A command and the response to it.
struct Exchange {
    // The port through which the program sent the command. Some commands do not contain a channel number, and apply to
    // the channel of this port.
    Port& port;
    const Port& adapter;
    FcoeChip& chip;
    std::span<const uint8_t> command;
    size_t responseCapacity;
    std::vector<uint8_t> response = {0, 0, 0, 0};

    uint32_t word(size_t index) const { return loadLe<uint32_t>(&command[4 * index]); }
    uint32_t commandCode() const { return word(0); }
    uint32_t firstArgument() const { return word(1); }
    ChipChannel& ownChannel() const { return chip.channels[port->portNumber & 1]; }
    // Returns whether the chip must report this value wrongly, see simulation/adapters/FcoeChip.h.
    bool isDamaged(const char* value) const { return adapter.setting("fcoe-chip.damage") == value; }

    void addBytes(const void* from, size_t size)
    {
        std::copy_n(static_cast<const uint8_t*>(from), size, std::back_inserter(response));
    }
    template <typename Number = uint32_t>
    ChipStatus add(std::initializer_list<std::type_identity_t<Number>> numbers)
    {
        addBytes(numbers.begin(), numbers.size() * sizeof(Number));
        return CHIP_OK;
    }
    void addText(std::string text, size_t width)
    {
        text.resize(width, !text.empty() && isDamaged("texts") ? '+' : '\0');
        addBytes(text.data(), width);
    }
};

// Always returns CHIP_OK, so that a command can end with "return changeSetting(...)".
ChipStatus changeSetting(uint32_t& setting, uint32_t value)
{
    setting = value;
    return CHIP_OK;
}

// ---- Images and modes

uint32_t getRunningFirmwareVersion(const Exchange& exchange)
{
    if (exchange.chip.runsGoldenImage)
        return GOLDEN_VERSION;
    return exchange.chip.runningVersion
               ? exchange.chip.runningVersion
               : uint32_t(exchange.adapter.getNumericSetting("fcoe-chip.version", DEFAULT_VERSION));
}

ChipStatus writeChipFirmware(Exchange& exchange)
{
    // The command consists of these words, followed by the image. The last four words of the image are its trailer. The
    // type of the image is in the command and in the trailer.
    enum { LENGTH_WORD = 1, TYPE_WORD = 2, IMAGE_WORD = 3 };
    constexpr size_t MIN_IMAGE_SIZE = 48, TRAILER_WORDS = 4;
    if (!exchange.chip.isInMaintenance && !exchange.chip.runsGoldenImage)
        return WRONG_MODE;
    const size_t length = exchange.word(LENGTH_WORD), end = exchange.command.size() / 4;
    if (length != exchange.command.size() - 4 * IMAGE_WORD || length < MIN_IMAGE_SIZE)
        return BAD_LENGTH;
    const uint32_t type = exchange.word(end - 3), version = exchange.word(end - 2), checksum = exchange.word(end - 1);
    uint32_t sum = 0;
    for (size_t index = IMAGE_WORD; index < end - TRAILER_WORDS; ++index)
        sum ^= exchange.word(index);
    if (sum != checksum || exchange.word(TYPE_WORD) != type)
        return BAD_VALUE;
    return changeSetting(exchange.chip.flashedVersion, version);
}

ChipStatus resetChip(Exchange& exchange)
{
    constexpr uint32_t TO_GOLDEN_IMAGE = 1, NS_PER_MS = 1'000'000;
    if (exchange.firstArgument() > TO_GOLDEN_IMAGE)
        return BAD_VALUE;
    exchange.chip.runsGoldenImage = exchange.firstArgument() == TO_GOLDEN_IMAGE;
    exchange.chip.isInMaintenance = false;
    // The reset activates the operational image that writeChipFirmware() has written to the flash.
    exchange.chip.runningVersion = exchange.chip.flashedVersion;
    ++exchange.chip.resets;
    // While the operational image starts, the chip does not reply.
    if (!exchange.chip.runsGoldenImage)
        exchange.chip.silentUntilNs =
            steadyTimeNs() + exchange.adapter.getNumericSetting("fcoe-chip.silent-ms") * NS_PER_MS;
    return CHIP_OK;
}

ChipStatus setChipMaintenanceMode(Exchange& exchange)
{
    constexpr uint32_t MAINTENANCE_MODE = 1;
    if (exchange.firstArgument() > MAINTENANCE_MODE)
        return BAD_VALUE;
    exchange.chip.isInMaintenance = exchange.firstArgument() == MAINTENANCE_MODE;
    return CHIP_OK;
}

// Reports the limits for frames, the version and type of the running image, the reset status, and the mode. The last
// word says whether the data of the field-replaceable unit (FRU) are valid.
ChipStatus readChipImageAndMaintenanceMode(Exchange& exchange)
{
    constexpr uint32_t CREDIT = 16, FRAME_SIZE = 2112, FIRST_RESET_STATUS = 0x50;
    constexpr uint32_t FRU_DATA_VALID = 0x11;  // an invented value
    constexpr uint32_t OPERATIONAL_IMAGE = 0xABCD0001, GOLDEN_IMAGE = 0xABCD0002;
    // The values of the reset status are invented. It changes with each reset, so that tests can see the reset.
    const uint32_t resetStatus = FIRST_RESET_STATUS + exchange.chip.resets;
    return exchange.add({CREDIT, FRAME_SIZE, getRunningFirmwareVersion(exchange), resetStatus,
                         exchange.chip.isInMaintenance,
                         exchange.chip.runsGoldenImage ? GOLDEN_IMAGE : OPERATIONAL_IMAGE, FRU_DATA_VALID});
}

// ---- Memory, counters and the module

enum class MemoryAccess { Read, Write };

// Reads or writes words of the memory. The command contains the address of the first word, the number of words, and the
// words to write.
ChipStatus accessChipMemory(Exchange& exchange, MemoryAccess access)
{
    const bool writes = access == MemoryAccess::Write;
    enum { ADDRESS_WORD = 1, COUNT_WORD = 2, DATA_WORD = 3 };
    const size_t first = exchange.word(ADDRESS_WORD) / 4, count = exchange.word(COUNT_WORD);
    if (exchange.word(ADDRESS_WORD) % 4 != 0 || first + count > std::size(exchange.chip.memory))
        return BAD_VALUE;
    if (exchange.command.size() != 4 * (DATA_WORD + (writes ? count : 0)))
        return BAD_LENGTH;
    for (size_t i = 0; i < count; ++i) {
        if (writes)
            exchange.chip.memory[first + i] = exchange.word(DATA_WORD + i);
        else
            exchange.add({exchange.chip.memory[first + i]});
    }
    return CHIP_OK;
}

// Adds `count` counters to the response, and then zeros until the response has `paddedCount` elements. All counters are
// different, so a test notices if a program confuses two of them.
ChipStatus readCounters(Exchange& exchange, uint32_t sourceCount, uint32_t count, uint32_t paddedCount)
{
    const uint32_t command = exchange.commandCode(), source = exchange.firstArgument();
    for (uint32_t position = 1; position <= paddedCount; ++position) {
        if (position <= count)
            exchange.add({1000 * source + position, command});
        else
            exchange.add({0, 0});
    }
    // If no port or interface has the number `source`, replyToChipCommand() replaces the response by the status
    // BAD_VALUE.
    return source < sourceCount ? CHIP_OK : BAD_VALUE;
}

ChipStatus readTransceiverPages(Exchange& exchange)
{
    constexpr uint32_t FIRST_LANE = 0;
    for (const uint32_t address : {0xA0, 0xA2}) {
        std::vector<uint8_t> page;
        if (!readTransceiver(exchange.port, FIRST_LANE, address, page))
            return NO_MODULE;
        // readTransceiver() returns the bytes of each word in reverse order, like the firmware of the adapter. The chip
        // returns them in their normal order.
        for (size_t i = 0; i < page.size(); i += 4)
            exchange.add({loadBe<uint32_t>(&page[i])});
    }
    return CHIP_OK;
}

// ---- Logs

struct Log {
    uint16_t id, entries, entrySize;
    const char* name;
};
constexpr Log LOGS[] = {{11, 8, 32, "events"}, {12, 4, 20, "fcoe"}}, PANIC_LOG = {0, 6, 24, "panic"};
constexpr uint32_t LOG_INFO_SIZE = 28, LOG_NAME_WIDTH = 20, PANIC_HEAD_SIZE = 160;

uint64_t countLogLines(const Exchange& exchange)
{
    return exchange.adapter.getNumericSetting("fcoe-chip.log-lines", 5);
}

// Returns the index of the entry that the chip will overwrite next. If the scenario damages "log-head", the index is
// outside the log.
uint16_t getNextLogWriteIndex(const Exchange& exchange, const Log& log)
{
    return exchange.isDamaged("log-head") ? log.entries : uint16_t(countLogLines(exchange) % log.entries);
}

// Adds all entries of a log to the response. When all entries are used, a new line overwrites the oldest one. An entry
// is a text such as "events 0".
ChipStatus addLogEntriesToResponse(Exchange& exchange, const Log& log)
{
    std::vector<std::string> texts(log.entries);
    for (uint64_t line = 0, lines = countLogLines(exchange); line < lines; ++line)
        texts[line % log.entries] = log.name + (" " + std::to_string(line));
    for (const std::string& text : texts)
        exchange.addText(text, log.entrySize);
    return CHIP_OK;
}

ChipStatus readLogList(Exchange& exchange)
{
    // If the scenario damages "log-count", the chip reports one log more than it has.
    const size_t reportedCount = std::size(LOGS) + (exchange.isDamaged("log-count") ? 1 : 0);
    exchange.add<uint16_t>({uint16_t(reportedCount), 0});
    for (const Log& log : LOGS) {
        exchange.add<uint16_t>({log.id, log.entries, log.entrySize, 0});
        exchange.addText(log.name, LOG_NAME_WIDTH);
    }
    return CHIP_OK;
}

ChipStatus readLogEntries(Exchange& exchange)
{
    const uint32_t logIndex = exchange.firstArgument();
    if (logIndex >= std::size(LOGS))
        return BAD_VALUE;
    constexpr uint16_t UNUSED = 0;
    exchange.add<uint16_t>({getNextLogWriteIndex(exchange, LOGS[logIndex]), UNUSED});
    return addLogEntriesToResponse(exchange, LOGS[logIndex]);
}

// Reports the registers of the chip after its last crash, and the entries of the panic log. The values of the registers
// are invented.
ChipStatus readPanicLog(Exchange& exchange)
{
    constexpr uint32_t UNKNOWN_WORD = 0x77;
    constexpr uint32_t PROGRAM_COUNTER = 0x80001234, CAUSE = 0x1C, STATUS = 0x1000FF03;
    constexpr uint32_t GENERAL_REGISTERS = 32;
    constexpr uint16_t HAS_LOG = 1;
    exchange.add({UNKNOWN_WORD, exchange.chip.panics, PROGRAM_COUNTER, CAUSE, STATUS});
    for (uint32_t number = 0; number < GENERAL_REGISTERS; ++number)
        exchange.add({0xAA00 + number});
    // If the scenario damages "panic-entries", the chip reports one entry more than the log has.
    const int reportedEntries = PANIC_LOG.entries + (exchange.isDamaged("panic-entries") ? 1 : 0);
    exchange.add<uint16_t>(
        {HAS_LOG, uint16_t(reportedEntries), PANIC_LOG.entrySize, getNextLogWriteIndex(exchange, PANIC_LOG)});
    return addLogEntriesToResponse(exchange, PANIC_LOG);
}

ChipStatus readDiagnosticLog(Exchange& exchange)
{
    exchange.add({exchange.chip.diagnosticLoops});
    // The log has 512 words with invented values.
    for (uint32_t place = 0; place < 512; ++place)
        exchange.add({0xD1A60000 + place});
    return CHIP_OK;
}

// ---- Settings. The chip reports the configured value of each setting, and the value in use. Here, the values in use
// are constants, so a test notices if a program confuses both.

ChipStatus readChipSettings(Exchange& exchange)
{
    const auto& [first, second] = exchange.chip.channels;
    exchange.add({first.pauseType, second.pauseType, first.pausePriorities, second.pausePriorities, first.fcoePriority,
                  second.fcoePriority, first.portType, second.portType});
    // The sizes of the log list and of the panic log. The scenario can damage them.
    exchange.add({exchange.isDamaged("table-size") ? UINT32_MAX : uint32_t(std::size(LOGS)) * LOG_INFO_SIZE,
                  exchange.isDamaged("panic-size") ? 2 : PANIC_HEAD_SIZE + PANIC_LOG.entries * PANIC_LOG.entrySize});

    // Channel 0 takes its settings from the switch, and channel 1 does not.
    exchange.add({1, 0});
    // These constants are the settings in use: pause types, pause priorities, FCoE priorities and port types of both
    // channels.
    exchange.add({1, 2, 0x20, 0x40, 5, 6, 2, 1});
    constexpr uint32_t FORMAT_IN_USE = 2, SUPPORTED_FORMATS = 0x3;
    return exchange.add({exchange.chip.frameFormat, FORMAT_IN_USE, SUPPORTED_FORMATS});
}

// Sets how the port's channel pauses the traffic, and the priorities that it pauses.
ChipStatus setPauseSettings(Exchange& exchange)
{
    exchange.ownChannel().pauseType = exchange.firstArgument();
    exchange.ownChannel().pausePriorities = exchange.word(2);
    return CHIP_OK;
}

// Stores the data of the field-replaceable unit (FRU): two MAC addresses and flags.
ChipStatus setFruData(Exchange& exchange)
{
    // The first 4 bytes of the command are its code. The data follow.
    memcpy(exchange.chip.fru, &exchange.command[4], sizeof exchange.chip.fru);
    return CHIP_OK;
}

ChipStatus readFruData(Exchange& exchange)
{
    exchange.addBytes(exchange.chip.fru, sizeof exchange.chip.fru);
    return CHIP_OK;
}

constexpr uint32_t CONFIGURED_GROUPS = 3;  // the chip always has three configured priority groups

ChipStatus setPriorityGroups(Exchange& exchange)
{
    if (exchange.firstArgument() != CONFIGURED_GROUPS)
        return BAD_VALUE;
    // The groups follow the code of the command and the number of groups, which have 4 bytes each.
    memcpy(exchange.chip.priorityGroups, &exchange.command[8], sizeof exchange.chip.priorityGroups);
    return CHIP_OK;
}

ChipStatus readPriorityGroups(Exchange& exchange)
{
    constexpr uint32_t MAX_GROUPS = 8, IS_IN_SYNC = 1;
    exchange.add({MAX_GROUPS, IS_IN_SYNC});

    // The groups in use are constants: a bit mask of the priorities in each group, and then the bandwidth of each group
    // in percent.
    constexpr uint32_t GROUPS_IN_USE = 2;
    exchange.add({GROUPS_IN_USE});
    exchange.add<uint8_t>({0x18, 0xE7, 0, 0, 0, 0, 0, 0, 60, 40, 0, 0, 0, 0, 0, 0});

    exchange.add({CONFIGURED_GROUPS});
    exchange.addBytes(exchange.chip.priorityGroups, sizeof exchange.chip.priorityGroups);

    // Add an invented value for each priority. Programs must use only the lowest byte of each word.
    constexpr uint32_t PRIORITIES = 8, FIRST_VALUE = 0x5A10;
    for (uint32_t priority = 0; priority < PRIORITIES; ++priority)
        exchange.add({FIRST_VALUE + priority});
    return CHIP_OK;
}

// Sets how a channel uses the FCoE Initialization Protocol (FIP).
ChipStatus setFipSettings(Exchange& exchange)
{
    // Word 1 contains the mode, word 2 the channel (0 or 1), and the settings follow.
    enum { MODE_WORD = 1, CHANNEL_WORD = 2, SETTINGS_WORD = 3 };
    if (exchange.word(CHANNEL_WORD) > 1)
        return BAD_VALUE;
    ChipChannel& channel = exchange.chip.channels[exchange.word(CHANNEL_WORD)];
    memcpy(channel.fip, &exchange.command[4 * SETTINGS_WORD], sizeof channel.fip);
    return changeSetting(channel.fipMode, exchange.word(MODE_WORD));
}

// Reports how a channel (0 or 1) uses the FCoE Initialization Protocol (FIP).
ChipStatus readFipSettings(Exchange& exchange)
{
    const uint32_t channelNumber = exchange.firstArgument();
    if (channelNumber > 1)
        return BAD_VALUE;
    const ChipChannel& channel = exchange.chip.channels[channelNumber];
    exchange.add({channel.fipMode});
    exchange.addBytes(channel.fip, sizeof channel.fip);
    // The space for the settings has 28 bytes, of which the settings use only 22.
    return exchange.add<uint16_t>({0, 0, 0});
}

// Adds as many forwarders as fit into the response. All of their values are invented.
ChipStatus readForwarders(Exchange& exchange)
{
    constexpr size_t HEAD_SIZE = 16, ENTRY_SIZE = 44;  // the head consists of the status and three words
    constexpr uint32_t INVENTED_WORD = 0x700;
    constexpr uint32_t WRONG_COUNT = 1000;  // is added to the number of forwarders if "fcf-count" is damaged
    if (exchange.firstArgument() > 1 || exchange.responseCapacity < HEAD_SIZE)
        return BAD_VALUE;
    const auto channel = uint8_t(exchange.firstArgument());
    // The setting is the number of forwarders that channel 0 finds. Channel 1 finds one forwarder less.
    auto found = uint32_t(exchange.adapter.getNumericSetting("fcoe-chip.fcfs", 3));
    if (channel == 1 && found > 0)
        --found;
    const auto added = uint32_t(std::min<size_t>(found, (exchange.responseCapacity - HEAD_SIZE) / ENTRY_SIZE));
    exchange.add({added + (exchange.isDamaged("fcf-count") ? WRONG_COUNT : 0), found, INVENTED_WORD + channel});
    for (uint32_t i = 0; i < added; ++i) {
        // An entry begins with an unused word and the MAC address of the forwarder. The meaning of the other values is
        // not known. They are different for each forwarder.
        const auto n = uint8_t(i);
        exchange.add({0xEEEEEEEE});
        exchange.add<uint8_t>({0x0E, 0xFC, 0x00, 0x10, channel, n});
        exchange.add<uint8_t>({n, 0x01});
        exchange.add<uint8_t>({0x20, 1, 2, 3, 4, 5, channel, n, 0x10, 1, 2, 3, 4, 5, channel, n});
        exchange.add({0x0EFC00u + n, 8000u + n});
        exchange.add<uint8_t>({n, 0x02, n, 0x03, n, 0x04, n, 0x05});
    }
    return CHIP_OK;
}

// For this command, the chip uses the size of the response in word 2 of the command. It ignores the size that the
// caller has passed to the library.
ChipStatus readDcbxMode(Exchange& exchange)
{
    constexpr uint32_t MODE = 0x80000000, UNDEFINED_WORD = 0xA5A5A5A5;
    constexpr size_t RESPONSE_SIZE = 12;  // the status, with which each response begins, and two words
    exchange.responseCapacity = exchange.word(2);
    return exchange.responseCapacity == RESPONSE_SIZE ? exchange.add({MODE, UNDEFINED_WORD}) : BAD_RESPONSE_SIZE;
}

// ---- Commands that only read or change one setting

ChipStatus readChipMemory(Exchange& exchange)
{
    return accessChipMemory(exchange, MemoryAccess::Read);
}

ChipStatus writeChipMemory(Exchange& exchange)
{
    return accessChipMemory(exchange, MemoryAccess::Write);
}

ChipStatus readPortCounters(Exchange& exchange)
{
    constexpr uint32_t PORTS = 6, ETHERNET_PORTS = 4, ETHERNET_COUNTERS = 51, OTHER_COUNTERS = 24;
    // The response always has the same size. If a port has fewer counters, zeros follow them.
    constexpr uint32_t PADDED_COUNT = ETHERNET_COUNTERS;
    const uint32_t count = exchange.firstArgument() < ETHERNET_PORTS ? ETHERNET_COUNTERS : OTHER_COUNTERS;
    return readCounters(exchange, PORTS, count, PADDED_COUNT);
}

ChipStatus readInterfaceCounters(Exchange& exchange)
{
    constexpr uint32_t INTERFACES = 4, COUNTERS = 8, PADDED_COUNT = COUNTERS;  // no zeros follow the counters
    return readCounters(exchange, INTERFACES, COUNTERS, PADDED_COUNT);
}

ChipStatus readChipCounters(Exchange& exchange)
{
    constexpr uint32_t CHIPS = 1, COUNTERS = 191, PADDED_COUNT = COUNTERS;  // no zeros follow the counters
    return readCounters(exchange, CHIPS, COUNTERS, PADDED_COUNT);
}

// Reports the loopback mode of channel 0 or channel 1.
ChipStatus readLoopbackMode(Exchange& exchange)
{
    const uint32_t channel = exchange.firstArgument();
    return channel > 1 ? BAD_VALUE : exchange.add({exchange.chip.channels[channel].loopback});
}

// Sets the loopback mode of channel 0 or channel 1.
ChipStatus setLoopbackMode(Exchange& exchange)
{
    const uint32_t channel = exchange.firstArgument(), mode = exchange.word(2);
    return channel > 1 ? BAD_VALUE : changeSetting(exchange.chip.channels[channel].loopback, mode);
}

ChipStatus setChannelFcoePriority(Exchange& exchange)
{
    return changeSetting(exchange.ownChannel().fcoePriority, exchange.firstArgument());
}

ChipStatus setChannelPortType(Exchange& exchange)
{
    return changeSetting(exchange.ownChannel().portType, exchange.firstArgument());
}

// A real chip runs this number of diagnostic loops. The simulated chip only stores the number.
ChipStatus storeDiagnosticLoopCount(Exchange& exchange)
{
    return changeSetting(exchange.chip.diagnosticLoops, exchange.firstArgument());
}

ChipStatus setFcoeFrameFormat(Exchange& exchange)
{
    return changeSetting(exchange.chip.frameFormat, exchange.firstArgument());
}

// With this command, a program lets a real chip crash. The simulated chip only counts its crashes.
ChipStatus incrementChipPanicCount(Exchange& exchange)
{
    ++exchange.chip.panics;
    return CHIP_OK;
}

// Sets the flag for priority flow control (PFC). The simulated chip only stores the flag.
ChipStatus setPfcFlag(Exchange& exchange)
{
    return changeSetting(exchange.chip.pfcFlag, exchange.firstArgument());
}

ChipStatus readPfcFlag(Exchange& exchange)
{
    return exchange.add({exchange.chip.pfcFlag});
}

// ---- All commands

enum Trait : unsigned {
    HAS_RESPONSE_SIZE = 1,        // word 2 must be the size of the caller's response buffer
    IS_SETTING = 2,               // allowed only if the port is online, or if the chip is in maintenance mode
    NEEDS_SECOND_GENERATION = 4,  // not supported by the first generation of the firmware
    HAS_DATA = 8,                 // the command can be longer than Command::words
};

struct Command {
    size_t words;     // length of the command in words, without its data
    unsigned traits;  // several values of Trait
    ChipStatus (*run)(Exchange& exchange);
};

// All commands by their codes.
// clang-format off
const std::map<uint32_t, Command> COMMANDS = {
    {2,  {3,  HAS_DATA,          writeChipFirmware}},
    {3,  {3,  0,                 readChipMemory}},
    {4,  {3,  HAS_DATA,          writeChipMemory}},
    {7,  {3,  HAS_RESPONSE_SIZE, readChipImageAndMaintenanceMode}},
    {8,  {3,  HAS_RESPONSE_SIZE, readChipSettings}},
    {9,  {3,  HAS_RESPONSE_SIZE, readPortCounters}},
    {10, {3,  HAS_RESPONSE_SIZE, readInterfaceCounters}},
    {11, {3,  HAS_RESPONSE_SIZE, readChipCounters}},
    {12, {3,  HAS_RESPONSE_SIZE, readLogList}},
    {13, {3,  HAS_RESPONSE_SIZE, readLogEntries}},
    {14, {3,  HAS_RESPONSE_SIZE, readPanicLog}},
    {15, {3,  HAS_RESPONSE_SIZE, readLoopbackMode}},
    {16, {3,  IS_SETTING,        setPauseSettings}},
    {17, {3,  IS_SETTING,        setChannelFcoePriority}},
    {18, {3,  IS_SETTING,        setChannelPortType}},
    {19, {2,  0,                 storeDiagnosticLoopCount}},
    {20, {3,  0,                 setLoopbackMode}},
    {22, {3,  HAS_RESPONSE_SIZE, readTransceiverPages}},
    {23, {6,  0,                 setFruData}},
    {24, {3,  HAS_RESPONSE_SIZE, readFruData}},
    {25, {3,  IS_SETTING,        setFcoeFrameFormat}},
    {32, {3,  HAS_RESPONSE_SIZE, readDiagnosticLog}},
    {33, {1,  0,                 incrementChipPanicCount}},
    {34, {10, NEEDS_SECOND_GENERATION | IS_SETTING,        setFipSettings}},
    {35, {3,  NEEDS_SECOND_GENERATION | HAS_RESPONSE_SIZE, readFipSettings}},
    {36, {3,  NEEDS_SECOND_GENERATION | HAS_RESPONSE_SIZE, readForwarders}},
    {41, {6,  NEEDS_SECOND_GENERATION | IS_SETTING,        setPriorityGroups}},
    {42, {3,  NEEDS_SECOND_GENERATION | HAS_RESPONSE_SIZE, readPriorityGroups}},
    {43, {3,  NEEDS_SECOND_GENERATION | IS_SETTING,        setPfcFlag}},
    {44, {3,  NEEDS_SECOND_GENERATION | HAS_RESPONSE_SIZE, readPfcFlag}},
    {45, {3,  NEEDS_SECOND_GENERATION, readDcbxMode}},
    {0x80000001, {2, 0, resetChip}},
    {0x80000002, {3, 0, setChipMaintenanceMode}},
};
// clang-format on

// Checks whether the chip accepts the command, and then runs the function of the command.
ChipStatus runChipCommand(Exchange& exchange)
{
    const auto command = COMMANDS.find(exchange.commandCode());
    // In the first generation of the firmware, the highest byte of the version is 0.
    const bool isFirstGeneration = getRunningFirmwareVersion(exchange) >> 24 == 0;
    if (command == COMMANDS.end() || (command->second.traits & NEEDS_SECOND_GENERATION && isFirstGeneration))
        return UNKNOWN_COMMAND;
    const auto& [words, traits, function] = command->second;
    const size_t sizeWithoutData = 4 * words;
    if (exchange.command.size() < sizeWithoutData ||
        (exchange.command.size() > sizeWithoutData && !(traits & HAS_DATA)))
        return BAD_LENGTH;
    constexpr size_t RESPONSE_SIZE_WORD = 2;
    if (traits & HAS_RESPONSE_SIZE && exchange.word(RESPONSE_SIZE_WORD) != exchange.responseCapacity)
        return BAD_RESPONSE_SIZE;
    if (traits & IS_SETTING && !isOnline(exchange.port) && !exchange.chip.isInMaintenance)
        return WRONG_MODE;
    const ChipStatus status = function(exchange);
    return status == CHIP_OK && exchange.response.size() > exchange.responseCapacity ? BAD_RESPONSE_SIZE : status;
}

// Before the call, `length` is the size of the response buffer. Afterwards, it is the length of the response.
int replyToChipCommand(Port& port, std::span<const uint8_t> command, void* response, uint32_t& length)
{
    if (!hasFcoeChip(port))
        return KDL_NOT_SUPPORTED;
    const Port& adapter = firstPortOfAdapter(port);
    const std::lock_guard lock(adapter);
    Exchange exchange{port, adapter, getFcoeChip(port), command, length};
    if (steadyTimeNs() < exchange.chip.silentUntilNs)
        return KDL_NOT_READY;
    // The response to a failed command consists only of the status.
    if (const ChipStatus failed = runChipCommand(exchange)) {
        exchange.response.clear();
        exchange.add({failed});
    }
    length = uint32_t(exchange.response.size());
    memcpy(response, exchange.response.data(), length);
    return KDL_OK;
}

}  // namespace
}  // namespace sim

using namespace sim;

int KDL_SendZozoviCommand(int board, const void* command, uint32_t length, void* response, uint32_t* responseLength)
{
    Port* port = findBoardPort(board);
    // The command must consist of whole words, and the response buffer must have space for the status.
    if (!port || !command || length < 4 || length % 4 != 0 || !response || !responseLength || *responseLength < 4)
        return KDL_FAILED;
    // A test can define a fault, which lets this call fail. If `callTakesEffect` is true, the chip still carries out
    // the command. This simulates that only the response was lost.
    Fault fault;
    const bool mustFail = recordCallAndApplyFault(board, __func__, chipCommand(loadLe<uint32_t>(command)), fault);
    if (!mustFail || fault.callTakesEffect) {
        const int result =
            replyToChipCommand(*port, {static_cast<const uint8_t*>(command), length}, response, *responseLength);
        killProcessIfFaultRequiresIt(fault);
        if (!mustFail)
            return result;
    }
    // The response begins with a status. The test has defined this status in the fault.
    storeLe(response, fault.status);
    return fault.result;
}
