// Product data. Those of NIC and iSCSI functions stand in the tree, as texts of hexadecimal digits.
#include "rmapi/adapters/boards/ProductData.h"

#include <algorithm>

#include "simulation/testagent/converged/Functions.h"

namespace agent {

static constexpr size_t DATA = 108;  // of the whole reply, whatever its header

static RM_STATUS readTree(const Function& function, bool ofUnit, Bytes& data, uint32_t& length)
{
    const std::string stem = ofUnit ? "FRUVPD/FRUVPDData" : "VPD/VPDData";
    const Node& node = ofUnit ? function.controller : function.node;
    if (!node.hasProperty(stem + "0"))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    std::string digits;
    for (int i = 0; node.hasProperty(stem + std::to_string(i)); ++i)
        digits += node.text(stem + std::to_string(i));
    for (size_t i = 0; i < std::min(digits.size() / 2, data.size()); ++i)
        data[i] = uint8_t(std::stoul(digits.substr(2 * i, 2), nullptr, 16));
    return ofUnit ? CRM_ConvertFRUVPD(data.data(), &length) : CRM_ConvertVPD(data.data(), int(length));
}

static RM_STATUS readEntries(HBA_NAME port, int32_t kind, Bytes& data, uint32_t& length)
{
    const Function* function = findFunction(port);
    if (function && function->kind != FCOE)
        return readTree(*function, kind == VPD_KIND_FRU, data, length);
    // Without the service the library denies an FCoE function the capability, which the agent grants.
    if (function && kind != VPD_KIND_FRU)
        return GetVPD(port, data.data(), &length);
    return LRM_GetVPDV2(port, kind, data.data(), &length);
}

// An adapter that is too hot is refused with what the buffer holds.
static Bytes read(HBA_NAME port, int32_t kind, Reply& reply)
{
    Bytes data(RM_VPD_SIZE);
    auto length = uint32_t(data.size());
    const RM_STATUS status = readEntries(port, kind, data, length);
    if (status)
        reply.refuse(VENDOR_SPECIFIC, statusByte(status));
    data.resize(status == RM_STATUS_OK || status == RM_STATUS_ERROR_HBA_OVERHEAT ? length : 0);
    return data;
}

// 0x10D: the port stands at byte 4.
static void tellVpd(const Request& request, Reply& reply)
{
    const Bytes data = read(request.name(4), VPD_KIND_ADAPTER, reply);
    reply.bytes(4, data.data(), data.size());
}

// 0x605: the kind at byte 4, the least byte first. The data begin within the long header; up to the end of the word
// behind it they travel as numbers.
static void tellVpdOfKind(const Request& request, Reply& reply)
{
    constexpr size_t TURNED = 244 - DATA;
    Bytes data = read(request.name(8), int32_t(request.numberLe(4)), reply);
    if (data.empty())
        return;
    data.resize(std::max(data.size(), TURNED));
    for (size_t at = 0; at < TURNED; at += 4)
        reply.wordAt(DATA + at, __builtin_bswap32(numberAt(data, at)));
    reply.bytes(4, data.data() + TURNED, data.size() - TURNED);
}

static const Handler HANDLERS[] = {{0x10D, tellVpd}, {0x605, tellVpdOfKind}};

}  // namespace agent
