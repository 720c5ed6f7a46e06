// Requests for trunks, transceivers and the flash chip.
#include <algorithm>

#include "RmParams.h"
#include "common/Bytes.h"
#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

// ---- Trunks

// Request 0x760: the mode is at byte 4, the port at byte 8.
static void setTrunkMode(const Request& request, Reply& reply)
{
    reply.refuseWithStatusByteOnFailure(LRM_SetTrunkMode(request.name(8), int(request.number(4))));
}
static const Handler trunkMode(0x760, setTrunkMode);

// Request 0x761: the port is at byte 8. The reply contains a record RM_TRUNK_INFO from byte 8 on. The record consists
// of eleven words, the link map and some reserved bytes.
static void replyTrunks(const Request& request, Reply& reply)
{
    constexpr size_t RECORD = 8, TRUNK_COUNT = RECORD + 24;
    RM_TRUNK_INFO info{.version = 2};
    if (const RM_STATUS status = LRM_GetTrunkInfo(request.name(8), &info))
        return reply.refuseWith(status);
    const uint32_t trunkCount = info.trunkCount;
    convertByteOrder(&info, {{.offset = 0, .width = 4, .count = 11}});
    reply.writeBytes(RECORD, &info, sizeof info);
    // Write the number of trunks again. With the order "surplus", a test makes writeCount() write a larger number.
    reply.writeCount(TRUNK_COUNT, trunkCount);
}
static const Handler trunks(0x761, replyTrunks);

// Request 0x775: the port is at byte 4.
static void replyFlashChipId(const Request& request, Reply& reply)
{
    int32_t id = 0;
    if (const RM_STATUS status = LRM_GetFlashPart(request.name(4), &id))
        return reply.refuseWith(status);
    reply.writeNumber(8, uint32_t(id));
}
static const Handler flashPart(0x775, replyFlashChipId);

// ---- Transceivers. Byte 4 of the request contains the port. The reply is always an accept. It contains the status at
// byte 4 and the length of one record at byte 8.

static constexpr size_t TRANSCEIVER_SIZE = 948;  // number of bytes of an RM_SFF_DATA record that are sent

static void writeTransceiverRecord(Reply& reply, size_t offset, RM_SFF_DATA data)
{
    // These fields of the record contain numbers, whose byte order must be converted.
    convertByteOrder(&data, {{.offset = 68, .width = 2},                 // wavelength in page A0
                             {.offset = 296, .width = 2, .count = 20},   // limits in page A2
                             {.offset = 392, .width = 2, .count = 5},    // measured values in page A2
                             {.offset = 592, .width = 2},                // summary.Wavelength
                             {.offset = 596, .width = 4, .count = 5}});  // summary.Temperature to summary.RxPower
    reply.writeBytes(offset, &data, TRANSCEIVER_SIZE);
}

// Fills in an invented transceiver for a port of a converged adapter. Returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED for a
// port without a transceiver, such as 10GBASE-T.
static RM_STATUS fillSimulatedTransceiverRecord(const Function& function, RM_SFF_DATA& data)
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

// Request 0x1FE returns the data of one transceiver. The description of the converged adapters contains no data of
// transceivers, so the agent invents them.
static void replyTransceiverRecord(const Request& request, Reply& reply)
{
    RM_SFF_DATA data{};
    uint32_t size = sizeof data;
    const Function* convergedFunction = findFunction(request.name(4));
    reply.writeNumber(4, convergedFunction ? fillSimulatedTransceiverRecord(*convergedFunction, data)
                                           : LRM_GetSffData(request.name(4), &data, &size));
    reply.writeNumber(8, TRANSCEIVER_SIZE);
    writeTransceiverRecord(reply, 12, data);
}
static const Handler transceiver(0x1FE, replyTransceiverRecord);

// Request 0x1FD returns the data for each lane of a trunk. Byte 12 of the reply contains the number of lanes,
// little-endian. The reply always has space for at least two lanes.
static void replyTransceiverRecordOfEachLane(const Request& request, Reply& reply)
{
    RM_TRUNK_INFO trunk{};
    RM_TRUNKED_SFF_DATA data{};
    uint32_t size = sizeof data;
    RM_STATUS status = LRM_GetTrunkInfo(request.name(4), &trunk);
    if (status == RM_STATUS_OK) {
        data.laneCount = 2 * trunk.trunkMode;  // a trunk has 2 links in mode 1, and 4 links in mode 2
        status = LRM_GetTrunkedSffData(request.name(4), &trunk, &data, &size);
    }
    reply.writeNumber(4, status);
    reply.writeNumber(8, TRANSCEIVER_SIZE);
    // extraCount is normally 0. With the order "surplus", a test makes the agent report too many lanes.
    reply.writeNumberLe(12, data.laneCount + getTestOrders().extraCount);
    for (uint32_t lane = 0; lane < std::max(data.laneCount, 2u); ++lane)
        writeTransceiverRecord(reply, 16 + TRANSCEIVER_SIZE * lane, data.lanes[lane]);
}
static const Handler lanes(0x1FD, replyTransceiverRecordOfEachLane);

}  // namespace agent
