// A physical port of a converged adapter. The CnaAdapter creates and owns its ports. It also has the lock for their
// members (see CnaFields.h).
#pragma once

#include <array>
#include <vector>

#include "rmapi/cna/mal/MalTexts.h"
#include "rmapi/cna/model/CnaFields.h"
#include "rmapi/cna/model/CnaMgmt.h"

// Indexes in CnaPort::m_Properties. The words without a name are only used as attributes (see CnaAttributes.cpp).
enum CnaPortWord : size_t {
    PORT_WORD_SPEED_MODE = 0,
    PORT_WORD_CABLE_LENGTH = 1,
    PORT_WORD_FLAGS = 2,  // the low byte is not 0 if the port has a twisted-pair interface
    PORT_WORD_COUNT = 37,
};

// Indexes in CnaPort::m_SpeedTexts.
enum CnaPortSpeedText : size_t {
    SPEED_TEXT_NEGOTIATED,
    SPEED_TEXT_FORCED,
    SPEED_TEXT_CONFIGURED,
    SPEED_TEXT_COUNT,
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
    virtual RM_STATUS SetBeaconing(RM_BEACON_STATE state);  // all states except RM_BEACON_ON switch the beacon off

    // Runs a loopback test. Returns RM_STATUS_OK if cycles have run and all have passed, and else RM_STATUS_ERROR.
    // `results` contains the details. Another thread can cancel the test through `results` (see rmapi/diag/Results.h).
    // `pattern` has at most 8 characters, and needs no final zero if it has 8.
    virtual RM_STATUS CNALoopback(RM_DIAG_TEST test, uint32_t cycles, uint32_t stopOnErrors, uint32_t infinite,
                                  const char* pattern, rm_diag_results* results);
    // These functions return RM_STATUS_OK if the test has run, even if it has found an error. `results` contains the
    // result.
    virtual RM_STATUS CNAMDIOSelfTest(rm_diag_results* results);
    virtual RM_STATUS CNATDRTest(rm_diag_results* results, _RM_TDR_RESULTS* tdr);

    // These two functions return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED on every failure of the service.
    virtual RM_STATUS GetTxThrottle(uint32_t* value);
    virtual RM_STATUS SetTxThrottle(uint32_t value);
    virtual RM_STATUS SetVNTagConfigInfo(rmvntagconfigInfo* info, uint32_t function);
    virtual RM_STATUS SetPhyPortSpeed(const char* speed, RM_PHY_SPEED_MODE mode, int cableLength);
    virtual RM_STATUS EraseConfig();
    virtual RM_STATUS UpdatePhysicalLinkStatus() { return RM_STATUS_OK; }
    virtual void ProcessANSpeedList() {}
    // Adds the first `count` numbers of a list such as "1gb,10gb" to `speeds`, and sorts `speeds` from high to low.
    virtual void ANspeedVals(uint32_t count, std::string unit, const std::string* list, std::vector<uint32_t>* speeds);

    bool IsTwistedPair() const { return uint8_t(copyUnderLock(m_pAdapter, m_Properties[PORT_WORD_FLAGS])) != 0; }

    const int32_t m_PortTag;
    uint32_t m_PortState = 1;  // 0 if the port is disabled
    uint32_t m_BeaconState = 0;
    std::string m_PortNameText;
    std::string m_PortInfoText = MAL_NOT_AVAILABLE;
    std::string m_InterfaceType;
    uint32_t m_InstanceNumber = CNA_UNKNOWN;
    uint32_t m_PortNumber = CNA_UNKNOWN;
    uint32_t m_PortName = CNA_UNKNOWN;
    std::string m_SerialNumber;
    std::string m_ModelText;            // model of the FCoE port in the inventory; empty until this port has been found
    HBA_NAME m_FCoEWWPN{};              // name of the FCoE port: first the factory name, and later the current name
    int32_t m_BoardNum = -1;            // board number of the FCoE port; -1 until this port has been found
    uint32_t m_PhysicalLinkStatus = 0;  // CnaLinkStatus
    uint32_t m_FCoEPortState = 0;       // HBA_PORTSTATE_…
    int32_t m_InterfaceKind = -1;
    std::string m_LinkSpeedText = MAL_NOT_AVAILABLE;
    std::vector<CnaFunction*> m_Functions;
    CnaAdapter* m_pAdapter = nullptr;
    HBAFeatureLogFile* m_pLog;
    uint32_t m_NICCount = 0;
    uint32_t m_iSCSICount = 0;
    uint32_t m_FCoECount = 0;
    std::array<std::string, SPEED_TEXT_COUNT> m_SpeedTexts;  // index: CnaPortSpeedText
    std::array<uint32_t, PORT_WORD_COUNT> m_Properties;      // index: CnaPortWord

private:
    // Returns `status` unchanged.
    RM_STATUS LogIfFailed(RM_STATUS status, const char* failure) const;
};
