// Manages the converged adapters of this host: CnaAdapter objects, their CnaPort objects, and their CnaFunction
// objects.
//
// On Linux, there are no such objects, because there is no management service that could find them (see
// CnaEnumeration.cpp). So nearly all functions below fail. Only the functions about kinds and capabilities also work
// for the FCoE ports of the inventory. Tests run with simulated adapters.
//
// The constructor creates all objects. They exist as long as this CRizCNAMgmt. Each adapter has a lock for the members
// that a refresh changes (see CnaFields.h).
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

constexpr int FIRST_CNA_BOARD = 256;        // lower board numbers belong to the ports of the board map
constexpr uint32_t PROFILE_TEXT_SIZE = 35;  // size of the text of a property of a profile's function

class CRizCNAMgmt {
public:
    // First reads the local ports into the inventory `owner`. Writes no log if `logPath` is null.
    CRizCNAMgmt(CRizFeatureList* owner, const char* logPath);
    ~CRizCNAMgmt();
    CRizCNAMgmt(const CRizCNAMgmt&) = delete;
    CRizCNAMgmt& operator=(const CRizCNAMgmt&) = delete;

    // These functions return null if there is no such object. `function` is the name of a function, and `board` is its
    // board number.
    CnaFunction* GetCnaFunction(HBA_NAME function);
    CnaFunction* GetCnaFunction(unsigned int board);
    CnaFunction* GetCnaFunctionFromCurrentMAC(HBA_NAME mac);
    CnaAdapter* GetCnaAdapter(HBA_NAME function);
    CnaAdapter* GetCnaAdapter(int board);
    CnaPort* GetCnaPort(HBA_NAME function);
    CnaPort* GetCnaPort(unsigned int board);
    // If `name` is the current MAC address of a function, returns the name of this function. Otherwise returns `name`.
    HBA_NAME ResolveCurrentMAC(HBA_NAME name);

    bool IsInit() const { return m_bInit; }
    uint32_t GetCnaCount() const { return m_CnaCount; }
    uint32_t GetFCoECount() const { return m_FCoECount; }
    uint32_t GetiSCSICount() const { return m_iSCSICount; }
    uint32_t GetNICCount() const { return m_NICCount; }
    bool IsDIZARunning() const { return false; }

    bool isiSCSI(HBA_NAME function);
    bool isNIC(HBA_NAME function);
    bool isRoCE(HBA_NAME function);
    bool isFCoE(HBA_NAME function);  // also true for FCoE ports of the inventory
    bool isDrusSel(
        HBA_NAME function);  // true for all functions of converged adapters, and for FCoE ports of the inventory

    // These functions return false if the function is unknown or a value cannot be read. Only IsMCSupported() returns
    // true in this case.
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
    // Returns true if a function of the same port has a link. Locks the semaphore of the FCoE port.
    bool isLinkUpOnAnySiblingPortFuncs(HBA_NAME function);

    // Read capabilities. `tag` is one of the FEATURE_… numbers of RmAttributes.h. The value is FEATURE_VALUE_UNNAMED if
    // the number does not apply to converged adapters. The functions always return RM_STATUS_OK.
    RM_STATUS GetCNAFeature(HBA_NAME function, uint32_t tag, uint32_t* value);
    RM_STATUS GetCNAFeatureList(HBA_NAME function, uint32_t length, uint8_t* values);

    RM_STATUS GetBoardNum(HBA_NAME function, uint32_t* board);
    RM_STATUS GetAddress(uint32_t board, HBA_NAME* function);
    // Finds the tags of a function in the management service. `logical` and `index` are only used for iSCSI functions:
    // `logical` receives the tag of an initiator. If `function` is the name of the iSCSI function itself, `index`
    // selects the initiator, and receives the number of initiators. Returns RM_STATUS_ERROR_ILLEGAL_INDEX if there is
    // no initiator with this index.
    RM_STATUS GetTags(HBA_NAME function, uint32_t* asic, uint32_t* physical, uint32_t* logical, uint32_t* index);
    RM_STATUS GetPortDiscoConfigTags(HBA_NAME function, uint32_t* adapter, uint32_t* port);
    RM_STATUS GetPortDiscoConfigTags(uint32_t board, uint32_t* adapter, uint32_t* port);
    RM_STATUS GetSerialNumber(HBA_NAME function, char* text, uint32_t size);

    // Reads attributes from the adapter again. `group` is a CnaAttributeGroup. Attributes of the groups
    // CNA_GROUP_ADAPTER, CNA_GROUP_PHYSICAL and CNA_GROUP_ALL are only read if they are older than 3 seconds, or if a
    // caller has read the capability FEATURE_REFRESH_ATTRS. For an FCoE function, this locks the semaphore of the port.
    RM_STATUS RefreshCNAAttrs(HBA_NAME function, uint32_t group);
    bool GetAdapterAttrs(HBA_NAME function);
    bool GetBandcoreAttrs(HBA_NAME function) { return GetAdapterAttrs(function); }
    bool GetPhysicalAttrs(HBA_NAME function);

    // Return attributes as they were last read from the adapter. They return RM_STATUS_ERROR if the function or the
    // attribute is unknown. If the attribute belongs to another kind of function, most calls return RM_STATUS_OK and do
    // not change the output.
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
    friend class CnaAdapter;  // calls the AddFunction… functions
    void AddFunctionByName(HBA_NAME name, CnaFunction& function);
    void AddFunctionByCurrentMAC(CnaFunction& function);
    void AddFunctionByBoard(uint32_t board, CnaFunction& function);

    void InitBandcoreMgmt();
    void GroupAdapters();
    bool ClearRequestAndCheckRefreshDue(const CnaFunction& function);
    void ForceRefresh();
    uint32_t ReadPortLinkState(HBA_NAME name, const CnaFunction& function);
    std::string ReadFcoeSpeedText(HBA_NAME name, const CnaFunction& function);

    std::map<uint64_t, CnaFunction*> CnaHbaNameMap;   // key: the 8 bytes of the name as a number
    std::map<uint64_t, CnaFunction*> CnaTempMACMap;   // key: the current MAC address, in the same form
    std::map<uint32_t, CnaFunction*> CnaBoardNumMap;  // key: the board number
    Cards m_AsicContainerMap;
    CRizFeatureList* m_pFeatureList;
    bool m_bInit = false;
    bool m_bRefreshAttrs = false;
    CRizThreadLock m_Lock;  // guards m_bRefreshAttrs, and CnaFunction::m_LastRefreshTime of all functions
    std::unique_ptr<HBAFeatureLogFile> m_pLog;
    std::vector<std::unique_ptr<CnaAdapter>> m_CnaAdapterList;
    uint32_t m_FCoECount = 0;
    uint32_t m_iSCSICount = 0;
    uint32_t m_NICCount = 0;
    uint32_t m_CnaCount = 0;  // always 0
    int m_NextBoardNum = FIRST_CNA_BOARD;
};

// These functions search in the inventory of this process. They return null if there is no such function.
CnaFunction* findConvergedFunction(HBA_NAME function);
CnaAdapter* findConvergedAdapter(HBA_NAME function);
