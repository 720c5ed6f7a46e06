// Mailbox commands to an adapter's firmware. The caller holds the port's semaphore around any sequence of them.
//
// Words are host-order 32-bit numbers: word n stands at byte 4n. Unless a comment says otherwise, a function returns 0
// on success. A failed command leaves its code and status in gErrorData and returns a driver or mailbox status, 231 for
// an overheated adapter, -1 for any other status of the mailbox, or one of the MBX_* results.
#pragma once

#include <atomic>

#include "RmTypes.h"
#include "common/Bytes.h"

struct SliMailbox {
    uint8_t bytes[256];

    static constexpr size_t DATA_START = 20;  // of dumps, configuration regions and names

    uint8_t& command() { return bytes[1]; }
    uint16_t status() const { return loadLe<uint16_t>(bytes + 2); }
    uint32_t word(size_t n) const { return loadLe<uint32_t>(bytes + 4 * n); }
    void setWord(size_t n, uint32_t value) { storeLe(bytes + 4 * n, value); }
    uint8_t* data() { return bytes + DATA_START; }
};

// For the driver library's calls of SLI-4 adapters: the same head, and room behind it.
struct Sli4Mailbox : SliMailbox {
    uint8_t extraBytes[128];
};
static_assert(sizeof(Sli4Mailbox) == 384);

// Length of a Sli4Mailbox as the driver library wants it, in words.
constexpr int SLI4_MAILBOX_WORDS = 64;
// What the driver library sends and brings back of an older adapter's mailbox, for most commands.
constexpr uint32_t SHORT_MAILBOX_WORDS = 32;
constexpr uint8_t MAILBOX_OWNED_BY_ADAPTER = 0x01;  // byte 0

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

// Results that are no status.
constexpr int MBX_READ_FAILED = int(0xFFFF0000);
constexpr int MBX_REGISTER_READ_FAILED = int(0xFFFE0000);
constexpr int MBX_REGISTER_WRITE_FAILED = int(0xFFFD0000);
constexpr int MBX_MEMORY_READ_FAILED = int(0xFFFC0000);
constexpr int MBX_SELF_TEST_FAILED = int(0xFFF40000);  // the error number is added

// The last failed command of the process, whichever thread sent it.
struct ErrorData {
    uint16_t command;
    uint16_t status;
    bool operator==(const ErrorData&) const = default;
};
extern std::atomic<ErrorData> gErrorData;

inline void recordFailure(SliMailbox& mailbox)
{
    gErrorData = {mailbox.command(), mailbox.status()};
}

// Why the adapter did not answer this thread's last command: too hot (231), busy (150), timed out (254), or a call that
// failed on the way (148). 0: it has answered, if only with a refusal.
RM_STATUS getNoResponseStatus();
// For those who send commands of their own: the result of the driver library and the status in the mailbox.
void recordCommandResult(int result, uint16_t mailboxStatus);

// 1: big-endian adapter data, 0: little-endian host. Set when the adapters are enumerated.
extern uint32_t gHostEndian;

// Issues a prepared mailbox; outSize bytes of it come back. While the mailbox or the driver is busy, the command is
// sent again, 16 times in 8 s. inSize does not count: the whole mailbox is sent. gErrorData is left to the caller.
int IssueMboxWithRetry(int board, SliMailbox* mailbox, int inSize, int outSize);
// The same, and a failure is recorded.
int issueAndRecordFailure(int board, SliMailbox& mailbox, int outSize);

// Commands that the driver library itself sends again while the adapter is busy. Mailbox.cpp has their table.
struct RepeatedCommand;
namespace repeated {
extern const RepeatedCommand READ_NAMES, WRITE_NAMES, WRITE_VOLATILE_NAMES, RESTART, RESTART_WITHOUT_TEST, READ_SENSOR,
    READ_FRU, LOOP_OVER_BUS, BEACON, SECURITY, SECURITY_KEY;
extern const RepeatedCommand READ_NAMES_SLI4, WRITE_NAMES_SLI4, WRITE_VOLATILE_NAMES_SLI4, READ_SENSOR_SLI4,
    LOOP_OVER_BUS_SLI4;
}  // namespace repeated
constexpr uint32_t SECURITY_KEY_WORDS = 124;  // words, in the caller's mailbox for SECURITY_KEY: so many come back
// Adds to the caller's mailbox what such a command always has. The result is that of the driver library, and gErrorData
// is left to the caller.
int issueRepeatedCommand(int board, const RepeatedCommand& command, SliMailbox& mailbox);

// What a mailbox status (MailboxStatus) means to users; the second argument for any other.
RM_STATUS convertMailboxStatus(int status, RM_STATUS otherwise);

// ---- link, rings and resources. Records are laid out as in the mailbox, from byte 4 on.
int ReadNvparms(int board, uint32_t* out);
int InitLink(int board, const uint8_t* record);  // reads its byte 4
int DownLink(int board, const void* unused);
int ConfigLink(int board, const uint32_t* record);  // 8 words
int ConfigRing(int board, const uint8_t* record);   // 8 bytes
int ResetRing(int board, const void* unused);
int PartSlim(int board, uint8_t out[40]);
int ReadConfig(int board, uint8_t out[44]);
int ReadRconfig(int board, uint8_t out[48]);
int ReadXri(int board, uint8_t out[32]);

// ---- counters and revision. A set clear flag resets the counters after they were read.
int ReadStatus(int board, uint8_t out[48], int clear);
int ReadLinkStatus(int board, uint8_t out[92]);
int ResetPortStatistics(int board);
// The answer is the whole mailbox; MBX_READ_FAILED.
int ReadRev(int board, SliMailbox* mailbox, int sli3Form);
int ReadRev4(int board, Sli4Mailbox* mailbox, int unused);

// ---- only on SLI-4 adapters, 1 on others
int ReadForcedLinkSpeed(int board, uint8_t out[252]);  // 2: the port offers none
int ReadConfig4(int board, uint8_t out[252]);
int ReadTopology(int board, uint8_t out[52]);  // fails with 148, 150, 231, 254 or 1

// ---- memory, flash and the locally administered address
int DumpMemory(int board, void* out, uint32_t address, uint32_t words);  // MBX_READ_FAILED; 4 for more than 58 words
// Writes length bytes, at most 236 (else 4), of a configuration region that is total bytes long.
int UpdateConfig(int board, const void* data, uint16_t region, uint16_t length, uint32_t total);
int DeleteLoadEntry(int board, const uint8_t programId[8]);
int ReadUla(int board, uint32_t out[2]);
int WriteUla(int board, const uint32_t in[2]);

// ---- restart and state
int Restart(int board, int unused = 0, int unused2 = 0);
// Leaves the adapter to the caller, whose ExclusiveAccess (Guards.h) gives it back.
int AutomaticRestart(int board, int unused = 0, int unused2 = 0);
int InitializeDraxil(int board);  // the caller gives it back with endExclusiveAccess (Restarts.h)
int SetPolledMode(int board);     // MBX_REGISTER_WRITE_FAILED
// 2: up and ready, 1: its mailbox is not, 3: its firmware is not. Otherwise the result of CheckPostStatus or
// MBX_REGISTER_READ_FAILED.
int GetAdapterState(int board);
constexpr int ADAPTER_READY = 2;
int CheckPostStatus(int board);  // of the power-on self test: MBX_SELF_TEST_FAILED, MBX_MEMORY_READ_FAILED

// Segment and offset as a linear address.
uint32_t MapVirtualToPhysical(uint32_t address);

// Whether new firmware waits for a reset, as SLI_CFG_GetResetNeededStatus_V0 and _V1 (ObjectStore.h) tell it.
RM_STATUS GetResetNeededStatus_V0(int board, uint8_t record[4]);
RM_STATUS GetResetNeededStatus_V1(int board, uint8_t record[4]);
