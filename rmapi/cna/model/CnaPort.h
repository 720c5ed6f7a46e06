// A physical port of a converged adapter. Its adapter makes and owns it, and has the lock of its fields.
#pragma once

#include <array>
#include <vector>

#include "rmapi/cna/mal/MalTexts.h"
#include "rmapi/cna/model/CnaFields.h"
#include "rmapi/cna/model/CnaMgmt.h"

// Places in a port's block of properties. Most words are only handed out, as attributes (CnaAttributes.cpp).
enum CnaPortWord : size_t {
    PORT_WORD_SPEED_MODE = 0,
    PORT_WORD_CABLE_LENGTH = 1,
    PORT_WORD_FLAGS = 2,  // the low byte is set on a twisted-pair port
    PORT_WORD_COUNT = 37,
};

class CnaPort {
public:
    CnaPort(int tag, HBAFeatureLogFile* log);
    virtual ~CnaPort();
    CnaPort(const CnaPort&) = delete;
    CnaPort& operator=(const CnaPort&) = delete;

    virtual RM_STATUS GetProps();
    virtual int32_t GetHandle() const { return m_PortTag; }
    virtual RM_BEACON_STATE GetBeaconing();
    virtual RM_STATUS SetBeaconing(RM_BEACON_STATE state);  // any but RM_BEACON_ON is off

    // 0 when cycles ran and all passed, else 1; the record tells more, and cancels (rmapi/diag/Results.h). The pattern
    // is a text of at most 8 characters, which need no end when there are 8.
    virtual RM_STATUS CNALoopback(RM_DIAG_TEST test, uint32_t cycles, uint32_t stopOnErrors, uint32_t infinite,
                                  const char* pattern, rm_diag_results* results);
    // 0 when the test ran, whatever it found.
    virtual RM_STATUS CNAMDIOSelfTest(rm_diag_results* results);
    virtual RM_STATUS CNATDRTest(rm_diag_results* results, _RM_TDR_RESULTS* tdr);

    virtual RM_STATUS GetTxThrottle(uint32_t* value);  // every failure of the service is 251; as for the next
    virtual RM_STATUS SetTxThrottle(uint32_t value);
    virtual RM_STATUS SetVNTagConfigInfo(rmvntagconfigInfo* info, uint32_t function);
    virtual RM_STATUS SetPhyPortSpeed(const char* speed, RM_PHY_SPEED_MODE mode, int cableLength);
    virtual RM_STATUS EraseConfig();
    virtual RM_STATUS UpdatePhysicalLinkStatus() { return RM_STATUS_OK; }
    virtual void ProcessANSpeedList() {}
    // Adds the first so many numbers of a list like "1gb,10gb" to the speeds, which are then in falling order.
    virtual void ANspeedVals(uint32_t count, std::string unit, const std::string* list, std::vector<uint32_t>* speeds);

    bool IsTwistedPair() const { return uint8_t(copyUnderLock(m_pAdapter, m_Properties[PORT_WORD_FLAGS])) != 0; }

    const int32_t m_PortTag;
    uint32_t m_PortState = 1;  // 0: disabled
    uint32_t m_BeaconState = 0;
    std::string m_PortNameText;
    std::string m_PortInfoText = MAL_NOT_AVAILABLE;
    std::string m_InterfaceType;
    uint32_t m_InstanceNumber = CNA_UNKNOWN;
    uint32_t m_PortNumber = CNA_UNKNOWN;
    uint32_t m_PortName = CNA_UNKNOWN;
    std::string m_SerialNumber;
    std::string m_ModelText;  // of its FCoE port in the inventory; as the next two, once it has been found
    HBA_NAME m_FCoEWWPN{};
    int32_t m_BoardNum = -1;
    uint32_t m_PhysicalLinkStatus = 0;  // CnaLinkStatus
    uint32_t m_FCoEPortState = 0;       // of the HBA API
    int32_t m_InterfaceKind = -1;
    std::string m_LinkSpeedText = MAL_NOT_AVAILABLE;
    std::vector<CnaFunction*> m_Functions;
    CnaAdapter* m_pAdapter = nullptr;
    HBAFeatureLogFile* m_pLog;
    uint32_t m_NICCount = 0;
    uint32_t m_iSCSICount = 0;
    uint32_t m_FCoECount = 0;
    std::array<std::string, 3> m_SpeedTexts;  // negotiated, forced, configured
    std::array<uint32_t, PORT_WORD_COUNT> m_Properties;

private:
    RM_STATUS LogIfFailed(RM_STATUS status, const char* failure) const;
};
