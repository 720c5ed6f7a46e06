// A converged controller as a whole, by the tag of its top node.
#pragma once

#include "rmapi/cna/mal/MalRows.h"

struct MAL_ControllerProperties {
    int32_t MaxSupportedController;
    char ControllerType[256];
    char PortControllerName[256];
    char ProtocolSupported[256];
    int32_t FATDataValid;  // MalState
    uint32_t PersonalityManagementWord;
    int32_t BandcoreOnDieTemperature;
    char Manufacturer[32];
    char ModelNumber[32];
    char Description[64];
    char SerialNumber[64];
    char Capabilities[128];
    char ActiveFirmwareVersion[32];
    char FirmwareVersionOnFlash[32];
    char BIOSVersion[32];
    char BootCodeVersion[32];
    char FirmwareStatus[256];
    char ControllerStatus[256];
    char DovoveSerialNumber[256];
    char OEMSerialNumber[256];
    char IPLFileName[32];
    char NCSIVersion[32];
    char FCoEUniversalVersion[32];
    char FCoEx86BIOSVersion[32];
    char FCoEEFIVersion[32];
    char FCoEFCODEVersion[32];
    char UEFIBIOSVersion[32];
    char UEFINICVersion[32];
    char UEFIFCODEVersion[32];
    char UEFISCSIVersion[32];
    char PCIExpressLinkSpeed[32];
    char PCIExpressBusWidth[32];
    char PHYConfigurationId[32];
    char PHYFirmwareVersion[32];
    char FFVName[36];
    char PXEBIOSVersion[28];
};

struct MAL_EventLogEntry {
    int32_t SequenceNumber;
    int32_t TimeStamp;
    char Severity[256];
    char Description[256];
    int32_t ErrorCode;
};

// Statuses of this layer alone.
constexpr RM_STATUS MAL_NO_UPGRADE_STATUS = 55;
constexpr RM_STATUS MAL_NO_FAT_DATA = 600;

RM_API int MAL_isControllerAlive(int32_t controller);  // also when nothing is known of it
// 0 or 64: what cannot be read is "Not Available", 0 or unknown.
RM_API RM_STATUS MAL_GetBCProperties(int32_t controller, MAL_ControllerProperties* properties);

RM_API RM_STATUS MAL_GetEventLogEntry(int32_t controller, uint32_t index, MAL_EventLogEntry* entry);  // 0 refreshes
RM_API RM_STATUS MAL_ClearEventLog(int32_t controller);

// Data for the analysis of failures; the service writes the file.
RM_API RM_STATUS MAL_GetFatData(int32_t controller, const char* path);
RM_API RM_STATUS MAL_ClearFatData(int32_t controller);

// These run on whichever node offers the action. The first two give the service's last code.
RM_API RM_STATUS MAL_UpgradeFlash(int32_t node, const char* path);
RM_API RM_STATUS MAL_ResetFactoryDefaults(int32_t node);
RM_API RM_STATUS MAL_EraseConfiguration(int32_t node);
// marker: 0 for an empty first slot, 0xFF for an absent one. 247: erased at the next reboot.
RM_API RM_STATUS MAL_EraseConfig(int32_t node, const char* action, uint8_t marker);

// A command for the firmware's own command line; both texts go to the service. A failure is its own status.
RM_API RM_STATUS MAL_Run_FwCli(int32_t controller, const char* command, const char* output);

RM_API RM_STATUS MAL_SetDizaDebugLevel(uint32_t level);
