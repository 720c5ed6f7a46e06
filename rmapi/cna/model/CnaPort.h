// A physical port of a converged adapter. The CnaAdapter creates its ports and owns them. The lock of the CnaAdapter
// also guards the members of its ports (see CnaFields.h).
#pragma once

#include <array>
#include <vector>

#include "rmapi/cna/mal/MalTexts.h"
#include "rmapi/cna/model/CnaFields.h"
#include "rmapi/cna/model/CnaMgmt.h"

// Indexes in CnaPort::m_Properties. Most elements have no name here: they are values of attributes, and
// CnaAttributes.cpp shows which element belongs to which attribute.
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

    // Runs a loopback test. Returns RM_STATUS_OK if at least one cycle has run and all cycles have passed. `results`
    // receives the details. Another thread can cancel the test (see rmapi/diag/Results.h). `pattern` has at most 8
    // characters. If it has 8, it needs no final zero.
    virtual RM_STATUS CNALoopback(RM_DIAG_TEST test, uint32_t cycles, uint32_t stopOnErrors, uint32_t infinite,
                                  const char* pattern, rm_diag_results* results);
    // The next two functions return RM_STATUS_OK if the test has run, even if it has found an error. `results` says
    // whether the port has passed the test.
    virtual RM_STATUS CNAMDIOSelfTest(rm_diag_results* results);
    virtual RM_STATUS CNATDRTest(rm_diag_results* results, _RM_TDR_RESULTS* tdr);

    // The next two functions return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the management service fails for any reason.
    virtual RM_STATUS GetTxThrottle(uint32_t* value);
    virtual RM_STATUS SetTxThrottle(uint32_t value);
    virtual RM_STATUS SetVNTagConfigInfo(rmvntagconfigInfo* info, uint32_t function);
    virtual RM_STATUS SetPhyPortSpeed(const char* speed, RM_PHY_SPEED_MODE mode, int cableLength);
    virtual RM_STATUS EraseConfig();
    virtual RM_STATUS UpdatePhysicalLinkStatus() { return RM_STATUS_OK; }
    virtual void ProcessANSpeedList() {}
    // Parses a list of speeds such as "1gb,10gb", in which `unit` stands after each number. Adds the first `count`
    // numbers to `speeds`, and sorts `speeds` from high to low.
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
    // The next three members contain the model, the name and the board number of the port's FCoE function, if there is
    // one. CnaAdapter::InitFCoEMgmt() sets them. Until then, the name is the factory name of the function.
    std::string m_ModelText;
    HBA_NAME m_FCoEWWPN{};
    int32_t m_BoardNum = -1;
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
    // If `status` is a failure, writes `message` and the status to the log. Returns `status` unchanged.
    RM_STATUS LogIfFailed(RM_STATUS status, const char* message) const;
};
