/**
 * @file
 * The vital product data (VPD) of an adapter, which the manufacturer has stored on it, for example its name, part
 * number and serial number. Some adapters also have such data for their field-replaceable unit (FRU). This is the part
 * that is exchanged as a whole if the adapter is defective.
 *
 * The data is a row of entries, followed by zeros. Each entry consists of a key of 2 bytes, a length of 1 byte, and as
 * many bytes of data. RM_GetNextVpdEntry() reads one entry after the other. The name of the adapter has the key
 * 0x82 0x82. The other keys are two letters or digits from the PCI standard, such as PN for the part number and SN
 * for the serial number.
 */
#ifndef RM_PRODUCT_DATA_H
#define RM_PRODUCT_DATA_H

#include "RmTypes.h"

#define RM_VPD_SIZE 1536    /* size of a buffer that is large enough for the VPD of every adapter */
#define RM_FRU_VPD_SIZE 256 /* size of the entries of an FRU, without a zero behind them */

/* Which data RM_GetVPDV2() reads. */
enum RM_VpdKind { VPD_KIND_ADAPTER = 0, VPD_KIND_FRU = 1 };

/**
 * Reads the vital product data of a port's adapter.
 *
 * @param buffer Receives the entries. The rest of the buffer is filled with zeros. RM_VPD_SIZE bytes are always enough.
 * @param length Before the call, the size of `buffer` in bytes. After the call, the size of the data in bytes. The data
 *        can end with zeros.
 * @return RM_STATUS_OK if the data has been read;
 *         RM_STATUS_ERROR_MORE_DATA or RM_STATUS_ERROR_SMALL_BUFFER if the buffer is too small. Use RM_VPD_SIZE bytes;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_REGION_NOT_INITIALIZED if the adapter has no such
 *         data;
 *         RM_STATUS_ERROR_INVALID_TAG if the data of the adapter has an invalid format;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot. For a remote port, the buffer
 *         contains the data nevertheless;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetVPD(HBA_NAME host, HBA_NAME port, uint8_t* buffer, uint32_t* length);

/** Like RM_GetVPD(), for a port of this host. */
RM_API RM_STATUS LRM_GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);

/**
 * Reads the vital product data of a port's adapter, or those of its field-replaceable unit.
 *
 * @param kind VPD_KIND_FRU for the field-replaceable unit. Its entries have the keys PA, SN, PN, MN, DM, UU, CF, RI, FN
 *        and FW. Any other value reads the data of the adapter, like RM_GetVPD().
 * @param buffer Receives the entries. RM_VPD_SIZE bytes are always enough. For VPD_KIND_FRU, the buffer must have at
 *        least RM_FRU_VPD_SIZE bytes, and one byte more for RM_GetNextVpdEntry(), which stops at a zero.
 * @param length Before the call, the size of `buffer` in bytes. After the call, the size of the data in bytes.
 * @return RM_STATUS_OK if the data has been read;
 *         RM_STATUS_ERROR_MORE_DATA or RM_STATUS_ERROR_SMALL_BUFFER if the buffer is too small. Use RM_VPD_SIZE bytes;
 *         or another status code of RM_GetVPD().
 */
RM_API RM_STATUS RM_GetVPDV2(HBA_NAME host, HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length);

/** Like RM_GetVPDV2(), for a port of this host. */
RM_API RM_STATUS LRM_GetVPDV2(HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length);

#endif
