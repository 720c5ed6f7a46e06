// The commands of the FCoE chip of a board, one function for each command.
//
// The functions do not acquire a semaphore, and do not put the chip into maintenance mode. If the driver library or the
// chip fails, they return RM_STATUS_ERROR, and the output parameters usually keep their values.
#pragma once

#include "RmTypes.h"

enum ChipMode : uint32_t { CHIP_NORMAL = 0, CHIP_MAINTENANCE = 1 };
enum ChipImage : uint32_t { CHIP_OPERATIONAL_IMAGE = 0, CHIP_GOLDEN_IMAGE = 1 };

// ---- Responses. Each response begins with the chip's status. Arrays of two words have one word for each channel.

struct ZozoviInit {
    uint32_t status;
    uint32_t BBCredit;
    uint32_t FrameSize;
    uint32_t FwVersion;  // for this member and the next three, see ZozoviParams in RmChip.h
    uint32_t ResetStatus;
    uint32_t MaintStatus;
    uint32_t FwType;
    uint32_t FruDataValid;
};

struct ZozoviPortSettings {
    uint32_t PauseType[2];
    uint32_t PPPPriority[2];
    uint32_t FCoEPriority[2];
    uint32_t UifPortType[2];
};

struct ZozoviConfig {
    uint32_t status;
    ZozoviPortSettings Config;
    uint32_t LogConfigSize;  // the size of the log table in bytes, without its header of 8 bytes
    uint32_t PanicLogSize;   // the size of the panic log in bytes, with its header
    uint32_t DcxPresent[2];
    ZozoviPortSettings Current;
    uint32_t FcoeFormat;
    uint32_t FcoeFormatCurrent;
    uint32_t FcoeFormatSupported;
};

struct ZozoviFruData {
    uint32_t status;
    uint8_t mac[2][8];  // two MAC addresses; the first six bytes of each element are the address in reverse order
    uint32_t flags;
};

template <size_t COUNT>
struct ZozoviCounters {
    uint32_t status;
    uint32_t counters[COUNT][2];  // each counter consists of its low word and its high word
};
using ZozoviLifStats = ZozoviCounters<8>;
using ZozoviPortStats = ZozoviCounters<51>;  // a Fibre Channel port only uses the first 24 counters
using ZozoviAsicStats = ZozoviCounters<191>;

struct ZozoviDiagLog {
    uint32_t status;
    uint32_t value;
    uint32_t words[512];
};

constexpr size_t CHIP_SFP_PAGE_SIZE = 256;
constexpr uint32_t CHIP_MAX_WRITE_WORDS = 4;

static_assert(sizeof(ZozoviInit) == 32 && sizeof(ZozoviConfig) == 96 && sizeof(ZozoviFruData) == 24 &&
              sizeof(ZozoviLifStats) == 68 && sizeof(ZozoviPortStats) == 412 && sizeof(ZozoviAsicStats) == 1532 &&
              sizeof(ZozoviDiagLog) == 2056);

// ---- Commands that change the chip

// The next two functions return RM_STATUS_ERROR_INVALID_ARG if `mode` is not a ChipMode, or if `image` is not a
// ChipImage.
RM_API RM_STATUS CRM_ZozoviCmd_SetMode(int board, uint32_t mode);
RM_API RM_STATUS CRM_ZozoviCmd_Reset(int board, uint32_t image);
RM_API RM_STATUS CRM_ZozoviCmd_Panic(int board);
RM_API RM_STATUS CRM_ZozoviCmd_Diagnostic(int board, uint32_t loops);
RM_API RM_STATUS CRM_ZozoviCmd_Loopback(int board, uint32_t portId, uint32_t mode);
// The high word of a MAC address contains the first two bytes of the address, and the low word the other four.
RM_API RM_STATUS CRM_ZozoviCmd_SetFruData(int board, uint32_t mac0High, uint32_t mac0Low, uint32_t mac1High,
                                          uint32_t mac1Low, uint32_t flags);
// Writes up to four words to the chip's memory. `count` says how many of the words are written. Returns
// RM_STATUS_ERROR_INVALID_ARG if `count` is above 4.
RM_API RM_STATUS CRM_ZozoviCmd_WriteMem(int board, uint32_t address, uint32_t count, uint32_t word0, uint32_t word1,
                                        uint32_t word2, uint32_t word3);

// ---- Commands that read data

RM_API RM_STATUS CRM_ZozoviCmd_GetInit(int board, ZozoviInit* init);
RM_API RM_STATUS CRM_ZozoviCmd_GetConfig(int board, ZozoviConfig* config);
RM_API RM_STATUS CRM_ZozoviCmd_GetFruData(int board, ZozoviFruData* data);
RM_API RM_STATUS CRM_ZozoviCmd_GetLbMode(int board, uint32_t portId, uint32_t* mode);
RM_API RM_STATUS CRM_ZozoviCmd_GetPortStats(int board, uint32_t portId, ZozoviPortStats* statistics);
RM_API RM_STATUS CRM_ZozoviCmd_GetLifStats(int board, uint32_t lifId, ZozoviLifStats* statistics);
RM_API RM_STATUS CRM_ZozoviCmd_GetAsicStats(int board, ZozoviAsicStats* statistics);
RM_API RM_STATUS CRM_ZozoviCmd_GetDiagLog(int board, ZozoviDiagLog* log);
// Reads the two pages of the transceiver's data (SFF-8472). Each buffer needs CHIP_SFP_PAGE_SIZE bytes.
// CRM_GetTamrelSfpData() is only another name for the same function: the library exports both names.
RM_API RM_STATUS CRM_ZozoviCmd_GetSfpData(int board, uint8_t* pageA0, uint8_t* pageA2);
RM_API RM_STATUS CRM_GetTamrelSfpData(int board, uint8_t* pageA0, uint8_t* pageA2);

// The next four functions read a response of variable size into a buffer, which can change even if the command fails.
// They return RM_STATUS_ERROR_INVALID_ARG if `length`, the buffer size in bytes, is below 4. `count` is a number of
// words. The functions in ChipLogs.h parse the logs.
RM_API RM_STATUS CRM_ZozoviCmd_ReadMem(int board, uint32_t address, uint32_t count, void* response, uint32_t length);
RM_API RM_STATUS CRM_ZozoviCmd_GetLogConfig(int board, void* response, uint32_t length);
RM_API RM_STATUS CRM_ZozoviCmd_GetLogData(int board, uint32_t index, void* response, uint32_t length);
RM_API RM_STATUS CRM_ZozoviCmd_GetPanicLog(int board, void* response, uint32_t length);

// Returns true if the chip runs firmware of the second generation, which supports DCB and FIP. Returns false if the
// version cannot be read.
bool CheckForTamrelPhase2Fw(int board);
