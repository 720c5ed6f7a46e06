// The product data of a field-replaceable unit: fields at fixed places of an image.
#include <algorithm>

#include "common/Bytes.h"
#include "rmapi/adapters/boards/ProductData.h"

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
    out.zeros(out.left());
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
