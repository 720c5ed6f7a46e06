// The host list: the file hbahosts.lst in the installation directory. It contains the remote hosts that are managed
// over TCP. A process must hold the lock HOST_LIST_LOCK while it changes the file.
//
//     10.1.0.2:23333                                  # name and other comment
//     [fe80::1]:23333                                 # an IPv6 address with a port needs the brackets
//     fe80::2
//     [storage.example.com]
#pragma once

#include "RmHost.h"

// Splits a line of the host list into strings, and changes the line for this purpose. `hostName` receives an empty
// string if the line has no comment. `port` is unchanged if the line has no port.
// Returns RM_STATUS_ERROR_INVALID_ARG if the line contains no address. But if the line has only a comment, or an
// incomplete IPv4 address such as 10.0.5, it returns RM_STATUS_OK, and `address` receives the whole line.
RM_API RM_STATUS CRM_ParseHostFileEntry(char* line, char** hostName, char** address, uint32_t* port);

// These functions lock the host list, and replace or remove all lines that have the name or the address of the host.
// Other lines are unchanged. They return RM_STATUS_ERROR if the list cannot be locked, read or written: the file is
// then unchanged. A host that is replaced keeps its port. It is no error to remove a host that is not in the list.
RM_API RM_STATUS CRM_AddOrReplaceHostInHostFile(const char* hostName, RM_IP_INFO address);
RM_API RM_STATUS CRM_RemoveHostInHostFile(const char* hostName, RM_IP_INFO address);
