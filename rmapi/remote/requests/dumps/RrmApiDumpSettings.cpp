// Requests that change single attributes of a remote adapter, its VN-Tag configuration, and the settings for its
// firmware log.
#include "RmAttributes.h"
#include "RmFirmware.h"
#include "rmapi/cna/VNTagFile.h"
#include "rmapi/firmware/Repository.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/Request.h"
#include "rmapi/remote/requests/dumps/RrmApiDumps.h"

constexpr RequestStyle SETTING = {
    .rule = rule::getStatusWordOrRebootRequired,
    .type = CT_GS4,
    .traceFormats = {.unknownCommand = "%s: Got a reject - not supported on remote host"}};
constexpr RequestStyle LOGGING = {.otherHostStatus = RM_STATUS_ERROR_ILLEGAL_MAC};

// Each format lists its style, opcode, request size, reply capacity, offsets of the port and the host, and timeout in
// seconds (see RequestFormat). The sizes of ATTRIBUTE and VNTAG do not include the value.
constexpr RequestFormat ATTRIBUTE = {SETTING, 0x457, 272, 248};
constexpr RequestFormat VNTAG = {SETTING, 0x458, 276, 248};
constexpr RequestFormat GET_LOGGING = {{.rule = rule::getVendorByteAsStatus}, 0x459};
constexpr RequestFormat SET_MODULE = {LOGGING, 0x45A, 240, 112, {}, 30};
constexpr RequestFormat SET_LEVEL = {LOGGING, 0x45B, 148, 112, {28, 36}, 30};
constexpr RequestFormat SET_DEFAULTS = {LOGGING, 0x45C, CT_REQUEST_SIZE, 112, {}, 30};

constexpr uint32_t TAG = 24, VALUE_SIZE = 28, VALUE = 32;  // offsets in the payload

// ---- Attributes

RM_STATUS RRM_SetAdapterAttribute(HBA_NAME host, HBA_NAME port, uint32_t attribute, const void* value, uint32_t size)
{
    const auto tag = uint16_t(attribute);
    const bool isNumber =
        tag == PfcThrottleState || tag == VNTagState || tag == IscsiBootBiosState || tag == FecEnabled;
    const bool fits = size <= UINT16_MAX && (!isNumber || size >= sizeof(uint32_t));
    Request request(ATTRIBUTE.withSize(ATTRIBUTE.size + (fits ? size : 0)), host, port);
    request.markFailedUnless(fits).writeWord(TAG, tag).writeWord(VALUE_SIZE, size);
    // A number is sent in network byte order, and any other value as bytes.
    return (isNumber ? request.writeWords(VALUE, value, 1) : request.writeBytes(VALUE, value, size)).send();
}

RM_STATUS RRM_SetVNTagConfigInfo(HBA_NAME host, HBA_NAME port, rmvntagconfigInfo* info)
{
    if (const RM_STATUS failed = checkVNTagConfigPathAndSize(info))
        return failed;
    // Only files in the local repository can be sent. So first copy the file into the repository.
    trace(TRACE_REMOTE, "RRM_SetVNTagConfigInfo: Copying local file to local repository");
    if (const RM_STATUS failed = RM_ImportHBAFileA(info->path))
        return failed;
    if (const RM_STATUS failed = RM_SendHBAFileA(host, port, info->path, info->path))
        return failed;

    // Then send the name of the file to the agent, which uses this file from now on. In the repository, the file can
    // have another name.
    std::string name;
    if (const RM_STATUS failed = convertPathToRepositoryFileName(info->path, name))
        return failed;
    const auto size = uint32_t(name.size() + 1);
    return Request(VNTAG.withSize(VNTAG.size + size), host, port)
        .writeWord(VALUE_SIZE, size)
        .writeBytes(VALUE, name.c_str(), size)
        .send();
}

// ---- Settings for the log of the firmware

// Reads what the firmware of a converged adapter logs, and where it writes the log.
RM_STATUS RRM_Get_BC_EventLogConfigDataAll(HBA_NAME host, HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config)
{
    constexpr uint32_t CONFIG = 8;  // offset in the payload of the reply
    RM_EVENTLOG_CONFIG_ALL received{};
    if (const RM_STATUS failed = Request(GET_LOGGING, host, port)
                                     .markFailedIfNull(config)
                                     .readRecord(CONFIG, &received, swap_BC_EventLogConfigDataAll))
        return failed;
    if (received.moduleCount > EVENTLOG_MAX_MODULES)
        return RM_STATUS_ERROR_BAD_DATA;
    *config = received;
    return RM_STATUS_OK;
}

// Changes what one module of the firmware logs.
RM_STATUS RRM_Set_BC_EventLogConfigDataModule(HBA_NAME host, HBA_NAME port, const RM_EVENTLOG_MODULE* module)
{
    constexpr uint32_t MODULE = 24;  // offset in the payload
    return Request(SET_MODULE, host, port).writeRecord(MODULE, module, swap_BC_EventLogConfigDataModule).send();
}

// Sets which messages the firmware of a converged adapter logs. The last four parameters are the destinations of the
// log: 1 sets the level, and 0 does not change it.
RM_STATUS RRM_Set_BC_EventLogTraceLevel(HBA_NAME host, HBA_NAME port, uint32_t level, uint32_t uart, uint32_t ram,
                                        uint32_t nvram, uint32_t tftp)
{
    constexpr uint32_t LEVELS = 8;  // offset in the payload
    const uint32_t words[] = {level, uart, ram, nvram, tftp};
    return Request(SET_LEVEL, host, port).writeWords(LEVELS, words, std::size(words)).send();
}

// Restores the default settings for the log of the firmware.
RM_STATUS RRM_Set_BC_DefaultLoggingConfig(HBA_NAME host, HBA_NAME port)
{
    return Request(SET_DEFAULTS, host, port).send();
}
