// Builders of the requests to the agents of other hosts: the remote side of the management API. Each builds one CT
// request, sends it, checks the reply and fills the caller's record in host order. They keep no state.
#pragma once

#include "RmApi.h"
#include "RmIscsi.h"

RM_STATUS RRM_GetServerAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_STATUS RRM_GetHBAAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_STATUS RRM_GetPortAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_STATUS RRM_GetOriginalPortStatistics(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_STATUS RRM_GetPortStatistics(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_STATUS RRM_GetDiscoveryAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_STATUS RRM_SetHBAAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);
RM_STATUS RRM_SetPortAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);
RM_STATUS RRM_SetServerAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);
RM_STATUS RRM_GetHBAAttributes2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_STATUS RRM_GetPortAttributes2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_STATUS RRM_GetPortStatistics2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_STATUS RRM_ResetPortStatistics(HBA_NAME host, HBA_NAME port);
RM_STATUS RRM_Clear10GBaseTCounter(HBA_NAME host, HBA_NAME port);
RM_STATUS RRM_GetDriverType(HBA_NAME host, HBA_NAME port, uint32_t* type);
RM_STATUS RRM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);

RM_STATUS RRM_GetHBAFeature(HBA_NAME host, HBA_NAME port, uint32_t tag, uint32_t* value);
RM_STATUS RRM_GetHBAFeatureList(HBA_NAME host, HBA_NAME port, uint32_t count, uint8_t* values);
RM_STATUS RRM_GetWWNCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability);
RM_STATUS RRM_ReadWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn,
                      RM_WWN_STATUS* status);
RM_STATUS RRM_ChangeWWN(HBA_NAME host, HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind,
                        RM_WWN_STATUS* status);
RM_STATUS RRM_RestoreWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);
RM_STATUS RRM_GetSymbolicNodeName(HBA_NAME host, HBA_NAME node, char name[256]);

RM_STATUS RRM_ResetHBA(HBA_NAME host, HBA_NAME port, int type);
RM_STATUS RRM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation);
RM_STATUS RRM_GetStatus(HBA_NAME host, HBA_NAME port, uint32_t value);
RM_STATUS RRM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* first, int32_t* second);
RM_STATUS RRM_GetFwParams(HBA_NAME host, HBA_NAME port, RM_FwParam* params, uint32_t* count);
RM_STATUS RRM_SetFwParam(HBA_NAME host, HBA_NAME port, RM_FwParam* param);
RM_STATUS RRM_GetCongestStats(HBA_NAME host, HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
RM_STATUS RRM_GetDriverParams(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_STATUS RRM_GetDriverParamsGlobal(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_STATUS RRM_SetDriverParam(HBA_NAME host, HBA_NAME port, const char* request, int flags);

RM_STATUS RRM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list);
RM_STATUS RRM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list);
RM_STATUS RRM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support);
RM_STATUS RRM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list);
RM_STATUS RRM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);
RM_STATUS RRM_GetVirtualFunctionList(HBA_NAME host, HBA_NAME function, RM_VF_LIST* list);
RM_STATUS RRM_StartDiscoveryDaemon(HBA_NAME host, uint64_t passed);

// 106 for a host that is not reached out of band.
RM_STATUS RRM_iSCSI_GetTargets(HBA_NAME host, HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list);
RM_STATUS RRM_iSCSI_GetInitiatorProperties(HBA_NAME host, HBA_NAME port, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                           _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options);

// Requests that are more than a question and an answer.
struct RM_TestRecord {
    int32_t length;          // pattern bytes sent
    uint32_t compareLength;  // of the reply
    uint32_t patternKind;    // 0 index words, 1 index bytes, 2 a fixed word
    uint32_t patternWord;
    int32_t sequence;  // grows with every request
};
RM_STATUS RRM_Test(HBA_NAME host, HBA_NAME port, RM_TestRecord* record);
RM_STATUS RRM_QueryHBA(HBA_NAME host, HBA_NAME port);
RM_STATUS RRM_SendSoftwareResource(HBA_NAME host, HBA_NAME port, const char* remoteName, const char* localName,
                                   void* unused);
RM_STATUS RRM_DownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw);
RM_STATUS RRM_DiagDownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw, uint32_t* handle);
RM_STATUS RRM_RegisterWithManagementHost(const char* thisHost, uint8_t unregister, void* unused, RM_IP_INFO host);
RM_STATUS RRM_GetHostIpAddrs(uint32_t* count, RM_IP_INFO* addresses, RM_IP_INFO host);
