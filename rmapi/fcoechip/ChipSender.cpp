#include "rmapi/fcoechip/ChipSender.h"

#include <algorithm>
#include <vector>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/commands/Kdl.h"

constexpr uint32_t WORD_SIZE = sizeof(uint32_t);

static void printCallArgumentsAndCommand(int board, const uint32_t* command, uint32_t length, const void* response,
                                         const uint32_t* responseLength)
{
    constexpr uint32_t MAX_COMPLETE_SIZE = 128, PRINTED_WORDS = 8;
    rm_printf("\n\nCalling KDL_SendZozoviCommand:");
    rm_printf("\nArgs: b=%d, pC=%08lx, CS=%x, pR=%08lx, pRS=%08lx", board, reinterpret_cast<unsigned long>(command),
              length, reinterpret_cast<unsigned long>(response), reinterpret_cast<unsigned long>(responseLength));
    rm_printf("\nCommand Buffer:");
    // Only the command that downloads firmware is so long. The firmware itself is not printed.
    DumpWords(command, length > MAX_COMPLETE_SIZE ? PRINTED_WORDS : length / WORD_SIZE);
    rm_printf("\n");
}

static void printResponse(const void* response, uint32_t length)
{
    std::vector<uint32_t> words(length / WORD_SIZE);  // a copy, because the buffer of the caller may not be aligned
    std::copy_n(static_cast<const char*>(response), words.size() * WORD_SIZE, reinterpret_cast<char*>(words.data()));
    rm_printf("\nResponse Buffer direct from KDL call, unswappped:");
    DumpWords(words.data(), uint32_t(words.size()));
}

// Returns true if the debug mode says that a refusal of this command must be ignored. This is only possible for the
// commands SET_MODE and RESET.
static bool mustIgnoreRefusalInDebugMode(uint32_t code)
{
    const bool isControlCommand = code == chip::SET_MODE.code || code == chip::RESET.code;
    if (!(Options.debugMode & DEBUG_IGNORE_CHIP_CONTROL) || !isControlCommand)
        return false;
    if (isTracing(TRACE_FCOE_CHIP))
        rm_printf("\nIgnoring the error of command %08x", code);
    return true;
}

// The parameter without a name says how many words of the command are numbers. Only a big-endian processor would need
// it.
RM_STATUS IssueZozoviCommand(int board, const uint32_t* command, uint32_t length, uint32_t, void* response,
                             uint32_t* responseLength)
{
    const uint32_t bufferSize = *responseLength;
    if (isTracing(TRACE_FCOE_CHIP))
        printCallArgumentsAndCommand(board, command, length, response, responseLength);
    const int result = KDL_SendZozoviCommand(board, command, length, response, responseLength);
    if (result == KDL_OK && isTracing(TRACE_FCOE_CHIP))
        printResponse(response, std::min(bufferSize, *responseLength));

    const uint32_t chipStatus = result == KDL_OK ? loadLe<uint32_t>(response) : 0;
    const bool isDone = result == KDL_OK && (chipStatus == 0 || mustIgnoreRefusalInDebugMode(command[0]));
    const RM_STATUS status = isDone ? RM_STATUS_OK : RM_STATUS_ERROR;
    if (isTracing(TRACE_FCOE_CHIP))
        rm_printf("\nZozoviStatus=%d, KdlStatus=%d, RmStatus=%d", chipStatus, result, status);
    return status;
}

RM_STATUS chip::send(int board, const ChipCommand& command, std::span<const uint32_t> arguments, void* response,
                     uint32_t length)
{
    uint32_t words[SET_FIP.requestWords] = {command.code};  // SET_FIP is the longest command
    if (length < WORD_SIZE || arguments.size() >= std::size(words))
        return RM_STATUS_ERROR_INVALID_ARG;
    std::ranges::copy(arguments, words + 1);
    const uint32_t wordCount = command.requestWords == VARIES ? uint32_t(1 + arguments.size()) : command.requestWords;
    return IssueZozoviCommand(board, words, wordCount * WORD_SIZE, wordCount, response, &length);
}

RM_STATUS chip::sendAndCheckStatus(int board, const ChipCommand& command, std::span<const uint32_t> arguments)
{
    uint32_t response = 0;  // only contains the chip's status, which send() checks
    return send(board, command, arguments, &response, sizeof response);
}
