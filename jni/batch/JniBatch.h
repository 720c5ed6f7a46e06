// Stops the batch jobs of the front end when this library is unloaded. A batch job updates the firmware or sets the
// driver parameters of many ports.
#pragma once

// Pauses all jobs: they finish the ports that they are updating now, and do not begin with further ports. Call this
// function before cancelBatchJobs().
void pauseBatchJobs();
// Cancels all jobs, and waits until they have finished the ports that they are updating now. Does not wait for the end
// of the jobs, because a paused job never ends.
void cancelBatchJobs();
