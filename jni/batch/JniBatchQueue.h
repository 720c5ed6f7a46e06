// Stores the events of batch jobs until the front end reads them, or until it closes the job. The batch library reports
// the events on its own threads.
#pragma once

#include <optional>

#include "boe.h"

struct BatchEventEntry {
    uint32_t jobId;
    BOE_CALLBACK_REASON reason;
    BOE_BATCH_ARG adapter{};  // the port; events of the batch library contain only its WWPN and the name of its host
    int32_t status = 0;
    char paramText[sizeof(BOE_PARAM_RESULT::paramEntry)] = "";  // a text that fills the array has no terminating NUL
};

// The callback that receives the events of all jobs. It adds them to the queue, and ignores events of unknown kinds.
void BatchCB(uint32_t jobId, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record, void* userData);
// Adds an event to the queue. If there is not enough memory, the event is lost.
void queueBatchEvent(const BatchEventEntry& event);

bool isEventAvailableForJob(uint32_t jobId);
// Removes the oldest event of a job from the queue, and returns it. Returns nothing if the job has no event.
std::optional<BatchEventEntry> getNextBatchEvent(uint32_t jobId);
void clearJobEntriesFromBatchQueue(uint32_t jobId);
// Discards the events of all jobs that are still waiting in the queue.
void initializeBatchEventQueue();
