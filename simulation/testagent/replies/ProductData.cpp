// Requests for product data. The product data of NIC and iSCSI functions are stored as hexadecimal text in the tree
// that describes the converged adapters (see simulation/cnaservice/Tree.h).
#include "rmapi/adapters/boards/ProductData.h"

#include <algorithm>

#include "simulation/testagent/converged/Functions.h"

namespace agent {

static constexpr size_t DATA_POSITION = 108;  // offset of the data from the start of the message

// Reads the product data of the function, or those of the field-replaceable unit (FRU) to which the function belongs.
// `length` is the size of the whole buffer `data`, whose unused bytes are 0.
static RM_STATUS readProductDataFromAdapterTree(const Function& function, bool isFru, Bytes& data, uint32_t& length)
{
    const std::string propertyPrefix = isFru ? "FRUVPD/FRUVPDData" : "VPD/VPDData";
    const Node& node = isFru ? function.controller : function.node;
    if (!node.hasProperty(propertyPrefix + "0"))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    std::string digits;
    for (int i = 0; node.hasProperty(propertyPrefix + std::to_string(i)); ++i)
        digits += node.text(propertyPrefix + std::to_string(i));
    for (size_t i = 0; i < std::min(digits.size() / 2, data.size()); ++i)
        data[i] = uint8_t(std::stoul(digits.substr(2 * i, 2), nullptr, 16));
    return isFru ? CRM_ConvertFRUVPD(data.data(), &length) : CRM_ConvertVPD(data.data(), int(length));
}

static RM_STATUS readProductData(HBA_NAME port, int32_t kind, Bytes& data, uint32_t& length)
{
    const Function* function = findFunction(port);
    if (function && function->kind != FCOE)
        return readProductDataFromAdapterTree(*function, kind == VPD_KIND_FRU, data, length);
    // LRM_GetVPDV2() first checks whether an FCoE function supports this request. The check would fail, because the
    // management service does not run on this host. For FRU data, there is no such check.
    if (function && kind != VPD_KIND_FRU)
        return GetVPD(port, data.data(), &length);
    return LRM_GetVPDV2(port, kind, data.data(), &length);
}

// Reads the product data of a port. After a failure, refuses the request and returns no data. If the adapter is too
// hot, still returns the data that were read so far.
static Bytes readProductDataOrRefuse(HBA_NAME port, int32_t kind, Reply& reply)
{
    Bytes data(RM_VPD_SIZE);
    auto length = uint32_t(data.size());
    const RM_STATUS status = readProductData(port, kind, data, length);
    if (status)
        reply.refuse(VENDOR_SPECIFIC, statusByte(status));
    data.resize(status == RM_STATUS_OK || status == RM_STATUS_ERROR_HBA_OVERHEAT ? length : 0);
    return data;
}

// Request 0x10D: the port is at byte 4.
static void replyProductData(const Request& request, Reply& reply)
{
    // If the request was refused, `data` is empty. But if the adapter is too hot, the refusal contains the data that
    // were read so far.
    const Bytes data = readProductDataOrRefuse(request.name(4), VPD_KIND_ADAPTER, reply);
    reply.writeBytes(4, data.data(), data.size());
}

// Request 0x605: byte 4 contains the kind of product data, little-endian.
//
// The reply has the long header (see Message.h), but the product data overwrite a part of this header. These are the
// offsets from the start of the message:
//
//     108    The product data begin.
//     240    The header ends.
//     244    The library reverses the bytes of all words before this position. So the agent also reverses them.
static void replyProductDataOfKind(const Request& request, Reply& reply)
{
    constexpr size_t REVERSED_END = 244, REVERSED_SIZE = REVERSED_END - DATA_POSITION;
    Bytes data = readProductDataOrRefuse(request.name(8), int32_t(request.numberLe(4)), reply);
    if (data.empty())
        return;
    data.resize(std::max(data.size(), REVERSED_SIZE));
    for (size_t at = 0; at < REVERSED_SIZE; at += 4)
        reply.writeMessageWord(DATA_POSITION + at, __builtin_bswap32(readNumberAt(data, at)));
    constexpr size_t REST_IN_PAYLOAD = REVERSED_END - LONG_HEADER_SIZE;  // writeBytes() counts from the payload
    reply.writeBytes(REST_IN_PAYLOAD, data.data() + REVERSED_SIZE, data.size() - REVERSED_SIZE);
}

static const Handler HANDLERS[] = {{0x10D, replyProductData}, {0x605, replyProductDataOfKind}};

}  // namespace agent
