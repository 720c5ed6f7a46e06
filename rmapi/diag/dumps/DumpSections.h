// The sections of a dump. Each function writes one section to the text file. Some also write records to the binary
// file. Both streams may be null.
//
// Unless a comment says otherwise, a function returns the status of its last write (see DumpWriters.h). If the data
// cannot be read, it writes nothing and returns the status of the read.
#pragma once

#include <cstdio>

#include "rmapi/adapters/readings/Readings.h"

// The kind of adapter determines which sections a dump has.
enum DumpAdapterKind {
    DUMP_OLDER_FC = 0,
    DUMP_CNA_ISCSI = 1,
    DUMP_CNA_FCOE = 2,
    DUMP_CNA_NIC = 3,
    DUMP_DIREZOV_FC = 4,
    DUMP_DIREZOV_CNA = 5,
    DUMP_ZEVUDE = 7,
};
constexpr bool isConvergedFunction(int kind)
{
    return kind == DUMP_CNA_ISCSI || kind == DUMP_CNA_FCOE || kind == DUMP_CNA_NIC;
}
constexpr bool hasFcDriver(int kind)
{
    return kind != DUMP_CNA_ISCSI && kind != DUMP_CNA_NIC;
}

// Bits of Options.debugMode that omit sections
enum : uint32_t { DEBUG_NO_REGION_DUMP = 0x10, DEBUG_NO_MEMORY_DUMP = 0x20, DEBUG_NO_SLI_DUMP = 0x40 };

// ---- Software versions and the adapter (see DumpSectionsAdapter.cpp)

// These two functions write all sections of this group that the kind of adapter has. They always return RM_STATUS_OK.
RM_API RM_STATUS Dump_RevisionInfo(HBA_NAME port, const HBA_ADAPTERATTRIBUTES* adapter, FILE* text, FILE* records,
                                   int kind);
RM_API RM_STATUS Dump_HbaInfo(HBA_NAME port, int board, const HBA_ADAPTERATTRIBUTES* adapter,
                              const AddlHbaAttributes* firmware, const HBA_PORTATTRIBUTES* names, FILE* text,
                              FILE* records, int kind);

RM_API RM_STATUS Dump_OSVersion(FILE* text, FILE* records);
RM_API RM_STATUS Dump_DriverVersion(HBA_NAME port, const HBA_ADAPTERATTRIBUTES* adapter, FILE* text, FILE* records);
RM_API RM_STATUS Dump_DirezeVersion(FILE* text, FILE* records);
RM_API RM_STATUS Dump_Model(const HBA_ADAPTERATTRIBUTES* adapter, FILE* text, FILE* records);
RM_API RM_STATUS Dump_WWN(const HBA_PORTATTRIBUTES* names, FILE* text, FILE* records);
RM_API RM_STATUS Dump_SerialNumber(const HBA_ADAPTERATTRIBUTES* adapter, FILE* text, FILE* records);
RM_API RM_STATUS Dump_FirmwareVersion(const HBA_ADAPTERATTRIBUTES* adapter, const AddlHbaAttributes* firmware,
                                      FILE* text, FILE* records);
RM_API RM_STATUS Dump_BootBiosVersion(const AddlHbaAttributes* firmware, FILE* text, FILE* records);
RM_API RM_STATUS Dump_Lmsd(int board, FILE* text);  // the transceiver

// Sections of newer adapters. The first function acquires the semaphore of the port.
RM_API RM_STATUS Dump_FFSFirmwareVersion(HBA_NAME port, const HBA_ADAPTERATTRIBUTES* adapter, FILE* text);
RM_API RM_STATUS Dump_FFSBootBiosVersion(int board, FILE* text);

// Sections of functions of converged adapters
RM_API RM_STATUS Dump_CnaDriverVersion(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaModel(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaWWN(HBA_NAME function, FILE* text, int kind);
RM_API RM_STATUS Dump_CnaSerialNumber(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaFirmwareVersion(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaBootBiosVersion(HBA_NAME function, FILE* text);

// ---- The driver (see DumpSectionsDriver.cpp)

// Writes the parameters of the driver, as Dump_DriverParamsTable() and Dump_LinuxDriverParams() do. Always returns
// RM_STATUS_OK. The caller must not hold the semaphore of the port.
RM_API RM_STATUS Dump_DriverParams(HBA_NAME port, FILE* text, FILE* records);
RM_API RM_STATUS Dump_DriverParamsTable(HBA_NAME port, FILE* text, FILE* records);
RM_API RM_STATUS Dump_LinuxDriverParams(HBA_NAME port, FILE* text, FILE* unused);  // RM_STATUS_ERROR for other systems
// These two functions also return RM_STATUS_OK if there is no configuration file.
RM_API RM_STATUS Dump_Linux7xDriverParams(FILE* text);
RM_API RM_STATUS Dump_Linux8xDriverParams(FILE* text);

// Reads a data structure that the driver and the adapter share. The caller must free the buffer. Returns
// RM_STATUS_ERROR if the driver does not return the structure.
RM_API RM_STATUS Dump_DriverRegion(int board, uint32_t region, void** buffer, uint32_t* size);
// Writes the sections of the eight functions below. Always returns RM_STATUS_OK.
RM_API RM_STATUS Dump_SliInterfaceDump(int board, FILE* text, FILE* records);
RM_API RM_STATUS Dump_SliRegisters(int board, FILE* records);
RM_API RM_STATUS Dump_Slim(int board, FILE* text, FILE* records);
RM_API RM_STATUS Dump_Pcb(int board, FILE* records);
RM_API RM_STATUS Dump_Mbx(int board, FILE* records);
RM_API RM_STATUS Dump_Host_Pointers(int board, FILE* records);
RM_API RM_STATUS Dump_Port_Pointers(int board, FILE* records);
RM_API RM_STATUS Dump_Rings(int board, FILE* records);
RM_API RM_STATUS Dump_Driver_Internal(int board, FILE* records);

// ---- Configuration regions in the flash (see DumpSectionsRegions.cpp)

RM_API RM_STATUS Dump_ConfigRegions(int board, FILE* text, FILE* records);
RM_API RM_STATUS Dump_ConfigRegion(int board, FILE* text, FILE* records, int region, const char* title);
RM_API RM_STATUS Dump_ConfigRegion_4_Decoded(FILE* text, const char* unused, const void* region, uint32_t size);
RM_API RM_STATUS Dump_ConfigRegion_14_Decoded(FILE* text, const char* unused, const void* region, uint32_t size);

// ---- The memory of an older adapter (see DumpSectionsMemory.cpp)
//
// The firmware has a dump table, which lists the areas of memory that a dump contains. The functions return
// RM_STATUS_ERROR_DUMP_NO_TABLE if there is no table, or if it has no last entry. If a mailbox command fails, they
// return the status of IssueMboxWithRetry().

RM_API RM_STATUS Dump_HbaDump(int board, FILE* text, FILE* records);  // returns RM_STATUS_ERROR if records is null
RM_API RM_STATUS Dump_CheckDumpTable(int board, uint32_t* words);     // reads the size of the table
// Reads the table, including its last entry, and writes it to the text file. The caller must free the table, also after
// a failure.
RM_API RM_STATUS Dump_ReadDumpTable(int board, FILE* text, uint32_t** table);
// Writes the memory that the table lists. Omits an area that cannot be read. Returns the status of the last area.
RM_API RM_STATUS Dump_HbaMemDump(int board, FILE* records, const uint32_t* table);

// ---- Logs (see DumpSectionsLogs.cpp)

// Writes the logs of the FCoE chip, which must be in maintenance mode.
RM_API RM_STATUS Dump_TamrelLogs_v2(int board, FILE* chipLog);
RM_API RM_STATUS Dump_PellixNVLog(int board, FILE* text, FILE* records);  // RM_STATUS_ERROR if it is unreadable
