// The table that gives an IP address an 8-byte host address (RmHost.h). An address has one id, whatever its port,
// and another one for its CIM server; ids are never used twice in a process.
#pragma once

#include "RmHost.h"

int IPAddrTbl_AddIpAddress(HBA_NAME* host, RM_IP_INFO info);
int IPAddrTbl_RemoveIpAddress(RM_IP_INFO info);
int IPAddrTbl_GetIpAddress(HBA_NAME host, RM_IP_INFO* info);  // 0 or 301
// The same for either form of host address.
RM_STATUS findIpAddress(HBA_NAME host, RM_IP_INFO* info);

bool IsProxyLocalhost(HBA_NAME host);  // the address means 127.0.0.1
