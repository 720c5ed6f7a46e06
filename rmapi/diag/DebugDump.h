// The hidden command that prints an adapter's memory, regions and transceiver to standard output. It takes no
// semaphore.
#pragma once

#include "RmTypes.h"

enum SecretCommand : uint32_t { SECRET_DUMP = 1, SECRET_DUMP_ALL_REGIONS = 2 };
enum SecretDumpKind : uint32_t { SECRET_MEMORY = 1, SECRET_REGION = 2, SECRET_TRANSCEIVER = 3 };

// 21 for an unknown command; the last three arguments are those of the dump.
RM_API RM_STATUS CRM_SecretCommand(int board, uint32_t command, uint32_t kind, uint32_t id, uint32_t words);
// id: an address or a region. 2 for an unknown kind, 217: it was never written, 1: it cannot be read.
RM_API RM_STATUS BFS_SecretCommandDump(int board, uint32_t kind, uint32_t id, uint32_t words);
RM_API RM_STATUS BFS_SecretCommandDumpCfg(int board);  // the status of the last region
