#include "rmapi/remote/requests/RrmApiProductData.h"

#include <algorithm>
#include <utility>

#include "rmapi/remote/ct/Request.h"

constexpr uint32_t DATA = CT_GS3_REPLY_DATA;  // also in GS4 replies, where the data begin within the header
constexpr RequestRow GET_VPD = {{rule::explanation}, 0x10D, 124, DATA + RM_VPD_SIZE, {4, 12}};
constexpr RequestRow GET_VPD_V2 = {{rule::explanation, CT_GS4}, 0x605, 264, DATA + RM_VPD_SIZE};

// Returns how many bytes at the beginning of the data consist of complete entries.
static size_t getCompleteEntriesLength(const uint8_t* data, size_t length)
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

// Sends the request, and copies the product data of the reply. The first `swappedLength` bytes of the data were sent as
// 32-bit numbers, so their byte order is reversed.
static RM_STATUS readProductData(Request& request, uint8_t* buffer, uint32_t* length, size_t swappedLength = 0)
{
    const RM_STATUS status = request.require(buffer && length).send();
    if (!request.hasReply() || (status != RM_STATUS_OK && status != RM_STATUS_ERROR_HBA_OVERHEAT))
        return status;
    const CtExchange& exchange = request.exchange();
    const uint32_t size = std::max(exchange.replyLength(), DATA) - DATA;
    const uint32_t capacity = std::exchange(*length, size);
    if (size > capacity)
        return RM_STATUS_ERROR_MORE_DATA;
    const uint8_t* data = exchange.reply(DATA).take(size);
    if (size == 0 || !data) {
        *length = 0;
        return RM_STATUS_ERROR_BAD_DATA;
    }
    std::copy_n(data, size, buffer);
    for (size_t at = 0; at + 4 <= std::min<size_t>(size, swappedLength); at += 4)
        std::reverse(buffer + at, buffer + at + 4);
    std::fill(buffer + getCompleteEntriesLength(buffer, size), buffer + capacity, 0);
    return status;
}

RM_STATUS RRM_GetVPD(HBA_NAME host, HBA_NAME port, uint8_t* buffer, uint32_t* length)
{
    Request request(GET_VPD, host, port);
    return readProductData(request, buffer, length);
}

RM_STATUS RRM_GetVPDV2(HBA_NAME host, HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length)
{
    // The transport of the agent converts the byte order of the header and of the first word behind the header. The
    // data begin within the header, so their first bytes are converted too.
    constexpr size_t SWAPPED_LENGTH = CT_GS4_HEADER_SIZE + sizeof(uint32_t) - DATA;
    Request request(GET_VPD_V2, host, port);
    return readProductData(request.wordLe(4, uint32_t(kind)), buffer, length, SWAPPED_LENGTH);
}
