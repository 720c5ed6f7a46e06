#include "rmapi/adapters/flash/ObjectStore.h"

#include <algorithm>
#include <bit>

#include "common/Log.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/adapters/commands/ConfigMailbox.h"

namespace {

constexpr uint8_t COMMON_SUBSYSTEM = 1;
enum Opcode : uint8_t {
    GET_VERSIONS = 0x23,
    GET_RESET_NEEDED = 0x54,
    READ_OBJECT = 0xAB,
    WRITE_OBJECT = 0xAC,
    LIST_OBJECTS = 0xAD,
    DELETE_OBJECT = 0xAE,
};

constexpr uint32_t MAX_CHUNK_SIZE = 1024;  // bytes of an object that are sent or received with one command
constexpr uint32_t CHUNK_REQUEST = 128;    // length of a request with one data buffer
constexpr size_t MAX_NAME_LENGTH = OBJECT_NAME_SIZE - 1;
constexpr size_t MAX_DIRECTORY_LENGTH = MAX_NAME_LENGTH - 1;
constexpr uint8_t FAILED = 1;             // a response status; the additional status contains the reason
constexpr uint8_t NO_SUCH_OBJECT = 0xA0;  // an additional status

// Offsets in the payload. COUNT is the requested number of bytes or directory entries, and in a response the number
// that the adapter has processed.
constexpr size_t COUNT = 0, POSITION = 4;

// A command that reads, writes, lists or deletes objects. An object is a named file in the flash of the adapter. The
// command can send or receive up to bufferSize bytes of data.
class ObjectCommand : public ConfigMailbox {
public:
    ObjectCommand(Opcode opcode, const char* name, uint32_t bufferSize = 0)
        : ConfigMailbox(
              {.subsystem = COMMON_SUBSYSTEM, .opcode = opcode, .length = getRequestLength(opcode, bufferSize)},
              DATA_AREA_OFFSET + bufferSize)
    {
        SwapString(payload() + NAME, name);  // copies the name, and swaps nothing
        if (bufferSize) {
            storeLe<uint32_t>(payload() + BUFFER_COUNT, 1);
            storeLe(payload() + FIRST_BUFFER, bufferSize);
        }
    }

    // Returns the data area after the mailbox. Both offsets count from the start of the mailbox.
    uint8_t* data() { return header() + (DATA_AREA_OFFSET - EMBEDDED_HEADER_OFFSET); }
    uint32_t word(size_t offset) { return loadLe<uint32_t>(payload() + offset); }
    void setWord(size_t offset, uint32_t value) { storeLe(payload() + offset, value); }
    uint8_t additionalDetails()
    {
        constexpr size_t DETAILS = 6;  // offset in the header, after the additional status
        return header()[DETAILS];
    }

    bool send(int board)
    {
        constexpr uint32_t RETRY_DELAY_MS = 300'000;  // five minutes; the reason for such a long delay is not known
        m_kdlStatus = ConfigMailbox::send(board, RETRY_DELAY_MS);
        return m_kdlStatus == KDL_OK && responseStatus() == 0;
    }
    int kdlStatus() const { return m_kdlStatus; }

    // Like send(), but returns a status code and traces a failure. Do not use this function for WRITE_OBJECT, which
    // has other status codes; see getStatusOfRefusedWrite().
    RM_STATUS sendAndConvertStatus(int board, const char* function, const char* name)
    {
        if (send(board))
            return RM_STATUS_OK;
        trace(TRACE_ADAPTER, "[%s]Error reading %s: kdlStatus %d, rsp status x%04x, rsp additionalStatus x%04x\n",
              function, name, m_kdlStatus, responseStatus(), additionalStatus());
        return responseStatus() == FAILED && additionalStatus() == NO_SUCH_OBJECT ? RM_STATUS_ERROR_INVALID_HANDLE
                                                                                  : RM_STATUS_ERROR;
    }

private:
    // Offsets in the payload. The number of buffers is followed by 12 bytes for each buffer. The first 4 of them
    // contain the length of the buffer.
    static constexpr uint32_t NAME = 8, BUFFER_COUNT = 112, FIRST_BUFFER = 116;

    static uint32_t getRequestLength(Opcode opcode, uint32_t bufferSize)
    {
        if (opcode == DELETE_OBJECT)
            return BUFFER_COUNT;  // this request ends after the name
        return bufferSize ? CHUNK_REQUEST : FIRST_BUFFER;
    }

    int m_kdlStatus = KDL_FAILED;
};

// Checks the name of an object, and whether the driver supports the longer mailboxes that commands for objects need.
RM_STATUS checkObjectNameAndDriverSupport(int board, const char* name, size_t maxLength = MAX_NAME_LENGTH)
{
    if (!name || !*name || strnlen(name, maxLength + 1) > maxLength)
        return RM_STATUS_ERROR_INVALID_ARG;
    return checkExtendedMailboxSupport(board);
}

}  // namespace

bool isBigEndian()
{
    return std::endian::native == std::endian::big;
}

void SwapSizeN(uint8_t* field, int n)
{
    std::reverse(field, field + n);
}

// In spite of its name, this function does not change the order of any bytes.
uint32_t SwapString(uint8_t* destination, const char* name)
{
    constexpr size_t GROUP = 4;
    const size_t length = strnlen(name, MAX_NAME_LENGTH);
    const size_t groups = length / GROUP + 1;  // the last group always contains a terminating zero
    memset(destination, 0, groups * GROUP);
    memcpy(destination, name, length);
    return static_cast<uint32_t>(groups);
}

RM_STATUS checkExtendedMailboxSupport(int board)
{
    KdlDrvInfo info;
    int failed = readDriverAndPortInfo(board, info);
    if (!failed && info.version < KDL_DRV_INFO_FEATURES)
        // readDriverAndPortInfo() returns an older version of the record if it cannot read the newest one. The reason
        // can be an old driver, or only a temporary failure. So try again.
        failed = readDriverAndPortInfo(board, info);
    if (failed)
        trace(TRACE_ADAPTER, "[IsIssueMboxV2ExtSupported]KDL_GetDrvInfo (v4)returned: %d for board: %d", failed, board);
    const bool isSupported = !failed && info.sliMode == KDL_SLI_4 && (info.features & KDL_FEATURE_EXTENDED_MAILBOX);
    // If the driver does not support longer mailboxes, the caller sends no command. In this case,
    // getReasonForNoReplyToLastCommand() must not return the result of an earlier command.
    if (!isSupported)
        updateReasonForNoReplyToLastCommand(failed ? KDL_FAILED : KDL_NOT_SUPPORTED, 0);
    if (failed)
        return RM_STATUS_ERROR;
    return isSupported ? RM_STATUS_OK : RM_STATUS_ERROR_NOT_SUPPORTED;
}

bool IsIssueMboxV2ExtSupported(int board)
{
    return checkExtendedMailboxSupport(board) == RM_STATUS_OK;
}

bool IsPciBusResetSupported(uint8_t board)
{
    KdlDrvInfo info;
    if (const int failed = readDriverAndPortInfo(board, info)) {
        trace(TRACE_ADAPTER, "[IsPciBusResetSupported] KDL_GetDrvInfo(v4) returned: %d for board: %d", failed, board);
        return false;
    }
    return (info.features & KDL_FEATURE_PCI_BUS_RESET) != 0;
}

// ---- Directories

RM_STATUS SLI_CFG_GetObjectListCount(int board, const char* directory, uint32_t* count)
{
    if (!count)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (const RM_STATUS refused = checkObjectNameAndDriverSupport(board, directory, MAX_DIRECTORY_LENGTH))
        return refused;
    ObjectCommand command(LIST_OBJECTS, directory);  // without a buffer, the reply contains only the number of objects
    const RM_STATUS status = command.sendAndConvertStatus(board, __func__, directory);
    if (status == RM_STATUS_OK)
        *count = command.word(COUNT);
    return status;
}

RM_STATUS SLI_CFG_ListObjects(int board, uint8_t* entries, int capacity, const char* directory, uint32_t* returned)
{
    if (!returned || (!entries && capacity))
        return RM_STATUS_ERROR_INVALID_ARG;
    uint32_t count = 0;
    *returned = 0;
    if (const RM_STATUS failed = SLI_CFG_GetObjectListCount(board, directory, &count))
        return failed;
    if (capacity < 0 || count > static_cast<uint32_t>(capacity)) {
        *returned = count;
        return RM_STATUS_ERROR_MORE_DATA;
    }

    constexpr uint32_t ENTRIES_PER_COMMAND = 1;  // the buffer of the command below has space for one entry
    // The number of returned entries is also the index of the next entry.
    for (uint32_t& index = *returned; index < count; ++index) {
        ObjectCommand command(LIST_OBJECTS, directory, OBJECT_ENTRY_SIZE);
        command.setWord(COUNT, index << 16 | ENTRIES_PER_COMMAND);  // two values of 16 bits in one word
        if (const RM_STATUS failed = command.sendAndConvertStatus(board, __func__, directory))
            return failed;
        const uint32_t processed = command.word(COUNT) & 0xFFFF;
        if (processed > ENTRIES_PER_COMMAND)
            trace(TRACE_ADAPTER, "[SLI_CFG_ListObjects]Error reading %s, Actual Count %d > Requested count %d\n",
                  directory, processed, ENTRIES_PER_COMMAND);
        if (processed != ENTRIES_PER_COMMAND)
            return RM_STATUS_ERROR;
        memcpy(entries + size_t{index} * OBJECT_ENTRY_SIZE, command.data(), OBJECT_ENTRY_SIZE);
    }
    return RM_STATUS_OK;
}

// ---- Reading

RM_STATUS SLI_CFG_GetObjectSize(int board, const char* name, uint32_t* size)
{
    if (!size)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (const RM_STATUS refused = checkObjectNameAndDriverSupport(board, name))
        return refused;
    ObjectCommand command(READ_OBJECT, name);  // without a buffer, the reply contains only the size of the object
    if (const RM_STATUS failed = command.sendAndConvertStatus(board, __func__, name))
        return failed;
    *size = command.word(COUNT);
    trace(TRACE_ADAPTER, "[SLI_CFG_GetObjectSize] %s size: 0x%x\n", name, *size);
    return RM_STATUS_OK;
}

RM_STATUS SLI_CFG_ReadObject(int board, const char* name, void* buffer, int bufferSize, uint32_t* bytesRead)
{
    if (!bytesRead)
        return RM_STATUS_ERROR_INVALID_ARG;
    *bytesRead = 0;
    uint32_t size = 0;
    const RM_STATUS failed = SLI_CFG_GetObjectSize(board, name, &size);
    if (failed || size == 0)
        return failed;
    if (buffer && bufferSize % 4)  // the buffer must consist of whole 32-bit words
        return RM_STATUS_ERROR_INVALID_ARG;
    if (!buffer || bufferSize < 0 || static_cast<uint32_t>(bufferSize) < size) {
        *bytesRead = size;
        return RM_STATUS_ERROR_MORE_DATA;
    }

    constexpr size_t FLAGS = 4;  // offset in the response
    constexpr uint32_t END_OF_OBJECT = 1u << 31;
    // The number of bytes read is also the offset of the next bytes.
    for (uint32_t& offset = *bytesRead; offset < size;) {
        const uint32_t wanted = std::min(size - offset, MAX_CHUNK_SIZE);
        ObjectCommand command(READ_OBJECT, name, MAX_CHUNK_SIZE);
        command.setWord(COUNT, wanted);
        command.setWord(POSITION, offset);
        trace(TRACE_ADAPTER,
              "[SLI_CFG_ReadObject]Call KDL_IssueMboxWithRetryV2 for %s object: readOffset: 0x%x, desiredReadLength: "
              "%d, hostBufferDescriptorCount: %d, hostBufferSize: %d, request_length: %d\n",
              name, offset, wanted, 1, MAX_CHUNK_SIZE, CHUNK_REQUEST);
        if (const RM_STATUS failed = command.sendAndConvertStatus(board, __func__, name))
            return failed;
        const uint32_t processed = command.word(COUNT);
        if (processed > wanted)  // the adapter has sent more than it should
            return RM_STATUS_ERROR_MORE_DATA;
        memcpy(static_cast<uint8_t*>(buffer) + offset, command.data(), processed);
        offset += processed;
        trace(TRACE_ADAPTER, "[SLI_CFG_ReadObject]pReadSubRsp->actualReadLength: 0x%x\n", processed);
        if (command.word(FLAGS) & END_OF_OBJECT)
            break;
        if (processed == 0)
            return RM_STATUS_ERROR;  // without new data, the loop would never end
    }
    return RM_STATUS_OK;
}

// ---- Writing

// Returns the status code for a write command that the adapter has refused.
static RM_STATUS getStatusOfRefusedWrite(ObjectCommand& command)
{
    constexpr int ANY = -1;
    constexpr uint8_t INCOMPATIBLE_DATA = 0xA2;
    // The response gives the reason for the refusal in two bytes: a code, and for some codes also details. The first
    // row that matches determines the status.
    constexpr struct {
        uint8_t reason;
        int details;
        RM_STATUS status;
        const char* text;
    } ROWS[] = {
        {INCOMPATIBLE_DATA, 0, RM_STATUS_ERROR_INCOMP_IMAGE, nullptr},
        {INCOMPATIBLE_DATA, 1, RM_STATUS_ERROR_FLASH_PART, nullptr},
        {INCOMPATIBLE_DATA, 2, RM_STATUS_ERROR_ASIC_VERSION, nullptr},
        {INCOMPATIBLE_DATA, 3, RM_STATUS_ERROR_INCOMPATIBLE_OBJECT, nullptr},
        {INCOMPATIBLE_DATA, ANY, RM_STATUS_ERROR_INCOMPATIBLE_OBJECT_GENERAL, nullptr},
        {0x56, ANY, RM_STATUS_ERROR_FW_SIGNATURE_INVALID, "Invalid Digital Signature"},
        {0x57, ANY, RM_STATUS_ERROR_FW_SIGNATURE_MISSING, "Missing Digital Signature"},
        {0x58, ANY, RM_STATUS_ERROR_DOWNLOAD_PROHIBITED, "Firmware download disabled"},
        {0xE1, ANY, RM_STATUS_ERROR_FW_SIGNATURE, "Bad magic number in subfile header"},
        {0xEB, ANY, RM_STATUS_ERROR_FW_NOT_FOR_MODEL, "This firmware version is not supported on this HBA model"},
        {0xEC, ANY, RM_STATUS_ERROR_PORT_SYNC,
         "The operation could not be completed because one or more ports are not running the most recent firmware "
         "image"},
    };
    constexpr uint8_t NO_REASON = 0;  // no row contains this number
    const bool hasReason = command.responseStatus() == FAILED;
    const uint8_t reason = hasReason ? command.additionalStatus() : NO_REASON, details = command.additionalDetails();
    if (reason == NO_SUCH_OBJECT)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    for (const auto& row : ROWS) {
        if (reason != row.reason || (row.details != ANY && details != row.details))
            continue;
        if (row.text)
            trace(TRACE_ADAPTER, "[SLI_CFG_WriteObject] %s:pWriteSubRsp->additionalStatus: 0x%x\n", row.text, reason);
        else
            trace(TRACE_ADAPTER,
                  "[SLI_CFG_WriteObject] An attempt was made to write an object with data that is incompatible with "
                  "the physical device:pWriteSubRsp->additionalStatus: 0x%x, pWriteSubRsp->additionalStatus2 0x%x\n",
                  reason, details);
        return row.status;
    }
    trace(TRACE_ADAPTER, "[SLI_CFG_WriteObject] General error:pWriteSubRsp->additionalStatus: 0x%x\n",
          command.additionalStatus());
    return RM_STATUS_ERROR;
}

// Returns what the adapter needs before it uses the new data: RM_STATUS_OK for nothing, or an ObjectActivation.
// `command` contains the response to the last chunk.
static RM_STATUS getRequiredActivation(ObjectCommand& command, bool canResetPci)
{
    constexpr size_t CHANGE_STATUS = 4, OTHER_CHANGES = 5;  // offsets in the payload
    // RESET_OR_PCI_RESET requires a reset of the PCI bus only if other changes are waiting too. It is not known how
    // OTHER_RESET differs from RESET.
    enum : uint8_t { NOTHING = 0, REBOOT = 1, RESET_OR_PCI_RESET = 2, RESET = 3, OTHER_RESET = 4, PCI_RESET = 5 };
    const uint8_t change = command.payload()[CHANGE_STATUS];
    const bool hasOtherChanges = command.payload()[OTHER_CHANGES] & 1;
    trace(TRACE_ADAPTER, "[SLI_CFG_WriteObject]pWriteSubRsp->change_status: 0x%x\n", change);
    switch (change) {
        case NOTHING:
            return RM_STATUS_OK;
        case REBOOT:
            return ACTIVATION_REBOOT;
        case RESET_OR_PCI_RESET:
            trace(TRACE_ADAPTER, "[SLI_CFG_WriteObject] bPciResetSupport: %d, pWriteSubRsp->csf: 0x%x\n", canResetPci,
                  hasOtherChanges);
            if (!hasOtherChanges)
                return ACTIVATION_RESET;
            // ACTIVATION_PENDING_RESET is a normal reset, which also activates the other changes.
            return canResetPci ? ACTIVATION_PCI_RESET : ACTIVATION_PENDING_RESET;
        case RESET:
        case OTHER_RESET:
            return ACTIVATION_RESET;
        case PCI_RESET:
            trace(TRACE_ADAPTER, "[SLI_CFG_WriteObject] bPciResetSupport: %d, status: 0x%x\n", canResetPci,
                  ACTIVATION_PCI_RESET);
            return ACTIVATION_PCI_RESET;  // needed even if the driver cannot perform this reset
        default:
            return RM_STATUS_ERROR;
    }
}

static void traceWriteFailure(const ObjectCommand& command, const char* name, uint32_t offset, uint32_t length)
{
    trace(TRACE_ADAPTER,
          "[SLI_CFG_WriteObject]Error writing %s object: writeOffset: 0x%x, desiredWriteLength: %d, "
          "hostBufferDescriptorCount: %d, hostBufferSize: %d, request_length: %d, kdlStatus %d, rsp status "
          "x%04x, rsp additionalStatus x%04x\n",
          name, offset, length, 1, MAX_CHUNK_SIZE, CHUNK_REQUEST, command.kdlStatus(), command.responseStatus(),
          command.additionalStatus());
}

RM_STATUS SLI_CFG_WriteObject(int board, const char* name, const void* data, int length, int* written, int commit)
{
    // Flags in the same word as the length of the chunk
    constexpr uint32_t LAST_CHUNK = 1u << 31, NO_COMMIT = 1u << 30, CAN_RESET_PCI = 1u << 29;
    if (!data || !written || length < 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    *written = 0;
    if (length == 0)
        return RM_STATUS_OK;
    if (length % 4)
        return RM_STATUS_ERROR_INCOMP_IMAGE;
    if (const RM_STATUS refused = checkObjectNameAndDriverSupport(board, name))
        return refused;

    const bool canResetPci = IsPciBusResetSupported(static_cast<uint8_t>(board));
    const uint32_t lastFlags = LAST_CHUNK | (canResetPci ? CAN_RESET_PCI : 0);
    const uint32_t size = static_cast<uint32_t>(length);
    for (uint32_t offset = 0;;) {
        const uint32_t chunk = std::min(size - offset, MAX_CHUNK_SIZE);
        const bool isLast = offset + chunk == size;
        ObjectCommand command(WRITE_OBJECT, name, MAX_CHUNK_SIZE);
        command.setWord(COUNT, chunk | (isLast ? lastFlags : 0) | (commit ? 0 : NO_COMMIT));
        command.setWord(POSITION, offset);
        memcpy(command.data(), static_cast<const uint8_t*>(data) + offset, chunk);
        if (isLast)
            trace(TRACE_ADAPTER,
                  "[SLI_CFG_WriteObject]Call KDL_IssueMboxWithRetryV2 for %s object: writeOffset: 0x%x, "
                  "desiredWriteLength: %d, hostBufferDescriptorCount: %d, hostBufferSize: %d, request_length: %d\n",
                  name, offset, chunk, 1, MAX_CHUNK_SIZE, CHUNK_REQUEST);
        if (!command.send(board)) {
            traceWriteFailure(command, name, offset, chunk);
            return getStatusOfRefusedWrite(command);
        }

        const uint32_t processed = command.word(COUNT);
        if (processed > chunk)
            trace(TRACE_ADAPTER, "[SLI_CFG_WriteObject]Error: Actual length %d > Request length %d \n", processed,
                  chunk);
        if (processed > chunk || processed == 0)  // 0 would cause an endless loop
            return RM_STATUS_ERROR;
        // The adapter may have written only a part of the chunk. Then the next command continues there.
        offset += processed;
        *written = static_cast<int>(offset);
        if (offset == size)  // the object is complete
            return getRequiredActivation(command, canResetPci);
    }
}

RM_STATUS SLI_CFG_DeleteObject(int board, const char* name)
{
    if (const RM_STATUS refused = checkObjectNameAndDriverSupport(board, name))
        return refused;
    return ObjectCommand(DELETE_OBJECT, name).sendAndConvertStatus(board, __func__, name);
}

// ---- Firmware versions

RM_STATUS SLI_CFG_GetFwVersion(int board, char versions[64])
{
    constexpr size_t WIDTH = 32;
    if (!versions)
        return RM_STATUS_ERROR_INVALID_ARG;
    trace(TRACE_ADAPTER, "[SLI_CFG_GetFwVersion] Entered\n");
    if (const RM_STATUS failed = checkExtendedMailboxSupport(board))
        return failed;
    ConfigMailbox mailbox({.subsystem = COMMON_SUBSYSTEM, .opcode = GET_VERSIONS, .length = 2 * WIDTH});
    const int kdlStatus = mailbox.send(board);
    trace(TRACE_ADAPTER, "[SLI_CFG_GetFwVersion] MBX: kdlStat=%x, sliConfigStat=%x, SubCmdStat=%d\n", kdlStatus,
          mailbox.status(), mailbox.responseStatus());
    if (kdlStatus || mailbox.status() || mailbox.responseStatus()) {
        trace(TRACE_ADAPTER, "[SLI_CFG_GetFwVersion]: Failed to retrieve the firmware version\n");
        return RM_STATUS_ERROR;
    }
    ByteReader in = mailbox.responseBuffer();
    ByteWriter out(versions, 2 * WIDTH);
    for (int i = 0; i < 2; ++i)
        out.text(in.text(WIDTH), WIDTH);
    return RM_STATUS_OK;
}

// Reads the version of the running firmware into "first", and the version in flash into "second".
RM_STATUS CLU_SLI_CFG_GetFwVersion(int board, char* first, char* second)
{
    if (!first || !second)
        return RM_STATUS_ERROR_INVALID_ARG;
    constexpr size_t WIDTH = 32;
    char versions[2 * WIDTH];
    if (const RM_STATUS failed = SLI_CFG_GetFwVersion(board, versions))
        return failed;
    memcpy(first, versions, WIDTH);
    memcpy(second, versions + WIDTH, WIDTH);
    return RM_STATUS_OK;
}

// ---- Is a reset needed?

namespace {

// Offsets in the response of the adapter, and in the record for the caller (see ObjectStore.h).
constexpr size_t NEEDED_CHANGE = 0, OTHER_CHANGES_WAITING = 1, VERSION_FLAGS = 3;
constexpr uint8_t SUPPORTS_VERSION_1 = 0x80;  // one of the VERSION_FLAGS

// The command that reads whether a reset is needed, in one of its two versions.
struct ResetNeededCommand : ConfigMailbox {
    explicit ResetNeededCommand(uint8_t version)
        : ConfigMailbox({.subsystem = COMMON_SUBSYSTEM, .opcode = GET_RESET_NEEDED, .version = version, .length = 4})
    {
    }
    bool succeeded() const { return kdlStatus == KDL_OK && status() == 0 && responseStatus() == 0; }
    RM_STATUS getFailureStatus() const
    {
        constexpr uint8_t UNKNOWN_COMMAND = 0x69;
        return additionalStatus() == UNKNOWN_COMMAND ? RM_STATUS_ERROR_FW_NOT_SUPPORTED : RM_STATUS_ERROR;
    }

    int kdlStatus = KDL_FAILED;
};

}  // namespace

RM_STATUS SLI_CFG_GetResetNeededStatus_V0(int board, uint8_t record[4])
{
    if (!record)
        return RM_STATUS_ERROR_INVALID_ARG;
    trace(TRACE_ADAPTER, "[SLI_CFG_GetResetNeededStatus_V0] Entered\n");
    memset(record, 0, 4);
    if (const RM_STATUS failed = checkExtendedMailboxSupport(board))
        return failed;
    constexpr uint8_t VERSION = 0;  // of the command
    ResetNeededCommand command(VERSION);
    trace(TRACE_ADAPTER,
          "[SLI_CFG_GetResetNeededStatus_V0] MBX Cmd: opCode=0x%x, subSystem=0x%x, request_length=0x%x, version=0x%x\n",
          GET_RESET_NEEDED, COMMON_SUBSYSTEM, 4, 0);
    command.kdlStatus = command.send(board);
    trace(TRACE_ADAPTER,
          "[SLI_CFG_GetResetNeededStatus_V0] MBX Rsp: kdlStat=%x, sliConfigStat=0x%x, SubCmdStat=0x%x, "
          "SubCmdAddlStat=0x%x\n",
          command.kdlStatus, command.status(), command.responseStatus(), command.additionalStatus());
    if (!command.succeeded()) {
        trace(TRACE_ADAPTER,
              "[SLI_CFG_GetResetNeededStatus_V0]: Failed to retrieve the firmware version status. rmStatus=%d\n",
              command.getFailureStatus());
        return command.getFailureStatus();
    }
    record[NEEDED_CHANGE] = command.payload()[NEEDED_CHANGE];
    trace(TRACE_ADAPTER, "[SLI_CFG_GetResetNeededStatus_V0] Succeeded: change_status=0x%x\n", record[NEEDED_CHANGE]);
    return RM_STATUS_OK;
}

// Reads what the adapter needs before it runs new firmware, and whether other changes are waiting. ObjectStore.h
// describes the record.
RM_STATUS SLI_CFG_GetResetNeededStatus_V1(int board, uint8_t record[4])
{
    constexpr uint8_t CAN_RESET_PCI = 0x04;
    if (!record)
        return RM_STATUS_ERROR_INVALID_ARG;
    trace(TRACE_ADAPTER, "[SLI_CFG_GetResetNeededStatus_V1] Entered\n");
    memset(record, 0, 4);
    if (const RM_STATUS failed = checkExtendedMailboxSupport(board))
        return failed;
    constexpr uint8_t VERSION = 1;  // of the command
    ResetNeededCommand command(VERSION);
    // Version 1 of the command tells the adapter whether the driver can reset the PCI bus. So the reply can depend on
    // it.
    const bool canResetPci = IsPciBusResetSupported(static_cast<uint8_t>(board));
    command.payload()[0] = canResetPci ? CAN_RESET_PCI : 0;
    // In this trace, "prc" says whether the driver can reset the PCI bus. The other two values are always 0.
    trace(TRACE_ADAPTER, "[SLI_CFG_GetResetNeededStatus_V1] MBX Cmd: pmc=0x%x, ndc=0x%x, prc=0x%x\n", 0, 0,
          canResetPci);
    command.kdlStatus = command.send(board);
    record[VERSION_FLAGS] = command.payload()[VERSION_FLAGS] & SUPPORTS_VERSION_1;
    trace(TRACE_ADAPTER,
          "[SLI_CFG_GetResetNeededStatus_V1] MBX Rsp: kdlStat=%x, sliConfigStat=0x%x, SubCmdStat=0x%x, "
          "SubCmdAddlStat=0x%x, v1=%d\n",
          command.kdlStatus, command.status(), command.responseStatus(), command.additionalStatus(),
          record[VERSION_FLAGS] != 0);
    // Without the flag SUPPORTS_VERSION_1, the firmware does not support version 1 of the command. Then this function
    // fails even if the command has succeeded: getFailureStatus() never returns RM_STATUS_OK.
    if (!command.succeeded() || !record[VERSION_FLAGS]) {
        trace(TRACE_ADAPTER,
              "[SLI_CFG_GetResetNeededStatus_V1]: Failed to retrieve the firmware version status. rmStatus = %d\n",
              command.getFailureStatus());
        return command.getFailureStatus();
    }
    record[NEEDED_CHANGE] = command.payload()[NEEDED_CHANGE];
    record[OTHER_CHANGES_WAITING] = command.payload()[OTHER_CHANGES_WAITING] & 1;
    trace(TRACE_ADAPTER, "[SLI_CFG_GetResetNeededStatus_V1] Succeeded: change_status=0x%x, csf=%d, v1=%d\n",
          record[NEEDED_CHANGE], record[OTHER_CHANGES_WAITING], 1);
    return RM_STATUS_OK;
}
