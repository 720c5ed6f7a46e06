#include "rmapi/remote/requests/RrmApiNodeInfo.h"

#include <cstdio>
#include <optional>
#include <span>
#include <string>

#include "RmHost.h"
#include "common/HostAddress.h"
#include "common/Log.h"
#include "rmapi/adapters/inventory/FeatureLog.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/transport/AddressTable.h"

enum : uint16_t {
    NODES = 0x178,
    NODE_COUNT_V2 = 0x17C,
};

constexpr char BUILDER[] = "RRM_GetAllNodeInfo";
constexpr uint32_t REPLY_DATA = 120;  // the count, or entries

namespace {

struct Question {
    HBA_NAME host;
    HBA_NAME port;
    std::optional<uint8_t> kind;  // of targets; only the second version of the requests tells it
};

}  // namespace

// ---- What the log tells of replies that cannot be right

// Empty for a host that has left the table of addresses.
static std::string hostText(const HBA_NAME& host)
{
    char text[40];
    RM_IP_INFO address;
    return findIpAddress(host, &address) == RM_STATUS_OK ? CRM_IPtoStrA(&address, text) : "";
}

template <typename... Numbers>
static RM_STATUS badCount(const Question& question, const char* problem, Numbers... numbers)
{
    const std::string host = hostText(question.host);
    if (host.empty())
        return RM_STATUS_ERROR_BAD_DATA;
    char text[128];
    snprintf(text, sizeof text, problem, numbers...);
    LogMessage2(LogFp, "%s: ", BUILDER);
    LogMessage2(LogFp, "initreq - %s for host %s", text, host.c_str());
    return RM_STATUS_ERROR_BAD_DATA;
}

template <typename... Numbers>
static RM_STATUS badPage(const Question& question, int page, const char* problem, Numbers... numbers)
{
    char text[128];
    snprintf(text, sizeof text, problem, numbers...);
    const uint8_t* host = question.host.wwn;
    LogMessage2(LogFp, "%s: ", BUILDER);
    LogMessage2(LogFp, "Loop# %d: %s for host %d.%d.%d.%d, adapter %s", page, text, host[4], host[5], host[6], host[7],
                Convert::toString(&question.port).c_str());
    return RM_STATUS_ERROR_BAD_DATA;
}

// ---- The length of the list

static RM_STATUS readCount(const Question& question, uint32_t& count)
{
    const bool isV2 = question.kind.has_value();
    CtExchange exchange(isV2 ? NODE_COUNT_V2 : NODES, isV2 ? 140 : 136, CT_REPLY_SIZE, CT_GS3, BUILDER);
    ByteWriter& payload = exchange.payload(isV2 ? 20 : 16);
    payload.raw(question.port);
    payload.raw(question.host);
    if (const RM_STATUS failed = exchange.issue(question.host, question.port))
        return failed;
    if (const RM_STATUS refused = exchange.refusal(exchange.vendorUnique()))
        return refused;

    const uint32_t size = exchange.announced(), length = size - REPLY_DATA;
    if (size > CT_REPLY_SIZE)
        return badCount(question, "received data size %d > orig. receive size %d", size, CT_REPLY_SIZE);
    if (exchange.readNumber(REPLY_DATA, &count) != RM_STATUS_OK)
        return badCount(question, "returned data length %d (0x%x) > request length %d", length, length, CT_REPLY_SIZE);
    return RM_STATUS_OK;
}

// ---- Its pages

static void writePageRequest(CtExchange& exchange, const Question& question, uint32_t index)
{
    constexpr uint32_t PAGE = 1;
    ByteWriter& payload = exchange.payload(4);
    payload.u32be(PAGE);
    payload.u32be(index);
    payload.u32be(question.kind.value_or(0));
    if (!question.kind) {
        payload.raw(question.port);
        payload.raw(question.host);
        return;
    }
    payload.u32be(0);
    payload.raw(question.port);
    payload.bytes(question.host.wwn, payload.left());  // the request ends within the address
}

// 188 for a page that does not consist of entries that are still missing.
static RM_STATUS checkPage(const Question& question, int page, uint32_t size, size_t missing)
{
    if (size > CT_REPLY_SIZE)
        return badPage(question, page, "returned data length (%d) > request length (%d)", size, CT_REPLY_SIZE);
    if (size <= REPLY_DATA)
        return badPage(question, page, "returned data length < 0 (%d)", int(size - REPLY_DATA));
    const uint32_t length = size - REPLY_DATA;
    if (length > missing)
        return badPage(question, page, "returned data length (%d) > remaining size (%d)", length, int(missing));
    if (length % sizeof(RM_NodeInfoEntry))
        return badPage(question, page, "returned data length (%d) ends within an entry", length);
    return RM_STATUS_OK;
}

static RM_STATUS readPages(const Question& question, std::span<RM_NodeInfoEntry> missing)
{
    constexpr uint32_t PAGE_FLAGS = 108, LAST_PAGE = 1;
    const size_t count = missing.size();
    for (int page = 1; !missing.empty(); ++page) {
        const uint32_t index = uint32_t(count - missing.size());
        trace(TRACE_DETAIL, "%s: pAppBuffer=%08lx, nCurrentIndex=%08x, nRemainingSize=%08zx", BUILDER,
              reinterpret_cast<unsigned long>(missing.data()), index, missing.size_bytes());
        CtExchange exchange(NODES, 136, CT_REPLY_SIZE, CT_GS3, BUILDER);
        writePageRequest(exchange, question, index);
        if (const RM_STATUS failed = exchange.issue(question.host, question.port))
            return failed;
        const uint32_t size = exchange.announced();
        if (size <= CT_REPLY_SIZE && !exchange.accepted())
            return RM_STATUS_ERROR;
        if (const RM_STATUS failed = checkPage(question, page, size, missing.size_bytes()))
            return failed;

        const uint32_t length = size - REPLY_DATA;
        const void* entries = exchange.reply(REPLY_DATA).take(length);
        SwapBindingData(missing.data(), static_cast<const RM_NodeInfoEntry*>(entries), length);
        missing = missing.subspan(length / sizeof(RM_NodeInfoEntry));
        if ((exchange.reply(PAGE_FLAGS).u32be() & LAST_PAGE) && !missing.empty())
            return badPage(question, page, "got last entries flag, but more entries remaining (%d)",
                           int(missing.size()));
    }
    return RM_STATUS_OK;
}

// ---- The whole list

static RM_STATUS readNodes(const char* caller, const Question& question, RM_NodeInfo* list)
{
    constexpr uint32_t ENTRY = sizeof(RM_NodeInfoEntry), HEAD = sizeof(RM_NodeInfo);
    const uint32_t room = list->NumberOfEntries;
    trace(TRACE_DETAIL, "%s: pNodeInfo->NumberOfEntries=%08x, RM_NODEINFOENTRY=%08x, nReqLength=%08x", caller, room,
          ENTRY, HEAD + room * ENTRY);
    uint32_t count = 0;
    if (const RM_STATUS failed = readCount(question, count))
        return failed;
    list->NumberOfEntries = count;
    if (room < count)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    trace(TRACE_DETAIL, "%s: nNumEntries=%08x, nTotalSize=%08x, nReqLength=%08x", caller, count, count * ENTRY,
          HEAD + room * ENTRY);
    list->reserved = 0;
    return readPages(question, {list->entries, count});
}

RM_STATUS RRM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list)
{
    return readNodes(__func__, {host, port, std::nullopt}, list);
}

RM_STATUS RRM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list)
{
    return readNodes(__func__, {host, port, uint8_t(targetKind)}, list);
}
