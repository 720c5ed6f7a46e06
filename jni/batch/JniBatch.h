// The batch jobs of the front end.
#pragma once

// For the end of the library: waits for the adapters that jobs are writing, and lets them begin no other. Waiting for
// the jobs themselves would be for ever when one is paused.
void cancelBatchJobs();
