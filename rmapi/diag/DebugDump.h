// An undocumented debug command that prints data of an adapter. The functions do not acquire the semaphore of the port.
#pragma once

#include "RmTypes.h"

enum SecretCommand : uint32_t { SECRET_DUMP = 1, SECRET_DUMP_ALL_REGIONS = 2 };
enum SecretDumpKind : uint32_t { SECRET_MEMORY = 1, SECRET_REGION = 2, SECRET_TRANSCEIVER = 3 };

// Runs a SecretCommand: SECRET_DUMP calls BFS_SecretCommandDump() with the last three arguments.
// SECRET_DUMP_ALL_REGIONS calls BFS_SecretCommandDumpCfg(). Returns RM_STATUS_ERROR_PARAM_VALUE for an unknown command.
RM_API RM_STATUS CRM_SecretCommand(int board, uint32_t command, uint32_t kind, uint32_t id, uint32_t words);
// Prints data of an adapter; `kind` is a SecretDumpKind. `id` is the address in memory or the number of the region, and
// `words` is the number of 32-bit words. For the transceiver data, both arguments are ignored. Returns
// RM_STATUS_ERROR_REGION_NOT_INITIALIZED if the region was never written.
RM_API RM_STATUS BFS_SecretCommandDump(int board, uint32_t kind, uint32_t id, uint32_t words);
// Prints all regions of the flash. Returns the status of the read of the last region.
RM_API RM_STATUS BFS_SecretCommandDumpCfg(int board);
