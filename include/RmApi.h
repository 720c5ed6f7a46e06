/* The management API: reads and changes adapter ports of this host and of others.
 *
 * RM_InitLib comes first, RM_ExitLib last. A call that takes a host address (RmHost.h) and a port runs here when the
 * port is one of this host's, else it asks the host's agent; it blocks until the answer is there.
 * Every call returns a status (RmStatus.h). The caller owns all buffers; sizes and counts are the room on the way in
 * and what was used, or is needed, on the way out. */
#ifndef RM_API_H
#define RM_API_H

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "RmCim.h"
#include "RmCna.h"
#include "RmHost.h"
#include "RmParams.h"
#include "RmStorage.h"

/* An attribute list: see RM_GetAttributeValue. */
typedef struct RM_AttributeBlock {
    uint32_t count;
    uint8_t entries[];
} RM_AttributeBlock;

/* ---- Library ---- */

/* Each user of the library in a process calls both; the library is up from the first start to the last end.
 * 0; 200: up, but the setting of secure management cannot be read and counts as off; 1: up, but not every adapter can
 * be used, or down for want of a directory; 65: down, only root may use it while secure management is off; 193: down.
 */
RM_API RM_STATUS RM_InitLib(void);
RM_API RM_STATUS RM_ExitLib(void); /* 0, or why connections to other hosts did not end well */
/* Callers may put these around their work and that of a new thread. They do nothing here. */
RM_API RM_STATUS RM_VSInit(void);
RM_API RM_STATUS RM_VDSInit(void);
RM_API RM_STATUS RM_VSExit(void);
RM_API void RM_NewThread(void);
RM_API void RM_ThreadExit(void);

/* Cut to the size, with its end. 4 and an empty text for a code without one. */
RM_API RM_STATUS RM_StatusString(RM_STATUS status, char* text, uint32_t size);

enum RM_VersionType {
    VERSION_SUITE = 101,
    VERSION_API = 102,
    VERSION_DISCOVERY = 103,
    VERSION_DRIVER_LIBRARY = 104,
    VERSION_CNA_SERVICE = 105,
    VERSION_CNA_LIBRARY = 106,
    VERSION_AGENT = 107,
    VERSION_AUTO_CONFIGURATION = 108
};
/* Versions of this host's software. 255: the text and its end do not fit; size is its length in any case. 2 for a
 * component that tells none, 11 for an unknown one. */
RM_API RM_STATUS RM_GetVersion(uint32_t type, char* text, uint32_t* size);
RM_API RM_STATUS RM_Revision(uint32_t* major, uint32_t* minor, char* letter, uint32_t* build);
RM_API RM_STATUS RM_GetKdlLibVer(char* text); /* of the driver library; at least 64 bytes */
RM_API RM_STATUS RM_DizaVersion(char* text, uint32_t size);
/* Seven texts of 64 bytes, for the types from VERSION_SUITE on: "Not Available" for those that tell none. */
RM_API RM_STATUS RM_GetAllVersions(HBA_NAME host, char texts[448]);
/* The short name (at least 16 bytes) of adapters with this type code. 4 and an empty text for a code without one. */
RM_API RM_STATUS RM_GetAdapterType(uint32_t adapterType, char* model);
RM_API RM_STATUS RM_GetAppInstallDirA(char* path, uint32_t size);
RM_API RM_STATUS RM_GetAppInstallDirW(wchar_t* path, uint32_t size); /* 30: not offered here */

/* ---- Hosts ---- */

/* port 0: the default. 4 for a port below 1024 or a name that does not resolve. */
RM_API RM_STATUS RM_RemoteOOBHostAddr(const char* host, uint16_t port, HBA_NAME* address);
RM_API RM_STATUS RM_RemoteCimHostAddr(const char* host, uint16_t port, HBA_NAME* address);
RM_API RM_STATUS RM_RemoteOOBHostAddrV2(const char* host, uint16_t port, RM_IP_INFO* info);
RM_API RM_STATUS RM_RemoteCimHostAddrV2(const char* host, uint16_t port, RM_IP_INFO* info);
RM_API RM_STATUS RM_Str2Net6(const char* host, RM_IP_INFO* info);
/* The same address always gives the same host address. */
RM_API RM_STATUS RM_AddOOBAddressToLookupTable(HBA_NAME* address, RM_IP_INFO info);
RM_API RM_STATUS RM_RemoveOOBAddrFromLookupTable(RM_IP_INFO info);
RM_API char* RM_IPtoStrA(const RM_IP_INFO* info, char* text); /* at least 40 bytes */
RM_API wchar_t* RM_IPtoStrW(const RM_IP_INFO* info, wchar_t* text);
RM_API RM_STATUS RM_SetOOBTimeout(uint32_t seconds);
RM_API RM_STATUS RM_OOBHandleCacheControl(int32_t* control);

/* The table of hosts that are managed through a CIM server, by their address, of which 63 characters count. It is there
 * while the library is up. 1: there is no table, no such host in it, or one already. */
RM_API RM_STATUS RM_InitCimLookupTable(void); /* a new, empty one */
RM_API RM_STATUS RM_DeleteCimLookupTable(void);
RM_API RM_STATUS RM_ClearCimLookupTable(void);
enum RM_CimOperation { CIM_HOST_ADD = 0, CIM_HOST_REMOVE = 1, CIM_HOST_REPLACE = 2 };
RM_API RM_STATUS RM_HandleCimHostEntry(const CIMCredentials* credentials, uint32_t operation);
RM_API RM_STATUS RM_GetCimHostEntry(const char* address, CIMCredentials* credentials);
RM_API RM_STATUS RM_GetCimCount(uint32_t* count);
/* Fills so many records in the order of the addresses; those beyond the last host are cleared. */
RM_API RM_STATUS RM_GetCimEntries(uint32_t count, CIMCredentials** credentials);
RM_API RM_STATUS RM_GetRemoteCimServerHostName(HBA_NAME host, char* name); /* 2 */
RM_API RM_STATUS RM_IsCIMServerRunning(HBA_NAME host);                     /* 1 for a host of another kind, else 2 */
RM_API RM_STATUS RM_GetReportHostCount(uint8_t* count);
RM_API int IsCimHost(HBA_NAME host); /* 0: it is one */

/* Named locks between processes, not between threads that share a handle: 0 or 1. */
RM_API RM_STATUS RM_OpenGlobalLock(const char* name, int32_t* handle);
RM_API RM_STATUS RM_GetGlobalLock(int32_t handle); /* waits as long as another process holds it */
RM_API RM_STATUS RM_ReleaseGlobalLock(int32_t handle);
RM_API RM_STATUS RM_CloseGlobalLock(int32_t handle);
RM_API RM_STATUS RM_GetSecureMgmtConfig(uint32_t* on); /* 1 or 0 */
RM_API RM_STATUS RM_StartDiscoveryDaemon(HBA_NAME host, uint64_t passed);

/* ---- Adapter ports of this host ---- */

RM_API RM_STATUS RM_IsLocalHBA(HBA_NAME port, uint32_t* local);
RM_API RM_STATUS RM_IsDovovePort(const uint8_t port[8]);                           /* 0: it is one of the maker's */
RM_API RM_STATUS RM_IsDovoveNodeName(HBA_NAME host, HBA_NAME node);                /* 0: it is one; else 190 */
RM_API RM_STATUS RM_GetBoardNumber(HBA_NAME host, HBA_NAME port, uint32_t* board); /* 2: no port of this host */
RM_API uint32_t RM_GetNumberOfLocalAdapters(void);                                 /* that the HBA API knows */
/* Their board numbers. 7 when the room is too small. The count may exceed the numbers that were written. */
RM_API RM_STATUS RM_GetAllLocalHBAInstances(uint32_t* count, uint32_t* boards);
/* Summaries of local ports. 192: there is no such port. An adapter that stopped because it is too hot is described,
 * too, and marked in port. */
RM_API RM_STATUS RM_GetLocalHBAInfo(RM_LocalPort* port, HBA_info* info);
RM_API RM_STATUS RM_GetLocalHBAInfoV2(RM_LocalPort* port, HBA_info_v2* info);
RM_API RM_STATUS RM_GetLocalHBAInfoV3(RM_LocalPort* port, HBA_info_v3* info);
RM_API RM_STATUS RM_GetLocalHBAInfoV4(RM_LocalPort* port, HBA_info_v4* info);
/* The same from the HBA API and the product data alone. 190: it is none of the maker's. */
RM_API RM_STATUS RM_GetLocalAdapterInfo(RM_LocalPort* port, HBA_info* info);
/* Summaries of adapter ports that a local port sees. 190: it is none of the maker's, or a virtual one; 2: it belongs to
 * another host, which alone can describe it. */
RM_API RM_STATUS RM_GetDiscoveredAdapterInfo(const RM_DiscoveredPort* port, HBA_info* info);
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV2(const RM_DiscoveredPort* port, HBA_info_v2* info);
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV3(const RM_DiscoveredPort* port, HBA_info_v3* info);
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV4(const RM_DiscoveredPort* port, HBA_info_v4* info);
RM_API RM_STATUS RM_GetDiscoveredPortInfo(const RM_DiscoveredPort* port, void* attributes); /* HBA_PORTATTRIBUTES */
RM_API RM_STATUS RM_GetAllDiscoveredPortsInfo(void* unused, uint32_t* count);               /* always none */
RM_API RM_STATUS RM_CloseAdapter(void);                                                     /* does nothing */

/* ---- Attributes and statistics ---- */

/* The value of the first entry with the tag, or null; status is 0 or 4. */
RM_API void* RM_GetAttributeValue(const void* block, uint32_t tag, uint16_t* length, uint32_t* status);
RM_API RM_STATUS RM_GetServerAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
/* 231 with a complete block: the adapter stopped, it is too hot. */
RM_API RM_STATUS RM_GetHBAAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RM_GetPortAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RM_GetPortStatistics(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RM_GetDiscoveryAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
/* Attributes are not set in this way: -1 for ports of this host, and 0 for others, which are not asked. */
RM_API RM_STATUS RM_SetHBAAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);
RM_API RM_STATUS RM_SetPortAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);
RM_API RM_STATUS RM_SetServerAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);
/* Of ports that only the fabric knows. 249 for ports of this host. */
RM_API RM_STATUS RM_GetHBAAttributes2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RM_GetPortAttributes2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RM_GetPortStatistics2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RM_ResetPortStatistics(HBA_NAME host, HBA_NAME port); /* 251 for ports of other hosts */
RM_API RM_STATUS RM_Clear10GBaseTCounter(HBA_NAME host, HBA_NAME port);
RM_API RM_STATUS RM_GetDriverType(HBA_NAME host, HBA_NAME port, uint32_t* type);
RM_API RM_STATUS CreateSoftwareResource(void);

/* ---- Names and capabilities ---- */

typedef uint32_t RM_WWN_STATUS; /* what is known of the port's names, such as a change that waits for a reset */
RM_API RM_STATUS RM_GetWWNCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability);
RM_API RM_STATUS RM_ReadWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn,
                            RM_WWN_STATUS* status);
RM_API RM_STATUS RM_ChangeWWN(HBA_NAME host, HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind,
                              RM_WWN_STATUS* status);
RM_API RM_STATUS RM_RestoreWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);
/* Capabilities (RM_Capability) by their number. For CIM hosts 0, and the output stays as it was. */
RM_API RM_STATUS RM_GetHBAFeature(HBA_NAME host, HBA_NAME port, uint32_t tag, uint32_t* value);
RM_API RM_STATUS RM_GetHBAFeatureList(HBA_NAME host, HBA_NAME port, uint32_t count, uint8_t* values);
/* What the node registered with the fabric of this host; the host is not looked at. 1: nothing. */
RM_API RM_STATUS RM_GetSymbolicNodeName(HBA_NAME host, HBA_NAME node, char name[256]);

/* ---- Control and parameters of a port ---- */

/* Waits until the adapter answers again, up to 90 s. */
RM_API RM_STATUS RM_ResetHBA(HBA_NAME host, HBA_NAME port);
/* Takes a port out of service (0), which lasts over restarts, or back into it. activation tells what brings the change
 * about: 0 nothing has changed, else an RM_ParamActivation. 2: it cannot be disabled, 221: its host boots from it. */
RM_API RM_STATUS RM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation);
/* 0 when it answers. */
RM_API RM_STATUS RM_QueryHBA(HBA_NAME host, HBA_NAME port);
/* Only of other hosts: -1 and 1 for a port of this one. */
RM_API RM_STATUS RM_GetStatus(HBA_NAME host, HBA_NAME port, uint32_t value);
RM_API RM_STATUS RM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* first, int32_t* second);
/* Of switches, which this library does not manage: 2. */
RM_API RM_STATUS RM_GetSwitchConfigParams(void);
RM_API RM_STATUS RM_SetSwitchConfigParam(void);
RM_API RM_STATUS RM_SetMultSwitchConfigParams(void);
RM_API RM_STATUS RM_IsSesProcess(void);
RM_API RM_STATUS RM_IsDefaultSesPassword(void);

/* All of a port, at most nine. A value counts only when the status of its record is 0; another host does not send that
 * status, so clear the records first. */
RM_API RM_STATUS RM_GetFwParams(HBA_NAME host, HBA_NAME port, RM_FwParam* params, uint32_t* count);
/* By name and value; tells in the record what activates the change. */
RM_API RM_STATUS RM_SetFwParam(HBA_NAME host, HBA_NAME port, RM_FwParam* param);
/* mode 0 reads the 48 bytes. 2 for another host. */
RM_API RM_STATUS RM_GetCongestStats(HBA_NAME host, HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
/* Those of one port, and those of all adapters. */
RM_API RM_STATUS RM_GetDriverParams(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_API RM_STATUS RM_GetDriverParamsGlobal(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
/* request: "name=value"; flags: SET_PARAM_* */
RM_API RM_STATUS RM_SetDriverParam(HBA_NAME host, HBA_NAME port, const char* request, int flags);

/* ---- Targets ---- */

RM_API RM_STATUS RM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);
/* The SCSI targets of a port. Clear the list first: some fields are left as they are. Too little room is 7 on this host
 * and 191 on others. */
RM_API RM_STATUS RM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list);
/* The same for a kind of targets: 1 SCSI, 2 NVMe (122 for another host), 3 both. */
RM_API RM_STATUS RM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list);
/* Bits of RM_BindingSupport. source 0: as configured, 1: as the driver works now. -1 for a CIM host. */
RM_API RM_STATUS RM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support);

/* ---- Virtual ports and functions. 7: the list has too little room, its count says what it needs. ---- */

RM_API RM_STATUS RM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list);
RM_API RM_STATUS RM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);
RM_API RM_STATUS RM_GetVirtualFunctionList(HBA_NAME host, HBA_NAME function, RM_VF_LIST* list);

#endif
