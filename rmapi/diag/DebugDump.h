// A hidden debug command. It prints the memory, the flash regions or the transceiver data of an adapter to standard
// output. The functions do not acquire the semaphore of the port.
#pragma once

#include "RmTypes.h"

enum SecretCommand : uint32_t { SECRET_DUMP = 1, SECRET_DUMP_ALL_REGIONS = 2 };
enum SecretDumpKind : uint32_t { SECRET_MEMORY = 1, SECRET_REGION = 2, SECRET_TRANSCEIVER = 3 };

// Runs a SecretCommand. The arguments kind, id and words are those of BFS_SecretCommandDump(), and are only used for
// SECRET_DUMP. Returns RM_STATUS_ERROR_PARAM_VALUE for an unknown command.
RM_API RM_STATUS CRM_SecretCommand(int board, uint32_t command, uint32_t kind, uint32_t id, uint32_t words);
// Prints one area of the adapter. The id is an address for SECRET_MEMORY and the number of a region for SECRET_REGION.
// Returns RM_STATUS_ERROR_NOT_SUPPORTED for an unknown kind, RM_STATUS_ERROR_REGION_NOT_INITIALIZED if the region was
// never written, and RM_STATUS_ERROR or a more specific status if the read fails.
RM_API RM_STATUS BFS_SecretCommandDump(int board, uint32_t kind, uint32_t id, uint32_t words);
RM_API RM_STATUS BFS_SecretCommandDumpCfg(int board);  // prints all regions, and returns the status of the last one
