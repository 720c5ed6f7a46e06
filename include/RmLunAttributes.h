/**
 * @file
 * The attributes of a LUN.
 */
#ifndef RM_LUN_ATTRIBUTES_H
#define RM_LUN_ATTRIBUTES_H

#include "RmAttributes.h"

#define RM_STATUS_ERROR_NOT_AVAILABLE 39u /* RM_StatusString() has no text for this code */

/**
 * Reads the attributes of a LUN, from its INQUIRY data to its capacity.
 *
 * If the LUN does not respond, the host rescans all its LUNs and tries once more.
 *
 * @param target WWPN of the target that has the LUN.
 * @param fcpLun The number of the LUN, in the 8 bytes of the REPORT LUNS command. Lists of LUNs contain it in their
 *        field `FcpLun`.
 * @param block Receives the attributes LunInquiryData, LunOSDeviceName, LunCapacityData, LunBlockLength and
 *        LunLastBlock. An attribute that cannot be read is missing. RM_GetAttributeValue() finds the value of an
 *        attribute.
 * @param size Before the call, the size of `block` in bytes. After the call, the number of bytes that are used.
 * @return RM_STATUS_OK, even if no attribute could be read. The block is then empty;
 *         RM_STATUS_ERROR if the block is too small for the attributes of a local LUN;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the block is too small for the attributes of a remote LUN. `size` is then
 *         the size that is needed;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLunAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t fcpLun,
                                     RM_AttributeBlock* block, uint32_t* size);

/**
 * Like RM_GetLunAttributes(), for a port of this host. For an unknown port, it returns RM_STATUS_OK and an empty block.
 */
RM_API RM_STATUS LRM_GetLunAttributes(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, RM_AttributeBlock* block,
                                      uint32_t* size);

/** Not supported: always returns RM_STATUS_ERROR_NOT_AVAILABLE. */
RM_API RM_STATUS RM_MountRemoteLun(HBA_NAME host, HBA_NAME port, uint32_t target, uint64_t fcpLun, uint8_t mount);

#endif
