// Dumps, firmware logs, and the settings that go with them. The port stands at byte 8 unless a comment says otherwise.
#include <cstdlib>
#include <memory>

#include "RmFirmwareLog.h"
#include "common/Bytes.h"
#include "rmapi/diag/dumps/DumpSettings.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/answers/Repository.h"

namespace agent {

constexpr size_t LONGEST_PAYLOAD = MAX_REPLY_SIZE - 104;

// ---- The dump directory

// 0x10B
static void tellRetention(const Request& request, Reply& reply)
{
    int32_t count = 0;
    reply.refuseInByteOnFailure(LRM_GetDumpRetentionCount(request.name(8), &count));
    reply.number(4, uint32_t(count));
}
static const Handler retention(0x10B, tellRetention);

static const Handler newRetention(0x119, [](const Request& request, Reply& reply) {
    reply.refuseInByteOnFailure(LRM_SetDumpRetentionCount(request.name(8), request.number(4)));
});

// 0x10C
static void tellDirectory(const Request& request, Reply& reply)
{
    char directory[256] = "";
    reply.refuseInByteOnFailure(LRM_GetDumpDirectoryA(request.name(8), directory, sizeof directory));
    reply.text(4, directory, sizeof directory);
}
static const Handler directory(0x10C, tellDirectory);

static const Handler newDirectory(0x11D, [](const Request& request, Reply& reply) {
    reply.refuseInByteOnFailure(LRM_SetDumpDirectory(request.name(260), request.text(4, 256).c_str()));
});

static const Handler deletion(0x11A, [](const Request& request, Reply& reply) {
    reply.acceptWith(statusByte(LRM_DeleteDumpFiles(request.name(8))));
});

// 0x10F: the first name that is wanted at byte 4, the port at 12. Back go the names of this page, all names, and from
// byte 16 the page.
static void tellNames(const Request& request, Reply& reply)
{
    constexpr uint32_t PAGE = (LONGEST_PAYLOAD - 16) / 256;
    const std::unique_ptr<RM_DUMP_FILE_LIST, decltype(&free)> list(
        static_cast<RM_DUMP_FILE_LIST*>(calloc(1, 8 + 256 * PAGE)), free);
    uint32_t stored = 0;
    if (reply.refuseInByteOnFailure(
            CRM_GetDumpFileNames(request.name(12), list.get(), PAGE, request.number(4), &stored)))
        return;
    reply.count(4, stored);
    reply.number(8, list->count);
    reply.bytes(16, list->names, 256 * stored);
}
static const Handler names(0x10F, tellNames);

// 0x110: how much has been received at byte 24, the name at 28. Back go the file's size, the piece's, and the piece.
static void tellPiece(const Request& request, Reply& reply)
{
    constexpr uint8_t UNABLE = 9;
    uint8_t piece[LONGEST_PAYLOAD - 12];
    uint32_t length = sizeof piece, size = 0;
    if (const RM_STATUS status =
            CRM_GetDumpFile(request.text(28, 256).c_str(), int32_t(request.number(24)), piece, &length, &size))
        return reply.refuse(UNABLE, 0, statusByte(status));
    reply.bytes(4, &size, 4);
    reply.count(8, __builtin_bswap32(length));
    reply.bytes(12, piece, __builtin_bswap32(length));
}
static const Handler piece(0x110, tellPiece);

// ---- Dumps and logs. An accept tells their status: a refusal with 34 would be taken for one of security, and
// repeated.

// 0x11B: 0xEFD000 and a mode at byte 4 ask for the log of a controller's processor.
static void generate(const Request& request, Reply& reply)
{
    const bool isEfd = request.number(4) >> 8 == 0xEFD000;
    reply.acceptWith(statusByte(isEfd ? LRM_GenerateEfdDump(request.name(8), request.byte(7), 0)
                                      : LRM_GenerateDump(request.name(16), request.name(8))));
}
static const Handler dump(0x11B, generate);

static const Handler capture(0x770, [](const Request& request, Reply& reply) {
    reply.acceptWith(statusByte(LRM_SetFWLog(request.name(8), request.byte(4), request.byte(5))));
});

static const Handler firmwareLog(0x771, [](const Request& request, Reply& reply) {
    reply.acceptWith(statusByte(LRM_GetFWLog(request.name(8))));
});

// 0x772
static void tellCapture(const Request& request, Reply& reply)
{
    uint8_t values[4] = {};
    reply.refuseInByteOnFailure(LRM_GetFWLogConfig(request.name(8), &values[0], &values[1]));
    reply.bytes(4, values, sizeof values);
}
static const Handler captureState(0x772, tellCapture);

// ---- Settings

static void tellOutcome(RM_STATUS status, Reply& reply)
{
    constexpr uint32_t REBOOT_NEEDED = 0x00FF0018;  // reason and vendor byte
    if (status == RM_STATUS_ERROR_REBOOT_REQUIRED)
        reply.wordAt(12, REBOOT_NEEDED);
    else if (status != RM_STATUS_OK)
        reply.refuseWith(status);
}

// 0x457: the tag at byte 24, the size of the value at 28, the value at 32.
static void setAttribute(const Request& request, Reply& reply)
{
    const uint32_t tag = request.number(24);
    Bytes value = request.bytesFrom(32);
    value.resize(std::min<size_t>(value.size(), request.number(28)));
    if (value.size() >= 4 && (tag == 823 || tag == 584 || tag == 854 || tag == 864))
        convertByteOrder(value.data(), {{0, 4}});
    tellOutcome(LRM_SetAdapterAttribute(request.name(8), tag, value.data(), uint32_t(value.size())), reply);
}
static const Handler attribute(0x457, setAttribute);

// 0x458: a file of the repository at byte 32.
static void setVNTags(const Request& request, Reply& reply)
{
    rmvntagconfigInfo info{.kind = 1};
    copyText(info.path, repositoryPath(request.text(32, request.number(28))));
    tellOutcome(LRM_SetVNTagConfigInfo(request.name(8), &info), reply);
}
static const Handler vnTags(0x458, setVNTags);

// The three numbers of each of its four destinations.
static void turnModule(RM_EVENTLOG_MODULE& module)
{
    convertByteOrder(&module, {{0, 4, 4, 20}, {4, 4, 4, 20}, {8, 4, 4, 20}});
}

// 0x459: the record goes back from byte 8.
static void tellLogging(const Request& request, Reply& reply)
{
    RM_EVENTLOG_CONFIG_ALL config{};
    if (reply.refuseInByteOnFailure(LRM_Get_BC_EventLogConfigDataAll(request.name(8), &config)))
        return;
    convertByteOrder(&config, {{0, 4, 5}});
    for (RM_EVENTLOG_MODULE& module : config.modules)
        turnModule(module);
    reply.bytes(8, &config, 7220);
}
static const Handler logging(0x459, tellLogging);

// 0x45A: the module at byte 24.
static void setModule(const Request& request, Reply& reply)
{
    auto module = loadLe<RM_EVENTLOG_MODULE>(request.paddedBytes(24, 112).data());
    turnModule(module);
    reply.refuseInByteOnFailure(LRM_Set_BC_EventLogConfigDataModule(request.name(8), &module));
}
static const Handler logModule(0x45A, setModule);

// 0x45B: the level and four switches from byte 8, the port at 28.
static void setLevel(const Request& request, Reply& reply)
{
    reply.refuseInByteOnFailure(LRM_Set_BC_EventLogTraceLevel(request.name(28), request.number(8), request.number(12),
                                                              request.number(16), request.number(20),
                                                              request.number(24)));
}
static const Handler level(0x45B, setLevel);

static const Handler defaults(0x45C, [](const Request& request, Reply& reply) {
    reply.refuseInByteOnFailure(LRM_Set_BC_DefaultLoggingConfig(request.name(8)));
});

}  // namespace agent
