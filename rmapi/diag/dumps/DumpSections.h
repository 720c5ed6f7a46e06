// Writes the sections of a dump to the text file. Some functions also write records to the binary file. Both streams
// may be null.
//
// Unless its comment says otherwise, a function returns the status of its last write (see DumpWriters.h). If the data
// cannot be read, it writes nothing, and returns the status of the read.
#pragma once

#include <cstdio>

#include "rmapi/adapters/readings/Readings.h"

// The kind of an adapter. It determines which sections a dump has.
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

// Bits of Options.debugMode. Each bit omits some sections of a dump.
enum : uint32_t { DEBUG_NO_REGION_DUMP = 0x10, DEBUG_NO_MEMORY_DUMP = 0x20, DEBUG_NO_SLI_DUMP = 0x40 };

// ---- Software versions and the adapter (see DumpSectionsAdapter.cpp)

// Dump_RevisionInfo() writes all sections about the software versions, and Dump_HbaInfo() all sections about the
// adapter. The parameter `kind` (a DumpAdapterKind) determines which of the functions below they call. They always
// return RM_STATUS_OK.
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
RM_API RM_STATUS Dump_Lmsd(int board, FILE* text);  // writes the data of the transceiver

// These functions write sections for adapters whose firmware creates dumps itself. Dump_FFSFirmwareVersion() acquires
// the semaphore of the port.
RM_API RM_STATUS Dump_FFSFirmwareVersion(HBA_NAME port, const HBA_ADAPTERATTRIBUTES* adapter, FILE* text);
RM_API RM_STATUS Dump_FFSBootBiosVersion(int board, FILE* text);

// Each of these calls writes a section about one PCI function of a converged adapter.
RM_API RM_STATUS Dump_CnaDriverVersion(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaModel(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaWWN(HBA_NAME function, FILE* text, int kind);
RM_API RM_STATUS Dump_CnaSerialNumber(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaFirmwareVersion(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaBootBiosVersion(HBA_NAME function, FILE* text);

// ---- The driver (see DumpSectionsDriver.cpp)

// Calls Dump_DriverParamsTable() and Dump_LinuxDriverParams(). Always returns RM_STATUS_OK. The caller must not hold
// the semaphore of the port.
RM_API RM_STATUS Dump_DriverParams(HBA_NAME port, FILE* text, FILE* records);
// Writes a table with the name, the limits and the values of each driver parameter.
RM_API RM_STATUS Dump_DriverParamsTable(HBA_NAME port, FILE* text, FILE* records);
// Copies the parameters from the driver's configuration file to the dump. Returns RM_STATUS_ERROR if the driver is for
// another operating system.
RM_API RM_STATUS Dump_LinuxDriverParams(HBA_NAME port, FILE* text, FILE* unused);
// These functions do the work of Dump_LinuxDriverParams() for driver versions up to 7.x, and from 8.x on. If the
// configuration file cannot be read, they write nothing and return RM_STATUS_OK.
RM_API RM_STATUS Dump_Linux7xDriverParams(FILE* text);
RM_API RM_STATUS Dump_Linux8xDriverParams(FILE* text);

// Reads a data structure that the driver and the adapter share. `structure` is a DriverStructure (see
// DumpSectionsDriver.cpp). The caller must free the buffer. Returns RM_STATUS_ERROR if the driver does not return the
// structure.
RM_API RM_STATUS Dump_DriverRegion(int board, uint32_t structure, void** buffer, uint32_t* size);
// Calls the next eight functions, each of which writes one of these data structures. Always returns RM_STATUS_OK.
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

// Writes all regions, or one region. For some regions, the functions also write the decoded contents.
RM_API RM_STATUS Dump_ConfigRegions(int board, FILE* text, FILE* records);
RM_API RM_STATUS Dump_ConfigRegion(int board, FILE* text, FILE* records, int region, const char* title);
// These functions write the decoded contents of region 4 (the wake-up record) and region 14 (the product data).
RM_API RM_STATUS Dump_ConfigRegion_4_Decoded(FILE* text, const char* unused, const void* region, uint32_t size);
RM_API RM_STATUS Dump_ConfigRegion_14_Decoded(FILE* text, const char* unused, const void* region, uint32_t size);

// ---- The memory of an older adapter (see DumpSectionsMemory.cpp)
//
// The dump table of the firmware lists the areas of memory that a dump must contain. Without a valid table, the
// functions return RM_STATUS_ERROR_DUMP_NO_TABLE.

// Writes the dump table, and the areas of memory that it lists. Returns RM_STATUS_ERROR if `records` is null.
RM_API RM_STATUS Dump_HbaDump(int board, FILE* text, FILE* records);
// Reads the whole table to determine its size in words.
RM_API RM_STATUS Dump_CheckDumpTable(int board, uint32_t* words);
// Reads the table, and writes it to the text file. The caller must free the table, also after a failure.
RM_API RM_STATUS Dump_ReadDumpTable(int board, FILE* text, uint32_t** table);
// Writes the areas of memory that the table lists, and returns the status of the last area. Continues if an area cannot
// be read, but not if its address cannot be read, or if there is not enough memory.
RM_API RM_STATUS Dump_HbaMemDump(int board, FILE* records, const uint32_t* table);

// ---- Logs (see DumpSectionsLogs.cpp)

// Writes the logs of the FCoE chip, which must be in maintenance mode.
RM_API RM_STATUS Dump_TamrelLogs_v2(int board, FILE* chipLog);
// Writes the event log that the adapter stores in flash. Returns RM_STATUS_ERROR if the log cannot be read.
RM_API RM_STATUS Dump_PellixNVLog(int board, FILE* text, FILE* records);
