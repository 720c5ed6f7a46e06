// Requests for the dump directory of a remote host. Long lists of file names are received in pages, and files in
// pieces.
#include <fcntl.h>
#include <sys/random.h>
#include <unistd.h>

#include "common/FilesLinks.h"
#include "common/HexText.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpSettings.h"
#include "rmapi/remote/ct/Request.h"
#include "rmapi/remote/requests/dumps/RrmApiDumps.h"

// Checks whether the agent has accepted the first request for file names. Returns RM_STATUS_ERROR_NOT_SUPPORTED if the
// agent does not support this request, and otherwise the error code of the reply.
static RM_STATUS getStatusFromFileNamesReply(const CtExchange& exchange)
{
    const bool isUnknownCommand = exchange.reason() == CT_REASON_UNKNOWN_COMMAND;
    return isUnknownCommand ? exchange.getErrorIfRejected(CT_NO_ERROR_CODE) : rule::getVendorByteOrError(exchange);
}

// Returns the status of a reply with a piece of a file. A refusal contains an error code only if its reason is
// CT_REASON_UNABLE_TO_PERFORM and its explanation is 0.
static RM_STATUS getFilePieceReplyStatus(const CtExchange& exchange)
{
    const bool hasErrorCode = exchange.reason() == CT_REASON_UNABLE_TO_PERFORM && exchange.explanation() == 0;
    return hasErrorCode ? rule::getVendorByteAsStatus(exchange) : rule::getGeneralErrorIfRejected(exchange);
}

constexpr RequestStyle COUNT = {.rule = rule::getGeneralErrorIfRejected},
                       DIRECTORY = {.rule = rule::getVendorByteAsStatus};
// RRM_GetDumpFileNames() and RRM_GetDumpFile() send many requests, but must write the trace lines `entry` and `failed`
// only once. So these styles do not contain the two lines, and the functions write them.
constexpr RequestStyle PAGES = {.rule = rule::getGeneralErrorIfRejected,
                                .noReplyStatus = RM_STATUS_ERROR,
                                .traceFormats = {.entry = nullptr, .succeeded = "%s returned OK.\n"}};
constexpr RequestStyle PIECES = {.rule = getFilePieceReplyStatus,
                                 .noReplyStatus = RM_STATUS_ERROR,
                                 .traceFormats = {.entry = nullptr,
                                                  .after = "%s: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x\n",
                                                  .succeeded = PAGES.traceFormats.succeeded}};

// Each format lists its style, opcode, request size, reply capacity, offsets of the port and the host, and timeout in
// seconds (see RequestFormat).
constexpr RequestFormat GET_RETENTION = {COUNT, 0x10B, CT_REQUEST_SIZE, 112};
constexpr RequestFormat SET_RETENTION = {COUNT, 0x119, CT_REQUEST_SIZE, 108};
constexpr RequestFormat GET_DIRECTORY = {DIRECTORY, 0x10C, CT_REQUEST_SIZE, 876};
constexpr RequestFormat SET_DIRECTORY = {DIRECTORY, 0x11D, 380, 108, {260, 268}};
constexpr RequestFormat DELETE_FILES = {
    {.rule = rule::getVendorByteIfAcceptedElse<rule::getVendorByteOrNotSupported>}, 0x11A, CT_REQUEST_SIZE, 108};
constexpr RequestFormat NAMES = {PAGES, 0x10F, 132, CT_REPLY_SIZE, {12, 20}, 4, "RRM_GetDumpFileNames"};
constexpr RequestFormat PIECE = {PIECES, 0x110, 388, CT_REPLY_SIZE, {}, 4, "RRM_GetDumpFile"};

// ---- Settings

RM_STATUS RRM_GetDumpRetentionCount(HBA_NAME host, HBA_NAME port, int32_t* count)
{
    return Request(GET_RETENTION, host, port).readWord(FIRST_FIELD, count);
}

RM_STATUS RRM_SetDumpRetentionCount(HBA_NAME host, HBA_NAME port, uint32_t count)
{
    return Request(SET_RETENTION, host, port).writeWord(FIRST_FIELD, count).send();
}

RM_STATUS RRM_GetDumpDirectoryA(HBA_NAME host, HBA_NAME port, char* directory, uint32_t size)
{
    constexpr uint32_t PATH = 4;  // offset in the payload
    Request request(GET_DIRECTORY, host, port);
    // findReplyBytes() sends the request, and fails if the reply does not contain the first byte of the path.
    if (!request.markFailedIfNull(directory).findReplyBytes(PATH, 1))
        return request.status();
    ByteReader reply = request.readReplyPayloadFrom(PATH);
    const std::string path = reply.text(reply.remaining());
    if (path.size() >= size)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    strcpy(directory, path.c_str());
    return RM_STATUS_OK;
}

// Not supported: only RRM_GetDumpDirectoryA() can read the path. RrmApiDumps.h documents the status.
RM_STATUS RRM_GetDumpDirectoryW(HBA_NAME, HBA_NAME, wchar_t*, uint32_t)
{
    return RM_STATUS_ERROR;
}

RM_STATUS RRM_SetDumpDirectory(HBA_NAME host, HBA_NAME port, const char* directory)
{
    constexpr size_t WIDTH = 256;
    return Request(SET_DIRECTORY, host, port)
        .markFailedUnless(directory && strnlen(directory, WIDTH) < WIDTH)
        .writeText(FIRST_FIELD, directory, WIDTH)
        .send();
}

RM_STATUS RRM_DeleteDumpFiles(HBA_NAME host, HBA_NAME port)
{
    return Request(DELETE_FILES, host, port).send();
}

// ---- Names

static RM_STATUS traceIfFailed(RM_STATUS status, const char* callerName = __builtin_FUNCTION())
{
    if (status != RM_STATUS_OK)
        trace(TRACE_REMOTE, "%s failed. Status=%d\n", callerName, status);
    return status;
}

// Reads the next page of names, and appends the names to the list. `received` is the number of names that the list
// already has, and increases with each name.
static RM_STATUS readPageOfFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST& list, uint32_t& received)
{
    trace(TRACE_REMOTE, "NumberOfEntries=%d", list.count);
    constexpr uint32_t FIRST_INDEX = 4, COUNT_IN_PAGE = 4, PAGE = 16;  // offsets in the payload
    Request request(NAMES, host, port);
    uint32_t count = 0;
    request.writeWord(FIRST_INDEX, received).readWord(COUNT_IN_PAGE, &count);
    request.markFailedUnless(count > 0 && count <= list.count - received, RM_STATUS_ERROR_BAD_DATA);
    const size_t size = size_t{count} * RM_DUMP_NAME_SIZE;
    if (const uint8_t* wire = request.findReplyBytes(PAGE, size))
        for (ByteReader names(wire, size); names.remaining() > 0;)
            copyText(list.names[received++], names.text(RM_DUMP_NAME_SIZE));
    return request.status();
}

// Reads the names of the dump files. list->count is the capacity, and afterwards the number of dump files on the remote
// host. `isRejected` becomes true if the agent rejects the request.
RM_STATUS readDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list, bool& isRejected)
{
    trace(TRACE_ENTRY, "RRM_GetDumpFileNames:");
    isRejected = false;
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    trace(TRACE_REMOTE, "NumberOfEntries=%d", list->count);
    // First read only the number of names. The reply also shows whether the agent supports the request.
    constexpr uint32_t TOTAL = 8;  // offset in the payload
    RequestFormat countFormat = NAMES;
    countFormat.style.rule = getStatusFromFileNamesReply;  // returns a different status for an unknown command
    Request request(countFormat, host, port);
    uint32_t total = 0;
    RM_STATUS status = request.readWord(TOTAL, &total);
    isRejected = request.hasReply() && !request.exchange().isAccepted();
    if (request.isUnknownCommand()) {
        trace(TRACE_DETAIL, "\nRRM_GetDumpFileNames: Rejected. Invalid Command. status=%d", status);
        return status;
    }
    if (status != RM_STATUS_OK)
        return traceIfFailed(status, NAMES.traceName);
    const uint32_t capacity = list->count;
    list->count = total;
    if (total > capacity)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    uint32_t received = 0;  // readPageOfFileNames() adds the names of each page
    while (received < total && status == RM_STATUS_OK)
        status = readPageOfFileNames(host, port, *list, received);
    return traceIfFailed(status, NAMES.traceName);
}

RM_STATUS RRM_GetDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list)
{
    bool isRejected;  // needed only by other callers of readDumpFileNames()
    return readDumpFileNames(host, port, list, isRejected);
}

// ---- Files

// Reads a remote dump file piece by piece, and writes the pieces to a local file. Repeats rejected requests, but not
// for the first piece, because the file may not exist.
static RM_STATUS copyRemoteFileInPieces(HBA_NAME host, HBA_NAME port, const char* name, const Descriptor& copy)
{
    constexpr int MAX_REJECTIONS = 3;                                      // limit for each piece
    constexpr uint32_t POSITION = 24, NAME = 28, SIZES = 4, CONTENT = 12;  // offsets in the payload
    uint32_t size = 0, received = 0;
    int rejections = 0;
    do {
        // The reply contains the size of the file, the size of the piece, and the piece. readWords() sends the request.
        Request request(PIECE, host, port);
        constexpr size_t OF_FILE = 0, OF_PIECE = 1;
        uint32_t sizes[2] = {};
        request.writeWord(POSITION, received)
            .writeText(NAME, name, RM_DUMP_NAME_SIZE)
            .readWords(SIZES, sizes, std::size(sizes));
        const bool isFirstPiece = received == 0;
        const bool isRejected = request.hasReply() && !request.exchange().isAccepted();
        if (isRejected && !isFirstPiece) {
            ++rejections;
            if (rejections == MAX_REJECTIONS)
                return request.status();
            traceIfFailed(request.status(), PIECE.traceName);
            continue;
        }
        if (isFirstPiece)
            size = sizes[OF_FILE];
        const uint32_t length = sizes[OF_PIECE];
        const bool isEmptyFile = size == 0;
        const bool isValidLength = length <= size - received && (length > 0 || isEmptyFile);
        request.markFailedUnless(isValidLength, RM_STATUS_ERROR_BAD_DATA);
        const uint8_t* piece = request.findReplyBytes(CONTENT, length);
        if (!piece)  // also if the agent has rejected the request for the first piece
            return request.status();
        if (!writeAll(copy.get(), {reinterpret_cast<const char*>(piece), length}))
            return RM_STATUS_ERROR_WRITING_FILE;
        received += length;
        rejections = 0;
    } while (received < size);
    return RM_STATUS_OK;
}

// Returns a random name, because other processes may be copying the same dump file. The name of this file is not
// included, because the result could be too long.
static std::string makeTemporaryFileName()
{
    uint64_t random = 0;
    (void)!getrandom(&random, sizeof random, 0);
    return "copy_" + hexText(&random, sizeof random) + UNFINISHED_EXTENSION;
}

// Copies a dump file of a remote host into the dump directory of this host.
RM_STATUS RRM_GetDumpFile(HBA_NAME host, HBA_NAME port, const char* name)
{
    trace(TRACE_ENTRY, "RRM_GetDumpFile:");
    if (!isPlainFileName(name))
        return RM_STATUS_ERROR_INVALID_ARG;
    constexpr size_t DIRECTORY_SIZE = 254;
    char directory[DIRECTORY_SIZE];
    if (const RM_STATUS failed = CRM_GetDumpDirectoryA(directory, sizeof directory))
        return failed;
    // All users may use the directory and the file, because members of the management groups also work with dumps. The
    // umask of this process can reduce these rights.
    constexpr mode_t ALL_MAY_WRITE = 0777, ALL_MAY_READ_AND_WRITE = 0666;
    if (!createDumpDirectory(ALL_MAY_WRITE)) {
        trace(TRACE_ENTRY, "RRM_GetDumpFile: Error creating Dump directory");
        return RM_STATUS_ERROR;
    }
    // Other users can create symbolic links in this directory. openUnlessLinkOfOtherUser() fails if the path leads
    // through such a link.
    const std::string unfinished = std::string(directory) + "/" + makeTemporaryFileName();
    Descriptor copy = openUnlessLinkOfOtherUser(unfinished, O_WRONLY | O_CREAT | O_EXCL, ALL_MAY_READ_AND_WRITE);
    if (!copy)
        return RM_STATUS_ERROR_WRITING_FILE;
    RM_STATUS status = copyRemoteFileInPieces(host, port, name, copy);
    if (status == RM_STATUS_OK && (close(copy.release()) != 0 || !renameDumpFile(unfinished, name)))
        status = RM_STATUS_ERROR_WRITING_FILE;
    if (status != RM_STATUS_OK)
        removeDumpFile(unfinished);
    return traceIfFailed(status);
}
