/* Vital product data (VPD) of an adapter, and those of its field-replaceable unit (FRU).
 *
 * Both come as a row of entries (a key of 2 bytes, a length of 1, the data) with zeros behind it; RM_GetNextVpdEntry
 * (RmServices.h) walks it. The key of the adapter's name is 0x82 0x82. */
#ifndef RM_PRODUCT_DATA_H
#define RM_PRODUCT_DATA_H

#include "RmTypes.h"

#define RM_VPD_SIZE 1536    /* room that is enough for all */
#define RM_FRU_VPD_SIZE 256 /* can be full: a buffer to walk needs one more byte, which is 0 */

enum RM_VpdKind { VPD_KIND_ADAPTER = 0, VPD_KIND_FRU = 1 };

/* length: the room, then the bytes that hold the entries. 7 or 29: too little room; 251 or 217: the port has no such
 * data; 250: they are not in form; 231: the adapter is too hot, though another host may send them all the same. */
RM_API RM_STATUS RM_GetVPD(HBA_NAME host, HBA_NAME port, uint8_t* buffer, uint32_t* length);
/* Any kind but VPD_KIND_FRU is the above. The unit's keys are PA, SN, PN, MN, DM, UU, CF, RI, FN and FW. */
RM_API RM_STATUS RM_GetVPDV2(HBA_NAME host, HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_API RM_STATUS LRM_GetVPDV2(HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length);

#endif
