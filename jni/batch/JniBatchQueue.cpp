#include "jni/batch/JniBatchQueue.h"

#include <map>
#include <mutex>

#include "jni/support/JniSupport.h"

namespace {

struct BatchEventQueue {
    std::mutex batchEventQueueMutex;
    std::multimap<uint32_t, BatchEventEntry> events;  // by the id of the job; the oldest event of a job comes first
};

// The queue is never destroyed, because jobs can still report events while the process is ending.
BatchEventQueue& getBatchEventQueue()
{
    static BatchEventQueue& queue = *new BatchEventQueue;
    return queue;
}

}  // namespace

// Adds an event to the queue. If there is not enough memory, the event is lost.
void queueBatchEvent(const BatchEventEntry& event)
try {
    jniTrace(" JNI: queueBatchEvent() \n");
    const std::lock_guard lock(getBatchEventQueue().batchEventQueueMutex);
    getBatchEventQueue().events.emplace(event.jobId, event);
} catch (const std::bad_alloc&) {
}

// The batch library calls this function for each event of a job. Only events of known kinds are added to the queue.
void BatchCB(uint32_t jobId, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record, void*)
{
    jniTrace("Batch Callback routine called: Event = %d\n", reason);
    // BOE_CB_DPDL_... are the events of parameter jobs.
    const bool isFromParameterJob = reason >= BOE_CB_DPDL_START && reason <= BOE_CB_DPDL_FAILED;
    const bool isKnownReason = (reason >= BOE_CB_JOB_DONE && reason <= BOE_CB_DPDL_FAILED) ||
                               reason == BOE_CB_FWDL_DOWNLOAD_TWICE || reason == BOE_CB_FWDL_RESET_PENDING;
    BatchEventEntry event{jobId, reason};
    if (isKnownReason && record) {
        // The record and `event.adapter` have different types, but both begin with the WWPN and the name of the host.
        memcpy(&event.adapter, record, sizeof event.adapter);
        event.status = isFromParameterJob ? record->param.status : record->status;
        if (isFromParameterJob)
            memcpy(event.paramText, record->param.paramEntry, sizeof event.paramText);
    }
    if (isKnownReason)
        queueBatchEvent(event);
    jniTrace("Exitting batch callback routine\n");
}

bool isEventAvailableForJob(uint32_t jobId)
{
    const std::lock_guard lock(getBatchEventQueue().batchEventQueueMutex);
    return getBatchEventQueue().events.contains(jobId);
}

std::optional<BatchEventEntry> getNextBatchEvent(uint32_t jobId)
{
    jniTrace(" JNI: getNextBatchEvent()\n");
    const std::lock_guard lock(getBatchEventQueue().batchEventQueueMutex);
    // Events with the same job ID keep the order in which they have arrived.
    const auto oldest = getBatchEventQueue().events.lower_bound(jobId);
    if (oldest == getBatchEventQueue().events.end() || oldest->first != jobId)
        return std::nullopt;
    // This trace says that the event leaves the queue. There is no function with this name.
    jniTrace(" JNI: freeBatchEvent()\n");
    return getBatchEventQueue().events.extract(oldest).mapped();
}

void clearJobEntriesFromBatchQueue(uint32_t jobId)
{
    jniTrace(" JNI: clearJobEntriesFromBatchQueue()\n");
    const std::lock_guard lock(getBatchEventQueue().batchEventQueueMutex);
    getBatchEventQueue().events.erase(jobId);
}

// Discards the events of all jobs that are still waiting in the queue.
void initializeBatchEventQueue()
{
    jniTrace(" JNI: initializeBatchEventQueue()\n");
    const std::lock_guard lock(getBatchEventQueue().batchEventQueueMutex);
    getBatchEventQueue().events.clear();
}
