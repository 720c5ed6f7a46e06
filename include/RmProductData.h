/**
 * @file
 * The vital product data (VPD) of an adapter, which the manufacturer has stored on it, for example its name, part
 * number and serial number. Some adapters also have such data for their field-replaceable unit (FRU). This is the part
 * that is exchanged as a whole if the adapter is defective.
 *
 * The data is a row of entries, followed by zeros. Each entry consists of a key of 2 bytes, a length of 1 byte, and as
 * many bytes of data. RM_GetNextVpdEntry() reads one entry after the other. The name of the adapter has the key 0x82
 * 0x82. The other keys are two letters or digits from the PCI standard, such as PN for the part number and SN for the
 * serial number. The data does not contain the resource tags of the PCI standard.
 */
#ifndef RM_PRODUCT_DATA_H
#define RM_PRODUCT_DATA_H

#include "RmTypes.h"

#define RM_VPD_SIZE 1536    /* a buffer of this size is always large enough: use it for both functions below */
#define RM_FRU_VPD_SIZE 256 /* the size of FRU data without the zero that ends it: too small for a buffer */

/* Which data RM_GetVPDV2() reads: those of the adapter, or those of its field-replaceable unit (FRU). The FRU is the
 * part that is exchanged as a whole if the adapter is defective. */
enum RM_VpdKind { VPD_KIND_ADAPTER = 0, VPD_KIND_FRU = 1 };

/**
 * Reads the vital product data (VPD) of a port's adapter, for example its name, part number and serial number.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param buffer Receives the data. Allocate RM_VPD_SIZE bytes, which are always enough. The data is a row of entries.
 *        Each entry consists of a key of 2 bytes (such as "SN"), a length of 1 byte, and as many bytes of data.
 *        RM_GetNextVpdEntry() reads one entry after the other. The bytes behind the last entry are zero.
 * @param length Before the call, the size of `buffer` in bytes. After the call, the size of the data in bytes, which
 *        can include some of the zeros at the end.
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

/** Reads the vital product data (VPD) of an adapter of this host, like RM_GetVPD(). */
RM_API RM_STATUS LRM_GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);

/**
 * Reads the vital product data (VPD) of a port's adapter, or of its field-replaceable unit (FRU). The FRU is the part
 * that is exchanged as a whole if the adapter is defective.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param kind VPD_KIND_ADAPTER reads the data of the adapter, like RM_GetVPD(). VPD_KIND_FRU reads the data of the FRU,
 *        for example its serial number (SN), its part number (PN) and its firmware version (FW). Only the documentation
 *        of the adapter explains the other keys: PA, MN, DM, UU, CF, RI and FN. Their data can be binary.
 * @param buffer Receives the data, as a row of entries. Allocate RM_VPD_SIZE bytes, which are always enough.
 *        RM_GetNextVpdEntry() reads one entry after the other. You need not clear the buffer: the call itself writes
 *        zeros behind the last entry, and RM_GetNextVpdEntry() stops there.
 * @param length Before the call, the size of `buffer` in bytes. After the call, the size of the data in bytes.
 * @return RM_STATUS_OK if the data has been read;
 *         RM_STATUS_ERROR_MORE_DATA or RM_STATUS_ERROR_SMALL_BUFFER if the buffer is too small. Use RM_VPD_SIZE bytes;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_REGION_NOT_INITIALIZED if the adapter has no such
 *         data;
 *         RM_STATUS_ERROR_INVALID_TAG if the data of the adapter has an invalid format;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot. For a remote port, the buffer
 *         contains the data nevertheless;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetVPDV2(HBA_NAME host, HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length);

/**
 * Reads the vital product data (VPD) of an adapter of this host, or of its field-replaceable unit, like RM_GetVPDV2().
 */
RM_API RM_STATUS LRM_GetVPDV2(HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length);

#endif
