/**
 * @file
 * Reads the type, the maker, the device name and the capacity of a LUN, for ports of this host and of remote hosts.
 */
#ifndef RM_LUN_ATTRIBUTES_H
#define RM_LUN_ATTRIBUTES_H

#include "RmAttributes.h"

#define RM_STATUS_ERROR_NOT_AVAILABLE 39u /* RM_StatusString() has no text for this code */

/**
 * Reads the attributes of a LUN: its type and maker, its device name and its capacity.
 *
 * If a LUN of this host does not respond, all ports search for new LUNs, and the call tries again. This takes longer.
 *
 * RM_GetAttributeValue() finds the value of an attribute in the block. The block can contain these attributes:
 * - LunInquiryData: 255 bytes with the response to the SCSI command INQUIRY. If the first byte is 0x20 or more, the
 *   target does not have this LUN.
 * - LunOSDeviceName: a text such as "/dev/sdc". This name can be 5 minutes old, and belong to another disk now. So read
 *   the name again with RM_GetFcpTargetMapping() before you write to the disk.
 * - LunCapacityData: a LunCapacity record (see RmScsi.h). Only disks have this attribute and the next two.
 * - LunBlockLength: the size of a block in bytes, a 32-bit number.
 * - LunLastBlock: the number of the last block, a 64-bit number. The first block has the number 0. The attribute is
 *   missing if the size of a LUN above 2 TiB cannot be read.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param target WWPN of the target that has the LUN.
 * @param fcpLun `FcpLun` from RM_GetFcpTargetMapping(), or the 8 bytes from RM_ScsiReportLUNs(), copied with memcpy().
 * @param block Receives the attributes that could be read. Allocate 1024 bytes: some may not fit into less.
 * @param size Before the call, the size of `block` in bytes. After the call, the number of bytes that are used.
 * @return RM_STATUS_OK, even if no attribute could be read. The block is then empty;
 *         RM_STATUS_ERROR (local port) or RM_STATUS_ERROR_BUFFER_TOO_SMALL (remote port) if the block is too small;
 *         RM_STATUS_ERROR_NULL_BUFFER if `block` or `size` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLunAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t fcpLun,
                                     RM_AttributeBlock* block, uint32_t* size);

/**
 * Reads the attributes of a LUN, like RM_GetLunAttributes(), for a port of this host. For an unknown port, it returns
 * RM_STATUS_OK and an empty block.
 *
 * @param fcpLun `FcpLun` from RM_GetFcpTargetMapping().
 * @param size Before the call, the size of `block` in bytes: 1024 are always enough. After the call, the number of
 *        bytes that are used.
 */
RM_API RM_STATUS LRM_GetLunAttributes(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, RM_AttributeBlock* block,
                                      uint32_t* size);

/** Not supported: always returns RM_STATUS_ERROR_NOT_AVAILABLE. */
RM_API RM_STATUS RM_MountRemoteLun(HBA_NAME host, HBA_NAME port, uint32_t target, uint64_t fcpLun, uint8_t mount);

#endif
