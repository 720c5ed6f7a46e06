// Converts between IP addresses and the 8-byte host addresses of RmHost.h.
//
// An IPv6 address does not fit into 8 bytes. So a table gives an id to each IP address, and the host address contains
// this id. The id does not depend on the TCP port, but the CIM server of a host has an id of its own. A process never
// uses an id for two addresses.
#pragma once

#include "RmHost.h"

// Adds an IP address to the table, unless the table already contains it. Stores the host address in *host.
int IPAddrTbl_AddIpAddress(HBA_NAME* host, RM_IP_INFO info);
int IPAddrTbl_RemoveIpAddress(RM_IP_INFO info);
// Finds the IP address for a host address that contains an id. Returns RM_STATUS_ERROR_HOST_UNREACHABLE if the table
// does not contain the id.
int IPAddrTbl_GetIpAddress(HBA_NAME host, RM_IP_INFO* info);
// Like IPAddrTbl_GetIpAddress(), but also accepts host addresses that contain an IPv4 address instead of an id.
RM_STATUS findIpAddress(HBA_NAME host, RM_IP_INFO* info);

bool IsProxyLocalhost(HBA_NAME host);  // true if the IP address is 127.0.0.1
