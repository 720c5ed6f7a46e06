// Mailbox commands: the commands that the firmware of an adapter executes. A caller that sends a sequence of commands
// must hold the semaphore of the port.
//
// Words are 32-bit numbers in the byte order of the host. Word n begins at byte 4n of the mailbox.
//
// Unless their comment says otherwise, the functions below return 0 on success. A failure is also stored in gErrorData.
// The functions then return:
// - on SLI-4 adapters, the result of KDL_IssueMboxWithRetryV2 (Kdl.h)
// - on older adapters, the result of IssueMboxWithRetry()
#pragma once

#include <atomic>

#include "RmTypes.h"
#include "common/Bytes.h"

struct SliMailbox {
    uint8_t bytes[256];

    static constexpr size_t DATA_START = 20;  // offset of the data in commands for dumps, regions and names

    uint8_t& command() { return bytes[1]; }
    uint16_t status() const { return loadLe<uint16_t>(bytes + 2); }
    uint32_t word(size_t n) const { return loadLe<uint32_t>(bytes + 4 * n); }
    void setWord(size_t n, uint32_t value) { storeLe(bytes + 4 * n, value); }
    uint8_t* data() { return bytes + DATA_START; }
};

// The mailbox for SLI-4 adapters. It has the same first 256 bytes, and additional space for longer replies.
struct Sli4Mailbox : SliMailbox {
    uint8_t extraBytes[128];
};
static_assert(sizeof(Sli4Mailbox) == 384);

// The number of words that the driver library sends to an SLI-4 adapter, and copies back.
constexpr int SLI4_MAILBOX_WORDS = 64;
// The number of words that the driver library sends to an older adapter, and copies back, for most commands.
constexpr uint32_t SHORT_MAILBOX_WORDS = 32;
constexpr uint8_t MAILBOX_OWNED_BY_ADAPTER = 0x01;  // a flag in byte 0 of a mailbox

enum MailboxCommand : uint8_t {
    MBX_LOAD_FLASH = 0x01,
    MBX_READ_NV = 0x02,
    MBX_WRITE_NV = 0x03,
    MBX_INIT_LINK = 0x05,
    MBX_DOWN_LINK = 0x06,
    MBX_CONFIG_LINK = 0x07,
    MBX_PART_SLIM = 0x08,
    MBX_CONFIG_RING = 0x09,
    MBX_RESET_RING = 0x0A,
    MBX_READ_CONFIG = 0x0B,
    MBX_READ_RCONFIG = 0x0C,
    MBX_READ_STATUS = 0x0E,
    MBX_READ_XRI = 0x10,
    MBX_READ_REV = 0x11,
    MBX_READ_LINK_STATUS = 0x12,
    MBX_DUMP_MEMORY = 0x17,
    MBX_RESTART = 0x1A,
    MBX_UPDATE_CONFIG = 0x1B,
    MBX_LOAD_PROGRAM = 0x1C,
    MBX_DELETE_LOAD_ENTRY = 0x1D,
    MBX_BEACON = 0x2A,
    MBX_WRITE_VOLATILE = 0x32,
    MBX_READ_FRU = 0x35,
    MBX_BUS_LOOPBACK = 0x84,
    MBX_LOAD_AREA = 0x81,
    MBX_READ_TOPOLOGY = 0x95,
    MBX_LOCAL_ADDRESS = 0x98,
    MBX_SLI_CONFIG = 0x9B,
    MBX_EXPANSION_ROM = 0x9C,
    MBX_SECURITY = 0xF9,
};

enum MailboxStatus : uint16_t {
    MAILBOX_STATUS_OVERHEAT = 0xFA,
    MAILBOX_STATUS_HARD_FAILURE = 0xFC,
    MAILBOX_STATUS_BUSY_RETRY = 0xFD,
    MAILBOX_STATUS_TIMEOUT = 0xFE,
    MAILBOX_STATUS_DRIVER_BUSY = 0xFF,
};

// Return values for failures that have no MailboxStatus.
constexpr int MBX_READ_FAILED = int(0xFFFF0000);
constexpr int MBX_REGISTER_READ_FAILED = int(0xFFFE0000);
constexpr int MBX_REGISTER_WRITE_FAILED = int(0xFFFD0000);
constexpr int MBX_MEMORY_READ_FAILED = int(0xFFFC0000);
constexpr int MBX_SELF_TEST_FAILED = int(0xFFF40000);  // the low bits contain the error number of the self test

// The code and the mailbox status of the last command that failed in this process, on any thread.
struct ErrorData {
    uint16_t command;
    uint16_t status;
    bool operator==(const ErrorData&) const = default;
};
extern std::atomic<ErrorData> gErrorData;

inline void storeLastMailboxFailure(SliMailbox& mailbox)
{
    gErrorData = {mailbox.command(), mailbox.status()};
}

// Returns why the adapter did not reply to the last command of this thread:
// - RM_STATUS_OK if the adapter did reply. It may have refused the command.
// - RM_STATUS_ERROR_HBA_OVERHEAT
// - RM_STATUS_ERROR_MAILBOX_BUSY if the mailbox or the driver was busy
// - RM_STATUS_ERROR_RESPONSE_TIMEOUT
// - RM_STATUS_ERROR_MAILBOX_FAILED if the call failed before it reached the adapter
RM_STATUS getReasonForNoReplyToLastCommand();
// Records the outcome of a command for getReasonForNoReplyToLastCommand(). Code that calls the driver library directly
// must call this function after each command. "result" is what the driver library returned.
void updateReasonForNoReplyToLastCommand(int result, uint16_t mailboxStatus);

// The byte order in which the driver library returns data: 1 for big-endian, 0 for little-endian.
// readAndCountAdapters() (BoardMap.h) sets this variable.
extern uint32_t gHostEndian;

// Sends a prepared mailbox, and copies outSize bytes of the reply back into it. Tries up to 16 times in 8 seconds while
// the mailbox or the driver is busy. inSize is ignored. Does not change gErrorData. Returns:
// - 0 on success
// - RM_STATUS_ERROR_HBA_OVERHEAT if the adapter is too hot
// - MAILBOX_STATUS_HARD_FAILURE, MAILBOX_STATUS_TIMEOUT or MAILBOX_STATUS_BUSY_RETRY
// - the result of the driver library if the driver was busy
// - -1 after all other failures
int IssueMboxWithRetry(int board, SliMailbox* mailbox, int inSize, int outSize);
// Like IssueMboxWithRetry, but records the outcome for getReasonForNoReplyToLastCommand(), and a failure in gErrorData.
int sendMailboxAndRecordFailure(int board, SliMailbox& mailbox, int outSize);

// Commands that the driver library repeats by itself while the adapter is busy. Mailbox.cpp has a table with the fixed
// words of each command.
struct RepeatedCommand;
namespace repeated {
extern const RepeatedCommand READ_NAMES, WRITE_NAMES, WRITE_VOLATILE_NAMES, RESTART, RESTART_WITHOUT_TEST, READ_SENSOR,
    READ_FRU, LOOP_OVER_BUS, BEACON, SECURITY, SECURITY_KEY;
extern const RepeatedCommand READ_NAMES_SLI4, WRITE_NAMES_SLI4, WRITE_VOLATILE_NAMES_SLI4, READ_SENSOR_SLI4,
    LOOP_OVER_BUS_SLI4;
}  // namespace repeated
// The size of the reply to SECURITY_KEY. The caller's mailbox must have space for it.
constexpr uint32_t SECURITY_KEY_WORDS = 124;
// Fills in the fixed words of a command, and sends it. The caller has filled in the other words. Returns the result of
// the driver library, without a change of gErrorData.
int sendCommandWithRetries(int board, const RepeatedCommand& command, SliMailbox& mailbox);

// Converts a MailboxStatus to a status code for users. Returns otherStatus for any other value.
RM_STATUS convertMailboxStatusToRmStatus(int status, RM_STATUS otherStatus);

// ---- Link, rings and resources. The records contain the bytes of the mailbox from byte 4 on.
int ReadNvparms(int board, uint32_t* out);
int InitLink(int board, const uint8_t* record);  // uses only byte 4 of the record
int DownLink(int board, const void* unused);
int ConfigLink(int board, const uint32_t* record);  // 8 words
int ConfigRing(int board, const uint8_t* record);   // 8 bytes
int ResetRing(int board, const void* unused);
int PartSlim(int board, uint8_t out[40]);
int ReadConfig(int board, uint8_t out[44]);
int ReadRconfig(int board, uint8_t out[48]);
int ReadXri(int board, uint8_t out[32]);

// ---- Counters and revision
//
// If "clear" is not 0, the counters are reset after they have been read.
int ReadStatus(int board, uint8_t out[48], int clear);
int ReadLinkStatus(int board, uint8_t out[92]);
int ResetPortStatistics(int board);
// Read the revisions of the firmware and of the chip into the mailbox. ReadRev4() is for SLI-4 adapters. Both functions
// return MBX_READ_FAILED after a failure.
int ReadRev(int board, SliMailbox* mailbox, int sli3Form);
int ReadRev4(int board, Sli4Mailbox* mailbox, int unused);

// ---- Commands of SLI-4 adapters. For other adapters these functions return RM_STATUS_ERROR.
// Returns RM_STATUS_ERROR_NOT_SUPPORTED if the port has no forced link speed.
int ReadForcedLinkSpeed(int board, uint8_t out[252]);
int ReadConfig4(int board, uint8_t out[252]);  // like ReadConfig()
// If the command fails, returns the result of convertMailboxStatusToRmStatus(), for example
// RM_STATUS_ERROR_RESPONSE_TIMEOUT. Returns RM_STATUS_ERROR if convertMailboxStatusToRmStatus() has no special status
// for the failure.
int ReadTopology(int board, uint8_t out[52]);

// ---- Memory, flash and the locally administered address

// Reads up to 58 words of the adapter's memory. Returns RM_STATUS_ERROR_INVALID_ARG for more words, and MBX_READ_FAILED
// if the command fails.
int DumpMemory(int board, void* out, uint32_t address, uint32_t words);
// Writes the first "length" bytes of a configuration region. "total" is the size of the whole region. Returns
// RM_STATUS_ERROR_INVALID_ARG if "length" is more than 236.
int UpdateConfig(int board, const void* data, uint16_t region, uint16_t length, uint32_t total);
int DeleteLoadEntry(int board, const uint8_t programId[8]);
// Read and change the locally administered address (ULA). WriteUla() also restarts the adapter.
int ReadUla(int board, uint32_t out[2]);
int WriteUla(int board, const uint32_t in[2]);

// ---- Restart and state

// Restarts the adapter. Always returns 0.
int Restart(int board, int unused = 0, int unused2 = 0);
// These functions take the adapter away from the driver. It restarts when the caller returns it: with ExclusiveAccess
// (Guards.h) after AutomaticRestart(), and with returnAdapterToDriver() (Restarts.h) after InitializeDraxil(). If the
// firmware is half-written, they do nothing, and return KDL_NOT_SUPPORTED.
int AutomaticRestart(int board, int unused = 0, int unused2 = 0);
int InitializeDraxil(int board);
// Writes the control registers for polled mode, and then returns the adapter to the driver. Returns
// MBX_REGISTER_WRITE_FAILED if a register cannot be written.
int SetPolledMode(int board);
// Returns ADAPTER_READY, 1 if the mailbox is not ready, 3 if the firmware is not ready, MBX_REGISTER_READ_FAILED, or a
// failure of CheckPostStatus.
int GetAdapterState(int board);
constexpr int ADAPTER_READY = 2;
// Reads the result of the power-on self test. Returns 0 if it passed, MBX_SELF_TEST_FAILED plus the error number if it
// failed, and MBX_MEMORY_READ_FAILED if the result cannot be read.
int CheckPostStatus(int board);

// Converts an address of the x86 real mode, which has a segment (upper 16 bits) and an offset (lower 16 bits), to a
// linear address.
uint32_t MapVirtualToPhysical(uint32_t address);

// GetResetNeededStatus_V0() and GetResetNeededStatus_V1() read whether the adapter needs a reset before it runs new
// firmware. They call SLI_CFG_GetResetNeededStatus_V0() and SLI_CFG_GetResetNeededStatus_V1() (ObjectStore.h).
RM_STATUS GetResetNeededStatus_V0(int board, uint8_t record[4]);
RM_STATUS GetResetNeededStatus_V1(int board, uint8_t record[4]);
