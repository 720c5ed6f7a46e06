#include "rmapi/remote/requests/RrmApiProductData.h"

#include <algorithm>

#include "rmapi/remote/ct/Request.h"

// The position of the product data in a reply. Agents use this position even with the longer GS4 header, and overwrite
// the end of that header.
constexpr uint32_t DATA = CT_GS3_REPLY_DATA;

// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat).
constexpr RequestFormat GET_VPD = {{rule::getExplanationAsStatus}, 0x10D, 124, DATA + RM_VPD_SIZE, {4, 12}};
constexpr RequestFormat GET_VPD_V2 = {{rule::getExplanationAsStatus, CT_GS4}, 0x605, 264, DATA + RM_VPD_SIZE};

// Returns the length of all complete entries. The last entry can be incomplete. An entry consists of a key of two
// bytes, a length byte and the data.
static size_t getCompleteEntriesLength(const uint8_t* data, size_t length)
{
    ByteReader in(data, length);
    for (;;) {
        const size_t endOfPreviousEntry = in.position();
        const uint8_t firstByteOfKey = in.u8();
        in.skip(1);
        const uint8_t size = in.u8();
        // For RM_GetNextVpdEntry(), an entry without a key or without data is the end of the list.
        if (firstByteOfKey == 0 || size == 0 || !in.take(size))
            return endOfPreviousEntry;
    }
}

// Sends the request, and copies the product data, even if the adapter is too hot (RM_STATUS_ERROR_HBA_OVERHEAT). In the
// first `swappedLength` bytes, the agent has reversed the bytes of each 32-bit word, so this function reverses them
// again.
static RM_STATUS readProductData(Request& request, uint8_t* buffer, uint32_t* length, size_t swappedLength = 0)
{
    const RM_STATUS status = request.markFailedIfNull(buffer).markFailedIfNull(length).send();
    if (!request.hasReply() || (status != RM_STATUS_OK && status != RM_STATUS_ERROR_HBA_OVERHEAT))
        return status;
    const CtExchange& exchange = request.exchange();
    const uint32_t size = std::max(exchange.replyLength(), DATA) - DATA;
    const uint32_t capacity = *length;
    *length = size;
    if (size > capacity)
        return RM_STATUS_ERROR_MORE_DATA;
    const uint8_t* data = exchange.readReplyFrom(DATA).take(size);
    if (size == 0 || !data) {
        *length = 0;
        return RM_STATUS_ERROR_BAD_DATA;
    }
    std::copy_n(data, size, buffer);
    for (size_t at = 0; at + 4 <= std::min<size_t>(size, swappedLength); at += 4)
        std::reverse(buffer + at, buffer + at + 4);
    // RM_GetNextVpdEntry() reads entries up to the first zero. So erase an incomplete entry at the end of the data.
    std::fill(buffer + getCompleteEntriesLength(buffer, size), buffer + capacity, 0);
    return status;
}

// Reads the vital product data (VPD) of the adapter, for example its serial number.
RM_STATUS RRM_GetVPD(HBA_NAME host, HBA_NAME port, uint8_t* buffer, uint32_t* length)
{
    Request request(GET_VPD, host, port);
    return readProductData(request, buffer, length);
}

// Like RRM_GetVPD(), but can also read the data of the adapter's field-replaceable unit (FRU).
RM_STATUS RRM_GetVPDV2(HBA_NAME host, HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length)
{
    // Agents reverse the bytes of each 32-bit word of the GS4 header, and of one more word. The product data begin
    // within this part (see DATA).
    constexpr size_t END_OF_SWAPPED_PART = CT_GS4_HEADER_SIZE + sizeof(uint32_t);
    constexpr size_t SWAPPED_LENGTH = END_OF_SWAPPED_PART - DATA;
    Request request(GET_VPD_V2, host, port);
    return readProductData(request.writeWordLe(FIRST_FIELD, uint32_t(kind)), buffer, length, SWAPPED_LENGTH);
}
