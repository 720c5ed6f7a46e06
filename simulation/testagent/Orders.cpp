#include "simulation/testagent/Orders.h"

#include <algorithm>
#include <sstream>

#include "common/HexText.h"

namespace agent {

Orders& getTestOrders()
{
    static Orders orders;
    return orders;
}

static std::map<std::string, ControlFunction>& registeredCommands()
{
    static std::map<std::string, ControlFunction> registeredCommands;
    return registeredCommands;
}

ControlCommand::ControlCommand(const char* word, ControlFunction function)
{
    registeredCommands()[word] = function;
}

// ---- Parsing

// Reads the next value of a command.
template <typename T>
static T read(std::istream& in)
{
    T value{};
    in >> value;
    return value;
}

static uint32_t readHexNumber(std::istream& in)
{
    uint32_t value = 0;
    in >> std::hex >> value >> std::dec;
    return value;
}

static Bytes readHexBytes(std::istream& in)
{
    const std::string text = read<std::string>(in);
    Bytes bytes;
    for (size_t i = 0; i + 2 <= text.size(); i += 2)
        bytes.push_back(uint8_t(strtoul(text.substr(i, 2).c_str(), nullptr, 16)));
    return bytes;
}

static HBA_NAME readPortName(std::istream& in)
{
    const Bytes bytes = readHexBytes(in);
    HBA_NAME port{};
    std::copy_n(bytes.begin(), std::min(bytes.size(), sizeof port), port.wwn);
    return port;
}

// Reads the arguments of the order "refuse": the reason, the explanation and the vendor byte of the refusal (see
// VENDOR_SPECIFIC). A position in the reply, and the word to write there, can follow.
static Refusal readRefusal(std::istream& in)
{
    Refusal refusal{uint8_t(readHexNumber(in)), uint8_t(readHexNumber(in)), uint8_t(readHexNumber(in))};
    if (!in.eof() && !(in >> std::ws).eof()) {
        refusal.position = read<size_t>(in);
        refusal.word = readHexNumber(in);
    }
    return refusal;
}

// ---- Orders

static void clearReceivedRequests()
{
    getTestOrders().receivedRequests.clear();
    getTestOrders().receivedOpcodes.clear();
}

// Carries out an order without an opcode, for example "slow 100" (see Orders.h). Returns false if `word` is no such
// order.
static bool executeOrderWithoutOpcode(const std::string& word, std::istream& in)
{
    if (word == "slow")
        getTestOrders().delayMs = read<int>(in);
    else if (word == "hush")
        getTestOrders().repliesLeft = read<int>(in);
    else if (word == "surplus")
        getTestOrders().extraCount = read<uint32_t>(in);
    else if (word == "tight")
        getTestOrders().refusesShortLists = true;
    else if (word == "ports")
        getTestOrders().ports = read<uint32_t>(in);
    else if (word == "cut")
        getTestOrders().closeAfterBytes = read<size_t>(in);
    else if (word == "announce")
        getTestOrders().announcedLength = read<uint32_t>(in);
    else if (word == "length")
        getTestOrders().replyLength = read<size_t>(in);
    else if (word == "target-mode")
        getTestOrders().targetPorts.insert(readPortName(in));
    else if (word == "lack")
        getTestOrders().missingCapabilities.insert(read<uint32_t>(in));
    else if (word == "config-version")
        getTestOrders().configVersion = read<uint32_t>(in);
    else if (word == "forget")
        clearReceivedRequests();
    else if (word == "normal")
        getTestOrders() = {};
    else
        return false;
    return true;
}

// Carries out an order for one opcode, for example "silent 102" (see Orders.h). Returns false if `word` is no such
// order.
static bool executeOrderForOpcode(const std::string& word, std::istream& in)
{
    OpcodeOrders& opcode = getTestOrders().opcodes[uint16_t(readHexNumber(in))];
    if (word == "silent") {
        opcode.isSilent = true;
        if (!in.eof())
            opcode.silentPort = readPortName(in);
    } else if (word == "late")
        opcode.delayMs = read<int>(in);
    else if (word == "refuse")
        opcode.refusal = readRefusal(in);
    else if (word == "reply")
        opcode.fixedReply = readHexBytes(in);
    else if (word == "times")
        opcode.requestsLeft = read<int>(in);
    else if (word == "after")
        opcode.normalRepliesLeft = read<int>(in);
    else if (word == "heal")
        opcode = {};
    else
        return false;
    return true;
}

std::string executeTestCommand(const std::string& line)
{
    std::istringstream in(line);
    const std::string word = read<std::string>(in);
    if (const auto command = registeredCommands().find(word); command != registeredCommands().end()) {
        std::string argument;
        std::getline(in >> std::ws, argument);
        return command->second(argument);
    }
    const bool isValid = executeOrderWithoutOpcode(word, in) || executeOrderForOpcode(word, in);
    return isValid && !in.fail() ? DONE_REPLY : FAILED_REPLY;
}

// ---- Requests that the agent has received

static std::string formatReceivedRequests(const std::string&)
{
    std::string text;
    for (const Bytes& message : getTestOrders().receivedRequests)
        text += hexText(message.data(), message.size()) + '\n';
    return text;
}
static const ControlCommand receivedQuery("received", formatReceivedRequests);

static std::string formatReceivedOpcodes(const std::string&)
{
    std::ostringstream text;
    for (const uint16_t opcode : getTestOrders().receivedOpcodes)
        text << std::hex << opcode << '\n';
    return text.str();
}
static const ControlCommand opcodesQuery("opcodes", formatReceivedOpcodes);

}  // namespace agent
