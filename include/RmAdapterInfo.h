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

/* ---- Adapter ports of this host ---- */

RM_API RM_STATUS RM_IsLocalHBA(HBA_NAME port, uint32_t* local);
RM_API RM_STATUS RM_IsDovovePort(const uint8_t port[8]);                           /* 0: it is one of the maker's */
RM_API RM_STATUS RM_IsDovoveNodeName(HBA_NAME host, HBA_NAME node);                /* 0: it is one; else 190 */
RM_API RM_STATUS RM_GetBoardNumber(HBA_NAME host, HBA_NAME port, uint32_t* board); /* 2: no port of this host */
RM_API uint32_t RM_GetNumberOfLocalAdapters(void);                                 /* that the HBA API knows */
/* Their board numbers. 7 when the room is too small. The count may exceed the numbers that were written. */
RM_API RM_STATUS RM_GetAllLocalHBAInstances(uint32_t* count, uint32_t* boards);
/* Summaries of local ports. 192: there is no such port. An adapter that stopped because it is too hot is described,
 * too, and marked in port. */
RM_API RM_STATUS RM_GetLocalHBAInfo(RM_LocalPort* port, HBA_info* info);
RM_API RM_STATUS RM_GetLocalHBAInfoV2(RM_LocalPort* port, HBA_info_v2* info);
RM_API RM_STATUS RM_GetLocalHBAInfoV3(RM_LocalPort* port, HBA_info_v3* info);
RM_API RM_STATUS RM_GetLocalHBAInfoV4(RM_LocalPort* port, HBA_info_v4* info);
/* The same from the HBA API and the product data alone. 190: it is none of the maker's. */
RM_API RM_STATUS RM_GetLocalAdapterInfo(RM_LocalPort* port, HBA_info* info);
/* Summaries of adapter ports that a local port sees. 190: it is none of the maker's, or a virtual one; 2: it belongs to
 * another host, which alone can describe it. */
RM_API RM_STATUS RM_GetDiscoveredAdapterInfo(const RM_DiscoveredPort* port, HBA_info* info);
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV2(const RM_DiscoveredPort* port, HBA_info_v2* info);
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV3(const RM_DiscoveredPort* port, HBA_info_v3* info);
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV4(const RM_DiscoveredPort* port, HBA_info_v4* info);
RM_API RM_STATUS RM_GetDiscoveredPortInfo(const RM_DiscoveredPort* port, void* attributes); /* HBA_PORTATTRIBUTES */
RM_API RM_STATUS RM_GetAllDiscoveredPortsInfo(void* unused, uint32_t* count);               /* always none */
RM_API RM_STATUS RM_CloseAdapter(void);                                                     /* does nothing */

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_GetBoardNumber(HBA_NAME port, uint32_t* board);

#endif
