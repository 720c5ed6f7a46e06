#include "rmapi/fabric/CtMessage.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/Log.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/commands/Mailbox.h"

uint32_t gTransactionId = 1;

// Describes the header of all requests of a type. The header begins with the preamble. The fields `gsType` and
// `gsSubtype` of the preamble select the service that receives the request.
struct RequestForm {
    uint8_t revision, gsType, gsSubtype, options;
    uint32_t headerSize;  // size of the whole header, including the preamble
};

// Codes of services of the fabric that only this file needs. CtHeader.h contains all other codes of services.
constexpr uint8_t TYPE_DIRECTORY = 0xFC, SUBTYPE_NAME_SERVER = 0x02, REVISION_OF_NAME_SERVER = 1;
constexpr uint8_t SUBTYPE_TRACE_ROUTE = 0x01, SUBTYPE_FABRIC_OBJECT = 0x08;  // of the type CT_TYPE_FABRIC
constexpr uint8_t NO_OPTIONS = 0;

// Returns the fields that are the same in all requests of a type. `revision` is the revision of the CT standard that
// the receiver of these requests expects.
static RequestForm getPreambleValuesOfRequestType(uint8_t type)
{
    switch (type) {
        case CT_GS3:
            return {.revision = CT_REVISION_GS3,
                    .gsType = CT_TYPE_MANAGEMENT,
                    .gsSubtype = CT_SUBTYPE_MANAGEMENT,
                    .options = CT_OPTION_VENDOR_HEADER,
                    .headerSize = CT_GS3_HEADER_SIZE};
        case CT_PLAIN:  // not used; the meaning of gsType, gsSubtype and options is unknown
            return {.revision = CT_REVISION_GS4,
                    .gsType = 0x01,
                    .gsSubtype = 0x01,
                    .options = 0x3C,
                    .headerSize = CT_PREAMBLE_SIZE};
        case CT_GS3_FDMI:
            return {.revision = CT_REVISION_GS4,
                    .gsType = CT_TYPE_FABRIC,
                    .gsSubtype = CT_SUBTYPE_MANAGEMENT,
                    .options = CT_OPTION_VENDOR_HEADER,
                    .headerSize = CT_GS3_HEADER_SIZE};
        case CT_NAME_SERVER:
            return {.revision = REVISION_OF_NAME_SERVER,
                    .gsType = TYPE_DIRECTORY,
                    .gsSubtype = SUBTYPE_NAME_SERVER,
                    .options = NO_OPTIONS,
                    .headerSize = CT_PREAMBLE_SIZE};
        case CT_GS4:
            return {.revision = CT_REVISION_GS4,
                    .gsType = CT_TYPE_MANAGEMENT,
                    .gsSubtype = CT_SUBTYPE_MANAGEMENT,
                    .options = CT_OPTION_VENDOR_HEADER | CT_OPTION_SECURITY,
                    .headerSize = CT_GS4_HEADER_SIZE};
        case CT_FABRIC_OBJECT:
            return {.revision = CT_REVISION_GS4,
                    .gsType = CT_TYPE_FABRIC,
                    .gsSubtype = SUBTYPE_FABRIC_OBJECT,
                    .options = NO_OPTIONS,
                    .headerSize = CT_PREAMBLE_SIZE};
        case CT_TRACE_ROUTE:
            return {.revision = CT_REVISION_GS4,
                    .gsType = CT_TYPE_FABRIC,
                    .gsSubtype = SUBTYPE_TRACE_ROUTE,
                    .options = NO_OPTIONS,
                    .headerSize = CT_PREAMBLE_SIZE};
        default:
            return {};
    }
}

uint32_t getCtHeaderSize(uint8_t type)
{
    return getPreambleValuesOfRequestType(type).headerSize;
}

// ---- Buffers

struct BufferName {
    int id;
    const char* text;
};
static constexpr BufferName REQUEST = {1, "CT_Req"};
static constexpr BufferName REPLY = {2, "CT_Rsp"};

// Allocates a buffer of at least this size. The size is rounded up to whole 32-bit words, because messages are sent in
// words. Each buffer also has space for the longest header.
static void* allocateBuffer(const BufferName& name, uint32_t size)
{
    void* buffer = calloc(1, std::max<size_t>((size_t(size) + 3) & ~size_t(3), CT_GS4_HEADER_SIZE));
    if (isTracing(TRACE_CT_MEMORY)) {
        LogMessage(LogFp, "");  // starts a new line in the log
        rm_fprintf(LogFp, TRACE01_MALLOC, name.id, name.text, (unsigned long)buffer, (unsigned long)size);
    }
    if (!buffer)
        rm_fprintf(LogFp, ERR11_MALLOC_ERR, name.id);
    return buffer;
}

static void releaseBuffer(const BufferName& name, void* buffer)
{
    if (buffer && isTracing(TRACE_CT_MEMORY)) {
        LogMessage(LogFp, "");  // starts a new line in the log
        rm_fprintf(LogFp, TRACE02_FREE, name.id, name.text, (unsigned long)buffer);
    }
    free(buffer);
}

// Allocates the buffers for a request and its reply, and writes the preamble of the request. If this fails, both
// pointers are null.
RM_STATUS CT_Prep(CT_Req** request, CT_Rsp** reply, uint32_t requestSize, uint32_t replySize, uint8_t type)
{
    *request = static_cast<CT_Req*>(allocateBuffer(REQUEST, requestSize));
    *reply = *request ? static_cast<CT_Rsp*>(allocateBuffer(REPLY, replySize)) : nullptr;
    if (!*reply) {
        CT_Cleanup(*request, nullptr);
        *request = nullptr;
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    }
    const RequestForm form = getPreambleValuesOfRequestType(type);
    // An unknown type is not an error. The caller then receives a request that contains only zeros.
    if (!form.revision)
        return RM_STATUS_OK;
    const CtPreamble preamble{.revision = form.revision,
                              .options = form.options,
                              .gsSubtype = form.gsSubtype,
                              .gsType = form.gsType,
                              .maximumSize = CT_MAXIMUM_SIZE};
    memcpy(*request, &preamble, sizeof preamble);
    return RM_STATUS_OK;
}

// Frees the buffers of a request and its reply. Both pointers can be null.
RM_STATUS CT_Cleanup(CT_Req* request, CT_Rsp* reply)
{
    releaseBuffer(REQUEST, request);
    releaseBuffer(REPLY, reply);
    return RM_STATUS_OK;
}

// ---- Network byte order

CtPreamble parseCtPreamble(const void* message)
{
    CtPreamble preamble;
    SwapDataBlock(&preamble, message, sizeof preamble);  // copies the words, and reverses the bytes of each word
    return preamble;
}

void convertCtByteOrder(void* message, uint32_t words)
{
    const bool isLittleEndianHost = gHostEndian == 0;
    if (isLittleEndianHost)
        SwapDataBlock(message, message, words * sizeof(uint32_t));
}
