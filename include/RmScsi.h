/**
 * @file
 * The LUNs behind a port: their addresses in the operating system, and SCSI commands to them.
 *
 * The commands only read, and do not disturb the disk traffic.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host. Hosts with a CIM server do not support
 *   these functions: the result is RM_STATUS_ERROR_NOT_SUPPORTED.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 * - `sense` receives the reason if the target refuses a command: the sense data, as SCSI defines them. The buffer needs
 *   at least SCSI_SENSE_SIZE bytes. Better use 255 bytes: if the sense data of a remote port do not fit, the call
 *   returns RM_STATUS_ERROR_BUFFER_TOO_SMALL or RM_STATUS_ERROR instead of RM_STATUS_ERROR_CHECK_CONDITION.
 *
 * After a reset, a target refuses the first command to each LUN, with the sense key UNIT ATTENTION. So repeat a command
 * once after RM_STATUS_ERROR_CHECK_CONDITION.
 */
#ifndef RM_SCSI_H
#define RM_SCSI_H

#include "RmStorage.h"

/* The LUNs behind a port. */
typedef struct RM_FcpTargetMapping {
    uint32_t NumberOfEntries; /* before the call the capacity of `entries`, after it the number of LUNs */
    uint32_t reserved;
    RM_FcpScsiEntry entries[];
} RM_FcpTargetMapping;

static_assert(offsetof(RM_FcpTargetMapping, entries) == 8, "a caller's format");

/**
 * Lists the LUNs behind a port, with the SCSI addresses that the operating system has given them. While the port has no
 * link, the list can be empty: check the attribute PortState (see RmAttributes.h).
 *
 * Two LUNs can be the same disk, which the host reaches through two ports or targets. On this host, their files
 * /sys/class/block/NAME/device/wwid are then equal, for example with the NAME "sdc". For LUNs of a remote host, compare
 * the names that RM_getUdevDeviceName() reads (see RmMultipath.h).
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param mapping Receives the LUNs. Allocate sizeof(RM_FcpTargetMapping) + capacity * sizeof(RM_FcpScsiEntry) bytes,
 *        and set `NumberOfEntries` to the capacity. A first call with the capacity 0 only counts the LUNs. After the
 *        call, `NumberOfEntries` is the number of LUNs.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA (local port) or RM_STATUS_ERROR_BUFFER_TOO_SMALL (remote port) if the list is too
 *         small. `NumberOfEntries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot list its LUNs;
 *         RM_STATUS_ERROR_NULL_BUFFER if `mapping` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetFcpTargetMapping(HBA_NAME host, HBA_NAME port, RM_FcpTargetMapping* mapping);

/** Lists the LUNs behind a port of this host, like RM_GetFcpTargetMapping(). */
RM_API RM_STATUS LRM_GetFcpTargetMapping(HBA_NAME port, RM_FcpTargetMapping* mapping);

/* ---- Commands ---- */

/* The smallest buffers in bytes: for INQUIRY data, for the length of a list of LUNs, and for sense data. */
#define SCSI_INQUIRY_SIZE 252u
#define SCSI_LUN_LIST_LENGTH_SIZE 4u
#define SCSI_SENSE_SIZE 18u

#define SCSI_LUN_LIST_HEADER_SIZE 8u /* bytes before the first LUN in a list of LUNs */

/* The capacity of a LUN. All numbers are big-endian, as the target returns them. */
typedef struct LunCapacity {
    uint32_t lastBlock;   /* number of the last block; 0xFFFFFFFF if this number is in lastBlock64 */
    uint32_t blockLength; /* in bytes */
    uint64_t lastBlock64; /* only used if lastBlock is 0xFFFFFFFF; 0 if the number could not be read */
} LunCapacity;

static_assert(sizeof(LunCapacity) == 16, "travels between hosts");

/**
 * Sends the SCSI command INQUIRY to a LUN, which returns the type and the maker of the device.
 *
 * For a remote host, this call can need a login with RM_AuthenticateUser(), although it changes nothing.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param target WWPN of the target, as RM_GetAllNodeInfo() lists it.
 * @param lun `FcpLun` from RM_GetFcpTargetMapping(), or the 8 bytes from RM_ScsiReportLUNs(), copied with memcpy().
 * @param response Receives the INQUIRY data. If the first byte is 0x20 or more, the target has no device at this LUN.
 * @param size Size of `response` in bytes, at least SCSI_INQUIRY_SIZE. Better use 255: remote hosts can return 255
 *        bytes, and the call fails if they do not fit.
 * @param sense Receives the sense data after RM_STATUS_ERROR_CHECK_CONDITION.
 * @param senseSize Size of `sense` in bytes, at least SCSI_SENSE_SIZE. Better use 255: some devices return more data.
 * @return RM_STATUS_OK if the LUN has returned its data;
 *         RM_STATUS_ERROR_CHECK_CONDITION if the target has refused the command. `sense` then contains the reason;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL or RM_STATUS_ERROR_NULL_BUFFER if a buffer is too small or null;
 *         RM_STATUS_ERROR_BAD_DATA if the response is missing or incomplete;
 *         RM_STATUS_ERROR, RM_STATUS_ERROR_WWN_FORMAT or another code if the port does not reach the target;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ScsiInquiry(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t lun, void* response,
                                uint32_t size, void* sense, uint32_t senseSize);

/**
 * Sends the SCSI command INQUIRY to a LUN, like RM_ScsiInquiry(), through a port of this host.
 *
 * @param target WWPN of the target, as LRM_GetAllNodeInfo() lists it.
 * @param lun `FcpLun` from LRM_GetFcpTargetMapping().
 * @param response Receives the INQUIRY data.
 * @param size Size of `response` in bytes, at least SCSI_INQUIRY_SIZE.
 * @param sense Receives the sense data after RM_STATUS_ERROR_CHECK_CONDITION.
 * @param senseSize Size of `sense` in bytes, at least SCSI_SENSE_SIZE. Better use 255.
 */
RM_API RM_STATUS LRM_ScsiInquiry(HBA_NAME port, HBA_NAME target, uint64_t lun, void* response, uint32_t size,
                                 void* sense, uint32_t senseSize);

/**
 * Sends the SCSI command READ CAPACITY to a LUN, which returns its size.
 *
 * For a remote host, this call can need a login with RM_AuthenticateUser(), although it changes nothing.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param target WWPN of the target, as RM_GetAllNodeInfo() lists it.
 * @param lun `FcpLun` from RM_GetFcpTargetMapping(), or the 8 bytes from RM_ScsiReportLUNs(), copied with memcpy().
 * @param response Points to a LunCapacity, which receives the number of the last block and the size of a block. All its
 *        numbers are big-endian: convert them, for example with be32toh() and be64toh().
 * @param size Size of `response` in bytes, at least sizeof(LunCapacity).
 * @param sense Receives the sense data after RM_STATUS_ERROR_CHECK_CONDITION.
 * @param senseSize Size of `sense` in bytes, at least SCSI_SENSE_SIZE. Better use 255: some devices return more data.
 * @return RM_STATUS_OK if the LUN has returned its size;
 *         RM_STATUS_ERROR_CHECK_CONDITION if the target has refused the command. `sense` then contains the reason;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL or RM_STATUS_ERROR_NULL_BUFFER if a buffer is too small or null;
 *         RM_STATUS_ERROR_BAD_DATA if the response is missing or incomplete;
 *         RM_STATUS_ERROR, RM_STATUS_ERROR_WWN_FORMAT or another code if the port does not reach the target;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ScsiReadCapacity(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t lun, void* response,
                                     uint32_t size, void* sense, uint32_t senseSize);

/**
 * Sends the SCSI command READ CAPACITY to a LUN, like RM_ScsiReadCapacity(), through a port of this host.
 *
 * @param target WWPN of the target, as LRM_GetAllNodeInfo() lists it.
 * @param lun `FcpLun` from LRM_GetFcpTargetMapping().
 * @param response Points to a LunCapacity, whose numbers are big-endian.
 * @param size Size of `response` in bytes, at least sizeof(LunCapacity).
 * @param sense Receives the sense data after RM_STATUS_ERROR_CHECK_CONDITION.
 * @param senseSize Size of `sense` in bytes, at least SCSI_SENSE_SIZE. Better use 255.
 */
RM_API RM_STATUS LRM_ScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t lun, void* response, uint32_t size,
                                      void* sense, uint32_t senseSize);

/**
 * Sends the SCSI command REPORT LUNS to a target, which returns the list of its LUNs.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param target WWPN of the target, as RM_GetAllNodeInfo() lists it.
 * @param response Receives the list: a header of 8 bytes, and then 8 bytes for each LUN. The first 4 bytes of the
 *        header are the number of bytes after the header (big-endian). If `bytes` points to the 8 bytes of a LUN, the
 *        number of this LUN is `(bytes[0] & 0x3F) << 8 | bytes[1]`.
 * @param size Size of `response` in bytes, at least SCSI_LUN_LIST_LENGTH_SIZE. 16384 bytes are enough for 2047 LUNs.
 * @param sense Receives the sense data after RM_STATUS_ERROR_CHECK_CONDITION.
 * @param senseSize Size of `sense` in bytes, at least SCSI_SENSE_SIZE. Better use 255: some devices return more data.
 * @return RM_STATUS_OK if the target has returned its list, even if the list does not fit into `response`. In this
 *         case, the number in the header is larger than `size` - 8, and only this number is valid. Repeat the call with
 *         a larger buffer;
 *         RM_STATUS_ERROR_CHECK_CONDITION if the target has refused the command. `sense` then contains the reason;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if `size` or `senseSize` is below its minimum;
 *         RM_STATUS_ERROR_NULL_BUFFER if `response` or `sense` is null;
 *         RM_STATUS_ERROR_BAD_DATA if the response is missing or incomplete;
 *         RM_STATUS_ERROR for a local port if the target has more than 2047 LUNs. A larger buffer does not help.
 *         RM_GetFcpTargetMapping() lists the LUNs that the operating system has found;
 *         RM_STATUS_ERROR, RM_STATUS_ERROR_WWN_FORMAT or another code if the port does not reach the target;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ScsiReportLUNs(HBA_NAME host, HBA_NAME port, HBA_NAME target, void* response, int32_t size,
                                   void* sense, uint32_t senseSize);

/**
 * Sends the SCSI command REPORT LUNS to a target, like RM_ScsiReportLUNs(), through a port of this host.
 *
 * @param target WWPN of the target, as LRM_GetAllNodeInfo() lists it.
 * @param response Receives the list: a header of 8 bytes, and then 8 bytes for each LUN.
 * @param size Size of `response` in bytes. 16384 bytes are enough for 2047 LUNs.
 * @param sense Receives the sense data after RM_STATUS_ERROR_CHECK_CONDITION.
 * @param senseSize Size of `sense` in bytes, at least SCSI_SENSE_SIZE. Better use 255.
 */
RM_API RM_STATUS LRM_ScsiReportLUNs(HBA_NAME port, HBA_NAME target, void* response, int32_t size, void* sense,
                                    uint32_t senseSize);

/* ---- Commands through a virtual port ---- */

/**
 * Sends the SCSI command INQUIRY to a LUN, like RM_ScsiInquiry(), but through a virtual port.
 *
 * For a remote host, this call can need a login with RM_AuthenticateUser(), although it changes nothing.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param virtualPort WWPN of a virtual port of `port`, as RM_VPList() lists it.
 * @param target WWPN of the target, as RM_VPListTargets() lists it.
 * @param lun `FcpLun` from RM_VPListTargets(), or the 8 bytes from RM_VpScsiReportLUNs(), copied with memcpy().
 * @param response Receives the INQUIRY data. If the first byte is 0x20 or more, the target has no device at this LUN.
 * @param size Size of `response` in bytes, at least SCSI_INQUIRY_SIZE. Better use 255: remote hosts can return 255
 *        bytes, and the call fails if they do not fit.
 * @param sense Receives the sense data after RM_STATUS_ERROR_CHECK_CONDITION.
 * @param senseSize Size of `sense` in bytes, at least SCSI_SENSE_SIZE. Better use 255: some devices return more data.
 * @return RM_STATUS_OK if the LUN has returned its data;
 *         RM_STATUS_ERROR_CHECK_CONDITION if the target has refused the command. `sense` then contains the reason;
 *         RM_STATUS_ERROR or another status code if the command could not be sent, for example because `port` does not
 *         have this virtual port;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL or RM_STATUS_ERROR_NULL_BUFFER if a buffer is too small or null;
 *         RM_STATUS_ERROR_BAD_DATA if the response is missing or incomplete;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_VpScsiInquiry(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t lun,
                                  void* response, uint32_t size, void* sense, uint32_t senseSize);

/**
 * Sends the SCSI command INQUIRY through a virtual port of this host, like RM_VpScsiInquiry(). Note the order of the
 * parameters: `target` precedes `virtualPort`.
 */
RM_API RM_STATUS LRM_VpScsiInquiry(HBA_NAME port, HBA_NAME target, HBA_NAME virtualPort, uint64_t lun, void* response,
                                   uint32_t size, void* sense, uint32_t senseSize);

/**
 * Sends the SCSI command READ CAPACITY to a LUN, like RM_ScsiReadCapacity(), but through a virtual port. For a port of
 * this host, the call repeats the command once if the target refuses it.
 *
 * For a remote host, this call can need a login with RM_AuthenticateUser(), although it changes nothing.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param virtualPort WWPN of a virtual port of `port`, as RM_VPList() lists it.
 * @param target WWPN of the target, as RM_VPListTargets() lists it.
 * @param lun `FcpLun` from RM_VPListTargets(), or the 8 bytes from RM_VpScsiReportLUNs(), copied with memcpy().
 * @param response Points to a LunCapacity, which receives the number of the last block and the size of a block. All its
 *        numbers are big-endian: convert them, for example with be32toh() and be64toh().
 * @param size Size of `response` in bytes, at least sizeof(LunCapacity).
 * @param sense Receives the sense data after RM_STATUS_ERROR_CHECK_CONDITION.
 * @param senseSize Size of `sense` in bytes, at least SCSI_SENSE_SIZE. Better use 255: some devices return more data.
 * @return RM_STATUS_OK if the LUN has returned its size;
 *         RM_STATUS_ERROR_CHECK_CONDITION if the target has refused the command. `sense` then contains the reason;
 *         RM_STATUS_ERROR or another status code if the command could not be sent, for example because `port` does not
 *         have this virtual port;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL or RM_STATUS_ERROR_NULL_BUFFER if a buffer is too small or null;
 *         RM_STATUS_ERROR_BAD_DATA if the response is missing or incomplete;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_VpScsiReadCapacity(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target,
                                       uint64_t lun, void* response, uint32_t size, void* sense, uint32_t senseSize);

/**
 * Sends the SCSI command READ CAPACITY through a virtual port of this host, like RM_VpScsiReadCapacity(). Note the
 * order of the parameters: `target` precedes `virtualPort`.
 */
RM_API RM_STATUS LRM_VpScsiReadCapacity(HBA_NAME port, HBA_NAME target, HBA_NAME virtualPort, uint64_t lun,
                                        void* response, uint32_t size, void* sense, uint32_t senseSize);

/**
 * Sends the SCSI command REPORT LUNS to a target, like RM_ScsiReportLUNs(), but through a virtual port.
 *
 * For a remote host, this call can need a login with RM_AuthenticateUser(), although it changes nothing.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param virtualPort WWPN of a virtual port of `port`, as RM_VPList() lists it.
 * @param target WWPN of the target, as RM_VPListTargets() lists it.
 * @param response Receives the list: a header of 8 bytes, and then 8 bytes for each LUN. The first 4 bytes of the
 *        header are the number of bytes after the header (big-endian).
 * @param size Size of `response` in bytes. 16384 bytes are enough for 2047 LUNs.
 * @param sense Receives the sense data after RM_STATUS_ERROR_CHECK_CONDITION.
 * @param senseSize Size of `sense` in bytes, at least SCSI_SENSE_SIZE. Better use 255: some devices return more data.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the list does not fit into `response`, whose content is then not valid,
 *         or if `sense` is too small;
 *         RM_STATUS_ERROR_CHECK_CONDITION if the target has refused the command. `sense` then contains the reason;
 *         RM_STATUS_ERROR or another status code if the command could not be sent, for example because `port` does not
 *         have this virtual port;
 *         RM_STATUS_ERROR_NULL_BUFFER if `response` or `sense` is null;
 *         RM_STATUS_ERROR_BAD_DATA if the response is missing or incomplete;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_VpScsiReportLUNs(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target,
                                     void* response, int32_t size, void* sense, uint32_t senseSize);

/**
 * Sends the SCSI command REPORT LUNS through a virtual port of this host, like RM_VpScsiReportLUNs(). Note the order of
 * the parameters: `target` precedes `virtualPort`.
 */
RM_API RM_STATUS LRM_VpScsiReportLUNs(HBA_NAME port, HBA_NAME target, HBA_NAME virtualPort, void* response,
                                      int32_t size, void* sense, uint32_t senseSize);

#endif
