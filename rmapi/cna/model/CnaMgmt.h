// The model of converged adapters: adapters, their ports and the functions on them.
//
// The management service that would tell of adapters is absent on this platform (CnaEnumeration.cpp), so the model is
// empty here: lookups find nothing, and what needs a function answers that it is unknown. What remains are the FCoE
// ports of the inventory, whose capabilities are answered here.
//
// Objects and maps are made by the constructor and stay until the end. What a refresh rewrites is guarded by a lock of
// each adapter (CnaFields.h).
#pragma once

#include <memory>

#include "rmapi/adapters/inventory/Cards.h"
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

constexpr int FIRST_CNA_BOARD = 256;   // the numbers below are those of the board map
constexpr uint32_t PROFILE_TEXT_SIZE = 35;  // room for a value of a profile's function

class CRizCNAMgmt {
public:
    CRizCNAMgmt(CRizFeatureList* owner, const char* logPath);  // builds the owner; no log without a path
    ~CRizCNAMgmt();
    CRizCNAMgmt(const CRizCNAMgmt&) = delete;
    CRizCNAMgmt& operator=(const CRizCNAMgmt&) = delete;

    // Null: there is none.
    CnaFunction* GetCnaFunction(HBA_NAME function);
    CnaFunction* GetCnaFunction(unsigned int board);
    CnaFunction* GetCnaFunctionFromCurrentMAC(HBA_NAME mac);
    CnaAdapter* GetCnaAdapter(HBA_NAME function);
    CnaAdapter* GetCnaAdapter(int board);
    CnaPort* GetCnaPort(HBA_NAME function);
    CnaPort* GetCnaPort(unsigned int board);
    HBA_NAME ResolveCurrentMAC(HBA_NAME name);  // the function that has this address at present, or else the name

    bool IsInit() const { return m_bInit; }
    uint32_t GetCnaCount() const { return m_CnaCount; }
    uint32_t GetFCoECount() const { return m_FCoECount; }
    uint32_t GetiSCSICount() const { return m_iSCSICount; }
    uint32_t GetNICCount() const { return m_NICCount; }
    bool IsDIZARunning() const { return false; }

    bool isiSCSI(HBA_NAME function);
    bool isNIC(HBA_NAME function);
    bool isRoCE(HBA_NAME function);
    bool isFCoE(HBA_NAME function);     // also an FCoE port of the inventory
    bool isDrusSel(HBA_NAME function);  // any of the four

    // Each is false where it cannot be told; only IsMCSupported is true then.
    bool is_NIC_FCoE_Combo(HBA_NAME function);
    bool is_NIC_iSCSI_Combo(HBA_NAME function);
    bool is_NIC_Only_Combo(HBA_NAME function);
    bool Is1GInterface(HBA_NAME function);
    bool IsAdapterSRIOVEnabled(HBA_NAME function);
    bool IsQEVenabled(HBA_NAME function);
    bool IsMCSupported(HBA_NAME function);
    bool IsMultiChannelActive(HBA_NAME function);
    bool IsMultiChannelConfigured(HBA_NAME function);
    bool IsZJFLEXAvailable(HBA_NAME function);
    bool IsDCBAvailable(HBA_NAME function);
    bool IsETSAvailable(HBA_NAME function);
    bool IsQCNAvailable(HBA_NAME function);
    bool IsPortRemoveAvailable(HBA_NAME function);
    bool IsLinkReconfigAvailable(HBA_NAME function);
    bool isLinkUpOnAnySiblingPortFuncs(HBA_NAME function);  // takes the semaphore of an FCoE port

    // Capabilities, by the numbers of RmAttributes.h: always 0, and 255 for what a converged function is not asked.
    RM_STATUS GetCNAFeature(HBA_NAME function, uint32_t tag, uint32_t* value);
    RM_STATUS GetCNAFeatureList(HBA_NAME function, uint32_t length, uint8_t* values);

    RM_STATUS GetBoardNum(HBA_NAME function, uint32_t* board);
    RM_STATUS GetAddress(uint32_t board, HBA_NAME* function);
    // logical and index count for iSCSI alone. index: which initiator, then how many there are; 6 when it is beyond.
    RM_STATUS GetTags(HBA_NAME function, uint32_t* asic, uint32_t* physical, uint32_t* logical, uint32_t* index);
    RM_STATUS GetPortDiscoConfigTags(HBA_NAME function, uint32_t* adapter, uint32_t* port);
    RM_STATUS GetPortDiscoConfigTags(uint32_t board, uint32_t* adapter, uint32_t* port);
    RM_STATUS GetSerialNumber(HBA_NAME function, char* text, uint32_t size);

    // group: CnaAttributeGroup. Adapter and physical attributes are not read again within 3 seconds, unless
    // FEATURE_REFRESH_ATTRS has been asked. For an FCoE function it takes the port's semaphore.
    RM_STATUS RefreshCNAAttrs(HBA_NAME function, uint32_t group);
    bool GetAdapterAttrs(HBA_NAME function);
    bool GetBandcoreAttrs(HBA_NAME function) { return GetAdapterAttrs(function); }
    bool GetPhysicalAttrs(HBA_NAME function);

    // The values as they were read last. 1 for an unknown function or tag; 0 with the output as it was for many a tag
    // that is of another kind of function.
    RM_STATUS GetCNAAttrString(HBA_NAME function, uint32_t tag, char* text, uint32_t size);
    RM_STATUS GetCNAAttrInt32(HBA_NAME function, uint32_t tag, uint32_t* value);
    RM_STATUS GetCNAAttrInt64(HBA_NAME function, uint32_t tag, uint64_t* value);
    RM_STATUS GetPortSpeed(HBA_NAME function, char* text, uint32_t id, uint32_t* unused);
    std::string getHWRevFromPCIRegs(HBA_NAME function);
    RM_STATUS ReadPCIRegisters(HBA_NAME function, uint8_t* registers, uint32_t length);

    RM_STATUS GetEventLogs(HBA_NAME function, _RM_CNA_EVENT_LOG* log);
    RM_STATUS ClearEventLogs(HBA_NAME function);
    RM_STATUS GetCnaFunctionsOnPort(HBA_NAME function, HBA_NAME* functions, uint32_t* count);
    RM_STATUS Beaconing(HBA_NAME function, uint8_t set, RM_BEACON_STATE* state);
    RM_STATUS CNALoopback(HBA_NAME function, RM_DIAG_TEST test, uint32_t cycles, uint32_t stopOnErrors,
                          uint32_t infinite, const char* pattern, rm_diag_results* results);
    RM_STATUS MDIOSelfTest(HBA_NAME function, rm_diag_results* results);
    RM_STATUS TDRTest(HBA_NAME function, rm_diag_results* results, _RM_TDR_RESULTS* tdr);
    RM_STATUS GetAdapterPersonalityInfo(HBA_NAME function, RM_PersonalityInfo* info);
    RM_STATUS ChangeAdapterPersonality(HBA_NAME function, const char* personality);
    RM_STATUS TxThrottle(HBA_NAME function, uint8_t set, uint32_t* value);
    RM_STATUS SetVNTagState(HBA_NAME function, uint32_t state);
    RM_STATUS SetVNTagConfigInfo(HBA_NAME function, rmvntagconfigInfo* info);
    RM_STATUS SetPhyPortSpeed(HBA_NAME function, const char* speed, RM_PHY_SPEED_MODE mode, int flag);
    RM_STATUS SetDIZADebugLevel(uint32_t level);

    void WriteDebug();

private:
    friend class CnaAdapter;  // enters its functions
    void AddFunctionByName(HBA_NAME name, CnaFunction& function);
    void AddFunctionByCurrentMAC(CnaFunction& function);
    void AddFunctionByBoard(uint32_t board, CnaFunction& function);

    void InitBandcoreMgmt();
    void GroupAdapters();
    bool ClearRequestAndCheckRefreshDue(const CnaFunction& function);
    void ForceRefresh();
    uint32_t ReadPortLinkState(HBA_NAME name, const CnaFunction& function);
    std::string ReadFcoeSpeedText(HBA_NAME name, const CnaFunction& function);

    std::map<uint64_t, CnaFunction*> CnaHbaNameMap;  // the bytes of a name as one number; as the next
    std::map<uint64_t, CnaFunction*> CnaTempMACMap;
    std::map<uint32_t, CnaFunction*> CnaBoardNumMap;
    Cards m_AsicContainerMap;
    CRizFeatureList* m_pFeatureList;
    bool m_bInit = false;
    bool m_bRefreshAttrs = false;
    CRizThreadLock m_Lock;  // of m_bRefreshAttrs and the functions' m_LastRefreshTime
    std::unique_ptr<HBAFeatureLogFile> m_pLog;
    std::vector<std::unique_ptr<CnaAdapter>> m_CnaAdapterList;
    uint32_t m_FCoECount = 0;
    uint32_t m_iSCSICount = 0;
    uint32_t m_NICCount = 0;
    uint32_t m_CnaCount = 0;  // nothing is counted in it
    int m_NextBoardNum = FIRST_CNA_BOARD;
};

// In the model of the process's inventory; null also when there is none.
CnaFunction* findConvergedFunction(HBA_NAME function);
CnaAdapter* findConvergedAdapter(HBA_NAME function);
