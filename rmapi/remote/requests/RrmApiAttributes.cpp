#include "rmapi/remote/requests/RrmApiAttributes.h"

#include "common/Log.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/Request.h"

namespace {

enum RequestCode : uint16_t {
    HBA_ATTRIBUTES = 0x102,
    PORT_ATTRIBUTES = 0x103,
    ORIGINAL_PORT_STATISTICS = 0x105,
    PORT_STATISTICS = 0x109,
    DISCOVERY_ATTRIBUTES = 0x1B6,
};

// The opcodes of requests to the management service of a fabric.
enum FabricRequestCode : uint16_t {
    FABRIC_HBA_ATTRIBUTES = 0x101,
    FABRIC_PORT_ATTRIBUTES = 0x110,
    FABRIC_PORT_STATISTICS = 0x120,
};

}  // namespace

constexpr uint32_t FABRIC_REQUEST_SIZE = 112;

// ---- Attribute blocks

namespace {

// A request for an attribute block.
struct BlockRequest {
    const char* traceName;
    uint16_t opcode;
    ReplyRule checkReply;
    // Selects the error that is returned if no reply arrives. True: an error that says why. False: RM_STATUS_ERROR.
    bool reportsWhyNoReplyArrived = true;
    // If the adapter is too hot, the agent reports RM_STATUS_ERROR_HBA_OVERHEAT. This member is true if such a reply
    // also contains an attribute block.
    bool copiesBlockOfHotAdapter = false;
    // If the agent does not support this request, the fallback is sent instead.
    const BlockRequest* fallback = nullptr;
};

}  // namespace

// Returns the status of a reply. Also writes a trace line if the agent does not support the request.
static RM_STATUS getDiscoveryReplyStatus(const CtExchange& exchange)
{
    if (!exchange.isRejected() || exchange.reason() != CT_REASON_UNKNOWN_COMMAND)
        return rule::getExplanationAsStatus(exchange);
    trace(TRACE_REMOTE, "RRM_GetDiscoveryAttributes: Got a reject - not supported on remote host");
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

static constexpr BlockRequest HBA_BLOCK = {
    .traceName = "RRM_GetHbaAttributes",
    .opcode = HBA_ATTRIBUTES,
    .checkReply = rule::getExplanationAsStatus,
    .copiesBlockOfHotAdapter = true,
};
static constexpr BlockRequest PORT_BLOCK = {
    .traceName = "RRM_GetPortAttributes",
    .opcode = PORT_ATTRIBUTES,
    .checkReply = rule::getExplanationAsStatus,
};
static constexpr BlockRequest DISCOVERY_BLOCK = {
    .traceName = "RRM_GetDiscoveryAttributes",
    .opcode = DISCOVERY_ATTRIBUTES,
    .checkReply = getDiscoveryReplyStatus,
    .reportsWhyNoReplyArrived = false,
    .copiesBlockOfHotAdapter = true,
};
static constexpr BlockRequest ORIGINAL_STATISTICS_BLOCK = {
    .traceName = "RRM_GetOriginalPortStatistics",
    .opcode = ORIGINAL_PORT_STATISTICS,
    .checkReply = rule::getVendorByteOrError,
    .reportsWhyNoReplyArrived = false,
};
static constexpr BlockRequest STATISTICS_BLOCK = {
    .traceName = "RRM_GetPortStatistics",
    .opcode = PORT_STATISTICS,
    .checkReply = rule::getVendorByteOrError,
    .reportsWhyNoReplyArrived = false,
    .fallback = &ORIGINAL_STATISTICS_BLOCK,
};

// Copies the attribute block of a reply in host byte order. *size is the size of the caller's buffer, and afterwards
// the length of the block.
static RM_STATUS copyAttributeBlockFromReply(const CtExchange& exchange, RM_AttributeBlock* block, uint32_t* size)
{
    if (exchange.replyLength() < CT_GS3_REPLY_DATA + sizeof block->count)
        return RM_STATUS_ERROR_BAD_DATA;
    const RM_STATUS status = exchange.copyReplyData(CT_GS3_REPLY_DATA, block, size);
    if (status == RM_STATUS_OK)
        swapAttrBlock(block, *size, SWAP_RECEIVED);
    return status;
}

static RM_STATUS readAttributeBlock(const BlockRequest& request, HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block,
                                    uint32_t* size)
{
    CtExchange exchange(request.opcode, CT_REQUEST_SIZE, CtExchange::getReplySizeForData(*size), CT_GS3,
                        request.traceName);
    exchange.writePortAndHost(host, port);
    if (const RM_STATUS failed = exchange.send(host, port))
        return request.reportsWhyNoReplyArrived ? failed : RM_STATUS_ERROR;
    // Older agents support only the fallback request.
    if (request.fallback && exchange.isRejected() && exchange.reason() == CT_REASON_UNKNOWN_COMMAND)
        return readAttributeBlock(*request.fallback, host, port, block, size);

    const RM_STATUS status = request.checkReply(exchange);
    // If the adapter is too hot, the agent reports this as an error, but some replies contain the block nevertheless.
    const bool isHotWithBlock = status == RM_STATUS_ERROR_HBA_OVERHEAT && request.copiesBlockOfHotAdapter;
    const bool hasBlock = status == RM_STATUS_OK || isHotWithBlock;
    if (!hasBlock)
        return status;
    const RM_STATUS failed = copyAttributeBlockFromReply(exchange, block, size);
    return failed ? failed : status;
}

RM_STATUS RRM_GetHBAAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    return readAttributeBlock(HBA_BLOCK, host, port, block, size);
}

RM_STATUS RRM_GetPortAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    return readAttributeBlock(PORT_BLOCK, host, port, block, size);
}

RM_STATUS RRM_GetDiscoveryAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    return readAttributeBlock(DISCOVERY_BLOCK, host, port, block, size);
}

RM_STATUS RRM_GetOriginalPortStatistics(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    // For the statistics of remote ports, RmAttributes.h documents that *size does not change. But readAttributeBlock()
    // changes its last argument, so pass a copy.
    uint32_t blockSize = *size;
    return readAttributeBlock(ORIGINAL_STATISTICS_BLOCK, host, port, block, &blockSize);
}

RM_STATUS RRM_GetPortStatistics(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    uint32_t blockSize = *size;  // a copy, because *size must not change (see RmAttributes.h)
    return readAttributeBlock(STATISTICS_BLOCK, host, port, block, &blockSize);
}

RM_STATUS RRM_GetServerAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    constexpr RequestFormat SERVER_ATTRIBUTES = {.style = {.rule = rule::getGeneralErrorIfRejected},
                                                 .opcode = 0x101,
                                                 .size = 120,
                                                 .nameOffsets = {.port = 8, .host = NO_OFFSET}};
    Request request(SERVER_ATTRIBUTES.withReplyCapacity(CtExchange::getReplySizeForData(*size)), host, port);
    const RM_STATUS failed = request.send();
    return failed ? failed : copyAttributeBlockFromReply(request.exchange(), block, size);
}

// ---- LUNs

RM_STATUS RRM_GetLunAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t fcpLun, RM_AttributeBlock* block,
                               uint32_t* size)
{
    constexpr RequestFormat LUN_ATTRIBUTES = {.style = {.rule = rule::getGeneralErrorIfRejected},
                                              .opcode = 0x10A,
                                              .size = 136,
                                              .nameOffsets = {.port = 16, .host = NO_OFFSET}};
    constexpr uint32_t LUN = 8, TARGET = 24;  // offsets in the payload
    if (!block || !size)
        return RM_STATUS_ERROR_NULL_BUFFER;
    Request request(LUN_ATTRIBUTES.withReplyCapacity(CtExchange::getReplySizeForData(*size)), host, port);
    const RM_STATUS failed = request.writeBytes(LUN, &fcpLun, sizeof fcpLun).writeName(TARGET, target).send();
    return failed ? failed : copyAttributeBlockFromReply(request.exchange(), block, size);
}

// Not supported. The function remains because the public function RM_MountRemoteLun() calls it.
RM_STATUS RRM_MountRemoteLun(HBA_NAME, HBA_NAME, uint32_t, uint64_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_AVAILABLE;
}

// ---- Requests to the management service of a fabric
//
// These functions are not supported, because this library can send requests only to agents.

// Writes the trace lines that belong to a request to the fabric. Sends nothing, and always returns an error.
static RM_STATUS traceAndRejectFabricRequest(const char* callerName, FabricRequestCode opcode, HBA_NAME port,
                                             uint32_t size)
{
    CtExchange exchange(opcode, FABRIC_REQUEST_SIZE, CtExchange::getReplySizeForData(size), CT_GS3_FDMI, callerName);
    exchange.getPayloadWriterAt(0).raw(port);
    constexpr HBA_NAME NO_HOST = {};  // send() writes the trace lines, and then fails because this is no host
    return exchange.send(NO_HOST, port);
}

// Not supported, because the request would go to the fabric. RRM_GetHBAAttributes() sends it to an agent instead.
RM_STATUS RRM_GetHBAAttributes2(HBA_NAME port, RM_AttributeBlock*, uint32_t* size)
{
    return traceAndRejectFabricRequest(__func__, FABRIC_HBA_ATTRIBUTES, port, *size);
}

// Not supported, because the request would go to the fabric. RRM_GetPortAttributes() sends it to an agent instead.
RM_STATUS RRM_GetPortAttributes2(HBA_NAME port, RM_AttributeBlock*, uint32_t* size)
{
    return traceAndRejectFabricRequest(__func__, FABRIC_PORT_ATTRIBUTES, port, *size);
}

// Not supported, because the request would go to the fabric. RRM_GetPortStatistics() sends it to an agent instead.
RM_STATUS RRM_GetPortStatistics2(HBA_NAME port, RM_AttributeBlock*, uint32_t* size)
{
    return traceAndRejectFabricRequest(__func__, FABRIC_PORT_STATISTICS, port, *size);
}

// ---- Changes that agents do not support. These functions send nothing.

RM_STATUS RRM_SetHBAAttributes(HBA_NAME, HBA_NAME, const RM_AttributeBlock*)
{
    return RM_STATUS_OK;  // not supported, but RmAttributes.h documents this status
}

RM_STATUS RRM_SetPortAttributes(HBA_NAME, HBA_NAME, const RM_AttributeBlock*)
{
    return RM_STATUS_OK;  // not supported, but RmAttributes.h documents this status
}

RM_STATUS RRM_SetServerAttributes(HBA_NAME, HBA_NAME, const RM_AttributeBlock*)
{
    return RM_STATUS_OK;  // not supported, but RmAttributes.h documents this status
}

// Not supported: only the statistics of ports of this host can be reset.
RM_STATUS RRM_ResetPortStatistics(HBA_NAME, HBA_NAME)
{
    return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}
