// Returns the data of a port from the inventory (Inventory.h) or from the list of converged adapters (CRizCNAMgmt in
// rmapi/cna/model), without the semaphore of the port.
//
// A port is identified by its WWPN, and a function of a converged adapter by its permanent MAC address, in the form of
// an HBA_NAME. Some calls also accept the current MAC address.
#pragma once

#include "RmAttributes.h"
#include "rmapi/cna/CnaRecords.h"

struct HbaPort;

// Reads the value of a capability (FEATURE_* in RmAttributes.h); see CRizFeatureList::GetHbaFeature().
RM_API RM_STATUS _IntGetHBAFeature(HBA_NAME port, uint32_t tag, uint32_t* value);
// Reads the values of all capabilities whose tag is less than length; see CRizFeatureList::GetHbaFeatureList().
RM_API RM_STATUS _IntGetHBAFeatureList(HBA_NAME port, uint32_t length, uint8_t* values);
// Returns true only if it is certain that the port has the capability. If this is unknown, for example because the
// adapter is busy, both hasFeature() and lacksFeature() return false.
bool hasFeature(const HBA_NAME& port, uint32_t tag);
// Returns true only if it is certain that the port does not have the capability.
bool lacksFeature(const HBA_NAME& port, uint32_t tag);
// Finds out whether the port has the capability, or returns why this is unknown. Use this function if you delete data
// or notify the user when a capability is missing.
[[nodiscard]] RM_STATUS checkIfFeatureIsSupported(const HBA_NAME& port, uint32_t tag, bool& isSupported);
// Returns true if a remote host returns this status for a capability that it does not support. Older agents use
// different codes.
constexpr bool isNotSupportedByRemote(RM_STATUS status)
{
    return status == RM_STATUS_ERROR_NOT_SUPPORTED || status == RM_STATUS_ERROR_INVALID_ARG ||
           status == RM_STATUS_ERROR_NOT_DOVOVE_PORT || status == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}

// Builds the inventory and the list of converged adapters (CRizCNAMgmt), unless they already exist. If recreate is set,
// builds the list again. Returns RM_STATUS_OK, or RM_STATUS_ERROR if the list could not be initialized.
RM_API RM_STATUS RizInitCNAMgmt(uint8_t recreate);
// Deletes the whole inventory and the list of converged adapters. The caller must make sure that no other thread uses
// them.
RM_API RM_STATUS RizClearCNAMgmt();
RM_API int RizIsSli4(int board);
RM_API int RizIsRunningInVM();
// Does nothing on Linux, and returns RM_STATUS_OK.
RM_API RM_STATUS RizUpdateDriverType(int board, uint32_t type);

// These functions copy one attribute of a port, for example PciBusNumber. They cut a text that is too long, and return
//
//     RM_STATUS_ERROR_INVALID_ARG           if the output or the port object is null
//     RM_STATUS_ERROR_NOT_DOVOVE_PORT       if the inventory does not contain the port
//     RM_STATUS_ERROR_NOT_SUPPORTED         if the inventory does not have this attribute
//     RM_STATUS_ERROR                       if the product data of the adapter do not contain the value
//     RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED   for AdapterIdString, if no other adapter has the same serial number
//
// Any other status is the reason why the adapter did not return the value.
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
// Returns the type of a port (FUNCTION_TYPE_*). Unlike GetFCAttrInt32(), this function does not need the driver's
// record of the port (KdlDrvInfo).
[[nodiscard]] RM_STATUS readPortFunctionType(const HBA_NAME& port, uint32_t& type);
// Returns the number of the physical port, or -1 if the port has no number or it cannot be read.
RM_API int RizGetPortNumber(int board);
// Reads the number of the physical port for a command, or 0 if the port has no number. After a failure, do not send the
// command, because it could change another port.
[[nodiscard]] RM_STATUS readPhysicalPortNumber(int board, uint32_t& number);
// Returns the PCI ids from the inventory. Fails if the inventory has not been built yet. Prefer GetPciIds()
// (Families.h), which reads the ids from the adapter in this case.
RM_API RM_STATUS RizGetPciIds(int board, uint16_t* device, uint16_t* vendor, uint16_t* subsystem,
                              uint16_t* subsystemVendor, uint8_t* revision, uint8_t* singleFunction);
// Returns 1 if the port is an FCoE function in the list of converged adapters.
RM_API int RizIsFCoEMapped(int board);
// Finds the FCoE port of the adapter to which a PCI function belongs. Returns RM_STATUS_ERROR if there is none.
RM_API RM_STATUS RizGetFcoeWwpn(HBA_NAME function, HBA_NAME* port);
// Finds the port with PCI function 0 on the same adapter. Returns RM_STATUS_ERROR if there is none.
RM_API RM_STATUS RizGetFunction0(HBA_NAME port, HBA_NAME* function0);
// Returns the number of a port's ASIC on its card, beginning with 1. Returns 0 if the ASIC has no number.
RM_API uint32_t RizGetAsicNumber(HBA_NAME port);
// Returns 1 for a function with one of the device ids 0x0700, 0x0702 and 0x0704: the first models of the family
// Drussel. "BC2" stands for "Bandcore, generation 2", another name of these models.
RM_API int RizIsBC2(HBA_NAME function);

// ---- Converged adapters
//
// These functions call the operations of CRizCNAMgmt, and return their status. Before RizInitCNAMgmt(), they return
// RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_HW_NOT_SUPPORTED.

RM_API RM_STATUS RizGetCNABoardNum(HBA_NAME function, uint32_t* board);
// Counts the NIC and iSCSI functions of converged adapters. Ignore the status: it is an error even if the count is
// correct.
RM_API RM_STATUS RizGetCNABoardCount(uint32_t* count);
RM_API RM_STATUS RizGetPermanentMACFromCurrentMAC(HBA_NAME* function, HBA_NAME mac);
RM_API RM_STATUS RizGetCNAHbaName(int board, HBA_NAME* function);
// Finds the tags (numbers) by which the management service identifies the adapter ("asic"), the function ("physical"),
// and the initiator of an iSCSI function that "index" selects ("logical"); see CRizCNAMgmt::GetTags().
RM_API RM_STATUS RizGetCNATags(HBA_NAME function, uint32_t* asic, uint32_t* physical, uint32_t* logical,
                               uint32_t* index);
// Both calls find the tags by which the management service identifies the adapter and the port of a PCI function.
// "Disco" stands for "discovery".
RM_API RM_STATUS RizGetCNAPortDiscoConfigTags(HBA_NAME function, uint32_t* adapter, uint32_t* port);
RM_API RM_STATUS RizGetCNAPortDiscoConfigTagsByBoardNum(int board, uint32_t* adapter, uint32_t* port);
RM_API RM_STATUS RizGetCNAEventLog(HBA_NAME function, _RM_CNA_EVENT_LOG* log);
RM_API RM_STATUS RizClearCNAEventLog(HBA_NAME function);
RM_API RM_STATUS RizRefreshCNAAttrs(HBA_NAME function, uint32_t group);
RM_API RM_STATUS RizGetCNAAttrString(HBA_NAME function, uint32_t tag, char* text, uint32_t size);
RM_API RM_STATUS RizGetCNAAttrInt32(HBA_NAME function, uint32_t tag, uint32_t* value);
RM_API RM_STATUS RizGetCNAAttrInt64(HBA_NAME function, uint32_t tag, uint64_t* value);
RM_API RM_STATUS RizCNAReadPCIRegisters(HBA_NAME function, uint8_t* registers, uint32_t length);
// Reads a text that describes a PCI function. `id` selects the text: PortSpeedText, MaxBandwidthText or
// MinBandwidthText. The buffer `text` must have at least 255 bytes.
RM_API RM_STATUS RizCNAGetPortSpeed(HBA_NAME function, char* text, uint32_t id, uint32_t* unused);
// Reads the state of the beacon if `set` is 0, and switches the beacon on or off if `set` is 1.
RM_API RM_STATUS RizCNABeaconing(HBA_NAME function, uint8_t set, RM_BEACON_STATE* state);
RM_API RM_STATUS RizCNALoopback(HBA_NAME function, RM_DIAG_TEST test, uint32_t cycles, uint32_t stopOnErrors,
                                uint32_t infinite, char* pattern, rm_diag_results* results);
RM_API RM_STATUS RizCNAMDIOSelfTest(HBA_NAME function, rm_diag_results* results);
RM_API RM_STATUS RizCNATDRTest(HBA_NAME function, rm_diag_results* results, _RM_TDR_RESULTS* tdr);
RM_API RM_STATUS RizCNAGetFunctionsOnPort(HBA_NAME function, HBA_NAME* functions, uint32_t* count);
RM_API RM_STATUS RizCNAGetAdapterPersonalityInfo(HBA_NAME function, RM_PersonalityInfo* info);
RM_API RM_STATUS RizCNAChangeAdapterPersonality(HBA_NAME function, const char* personality);
RM_API RM_STATUS RizCNAGetPfcThrottle(HBA_NAME function, uint32_t* value);
RM_API RM_STATUS RizCNASetPfcThrottle(HBA_NAME function, uint32_t value);
RM_API RM_STATUS RizCNASetVNTagState(HBA_NAME function, uint32_t state);
RM_API RM_STATUS RizCNASetVNTagConfigInfo(HBA_NAME function, rmvntagconfigInfo* info);
RM_API RM_STATUS RizCNASetPhyPortSpeed(HBA_NAME function, const char* speed, RM_PHY_SPEED_MODE mode, int cableLength);
RM_API RM_STATUS RizCNAEraseConfig(HBA_NAME function, uint32_t kind);
RM_API RM_STATUS RizSetDizaDebugLevel(uint32_t level);
RM_API int RizIsDizaRunning();
