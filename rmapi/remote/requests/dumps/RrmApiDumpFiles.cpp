// Requests for the dump directory of another host: its settings, its names in pages, its files in pieces.
#include <fcntl.h>
#include <sys/random.h>
#include <unistd.h>

#include <utility>

#include "common/FilesLinks.h"
#include "common/HexText.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpSettings.h"
#include "rmapi/remote/ct/Request.h"
#include "rmapi/remote/requests/dumps/RrmApiDumps.h"

static RM_STATUS ofFirstPage(const CtExchange& exchange)
{
    return exchange.reason() == CT_REASON_UNKNOWN_COMMAND ? exchange.refusal(0) : rule::vendorReject(exchange);
}

static RM_STATUS ofPiece(const CtExchange& exchange)
{
    return exchange.reason() == CT_REASON_UNABLE_TO_PERFORM && exchange.explanation() == 0 ? rule::vendorByte(exchange)
                                                                                : rule::okOrError(exchange);
}

constexpr RequestStyle COUNT = {.rule = rule::okOrError}, DIRECTORY = {.rule = rule::vendorByte};
// Many requests of one call: it writes the line of its entry itself, and that of a failure.
constexpr RequestStyle PAGES = {
    .rule = rule::okOrError, .noReplyStatus = RM_STATUS_ERROR, .traceFormats = {.entry = nullptr, .succeeded = "%s returned OK.\n"}};
constexpr RequestStyle PIECES = {.rule = ofPiece,
                                 .noReplyStatus = RM_STATUS_ERROR,
                                 .traceFormats = {.entry = nullptr,
                                           .after = "%s: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x\n",
                                           .succeeded = PAGES.traceFormats.succeeded}};

constexpr RequestRow GET_RETENTION = {COUNT, 0x10B, CT_REQUEST_SIZE, 112};
constexpr RequestRow SET_RETENTION = {COUNT, 0x119, CT_REQUEST_SIZE, 108};
constexpr RequestRow GET_DIRECTORY = {DIRECTORY, 0x10C, CT_REQUEST_SIZE, 876};
constexpr RequestRow SET_DIRECTORY = {DIRECTORY, 0x11D, 380, 108, {260, 268}};
constexpr RequestRow DELETE_FILES = {{.rule = rule::acceptStatusOr<rule::vendorByte>}, 0x11A, CT_REQUEST_SIZE, 108};
constexpr RequestRow NAMES = {PAGES, 0x10F, 132, CT_REPLY_SIZE, {12, 20}, 4, "RRM_GetDumpFileNames"};
constexpr RequestRow PIECE = {PIECES, 0x110, 388, CT_REPLY_SIZE, {}, 4, "RRM_GetDumpFile"};

// ---- Settings

RM_STATUS RRM_GetDumpRetentionCount(HBA_NAME host, HBA_NAME port, int32_t* count)
{
    return Request(GET_RETENTION, host, port).readWord(4, count);
}

RM_STATUS RRM_SetDumpRetentionCount(HBA_NAME host, HBA_NAME port, uint32_t count)
{
    return Request(SET_RETENTION, host, port).word(4, count).send();
}

RM_STATUS RRM_GetDumpDirectoryA(HBA_NAME host, HBA_NAME port, char* directory, uint32_t size)
{
    Request request(GET_DIRECTORY, host, port);
    if (!request.require(directory).take(4, 1))
        return request.status();
    ByteReader reply = request.replyAt(4);
    const std::string told = reply.text(reply.remaining());
    if (told.size() >= size)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    strcpy(directory, told.c_str());
    return RM_STATUS_OK;
}

RM_STATUS RRM_GetDumpDirectoryW(HBA_NAME, HBA_NAME, wchar_t*, uint32_t)
{
    return RM_STATUS_ERROR;
}

RM_STATUS RRM_SetDumpDirectory(HBA_NAME host, HBA_NAME port, const char* directory)
{
    constexpr size_t WIDTH = 256;
    return Request(SET_DIRECTORY, host, port)
        .require(directory && strnlen(directory, WIDTH) < WIDTH)
        .text(4, directory, WIDTH)
        .send();
}

RM_STATUS RRM_DeleteDumpFiles(HBA_NAME host, HBA_NAME port)
{
    return Request(DELETE_FILES, host, port).send();
}

// ---- Names

static RM_STATUS logged(RM_STATUS status, const char* builder = __builtin_FUNCTION())
{
    if (status != RM_STATUS_OK)
        trace(TRACE_REMOTE, "%s failed. Status=%d\n", builder, status);
    return status;
}

// Adds the names of one page to those received.
static RM_STATUS readNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST& list, uint32_t& received)
{
    trace(TRACE_REMOTE, "NumberOfEntries=%d", list.count);
    Request request(NAMES, host, port);
    uint32_t count = 0;
    request.word(4, received).readWord(4, &count);
    request.require(count > 0 && count <= list.count - received, RM_STATUS_ERROR_BAD_DATA);
    const size_t size = size_t{count} * RM_DUMP_NAME_SIZE;
    if (const uint8_t* wire = request.take(16, size))
        for (ByteReader names(wire, size); names.remaining() > 0;)
            copyText(list.names[received++], names.text(RM_DUMP_NAME_SIZE));
    return request.status();
}

RM_STATUS readDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list, bool& isRefused)
{
    trace(TRACE_ENTRY, "RRM_GetDumpFileNames:");
    isRefused = false;
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    trace(TRACE_REMOTE, "NumberOfEntries=%d", list->count);
    RequestRow first = NAMES;
    first.style.rule = ofFirstPage;
    Request request(first, host, port);
    uint32_t total = 0, received = 0;
    RM_STATUS status = request.readWord(8, &total);
    isRefused = request.hasReply() && !request.exchange().isAccepted();
    if (request.isUnknownCommand()) {
        trace(TRACE_DETAIL, "\nRRM_GetDumpFileNames: Rejected. Invalid Command. status=%d", status);
        return status;
    }
    if (status != RM_STATUS_OK)
        return logged(status, NAMES.traceName);
    if (total > std::exchange(list->count, total))
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    while (received < total && status == RM_STATUS_OK)
        status = readNames(host, port, *list, received);
    return logged(status, NAMES.traceName);
}

RM_STATUS RRM_GetDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list)
{
    bool isRefused;
    return readDumpFileNames(host, port, list, isRefused);
}

// ---- Files

static RM_STATUS copyPieces(HBA_NAME host, HBA_NAME port, const char* name, const Descriptor& copy)
{
    constexpr int MOST_REFUSALS = 3;  // of one piece
    uint32_t size = 0, received = 0;
    int refusals = 0;
    do {
        Request request(PIECE, host, port);
        uint32_t told[2] = {};  // the file's size, and the piece's
        request.word(24, received).text(28, name, RM_DUMP_NAME_SIZE).readWords(4, told, std::size(told));
        if (received > 0 && request.hasReply() && !request.exchange().isAccepted() && ++refusals < MOST_REFUSALS) {
            logged(request.status(), PIECE.traceName);
            continue;
        }
        if (received == 0)
            size = told[0];
        const uint32_t length = told[1];
        request.require(length <= size - received && (length > 0 || size == 0), RM_STATUS_ERROR_BAD_DATA);
        const uint8_t* piece = request.take(12, length);
        if (!piece)
            return request.status();
        if (!writeAll(copy.get(), {reinterpret_cast<const char*>(piece), length}))
            return RM_STATUS_ERROR_WRITING_FILE;
        received += length;
        refusals = 0;
    } while (received < size);
    return RM_STATUS_OK;
}

// Not after the file: its name may leave no room for more, and others may be copying it too.
static std::string unfinishedName()
{
    uint64_t random = 0;
    (void)!getrandom(&random, sizeof random, 0);
    return "copy_" + hexText(&random, sizeof random) + UNFINISHED_EXTENSION;
}

RM_STATUS RRM_GetDumpFile(HBA_NAME host, HBA_NAME port, const char* name)
{
    trace(TRACE_ENTRY, "RRM_GetDumpFile:");
    if (!isPlainFileName(name))
        return RM_STATUS_ERROR_INVALID_ARG;
    char directory[254];
    if (const RM_STATUS failed = CRM_GetDumpDirectoryA(directory, sizeof directory))
        return failed;
    if (!createDumpDirectory(0777)) {
        trace(TRACE_ENTRY, "RRM_GetDumpFile: Error creating Dump directory");
        return RM_STATUS_ERROR;
    }
    const std::string unfinished = std::string(directory) + "/" + unfinishedName();
    Descriptor copy = openWithoutForeignLinks(unfinished, O_WRONLY | O_CREAT | O_EXCL, 0666);
    if (!copy)
        return RM_STATUS_ERROR_WRITING_FILE;
    RM_STATUS status = copyPieces(host, port, name, copy);
    if (status == RM_STATUS_OK && (close(copy.release()) != 0 || !renameDumpFile(unfinished, name)))
        status = RM_STATUS_ERROR_WRITING_FILE;
    if (status != RM_STATUS_OK)
        removeDumpFile(unfinished);
    return logged(status);
}
