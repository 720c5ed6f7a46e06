// The product data of a field-replaceable unit: fields at fixed places of an image.
#include <algorithm>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"

RM_STATUS convertFruImage(const uint8_t (&image)[RM_VPD_SIZE], uint8_t* buffer, uint32_t* length)
{
    if (*length < RM_FRU_VPD_SIZE)
        return RM_STATUS_ERROR_SMALL_BUFFER;
    ByteWriter out(buffer, *length);
    for (const FruField& field : FRU_FIELDS) {
        const uint8_t* data = image + field.offset;
        const size_t first = field.hasHalvesExchanged ? field.length / 2 : 0;
        out.raw(field.key);
        out.u8(field.length);
        out.bytes(data + first, field.length - first);
        out.bytes(data, first);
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
    return convertFruImage(image, buffer, length);
}

RM_STATUS GetFRUVPD(int board, uint8_t* buffer, uint32_t* capacity)
{
    constexpr uint32_t PIECE = 116;
    constexpr uint32_t END = 1536;
    constexpr size_t DATA = 12;
    if (!buffer || !capacity)
        return RM_STATUS_ERROR_INVALID_ARG;

    size_t written = 0;
    for (uint32_t offset = 0; offset + PIECE < END; offset += PIECE) {
        SliMailbox mailbox{};
        mailbox.setWord(1, PIECE);
        mailbox.setWord(2, offset);
        const int result = issueRepeatedCommand(board, repeated::READ_FRU, mailbox);
        if (result != KDL_OK) {
            trace(TRACE_ADAPTER,
                  "[GetFRUVPD] kdlStatus = 0x%x, mbxStatus = 0x%x,                     mbxCommand = 0x%x\n", result,
                  mailbox.status(), mailbox.command());
            return result == KDL_NOT_SUPPORTED ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_ERROR;
        }
        if (*capacity < offset + PIECE) {
            trace(TRACE_ADAPTER, "[GetFRUVPD]Insufficient VPD Buffer Length");
            return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
        }
        const uint32_t received = std::min(mailbox.word(1), PIECE);
        memcpy(buffer + written, mailbox.bytes + DATA, received);
        written += received;
    }
    return RM_STATUS_OK;
}
