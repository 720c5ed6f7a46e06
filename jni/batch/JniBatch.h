// Stops the batch jobs of the front end when this library is unloaded. A batch job updates the firmware or sets the
// driver parameters of many ports.
#pragma once

// Pauses all jobs: they finish the ports that they are updating now, and do not begin with further ports.
void pauseBatchJobs();
// Cancels all jobs, and waits until they have finished the ports that they are updating now. A job cannot finish a port
// on which an endless diagnostic test is running. Therefore the order of calls is:
// 1. pause the jobs, so that they begin with no further port
// 2. cancel the diagnostic tests
// 3. call this function
void cancelBatchJobs();
