// Stores the events of batch jobs. The batch library reports them on its own threads. The front end polls them, and
// they are kept until then, or until it closes the job.
#pragma once

#include <optional>

#include "boe.h"

struct BatchEventEntry {
    uint32_t jobId;
    BOE_CALLBACK_REASON reason;
    BOE_BATCH_ARG adapter{};  // only the name of the port and the name of its host are set
    int32_t status = 0;
    char paramText[sizeof(BOE_PARAM_RESULT::paramEntry)] = "";  // not necessarily terminated
};

// The callback that receives the events of all jobs. Adds them to the queue, except for events of unknown kinds.
void BatchCB(uint32_t jobId, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record, void* userData);
// Adds an event to the queue. The event is lost if there is no memory.
void queueBatchEvent(const BatchEventEntry& event);

bool isEventAvailableForJob(uint32_t jobId);
// Removes the oldest event of a job from the queue and returns it. Returns no value if the job has no event.
std::optional<BatchEventEntry> getNextBatchEvent(uint32_t jobId);
void clearJobEntriesFromBatchQueue(uint32_t jobId);
// Removes the events of all jobs.
void initializeBatchEventQueue();
