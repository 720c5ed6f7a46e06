// Reads and changes the host list: the file hbahosts.lst in the installation directory. This file contains the remote
// hosts that are managed over TCP. A process must hold the lock HOST_LIST_LOCK while it changes the file.
//
//     10.1.0.2:23333                                  # name and other comment
//     [fe80::1]:23333                                 # an IPv6 address with a port needs the brackets
//     fe80::2
//     [storage.example.com]
#pragma once

#include "RmHost.h"

// Parses a line of the host list: an address, an optional TCP port, and an optional comment, which begins with the name
// of the host. The function writes null characters into `line`, so that `hostName` and `address` can point to parts of
// it. If the line has no comment, `hostName` receives an empty string. If the line has no TCP port, `port` does not
// change.
//
// Returns RM_STATUS_OK, or RM_STATUS_ERROR_INVALID_ARG if the line contains no address.
//
// There is an exception, which must stay because other programs also call this function. It concerns lines that contain
// only a comment or an incomplete IPv4 address, such as 10.0.255. If such a line is at least as long as the shortest
// IPv4 address (7 characters), the function returns RM_STATUS_OK, and `address` receives the whole line.
RM_API RM_STATUS CRM_ParseHostFileEntry(char* line, char** hostName, char** address, uint32_t* port);

// These functions lock the host list, and replace or remove all lines that contain the name or the address of the host.
// They return RM_STATUS_OK, or RM_STATUS_ERROR if the list cannot be locked, read or written. After a failure, the file
// has not changed.
//
// If a line is replaced, its TCP port remains. If the list does not contain the host, CRM_RemoveHostInHostFile()
// returns RM_STATUS_OK.
RM_API RM_STATUS CRM_AddOrReplaceHostInHostFile(const char* hostName, RM_IP_INFO address);
RM_API RM_STATUS CRM_RemoveHostInHostFile(const char* hostName, RM_IP_INFO address);
