// Reads and changes a converged controller. `controller` is the tag of its node, as MAL_EnumerateBandcores() lists it.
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

// These status codes are not in RmTypes.h, because only one function returns each of them.
constexpr RM_STATUS MAL_NO_UPGRADE_STATUS = 55;  // MAL_UpgradeFlash(): success, but the result code cannot be read
constexpr RM_STATUS MAL_NO_FAT_DATA = 600;       // MAL_GetFatData(): the controller has no data about failures

// Returns 0 if the service reports that the controller is dead, and 1 otherwise, even if its state cannot be read.
RM_API int MAL_isControllerAlive(int32_t controller);
// Reads the properties of a controller. Fails only if the controller is busy (RM_STATUS_ERROR_HBA_BUSY). Properties
// that cannot be read are 0, an empty text or "Not Available". But those of a missing node "OEM" keep their values.
RM_API RM_STATUS MAL_GetBCProperties(int32_t controller, MAL_ControllerProperties* properties);

// Reads one entry of the event log. For index 0, the service first reads the log from the controller again.
RM_API RM_STATUS MAL_GetEventLogEntry(int32_t controller, uint32_t index, MAL_EventLogEntry* entry);
RM_API RM_STATUS MAL_ClearEventLog(int32_t controller);

// The service writes the controller's data about failures to a file. Returns MAL_NO_FAT_DATA if the controller has no
// such data.
RM_API RM_STATUS MAL_GetFatData(int32_t controller, const char* path);
RM_API RM_STATUS MAL_ClearFatData(int32_t controller);

// Writes firmware from a file to the flash. Returns the code that the service records, which is 0 for success. If this
// code cannot be read, returns MAL_NO_UPGRADE_STATUS after a successful action, and MAL_NO_CODE after a failed one.
RM_API RM_STATUS MAL_UpgradeFlash(int32_t node, const char* path);
// If the reset fails, returns the code that the service has recorded, or the status of the action if there is no code.
RM_API RM_STATUS MAL_ResetFactoryDefaults(int32_t node);
RM_API RM_STATUS MAL_EraseConfiguration(int32_t node);
// Erases the configuration of a function, a port or a controller. Each kind of node has its own `action`. `marker` is 0
// if the action needs an empty parameter, and otherwise 0xFF. Returns RM_STATUS_ERROR_REBOOT_REQUIRED if the
// configuration will be erased at the next reboot.
RM_API RM_STATUS MAL_EraseConfig(int32_t node, const char* action, uint8_t marker);

// Runs a command of the firmware, and writes its result to the file `output`. Returns RM_STATUS_ERROR_INVALID_ARG if a
// text is empty or null, and otherwise the service's own status.
RM_API RM_STATUS MAL_Run_FwCli(int32_t controller, const char* command, const char* output);

RM_API RM_STATUS MAL_SetDizaDebugLevel(uint32_t level);
