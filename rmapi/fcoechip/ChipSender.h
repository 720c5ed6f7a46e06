// Sends commands to the FCoE chip. A command consists of a code and arguments. The response consists of the chip's
// status and data. Commands and responses are sequences of little-endian 32-bit words.
#pragma once

#include <initializer_list>
#include <span>

#include "rmapi/fcoechip/ChipCommands.h"

// Bits of the setting Options.debugMode.
enum ChipDebugBit : uint32_t {
    DEBUG_IGNORE_CHIP_CONTROL = 0x100,  // return success if the chip refuses to change its mode or to restart
    DEBUG_DOWNLOAD_ON_GOLDEN = 0x800,   // before a download, start the golden image (the repair firmware)
};

struct ChipCommand {
    uint32_t code;
    // The length of the command in words: the code and the arguments. If a caller passes fewer arguments, zeros are
    // sent for the others.
    uint32_t requestWords;
    uint32_t responseSize = 4;  // the length of the response in bytes, with the chip's status

    constexpr uint32_t argumentCount() const { return requestWords - 1; }  // the first word is the code
};

namespace chip {

constexpr uint32_t VARIES = 0;       // the length is different for each call
constexpr uint32_t NO_SELECTOR = 0;  // for requestData(), if a command needs no number of a port, a channel or a log

// clang-format off
constexpr ChipCommand DOWNLOAD          = {2,  3};  // the firmware file follows these 3 words
constexpr ChipCommand READ_MEMORY       = {3,  3, VARIES};
constexpr ChipCommand WRITE_MEMORY      = {4,  VARIES};
constexpr ChipCommand GET_INIT          = {7,  3, sizeof(ZozoviInit)};
constexpr ChipCommand GET_CONFIG        = {8,  3, sizeof(ZozoviConfig)};
constexpr ChipCommand GET_PORT_STATS    = {9,  3, sizeof(ZozoviPortStats)};
constexpr ChipCommand GET_LIF_STATS     = {10, 3, sizeof(ZozoviLifStats)};
constexpr ChipCommand GET_ASIC_STATS    = {11, 3, sizeof(ZozoviAsicStats)};
constexpr ChipCommand GET_LOG_CONFIG    = {12, 3, VARIES};
constexpr ChipCommand GET_LOG_DATA      = {13, 3, VARIES};
constexpr ChipCommand GET_PANIC_LOG     = {14, 3, VARIES};
constexpr ChipCommand GET_LOOPBACK      = {15, 3, 8};
constexpr ChipCommand SET_PAUSE         = {16, 3};
constexpr ChipCommand SET_FCOE_PRIORITY = {17, 3};
constexpr ChipCommand SET_PORT_TYPE     = {18, 3};
constexpr ChipCommand DIAGNOSTIC        = {19, 2};
constexpr ChipCommand SET_LOOPBACK      = {20, 3};
constexpr ChipCommand GET_SFP_DATA      = {22, 3, 4 + 2 * CHIP_SFP_PAGE_SIZE};
constexpr ChipCommand SET_FRU_DATA      = {23, 6};
constexpr ChipCommand GET_FRU_DATA      = {24, 3, sizeof(ZozoviFruData)};
constexpr ChipCommand SET_FCOE_FORMAT   = {25, 3};
constexpr ChipCommand GET_DIAG_LOG      = {32, 3, sizeof(ZozoviDiagLog)};
constexpr ChipCommand PANIC             = {33, 1};
constexpr ChipCommand SET_FIP           = {34, 10};
constexpr ChipCommand GET_FIP           = {35, 3, 36};
constexpr ChipCommand GET_FCF_LIST      = {36, 3, VARIES};
constexpr ChipCommand SET_ETS           = {41, 6};
constexpr ChipCommand GET_ETS           = {42, 3, 84};
constexpr ChipCommand SET_PFC_FLAG      = {43, 3};
constexpr ChipCommand GET_PFC_FLAG      = {44, 3, 8};
constexpr ChipCommand GET_DCBX_MODE     = {45, 3, 8};
constexpr ChipCommand RESET             = {0x80000001, 2};
constexpr ChipCommand SET_MODE          = {0x80000002, 3};
// clang-format on

// A response that contains one word of data.
struct Value {
    uint32_t status;
    uint32_t value;
};

// Sends a command, and reads the response into a buffer of `length` bytes, which can change even if the command fails.
// Returns RM_STATUS_ERROR if the chip or the driver fails.
RM_STATUS send(int board, const ChipCommand& command, std::span<const uint32_t> arguments, void* response,
               uint32_t length);
// Sends a command whose response contains only the chip's status.
RM_STATUS sendAndCheckStatus(int board, const ChipCommand& command, std::span<const uint32_t> arguments);

inline RM_STATUS sendAndCheckStatus(int board, const ChipCommand& command, std::initializer_list<uint32_t> arguments)
{
    return sendAndCheckStatus(board, command, std::span(arguments.begin(), arguments.size()));
}

// Sends a command that reads data. `selector` is the number of a port, a channel or a log, or NO_SELECTOR. `length` is
// the buffer size in bytes.
inline RM_STATUS requestData(int board, const ChipCommand& command, uint32_t selector, void* response, uint32_t length)
{
    const uint32_t arguments[] = {selector, length};
    return send(board, command, arguments, response, length);
}

// Like the first overload of requestData(), but for a response of fixed size. If the command fails, *response keeps its
// value.
template <const ChipCommand& COMMAND, typename Response>
RM_STATUS requestData(int board, uint32_t selector, Response* response)
{
    static_assert(sizeof(Response) == COMMAND.responseSize);
    Response received{};
    const RM_STATUS status = requestData(board, COMMAND, selector, &received, sizeof received);
    if (status == RM_STATUS_OK)
        *response = received;
    return status;
}

}  // namespace chip

// Sends the words of a command to the chip. `length` and `responseLength` are in bytes, and `numberWords` is ignored.
// Returns RM_STATUS_ERROR if the driver library or the chip fails.
RM_STATUS IssueZozoviCommand(int board, const uint32_t* command, uint32_t length, uint32_t numberWords, void* response,
                             uint32_t* responseLength);
