// What batch jobs tell on their threads, kept for each job until the front end polls it or closes the job.
#pragma once

#include <optional>

#include "boe.h"

struct BatchEventEntry {
    uint32_t jobId;
    BOE_CALLBACK_REASON reason;
    BOE_BATCH_ARG adapter{};  // the library tells only its name and that of its host
    int32_t status = 0;
    char paramText[sizeof(BOE_PARAM_RESULT::paramEntry)] = "";  // not necessarily terminated
};

void BatchCB(uint32_t jobId, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record, void* userData);
void queueBatchEvent(const BatchEventEntry& event);  // it is dropped when there is no memory

bool isEventAvailableForJob(uint32_t jobId);
std::optional<BatchEventEntry> getNextBatchEvent(uint32_t jobId);  // its oldest
void clearJobEntriesFromBatchQueue(uint32_t jobId);
void initializeBatchEventQueue();  // of all jobs
