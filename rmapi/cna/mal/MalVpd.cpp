#include "rmapi/cna/mal/MalVpd.h"

#include <algorithm>

#include "rmapi/cna/mal/MalRows.h"

// The service hands the bytes out in numbered texts.
static RM_STATUS readChunks(const MalNode& node, const char* stem, size_t count, uint8_t* data, uint32_t& length)
{
    struct Chunk {
        std::string name;
        char digits[MAL_TEXT_SIZE];
    };
    std::vector<Chunk> chunks(count);
    std::vector<MalRow> rows;
    for (Chunk& chunk : chunks) {
        chunk.name = stem + std::to_string(rows.size());
        rows.emplace_back(chunk.name.c_str(), chunk.digits);
    }
    if (const RM_STATUS failed = node.status() ? node.status() : readRows(node, MAL_TEXTS, rows))
        return failed;

    const uint32_t room = length;
    length = 0;
    for (const Chunk& chunk : chunks) {
        uint32_t bytes = std::min(room - length, MAL_MAX_BYTE_ARRAY);
        if (const RM_STATUS failed = MAL_StrToByteArray(data + length, chunk.digits, &bytes))
            return failed;
        length += bytes;
    }
    return RM_STATUS_OK;
}

static RM_STATUS checkRoom(const uint8_t* data, const uint32_t* length, uint32_t least)
{
    if (!data || !length)
        return RM_STATUS_ERROR_INVALID_ARG;
    return *length < least ? RM_STATUS_ERROR_MORE_DATA : RM_STATUS_OK;
}

RM_STATUS MAL_GetVPD(int32_t function, uint8_t* data, uint32_t* length)
{
    constexpr uint32_t LEAST_ROOM = 1024, CHUNKS = 9;
    if (const RM_STATUS refused = checkRoom(data, length, LEAST_ROOM))
        return refused;
    return readChunks(MalNode(function) / "VPD", "VPDData", CHUNKS, data, *length);
}

RM_STATUS MAL_GetFRUVPD(int32_t controller, uint8_t* data, uint32_t* length)
{
    constexpr uint32_t LEAST_ROOM = 1536, CHUNKS = 11;
    if (const RM_STATUS refused = checkRoom(data, length, LEAST_ROOM))
        return refused;
    const MalNode vpd = MalNode(controller) / "FRUVPD";
    if (vpd.status())
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return readChunks(vpd, "FRUVPDData", CHUNKS, data, *length);
}
