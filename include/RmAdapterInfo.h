/* Summaries of adapter ports, of this host and of those that its ports discovered. Other formats embed them: offsets
 * and sizes stay. */
#ifndef RM_ADAPTER_INFO_H
#define RM_ADAPTER_INFO_H

#include "RmTypes.h"

/* adapterType: the type code in bits 0 to 23 and these flags. */
#define ADAPTER_TYPE_CODE 0x00FFFFFFu
#define ADAPTER_TYPE_TARGET_MODE 0x20000000u
#define ADAPTER_TYPE_LOCAL 0x80000000u

enum RM_FunctionFlag {
    FUNCTION_FCOE_CHIP = 0x1,
    FUNCTION_CNA = 0x2,
    FUNCTION_ISCSI = 0x4,
    FUNCTION_NIC = 0x8,
    FUNCTION_FCOE = 0x10,
    FUNCTION_OEM_VARIANT = 0x20,
    FUNCTION_EXTENDED_ATTRIBUTES = 0x40,
    FUNCTION_FC_SLI4 = 0x80,
    FUNCTION_IN_VIRTUAL_MACHINE = 0x100,
    FUNCTION_HAS_ADAPTER_ID = 0x200,
    FUNCTION_ROCE = 0x400,
    FUNCTION_NVME = 0x800,
    FUNCTION_FC_SLI4_G7 = 0x1000
};

#define HBA_INFO_FIELDS    \
    HBA_NAME wwpn;         \
    HBA_NAME wwnn;         \
    HBA_NAME fabricName;   \
    uint32_t adapterType;  \
    char hostName[32];     \
    char manufacturer[32]; \
    char modelDescription[80];

#define HBA_INFO_V2_FIELDS                                  \
    HBA_INFO_FIELDS                                         \
    char serialNumber[60]; /* not necessarily terminated */ \
    char vpdPortNumber[8];

#define HBA_INFO_V3_FIELDS                      \
    HBA_INFO_V2_FIELDS                          \
    uint16_t physicalPort;                      \
    uint16_t pciFunction; /* 0xFFFF: unknown */ \
    uint32_t functionFlags;

typedef struct HBA_info {
    HBA_INFO_FIELDS
} HBA_info;

typedef struct HBA_info_v2 {
    HBA_INFO_V2_FIELDS
} HBA_info_v2;

typedef struct HBA_info_v3 {
    HBA_INFO_V3_FIELDS
} HBA_info_v3;

typedef struct HBA_info_v4 {
    HBA_INFO_V3_FIELDS
    uint16_t pciBus; /* 0xFFFF: unknown */
    char adapterId[32];
    uint16_t reserved;
} HBA_info_v4;

static_assert(sizeof(HBA_info) == 172 && sizeof(HBA_info_v2) == 240, "embedded in other formats");
static_assert(sizeof(HBA_info_v3) == 248 && sizeof(HBA_info_v4) == 284, "embedded in other formats");

/* A local port that a caller asks about. */
typedef struct RM_LocalPort {
    uint32_t word0;
    uint32_t adapterIndex; /* versions 1 and 2 of a call: HBA API index; 3 and 4: board number */
    uint32_t word2;        /* not 0 */
    uint32_t word3;
    uint32_t discoveredPorts; /* out */
    uint8_t portState;        /* out; the word that begins here is 0xEE00ppss for an overheated port */
    uint8_t physicalState;    /* out, converged functions only */
    uint8_t reserved;         /* out: 0 */
    uint8_t overheated;       /* out: PORT_OVERHEATED or 0 */
    uint8_t reserved2[8];
} RM_LocalPort;

#define PORT_OVERHEATED 0xEE /* the adapter stopped, it is too hot */

static_assert(sizeof(RM_LocalPort) == 32 && offsetof(RM_LocalPort, portState) == 20, "a caller's format");

/* A port that a local adapter discovered. */
typedef struct RM_DiscoveredPort {
    uint32_t word0;
    uint32_t adapterIndex;
    uint32_t word2; /* not 0 */
    uint32_t portIndex;
} RM_DiscoveredPort;

#endif
