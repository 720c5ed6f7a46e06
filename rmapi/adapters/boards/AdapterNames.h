// Reads and changes the names of an adapter, and reads its temperature and VPD. The caller must hold the semaphore of
// the port.
#pragma once

#include "RmTypes.h"

enum ReadWwnMode {
    RIZ_READ_WWN_VOLATILE = 0,      // the names that the port is using now; they can be volatile
    RIZ_READ_WWN_NON_VOLATILE = 1,  // the names in flash
    RIZ_READ_WWN_DEFAULT = 2,       // the names that the adapter got in the factory
};
enum WriteWwnMode { RIZ_WRITE_WWN_VOLATILE = 0, RIZ_WRITE_WWN_NON_VOLATILE = 1 };

// Reads the names of a port. The parameter mode is a ReadWwnMode. Returns RM_STATUS_ERROR_INVALID_ARG for an unknown
// mode or a null pointer.
RM_STATUS ReadAdapterWWN(int board, int mode, HBA_NAME* wwpn, HBA_NAME* wwnn);
// Changes the names of a port. The driver uses them after its next start. The lower 16 bits of mode are a WriteWwnMode.
//
// If both names are zero, RIZ_WRITE_WWN_VOLATILE makes the port use the names in flash again. On an SLI-3 adapter,
// RIZ_WRITE_WWN_VOLATILE also restarts the adapter, which takes some seconds.
//
// Returns RM_STATUS_ERROR_LIBKDL if the adapter must not be restarted (Restarts.h).
RM_STATUS ChangeAdapterWWN(int board, HBA_NAME wwpn, HBA_NAME wwnn, int mode);
// Converts a name from the byte order of the network into the order in which the adapter stores it, or back. SLI-3
// adapters store a name as two little-endian 32-bit numbers.
HBA_NAME convertWwnByteOrder(bool sli4, const void* name);
// Reads the IEEE address that the adapter got in the factory, in the byte order of the adapter. The default names of
// the port are made from this address.
RM_STATUS ReadFlashIEEEAddress(int board, uint8_t address[8]);

// The value that GetBoardTemp() stores if the adapter has reached its critical temperature.
constexpr uint32_t TEMPERATURE_CRITICAL = 0xFFFFFF;
// Reads the temperature of an adapter in degrees Celsius: bits 0 to 7 are the current value, bits 8 to 15 the critical
// threshold, and the upper bits the warning threshold. 0 means that the temperature is unknown. Returns
// RM_STATUS_ERROR_HBA_OVERHEAT only together with TEMPERATURE_CRITICAL.
RM_STATUS GetBoardTemp(int board, uint32_t* temperature);

// Reads the VPD of an SLI-3 adapter's field-replaceable unit: 1508 bytes. For SLI-4 adapters, use SC_GetFRUVPD().
// Returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter has no such data.
RM_STATUS GetFRUVPD(int board, uint8_t* buffer, uint32_t* capacity);

// These functions write "ObjectHba=" and the name of a port, without a line end: printfWwn() to standard output, and
// logPrintfWwn() to the log.
void printfWwn(HBA_NAME name);
void logPrintfWwn(HBA_NAME name);
