/* The local side of the management API: the same calls for ports of this host, without a host address. Also exported by
 * the library that manages only this host. */
#ifndef LRM_API_H
#define LRM_API_H

#include "RmApi.h"

RM_API RM_STATUS LRM_GetServerAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS LRM_GetHBAAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS LRM_GetPortAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS LRM_GetPortStatistics(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS LRM_GetDiscoveryAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS LRM_GetAllVersions(char texts[448]);
RM_API RM_STATUS LRM_ResetPortStatistics(HBA_NAME port);
RM_API RM_STATUS LRM_Clear10GBaseTCounter(HBA_NAME port);
RM_API RM_STATUS LRM_GetDriverType(HBA_NAME port, uint32_t* type);

RM_API RM_STATUS LRM_GetWWNCapability(HBA_NAME port, uint32_t* capability);
RM_API RM_STATUS LRM_ReadWWN(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status);
RM_API RM_STATUS LRM_ChangeWWN(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status);
RM_API RM_STATUS LRM_RestoreWWN(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);
RM_API RM_STATUS LRM_GetHBAFeature(HBA_NAME port, uint32_t tag, uint32_t* value);
RM_API RM_STATUS LRM_GetHBAFeatureList(HBA_NAME port, uint32_t count, uint8_t* values);
RM_API RM_STATUS LRM_GetBoardNumber(HBA_NAME port, uint32_t* board);

RM_API RM_STATUS LRM_ResetHBA(HBA_NAME port, int type);
RM_API RM_STATUS LRM_SetPortEnabled(HBA_NAME port, int enable, uint8_t* activation);
RM_API RM_STATUS LRM_QueryHBA(HBA_NAME port);
RM_API RM_STATUS LRM_getKdlLibraryVersion(HBA_NAME port, int32_t* first, int32_t* second);
RM_API RM_STATUS LRM_GetFwParams(HBA_NAME port, RM_FwParam* params, uint32_t* count);
RM_API RM_STATUS LRM_SetFwParam(HBA_NAME port, RM_FwParam* param);
RM_API RM_STATUS LRM_GetCongestStats(HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
RM_API RM_STATUS LRM_GetDriverParams(HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_API RM_STATUS LRM_GetDriverParamsGlobal(HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_API RM_STATUS LRM_SetDriverParam(HBA_NAME port, const char* request, int flags);

RM_API RM_STATUS LRM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);
RM_API RM_STATUS LRM_GetAllNodeInfo(HBA_NAME port, RM_NodeInfo* list);
RM_API RM_STATUS LRM_GetAllNodeInfoV2(HBA_NAME port, int targetKind, RM_NodeInfo* list);
RM_API RM_STATUS LRM_GetBindingSupport(HBA_NAME port, int source, int32_t* support);
RM_API RM_STATUS LRM_GetAllFCTargetPorts(HBA_NAME port, void* list);

RM_API RM_STATUS LRM_VPList(HBA_NAME port, RM_VPORT_LIST* list);
RM_API RM_STATUS LRM_VPListTargets(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);
RM_API RM_STATUS LRM_GetVirtualFunctionList(HBA_NAME function, RM_VF_LIST* list);

#endif
