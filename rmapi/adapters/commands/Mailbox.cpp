#include "rmapi/adapters/commands/Mailbox.h"

#include "MakerIds.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "rmapi/adapters/outofservice/Restarts.h"

std::atomic<ErrorData> gErrorData;
uint32_t gHostEndian;

namespace {

// ---- Commands that differ only in their code, their words and their sizes

// The size of the mailbox that a command uses.
enum Form {
    Plain,     // 256 bytes on all adapters
    Either,    // the extended mailbox on SLI-4 adapters, 256 bytes on older adapters
    Sli4Only,  // the extended mailbox. Older adapters do not support the command.
};

// A range of bytes to copy from one buffer to another: the offset in each buffer, and the number of bytes.
struct Copy {
    uint8_t from, to, size;
};

struct Command {
    MailboxCommand code;
    int outSize;  // size of the reply in bytes; not used for an extended mailbox, whose replies have a fixed size
    Form form;
    uint32_t words[3];  // the values of words 1 to 3 of the mailbox
    Copy sent[2];       // copied from the caller's record to the mailbox
    Copy returned;      // copied from the mailbox to the caller
};

constexpr uint32_t ALL = 0xFFFFFFFF;        // the command MBX_READ_NV has this value in words 1 to 3
constexpr uint32_t RESET_ALL = 0xC0000000;  // makes MBX_READ_LINK_STATUS set all counters of the link to 0

// clang-format off
constexpr Command
    // In the last two columns, {4, 8, 1} copies 1 byte from offset 4 in the source to offset 8 in the destination.
    //
    //                 command              size  form      words 1 to 3     sent                        returned
    READ_NVPARMS      {MBX_READ_NV,           44, Plain,    {ALL, ALL, ALL}, {},                         {4, 0, 4}},
    INIT_LINK         {MBX_INIT_LINK,         12, Plain,    {},              {{4, 8, 1}},                {}},
    DOWN_LINK         {MBX_DOWN_LINK,          8, Plain,    {},              {},                         {}},
    CONFIG_LINK       {MBX_CONFIG_LINK,       44, Plain,    {},              {{4, 8, 4}, {12, 16, 20}},  {}},
    PART_SLIM         {MBX_PART_SLIM,         44, Plain,    {},              {},                         {4, 0, 40}},
    CONFIG_RING       {MBX_CONFIG_RING,       36, Plain,    {},              {{0, 4, 8}},                {}},
    RESET_RING        {MBX_RESET_RING,         8, Plain,    {},              {},                         {}},
    READ_CONFIG       {MBX_READ_CONFIG,       48, Plain,    {},              {},                         {4, 0, 44}},
    READ_RCONFIG      {MBX_READ_RCONFIG,      52, Plain,    {},              {},                         {4, 0, 48}},
    READ_STATUS       {MBX_READ_STATUS,       52, Either,   {},              {{0, 4, 4}},                {4, 0, 48}},
    READ_XRI          {MBX_READ_XRI,          36, Plain,    {},              {},                         {4, 0, 32}},
    READ_LINK_STATUS  {MBX_READ_LINK_STATUS,  96, Either,   {},              {},                         {4, 0, 92}},
    RESET_LINK_STATUS {MBX_READ_LINK_STATUS,  96, Either,   {RESET_ALL},     {},                         {}},
    DELETE_LOAD_ENTRY {MBX_DELETE_LOAD_ENTRY,  8, Plain,    {1},             {{0, 8, 8}},                {}},
    READ_ULA          {MBX_LOCAL_ADDRESS,     32, Plain,    {ADDRESS_GUARD}, {},                         {8, 0, 8}},
    WRITE_ULA         {MBX_LOCAL_ADDRESS,     32, Plain,    {ADDRESS_GUARD}, {{0, 8, 8}},                {}},
    READ_CONFIG4      {MBX_READ_CONFIG,        0, Sli4Only, {},              {},                         {4, 0, 252}},
    READ_TOPOLOGY     {MBX_READ_TOPOLOGY,      0, Sli4Only, {},              {},                         {4, 0, 52}};
// clang-format on

// Sends an extended mailbox. Records the result for getReasonForNoReplyToLastCommand(), and a failure also in
// gErrorData.
int sendExtendedMailbox(int board, Sli4Mailbox& mailbox, uint32_t retries)
{
    constexpr uint32_t DELAY_MS = 100;
    const int result = KDL_IssueMboxWithRetryV2(board, &mailbox, SLI4_MAILBOX_WORDS, retries, DELAY_MS);
    updateReasonForNoReplyToLastCommand(result, mailbox.status());
    if (result)
        storeLastMailboxFailure(mailbox);
    return result;
}

void copyMailboxBytes(const Copy& piece, const void* source, void* destination)
{
    if (piece.size)
        memcpy(static_cast<uint8_t*>(destination) + piece.to, static_cast<const uint8_t*>(source) + piece.from,
               piece.size);
}

// Sends a command, and copies the reply to out. command.sent and command.returned define which bytes of the record and
// of the reply are copied. command.form defines whether the mailbox has additional space for a longer reply. `function`
// is the name of the caller for the trace.
int sendCommand(int board, const Command& command, const void* record, void* out, const char* function = nullptr)
{
    const bool isExtended = command.form != Plain && RizIsSli4(board);
    if (command.form == Sli4Only && !isExtended)  // older adapters do not support this command
        return RM_STATUS_ERROR;

    Sli4Mailbox mailbox{};
    mailbox.command() = command.code;
    for (size_t i = 0; i < std::size(command.words); ++i)
        mailbox.setWord(i + 1, command.words[i]);
    for (const Copy& piece : command.sent)
        copyMailboxBytes(piece, record, mailbox.bytes);

    int failed;
    if (isExtended) {
        const bool readsCounters = command.form == Either;
        const uint32_t retries = readsCounters ? 10 : 1;
        failed = sendExtendedMailbox(board, mailbox, retries);
    } else {
        failed = sendMailboxAndRecordFailure(board, mailbox, command.outSize);
    }
    if (failed && isExtended && function)
        trace(TRACE_ADAPTER, "[%s] %s failed (Board:%d, command: %x kdlStatus:%d). mbxStatus = %x.\n", function,
              function, board, command.code, failed, mailbox.status());
    if (!failed)
        copyMailboxBytes(command.returned, mailbox.bytes, out);
    return failed;
}

// Sends a command whose reply contains no data for the caller. The record contains the data of the command, if it has
// any.
int sendAndIgnoreReply(int board, const Command& command, const void* record = nullptr)
{
    return sendCommand(board, command, record, nullptr);
}

int sendAndCopyReply(int board, const Command& command, void* out)
{
    return sendCommand(board, command, nullptr, out);
}

}  // namespace

static void traceFailure(int board, int result, int attempt, uint8_t command, uint16_t status)
{
    trace(TRACE_ADAPTER,
          "[IssueMboxWithRetry] *** IssueMbox failed. IssueMbox status: 0x%x, mbxCommand: 0x%x, mbxStatus: 0x%x, "
          "board: 0x%x\n",
          result, command, status, board);
    switch (status) {
        case MAILBOX_STATUS_OVERHEAT:
            trace(TRACE_ADAPTER, "[IssueMboxWithRetry] MAILBOX_STATUS_OVERHEAT.(mbxCommand: 0x%x, board: 0x%x)\n",
                  command, board);
            break;
        case MAILBOX_STATUS_HARD_FAILURE:
        case MAILBOX_STATUS_TIMEOUT:
            break;
        case MAILBOX_STATUS_BUSY_RETRY:
            trace(TRACE_ADAPTER,
                  "[IssueMboxWithRetry] \tMAILBOX_STATUS_BUSY_RETRY (0xFD). MAILBOX Retry #%d(mbxCommand: 0x%x, "
                  "board: 0x%x)\n",
                  attempt, command, board);
            break;
        case MAILBOX_STATUS_DRIVER_BUSY:
            trace(TRACE_ADAPTER,
                  "[IssueMboxWithRetry] \tDriver busy (0xFF). MAILBOX Retry #%d(mbxCommand: 0x%x, board: 0x%x)\n",
                  attempt, command, board);
            break;
        default:
            trace(TRACE_ADAPTER, "[IssueMboxWithRetry] Unknown error.(mbxCommand: 0x%x, board: 0x%x)\n", command,
                  board);
    }
}

// Tries again only while the mailbox or the driver is busy. Returns 0, a mailbox status, or one of the other failures
// in Mailbox.h.
int IssueMboxWithRetry(int board, SliMailbox* mailbox, int, int outSize)
{
    constexpr int ATTEMPTS = 16;
    constexpr uint32_t PAUSE_US = 500'000;

    int lastFailure = 0;
    constexpr size_t STATUS = 2;  // offset in the mailbox
    storeLe<uint16_t>(mailbox->bytes + STATUS, 0);
    const SliMailbox request = *mailbox;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        // The reply of the previous attempt has overwritten the request.
        // The caller receives the reply of the last attempt.
        *mailbox = request;
        const int driverResult = IssueMbox(board, mailbox, sizeof *mailbox, static_cast<uint32_t>(outSize));
        if (driverResult == 0)
            return 0;
        const uint16_t mailboxStatus = mailbox->status();
        if (isTracing(TRACE_ADAPTER))
            traceFailure(board, driverResult, attempt, mailbox->command(), mailboxStatus);

        if (mailboxStatus == MAILBOX_STATUS_OVERHEAT)
            return RM_STATUS_ERROR_HBA_OVERHEAT;
        if (mailboxStatus == MAILBOX_STATUS_HARD_FAILURE || mailboxStatus == MAILBOX_STATUS_TIMEOUT)
            return mailboxStatus;
        if (mailboxStatus != MAILBOX_STATUS_BUSY_RETRY && mailboxStatus != MAILBOX_STATUS_DRIVER_BUSY)
            return -1;

        // Tries again. If the last attempt finds the driver busy, the caller receives the result of the driver.
        lastFailure = mailboxStatus == MAILBOX_STATUS_BUSY_RETRY ? mailboxStatus : driverResult;
        riz_usleep(PAUSE_US);
    }
    return lastFailure;
}

int sendMailboxAndRecordFailure(int board, SliMailbox& mailbox, int outSize)
{
    const int result = IssueMboxWithRetry(board, &mailbox, sizeof mailbox, outSize);
    updateReasonForNoReplyToLastCommand(result, mailbox.status());
    if (result)
        storeLastMailboxFailure(mailbox);
    return result;
}

// A command that the driver library sends again while the adapter is busy, up to `retries` times.
struct RepeatedCommand {
    MailboxCommand code;
    uint8_t flags;  // byte 0 of the mailbox
    uint32_t words[4];
    uint32_t retries, delayMs;
    uint32_t sentWords = SHORT_MAILBOX_WORDS, returnedWords = SHORT_MAILBOX_WORDS;
};

namespace repeated {
constexpr uint8_t OWNED = MAILBOX_OWNED_BY_ADAPTER;
constexpr uint32_t EXTENDED = 0;  // a special value of sentWords: use the extended mailbox of SLI-4 adapters
// MBX_DUMP_MEMORY can also read a sensor. Word 1 is then SENSOR. Older adapters need SENSOR_WORDS, and the number of
// words to read in word 4.
constexpr uint32_t SENSOR = 0x04, SENSOR_WORDS = 0x14, TEMPERATURE = 0x1040;

// clang-format off
constexpr RepeatedCommand
    // The last columns are optional: the number of 32-bit words to send, and the number of words to receive.
    //                         command             flags   words 1 to 4                 retries  delayMs  sent, returned
    READ_NAMES                {MBX_READ_NV,        0,     {ALL, ALL, ALL},                    10,     500},
    READ_NAMES_SLI4           {MBX_READ_NV,        0,     {},                                 10,     100, EXTENDED},
    WRITE_NAMES               {MBX_WRITE_NV,       0,     {},                                 10,    6000},
    WRITE_NAMES_SLI4          {MBX_WRITE_NV,       0,     {},                                 10,     100, EXTENDED},
    WRITE_VOLATILE_NAMES      {MBX_WRITE_VOLATILE, OWNED, {},                                 10,    6000},
    WRITE_VOLATILE_NAMES_SLI4 {MBX_WRITE_VOLATILE, 0,     {},                                 10,     100, EXTENDED},
    RESTART                   {MBX_RESTART,        OWNED, {},                                 10,     100},
    RESTART_WITHOUT_TEST      {MBX_RESTART,        OWNED, {1},                                10,    6000},
    READ_SENSOR               {MBX_DUMP_MEMORY,    0,     {SENSOR_WORDS, TEMPERATURE, 0, 5},   3,     300},
    READ_SENSOR_SLI4          {MBX_DUMP_MEMORY,    0,     {SENSOR, TEMPERATURE},               3,     300, EXTENDED},
    READ_FRU                  {MBX_READ_FRU,       0,     {},                                  1,     100},
    LOOP_OVER_BUS             {MBX_BUS_LOOPBACK,   0,     {},                                  3,     300},
    LOOP_OVER_BUS_SLI4        {MBX_BUS_LOOPBACK,   0,     {},                                  3,     300, EXTENDED},
    BEACON                    {MBX_BEACON,         OWNED, {},                                  1,     100},
    SECURITY                  {MBX_SECURITY,       0,     {},                                  0,    6000},
    SECURITY_KEY              {MBX_SECURITY,       0,     {},                                 10,    6000, 31, SECURITY_KEY_WORDS};
// clang-format on
}  // namespace repeated

int sendCommandWithRetries(int board, const RepeatedCommand& command, SliMailbox& mailbox)
{
    mailbox.bytes[0] |= command.flags;
    mailbox.command() = command.code;
    // A word that is 0 in the table of commands has no fixed value. The caller may have set it in the mailbox.
    for (size_t i = 0; i < std::size(command.words); ++i)
        if (command.words[i])
            mailbox.setWord(i + 1, command.words[i]);
    const bool usesExtendedMailbox = command.sentWords == repeated::EXTENDED;
    const int result =
        usesExtendedMailbox
            ? KDL_IssueMboxWithRetryV2(board, &mailbox, SLI4_MAILBOX_WORDS, command.retries, command.delayMs)
            : KDL_IssueMboxWithRetry(board, &mailbox, command.sentWords, command.returnedWords, command.retries,
                                     command.delayMs);
    updateReasonForNoReplyToLastCommand(result, mailbox.status());
    return result;
}

// Returns the status code for a MailboxStatus, or otherStatus if `status` is any other number.
RM_STATUS convertMailboxStatusToRmStatus(int status, RM_STATUS otherStatus)
{
    switch (status) {
        case MAILBOX_STATUS_OVERHEAT:
            return RM_STATUS_ERROR_HBA_OVERHEAT;
        case MAILBOX_STATUS_HARD_FAILURE:
            return RM_STATUS_ERROR_MAILBOX_FAILED;
        case MAILBOX_STATUS_TIMEOUT:
            return RM_STATUS_ERROR_RESPONSE_TIMEOUT;
        case MAILBOX_STATUS_BUSY_RETRY:
        case MAILBOX_STATUS_DRIVER_BUSY:
            return RM_STATUS_ERROR_MAILBOX_BUSY;
        default:
            return otherStatus;
    }
}

static thread_local RM_STATUS reasonForNoReplyToLastCommand = RM_STATUS_OK;

RM_STATUS getReasonForNoReplyToLastCommand()
{
    return reasonForNoReplyToLastCommand;
}

// Stores why the adapter did not reply to a command, for getReasonForNoReplyToLastCommand(). If the adapter did reply,
// stores RM_STATUS_OK, even if the adapter has refused the command.
void updateReasonForNoReplyToLastCommand(int result, uint16_t mailboxStatus)
{
    // KDL_MAILBOX_FAILED means that the adapter has refused the command, and so has replied. A mailbox status usually
    // also comes from the adapter.
    const bool hasReplied = result == KDL_OK || result == KDL_MAILBOX_FAILED || mailboxStatus != 0;
    RM_STATUS reason = hasReplied ? RM_STATUS_OK : RM_STATUS_ERROR_MAILBOX_FAILED;
    if (result == KDL_OVERHEATED) {
        reason = RM_STATUS_ERROR_HBA_OVERHEAT;
    } else if (result != KDL_OK) {
        // But some mailbox statuses mean that the adapter did not reply, for example MAILBOX_STATUS_TIMEOUT. The driver
        // library sometimes returns such a status as its result.
        reason = convertMailboxStatusToRmStatus(mailboxStatus, reason);
        reason = convertMailboxStatusToRmStatus(result, reason);
    }
    reasonForNoReplyToLastCommand = reason;
}

// ---- Rings, links, configuration

// Reads the non-volatile (NV) parameters of a port. *out receives only word 1 of the reply, whose meaning is not known.
int ReadNvparms(int board, uint32_t* out)
{
    return sendAndCopyReply(board, READ_NVPARMS, out);
}

int InitLink(int board, const uint8_t* record)
{
    return sendAndIgnoreReply(board, INIT_LINK, record);
}

// Takes the link down. The second parameter is not used.
int DownLink(int board, const void*)
{
    return sendAndIgnoreReply(board, DOWN_LINK);
}

int ConfigLink(int board, const uint32_t* record)
{
    return sendAndIgnoreReply(board, CONFIG_LINK, record);
}

// Reads the settings of the link, at the same offsets as in the record for ConfigLink(). The meaning of the other bytes
// is not known.
int PartSlim(int board, uint8_t out[40])
{
    return sendAndCopyReply(board, PART_SLIM, out);
}

int ConfigRing(int board, const uint8_t* record)
{
    // Only the lower 4 bits of byte 0 and the lower 2 bits of byte 3 have a meaning.
    uint8_t ring[8];
    memcpy(ring, record, sizeof ring);
    ring[0] &= 0x0F;
    ring[3] &= 0x03;
    return sendAndIgnoreReply(board, CONFIG_RING, ring);
}

// A ring is a queue of commands between the driver and the adapter. The second parameter is not used.
int ResetRing(int board, const void*)
{
    return sendAndIgnoreReply(board, RESET_RING);
}

int ReadConfig(int board, uint8_t out[44])
{
    return sendAndCopyReply(board, READ_CONFIG, out);
}

// Reads the settings of a ring, which ConfigRing() writes.
int ReadRconfig(int board, uint8_t out[48])
{
    return sendAndCopyReply(board, READ_RCONFIG, out);
}

// Reads a record that begins with the number of exchanges (XRI).
int ReadXri(int board, uint8_t out[32])
{
    return sendAndCopyReply(board, READ_XRI, out);
}

// Reads the whole configuration of a port. Fails if this configuration does not contain a forced link speed.
int ReadForcedLinkSpeed(int board, uint8_t out[252])
{
    constexpr size_t FORCED_SPEED = 22;  // offset in the configuration
    if (const int failed = sendCommand(board, READ_CONFIG4, nullptr, out, __func__))
        return failed;
    // The field is 0 if the port has no forced link speed.
    return loadLe<uint16_t>(out + FORCED_SPEED) ? 0 : RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Reads the configuration of a port, like ReadConfig(), but only for SLI-4 adapters. The "4" in the name stands for
// SLI-4.
int ReadConfig4(int board, uint8_t out[252])
{
    return sendCommand(board, READ_CONFIG4, nullptr, out, __func__);
}

int ReadTopology(int board, uint8_t out[52])
{
    const int result = sendCommand(board, READ_TOPOLOGY, nullptr, out, __func__);
    if (result == KDL_OVERHEATED)
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    return result ? static_cast<int>(convertMailboxStatusToRmStatus(result, RM_STATUS_ERROR)) : 0;
}

// ---- Counters

// Reads the counters of a port, for example the number of exchanges. If `clear` is not 0, also resets them.
int ReadStatus(int board, uint8_t out[48], int clear)
{
    const uint32_t flag = clear != 0;
    return sendCommand(board, READ_STATUS, &flag, out);
}

int ReadLinkStatus(int board, uint8_t out[92])
{
    return sendAndCopyReply(board, READ_LINK_STATUS, out);
}

int ResetPortStatistics(int board)
{
    if (RizIsSli4(board)) {  // older adapters cannot reset the counters of the link
        if (const int failed = sendAndIgnoreReply(board, RESET_LINK_STATUS))
            return failed;
    }
    // The command that reads the other counters also resets them. The values are not needed.
    constexpr int RESET_COUNTERS = 1;
    uint8_t counters[48];
    return ReadStatus(board, counters, RESET_COUNTERS);
}

// ---- Revision

// Reads the revisions of the firmware and of the chip.
int ReadRev(int board, SliMailbox* mailbox, int sli3Form)
{
    constexpr uint32_t DETAILED = 1u << 31;
    constexpr uint32_t SLI3_FORM = 1u << 27;
    constexpr int SIZE = 128;
    *mailbox = {};
    mailbox->command() = MBX_READ_REV;
    mailbox->setWord(1, DETAILED | (sli3Form ? SLI3_FORM : 0));
    return sendMailboxAndRecordFailure(board, *mailbox, SIZE) ? MBX_READ_FAILED : 0;
}

// Reads the revisions of the firmware and of the chip of an SLI-4 adapter. The last parameter is not used.
int ReadRev4(int board, Sli4Mailbox* mailbox, int)
{
    constexpr uint32_t RETRIES = 10;
    *mailbox = {};
    mailbox->command() = MBX_READ_REV;
    const int result = sendExtendedMailbox(board, *mailbox, RETRIES);
    if (result == 0)
        return 0;
    trace(TRACE_ADAPTER,
          "[ReadRev4] KDL_IssueMboxWithRetryV2 (Board %d): returnStat %d, mbxCommand= 0x%x, mbxStatus=0x%x\n", board,
          result, mailbox->command(), mailbox->status());
    return MBX_READ_FAILED;
}

// ---- Memory, flash, address

int DumpMemory(int board, void* out, uint32_t address, uint32_t words)
{
    constexpr uint32_t MAX_WORDS = 58;
    constexpr uint32_t WORDS_BEFORE = 6;    // number of words in the reply before the data
    constexpr uint8_t HOST_CONTROL = 0x02;  // a flag in byte 0 of the mailbox
    constexpr uint8_t MEMORY = 1;
    if (words > MAX_WORDS)
        return RM_STATUS_ERROR_INVALID_ARG;
    SliMailbox mailbox{};
    mailbox.bytes[0] = HOST_CONTROL;
    mailbox.command() = MBX_DUMP_MEMORY;
    mailbox.bytes[4] = MEMORY;
    mailbox.setWord(3, address & ~3u);  // rounds down to the start of a 32-bit word
    mailbox.setWord(4, words);
    if (sendMailboxAndRecordFailure(board, mailbox, static_cast<int>((words + WORDS_BEFORE) * 4)))
        return MBX_READ_FAILED;
    memcpy(out, mailbox.data(), size_t{words} * 4);
    return 0;
}

int UpdateConfig(int board, const void* data, uint16_t region, uint16_t length, uint32_t total)
{
    constexpr int OUT_SIZE = 120;
    constexpr size_t REQUEST = 4, REGION = 8, LENGTH = 10, REGION_SIZE = 16;  // offsets in the mailbox
    if (length > sizeof(SliMailbox) - SliMailbox::DATA_START)
        return RM_STATUS_ERROR_INVALID_ARG;
    SliMailbox mailbox{};
    mailbox.command() = MBX_UPDATE_CONFIG;
    mailbox.bytes[REQUEST] = KDL_REGION_WRITE;
    storeLe(mailbox.bytes + REGION, region);
    storeLe(mailbox.bytes + LENGTH, length);
    storeLe(mailbox.bytes + REGION_SIZE, total);
    memcpy(mailbox.data(), data, length);
    return sendMailboxAndRecordFailure(board, mailbox, OUT_SIZE);
}

// Deletes a program from the flash. If the adapter is running this program, it continues until the next restart.
int DeleteLoadEntry(int board, const uint8_t programId[8])
{
    return sendAndIgnoreReply(board, DELETE_LOAD_ENTRY, programId);
}

// Reads the locally administered address (ULA).
int ReadUla(int board, uint32_t out[2])
{
    return sendAndCopyReply(board, READ_ULA, out);
}

// Changes the locally administered address (ULA), and restarts the adapter.
int WriteUla(int board, const uint32_t in[2])
{
    ExclusiveAccess access(board);  // its destructor restarts the adapter
    access.enter();                 // ignore a failure: the address is written in any case
    return sendAndIgnoreReply(board, WRITE_ULA, in);
}

// Reads whether the adapter needs a reset before it runs new firmware. This is a second name of the function in
// ObjectStore.h.
RM_STATUS GetResetNeededStatus_V0(int board, uint8_t record[4])
{
    return SLI_CFG_GetResetNeededStatus_V0(board, record);
}

// Like GetResetNeededStatus_V0(), but also reads whether other changes are waiting for the reset. ObjectStore.h
// describes the bytes of the record.
RM_STATUS GetResetNeededStatus_V1(int board, uint8_t record[4])
{
    return SLI_CFG_GetResetNeededStatus_V1(board, record);
}

// ---- Restart and control registers

int Restart(int board, int, int)
{
    ExclusiveAccess(board).enter();  // the destructor runs at once, and restarts the adapter
    return 0;
}

// In spite of its name, this function only takes the adapter away from the driver. The adapter restarts automatically
// when the caller returns it to the driver.
int AutomaticRestart(int board, int, int)
{
    if (!canRestartOrLogReason(board))
        return KDL_NOT_SUPPORTED;
    addCrashRecoveryMarks(board, IN_EXCLUSIVE_ACCESS);
    const int failed = SetBrdEnv(board, KDL_BOARD_EXCLUSIVE);
    GetAdapterState(board);  // waits until the adapter is ready
    return failed;
}

// In spite of its name, this function only takes the adapter away from the driver, and pauses for 2 ms. The caller must
// return the adapter with returnAdapterToDriver().
int InitializeDraxil(int board)
{
    constexpr uint32_t PAUSE_US = 2000;
    if (!canRestartOrLogReason(board))
        return KDL_NOT_SUPPORTED;
    SetBrdEnv(board, KDL_BOARD_EXCLUSIVE);
    riz_usleep(PAUSE_US);
    return 0;
}

int SetPolledMode(int board)
{
    // The control registers that enable polled mode, in the order in which they must be written. The meaning of each
    // value is not known.
    constexpr struct {
        uint32_t offset, value;
    } REGISTERS[] = {{12, 0}, {0, 0xFFFFFFFF}, {20, 0xFFFF}};

    ExclusiveAccess access(board);  // its destructor returns the adapter to the driver
    access.enter();                 // ignore a failure: the registers are written in any case
    for (const auto& each : REGISTERS) {
        if (WriteCtlReg(board, each.value, each.offset))
            return MBX_REGISTER_WRITE_FAILED;
    }
    return 0;
}

// Reads the register KDL_HOST_STATUS until the adapter has set a bit, but at most 500 times. Returns 0, or
// MBX_REGISTER_READ_FAILED.
static int waitForBitInHostStatusRegister(int board, uint32_t bit, bool& isSet)
{
    uint32_t status = 0;
    int readsLeft = 500;
    do {
        if (ReadCtlReg(board, &status, KDL_HOST_STATUS))
            return MBX_REGISTER_READ_FAILED;
        --readsLeft;
    } while (!(status & bit) && readsLeft);
    isSet = readsLeft > 0;  // the last read does not count, even if it has found the bit; the reason is not known
    return 0;
}

// Returns the state of the adapter: 1, 2 or 3. Returns a negative number (MBX_...) after a failure.
int GetAdapterState(int board)
{
    enum { NO_MAILBOX = 1, NO_FIRMWARE = 3 };
    bool isMailboxReady = false, isFirmwareReady = false;
    int failed = waitForBitInHostStatusRegister(board, KDL_HOST_STATUS_MAILBOX_READY, isMailboxReady);
    if (!failed && isMailboxReady)
        failed = waitForBitInHostStatusRegister(board, KDL_HOST_STATUS_FIRMWARE_READY, isFirmwareReady);
    // If the self test has failed, the caller receives its error, and not the state. The error can explain why the
    // adapter is not ready.
    if (!failed)
        failed = CheckPostStatus(board);
    if (failed)
        return failed;
    if (!isMailboxReady)
        return NO_MAILBOX;
    return isFirmwareReady ? ADAPTER_READY : NO_FIRMWARE;
}

int CheckPostStatus(int board)
{
    constexpr uint32_t SELF_TEST = 164;                   // address of the result in the adapter's memory
    enum { ERROR_CODE = 0, DETAIL = 1, HAS_FAILED = 3 };  // bytes of the result
    uint8_t result[4];
    if (ReadMem(board, result, SELF_TEST, sizeof result))
        return MBX_MEMORY_READ_FAILED;
    if (result[HAS_FAILED] == 0)
        return 0;
    // The adapter uses the same error code for two errors. The caller receives a different number for each of them.
    constexpr uint8_t SHARED_CODE = 0x32, SECOND_ERROR = 2;
    constexpr int FIRST_ERROR_NUMBER = 7, SECOND_ERROR_NUMBER = 8;
    int error = result[ERROR_CODE];
    if (error == SHARED_CODE)
        error = result[DETAIL] == SECOND_ERROR ? SECOND_ERROR_NUMBER : FIRST_ERROR_NUMBER;
    return MBX_SELF_TEST_FAILED | error;
}

// The "virtual" address is an address of the x86 real mode: its upper 16 bits are the segment, and its lower 16 bits
// the offset.
uint32_t MapVirtualToPhysical(uint32_t address)
{
    constexpr uint32_t BYTES_PER_SEGMENT = 16;
    return (address >> 16) * BYTES_PER_SEGMENT + (address & 0xFFFF);
}
