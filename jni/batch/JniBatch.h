// Stops the batch jobs of the front end when this library is unloaded. A batch job updates the firmware or sets the
// driver parameters of many ports.
#pragma once

// Pauses all jobs: they finish the ports that they are updating now, and do not begin with further ports.
void pauseBatchJobs();
// Cancels all jobs, and waits until they have finished the ports that they are updating now. A job cannot finish a port
// on which an endless diagnostic test is running. So pause the jobs first, then cancel these tests, and only then call
// this function.
void cancelBatchJobs();
