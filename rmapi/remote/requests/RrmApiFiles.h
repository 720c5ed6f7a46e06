// The request that sends a file from the local repository to a remote host.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS RRM_SendSoftwareResource(HBA_NAME host, HBA_NAME port, const char* remoteName, const char* localName,
                                          void* unused);
