// Stops the batch jobs of the front end when this library is unloaded. A batch job updates the firmware or sets the
// driver parameters of many ports.
#pragma once

// Pauses all jobs: they finish the ports that they are updating now, and do not begin with further ports.
void pauseBatchJobs();
// Cancels all jobs, and waits until they have finished their current ports. Before this call, pause the jobs, and then
// cancel the diagnostic tests: a job cannot finish a port while an endless test runs on it.
void cancelBatchJobs();
