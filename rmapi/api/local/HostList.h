// Reads and changes the host list: hbahosts.lst in the installation directory, with the remote hosts that are managed
// over TCP. A process must hold HOST_LIST_LOCK while it changes the file.
//
//     10.1.0.2:23333                                  # name and other comment
//     [fe80::1]:23333                                 # an IPv6 address with a port needs the brackets
//     fe80::2
//     [storage.example.com]
#pragma once

#include "RmHost.h"

// Parses a line of the host list: an address, an optional TCP port, and an optional comment, which begins with the name
// of the host. Writes null characters into `line`, so that `hostName` and `address` can point to parts of it. Without a
// comment, `hostName` is empty. Without a TCP port, `port` does not change.
//
// Returns RM_STATUS_ERROR_INVALID_ARG if the line contains no address. There is one exception: for a comment or an
// incomplete IPv4 address in a line of at least 7 characters, returns RM_STATUS_OK, and the whole line as `address`.
// This must stay, because other programs also call this function.
RM_API RM_STATUS CRM_ParseHostFileEntry(char* line, char** hostName, char** address, uint32_t* port);

// These functions lock the host list, and replace or remove all lines that contain the name or the address of the host.
// A replaced line keeps its TCP port. The functions return RM_STATUS_ERROR if the list cannot be locked, read or
// written. Then the file has not changed.
RM_API RM_STATUS CRM_AddOrReplaceHostInHostFile(const char* hostName, RM_IP_INFO address);
RM_API RM_STATUS CRM_RemoveHostInHostFile(const char* hostName, RM_IP_INFO address);
