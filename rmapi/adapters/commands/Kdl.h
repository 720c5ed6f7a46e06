/* libkdl, the driver library: management software uses it to send commands to the adapters of this host.
 *
 * The library identifies each port by its board number, which is the position in the list of InitDiagEnv. Only root
 * can see boards. Unless their comment says otherwise, the functions return KDL_OK, or KDL_NOT_SUPPORTED if the port
 * or its driver does not support the call.
 *
 * The caller owns all buffers. The library does not know their sizes: it relies on the arguments and on the record
 * types. Numbers have host byte order. World-wide names begin with the most significant byte. A pointer to a length
 * contains the size of the buffer, and after the call the number of bytes returned, or the size that is needed.
 * Ignore reserved members, and everything after the returned data. */
#ifndef KDL_H
#define KDL_H

#include "RmTypes.h"

#define KDL_MAX_BOARDS 256

/* KDL_MAILBOX_FAILED and KDL_NOT_SUPPORTED are the same number. It means KDL_MAILBOX_FAILED only from a function
 * that sends a mailbox command. Then the mailbox contains the reason. */
enum {
    KDL_OK = 0,
    KDL_FAILED = 1,
    KDL_NOT_SUPPORTED = 2,
    KDL_MAILBOX_FAILED = 2,
    KDL_OVERHEATED = 3,
    KDL_MORE_DATA = 7,
};

/* ---- Boards and driver ---------------------------------------------------------------------------------------- */

/* Bits of KdlAdapter.flags. */
#define KDL_HOST_X86 0x200u        /* the byte order of the host is little-endian */
#define KDL_HOST_BIG_ENDIAN 0x100u /* the byte order of the host is big-endian */
#define KDL_BOARD_VARIANT 0x20000u /* a special model that has the same PCI ids as another model */

typedef struct KdlAdapter {
    uint8_t reserved0[28];
    uint32_t pciId; /* device id << 16 | vendor id */
    uint32_t pciBus;
    uint32_t pciSlot; /* bits 0-4 device, bits 5-7 function */
    uint8_t reserved1[3];
    uint8_t driverInstance; /* the driver's configuration file calls this port frfcN, where N is this number */
    uint32_t flags;
    uint8_t reserved2[52];
} KdlAdapter;
static_assert(sizeof(KdlAdapter) == 100, "size");
static_assert(offsetof(KdlAdapter, pciId) == 28, "offset");
static_assert(offsetof(KdlAdapter, pciBus) == 32, "offset");
static_assert(offsetof(KdlAdapter, pciSlot) == 36, "offset");
static_assert(offsetof(KdlAdapter, driverInstance) == 43, "offset");
static_assert(offsetof(KdlAdapter, flags) == 44, "offset");

/* Fills the table, and returns the number of boards. The table must have KDL_MAX_BOARDS entries. */
RM_API int InitDiagEnv(KdlAdapter* table);

/* Bits of KdlDrvInfo.features. */
#define KDL_FEATURE_DIAGNOSTICS 0x1ull
#define KDL_FEATURE_RESET 0x20ull
#define KDL_FEATURE_VOLATILE_NAMES 0x40ull
#define KDL_FEATURE_PERSIST_LINK_DOWN 0x400ull
#define KDL_FEATURE_EXTENDED_MAILBOX 0x1000ull
#define KDL_FEATURE_OAS 0x2000ull
#define KDL_FEATURE_FRAME_PRIORITY 0x4000ull
#define KDL_FEATURE_NVME 0x8000ull
#define KDL_FEATURE_BEACON_DURATION 0x10000ull
#define KDL_FEATURE_PCI_BUS_RESET 0x20000ull
#define KDL_FEATURE_CONGESTION 0x40000ull
#define KDL_FEATURE_PERSIST_TOPOLOGY 0x80000ull
#define KDL_FEATURE_LOOP_TOPOLOGY 0x100000ull

/* Versions of KdlDrvInfo. */
enum {
    KDL_DRV_INFO_NAMES = 2,    /* contains the port's name. All drivers support this version. */
    KDL_DRV_INFO_FEATURES = 4, /* contains the SLI mode and the features. The port's name may be missing. */
};

#define KDL_SLI_4 4u /* the SLI mode of newer adapters */

typedef struct KdlDrvInfo {
    uint8_t version; /* set by the caller */
    uint8_t driverType;
    uint8_t reserved0[2];
    uint8_t interfaceLevel; /* only in records below version 4 */
    uint8_t reserved3[3];
    char driverVersion[16];
    char driverName[60];
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    uint8_t reserved1[36];
    uint32_t sliMode;
    uint8_t reserved2[4];
    uint64_t features;
} KdlDrvInfo;
static_assert(sizeof(KdlDrvInfo) == 152, "size");
static_assert(offsetof(KdlDrvInfo, driverVersion) == 8, "offset");
static_assert(offsetof(KdlDrvInfo, driverName) == 24, "offset");
static_assert(offsetof(KdlDrvInfo, wwpn) == 84, "offset");
static_assert(offsetof(KdlDrvInfo, wwnn) == 92, "offset");
static_assert(offsetof(KdlDrvInfo, sliMode) == 136, "offset");
static_assert(offsetof(KdlDrvInfo, features) == 144, "offset");

RM_API int KDL_GetDrvInfo(int board, KdlDrvInfo* info);

/* Writes the version of the library as a text. The buffer needs 256 bytes. */
RM_API int KDL_GetLibVer(char* text);

#define KDL_MAX_PARAMETERS 160
/* Bits of KdlParameter.flags. */
#define KDL_PARAMETER_SHOWN 0x1    /* users can see this parameter */
#define KDL_PARAMETER_EXCLUDED 0x2 /* this board does not have the parameter */
#define KDL_PARAMETER_PER_PORT 0x4 /* applies to one port */
#define KDL_PARAMETER_GLOBAL 0x8   /* applies to all boards */

typedef struct KdlParameter {
    char name[32];
    uint32_t low;
    uint32_t high;
    uint32_t defaultValue;
    uint32_t current;
    uint16_t flags;
    uint16_t activation; /* class 0 to 3. Parameters of classes 1 and 3 can change while the driver is running. */
    char help[80];
} KdlParameter;
static_assert(sizeof(KdlParameter) == 132, "size");
static_assert(offsetof(KdlParameter, current) == 44, "offset");
static_assert(offsetof(KdlParameter, flags) == 48, "offset");
static_assert(offsetof(KdlParameter, help) == 52, "offset");

/* Reads all parameters, and returns their number, or 0 after a failure. The array must have KDL_MAX_PARAMETERS
 * entries. */
RM_API int GetCfgParam(int board, KdlParameter* parameters);
/* Sets a parameter. The index is its position in the list that GetCfgParam returns. */
RM_API int SetCfgParam(int board, uint32_t index, uint32_t value);

/* ---- Mailbox commands ----------------------------------------------------------------------------------------- */

/* The functions below whose name begins with KDL_ return:
 * - KDL_OK
 * - KDL_OVERHEATED if the adapter is too hot
 * - the mailbox status if it is a MailboxStatus (Mailbox.h)
 * - KDL_MAILBOX_FAILED after all other failures
 *
 * The mailbox status is in the bytes 2 and 3 of the mailbox. */

/* Sends the command in the mailbox. The sizes are in bytes. */
RM_API int IssueMbox(int board, void* mailbox, uint32_t inSize, uint32_t outSize);
/* Like IssueMbox, but with sizes in 32-bit words. While the adapter is busy, the library sends the command again,
 * after a delay in milliseconds. */
RM_API int KDL_IssueMboxWithRetry(int board, void* mailbox, uint32_t inWords, uint32_t outWords, uint32_t retries,
                                  uint32_t delay);
/* Like KDL_IssueMboxWithRetry, for the extended mailbox of SLI-4 adapters. The command and the reply have the same
 * length. */
RM_API int KDL_IssueMboxWithRetryV2(int board, void* mailbox, uint32_t words, uint32_t retries, uint32_t delay);
/* Like KDL_IssueMboxWithRetry, but sends inWords and receives outWords of data in a separate buffer. The mailbox has
 * 256 bytes, and contains the number of received bytes at byte 16. The mode must be 5; other modes are not known. */
RM_API int KDL_IssueMboxWithRetryEx(int board, void* mailbox, void* data, uint8_t mode, uint32_t inWords,
                                    uint32_t outWords, uint32_t retries, uint32_t delay);

enum { KDL_DUMP_REGION = 2, KDL_DUMP_TRANSCEIVER = 3 };
enum { KDL_DUMP_NOT_SUPPORTED = 2, KDL_DUMP_NEVER_WRITTEN = 4 };
/* Reads a configuration region, or a page of a port's transceiver. Returns KDL_OK, KDL_DUMP_NOT_SUPPORTED,
 * KDL_DUMP_NEVER_WRITTEN, or 3, 5 or 6 if the region cannot be read. */
RM_API int KDL_IssueDumpMBox(int board, uint32_t type, uint32_t port, uint32_t region, uint32_t offset, void* buffer,
                             uint32_t* length);
enum { KDL_REGION_CREATE = 1, KDL_REGION_WRITE = 2, KDL_REGION_CLEAN_UP = 3, KDL_REGION_ERASE = 4 };
/* Creates, writes or erases a configuration region. After a failure, "result" contains an error code of the adapter,
 * such as -11 if the flash is full. KDL_REGION_CLEAN_UP, whose effect is not known, usually precedes
 * KDL_REGION_CREATE. */
RM_API int KDL_IssueUpdateCfgMBox(int board, uint32_t request, uint32_t region, const void* data, uint32_t length,
                                  uint32_t* result);

/* ---- Registers, memory, state --------------------------------------------------------------------------------- */

/* Control registers. Each is identified by its byte offset. */
#define KDL_HOST_STATUS 8u
#define KDL_HOST_STATUS_MAILBOX_READY 0x400000u
#define KDL_HOST_STATUS_FIRMWARE_READY 0x800000u

RM_API int ReadCtlReg(int board, uint32_t* value, uint32_t offset);
RM_API int WriteCtlReg(int board, uint32_t value, uint32_t offset);
RM_API int ReadMem(int board, void* buffer, uint32_t offset, uint32_t length);
RM_API int ReadPciCfg(int board, void* buffer, uint32_t offset, uint32_t length);
RM_API int KDL_ReadPciCfg(int board, void* buffer, uint32_t offset, uint32_t length);

enum { KDL_BOARD_ONLINE = 1, KDL_BOARD_EXCLUSIVE = 2 };
/* Takes an adapter away from the driver (KDL_BOARD_EXCLUSIVE), or returns it to the driver (KDL_BOARD_ONLINE). */
RM_API int SetBrdEnv(int board, uint32_t mode);

enum { KDL_ENV_QUERY = 0, KDL_ENV_ONLINE = 1, KDL_ENV_OFFLINE = 2, KDL_ENV_WARM_START = 3, KDL_ENV_FIRMWARE_DUMP = 4 };
/* Changes the state of the adapter, and returns the state that it has reached. */
RM_API int KDL_SetDumpEnv(int board, uint32_t mode);

enum { KDL_RESET_PORT = 1, KDL_RESET_ALL_FIRMWARE = 3, KDL_RESET_PCI = 4 };
RM_API int KDL_ResetAdapter(int board, uint32_t kind);

/* Reads the driver's data for a dump. The regions have the numbers 0 to 7. Returns 3 if the buffer is too small. */
RM_API int KDL_GetDriverDumpRegion(int board, uint32_t region, void* buffer, uint32_t* length);

/* ---- Names, VPD, link ----------------------------------------------------------------------------------------- */

typedef struct KdlVpdInfo {
    uint32_t version; /* set by the caller to 1 */
    uint8_t reserved[256];
    char model[80]; /* empty if the adapter has no VPD */
    char programTypes[256];
    char port[20];
} KdlVpdInfo;
static_assert(sizeof(KdlVpdInfo) == 616, "size");
static_assert(offsetof(KdlVpdInfo, model) == 260, "offset");
static_assert(offsetof(KdlVpdInfo, programTypes) == 340, "offset");
static_assert(offsetof(KdlVpdInfo, port) == 596, "offset");

RM_API int GetVPDInfo(int board, KdlVpdInfo* info);

typedef struct KdlLinkEvents {
    uint32_t transitions;   /* number of link changes since the driver started */
    uint32_t reserved[255]; /* space for members that are not known, but that the library may write */
} KdlLinkEvents;

RM_API int GetLinkInfo(int board, KdlLinkEvents* events);

/* States of a link. KDL_LINK_HELD_DOWN means that the setting of KDL_SetPersistLinkDown keeps the link down. */
enum { KDL_LINK_UP = 2, KDL_LINK_DOWN = 3, KDL_LINK_LOOPBACK = 4, KDL_LINK_HELD_DOWN = 7 };

typedef struct KdlLinkInfo {
    uint8_t reserved0[16];
    uint32_t portId; /* the port's own address. Its low byte is the AL_PA. */
    uint8_t reserved1;
    uint8_t linkState; /* KDL_LINK_*, or 0 if the state is unknown */
    uint8_t reserved2[2];
    uint8_t loopMap[128]; /* the first byte is the number of AL_PAs that follow */
    uint8_t reserved3[16];
} KdlLinkInfo;
static_assert(sizeof(KdlLinkInfo) == 168, "size");
static_assert(offsetof(KdlLinkInfo, portId) == 16, "offset");
static_assert(offsetof(KdlLinkInfo, linkState) == 21, "offset");
static_assert(offsetof(KdlLinkInfo, loopMap) == 24, "offset");

RM_API int KDL_GetLinkInfo(int board, KdlLinkInfo* info);

/* Read and write the setting that keeps the link down. If it is 1, the link stays down after the next restart. */
RM_API int KDL_GetPersistLinkDown(int board, uint16_t* down);
RM_API int KDL_SetPersistLinkDown(int board, uint16_t down);

/* The driver fills only the first 12 bytes of this record. */
typedef struct KdlTrunkInfo {
    uint8_t reserved0;
    /* bits 4 to 7: the links 0 to 3 belong to the port's trunk. Bits 0 to 3: these links are up. */
    uint8_t linkMasks;
    uint8_t reserved1[4];
    uint16_t speed; /* a code for the speed of the trunk; mapTrunkSpeed() (RmParams.h) converts it to Gbit/s */
    uint8_t reserved2[40];
} KdlTrunkInfo;
static_assert(sizeof(KdlTrunkInfo) == 48, "size");
static_assert(offsetof(KdlTrunkInfo, speed) == 6, "offset");

RM_API int KDL_GetTrunkInfo(int board, KdlTrunkInfo* info);

/* Reads the congestion data. The parameter mode must be 0; other modes are not known. Returns KDL_MORE_DATA if the
 * buffer is too small. */
RM_API int KDL_GetCongestionBuffer(int board, void* buffer, uint32_t* length, uint8_t mode);

/* ---- Events --------------------------------------------------------------------------------------------------- */

enum { KDL_EVENT_RSCN = 2, KDL_EVENT_DUMP = 16, KDL_EVENT_TEMPERATURE = 32 };
enum { KDL_TEMPERATURE_CRITICAL = 1, KDL_TEMPERATURE_WARNING = 2, KDL_TEMPERATURE_NORMAL = 3 };

typedef void (*KdlDataHandler)(uint32_t board, void* data, uint32_t size);              /* for RSCNs and dumps */
typedef void (*KdlTemperatureHandler)(uint32_t board, uint32_t kind, uint32_t celsius); /* for temperatures */
typedef void (*KdlHandler)(void); /* one of the two types above, after a cast */

/* Registers a handler for one type of event. The library calls it on a thread of its own. payloadSize is the largest
 * payload of an RSCN. The reserved arguments must be 0. Returns the number of the registration, or 0 after a
 * failure. */
RM_API uint32_t KDL_RegisterForEvent(int board, uint32_t mask, uint32_t reserved, uint32_t payloadSize,
                                     KdlHandler handler, uint32_t reserved2);
/* Ends a registration. After this call, the library does not call the handler any more. Returns 1 if the
 * registration has already ended. */
RM_API int KDL_unRegisterForEvent(int board, uint32_t id);

/* ---- SCSI, bindings, optimised access storage ------------------------------------------------------------------ */

/* How a binding identifies its remote port. */
enum { KDL_BIND_WWNN = 1, KDL_BIND_WWPN = 2, KDL_BIND_ADDRESS = 3, KDL_BIND_OWN = 4 };
/* Bits of KdlBinding.flags. */
enum {
    KDL_REMOTE_AUTOMAPPED = 0x01, /* the driver has assigned the SCSI target number, without a binding */
    KDL_REMOTE_MAPPED = 0x04,
    KDL_REMOTE_UNMAPPED = 0x20,
    KDL_REMOTE_NVME = 0x80,
};

typedef struct KdlBinding {
    uint32_t kind;
    uint32_t target;
    uint32_t portId;
    HBA_NAME wwnn;
    HBA_NAME wwpn;
    uint32_t flags;
} KdlBinding;
static_assert(sizeof(KdlBinding) == 32, "size");

typedef struct KdlBindingList {
    /* Before the call: the capacity. After the call: the number of entries, or the capacity needed. */
    uint32_t count;
    /* The library can write one more entry than the capacity. The buffer must have space for it. */
    KdlBinding entries[1];
} KdlBindingList;
static_assert(sizeof(KdlBindingList) == 36, "size");
static_assert(offsetof(KdlBindingList, entries) == 4, "offset");

RM_API int GetFcpBindList(int board, KdlBindingList* list);
/* Binds a remote port to a SCSI target number. "kind" says what the identifier is: 'N' a node name (8 bytes), 'P' a
 * port name (8 bytes), 'D' an address in the fabric (32 bits), 'A' an address in an arbitrated loop (32 bits). After
 * a failure, errno contains the reason. */
RM_API int AddBind(int board, char kind, const void* identifier, uint32_t target);

/* Sends an FCP command of 32 bytes. The response is an FCP_RSP, but the length of the sense data (byte 16) has host
 * byte order. */
RM_API int SendFcpCmd(int board, const HBA_NAME* target, const void* command, uint32_t commandLength, void* data,
                      uint32_t* dataLength, void* response, uint32_t* responseLength);
/* These functions send SCSI commands through a virtual port. KDL_SCSI_UNDERRUN also means success. If the target
 * reports a check condition, the functions return its sense data. */
enum { KDL_SCSI_TOO_SMALL = 3, KDL_SCSI_UNDERRUN = 18 };
RM_API int KDL_SendScsiInquiryByWWN(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint64_t fcpLun,
                                    uint8_t evpd, uint8_t page, void* data, uint32_t* dataLength, void* sense,
                                    uint32_t* senseLength);
RM_API int KDL_SendReadCapacityByWWN(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint64_t lun,
                                     void* data, uint32_t* dataLength, void* sense, uint32_t* senseLength);
RM_API int KDL_SendReportLUNsByWWN(int board, const HBA_NAME* initiator, const HBA_NAME* target, void* data,
                                   uint32_t* dataLength, void* sense, uint32_t* senseLength);

enum { KDL_OAS_CURRENT = 0, KDL_OAS_CONFIGURED = 1 };
/* Results of the functions below. Only KDL_SetOASLunV2 returns KDL_OAS_INITIATOR_LOST or KDL_OAS_TARGET_LOST. In
 * these cases the setting may have changed. */
enum {
    KDL_OAS_TOO_SMALL = 3,
    KDL_OAS_TARGET_UNKNOWN = 5,
    KDL_OAS_INITIATOR_UNKNOWN = 15,
    KDL_OAS_INITIATOR_LOST = 17,
    KDL_OAS_TARGET_LOST = 18,
    KDL_OAS_DISABLED = 33,
};

typedef struct OASDriverEntry {
    uint8_t fcpLun[8];
    uint64_t lun;
    uint8_t driverByte;
    uint8_t state;
    uint8_t priority;
    uint8_t reserved[21];
} OASDriverEntry;
static_assert(sizeof(OASDriverEntry) == 40, "size");

typedef struct OASDriverList {
    /* Before the call, the count is the capacity. After the call, it is the number of entries or, if the result is
     * KDL_MORE_DATA, the capacity needed. */
    uint32_t count;
    uint32_t reserved;
    OASDriverEntry entries[];
} OASDriverList;
static_assert(sizeof(OASDriverList) == 8, "entries begin at byte 8");

typedef struct OASSetRecord {
    uint8_t version; /* 1 */
    uint8_t state;
    uint8_t priority;
    uint8_t reserved[5];
    uint64_t lun;
} OASSetRecord;
static_assert(sizeof(OASSetRecord) == 16, "size");

RM_API int KDL_GetOASLunList(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint32_t selector,
                             OASDriverList* list);
RM_API int KDL_SetOASLun(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint64_t lun, uint32_t selector,
                         uint8_t state);
RM_API int KDL_SetOASLunV2(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint32_t selector,
                           const OASSetRecord* record);

/* ---- Virtual ports -------------------------------------------------------------------------------------------- */

typedef struct KdlVport {
    uint8_t version; /* 3, set by the caller */
    uint8_t driverBytes[2];
    uint8_t lastDriverByte;
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    char name[256];
    uint32_t reserved0;
    uint32_t value;
    uint8_t state;
    uint8_t driverByte;
    uint8_t driverFlags;
    uint8_t driverByte2;
    uint64_t driverValue __attribute__((aligned(8))); /* so the record has the same size on 32-bit hosts */
    uint64_t driverValue2;
    uint32_t readiness; /* KDL_NPIV_* */
    uint8_t reserved1[32];
} KdlVport;
static_assert(sizeof(KdlVport) == 344, "size");
static_assert(offsetof(KdlVport, name) == 20, "offset");
static_assert(offsetof(KdlVport, state) == 284, "offset");
static_assert(offsetof(KdlVport, driverValue) == 288, "offset");
static_assert(offsetof(KdlVport, readiness) == 304, "offset");

/* Bits of the readiness mask. Each bit is a condition for creating a virtual port. */
enum {
    KDL_NPIV_ENABLED = 0x1,
    KDL_NPIV_SLI3 = 0x2,
    KDL_NPIV_SUPPORTED = 0x4,
    KDL_NPIV_ADAPTER_RESOURCES = 0x8,
    KDL_NPIV_LINK_UP = 0x10,
    KDL_NPIV_FABRIC = 0x20,
    KDL_NPIV_FABRIC_SUPPORTS = 0x40,
    KDL_NPIV_FABRIC_RESOURCES = 0x80,
};

typedef struct KdlVportEntry {
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    uint32_t value;
} KdlVportEntry;
static_assert(sizeof(KdlVportEntry) == 20, "size");

typedef struct KdlVportList {
    /* Before the call of KDL_VPGetList(), the count is the capacity. After the call, it is the number of ports or, if
     * the result is KDL_MORE_DATA, the capacity needed. */
    uint32_t count;
    KdlVportEntry entries[];
} KdlVportList;
static_assert(sizeof(KdlVportList) == 4, "entries begin at byte 4");

typedef struct KdlNode {
    uint32_t reserved0;
    char osDeviceName[256];
    uint32_t scsiBus;
    uint32_t scsiTarget;
    uint32_t scsiLun;
    uint32_t portId;
    HBA_NAME wwnn;
    HBA_NAME wwpn;
    uint32_t reserved1;
    uint64_t fcpLun;
    uint32_t flags; /* the bit 0x8 means that the node is not a target */
    uint32_t reserved2;
} KdlNode;
static_assert(sizeof(KdlNode) == 312, "size");
static_assert(offsetof(KdlNode, portId) == 272, "offset");
static_assert(offsetof(KdlNode, fcpLun) == 296, "offset");
static_assert(offsetof(KdlNode, flags) == 304, "offset");

typedef struct KdlNodeList {
    /* Before the call, the count is the capacity. After the call, it is the number of nodes or, if the result is
     * KDL_MORE_DATA, the capacity needed. */
    uint32_t count;
    uint32_t reserved;
    KdlNode entries[];
} KdlNodeList;
static_assert(sizeof(KdlNodeList) == 8, "entries begin at byte 8");

RM_API int KDL_VPCreate(int board, const char* name, KdlVport* port);
/* Deletes a virtual port. The parameter mode must be 2, and the reserved parameter 0. Other modes are not known. */
RM_API int KDL_VPDeleteV2(int board, const HBA_NAME* wwpn, uint32_t mode, uint32_t reserved);
RM_API int KDL_VPGetList(int board, KdlVportList* list);
RM_API int KDL_VPGetAttrib(int board, const HBA_NAME* wwpn, KdlVport* port);
RM_API int KDL_NPIVReadyTest(int board, uint32_t* readiness);
/* Lists the targets that a virtual port can reach. */
RM_API int KDL_GetAllNodeInfoByWWN(int board, const HBA_NAME* wwpn, KdlNodeList* list);

/* ---- Diagnostics ---------------------------------------------------------------------------------------------- */

typedef struct KdlLoopbackRequest {
    uint32_t length;
    uint32_t reserved;
    const void* transmit;
    void* receive;
} KdlLoopbackRequest;
static_assert(sizeof(KdlLoopbackRequest) == 8 + 2 * sizeof(void*), "size");

enum { KDL_LOOPBACK_OFF = 0, KDL_LOOPBACK_INTERNAL = 1, KDL_LOOPBACK_EXTERNAL = 2 };
/* Start and end loopback. The timeout is in seconds. KDL_ConfigLoopback returns 1 after a failure, and 2 after a
 * timeout. A second call may succeed. */
RM_API int KDL_ConfigLoopback(int board, uint32_t mode, uint32_t timeout);
RM_API int KDL_ConfigLoopbackV2(int board, uint32_t link, uint32_t mode, uint32_t timeout);
RM_API int KDL_EndLoopback(int board);
/* Results of functions that send frames. */
enum { KDL_NOT_READY = 1, KDL_NO_LINK = 2, KDL_UNREACHABLE = 3, KDL_DRIVER_BUSY = 9 };
/* Sends the data through the loopback, and receives them again. Returns KDL_NOT_READY, KDL_NO_LINK or
 * KDL_DRIVER_BUSY if nothing could be sent, and 3 to 8 for later errors. */
RM_API int KDL_RunLoopbackTest(int board, KdlLoopbackRequest* request);

typedef struct KdlElsDestination {
    uint32_t kind; /* 0: the WWPN identifies the destination */
    uint32_t reserved;
    HBA_NAME wwpn;
} KdlElsDestination;
static_assert(sizeof(KdlElsDestination) == 16, "size");

/* Sends an ELS command, and receives the reply. Returns KDL_OK even if the destination rejects the command,
 * and KDL_NO_LINK or KDL_UNREACHABLE if the command does not reach it. */
RM_API int KDL_SendELSCmd(int board, const KdlElsDestination* destination, const void* payload, uint32_t length,
                          void* reply, uint32_t* replyLength);
/* Sends a CT request to the fabric, and receives the reply. */
RM_API int SendCTPassThru(int board, const void* request, uint32_t length, void* reply, uint32_t* replyLength);
/* Replies to a CT request that the fabric has sent to the port. The tag comes from this request, and
 * identifies it. */
RM_API int SendMgmtResponse(int board, const void* response, uint32_t length, uint32_t tag);

enum { KDL_FW_LOG_QUERY = 0, KDL_FW_LOG_STOP = 1, KDL_FW_LOG_START = 2 };

typedef struct KdlFwLogConfig {
    uint8_t reserved;
    uint8_t action;
    uint8_t capturing;   /* set by the library */
    uint8_t level;       /* 0 to 4 */
    uint32_t bufferSize; /* set by the library */
} KdlFwLogConfig;
static_assert(sizeof(KdlFwLogConfig) == 8, "size");

typedef struct KdlFwLogRead {
    uint32_t reserved0;
    uint32_t offset;
    /* The number of bytes to read, and after the call the number of bytes read. If it is 0, the library fills only
     * the next two members. */
    uint32_t size;
    uint32_t writeOffset;
    uint32_t wrapCount;
    uint32_t reserved1;
    void* data;
} KdlFwLogRead;
static_assert(sizeof(KdlFwLogRead) == 24 + sizeof(void*), "size");
static_assert(offsetof(KdlFwLogRead, data) == 24, "offset");

RM_API int KDL_FwLogConfig(int board, KdlFwLogConfig* config);
RM_API int KDL_GetFwLog(int board, KdlFwLogRead* read);

/* ---- Authentication ------------------------------------------------------------------------------------------- */

struct _RM_DHCHAP_SECRETS_V2;
struct _RM_DHCHAP_STATE;

typedef struct KdlAuthConfig {
    uint32_t version; /* 1 */
    uint32_t count;   /* number of entries. They follow this record. Each is a _RM_DHCHAP_CONFIG_V2 (48 bytes). */
    uint32_t reserved;
} KdlAuthConfig;
static_assert(sizeof(KdlAuthConfig) == 12, "entries begin at byte 12");

/* These functions can also return codes from 0x8001 to 0x8040, which mapDhchapStatus() (Dhchap.h) converts. With a
 * key of 0xFF bytes, KDL_GetAuthConfigV2 reads all entries. */
RM_API int KDL_GetAuthConfigV2(int board, HBA_NAME key, KdlAuthConfig* config, uint8_t flag);
RM_API int KDL_SetAuthConfigV2(int board, KdlAuthConfig* config);
/* With flag 1 and no configuration, the function deletes all entries. */
RM_API int KDL_DeleteAuthConfigV2(int board, KdlAuthConfig* config, uint8_t flag);
RM_API int KDL_PersistAuthConfig(int board);
RM_API int KDL_DeleteAuthConfigObject(int board);
RM_API int KDL_InitiateAuthentication(int board, HBA_NAME port, HBA_NAME entity);
RM_API int KDL_GetAuthPasswordV2(int board, struct _RM_DHCHAP_SECRETS_V2* secrets, uint8_t flag);
RM_API int KDL_SetAuthPasswordV2(int board, const struct _RM_DHCHAP_SECRETS_V2* secrets);
RM_API int KDL_GetAuthStatus(int board, struct _RM_DHCHAP_STATE* state);

/* ---- Converged adapters --------------------------------------------------------------------------------------- */

typedef struct KdlFipParams {
    uint8_t version; /* 1 */
    uint8_t reserved[3];
    uint8_t fcMap[3];
    uint8_t vlanValid;
    uint16_t vlan;
} KdlFipParams;
static_assert(sizeof(KdlFipParams) == 10, "size");

typedef struct KdlFcfConnectList {
    uint8_t version; /* 1 */
    uint8_t reserved0;
    uint8_t count;
    uint8_t capacity;
    uint16_t flags; /* 0x08: the fabric name is valid, 0x10: the switch name is valid */
    uint16_t vlan;
    HBA_NAME fabric;
    HBA_NAME switchName;
    uint16_t reserved1;
} KdlFcfConnectList;
static_assert(sizeof(KdlFcfConnectList) == 26, "size");

typedef struct KdlFcf {
    HBA_NAME fabric;
    HBA_NAME switchName;
    uint8_t mac[6];
    uint16_t state;
    uint8_t data[512];
    uint8_t fcMap[3];
    uint8_t reserved0;
    uint32_t keepAlive;
    uint32_t reserved1;
    uint32_t priority;
} KdlFcf;
static_assert(sizeof(KdlFcf) == 552, "size");
static_assert(offsetof(KdlFcf, fcMap) == 536, "offset");
static_assert(offsetof(KdlFcf, priority) == 548, "offset");

typedef struct KdlFcfList {
    uint8_t version; /* 1 */
    uint8_t reserved[3];
    /* Before the call: the capacity. After the call: the number of entries, or the capacity needed. */
    uint16_t count;
    uint16_t active;
    KdlFcf entries[];
} KdlFcfList;
static_assert(sizeof(KdlFcfList) == 8, "entries begin at byte 8");

typedef struct KdlQosLinkSpeed {
    uint16_t speed;         /* in units of 10 Mbit/s. 0xFFFF: no limit. */
    uint16_t reserved[511]; /* space for members that are not known, but that the library may write */
} KdlQosLinkSpeed;

RM_API int KDL_FCoEGetParams(int board, KdlFipParams* params);
RM_API int KDL_FCoESetParams(int board, const KdlFipParams* params);
RM_API int KDL_FCoEGetFCFConnectList(int board, KdlFcfConnectList* list);
RM_API int KDL_FCoESetFCFConnectList(int board, const KdlFcfConnectList* list);
RM_API int KDL_FCoEGetFCFList(int board, KdlFcfList* list);
RM_API int KDL_GetQoSLinkSpeed(int board, KdlQosLinkSpeed* speed);

/* Sends a command to the FCoE chip. The lengths are in bytes. */
RM_API int KDL_SendZozoviCommand(int board, const void* command, uint32_t length, void* response,
                                 uint32_t* responseLength);

#endif
