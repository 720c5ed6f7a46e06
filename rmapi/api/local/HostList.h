// The file of out-of-band hosts (hbahosts.lst in the install directory). Whoever changes it holds HOST_LIST_LOCK.
//
//     10.1.0.2:23333                                  # name and other comment
//     [fe80::1]:23333                                 # a port needs the brackets
//     fe80::2
//     [storage.example.com]
#pragma once

#include "RmHost.h"

// Cuts a line into its texts, in place. The name is empty without a comment, the port is written only when there is
// one. 4 for a line that can name no host; a comment alone counts as an address that is none.
RM_API RM_STATUS CRM_ParseHostFileEntry(char* line, char** hostName, char** address, uint32_t* port);

// Take the lock and change what the list says of the host: the lines with its name or its address. All others stay as
// they are, and so does the whole list when it cannot be written. 0 or 1. A host that is replaced keeps its port; to
// remove one that is not listed is no failure.
RM_API RM_STATUS CRM_AddOrReplaceHostInHostFile(const char* hostName, RM_IP_INFO address);
RM_API RM_STATUS CRM_RemoveHostInHostFile(const char* hostName, RM_IP_INFO address);
