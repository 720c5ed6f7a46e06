// Calls that no subject answers yet: "not supported". The definitions are weak, so the real one takes the place of its
// line here, which then goes.
#include "platform/kdl/Calls.h"

#define PENDING(call, ...)                                                                       \
    __attribute__((weak)) int call(int board, ##__VA_ARGS__)                                     \
    {                                                                                            \
        return sim::onBoard(board, __func__, [](sim::Port&) { return int{KDL_NOT_SUPPORTED}; }); \
    }

// Diagnostics
PENDING(KDL_GetDriverDumpRegion, uint32_t, void*, uint32_t*)
PENDING(KDL_FwLogConfig, KdlFwLogConfig*)
PENDING(KDL_GetFwLog, KdlFwLogRead*)
