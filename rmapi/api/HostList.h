// The file of out-of-band hosts (hbahosts.lst in the install directory): an address a line, with its port and the
// host's name behind it. Whoever changes it holds HOST_LIST_LOCK.
#pragma once

#include "RmHost.h"

// Cuts a line into its texts, in place. 0, or 4 for a line that names no address.
RM_API RM_STATUS CRM_ParseHostFileEntry(char* line, char** hostName, char** address, uint32_t* port);
RM_API RM_STATUS CRM_AddOrReplaceHostInHostFile(const char* hostName, RM_IP_INFO address);
RM_API RM_STATUS CRM_RemoveHostInHostFile(const char* hostName, RM_IP_INFO address);
