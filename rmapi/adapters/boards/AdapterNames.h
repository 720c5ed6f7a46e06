// Reads and changes the port and node names of an adapter, and reads its temperature and the VPD of its
// field-replaceable unit. The caller of each function must hold the semaphore of the port.
#pragma once

#include "RmTypes.h"

enum ReadWwnMode {
    RIZ_READ_WWN_VOLATILE = 0,      // the names that the port is using now; they can be volatile
    RIZ_READ_WWN_NON_VOLATILE = 1,  // the names in flash
    RIZ_READ_WWN_DEFAULT = 2,       // the names that the adapter got in the factory
};
enum WriteWwnMode { RIZ_WRITE_WWN_VOLATILE = 0, RIZ_WRITE_WWN_NON_VOLATILE = 1 };

// Reads the names of a port. The parameter mode is a ReadWwnMode. Returns RM_STATUS_ERROR_INVALID_ARG for an unknown
// mode or a null pointer, or the status of the driver library, the mailbox command or the region (ConfigRegions.h) if
// reading fails.
RM_STATUS ReadAdapterWWN(int board, int mode, HBA_NAME* wwpn, HBA_NAME* wwnn);
// Changes the names of a port. The driver uses the new names after it has been started again. The lower 16 bits of mode
// are a WriteWwnMode; the other bits are ignored.
//
// If both names are zero, RIZ_WRITE_WWN_VOLATILE makes the port use the names in flash again. On an SLI-3 adapter,
// RIZ_WRITE_WWN_VOLATILE also restarts the adapter. This takes some seconds. Afterwards the port is online again, even
// if the names could not be changed.
//
// Returns RM_STATUS_ERROR_LIBKDL, without a change, if the adapter must not be restarted (Restarts.h).
RM_STATUS ChangeAdapterWWN(int board, HBA_NAME wwpn, HBA_NAME wwnn, int mode);
// Converts a name from the byte order of the network into the order in which the adapter stores it, or back. SLI-3
// adapters store a name as two 32-bit numbers with the least significant byte first. SLI-4 adapters use the order of
// the network.
HBA_NAME convertWwnByteOrder(bool sli4, const void* name);
// Reads the IEEE address that the adapter got in the factory, in the byte order of the adapter. The default names of
// the port are made from this address.
RM_STATUS ReadFlashIEEEAddress(int board, uint8_t address[8]);

// The value that GetBoardTemp() stores if the adapter has reached its critical temperature.
constexpr uint32_t TEMPERATURE_CRITICAL = 0xFFFFFF;
// Reads the temperature of an adapter. Bits 0 to 7 of the result are the temperature in degrees Celsius, bits 8 to 15
// the critical threshold, and the upper bits the warning threshold. The result is 0 if the temperature cannot be read.
//
// Returns RM_STATUS_ERROR_HBA_OVERHEAT together with TEMPERATURE_CRITICAL, otherwise RM_STATUS_OK.
RM_STATUS GetBoardTemp(int board, uint32_t* temperature);

// Reads the VPD of the field-replaceable unit of an SLI-3 adapter: 1508 bytes. For SLI-4 adapters, use SC_GetFRUVPD().
// Does not change *capacity. Returns RM_STATUS_ERROR_BUFFER_TOO_SMALL if the buffer is too small, and
// RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter has no such data.
RM_STATUS GetFRUVPD(int board, uint8_t* buffer, uint32_t* capacity);

// These functions write the name of a port after the label "ObjectHba=", and no line end. In the log, the label marks
// the port to which an operation applies. printfWwn() writes to standard output, and logPrintfWwn() to the log.
void printfWwn(HBA_NAME name);
void logPrintfWwn(HBA_NAME name);
