#include "rmapi/cna/mal/MalVpd.h"

#include <algorithm>

#include "rmapi/cna/mal/MalRows.h"

// Reads product data from several properties with hexadecimal digits, for example "VPDData0" to "VPDData8". `length` is
// the buffer size before the call, and the number of stored bytes afterwards. Returns RM_STATUS_ERROR_MORE_DATA if the
// buffer is too small.
static RM_STATUS readProductDataFromProperties(const MalNode& node, const char* namePrefix, size_t count, uint8_t* data,
                                               uint32_t& length)
{
    struct Chunk {
        std::string name;
        char digits[MAL_TEXT_SIZE];
    };
    std::vector<Chunk> chunks(count);
    std::vector<MalRow> rows;
    for (Chunk& chunk : chunks) {
        chunk.name = namePrefix + std::to_string(rows.size());
        rows.emplace_back(chunk.name.c_str(), chunk.digits);
    }
    if (const RM_STATUS failed = node.status() ? node.status() : readPropertiesOfKind(node, MAL_TEXTS, rows))
        return failed;

    const uint32_t capacity = length;
    length = 0;
    for (const Chunk& chunk : chunks) {
        // MAL_StrToByteArray() refuses a buffer size above MAL_MAX_BYTE_ARRAY. A chunk is always much smaller.
        uint32_t bytes = std::min(capacity - length, MAL_MAX_BYTE_ARRAY);
        if (const RM_STATUS failed = MAL_StrToByteArray(data + length, chunk.digits, &bytes))
            return failed;
        length += bytes;
    }
    return RM_STATUS_OK;
}

// Refuses buffers below the minimum size, even if the data would fit.
static RM_STATUS checkProductDataBuffer(const uint8_t* data, const uint32_t* length, uint32_t minSize)
{
    if (!data || !length)
        return RM_STATUS_ERROR_INVALID_ARG;
    return *length < minSize ? RM_STATUS_ERROR_MORE_DATA : RM_STATUS_OK;
}

RM_STATUS MAL_GetVPD(int32_t function, uint8_t* data, uint32_t* length)
{
    constexpr uint32_t MIN_SIZE = 1024;  // in bytes
    constexpr uint32_t CHUNKS = 9;       // the service has the properties "VPDData0" to "VPDData8"
    if (const RM_STATUS failed = checkProductDataBuffer(data, length, MIN_SIZE))
        return failed;
    return readProductDataFromProperties(MalNode(function) / "VPD", "VPDData", CHUNKS, data, *length);
}

RM_STATUS MAL_GetFRUVPD(int32_t controller, uint8_t* data, uint32_t* length)
{
    constexpr uint32_t MIN_SIZE = 1536;  // in bytes
    constexpr uint32_t CHUNKS = 11;      // the service has the properties "FRUVPDData0" to "FRUVPDData10"
    if (const RM_STATUS failed = checkProductDataBuffer(data, length, MIN_SIZE))
        return failed;
    const MalNode vpd = MalNode(controller) / "FRUVPD";
    if (vpd.status())
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return readProductDataFromProperties(vpd, "FRUVPDData", CHUNKS, data, *length);
}
