#include "rmapi/fabric/CtMessage.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/Log.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/commands/Mailbox.h"

uint32_t gTransactionId = 1;

struct RequestForm {
    uint8_t revision, gsType, gsSubtype, options;
    uint32_t headerSize;
};

static RequestForm getRequestForm(uint8_t type)
{
    switch (type) {
        case CT_GS3:
            return {CT_REVISION_GS3, CT_TYPE_MANAGEMENT, CT_SUBTYPE_MANAGEMENT, CT_OPTION_VENDOR_HEADER,
                    CT_GS3_HEADER_SIZE};
        case CT_PLAIN:
            return {3, 0x01, 0x01, 0x3C, CT_PREAMBLE_SIZE};
        case CT_GS3_FDMI:
            return {3, CT_TYPE_FABRIC, CT_SUBTYPE_MANAGEMENT, CT_OPTION_VENDOR_HEADER, CT_GS3_HEADER_SIZE};
        case CT_NAME_SERVER:
            return {1, 0xFC, 0x02, 0, CT_PREAMBLE_SIZE};
        case CT_GS4:
            return {CT_REVISION_GS4, CT_TYPE_MANAGEMENT, CT_SUBTYPE_MANAGEMENT,
                    CT_OPTION_VENDOR_HEADER | CT_OPTION_SECURITY, CT_GS4_HEADER_SIZE};
        case CT_FABRIC_OBJECT:
            return {3, CT_TYPE_FABRIC, 0x08, 0, CT_PREAMBLE_SIZE};
        case CT_TRACE_ROUTE:
            return {3, CT_TYPE_FABRIC, 0x01, 0, CT_PREAMBLE_SIZE};
        default:
            return {};
    }
}

uint32_t getCtHeaderSize(uint8_t type)
{
    return getRequestForm(type).headerSize;
}

// ---- Buffers

struct BufferName {
    int id;
    const char* text;
};
static constexpr BufferName REQUEST = {1, "CT_Req"};
static constexpr BufferName REPLY = {2, "CT_Rsp"};

// Allocates whole words, and at least as much as the longest header needs.
static void* allocate(const BufferName& name, uint32_t size)
{
    void* buffer = calloc(1, std::max<size_t>((size_t(size) + 3) & ~size_t(3), CT_GS4_HEADER_SIZE));
    if (isTracing(TRACE_CT_MEMORY)) {
        LogMessage(LogFp, "");
        rm_fprintf(LogFp, TRACE01_MALLOC, name.id, name.text, (unsigned long)buffer, (unsigned long)size);
    }
    if (!buffer)
        rm_fprintf(LogFp, ERR11_MALLOC_ERR, name.id);
    return buffer;
}

static void release(const BufferName& name, void* buffer)
{
    if (buffer && isTracing(TRACE_CT_MEMORY)) {
        LogMessage(LogFp, "");
        rm_fprintf(LogFp, TRACE02_FREE, name.id, name.text, (unsigned long)buffer);
    }
    free(buffer);
}

RM_STATUS CT_Prep(CT_Req** request, CT_Rsp** reply, uint32_t requestSize, uint32_t replySize, uint8_t type)
{
    *request = static_cast<CT_Req*>(allocate(REQUEST, requestSize));
    *reply = *request ? static_cast<CT_Rsp*>(allocate(REPLY, replySize)) : nullptr;
    if (!*reply) {
        CT_Cleanup(*request, nullptr);
        *request = nullptr;
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    }
    const RequestForm form = getRequestForm(type);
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

RM_STATUS CT_Cleanup(CT_Req* request, CT_Rsp* reply)
{
    release(REQUEST, request);
    release(REPLY, reply);
    return RM_STATUS_OK;
}

// ---- Network byte order

CtPreamble parseCtPreamble(const void* message)
{
    CtPreamble preamble;
    SwapDataBlock(&preamble, message, sizeof preamble);
    return preamble;
}

void convertCtByteOrder(void* message, uint32_t words)
{
    if (gHostEndian == 0)
        SwapDataBlock(message, message, words * sizeof(uint32_t));
}
