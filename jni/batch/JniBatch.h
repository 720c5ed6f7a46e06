// Stops the batch jobs of the front end when the bridge is unloaded. A batch job updates the firmware or sets the
// driver parameters of many ports.
#pragma once

// Call pauseBatchJobs() first: from then on, no job begins with another port.
void pauseBatchJobs();
// Cancels all jobs, and waits until the ports that are being written have been finished. Does not wait for the end of a
// job, because a paused job never ends.
void cancelBatchJobs();
