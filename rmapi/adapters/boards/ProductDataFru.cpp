// Reads the product data of a field-replaceable unit (FRU). The adapter stores them as an image with fixed offsets.
// Callers receive a list of entries.
#include <algorithm>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"

// Converts the product data of a field-replaceable unit (FRU) into a list of entries. Each entry has a key, a length
// and a text.
RM_STATUS convertFruImageToVpdEntries(const uint8_t (&image)[RM_VPD_SIZE], uint8_t* buffer, uint32_t* length)
{
    if (*length < RM_FRU_VPD_SIZE)
        return RM_STATUS_ERROR_SMALL_BUFFER;
    ByteWriter out(buffer, *length);
    for (const FruField& field : FRU_FIELDS) {
        const uint8_t* data = image + field.offset;
        // If the halves are exchanged, the field begins with the second half of the text.
        const size_t secondHalf = field.hasHalvesExchanged ? field.length / 2 : 0;
        out.raw(field.key);
        out.u8(field.length);
        out.bytes(data + secondHalf, field.length - secondHalf);
        out.bytes(data, secondHalf);
    }
    *length = uint32_t(out.position());
    out.zeros(out.remaining());
    return RM_STATUS_OK;
}

RM_STATUS CRM_ConvertFRUVPD(uint8_t* buffer, uint32_t* length)
{
    if (!buffer || !length)
        return RM_STATUS_ERROR_INVALID_ARG;
    uint8_t image[RM_VPD_SIZE] = {};
    std::copy_n(buffer, std::min<size_t>(*length, sizeof image), image);
    return convertFruImageToVpdEntries(image, buffer, length);
}

// Reads the FRU data of an adapter in 13 pieces of 116 bytes. The last 28 bytes of the image contain no field, and are
// not read.
RM_STATUS GetFRUVPD(int board, uint8_t* buffer, uint32_t* capacity)
{
    constexpr uint32_t MAX_PIECE = 116;  // bytes that fit into a mailbox
    constexpr uint32_t IMAGE_SIZE = 1536;
    constexpr size_t DATA = 12;  // offset of the data in the mailbox
    constexpr size_t LENGTH_WORD = 1, OFFSET_WORD = 2;
    if (!buffer || !capacity)
        return RM_STATUS_ERROR_INVALID_ARG;

    size_t written = 0;
    for (uint32_t offset = 0; offset + MAX_PIECE < IMAGE_SIZE; offset += MAX_PIECE) {
        SliMailbox mailbox{};
        mailbox.setWord(LENGTH_WORD, MAX_PIECE);
        mailbox.setWord(OFFSET_WORD, offset);
        const int result = sendCommandWithRetries(board, repeated::READ_FRU, mailbox);
        if (result != KDL_OK) {
            trace(TRACE_ADAPTER,
                  "[GetFRUVPD] kdlStatus = 0x%x, mbxStatus = 0x%x,                     mbxCommand = 0x%x\n", result,
                  mailbox.status(), mailbox.command());
            return result == KDL_NOT_SUPPORTED ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_ERROR;
        }
        // The buffer is checked after the command. So for an adapter without these data, the caller always receives
        // RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, even if the buffer is too small.
        if (*capacity < offset + MAX_PIECE) {
            trace(TRACE_ADAPTER, "[GetFRUVPD]Insufficient VPD Buffer Length");
            return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
        }
        const uint32_t received = std::min(mailbox.word(LENGTH_WORD), MAX_PIECE);
        memcpy(buffer + written, mailbox.bytes + DATA, received);
        written += received;
    }
    return RM_STATUS_OK;
}
