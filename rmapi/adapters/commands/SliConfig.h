// Configuration commands of SLI-4 adapters. Each command has a subsystem and an opcode, and is sent inside the mailbox
// command MBX_SLI_CONFIG. These functions do not acquire the semaphore of the port.
#pragma once

#include "RmDiag.h"
#include "RmTypes.h"

struct ControllerBootAttributes {
    uint8_t reserved[352];
    char universalVersion[32];
    char x86BiosVersion[32];
    char efiVersion[32];
    char fcodeVersion[32];
    char iplFileName[16];
};
static_assert(sizeof(ControllerBootAttributes) == 496);

enum SliFeature : uint32_t {
    SLI_FEATURE_FEC = 6,
    SLI_FEATURE_FORCED_LINK_SPEED = 19,
    SLI_FEATURE_OEM_INDICATOR = 20,
    SLI_FEATURE_FA_PWWN = 21,
    SLI_FEATURE_EFI_BOOT = 24,
    SLI_FEATURE_NVME_BOOT = 29,
    SLI_FEATURE_TOPOLOGY = 32,
};

// An entry in the profile of a port, in the format of the adapter. Some entries contain settings of a PCI function,
// such as the visibility of the expansion ROM.
struct ProfileDescriptor {
    uint8_t bytes[72];
};

// Settings of a port's transceiver interface (PHY): values[0] is the type of the transceiver, values[1] the type of the
// interface, and values[3] the speed. The meaning of the other values is not known.
struct PhyConfig {
    uint32_t values[7];
};

// Converts the outcome of a configuration command to a status code.
//
// Unless their comment says otherwise, the functions below return such a status, and write their outputs only after a
// success. Functions marked "needs the extended mailbox" return RM_STATUS_ERROR_NOT_SUPPORTED if the driver does not
// support longer mailboxes.
RM_STATUS SC_ProcessSliConfigResponseStatus(int kdlStatus, uint32_t mailboxStatus, uint32_t responseStatus,
                                            uint32_t additionalStatus);

// ---- Booting
RM_STATUS SC_PerformCommonGetBootConfig(int board, uint8_t* setting);
RM_STATUS SC_PerformCommonSetBootConfig(int board, uint32_t setting);  // only the low byte is used
// Fills the record: the versions of the boot code, and the name of the IPL file. Needs the extended mailbox.
RM_STATUS SC_PerformCommonGetCntlAddlAttributes(int board, ControllerBootAttributes* record);

// ---- Identity of an adapter
RM_API RM_STATUS SLI_CFG_GetFlashPart(int board, uint32_t* id);  // needs the extended mailbox
RM_STATUS SC_GetOEMIndicator(int board, bool& isSet);
RM_API int SLI_CFG_GetOEMIndicator(int board);  // returns 1 or 0; also 0 if the indicator cannot be read
RM_API int SLI_CFG_GetPortNumber(int board);    // returns the number of the physical port, or -1 after a failure
// Reads one character for each port of the adapter, or for each link if linkType is not 0. The names are zeros after a
// failure. Returns RM_STATUS_ERROR if the driver does not support longer mailboxes.
RM_API RM_STATUS SLI_CFG_GetPortName(int board, uint8_t names[4], int linkType);
RM_API RM_STATUS SC_GetPhyConfig(int board, PhyConfig* config);

// ---- Vital product data (VPD)
//
// These two functions need the extended mailbox. They return RM_STATUS_ERROR_SMALL_BUFFER if the capacity is less than
// 1024 bytes, or if the data are longer than that.
RM_API RM_STATUS SC_GetVPD_V0(int board, uint8_t* data, uint32_t capacity, uint32_t* length);
RM_API RM_STATUS SC_GetVPD_V1(int board, uint8_t function, uint8_t* data, uint32_t capacity, uint32_t* length);
// Reads the whole EEPROM of the field-replaceable unit: 1536 bytes. "length" is the size of the buffer, and after the
// call the number of bytes read. Returns RM_STATUS_ERROR_NOT_SUPPORTED if the adapter refuses the command.
RM_STATUS SC_GetFRUVPD(int board, uint8_t* data, uint32_t* length);

// ---- Features. Each feature has a number (SliFeature) and its own parameters. "length" is their size in bytes.
RM_STATUS SC_CommonSetFeature(int board, uint32_t feature, uint32_t length, const void* parameters);
RM_STATUS SC_CommonSetFeatureNvmeBootDevice(int board, uint32_t feature, uint32_t length, const void* parameters);

// ---- Profile
//
// Reads the descriptors of a port. "count" is the capacity of the list, and receives the number of descriptors that the
// port has. Returns RM_STATUS_ERROR_MORE_DATA if the list is too small. The meaning of first, second and third is not
// known.
RM_STATUS SC_CommonGetProfileConfig_V0(int board, uint8_t first, uint8_t second, uint8_t third,
                                       ProfileDescriptor* descriptors, uint32_t* count);
// Writes one or two descriptors. Returns RM_STATUS_ERROR_NOT_SUPPORTED for more.
// Ignores the parameters first and second.
RM_STATUS SC_CommonSetProfileConfig_V0(int board, uint8_t first, uint8_t second, const ProfileDescriptor* descriptors,
                                       uint32_t count);
// Reads whether the host can see the expansion ROM of the port, and whether this setting is fixed. If the port has no
// such setting, returns RM_STATUS_OK and does not write the outputs.
RM_API RM_STATUS SC_GetXROMPresentation(int board, uint8_t* enabled, uint8_t* fixed);
// Makes the expansion ROM visible to the host, or hides it. Returns RM_STATUS_ERROR if the PCI function does not belong
// to this port, and RM_STATUS_ERROR_NOT_SUPPORTED if the setting is fixed.
RM_STATUS SC_SetXROMPresentation(int board, uint32_t pciFunction, int enable);

// ---- The link
//
// Reads 144 bytes of error registers. If "clear" is not 0, the registers are reset after they have been read.
RM_STATUS SC_CommonGetFECErrRegs(int board, uint8_t* registers, int clear);
// Enters or leaves the diagnostic state of the link. The states are LinkDiagnosticState::ENTER and LEAVE (Guards.h).
RM_STATUS SC_Perform_FcoeSetLinkDiagState(int board, uint8_t state);
// Controls the D_Port test, which tests the link between a port and its switch. "Dynamic D_Port" is a setting of the
// port.
// - DPORT_MODE_SET_DYNAMIC changes this setting to the value of "dynamic": 1 or 0.
// - DPORT_MODE_TEST starts or stops the test: "enable" is DPORT_START or DPORT_STOP.
// - DPORT_MODE_QUERY reads this setting into "dynamic". "valid" is 0 if the setting is unknown.
//
// Pointers that a mode does not use may be null.
enum { DPORT_MODE_SET_DYNAMIC = 1, DPORT_MODE_TEST = 2, DPORT_MODE_QUERY = 3 };
enum { DPORT_START = 0, DPORT_STOP = 1 };
RM_STATUS SC_Perform_FcoeSetDPortMode(int board, int mode, int enable, uint8_t* valid, uint8_t* dynamic);
// Reads the results of the D_Port test. Does not write results->results, the state of the diagnostic test: the caller
// must set this member. Returns RM_STATUS_ERROR_TEST_RUNNING while the test is running.
RM_STATUS SC_Perform_FcoeGetDPortResults(int board, _RM_DIAG_RESULTS_DPORT* results);
// Sets the trunk mode of a port. Returns RM_STATUS_ERROR_TRUNKING_SAME_MODE if the port already has this mode.
RM_STATUS SC_Perform_FCSetTrunkMode(int board, int mode);

// Returns RM_STATUS_OK if the adapter can store the parameters of an NVMe boot device.
RM_API RM_STATUS CRM_QueryNVMeBootParamSupport(int board);
