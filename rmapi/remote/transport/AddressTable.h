// Converts between IP addresses and the 8-byte host addresses that RmHost.h describes.
//
// An IPv6 address does not fit into 8 bytes. So a table stores each IP address with an id, and the host address
// contains this id. The id does not depend on the TCP port. But if a host has both an agent and a CIM server, each of
// them has its own id. A process never uses the same id for two addresses.
#pragma once

#include "RmHost.h"

// Adds an IP address to the table, unless the table already contains it. Stores the host address in *host.
int IPAddrTbl_AddIpAddress(HBA_NAME* host, RM_IP_INFO info);
int IPAddrTbl_RemoveIpAddress(RM_IP_INFO info);
// Finds the IP address that belongs to a host address with an id. Returns RM_STATUS_ERROR_HOST_UNREACHABLE if the table
// does not contain the id.
int IPAddrTbl_GetIpAddress(HBA_NAME host, RM_IP_INFO* info);
// Like IPAddrTbl_GetIpAddress(), but also accepts host addresses that contain an IPv4 address instead of an id.
RM_STATUS findIpAddress(HBA_NAME host, RM_IP_INFO* info);

bool IsProxyLocalhost(HBA_NAME host);  // true if the IP address is 127.0.0.1
