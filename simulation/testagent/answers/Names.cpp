// The names of ports. A refusal has its status in the explanation; the status of the names stands at byte 4 either way.
#include "RmNames.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

static void answer(Reply& reply, RM_STATUS status, uint32_t word)
{
    reply.number(4, word);
    if (status)
        reply.refuse(VENDOR_SPECIFIC, statusByte(status));
}

// 0x1F7: the port at byte 4.
static void tellNameCapability(const Request& request, Reply& reply)
{
    uint32_t capability = 0;
    const RM_STATUS status = LRM_GetWWNCapability(request.name(4), &capability);
    answer(reply, status, capability);
}
static const Handler capability(0x1F7, tellNameCapability);

// 0x1F8: the kind at byte 4, the port at 8; the names go back at 8 and 16.
static void tellNames(const Request& request, Reply& reply)
{
    HBA_NAME wwpn{}, wwnn{};
    RM_WWN_STATUS told = 0;
    const RM_STATUS status = LRM_ReadWWN(request.name(8), request.number(4), &wwpn, &wwnn, &told);
    answer(reply, status, told);
    reply.bytes(8, &wwpn, 8);
    reply.bytes(16, &wwnn, 8);
}
static const Handler names(0x1F8, tellNames);

// 0x1F9: the kind at byte 4, the new names at 8 and 16, the port at 24.
static void changeNames(const Request& request, Reply& reply)
{
    RM_WWN_STATUS told = 0;
    const RM_STATUS status =
        LRM_ChangeWWN(request.name(24), request.name(8), request.name(16), request.number(4), &told);
    answer(reply, status, told);
}
static const Handler change(0x1F9, changeNames);

// 0x1FA: the kind at byte 4, the port at 8.
static void restoreNames(const Request& request, Reply& reply)
{
    RM_WWN_STATUS told = 0;
    const RM_STATUS status = LRM_RestoreWWN(request.name(8), request.number(4), &told);
    answer(reply, status, told);
}
static const Handler restore(0x1FA, restoreNames);

}  // namespace agent
