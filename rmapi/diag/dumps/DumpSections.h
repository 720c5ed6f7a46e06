// The sections of a dump. Each takes the text and, where it has records, their stream; either may be null. Unless it
// says otherwise a section gives the status of its last write (DumpWriters.h), or that of the read without which it
// writes nothing.
#pragma once

#include <cstdio>

#include "rmapi/adapters/readings/Readings.h"

// By which the sections are chosen.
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

// Bits of Options.debugMode that leave sections out.
enum : uint32_t { DEBUG_NO_REGION_DUMP = 0x10, DEBUG_NO_MEMORY_DUMP = 0x20, DEBUG_NO_SLI_DUMP = 0x40 };

// ---- Versions and the adapter (DumpSectionsAdapter.cpp). The first two write those that fit the kind, and give 0.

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

// Of adapters with an object store. The first takes the port's semaphore.
RM_API RM_STATUS Dump_FFSFirmwareVersion(HBA_NAME port, const HBA_ADAPTERATTRIBUTES* adapter, FILE* text);
RM_API RM_STATUS Dump_FFSBootBiosVersion(int board, FILE* text);

// Of converged functions.
RM_API RM_STATUS Dump_CnaDriverVersion(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaModel(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaWWN(HBA_NAME function, FILE* text, int kind);
RM_API RM_STATUS Dump_CnaSerialNumber(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaFirmwareVersion(HBA_NAME function, FILE* text);
RM_API RM_STATUS Dump_CnaBootBiosVersion(HBA_NAME function, FILE* text);

// ---- The driver (DumpSectionsDriver.cpp)

// Its parameters, without the port's semaphore held: the first writes the next two, and gives 0.
RM_API RM_STATUS Dump_DriverParams(HBA_NAME port, FILE* text, FILE* records);
RM_API RM_STATUS Dump_DriverParamsTable(HBA_NAME port, FILE* text, FILE* records);
RM_API RM_STATUS Dump_LinuxDriverParams(HBA_NAME port, FILE* text, FILE* unused);  // 1 for a driver of another system
RM_API RM_STATUS Dump_Linux7xDriverParams(FILE* text);                             // 0 without a file, as the next
RM_API RM_STATUS Dump_Linux8xDriverParams(FILE* text);

// What it shares with the adapter. The caller frees the buffer; 1 when the driver does not give it.
RM_API RM_STATUS Dump_DriverRegion(int board, uint32_t region, void** buffer, uint32_t* size);
RM_API RM_STATUS Dump_SliInterfaceDump(int board, FILE* text, FILE* records);  // all that follow; 0
RM_API RM_STATUS Dump_SliRegisters(int board, FILE* records);
RM_API RM_STATUS Dump_Slim(int board, FILE* text, FILE* records);
RM_API RM_STATUS Dump_Pcb(int board, FILE* records);
RM_API RM_STATUS Dump_Mbx(int board, FILE* records);
RM_API RM_STATUS Dump_Host_Pointers(int board, FILE* records);
RM_API RM_STATUS Dump_Port_Pointers(int board, FILE* records);
RM_API RM_STATUS Dump_Rings(int board, FILE* records);
RM_API RM_STATUS Dump_Driver_Internal(int board, FILE* records);

// ---- Configuration regions (DumpSectionsRegions.cpp)

RM_API RM_STATUS Dump_ConfigRegions(int board, FILE* text, FILE* records);
RM_API RM_STATUS Dump_ConfigRegion(int board, FILE* text, FILE* records, int region, const char* title);
RM_API RM_STATUS Dump_ConfigRegion_4_Decoded(FILE* text, const char* unused, const void* region, uint32_t size);
RM_API RM_STATUS Dump_ConfigRegion_14_Decoded(FILE* text, const char* unused, const void* region, uint32_t size);

// ---- The memory of an older adapter, as its dump table lists it (DumpSectionsMemory.cpp). 36: it has no table, or one
// without end. Failures of mailboxes as IssueMboxWithRetry tells them.

RM_API RM_STATUS Dump_HbaDump(int board, FILE* text, FILE* records);  // 1 without records
RM_API RM_STATUS Dump_CheckDumpTable(int board, uint32_t* words);
// The copy always has its last entry. The caller frees it, whatever the status.
RM_API RM_STATUS Dump_ReadDumpTable(int board, FILE* text, uint32_t** table);
// A region that cannot be read is left out; the status is that of the last.
RM_API RM_STATUS Dump_HbaMemDump(int board, FILE* records, const uint32_t* table);

// ---- Logs (DumpSectionsLogs.cpp)

RM_API RM_STATUS Dump_TamrelLogs_v2(int board, FILE* chipLog);            // of a chip in maintenance mode
RM_API RM_STATUS Dump_PellixNVLog(int board, FILE* text, FILE* records);  // 1: it cannot be read
