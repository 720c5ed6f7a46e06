// Requests for the parameters of the firmware and of the driver.
#include <algorithm>
#include <cstring>

#include "RmParams.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

static constexpr size_t LIST_OFFSET = 8;  // offset of the first record in a reply
static constexpr uint32_t DRIVER_PARAM_SIZE = 132, FW_PARAM_SIZE = 128;

// ---- Driver parameters

using ReadDriverParams = RM_STATUS (*)(HBA_NAME port, RM_DriverParam* params, uint32_t* count);

static void writeDriverParam(Reply& reply, size_t offset, const RM_DriverParam& param)
{
    reply.writeBytes(offset, param.name, 32);
    reply.writeNumber(offset + 32, param.low);
    reply.writeNumber(offset + 36, param.high);
    reply.writeNumber(offset + 40, param.defaultValue);
    reply.writeNumber(offset + 44, param.current);
    reply.writeNumber(offset + 48, uint32_t(param.flags) << 16 | param.activation);  // two fields of 16 bits
    reply.writeBytes(offset + 52, param.help, 80);
}

template <ReadDriverParams READ>
static void listDriverParams(const Request& request, Reply& reply)
{
    RM_DriverParam params[MAX_DRIVER_PARAMS];
    uint32_t count = MAX_DRIVER_PARAMS;
    if (const RM_STATUS status = READ(request.name(8), params, &count))
        return reply.refuseWith(status);
    for (uint32_t i = 0; i < count; ++i)
        writeDriverParam(reply, LIST_OFFSET + DRIVER_PARAM_SIZE * i, params[i]);
}
static const Handler driverParamsOfPort(0x107, listDriverParams<LRM_GetDriverParams>);
static const Handler globalDriverParams(0x108, listDriverParams<LRM_GetDriverParamsGlobal>);

// Request 0x117: the payload contains flags, the port, the host, and the text "name=value".
static void setDriverParam(const Request& request, Reply& reply)
{
    const int flags = int(request.number(4));
    if (const RM_STATUS status = LRM_SetDriverParam(request.name(8), request.text(24).c_str(), flags))
        reply.refuseWith(status);
}
static const Handler setDriver(0x117, setDriverParam);

// ---- Firmware parameters

static void writeFwParam(Reply& reply, size_t offset, const RM_FwParam& param)
{
    reply.writeBytes(offset, param.name, 24);
    reply.writeNumber(offset + 24, uint32_t(param.minimum));
    reply.writeNumber(offset + 28, uint32_t(param.maximum));
    reply.writeNumber(offset + 32, uint32_t(param.defaultValue));
    reply.writeNumber(offset + 36, uint32_t(param.value));
    reply.writeNumber(offset + 40, param.activation << 16);  // a field of 16 bits, and two unused bytes
    reply.writeNumber(offset + 44, uint32_t(param.status));
    reply.writeBytes(offset + 48, param.text, 80);
}

// Request 0x18B: the port is at byte 8.
static void listFwParams(const Request& request, Reply& reply)
{
    constexpr uint32_t MAX_FW_PARAMS = 9;
    RM_FwParam params[MAX_FW_PARAMS] = {};
    uint32_t count = MAX_FW_PARAMS;
    if (const RM_STATUS status = LRM_GetFwParams(request.name(8), params, &count))
        return reply.refuseWith(status);
    for (uint32_t i = 0; i < count; ++i)
        writeFwParam(reply, LIST_OFFSET + FW_PARAM_SIZE * i, params[i]);
}
static const Handler firmware(0x18B, listFwParams);

// Request 0x18A: only the name and the value in the record are used. The reply, even a refusal, says at byte 4 what
// must happen before the change takes effect.
static void setFwParam(const Request& request, Reply& reply)
{
    constexpr size_t RECORD = 20;
    RM_FwParam param{.value = int32_t(request.number(RECORD + 36))};
    const std::string name = request.text(RECORD, sizeof param.name - 1);
    std::copy(name.begin(), name.end(), param.name);
    const RM_STATUS status = LRM_SetFwParam(request.name(4), &param);
    if (status)
        reply.refuseWith(status);
    reply.writeNumberLe(4, param.activation);
}
static const Handler setFirmware(0x18A, setFwParam);

}  // namespace agent
