// Requests for dumps, firmware logs and their settings. Unless a comment says otherwise, byte 8 of a
// request contains the port.
#include <cstdlib>
#include <memory>

#include "RmAttributes.h"
#include "RmFirmwareLog.h"
#include "common/Bytes.h"
#include "rmapi/diag/dumps/DumpSettings.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/replies/Repository.h"

namespace agent {

// ---- The dump directory

// Request 0x10B reads how many dumps of each adapter this host keeps. The reply contains the number at byte 4, even if
// the request is refused.
static void replyMaxDumpCount(const Request& request, Reply& reply)
{
    int32_t count = 0;
    reply.refuseWithStatusByteOnFailure(LRM_GetDumpRetentionCount(request.name(8), &count));
    reply.writeNumber(4, uint32_t(count));
}
static const Handler retention(0x10B, replyMaxDumpCount);

static const Handler handlerThatSetsMaxDumpCount(0x119, [](const Request& request, Reply& reply) {
    reply.refuseWithStatusByteOnFailure(LRM_SetDumpRetentionCount(request.name(8), request.number(4)));
});

// Request 0x10C: the reply contains the path at byte 4, even if the request is refused.
static void replyDumpDirectoryPath(const Request& request, Reply& reply)
{
    char directory[256] = "";
    reply.refuseWithStatusByteOnFailure(LRM_GetDumpDirectoryA(request.name(8), directory, sizeof directory));
    reply.writeText(4, directory, sizeof directory);
}
static const Handler directory(0x10C, replyDumpDirectoryPath);

static const Handler handlerThatSetsDumpDirectory(0x11D, [](const Request& request, Reply& reply) {
    reply.refuseWithStatusByteOnFailure(LRM_SetDumpDirectory(request.name(260), request.text(4, 256).c_str()));
});

// The agent accepts this request even after a failure, and sends the status in the header of the reply.
static const Handler deleteDumpsHandler(0x11A, [](const Request& request, Reply& reply) {
    reply.acceptAndReportStatus(statusByte(LRM_DeleteDumpFiles(request.name(8))));
});

// Request 0x10F: byte 4 contains the index of the first file name to send. The reply contains the number of names in
// this reply, the number of all names, and the names.
static void replyDumpFileNames(const Request& request, Reply& reply)
{
    constexpr uint32_t FIRST_NAME = 16, NAME_SIZE = 256, PAGE = (MAX_PAYLOAD_SIZE - FIRST_NAME) / NAME_SIZE;
    constexpr size_t LIST_HEAD_SIZE = 8;
    const std::unique_ptr<RM_DUMP_FILE_LIST, decltype(&free)> list(
        static_cast<RM_DUMP_FILE_LIST*>(calloc(1, LIST_HEAD_SIZE + NAME_SIZE * PAGE)), free);
    uint32_t stored = 0;
    if (reply.refuseWithStatusByteOnFailure(
            CRM_GetDumpFileNames(request.name(12), list.get(), PAGE, request.number(4), &stored)))
        return;
    reply.writeCount(4, stored);
    reply.writeNumber(8, list->count);
    reply.writeBytes(FIRST_NAME, list->names, NAME_SIZE * stored);
}
static const Handler names(0x10F, replyDumpFileNames);

// Request 0x110: byte 24 contains the number of bytes that the caller has already received. The reply contains the next
// piece of the file.
static void replyPieceOfDumpFile(const Request& request, Reply& reply)
{
    constexpr uint8_t UNABLE_TO_PERFORM = 9;
    constexpr size_t PIECE = 12;  // offset in the reply
    uint8_t piece[MAX_PAYLOAD_SIZE - PIECE];
    uint32_t length = sizeof piece, size = 0;
    if (const RM_STATUS status =
            CRM_GetDumpFile(request.text(28, 256).c_str(), int32_t(request.number(24)), piece, &length, &size))
        return reply.refuse(UNABLE_TO_PERFORM, 0, statusByte(status));
    // CRM_GetDumpFile() has stored both numbers in network byte order.
    reply.writeBytes(4, &size, 4);
    reply.writeCount(8, __builtin_bswap32(length));
    reply.writeBytes(PIECE, piece, __builtin_bswap32(length));
}
static const Handler piece(0x110, replyPieceOfDumpFile);

// ---- Dumps and logs. The agent accepts these requests even after a failure, and sends the status in the header. The
// library would take a refusal with status 34 for a failure of secure management.

// Request 0x11B: if the word at byte 4 begins with the 24 bits 0xEFD000, the request is for a dump of the controller's
// processor (EFD). The last 8 bits are the mode.
static void generateDump(const Request& request, Reply& reply)
{
    constexpr uint32_t EFD_REQUEST = 0xEFD000;
    const bool isEfd = request.number(4) >> 8 == EFD_REQUEST;
    reply.acceptAndReportStatus(statusByte(isEfd ? LRM_GenerateEfdDump(request.name(8), request.byte(7), 0)
                                                 : LRM_GenerateDump(request.name(16), request.name(8))));
}
static const Handler dumpHandler(0x11B, generateDump);

// Request 0x770 starts or stops the capture of the firmware log. After a failure, the agent accepts the request and
// sends the status, because the library could repeat a refused request.
static const Handler handlerThatStartsOrStopsLogCapture(0x770, [](const Request& request, Reply& reply) {
    reply.acceptAndReportStatus(statusByte(LRM_SetFWLog(request.name(8), request.byte(4), request.byte(5))));
});

// Request 0x771 stores the captured log in a file in the dump directory. After a failure, the agent accepts the request
// and sends the status, because the library could repeat a refused request.
static const Handler handlerThatStoresFirmwareLog(0x771, [](const Request& request, Reply& reply) {
    reply.acceptAndReportStatus(statusByte(LRM_GetFWLog(request.name(8))));
});

// Request 0x772: the reply, even a refusal, contains 1 at byte 4 if a capture of the firmware log is running, and its
// level at byte 5.
static void replyLogCaptureState(const Request& request, Reply& reply)
{
    uint8_t stateAndLevel[4] = {};
    reply.refuseWithStatusByteOnFailure(LRM_GetFWLogConfig(request.name(8), &stateAndLevel[0], &stateAndLevel[1]));
    reply.writeBytes(4, stateAndLevel, sizeof stateAndLevel);
}
static const Handler captureState(0x772, replyLogCaptureState);

// ---- Settings

// Refuses the request after a failure. RM_STATUS_ERROR_REBOOT_REQUIRED is no failure: the agent accepts the request,
// and reports the reboot in the header of the reply.
static void refuseOnFailureOrReportReboot(RM_STATUS status, Reply& reply)
{
    constexpr uint32_t REBOOT_NEEDED = 0x00FF0018;  // the reason is VENDOR_SPECIFIC, and the vendor byte is 0x18
    if (status == RM_STATUS_ERROR_REBOOT_REQUIRED)
        reply.writeMessageWord(12, REBOOT_NEEDED);
    else if (status != RM_STATUS_OK)
        reply.refuseWith(status);
}

// Request 0x457: byte 24 contains the tag, byte 28 the size of the value, byte 32 the value.
static void setAttribute(const Request& request, Reply& reply)
{
    const uint32_t tag = request.number(24);
    Bytes value = request.bytesFrom(32);
    value.resize(std::min<size_t>(value.size(), request.number(28)));
    // The library sends only the values of these four attributes in network byte order.
    const bool isInNetworkOrder =
        tag == PfcThrottleState || tag == VNTagState || tag == IscsiBootBiosState || tag == FecEnabled;
    if (value.size() >= 4 && isInNetworkOrder)
        convertByteOrder(value.data(), {{.offset = 0, .width = 4}});
    refuseOnFailureOrReportReboot(LRM_SetAdapterAttribute(request.name(8), tag, value.data(), uint32_t(value.size())),
                                  reply);
}
static const Handler attribute(0x457, setAttribute);

// Request 0x458: the name of a file in the repository is at byte 32.
static void setVNTagsFromFile(const Request& request, Reply& reply)
{
    rmvntagconfigInfo info{.kind = RM_VNTAG_CONFIG_FILE};
    copyText(info.path, getPathInRepository(request.text(32, request.number(28))));
    refuseOnFailureOrReportReboot(LRM_SetVNTagConfigInfo(request.name(8), &info), reply);
}
static const Handler vnTags(0x458, setVNTagsFromFile);

// Converts the numbers of a log module between network byte order and the byte order of this host. Each of the four
// destinations of the module has three numbers.
static void convertLogModuleByteOrder(RM_EVENTLOG_MODULE& module)
{
    convertByteOrder(&module, {{.offset = 0, .width = 4, .count = 4, .stride = 20},
                               {.offset = 4, .width = 4, .count = 4, .stride = 20},
                               {.offset = 8, .width = 4, .count = 4, .stride = 20}});
}

// Request 0x459: the record begins at byte 8 of the reply.
static void replyLogSettings(const Request& request, Reply& reply)
{
    constexpr size_t RECORD_SIZE = 7220;
    RM_EVENTLOG_CONFIG_ALL config{};
    if (reply.refuseWithStatusByteOnFailure(LRM_Get_BC_EventLogConfigDataAll(request.name(8), &config)))
        return;
    // The record begins with five numbers. A text and the modules follow.
    convertByteOrder(&config, {{.offset = 0, .width = 4, .count = 5}});
    for (RM_EVENTLOG_MODULE& module : config.modules)
        convertLogModuleByteOrder(module);
    reply.writeBytes(8, &config, RECORD_SIZE);
}
static const Handler logging(0x459, replyLogSettings);

// Request 0x45A: the record of the module is at byte 24.
static void setLogSettingsOfModule(const Request& request, Reply& reply)
{
    RM_EVENTLOG_MODULE module;
    const Bytes record = request.zeroPaddedBytes(24, sizeof module);
    memcpy(&module, record.data(), sizeof module);
    convertLogModuleByteOrder(module);
    reply.refuseWithStatusByteOnFailure(LRM_Set_BC_EventLogConfigDataModule(request.name(8), &module));
}
static const Handler logModule(0x45A, setLogSettingsOfModule);

// Request 0x45B: byte 8 contains the new log level. From byte 12 on, a word for each of the four destinations says
// whether its level changes. The port is at byte 28.
static void setLogLevel(const Request& request, Reply& reply)
{
    reply.refuseWithStatusByteOnFailure(LRM_Set_BC_EventLogTraceLevel(request.name(28), request.number(8),
                                                                      request.number(12), request.number(16),
                                                                      request.number(20), request.number(24)));
}
static const Handler level(0x45B, setLogLevel);

static const Handler handlerThatRestoresLogDefaults(0x45C, [](const Request& request, Reply& reply) {
    reply.refuseWithStatusByteOnFailure(LRM_Set_BC_DefaultLoggingConfig(request.name(8)));
});

}  // namespace agent
