/* What a LUN tells of itself. */
#ifndef RM_LUN_ATTRIBUTES_H
#define RM_LUN_ATTRIBUTES_H

#include "RmAttributes.h"

#define RM_STATUS_ERROR_NOT_AVAILABLE 39u /* it has no text */

/* The attributes from LunInquiryData on. fcpLun: the 8 bytes that REPORT LUNS gave. size: the room of the block, then
 * the bytes used. 1: they do not fit; from another host also 191. LunLastBlock is missing if it does not fit, or if the
 * size of a large LUN cannot be read. */
RM_API RM_STATUS RM_GetLunAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t fcpLun,
                                     RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS LRM_GetLunAttributes(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, RM_AttributeBlock* block,
                                      uint32_t* size);

/* 39: no host does it. */
RM_API RM_STATUS RM_MountRemoteLun(HBA_NAME host, HBA_NAME port, uint32_t target, uint64_t fcpLun, uint8_t mount);

#endif
