// SLI-4 configuration commands: mailbox command 0x9B with a subsystem and an opcode. They take no semaphore.
#pragma once

#include "RmDiag.h"
#include "rmapi/adapters/AttributeBlocks.h"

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

// The one mapping from the outcomes of a command to a status.
RM_STATUS SC_ProcessSliConfigResponseStatus(int kdlStatus, uint32_t mailboxStatus, uint32_t responseStatus,
                                            uint32_t additionalStatus);

RM_STATUS SC_PerformCommonGetBootConfig(int board, uint8_t* setting);
RM_STATUS SC_PerformCommonSetBootConfig(int board, uint32_t setting);
RM_STATUS SC_PerformCommonGetCntlAddlAttributes(int board, ControllerBootAttributes* record);
RM_STATUS SLI_CFG_GetFlashPart(int board, uint32_t* id);
RM_STATUS SC_CommonGetFECErrRegs(int board, uint8_t* registers, int clear);
RM_STATUS SC_CommonGetProfileConfig_V0(int board, uint8_t first, uint8_t second, uint8_t third,
                                       ProfileDescriptor* descriptors, uint32_t* count);
RM_STATUS SC_CommonSetProfileConfig_V0(int board, uint8_t first, uint8_t second, const ProfileDescriptor* descriptors,
                                       uint32_t count);
RM_STATUS SC_GetXROMPresentation(int board, uint8_t* enabled, uint8_t* fixed);
RM_STATUS SC_SetXROMPresentation(int board, uint32_t pciFunction, int enable);
RM_STATUS SC_GetVPD_V0(int board, uint8_t* data, uint32_t capacity, uint32_t* length);
RM_STATUS SC_GetVPD_V1(int board, uint8_t function, uint8_t* data, uint32_t capacity, uint32_t* length);
RM_STATUS SC_GetPhyConfig(int board, PhyConfig* config);
RM_STATUS SC_CommonSetFeature(int board, uint32_t feature, uint32_t length, const void* parameters);
RM_STATUS SC_CommonSetFeatureNvmeBootDevice(int board, uint32_t feature, uint32_t length, const void* parameters);
RM_STATUS SC_GetFRUVPD(int board, uint8_t* data, uint32_t* length);
int SLI_CFG_GetOEMIndicator(int board);
int SLI_CFG_GetPortNumber(int board);  // -1: none
RM_STATUS SLI_CFG_GetPortName(int board, uint8_t names[4], int linkType);
RM_STATUS SC_Perform_FcoeSetLinkDiagState(int board, uint8_t state);
RM_STATUS SC_Perform_FcoeSetDPortMode(int board, int mode, int enable, uint8_t* valid, uint8_t* dynamic);
RM_STATUS SC_Perform_FcoeGetDPortResults(int board, _RM_DIAG_RESULTS_DPORT* results);
RM_STATUS SC_Perform_FCSetTrunkMode(int board, int mode);
