#include "simulation/testagent/Orders.h"

#include <algorithm>
#include <sstream>

#include "common/HexText.h"

namespace agent {

Orders& orders()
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

static uint32_t readHex(std::istream& in)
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

static Refusal readRefusal(std::istream& in)
{
    Refusal refusal{uint8_t(readHex(in)), uint8_t(readHex(in)), uint8_t(readHex(in))};
    if (!in.eof() && !(in >> std::ws).eof()) {
        refusal.position = read<size_t>(in);
        refusal.word = readHex(in);
    }
    return refusal;
}

// ---- Orders

static void clearReceivedRequests()
{
    orders().receivedRequests.clear();
    orders().receivedOpcodes.clear();
}

static bool executeGeneralOrder(const std::string& word, std::istream& in)
{
    if (word == "slow")
        orders().delayMs = read<int>(in);
    else if (word == "hush")
        orders().repliesLeft = read<int>(in);
    else if (word == "surplus")
        orders().extraCount = read<uint32_t>(in);
    else if (word == "tight")
        orders().refusesShortLists = true;
    else if (word == "ports")
        orders().ports = read<uint32_t>(in);
    else if (word == "cut")
        orders().closeAfterBytes = read<size_t>(in);
    else if (word == "announce")
        orders().announcedLength = read<uint32_t>(in);
    else if (word == "length")
        orders().length = read<size_t>(in);
    else if (word == "target-mode")
        orders().targetPorts.insert(readPortName(in));
    else if (word == "lack")
        orders().missingCapabilities.insert(read<uint32_t>(in));
    else if (word == "config-version")
        orders().configVersion = read<uint32_t>(in);
    else if (word == "forget")
        clearReceivedRequests();
    else if (word == "normal")
        orders() = {};
    else
        return false;
    return true;
}

static bool executeOpcodeOrder(const std::string& word, std::istream& in)
{
    OpcodeOrders& opcode = orders().opcodes[uint16_t(readHex(in))];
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

std::string executeOrderLine(const std::string& line)
{
    std::istringstream in(line);
    const std::string word = read<std::string>(in);
    if (const auto command = registeredCommands().find(word); command != registeredCommands().end()) {
        std::string argument;
        std::getline(in >> std::ws, argument);
        return command->second(argument);
    }
    const bool isValid = executeGeneralOrder(word, in) || executeOpcodeOrder(word, in);
    return isValid && !in.fail() ? DONE_REPLY : FAILED_REPLY;
}

// ---- Requests that the agent has received

static std::string formatReceivedRequests(const std::string&)
{
    std::string text;
    for (const Bytes& message : orders().receivedRequests)
        text += hexText(message.data(), message.size()) + '\n';
    return text;
}
static const ControlCommand receivedQuery("received", formatReceivedRequests);

static std::string formatReceivedOpcodes(const std::string&)
{
    std::ostringstream text;
    for (const uint16_t opcode : orders().receivedOpcodes)
        text << std::hex << opcode << '\n';
    return text.str();
}
static const ControlCommand opcodesQuery("opcodes", formatReceivedOpcodes);

}  // namespace agent
