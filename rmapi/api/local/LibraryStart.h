// The steps of the library's start and end that concern this host alone. Those that fail say so on standard output,
// under the name of the call.
#pragma once

bool readDirectories(const char* call);  // and builds all paths from them
bool readRepository(const char* call);
void openLog();
// After a failure of these two the rest can still be used.
bool findAdapters(const char* call);
bool openSemaphores(const char* call);

// Returns when nothing of this process is under way any more that would leave an adapter in between.
void endWorkAndCloseSemaphores();
