// Measures how long calls of the driver library take.
#pragma once

#include "common/Log.h"

// Makes the call and returns its result. If TRACE_BOOT is set, writes the duration of the call to the log.
template <typename Call>
int callAndLogDuration(int board, const char* name, Call call)
{
    if (!isTracing(TRACE_BOOT))
        return call();
    riz_start_timer();
    const int result = call();
    riz_stop_timer();
    uint32_t seconds = 0, fraction = 0;
    diff_timer(&seconds, &fraction);
    LogMessage2(LogFp, "board = %d, %s completed in %d.%06d seconds", board, name, seconds, fraction);
    return result;
}
