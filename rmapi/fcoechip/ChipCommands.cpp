#include "rmapi/fcoechip/ChipCommands.h"

#include <cstring>

#include "rmapi/fcoechip/ChipSender.h"

using namespace chip;

// ---- Commands that change the chip

RM_STATUS CRM_ZozoviCmd_SetMode(int board, uint32_t mode)
{
    return mode > CHIP_MAINTENANCE ? RM_STATUS_ERROR_INVALID_ARG : sendAndCheckStatus(board, SET_MODE, {mode});
}

RM_STATUS CRM_ZozoviCmd_Reset(int board, uint32_t image)
{
    return image > CHIP_GOLDEN_IMAGE ? RM_STATUS_ERROR_INVALID_ARG : sendAndCheckStatus(board, RESET, {image});
}

// Makes the firmware of the chip crash, for a test.
RM_STATUS CRM_ZozoviCmd_Panic(int board)
{
    return sendAndCheckStatus(board, PANIC, {});
}

// Runs the diagnostics of the chip `loops` times.
RM_STATUS CRM_ZozoviCmd_Diagnostic(int board, uint32_t loops)
{
    return sendAndCheckStatus(board, DIAGNOSTIC, {loops});
}

// Switches the loopback of a port off (0) or on (1).
RM_STATUS CRM_ZozoviCmd_Loopback(int board, uint32_t portId, uint32_t mode)
{
    return sendAndCheckStatus(board, SET_LOOPBACK, {portId, mode});
}

// Changes the FRU data: the two MAC addresses that the chip stores, and their flags.
RM_STATUS CRM_ZozoviCmd_SetFruData(int board, uint32_t mac0High, uint32_t mac0Low, uint32_t mac1High, uint32_t mac1Low,
                                   uint32_t flags)
{
    // The chip expects the low word of an address before its high word.
    return sendAndCheckStatus(board, SET_FRU_DATA, {mac0Low, mac0High, mac1Low, mac1High, flags});
}

RM_STATUS CRM_ZozoviCmd_WriteMem(int board, uint32_t address, uint32_t count, uint32_t word0, uint32_t word1,
                                 uint32_t word2, uint32_t word3)
{
    if (count > CHIP_MAX_WRITE_WORDS)
        return RM_STATUS_ERROR_INVALID_ARG;
    const uint32_t arguments[] = {address, count, word0, word1, word2, word3};
    const uint32_t usedArguments = 2 + count;  // the address, the count, and `count` words
    return sendAndCheckStatus(board, WRITE_MEMORY, std::span(arguments, usedArguments));
}

// ---- Commands that read data

// Reads the version and the state of the firmware.
RM_STATUS CRM_ZozoviCmd_GetInit(int board, ZozoviInit* init)
{
    return requestData<GET_INIT>(board, NO_SELECTOR, init);
}

RM_STATUS CRM_ZozoviCmd_GetConfig(int board, ZozoviConfig* config)
{
    return requestData<GET_CONFIG>(board, NO_SELECTOR, config);
}

RM_STATUS CRM_ZozoviCmd_GetFruData(int board, ZozoviFruData* data)
{
    return requestData<GET_FRU_DATA>(board, NO_SELECTOR, data);
}

// Reads the loopback mode of a port: 0 for off, 1 for on.
RM_STATUS CRM_ZozoviCmd_GetLbMode(int board, uint32_t portId, uint32_t* mode)
{
    Value response;
    const RM_STATUS status = requestData<GET_LOOPBACK>(board, portId, &response);
    if (status == RM_STATUS_OK)
        *mode = response.value;
    return status;
}

RM_STATUS CRM_ZozoviCmd_GetPortStats(int board, uint32_t portId, ZozoviPortStats* statistics)
{
    return requestData<GET_PORT_STATS>(board, portId, statistics);
}

// Reads the counters of a logical interface (LIF).
RM_STATUS CRM_ZozoviCmd_GetLifStats(int board, uint32_t lifId, ZozoviLifStats* statistics)
{
    return requestData<GET_LIF_STATS>(board, lifId, statistics);
}

// Reads the ASIC counters, which are the counters of the whole chip.
RM_STATUS CRM_ZozoviCmd_GetAsicStats(int board, ZozoviAsicStats* statistics)
{
    return requestData<GET_ASIC_STATS>(board, NO_SELECTOR, statistics);
}

RM_STATUS CRM_ZozoviCmd_GetDiagLog(int board, ZozoviDiagLog* log)
{
    return requestData<GET_DIAG_LOG>(board, NO_SELECTOR, log);
}

RM_STATUS CRM_ZozoviCmd_GetSfpData(int board, uint8_t* pageA0, uint8_t* pageA2)
{
    struct {
        uint32_t status;
        uint8_t a0[CHIP_SFP_PAGE_SIZE], a2[CHIP_SFP_PAGE_SIZE];
    } response;
    if (const RM_STATUS failed = requestData<GET_SFP_DATA>(board, NO_SELECTOR, &response))
        return failed;
    memcpy(pageA0, response.a0, sizeof response.a0);
    memcpy(pageA2, response.a2, sizeof response.a2);
    return RM_STATUS_OK;
}

// Another name of CRM_ZozoviCmd_GetSfpData(), which reads the data of the transceiver (SFP).
RM_STATUS CRM_GetTamrelSfpData(int board, uint8_t* pageA0, uint8_t* pageA2)
{
    return CRM_ZozoviCmd_GetSfpData(board, pageA0, pageA2);
}

// Reads `count` words of the chip's memory. `length` is the size of the buffer in bytes. The buffer needs one word more
// than `count`, because the response begins with the chip's status.
RM_STATUS CRM_ZozoviCmd_ReadMem(int board, uint32_t address, uint32_t count, void* response, uint32_t length)
{
    const uint32_t arguments[] = {address, count};
    return send(board, READ_MEMORY, arguments, response, length);
}

RM_STATUS CRM_ZozoviCmd_GetLogConfig(int board, void* response, uint32_t length)
{
    return requestData(board, GET_LOG_CONFIG, NO_SELECTOR, response, length);
}

RM_STATUS CRM_ZozoviCmd_GetLogData(int board, uint32_t index, void* response, uint32_t length)
{
    return requestData(board, GET_LOG_DATA, index, response, length);
}

RM_STATUS CRM_ZozoviCmd_GetPanicLog(int board, void* response, uint32_t length)
{
    return requestData(board, GET_PANIC_LOG, NO_SELECTOR, response, length);
}

// Returns true if the chip runs firmware of the second generation.
bool CheckForTamrelPhase2Fw(int board)
{
    constexpr int HIGHEST_BYTE_SHIFT = 24;  // the highest byte of the version is 0 in the first generation
    ZozoviInit init;
    return CRM_ZozoviCmd_GetInit(board, &init) == RM_STATUS_OK && init.FwVersion >> HIGHEST_BYTE_SHIFT != 0;
}
