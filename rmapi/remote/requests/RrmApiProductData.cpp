#include "rmapi/remote/requests/RrmApiProductData.h"

#include <algorithm>
#include <utility>

#include "rmapi/remote/ct/Request.h"

constexpr uint32_t DATA = CT_GS3_REPLY_DATA;  // in the extended form too, where that is within the header
constexpr RequestRow GET_VPD = {{rule::explanation}, 0x10D, 124, DATA + RM_VPD_SIZE, {4, 12}};
constexpr RequestRow GET_VPD_V2 = {{rule::explanation, CT_GS4}, 0x605, 264, DATA + RM_VPD_SIZE};

// The bytes that hold whole entries.
static size_t wholeEntries(const uint8_t* data, size_t length)
{
    ByteReader in(data, length);
    for (;;) {
        const size_t end = in.position();
        const uint8_t first = in.u8();
        in.skip(1);
        const uint8_t size = in.u8();
        if (first == 0 || size == 0 || !in.take(size))
            return end;
    }
}

// So many bytes at the begin of the data travel as numbers of 32 bits.
static RM_STATUS readEntries(Request& request, uint8_t* buffer, uint32_t* length, size_t turned = 0)
{
    const RM_STATUS status = request.require(buffer && length).send();
    if (!request.hasReply() || (status != RM_STATUS_OK && status != RM_STATUS_ERROR_HBA_OVERHEAT))
        return status;
    const CtExchange& exchange = request.exchange();
    const uint32_t size = std::max(exchange.replyLength(), DATA) - DATA;
    const uint32_t room = std::exchange(*length, size);
    if (size > room)
        return RM_STATUS_ERROR_MORE_DATA;
    const uint8_t* data = exchange.reply(DATA).take(size);
    if (size == 0 || !data) {
        *length = 0;
        return RM_STATUS_ERROR_BAD_DATA;
    }
    std::copy_n(data, size, buffer);
    for (size_t at = 0; at + 4 <= std::min<size_t>(size, turned); at += 4)
        std::reverse(buffer + at, buffer + at + 4);
    std::fill(buffer + wholeEntries(buffer, size), buffer + room, 0);
    return status;
}

RM_STATUS RRM_GetVPD(HBA_NAME host, HBA_NAME port, uint8_t* buffer, uint32_t* length)
{
    Request request(GET_VPD, host, port);
    return readEntries(request, buffer, length);
}

RM_STATUS RRM_GetVPDV2(HBA_NAME host, HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length)
{
    // The agent's transport takes what lies in the header and the first word behind it for numbers.
    constexpr size_t TURNED = CT_GS4_HEADER_SIZE + sizeof(uint32_t) - DATA;
    Request request(GET_VPD_V2, host, port);
    return readEntries(request.wordLe(4, uint32_t(kind)), buffer, length, TURNED);
}
