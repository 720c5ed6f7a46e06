// Persistent bindings: where the calls run.
#include "RmBindings.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/requests/RrmApiBindings.h"

RM_STATUS RM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support)
{
    const auto unknown = [&] {
        *support = -1;
        return RM_STATUS(RM_STATUS_OK);
    };
    return dispatch(
        host, port, [&] { return LRM_GetBindingSupport(port, source, support); },
        [&] { return RRM_GetBindingSupport(host, port, source, support); }, unknown);
}
