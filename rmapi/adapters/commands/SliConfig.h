// SLI-4 configuration commands: mailbox command 0x9B with a subsystem and an opcode. They take no semaphore.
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

// A profile descriptor as the adapter exchanges it.
struct ProfileDescriptor {
    uint8_t bytes[72];
};

// PHY details in the order in which callers know them.
struct PhyConfig {
    uint32_t values[7];
};

// The one mapping from the outcomes of a command to a status. Unless a comment says more, a function below returns 0 or
// what this gives for its command, writes its outputs only with 0, and answers 4 for a missing pointer.
RM_STATUS SC_ProcessSliConfigResponseStatus(int kdlStatus, uint32_t mailboxStatus, uint32_t responseStatus,
                                            uint32_t additionalStatus);

// ---- booting
RM_STATUS SC_PerformCommonGetBootConfig(int board, uint8_t* setting);
RM_STATUS SC_PerformCommonSetBootConfig(int board, uint32_t setting);  // its low byte
// Fills the texts of the record. 2: the driver lacks the extended mailbox.
RM_STATUS SC_PerformCommonGetCntlAddlAttributes(int board, ControllerBootAttributes* record);

// ---- what an adapter is
RM_API RM_STATUS SLI_CFG_GetFlashPart(int board, uint32_t* id);  // 2: the driver lacks the extended mailbox
RM_STATUS SC_GetOEMIndicator(int board, bool& isSet);
RM_API int SLI_CFG_GetOEMIndicator(int board);  // 1 or 0; 0 also when it cannot be read
RM_API int SLI_CFG_GetPortNumber(int board);    // the physical port; -1: cannot be read
// One character for each port of the adapter, or with a set linkType for each of its links; zeros after a failure. 1:
// the driver lacks the extended mailbox.
RM_API RM_STATUS SLI_CFG_GetPortName(int board, uint8_t names[4], int linkType);
RM_API RM_STATUS SC_GetPhyConfig(int board, PhyConfig* config);

// ---- vital product data. 29: the capacity is below 1024, or the adapter has more than that. 2: the driver lacks
// the extended mailbox.
RM_API RM_STATUS SC_GetVPD_V0(int board, uint8_t* data, uint32_t capacity, uint32_t* length);
RM_API RM_STATUS SC_GetVPD_V1(int board, uint8_t function, uint8_t* data, uint32_t capacity, uint32_t* length);
// The EEPROM of the unit, 1536 bytes. length: the room, then what was read. 191: too little room, 2: not supported.
RM_STATUS SC_GetFRUVPD(int board, uint8_t* data, uint32_t* length);

// ---- features: each has a number and parameters of its own (length in bytes)
RM_STATUS SC_CommonSetFeature(int board, uint32_t feature, uint32_t length, const void* parameters);
RM_STATUS SC_CommonSetFeatureNvmeBootDevice(int board, uint32_t feature, uint32_t length, const void* parameters);

// ---- profile
// count: the room, then how many the port has. 7: not all of them came.
RM_STATUS SC_CommonGetProfileConfig_V0(int board, uint8_t first, uint8_t second, uint8_t third,
                                       ProfileDescriptor* descriptors, uint32_t* count);
// At most 2 descriptors (else 2). The two selectors are not sent.
RM_STATUS SC_CommonSetProfileConfig_V0(int board, uint8_t first, uint8_t second, const ProfileDescriptor* descriptors,
                                       uint32_t count);
// Whether the expansion ROM is presented to the host, and whether that is fixed. 109: neither on nor off. A port that
// has no such setting gives 0 and leaves both outputs.
RM_API RM_STATUS SC_GetXROMPresentation(int board, uint8_t* enabled, uint8_t* fixed);
// 1: not this port's PCI function, 2: fixed.
RM_STATUS SC_SetXROMPresentation(int board, uint32_t pciFunction, int enable);

// ---- the link
// The registers are 144 bytes; clear resets them after they were read.
RM_STATUS SC_CommonGetFECErrRegs(int board, uint8_t* registers, int clear);
RM_STATUS SC_Perform_FcoeSetLinkDiagState(int board, uint8_t state);  // 5 enters the diagnostic state, 4 leaves it
// The test needs neither pointer; for it enable is DPORT_START or DPORT_STOP. Setting needs only the second. A query
// reads whether the dynamic setting is valid and set: 0 and 0 after a failure.
enum { DPORT_MODE_SET_DYNAMIC = 1, DPORT_MODE_TEST = 2, DPORT_MODE_QUERY = 3 };
enum { DPORT_START = 0, DPORT_STOP = 1 };
RM_STATUS SC_Perform_FcoeSetDPortMode(int board, int mode, int enable, uint8_t* valid, uint8_t* dynamic);
// Leaves the first 48 bytes of the record. 60: the test runs.
RM_STATUS SC_Perform_FcoeGetDPortResults(int board, _RM_DIAG_RESULTS_DPORT* results);
RM_STATUS SC_Perform_FCSetTrunkMode(int board, int mode);  // 870: it is set already

// 0 when the adapter has room for the parameters of an NVMe boot device.
RM_API RM_STATUS CRM_QueryNVMeBootParamSupport(int board);
