#include "rmapi/remote/requests/RrmApiServices.h"

#include "common/Log.h"
#include "rmapi/remote/ct/CtFrame.h"

enum : uint16_t { START_DISCOVERY = 0x606 };

RM_STATUS RRM_StartDiscoveryDaemon(HBA_NAME host, uint64_t passed)
{
    constexpr uint32_t REPLY_SIZE = 256;
    trace(TRACE_ENTRY, "RRM_StartDiscoveryDaemon:");
    CtExchange exchange(START_DISCOVERY, 264, REPLY_SIZE, CT_GS4, nullptr);
    ByteWriter& payload = exchange.payload(8);
    payload.raw(passed);
    payload.raw(host);
    trace(TRACE_REMOTE, "RRM_StartDiscoveryDaemon: before call IssueMgmtCmd: rSize=%08x", REPLY_SIZE);
    const RM_STATUS failed = exchange.issue(host, {});
    trace(TRACE_REMOTE, "RRM_StartDiscoveryDaemon: after call IssueMgmtCmd: rmStatus=%08x, rSize=%08x", failed,
          exchange.announced());
    if (failed)
        return failed;
    if (exchange.reason() != CT_REASON_VENDOR)
        return exchange.refusal(RM_STATUS_ERROR);
    const RM_STATUS refused = exchange.extendedRefusal();
    if (refused)
        trace(TRACE_REMOTE, "RRM_StartDiscoveryDaemon failed. Status=%d\n", int(refused));
    return refused;
}
