// Parameters of the firmware and of the driver.
#include <algorithm>
#include <cstring>

#include "RmParams.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

static constexpr size_t LIST = 8;  // where records begin

// ---- Driver: 132 bytes each

using ReadDriverParams = RM_STATUS (*)(HBA_NAME port, RM_DriverParam* params, uint32_t* count);

static void putDriverParam(Reply& reply, size_t offset, const RM_DriverParam& param)
{
    reply.bytes(offset, param.name, 32);
    reply.number(offset + 32, param.low);
    reply.number(offset + 36, param.high);
    reply.number(offset + 40, param.defaultValue);
    reply.number(offset + 44, param.current);
    reply.number(offset + 48, uint32_t(param.flags) << 16 | param.activation);
    reply.bytes(offset + 52, param.help, 80);
}

template <ReadDriverParams READ>
static void listDriverParams(const Request& request, Reply& reply)
{
    RM_DriverParam params[MAX_DRIVER_PARAMS];
    uint32_t count = MAX_DRIVER_PARAMS;
    if (const RM_STATUS status = READ(request.name(8), params, &count))
        return reply.refuseWith(status);
    for (uint32_t i = 0; i < count; ++i)
        putDriverParam(reply, LIST + 132 * i, params[i]);
}
static const Handler ofPort(0x107, listDriverParams<LRM_GetDriverParams>);
static const Handler global(0x108, listDriverParams<LRM_GetDriverParamsGlobal>);

// 0x117: flags, port, host, then "name=value".
static void setDriverParam(const Request& request, Reply& reply)
{
    const int flags = int(request.number(4));
    if (const RM_STATUS status = LRM_SetDriverParam(request.name(8), request.text(24).c_str(), flags))
        reply.refuseWith(status);
}
static const Handler setDriver(0x117, setDriverParam);

// ---- Firmware: 128 bytes each

static void putFwParam(Reply& reply, size_t offset, const RM_FwParam& param)
{
    reply.bytes(offset, param.name, 24);
    reply.number(offset + 24, uint32_t(param.minimum));
    reply.number(offset + 28, uint32_t(param.maximum));
    reply.number(offset + 32, uint32_t(param.defaultValue));
    reply.number(offset + 36, uint32_t(param.value));
    reply.number(offset + 40, param.activation << 16);
    reply.number(offset + 44, uint32_t(param.status));
    reply.bytes(offset + 48, param.text, 80);
}

// 0x18B
static void listFwParams(const Request& request, Reply& reply)
{
    RM_FwParam params[9] = {};
    uint32_t count = 9;
    if (const RM_STATUS status = LRM_GetFwParams(request.name(8), params, &count))
        return reply.refuseWith(status);
    for (uint32_t i = 0; i < count; ++i)
        putFwParam(reply, LIST + 128 * i, params[i]);
}
static const Handler firmware(0x18B, listFwParams);

// 0x18A: the port at byte 4, a record at 20, of which name and value count. What activates the change goes back at byte
// 4, least significant byte first.
static void setFwParam(const Request& request, Reply& reply)
{
    constexpr size_t RECORD = 20;
    RM_FwParam param{.value = int32_t(request.number(RECORD + 36))};
    const std::string name = request.text(RECORD, sizeof param.name - 1);
    std::copy(name.begin(), name.end(), param.name);
    const RM_STATUS status = LRM_SetFwParam(request.name(4), &param);
    if (status)
        reply.refuseWith(status);
    reply.number(4, param.activation << 24);
}
static const Handler setFirmware(0x18A, setFwParam);

}  // namespace agent
