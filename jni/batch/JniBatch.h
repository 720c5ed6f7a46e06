// The batch jobs of the front end.
#pragma once

// For the end of the library: the first lets jobs begin no other adapter, the second then waits for those that they are
// writing. Waiting for the jobs themselves would be for ever when one is paused.
void pauseBatchJobs();
void cancelBatchJobs();
