/* The LUNs behind a port: the addresses that the operating system gave them, and SCSI commands to them. */
#ifndef RM_SCSI_H
#define RM_SCSI_H

#include "RmStorage.h"

typedef struct RM_FcpTargetMapping {
    uint32_t NumberOfEntries;
    uint32_t reserved;
    RM_FcpScsiEntry entries[];
} RM_FcpTargetMapping;

static_assert(offsetof(RM_FcpTargetMapping, entries) == 8, "a caller's format");

/* One entry for each LUN. With too little room the count tells what is needed: 7 on this host, 191 on others. 186
 * without a list, 251 for a port that maps no targets. */
RM_API RM_STATUS RM_GetFcpTargetMapping(HBA_NAME host, HBA_NAME port, RM_FcpTargetMapping* mapping);

/* ---- Commands ----
 *
 * lun: the 8 bytes that REPORT LUNS returns, in that order. 187: the target refused, and the sense data say why. 186
 * without a buffer, 191 for one below its least size, and for data or sense data of another host that do not fit. 188
 * for an answer without data, and for a list or a capacity that did not arrive whole. What a short INQUIRY leaves of
 * the buffer is zeros. */

/* The least sizes. */
#define SCSI_INQUIRY_SIZE 252u
#define SCSI_LUN_LIST_LENGTH_SIZE 4u
#define SCSI_SENSE_SIZE 18u

#define SCSI_LUN_LIST_HEADER_SIZE 8u /* which the list's length does not count */

/* What READ CAPACITY returned, big-endian as the target sent it. */
typedef struct LunCapacity {
    uint32_t lastBlock; /* 0xFFFFFFFF: see lastBlock64 */
    uint32_t blockLength;
    uint64_t lastBlock64;
} LunCapacity;

static_assert(sizeof(LunCapacity) == 16, "travels between hosts");

RM_API RM_STATUS RM_ScsiInquiry(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t lun, void* response,
                                uint32_t size, void* sense, uint32_t senseSize);
/* The response is a LunCapacity. */
RM_API RM_STATUS RM_ScsiReadCapacity(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t lun, void* response,
                                     uint32_t size, void* sense, uint32_t senseSize);
/* 0 also when the list does not fit: its first word, big-endian, tells its length. */
RM_API RM_STATUS RM_ScsiReportLUNs(HBA_NAME host, HBA_NAME port, HBA_NAME target, void* response, int32_t size,
                                   void* sense, uint32_t senseSize);

/* The same through a virtual port. A list of LUNs that does not fit gives 191. */
RM_API RM_STATUS RM_VpScsiInquiry(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t lun,
                                  void* response, uint32_t size, void* sense, uint32_t senseSize);
RM_API RM_STATUS RM_VpScsiReadCapacity(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target,
                                       uint64_t lun, void* response, uint32_t size, void* sense, uint32_t senseSize);
RM_API RM_STATUS RM_VpScsiReportLUNs(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target,
                                     void* response, int32_t size, void* sense, uint32_t senseSize);

/* The same for the ports of this host. Here the target stands before the virtual port. */
RM_API RM_STATUS LRM_GetFcpTargetMapping(HBA_NAME port, RM_FcpTargetMapping* mapping);
RM_API RM_STATUS LRM_ScsiInquiry(HBA_NAME port, HBA_NAME target, uint64_t lun, void* response, uint32_t size,
                                 void* sense, uint32_t senseSize);
RM_API RM_STATUS LRM_ScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t lun, void* response, uint32_t size,
                                      void* sense, uint32_t senseSize);
RM_API RM_STATUS LRM_ScsiReportLUNs(HBA_NAME port, HBA_NAME target, void* response, int32_t size, void* sense,
                                    uint32_t senseSize);
RM_API RM_STATUS LRM_VpScsiInquiry(HBA_NAME port, HBA_NAME target, HBA_NAME virtualPort, uint64_t lun, void* response,
                                   uint32_t size, void* sense, uint32_t senseSize);
RM_API RM_STATUS LRM_VpScsiReadCapacity(HBA_NAME port, HBA_NAME target, HBA_NAME virtualPort, uint64_t lun,
                                        void* response, uint32_t size, void* sense, uint32_t senseSize);
RM_API RM_STATUS LRM_VpScsiReportLUNs(HBA_NAME port, HBA_NAME target, HBA_NAME virtualPort, void* response,
                                      int32_t size, void* sense, uint32_t senseSize);

#endif
