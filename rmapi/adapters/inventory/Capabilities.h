// What the adapter inventory (rmapi/adapters/inventory/Inventory.h) and the model of converged adapters know of a port,
// as flat functions. A port is named by its WWPN; a converged function by its address, for some calls also by its
// current MAC. None of them takes an adapter semaphore.
#pragma once

#include "RmAttributes.h"
#include "rmapi/cna/CnaRecords.h"

struct HbaPort;

// 0 with the value of a capability (FEATURE_* in RmAttributes.h), 1, 4, 186 or 190.
RM_API RM_STATUS _IntGetHBAFeature(HBA_NAME port, uint32_t tag, uint32_t* value);
RM_API RM_STATUS _IntGetHBAFeatureList(HBA_NAME port, uint32_t length, uint8_t* values);
// True when the query succeeds with the value 1, or with 0. Where nothing is known, both are false.
bool hasFeature(const HBA_NAME& port, uint32_t tag);
bool lacksFeature(const HBA_NAME& port, uint32_t tag);
// For callers who would drop something after a "no", or tell it as a fact: 0 with whether the port has the capability,
// or the status of a question that failed.
[[nodiscard]] RM_STATUS checkFeature(const HBA_NAME& port, uint32_t tag, bool& isSupported);
// Whether another host means "no" by this answer: its agent may be older than the capability.
constexpr bool isNotSupportedByRemote(RM_STATUS status)
{
    return status == RM_STATUS_ERROR_NOT_SUPPORTED || status == RM_STATUS_ERROR_INVALID_ARG ||
           status == RM_STATUS_ERROR_NOT_DOVOVE_PORT || status == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}

// Builds the inventory and the model of converged adapters, the latter anew when recreate is set. 0 or 1.
RM_API RM_STATUS RizInitCNAMgmt(uint8_t recreate);
RM_API RM_STATUS RizClearCNAMgmt();  // both go; nobody else may use them at this time
RM_API int RizIsSli4(int board);
RM_API int RizIsRunningInVM();
RM_API RM_STATUS RizUpdateDriverType(int board, uint32_t type);  // nothing to do on this platform: 0

// Values of the inventory's port object, by attribute tag: 4 without output or port object, 190 for an unknown
// port, 2 for a tag that it does not answer, 1 and 251 for a value that is missing. Texts are cut to their buffer.
RM_STATUS GetFCAttrInt32(const HbaPort* port, uint32_t tag, uint32_t* value);
RM_STATUS GetFCAttrInt64(const HbaPort* port, uint32_t tag, uint64_t* value);
RM_STATUS GetFCAttrString(const HbaPort* port, uint32_t tag, char* text, uint32_t size);
RM_API RM_STATUS RizGetFCAttrInt32ByWwn(HBA_NAME port, uint32_t tag, uint32_t* value);
RM_API RM_STATUS RizGetFCAttrInt32ByBoardNum(int board, uint32_t tag, uint32_t* value);
RM_API RM_STATUS RizGetFCAttrInt64ByWwn(HBA_NAME port, uint32_t tag, uint64_t* value);
RM_API RM_STATUS RizGetFCAttrInt64ByBoardNum(int board, uint32_t tag, uint64_t* value);
RM_API RM_STATUS RizGetFCAttrStringByWwn(HBA_NAME port, uint32_t tag, char* text, uint32_t size);
RM_API RM_STATUS RizGetFCAttrStringByBoardNum(int board, uint32_t tag, char* text, uint32_t size);
RM_API RM_STATUS RizGetVpdSerialNumber(HBA_NAME port, char* text, uint32_t size);
// FUNCTION_TYPE_* of the port, or 190. The lookups above answer 0 for it until the driver has told its record.
[[nodiscard]] RM_STATUS readPortFunctionType(const HBA_NAME& port, uint32_t& type);
RM_API int RizGetPortNumber(int board);  // -1: it has none, or it cannot be told
// For callers whose command would else go to another port: 0 with the number, 190, or why it could not be read. A port
// of a kind that has none has the number 0.
[[nodiscard]] RM_STATUS readPortNumber(int board, uint32_t& number);
// 0 or 1. Unlike GetPciIds (Families.h), which asks here first, it knows nothing before there is an inventory.
RM_API RM_STATUS RizGetPciIds(int board, uint16_t* device, uint16_t* vendor, uint16_t* subsystem,
                              uint16_t* subsystemVendor, uint8_t* revision, uint8_t* singleFunction);
RM_API int RizIsFCoEMapped(int board);                                 // a converged adapter has claimed the port
RM_API RM_STATUS RizGetFcoeWwpn(HBA_NAME function, HBA_NAME* port);    // the FCoE port beside a function: 0 or 1
RM_API RM_STATUS RizGetFunction0(HBA_NAME port, HBA_NAME* function0);  // the first port of the port's adapter: 0 or 1
RM_API uint32_t RizGetAsicNumber(HBA_NAME port);  // from 1 on, among adapters of one serial number; or 0
RM_API int RizIsBC2(HBA_NAME function);           // a converged adapter of the first generation

// The model of converged adapters: 2 (251 where hardware would be changed, 248 for the debug level) without a model,
// else what the operations of CnaMgmt.h answer.
RM_API RM_STATUS RizGetCNABoardNum(HBA_NAME function, uint32_t* board);
RM_API RM_STATUS RizGetCNABoardCount(uint32_t* count);  // only the count counts
RM_API RM_STATUS RizGetPermanentMACFromCurrentMAC(HBA_NAME* function, HBA_NAME mac);
RM_API RM_STATUS RizGetCNAHbaName(int board, HBA_NAME* function);
RM_API RM_STATUS RizGetCNATags(HBA_NAME function, uint32_t* asic, uint32_t* physical, uint32_t* logical,
                               uint32_t* index);
RM_API RM_STATUS RizGetCNAPortDiscoConfigTags(HBA_NAME function, uint32_t* adapter, uint32_t* port);
RM_API RM_STATUS RizGetCNAPortDiscoConfigTagsByBoardNum(int board, uint32_t* adapter, uint32_t* port);
RM_API RM_STATUS RizGetCNAEventLog(HBA_NAME function, _RM_CNA_EVENT_LOG* log);
RM_API RM_STATUS RizClearCNAEventLog(HBA_NAME function);
RM_API RM_STATUS RizRefreshCNAAttrs(HBA_NAME function, uint32_t group);
RM_API RM_STATUS RizGetCNAAttrString(HBA_NAME function, uint32_t tag, char* text, uint32_t size);
RM_API RM_STATUS RizGetCNAAttrInt32(HBA_NAME function, uint32_t tag, uint32_t* value);
RM_API RM_STATUS RizGetCNAAttrInt64(HBA_NAME function, uint32_t tag, uint64_t* value);
RM_API RM_STATUS RizCNAReadPCIRegisters(HBA_NAME function, uint8_t* registers, uint32_t length);
// id: PortSpeedText, MaxBandwidthText or MinBandwidthText; the text has at least 255 bytes.
RM_API RM_STATUS RizCNAGetPortSpeed(HBA_NAME function, char* text, uint32_t id, uint32_t* unused);
RM_API RM_STATUS RizCNABeaconing(HBA_NAME function, uint8_t set, RM_BEACON_STATE* state);
RM_API RM_STATUS RizCNALoopback(HBA_NAME function, RM_DIAG_TEST test, uint32_t first, uint32_t second, uint32_t third,
                                char* data, rm_diag_results* results);
RM_API RM_STATUS RizCNAMDIOSelfTest(HBA_NAME function, rm_diag_results* results);
RM_API RM_STATUS RizCNATDRTest(HBA_NAME function, rm_diag_results* results, _RM_TDR_RESULTS* tdr);
RM_API RM_STATUS RizCNAGetFunctionsOnPort(HBA_NAME function, HBA_NAME* functions, uint32_t* count);
RM_API RM_STATUS RizCNAGetAdapterPersonalityInfo(HBA_NAME function, RM_PersonalityInfo* info);
RM_API RM_STATUS RizCNAChangeAdapterPersonality(HBA_NAME function, const char* personality);
RM_API RM_STATUS RizCNAGetPfcThrottle(HBA_NAME function, uint32_t* value);
RM_API RM_STATUS RizCNASetPfcThrottle(HBA_NAME function, uint32_t value);
RM_API RM_STATUS RizCNASetVNTagState(HBA_NAME function, uint32_t state);
RM_API RM_STATUS RizCNASetVNTagConfigInfo(HBA_NAME function, rmvntagconfigInfo* info);
RM_API RM_STATUS RizCNASetPhyPortSpeed(HBA_NAME function, const char* speed, RM_PHY_SPEED_MODE mode, int flag);
RM_API RM_STATUS RizCNAEraseConfig(HBA_NAME function, uint32_t kind);
RM_API RM_STATUS RizSetDizaDebugLevel(uint32_t level);
RM_API int RizIsDizaRunning();
