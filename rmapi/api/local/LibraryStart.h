// The steps of the library's start that concern this host alone. Those that fail say so on standard output.
#pragma once

#include "RmTypes.h"

bool readDirectories();  // and builds all paths from them
bool readRepository();
void openLog();
RM_STATUS startAdapters();  // 1 when some of it failed; the rest can be used
