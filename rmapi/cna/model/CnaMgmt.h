// The converged adapters of this host, as objects: each CnaAdapter has CnaPort objects, and each port has CnaFunction
// objects. A refresh reads their members again. A lock guards these members (see CnaFields.h).
//
// On Linux, there is no management service that could find converged adapters (see CnaEnumeration.cpp). So nearly all
// functions below fail, except in tests. But the functions about kinds and capabilities also work for the FCoE ports
// that the driver reports.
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
// The groups of attributes that RefreshCNAAttrs() can read again. The numbers are not flags, and cannot be combined.
enum CnaAttributeGroup : uint32_t {
    CNA_GROUP_ADAPTER = 1,
    CNA_GROUP_PHYSICAL = 2,   // the attributes of a function and its port
    CNA_GROUP_DISCOVERY = 4,  // like CNA_GROUP_ALL, but always reads the function and its port again
    CNA_GROUP_LINK = 8,       // whether the function and its port have a link
    CNA_GROUP_ALL = 10,       // the attributes of a function, its port and its adapter
};

constexpr int FIRST_CNA_BOARD = 256;        // lower board numbers belong to the ports that the driver reports
constexpr uint32_t PROFILE_TEXT_SIZE = 35;  // the maximum size of a text in a profile, with its final zero

class CRizCNAMgmt {
public:
    // `owner` is the inventory of this host, which owns the new CRizCNAMgmt. The constructor first makes `owner` read
    // the local ports. Writes no log if `logPath` is null.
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
    HBA_NAME ConvertCurrentMACToFunctionName(HBA_NAME name);

    bool IsInit() const { return m_bInit; }
    uint32_t GetCnaCount() const { return m_CnaCount; }
    uint32_t GetFCoECount() const { return m_FCoECount; }
    uint32_t GetiSCSICount() const { return m_iSCSICount; }
    uint32_t GetNICCount() const { return m_NICCount; }
    bool IsDIZARunning() const { return false; }  // DIZA is the management service, which does not exist on Linux

    bool isiSCSI(HBA_NAME function);
    bool isNIC(HBA_NAME function);
    bool isRoCE(HBA_NAME function);
    // Also returns true for FCoE ports that the driver reports, but not the management service.
    bool isFCoE(HBA_NAME function);
    // Returns true for the functions of all converged adapters, and not only for the Drussel family. Also returns true
    // for all ports for which isFCoE() returns true.
    bool isDrusSel(HBA_NAME function);

    // These functions return false if the function is unknown or a value cannot be read. Only IsMCSupported() returns
    // true in this case.
    bool is_NIC_FCoE_Combo(HBA_NAME function);
    bool is_NIC_iSCSI_Combo(HBA_NAME function);
    bool is_NIC_Only_Combo(HBA_NAME function);
    bool Is1GInterface(HBA_NAME function);
    bool IsAdapterSRIOVEnabled(HBA_NAME function);
    bool IsQEVenabled(HBA_NAME function);
    bool IsMCSupported(HBA_NAME function);  // "MC" means "multichannel"
    bool IsMultiChannelActive(HBA_NAME function);
    bool IsMultiChannelConfigured(HBA_NAME function);  // checks the current mode, not the one for the next reboot
    bool IsZJFLEXAvailable(HBA_NAME function);
    bool IsDCBAvailable(HBA_NAME function);
    bool IsETSAvailable(HBA_NAME function);
    bool IsQCNAvailable(HBA_NAME function);
    bool IsPortRemoveAvailable(HBA_NAME function);
    bool IsLinkReconfigAvailable(HBA_NAME function);
    // Reads again whether `function` or any other function of the same physical port has a link. For an FCoE function,
    // this acquires the semaphore of the port, so the caller must not hold it.
    bool isLinkUpOnAnySiblingPortFuncs(HBA_NAME function);

    // The next two functions return capabilities. `tag` is one of the FEATURE_… numbers of RmAttributes.h. The value is
    // FEATURE_VALUE_UNNAMED if the number does not apply to converged adapters. The functions always return
    // RM_STATUS_OK.
    RM_STATUS GetCNAFeature(HBA_NAME function, uint32_t tag, uint32_t* value);
    RM_STATUS GetCNAFeatureList(HBA_NAME function, uint32_t length, uint8_t* values);

    RM_STATUS GetBoardNum(HBA_NAME function, uint32_t* board);
    RM_STATUS GetAddress(uint32_t board, HBA_NAME* function);  // finds the name of a function by its board number
    // Finds the tags of a PCI function and of its adapter in the management service. For an iSCSI function, also finds
    // the tag of one of its initiators. `function` is the name of this initiator, or of the iSCSI function. In the
    // second case, `initiatorIndex` selects the initiator, and afterwards is the number of initiators. Returns
    // RM_STATUS_ERROR_ILLEGAL_INDEX if there is no initiator with this index.
    RM_STATUS GetTags(HBA_NAME function, uint32_t* adapterTag, uint32_t* functionTag, uint32_t* initiatorTag,
                      uint32_t* initiatorIndex);
    // The next two methods find the tags of a PCI function's adapter and physical port. The management service calls
    // the node of a port "PortDiscoveryAndConfiguration".
    RM_STATUS GetPortDiscoConfigTags(HBA_NAME function, uint32_t* adapter, uint32_t* port);
    RM_STATUS GetPortDiscoConfigTags(uint32_t board, uint32_t* adapter, uint32_t* port);
    RM_STATUS GetSerialNumber(HBA_NAME function, char* text, uint32_t size);

    // Reads a group of attributes (CnaAttributeGroup) from the adapter again. CNA_GROUP_ADAPTER, CNA_GROUP_PHYSICAL and
    // CNA_GROUP_ALL are not read again within 3 seconds. GetCNAFeature() with the tag FEATURE_REFRESH_ATTRS allows an
    // earlier refresh of the function and its port. For an FCoE function, RefreshCNAAttrs() acquires the semaphore of
    // the port.
    RM_STATUS RefreshCNAAttrs(HBA_NAME function, uint32_t group);
    // The next three functions read attributes from the management service into the objects, and return true if this
    // has succeeded. The first two functions read the attributes of the adapter. GetPhysicalAttrs() reads those of the
    // function and its port.
    bool GetAdapterAttrs(HBA_NAME function);
    bool GetBandcoreAttrs(HBA_NAME function) { return GetAdapterAttrs(function); }
    bool GetPhysicalAttrs(HBA_NAME function);

    // The three methods GetCNAAttr…() return attributes as they were last read. They return RM_STATUS_ERROR if the PCI
    // function or the attribute is unknown. If this kind of PCI function does not have the attribute, the output
    // parameter keeps its value, and the status is usually RM_STATUS_OK (see `statusForOtherKinds` in
    // CnaAttributes.cpp).
    RM_STATUS GetCNAAttrString(HBA_NAME function, uint32_t tag, char* text, uint32_t size);
    RM_STATUS GetCNAAttrInt32(HBA_NAME function, uint32_t tag, uint32_t* value);
    RM_STATUS GetCNAAttrInt64(HBA_NAME function, uint32_t tag, uint64_t* value);
    RM_STATUS GetPortSpeed(HBA_NAME function, char* text, uint32_t id, uint32_t* unused);
    std::string getHWRevFromPCIRegs(HBA_NAME function);
    RM_STATUS ReadPCIRegisters(HBA_NAME function, uint8_t* registers, uint32_t length);

    RM_STATUS GetEventLogs(HBA_NAME function, _RM_CNA_EVENT_LOG* log);
    RM_STATUS ClearEventLogs(HBA_NAME function);
    RM_STATUS GetCnaFunctionsOnPort(HBA_NAME function, HBA_NAME* functions, uint32_t* count);
    // Reads the state of the beacon if `set` is 0, and switches the beacon on or off if `set` is 1.
    RM_STATUS Beaconing(HBA_NAME function, uint8_t set, RM_BEACON_STATE* state);
    RM_STATUS CNALoopback(HBA_NAME function, RM_DIAG_TEST test, uint32_t cycles, uint32_t stopOnErrors,
                          uint32_t infinite, const char* pattern, rm_diag_results* results);
    RM_STATUS MDIOSelfTest(HBA_NAME function, rm_diag_results* results);
    RM_STATUS TDRTest(HBA_NAME function, rm_diag_results* results, _RM_TDR_RESULTS* tdr);
    RM_STATUS GetAdapterPersonalityInfo(HBA_NAME function, RM_PersonalityInfo* info);
    RM_STATUS ChangeAdapterPersonality(HBA_NAME function, const char* personality);
    // Reads the limit for the transmit rate if `set` is 0, and otherwise writes it.
    RM_STATUS TxThrottle(HBA_NAME function, uint8_t set, uint32_t* value);
    RM_STATUS SetVNTagState(HBA_NAME function, uint32_t state);
    RM_STATUS SetVNTagConfigInfo(HBA_NAME function, rmvntagconfigInfo* info);
    RM_STATUS SetPhyPortSpeed(HBA_NAME function, const char* speed, RM_PHY_SPEED_MODE mode, int cableLength);
    RM_STATUS SetDIZADebugLevel(uint32_t level);

    void WriteDebug();

private:
    friend class CnaAdapter;  // calls the AddFunction… functions
    void AddFunctionUnderName(HBA_NAME name, CnaFunction& function);
    void AddFunctionUnderCurrentMAC(CnaFunction& function);
    void AddFunctionUnderBoardNumber(uint32_t board, CnaFunction& function);

    void InitBandcoreMgmt();
    void GroupAdaptersByCard();
    // Returns true if the attributes of the function must be read again: if a refresh was requested, or if they were
    // last read at least 3 seconds ago. Also clears the request.
    bool DecideAttributeRefreshAndClearRequest(const CnaFunction& function);
    void RequestAttributeRefresh();  // makes the next call of RefreshCNAAttrs() read the attributes again
    uint32_t ReadPortLinkState(HBA_NAME name, const CnaFunction& function);
    std::string ReadFcoeSpeedText(HBA_NAME name, const CnaFunction& function);

    std::map<uint64_t, CnaFunction*> CnaHbaNameMap;  // key: the 8 bytes of the function's name, as one number
    std::map<uint64_t, CnaFunction*> CnaTempMACMap;  // key: the function's current MAC address, as one number
    std::map<uint32_t, CnaFunction*> CnaBoardNumMap;
    Cards m_AsicContainerMap;
    CRizFeatureList* m_pFeatureList;
    bool m_bInit = false;
    bool m_bRefreshAttrs = false;  // a caller has requested a refresh
    CRizThreadLock m_Lock;         // guards m_bRefreshAttrs, and CnaFunction::m_LastRefreshTime of all functions
    std::unique_ptr<HBAFeatureLogFile> m_pLog;
    std::vector<std::unique_ptr<CnaAdapter>> m_CnaAdapterList;
    uint32_t m_FCoECount = 0;
    uint32_t m_iSCSICount = 0;
    uint32_t m_NICCount = 0;
    uint32_t m_CnaCount = 0;  // always 0
    int m_NextBoardNum = FIRST_CNA_BOARD;
};

// Both calls return null if no converged adapter of this host has a PCI function with this name.
CnaFunction* findConvergedFunction(HBA_NAME function);
CnaAdapter* findConvergedAdapter(HBA_NAME function);
