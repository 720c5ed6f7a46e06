#include "rmapi/fabric/Fabric.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <iterator>
#include <string>

#include "MakerIds.h"
#include "common/Bytes.h"
#include "common/LetterCase.h"
#include "common/Log.h"
#include "rmapi/fabric/CtMessage.h"

namespace {
// A request to a service of the fabric, and the buffer for the reply.
class FabricRequest {
public:
    FabricRequest(CtRequestType service, uint16_t command, uint32_t size, uint32_t replySize)
        : m_size(size), m_replySize(replySize)
    {
        m_status = CT_Prep(&m_request, &m_reply, size, replySize, service);
        if (m_status == RM_STATUS_OK)
            preambleOf(m_request).command = command;
    }
    ~FabricRequest() { CT_Cleanup(m_request, m_reply); }
    FabricRequest(const FabricRequest&) = delete;
    FabricRequest& operator=(const FabricRequest&) = delete;

    explicit operator bool() const { return m_status == RM_STATUS_OK; }
    RM_STATUS status() const { return m_status; }  // RM_STATUS_ERROR_BUFFER_ALLOC if there was no memory

    ByteWriter payload() { return {bytesOf(m_request) + CT_PREAMBLE_SIZE, m_size - CT_PREAMBLE_SIZE}; }

    int sendThroughAnyPort() { return IssueCtPassthruV2({}, m_request, m_size, m_reply, m_replySize); }
    int sendThrough(HBA_NAME port) { return IssueCtPassthruV3(port, m_request, m_size, m_reply, &m_replySize); }

    // The functions below return parts of the reply. Call them only after the request was sent successfully.
    const CtPreamble& replyPreamble() const { return preambleOf(m_reply); }
    bool isAccepted() const { return replyPreamble().command == CT_ACCEPT; }
    ByteReader replyPayload() const
    {
        return {bytesOf(m_reply) + CT_PREAMBLE_SIZE, std::max(m_replySize, CT_PREAMBLE_SIZE) - CT_PREAMBLE_SIZE};
    }

private:
    static uint8_t* bytesOf(void* message) { return static_cast<uint8_t*>(message); }
    static CtPreamble& preambleOf(void* message) { return *static_cast<CtPreamble*>(message); }

    CT_Req* m_request = nullptr;
    CT_Rsp* m_reply = nullptr;
    uint32_t m_size;
    uint32_t m_replySize;
    RM_STATUS m_status;
};
}  // namespace

constexpr uint32_t FABRIC_REPLY_SIZE = 2048;

// The fabric rejects a request with this reason if it does not support the request. CtReason contains other reasons.
constexpr uint8_t FABRIC_NOT_SUPPORTED = 0x0B;

// ---- Names of nodes

int GetSymbolicNodeName(HBA_NAME, HBA_NAME node, char name[256])
{
    constexpr uint16_t GET_SYMBOLIC_NODE_NAME = 0x0139;
    constexpr uint32_t MAX_NAME_LENGTH = UINT8_MAX;
    // The reply consists of the preamble, the length of the name in one byte, and the name. The buffer also has space
    // for a null character, which the name server does not send.
    constexpr uint32_t REPLY_SIZE = CT_PREAMBLE_SIZE + sizeof(uint8_t) + MAX_NAME_LENGTH + sizeof '\0';
    trace(TRACE_ENTRY, "GetSymbolicNodeName:");
    FabricRequest request(CT_NAME_SERVER, GET_SYMBOLIC_NODE_NAME, CT_PREAMBLE_SIZE + sizeof node, REPLY_SIZE);
    if (!request)
        return int(request.status());
    request.payload().raw(node);
    if (const int failed = request.sendThroughAnyPort())
        return failed;

    ByteReader reply = request.replyPayload();
    const uint8_t length = reply.u8();
    if (length == 0)
        return RM_STATUS_ERROR;
    memcpy(name, reply.take(length), length);  // take() cannot fail: the reply buffer has space for the longest name
    name[length] = '\0';
    return RM_STATUS_OK;
}

// Checks whether the node name contains a company id of the manufacturer. The first 4 bits of a name are its format,
// which determines the position of the 24-bit company id.
static bool hasCompanyIdOfSupportedMaker(const HBA_NAME& node)
{
    constexpr uint32_t IDS[] = MAKER_COMPANY_IDS;
    const uint64_t name = loadBe<uint64_t>(node.wwn);
    switch (name >> 60) {
        case 1:
        case 2:
            return std::ranges::count(IDS, uint32_t(name >> 24 & 0xFFFFFF)) != 0;
        case 5:
            // In this format, only the last 20 bits of the company id are compared, and only with the first id. The
            // reason is unknown.
            return (name >> 36 & 0xFFFFF) == (IDS[0] & 0xFFFFF);
        default:
            return false;
    }
}

// Returns RM_STATUS_OK, which is 0, if the node belongs to the manufacturer. So callers must compare the result with
// RM_STATUS_OK, and not use it as a truth value.
int IsDovoveNodeName(HBA_NAME host, HBA_NAME node)
{
    if (hasCompanyIdOfSupportedMaker(node))
        return RM_STATUS_OK;
    char name[256];
    if (GetSymbolicNodeName(host, node, name) != RM_STATUS_OK ||
        upperCase(name).find(upperCase(MAKER_NAME)) == std::string::npos)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    return RM_STATUS_OK;
}

// ---- Priority levels

enum FabricObjectTag : uint16_t { OBJECT_HEAD = 1, OBJECT_SUPPORT = 2, OBJECT_LEVEL = 3 };

// Returns the length of an entry with this tag, or 0 for an unknown tag. The length includes the 4 bytes for the tag
// and the length itself.
static uint16_t getFabricObjectEntryLength(uint16_t tag)
{
    switch (tag) {
        case OBJECT_HEAD:
            return 12;
        case OBJECT_SUPPORT:
        case OBJECT_LEVEL:
            return 8;
        default:
            return 0;
    }
}

// Returns true if an entry of the fabric object has a known tag, and the length that belongs to this tag. Writes a line
// to the log if it has not.
static bool isValidFabricObjectEntry(uint16_t tag, uint16_t length)
{
    trace(TRACE_DETAIL, "[GetFabricObject]: Entry tag:%d", tag);
    const uint16_t expected = getFabricObjectEntryLength(tag);
    if (length % sizeof(uint32_t) != 0)
        trace(TRACE_DETAIL, "[GetFabricObject]: ERROR: Invalid TLV entry size detected size:%d", length);
    else if (!expected)
        trace(TRACE_DETAIL, "[GetFabricObject]: ERROR: Invalid tag found tag:%d", tag);
    else if (length != expected)
        trace(TRACE_DETAIL,
              "[GetFabricObject]: ERROR - bad entry size detected: Entry size expected:%d, entry size found:%d",
              expected, length);
    return expected && length == expected;
}

// Reads the priority levels from the reply. The reply is a list of entries. An entry OBJECT_SUPPORT says whether the
// fabric has priority levels, and each entry OBJECT_LEVEL contains one level.
static RM_STATUS parsePriorityLevels(ByteReader reply, _RM_PRIORITY_LEVEL_LIST& list)
{
    enum : uint8_t { NOT_SUPPORTED = 0, SUPPORTED = 1, UNKNOWN = 2 };
    uint8_t support = UNKNOWN;
    for (uint32_t left = reply.u32be(); left > 0 && list.levelCount < std::size(list.levels); --left) {
        const uint16_t tag = reply.u16be();
        const uint16_t length = reply.u16be();
        if (!reply.ok() || !isValidFabricObjectEntry(tag, length))
            return RM_STATUS_ERROR;
        const uint32_t value = reply.u32be();
        // `length` is the size of the whole entry: the tag, the length itself, the value, and sometimes more words,
        // which are skipped.
        constexpr size_t SIZE_OF_TAG_LENGTH_AND_VALUE = 8;
        reply.skip(length - SIZE_OF_TAG_LENGTH_AND_VALUE);
        if (!reply.ok())
            return RM_STATUS_ERROR;

        if (tag == OBJECT_SUPPORT)
            support = uint8_t(value >> 24);
        if (support == NOT_SUPPORTED) {
            list.levelCount = 0;
            return RM_STATUS_OK;
        }
        if (tag != OBJECT_LEVEL)
            continue;
        // A level is only valid if an earlier entry says that levels are supported.
        if (support != SUPPORTED)
            return RM_STATUS_OK;
        const auto level = uint16_t(value >> 16);
        list.levels[list.levelCount++] = level;
    }
    return reply.ok() ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// Reads the priority levels of the fabric. They are a part of the *fabric object*, which the fabric returns.
int GetFabricObject(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list)
{
    constexpr uint16_t GET_FABRIC_OBJECT = 0x0103;
    trace(TRACE_ENTRY, "GetFabricObject:");
    list->levelCount = 0;
    FabricRequest request(CT_FABRIC_OBJECT, GET_FABRIC_OBJECT, CT_PREAMBLE_SIZE, FABRIC_REPLY_SIZE);
    if (!request)
        return int(request.status());
    if (const int failed = request.sendThrough(port))
        return failed;
    if (request.isAccepted())
        return int(parsePriorityLevels(request.replyPayload(), *list));
    const uint8_t reason = request.replyPreamble().reason;
    trace(TRACE_DETAIL, "[GetFabricObject]: ERROR - GFO Command rejected: Reason Code:%d", reason);
    return reason == FABRIC_NOT_SUPPORTED ? RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH : RM_STATUS_ERROR;
}

// ---- Routes

// Converts a failure of IssueCtPassthruV3() to a TraceRouteResult.
static int convertSendFailureToTraceRouteResult(int status)
{
    switch (status) {
        case RM_STATUS_ERROR_NOT_DOVOVE_PORT:
            return TRACE_ROUTE_NOT_IN_HBA_API;
        case RM_STATUS_ERROR_INVALID_HANDLE:
            return TRACE_ROUTE_NO_PORT;
        case RM_STATUS_ERROR_HBA_BUSY:
            return TRACE_ROUTE_BUSY;
        default:
            return TRACE_ROUTE_FAILED;
    }
}

static int convertFabricStatusToTraceRouteResult(uint32_t status)
{
    // The index of each result is the status that the fabric has reported. The meaning of the results from 34 to 39 is
    // unknown. Callers receive them as error codes.
    static constexpr uint8_t RESULTS[] = {
        TRACE_ROUTE_DONE, TRACE_ROUTE_NOT_SUPPORTED, 34, 35, 36, 36, 37, 38, TRACE_ROUTE_FAILED, 39, 39};
    return status < std::size(RESULTS) ? int(RESULTS[status]) : int(TRACE_ROUTE_FAILED);
}

// Converts the reason why the fabric has rejected the request to a TraceRouteResult.
static int convertRejectReasonToTraceRouteResult(const CtPreamble& reject)
{
    constexpr uint8_t NO_ROUTE = 0xF4;
    trace(TRACE_DETAIL, "[FCTraceRoute]: ERROR - FC Trace Route Command rejected: Reason Code:%d", reject.reason);
    if (reject.reason == FABRIC_NOT_SUPPORTED)
        return TRACE_ROUTE_NOT_SUPPORTED;
    if (reject.reason == CT_REASON_UNABLE_TO_PERFORM)
        return reject.explanation == NO_ROUTE ? TRACE_ROUTE_NO_ROUTE : TRACE_ROUTE_REFUSED;
    return TRACE_ROUTE_INCOMPLETE;  // this result also stands for all other reasons
}

// Copies the hops of the route from the reply to `results`. A hop is a switch on the route. Returns false if the reply
// is too short, or if `results` has no space for all hops.
static bool parseRouteHops(ByteReader& reply, uint32_t hopCount, _RM_DiagResultsFTR& results)
{
    results.HopCount = 0;
    while (results.HopCount < hopCount) {
        if (results.HopCount == TRACE_MAX_HOPS)
            return false;
        RM_TraceEntry entries[3];
        for (RM_TraceEntry& entry : entries) {
            entry.port = reply.raw<HBA_NAME>();
            entry.value = reply.u32be();
        }
        if (!reply.ok())
            return false;
        std::ranges::copy(entries, results.hops[results.HopCount++].entries);
    }
    return reply.ok();
}

int FCTraceRoute(HBA_NAME source, HBA_NAME destination, uint32_t token, _RM_DiagResultsFTR* results)
{
    constexpr uint16_t TRACE_ROUTE = 0x0400;
    constexpr uint32_t REQUEST_SIZE = 68;
    constexpr uint16_t PORT_NAME_TAG = 2;
    constexpr size_t STATUS_OFFSET = 40 - CT_PREAMBLE_SIZE;  // in the payload of the reply
    trace(TRACE_ENTRY, "FCTraceRoute:");
    FabricRequest request(CT_TRACE_ROUTE, TRACE_ROUTE, REQUEST_SIZE, FABRIC_REPLY_SIZE);
    if (!request)
        return TRACE_ROUTE_FAILED;
    ByteWriter payload = request.payload();
    payload.u32be(1);  // The fabric expects this value. Its meaning is unknown.
    for (const HBA_NAME& port : {source, destination}) {
        payload.u16be(PORT_NAME_TAG);
        payload.u16be(sizeof port);
        payload.raw(port);
    }
    payload.u32be(token);
    payload.zeros(16);  // reserved
    payload.u32be(TRACE_MAX_HOPS);

    if (const int failed = request.sendThrough(source))
        return convertSendFailureToTraceRouteResult(failed);
    if (!request.isAccepted())
        return convertRejectReasonToTraceRouteResult(request.replyPreamble());
    ByteReader reply = request.replyPayload();
    reply.skip(STATUS_OFFSET);
    const uint32_t status = reply.u32be();
    const uint32_t hopCount = reply.u32be();
    if (status != 0) {
        trace(TRACE_DETAIL, "[FCTraceRoute]: ERROR - FC Trace Route Command failed: STR Reject Reason:%d",
              request.replyPreamble().reason);
        return convertFabricStatusToTraceRouteResult(status);
    }
    return parseRouteHops(reply, hopCount, *results) ? TRACE_ROUTE_DONE : TRACE_ROUTE_INCOMPLETE;
}
