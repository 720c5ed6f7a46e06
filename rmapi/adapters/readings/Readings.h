// What a port tells beyond the HBA API.
#pragma once

#include <string>

#include "RmAttributes.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"
#include "rmapi/adapters/commands/SliConfig.h"

constexpr bool isSli4FcType(uint32_t functionType)
{
    return functionType == FUNCTION_TYPE_FC_SLI4 || functionType == FUNCTION_TYPE_FC_ZEVUDE;
}

// What the firmware tells beyond the HBA API.
struct AddlHbaAttributes {
    uint32_t deviceId;
    char smFirmwareText[32];
    char sli1Revision[32];
    char sli2Revision[32];
    char sli3Revision[32];
    uint8_t ieeeAddress[8];
    int32_t bootBiosState;  // 0 disabled, 1 enabled, 2 not present
    char bootBiosVersion[64];
    char opFirmwareRevision[64];
    char kernelRevision[64];
    bool hasRevisions;  // these tell what could be read: program and revisions, address, boot BIOS
    bool hasIeeeAddress;
    bool hasBootBios;
};

struct AddlHbaAttributesSLI4 {
    char spRevisionText[32];
    char spName[32];
    char ulpRevisionText[32];
    char ulpName[32];
    uint8_t ieeeAddress[8];
    char flashFwVersion[32];
    char activeFwVersion[32];
    int32_t secureFwState;     // -1 not supported, 0 disabled, 1 enabled, 2 unreadable
    bool hasRevisions;         // of the two processors
    bool hasFirmwareVersions;  // in flash and active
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
    uint32_t linkStatusCount84;
    uint32_t linkStatusCount88;
    bool hasCounters;  // these tell what could be read: up to F_BSY, those of the link, its transitions
    bool hasLinkCounters;
    bool hasLinkTransitions;
};

// Readers of what the HBA API does not tell. 3: the port has no board here, 64: busy. The handle is only named in
// traces. What cannot be read stays empty, and its flag false.
RM_STATUS getAddlHbaAttributes(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaAttributes* record, const void* unused);
RM_STATUS getAddlHbaAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaAttributesSLI4* record,
                                   const void* unused, int functionType);
// Also a status of the command that failed. Without a record only the state is read: 1 when the port boots.
RM_STATUS getBootAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, ControllerBootAttributes* record,
                                uint8_t* bootState);
// semaphoreHeld: 1 when the caller holds the port's semaphore.
RM_STATUS getAddlHbaStatistics(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaStatistics* record, int semaphoreHeld);
// As SC_CommonGetFECErrRegs (SliConfig.h), with the port's semaphore.
RM_STATUS RizGetFECRegisters(HBA_NAME port, uint8_t registers[144]);
// Sets the port's counters back; takes its semaphore. 3: the port is not here.
RM_API RM_STATUS CRM_ResetPortStatistics(HBA_NAME port);

// ---- Kinds of ports

enum class PortKind { Fc, Fcoe, Nic, Iscsi };
// Functions that the HBA API does not know: all that is told of them comes from the model of converged adapters.
constexpr bool isNicOrIscsi(PortKind kind)
{
    return kind == PortKind::Nic || kind == PortKind::Iscsi;
}
// Lets the model refresh a group of attributes (CnaAttributeGroup) when it is a converged function. Returns the status
// of the first question that failed; the kind then is what the others tell.
RM_STATUS readPortKindAndRefresh(const HBA_NAME& port, uint32_t group, PortKind& kind);
// Every adapter has one, and it costs it no command. 0, 72, 64 or the HBA API's status.
RM_STATUS readDriverVersion(const HBA_NAME& port, std::string& version);

// ---- State of the link

// These two take no semaphore. The state is one of KDL_LINK_*; 1: it cannot be read.
RM_API RM_STATUS CRM_GetLinkInfo(int board, uint8_t* linkState);
// Whether the link is to stay down after a restart. 2: the port knows no such setting.
RM_API RM_STATUS CRM_GetPersistLinkDownCfg(int board, uint8_t* held);
// What the driver library answers about that setting; the second argument for what has no status of its own.
RM_STATUS convertSettingStatus(int kdlStatus, RM_STATUS otherwise);

// Turns a state of the HBA API into one of RM_PortStateValue where it applies. Whatever it returns, the state is good.
// Takes no semaphore.
RM_STATUS updateFCPortState(HBA_NAME port, uint32_t* state);
constexpr bool isOutOfService(uint32_t state)
{
    return state >= FC_PORT_ONLINE_PERSIST_DOWN && state <= FC_PORT_HELD_DOWN;
}
// What the HBA API tells of an FC port or an FCoE function, with that state. 0, 72, 64 or the HBA API's status.
RM_STATUS readPortAttributes(const HBA_NAME& port, PortKind kind, HBA_HANDLE& handle, HBA_PORTATTRIBUTES& attributes);
