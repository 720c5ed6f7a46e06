// Converts between IP addresses and host addresses. A host address is the HBA_NAME of a host in the API (see RmHost.h).
//
// An IPv6 address does not fit into its 8 bytes. So a table gives each IP address an id, which the host address
// contains. The id does not depend on the TCP port, but an agent and a CIM server have different ids. An id is never
// given to another address.
#pragma once

#include "RmHost.h"

// Adds an IP address to the table, unless the table already contains it. *host receives the host address, which
// contains the id of the IP address.
int IPAddrTbl_AddIpAddress(HBA_NAME* host, RM_IP_INFO info);
int IPAddrTbl_RemoveIpAddress(RM_IP_INFO info);
// Finds an IP address in the table by its id, which bytes 4 to 7 of `host` contain. Returns
// RM_STATUS_ERROR_HOST_UNREACHABLE if the table does not contain the id.
int IPAddrTbl_GetIpAddress(HBA_NAME host, RM_IP_INFO* info);
// Like IPAddrTbl_GetIpAddress(), but `host` can also contain an IPv4 address instead of an id.
RM_STATUS findIpAddress(HBA_NAME host, RM_IP_INFO* info);

bool IsProxyLocalhost(HBA_NAME host);  // returns true if the IP address of the host is 127.0.0.1
