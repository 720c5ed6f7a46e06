// The model of converged adapters: adapters, their ports and the functions on them.
//
// The management service that would fill it is absent on this platform, so the model is empty: lookups find nothing,
// and what needs a function answers that it is unknown. What remains are the FCoE ports of the inventory, whose
// capabilities are answered here.
#pragma once

#include <memory>

#include "rmapi/adapters/inventory/Inventory.h"
#include "rmapi/cna/CnaRecords.h"

class CnaFunction;
class CnaAdapter;
class CnaPort;

enum CnaFunctionKind {
    CNA_ISCSI = FUNCTION_TYPE_ISCSI,
    CNA_FCOE = FUNCTION_TYPE_FCOE,
    CNA_NIC = FUNCTION_TYPE_NIC,
    CNA_ROCE = FUNCTION_TYPE_ROCE,
};
enum CnaAttributeGroup : uint32_t {
    CNA_GROUP_ADAPTER = 1,
    CNA_GROUP_PHYSICAL = 2,
    CNA_GROUP_DISCOVERY = 4,
    CNA_GROUP_LINK = 8,
    CNA_GROUP_ALL = 10,
};

class CRizCNAMgmt {
public:
    CRizCNAMgmt(CRizFeatureList* owner, const char* logPath);  // builds the owner; no log without a path
    ~CRizCNAMgmt();

    CnaFunction* GetCnaFunction(HBA_NAME function);
    CnaFunction* GetCnaFunction(unsigned int board);
    CnaFunction* GetCnaFunctionFromCurrentMAC(HBA_NAME mac);
    CnaAdapter* GetCnaAdapter(HBA_NAME function);
    CnaAdapter* GetCnaAdapter(int board);
    CnaPort* GetCnaPort(HBA_NAME function);
    CnaPort* GetCnaPort(unsigned int board);

    bool IsInit() const { return m_bInit; }
    uint32_t GetCnaCount() const { return 0; }
    uint32_t GetFCoECount() const { return 0; }
    uint32_t GetiSCSICount() const { return 0; }
    uint32_t GetNICCount() const { return 0; }
    bool IsDIZARunning() const { return false; }

    bool isiSCSI(HBA_NAME function);
    bool isNIC(HBA_NAME function);
    bool isRoCE(HBA_NAME function);
    bool isFCoE(HBA_NAME function);     // also an FCoE port of the inventory
    bool isDrusSel(HBA_NAME function);  // any of the four
    // Capabilities, by the numbers of RmAttributes.h: always 0, and 255 for what a converged function is not asked.
    RM_STATUS GetCNAFeature(HBA_NAME function, uint32_t tag, uint32_t* value);
    RM_STATUS GetCNAFeatureList(HBA_NAME function, uint32_t length, uint8_t* values);

    RM_STATUS GetBoardNum(HBA_NAME function, uint32_t* board);
    RM_STATUS GetAddress(uint32_t board, HBA_NAME* function);
    RM_STATUS GetTags(HBA_NAME function, uint32_t* asic, uint32_t* physical, uint32_t* logical, uint32_t* index);
    RM_STATUS GetPortDiscoConfigTags(HBA_NAME function, uint32_t* adapter, uint32_t* port);
    RM_STATUS GetPortDiscoConfigTags(uint32_t board, uint32_t* adapter, uint32_t* port);
    RM_STATUS GetSerialNumber(HBA_NAME function, char* text, uint32_t size);

    RM_STATUS RefreshCNAAttrs(HBA_NAME function, uint32_t group);
    RM_STATUS GetCNAAttrString(HBA_NAME function, uint32_t tag, char* text, uint32_t size);
    RM_STATUS GetCNAAttrInt32(HBA_NAME function, uint32_t tag, uint32_t* value);
    RM_STATUS GetCNAAttrInt64(HBA_NAME function, uint32_t tag, uint64_t* value);
    RM_STATUS GetPortSpeed(HBA_NAME function, char* text, uint32_t id, uint32_t* unused);
    RM_STATUS ReadPCIRegisters(HBA_NAME function, uint8_t* registers, uint32_t length);

    RM_STATUS GetEventLogs(HBA_NAME function, _RM_CNA_EVENT_LOG* log);
    RM_STATUS ClearEventLogs(HBA_NAME function);
    RM_STATUS GetCnaFunctionsOnPort(HBA_NAME function, HBA_NAME* functions, uint32_t* count);
    RM_STATUS Beaconing(HBA_NAME function, uint8_t set, RM_BEACON_STATE* state);
    RM_STATUS CNALoopback(HBA_NAME function, RM_DIAG_TEST test, uint32_t first, uint32_t second, uint32_t third,
                          char* data, rm_diag_results* results);
    RM_STATUS MDIOSelfTest(HBA_NAME function, rm_diag_results* results);
    RM_STATUS TDRTest(HBA_NAME function, rm_diag_results* results, _RM_TDR_RESULTS* tdr);
    RM_STATUS GetAdapterPersonalityInfo(HBA_NAME function, RM_PersonalityInfo* info);
    RM_STATUS ChangeAdapterPersonality(HBA_NAME function, const char* personality);
    RM_STATUS TxThrottle(HBA_NAME function, uint8_t set, uint32_t* value);
    RM_STATUS SetVNTagState(HBA_NAME function, uint32_t state);
    RM_STATUS SetVNTagConfigInfo(HBA_NAME function, rmvntagconfigInfo* info);
    RM_STATUS SetPhyPortSpeed(HBA_NAME function, const char* speed, RM_PHY_SPEED_MODE mode, int flag);
    RM_STATUS SetDIZADebugLevel(uint32_t level);

private:
    void WriteDebug();

    CRizFeatureList* m_pFeatureList;
    bool m_bInit = false;
    std::unique_ptr<HBAFeatureLogFile> m_pLog;
};
