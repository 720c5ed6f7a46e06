#include "rmapi/api/dispatch/Dispatch.h"

#include <chrono>
#include <thread>

#include "RmPortControl.h"
#include "common/Log.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/requests/SpecialRequests.h"

RM_STATUS RM_QueryHBA(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port).run(LRM_QueryHBA, RRM_QueryHBA);
}

bool isRestarting(RM_STATUS status)
{
    const uint8_t code = uint8_t(status);
    return code == RM_STATUS_ERROR_RESOURCES || code == RM_STATUS_ERROR_RESPONSE_TIMEOUT ||
           status == RM_STATUS_ERROR_OOB_TIMEOUT;
}

RM_STATUS waitForAdapter(HBA_NAME host, HBA_NAME port, int seconds, const AdapterQuestions& questions)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    for (auto pause = questions.first;; pause = questions.between) {
        std::this_thread::sleep_for(pause);
        const RM_STATUS status = RM_QueryHBA(host, port);
        if (questions.line)
            trace(TRACE_ADAPTER, questions.line, status);
        if (status == RM_STATUS_OK || std::chrono::steady_clock::now() + questions.between >= end)
            return status;
    }
}
