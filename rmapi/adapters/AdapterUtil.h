// Small things that several areas ask of adapters: maker's ports, driver type, driver parameters, boot BIOS.
#pragma once

#include "RmStorage.h"
#include "rmapi/adapters/HbaApi.h"

// Turns a status of the driver's authentication into one of ours, in place.
void mapDhchapStatus(uint32_t* status);
bool IsDovovePort(const HBA_NAME* port);  // by the company id in its name
bool IsDovoveHBA(const HBA_NAME* port);   // true
bool IsProxyLocalhost(HBA_NAME host);     // the address means 127.0.0.1
bool IsPrivilegedUser();                  // the real user is root
// Fills a KdlVpdInfo whose version is set; the status of the driver library.
int TVXKDLGetVPD(int board, void* record, uint32_t size);
int HexToInt(char digit);  // of a hexadecimal digit
// 0 when a VPD text such as "T2:0X01,0X05 T3:0X07" lists the value for the program type, else 1.
int checkVPDProgType(const char* programTypes, uint8_t type, uint8_t value);
// Changes the byte order of each whole 32-bit word; how many there were. Source and destination may be the same.
int SwapDataBlock(void* destination, const void* source, uint32_t size);
// Brings 18 bytes of SCSI sense data into the host's byte order.
void SwapScsiSenseBlock(void* destination, const void* source, uint32_t size);
int GetWinDriverNameByBoard(int board, char* name);  // 1: there is none

// None of the functions below may be called with the port's semaphore held. The handle is not used.

enum DriverType : uint32_t { LINUX_UP_TO_7 = 4, LINUX_FROM_8 = 5, VMWARE_7 = 7, VMWARE_8 = 8, VMWARE_13 = 13 };
// One of the first two, also when the version cannot be read: then the first.
RM_STATUS GetDriverType(HBA_NAME port, HBA_HANDLE handle, uint32_t* type);
RM_STATUS GetLinuxDriverType(HBA_NAME port, HBA_HANDLE handle, uint32_t* type);
RM_STATUS GetDriverTypeByBoard(int board, uint32_t* type);  // 4
// The present value of a driver parameter; "_" and "-" in its name are the same. 5: no such port, 158: no such name.
RM_STATUS GetDriverParamValue(HBA_NAME port, const char* name, uint32_t* value);

// Lets the host boot from the port, or not (bit 0). 251: it cannot, 155: there is no boot image in its flash, 152 to
// 154: the adapter refused, 64: busy.
RM_STATUS SetBootBiosState(HBA_NAME port, uint32_t state);
RM_STATUS SetNetbootParams(HBA_NAME port, uint32_t enable, const char* method);  // 251: no converged function

// The names of all local ports; the host is not looked at. 191: the list has too little room, its count says what it
// needs.
RM_STATUS GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);
RM_STATUS getForcedLinkSpeedSupport(HBA_NAME port, uint8_t* supported);  // 1 or 0
