// Reads data that the HBA API does not return, for example the firmware versions of a port, additional counters, and
// the state of the link.
#pragma once

#include <string>

#include "RmAttributes.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"
#include "rmapi/adapters/commands/SliConfig.h"

constexpr bool isSli4FcType(uint32_t functionType)
{
    return functionType == FUNCTION_TYPE_FC_SLI4 || functionType == FUNCTION_TYPE_FC_ZEVUDE;
}

// Data of an SLI-3 adapter. The last members say which of the other members could be read.
struct AddlHbaAttributes {
    uint32_t deviceId;
    char smFirmwareText[32];  // the name of the program that the adapter is running
    char sli1Revision[32];
    char sli2Revision[32];
    char sli3Revision[32];
    uint8_t ieeeAddress[8];
    int32_t bootBiosState;  // 0 disabled, 1 enabled, 2 no boot BIOS
    char bootBiosVersion[64];
    char opFirmwareRevision[64];
    char kernelRevision[64];
    bool hasRevisions;  // false if the names and the revisions of the programs could not be read
    bool hasIeeeAddress;
    bool hasBootBios;  // false if the state and the version of the boot BIOS could not be read
};

// Data of an SLI-4 adapter. Such an adapter has two processors, "sp" and "ulp", each with its own firmware.
struct AddlHbaAttributesSLI4 {
    char spRevisionText[32];
    char spName[32];
    char ulpRevisionText[32];
    char ulpName[32];
    uint8_t ieeeAddress[8];
    char flashFwVersion[32];
    char activeFwVersion[32];
    int32_t secureFwState;     // -1 not supported, 0 disabled, 1 enabled, 2 could not be read
    bool hasRevisions;         // names and revisions of the firmware of both processors could be read
    bool hasFirmwareVersions;  // flashFwVersion and activeFwVersion could be read
};

struct AddlHbaStatistics {
    uint32_t exchangesOriginated;
    uint32_t exchangesResponded;
    uint32_t sequencesSent;
    uint32_t sequencesReceived;
    uint32_t reserved[4];
    uint32_t linkTransitions;
    uint16_t activeRpis;
    uint16_t activeXris;
    uint32_t pBsyReceived;
    uint32_t fBsyReceived;
    uint32_t primitiveSeqTimeouts;
    uint32_t elasticBufOverruns;
    uint32_t arbitrationTimeouts;
    // The meaning of these two counters is not known. The reply of the adapter contains them at the offsets 84 and 88.
    uint32_t linkStatusCount84;
    uint32_t linkStatusCount88;

    // These members say which counters could be read.
    bool hasCounters;         // exchanges, sequences, active RPIs and XRIs, P_BSY and F_BSY
    bool hasLinkCounters;     // timeouts, overruns, and the two unknown counters
    bool hasLinkTransitions;  // linkTransitions
};

// These functions acquire the semaphore of the port, and fill a record. They return RM_STATUS_ERROR_INVALID_HANDLE if
// the port is not local, and RM_STATUS_ERROR_HBA_BUSY if it is in use. Data that cannot be read remain empty. The
// handle appears only in traces.
RM_STATUS getAddlHbaAttributes(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaAttributes* record, const void* unused);
RM_STATUS getAddlHbaAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaAttributesSLI4* record,
                                   const void* unused, int functionType);
// Reads whether the host can boot from the port (*bootState: 1 or 0). Also fills the record, unless it is null. Returns
// the status of the first command that fails.
RM_STATUS getBootAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, ControllerBootAttributes* record,
                                uint8_t* bootState);
// If semaphoreHeld is 1, the caller already holds the semaphore of the port.
RM_STATUS getAddlHbaStatistics(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaStatistics* record, int semaphoreHeld);
// Reads the registers that count the errors of the forward error correction (FEC), and does not reset them. Acquires
// the semaphore of the port.
RM_STATUS RizGetFECRegisters(HBA_NAME port, uint8_t registers[144]);
// Acquires the semaphore of the port, and sets its counters to 0. Returns RM_STATUS_ERROR_INVALID_HANDLE if the port is
// not local.
RM_API RM_STATUS CRM_ResetPortStatistics(HBA_NAME port);

// ---- Kinds of ports

enum class PortKind { Fc, Fcoe, Nic, Iscsi };
// Returns true for ports that the HBA API does not list. The data of these ports come from rmapi/cna/model.
constexpr bool isNicOrIscsi(PortKind kind)
{
    return kind == PortKind::Nic || kind == PortKind::Iscsi;
}
// Finds the kind of a port from its capabilities, and refreshes a group of attributes (CnaAttributeGroup) of a
// converged function. After a failure, returns the first status, and derives the kind from the other capabilities.
RM_STATUS readPortKindAndRefreshAttributes(const HBA_NAME& port, uint32_t group, PortKind& kind);
// Reads the version of the driver. Returns RM_STATUS_ERROR_NOT_FOUND for an unknown port, RM_STATUS_ERROR_HBA_BUSY if
// the semaphore of the port cannot be acquired, or the status of the HBA API.
RM_STATUS readDriverVersion(const HBA_NAME& port, std::string& version);

// ---- State of the link

// Only readPortAttributes() acquires the semaphore of the port. The other functions do not need it.

// Reads the state of the link (KDL_LINK_*). Returns RM_STATUS_ERROR if it cannot be read.
RM_API RM_STATUS CRM_GetLinkInfo(int board, uint8_t* linkState);
// Reads the setting that keeps the link down after a restart. Returns RM_STATUS_ERROR_NOT_SUPPORTED if the port does
// not have this setting.
RM_API RM_STATUS CRM_GetPersistLinkDownCfg(int board, uint8_t* staysDown);
// Converts a result of the driver library for reading or changing the setting that keeps the link down after a restart.
// Returns otherStatus if there is no special status for the result.
RM_STATUS convertKdlResultOfLinkSetting(int kdlStatus, RM_STATUS otherStatus);

// Replaces the state from the HBA API by a value of RM_PortStateValue if the port is configured to stay down after a
// restart. The state is valid even if the function returns an error.
RM_STATUS updateFCPortState(HBA_NAME port, uint32_t* state);
constexpr bool isOutOfService(uint32_t state)
{
    return state >= FC_PORT_ONLINE_PERSIST_DOWN && state <= FC_PORT_HELD_DOWN;
}
// Reads the port attributes of an FC port or an FCoE function from the HBA API. For an FC port, also calls
// updateFCPortState(). Returns RM_STATUS_ERROR_NOT_FOUND for an unknown port, RM_STATUS_ERROR_HBA_BUSY if it is in use,
// or the status of the HBA API. The handle is already closed, and only for traces.
RM_STATUS readPortAttributes(const HBA_NAME& port, PortKind kind, HBA_HANDLE& handle, HBA_PORTATTRIBUTES& attributes);
