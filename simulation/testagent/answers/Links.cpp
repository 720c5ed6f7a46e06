// Trunks, transceivers and the flash part.
#include <algorithm>

#include "RmParams.h"
#include "common/Bytes.h"
#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

// ---- Trunks

// 0x760: the mode at byte 4, the port at 8.
static void setTrunkMode(const Request& request, Reply& reply)
{
    reply.refuseInByteOnFailure(LRM_SetTrunkMode(request.name(8), int(request.number(4))));
}
static const Handler mode(0x760, setTrunkMode);

// 0x761: the port at byte 8; eleven words go back from byte 8, then the link map.
static void tellTrunks(const Request& request, Reply& reply)
{
    RM_TRUNK_INFO info{.version = 2};
    if (const RM_STATUS status = LRM_GetTrunkInfo(request.name(8), &info))
        return reply.refuseWith(status);
    convertByteOrder(&info, {{0, 4, 11}});
    reply.bytes(8, &info, 76);
    reply.count(32, __builtin_bswap32(info.trunkCount));
}
static const Handler trunks(0x761, tellTrunks);

// 0x775: the port at byte 4.
static void tellFlashPart(const Request& request, Reply& reply)
{
    int32_t id = 0;
    if (const RM_STATUS status = LRM_GetFlashPart(request.name(4), &id))
        return reply.refuseWith(status);
    reply.number(8, uint32_t(id));
}
static const Handler flashPart(0x775, tellFlashPart);

// ---- Transceivers: the port at byte 4. Always an accept, with the status at byte 4 and the length of a record at 8.

static void putTransceiver(Reply& reply, size_t offset, RM_SFF_DATA data)
{
    convertByteOrder(&data, {{68, 2}, {296, 2, 20}, {392, 2, 5}, {592, 2}, {596, 4, 5}});
    reply.bytes(offset, &data, 948);
}

// The module in the port of a converged function, an invented one without its pages. Its serial number is that of the
// adapter and the number of the port; it is as warm as the controller. A 10GBASE-T port has none.
static RM_STATUS readModule(const Function& function, RM_SFF_DATA& data)
{
    if (!function.port.text("InterfaceType").starts_with("SFP"))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    data.version = SFF_DATA_VERSION;
    data.summary = {.SerialIdValid = 1,
                    .DiagnosticsValid = 1,
                    .VendorValid = 1,
                    .Identifier = 0x03,
                    .ExtIdentifier = 0x04,
                    .Connector = 0x0B,
                    .Wavelength = 1310,
                    .Temperature = float(function.controller.number("BandcoreOnDieTemperature")),
                    .Vcc = 3.25f,
                    .TxBiasCurrent = 6.5f,
                    .TxPower = 0.75f,
                    .RxPower = 0.5f,
                    .VendorName = "DOVOVE OPTICS",
                    .VendorPN = "DO-10G-LR",
                    .VendorRev = "B2",
                    .DateCode = "230914"};
    copyText(data.summary.VendorSN, function.controller.text("SerialNumber") + '-' + function.port.text("PortNumber"));
    return RM_STATUS_OK;
}

// 0x1FE
static void tellTransceiver(const Request& request, Reply& reply)
{
    RM_SFF_DATA data{};
    uint32_t size = sizeof data;
    const Function* function = findFunction(request.name(4));
    reply.number(4, function ? readModule(*function, data) : LRM_GetSffData(request.name(4), &data, &size));
    reply.number(8, 948);
    putTransceiver(reply, 12, data);
}
static const Handler transceiver(0x1FE, tellTransceiver);

// 0x1FD: the number of lanes at byte 12, least significant byte first. The reply has room for two at least.
static void tellLanes(const Request& request, Reply& reply)
{
    RM_TRUNK_INFO trunk{};
    RM_TRUNKED_SFF_DATA data{};
    uint32_t size = sizeof data;
    RM_STATUS status = LRM_GetTrunkInfo(request.name(4), &trunk);
    if (status == RM_STATUS_OK) {
        data.laneCount = 2 * trunk.trunkMode;
        status = LRM_GetTrunkedSffData(request.name(4), &trunk, &data, &size);
    }
    reply.number(4, status);
    reply.number(8, 948);
    reply.numberLe(12, data.laneCount + orders().extraCount);
    for (uint32_t lane = 0; lane < std::max(data.laneCount, 2u); ++lane)
        putTransceiver(reply, 16 + 948 * lane, data.lanes[lane]);
}
static const Handler lanes(0x1FD, tellLanes);

}  // namespace agent
