// Writes the sections of a dump about the driver: its parameters, and the data structures that it shares with the
// adapter.
#include <algorithm>
#include <cstring>
#include <span>

#include "common/Log.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/config/driver/DriverParams.h"
#include "rmapi/diag/dumps/DumpSections.h"
#include "rmapi/diag/dumps/DumpWriters.h"

// ---- Parameters

// Writes a table with all parameters of the driver.
RM_STATUS Dump_DriverParamsTable(HBA_NAME port, FILE* text, FILE* records)
{
    uint32_t count = 0;
    // GetDriverParams() writes the parameters to gDriverParamsBuf1.
    if (const RM_STATUS failed = GetDriverParams(port, &count))
        return failed;
    std::string table = "IDX                     string      Low     High      Def      Cur  Exp  Dyn";
    for (uint32_t i = 0; i < count; ++i) {
        const RM_DriverParam& param = gDriverParamsBuf1[i];
        table += formatText("\n  %02x: %25.25s %8x %8x %8x %8x %4x %4x", i, param.name, param.low, param.high,
                            param.defaultValue, param.current, param.flags, param.activation);
    }
    trace(TRACE_DUMP, "\n count=%d.\n strlen(buf1)=%zu.", count, table.size());
    return writeDumpSection({"Driver Parameters: Table", "", SID_DRIVER_PARAMS}, table, text, records);
}

// Copies the lines with searchedText from a configuration file to the dump, and adds endText. readerName is the name of
// readFile() for the trace.
static RM_STATUS writeMatchingConfigLinesToDump(FILE* text, decltype(LinuxReadConfFile)* readFile,
                                                const char* readerName, const char* searchedText, const char* endText)
{
    uint32_t count = 0, width = 0;
    RM_STATUS status = RM_STATUS_OK;
    trace(TRACE_DUMP, "\nCalling %s, Args:\n &lineCount    =%08zx\n &maxLineLength=%08zx\n &status       =%08zx",
          readerName, uintptr_t(&count), uintptr_t(&width), uintptr_t(&status));
    // `lines` contains one line after the other. Each line has a size of `width` bytes.
    const std::unique_ptr<char[], FreeMemory> lines(readFile(&count, &width, &status));
    trace(TRACE_DUMP,
          "\nReturn from %s:\n lineCount     =%08x\n maxLineLength =%08x\n status        =%08x\n pFileBuf      =%08zx",
          readerName, count, width, status, uintptr_t(lines.get()));
    // The configuration file may be missing. Then the dump has no section about it, which is not a failure.
    if (status != RM_STATUS_OK)
        return RM_STATUS_OK;
    status = Dump_WriteStringToTxtFile(text, "", "Driver Parameters: Config File Entries", "");
    for (size_t i = 0; i < count; ++i)
        if (strstr(&lines[i * width], searchedText))
            status = Dump_WriteStringToTxtFileNoLegend(text, &lines[i * width]);
    return endText ? Dump_WriteStringToTxtFileNoLegend(text, endText) : status;
}

// Copies all lines of the configuration file to the dump, for a driver whose version is 7.x or older.
RM_STATUS Dump_Linux7xDriverParams(FILE* text)
{
    static constexpr char ANY_TEXT[] = "";
    constexpr char* NO_END_TEXT = nullptr;
    return writeMatchingConfigLinesToDump(text, LinuxReadConfFile, "LinuxReadConfFile", ANY_TEXT, NO_END_TEXT);
}

// Copies the options of the driver "frfc" to the dump, for a driver whose version is 8.x or newer. The configuration
// file also contains the options of other drivers.
RM_STATUS Dump_Linux8xDriverParams(FILE* text)
{
    return writeMatchingConfigLinesToDump(text, LinuxReadModprobeFile, "LinuxReadModprobeFile", "frfc", "\n");
}

// Copies the parameters from the driver's configuration file to the dump.
RM_STATUS Dump_LinuxDriverParams(HBA_NAME port, FILE* text, FILE*)
{
    trace(TRACE_DUMP, "\nEPT: Dump_LinuxDriverParams:");
    constexpr HBA_HANDLE UNUSED_HANDLE = 0;
    uint32_t type = 0;
    GetDriverType(port, UNUSED_HANDLE, &type);
    if (type == LINUX_UP_TO_7 || type == VMWARE_7)
        return Dump_Linux7xDriverParams(text);
    if (type == LINUX_FROM_8 || type == VMWARE_8 || type == VMWARE_13)
        return Dump_Linux8xDriverParams(text);
    return RM_STATUS_ERROR;
}

RM_STATUS Dump_DriverParams(HBA_NAME port, FILE* text, FILE* records)
{
    Dump_DriverParamsTable(port, text, records);
    Dump_LinuxDriverParams(port, text, records);
    return RM_STATUS_OK;
}

// ---- Data structures that the driver and the adapter share

namespace {

// The numbers of the data structures in the driver library. DRIVER_STRUCTURES has the same order.
enum DriverStructure : uint32_t { REGISTERS, SLIM, PCB, MAILBOX, HOST_POINTERS, PORT_POINTERS, RINGS, DRIVER_INTERNAL };

constexpr struct {
    const char* label;
    uint8_t id;               // the id of the record in the binary file
    uint8_t elementSize = 0;  // in bytes; 0 if the data structure is not an array
} DRIVER_STRUCTURES[] = {
    {"SLI Registers", 8},
    {"SLIM", 5},
    {"PCB", 132},
    {"Mailbox", 134},
    {"Host Pointers", 135},
    {"Port Pointers", 136},
    {"Cmd/Rsp Rings", 169, 32},
    {"Driver-Specific Internal Structures", 151},
};

// Calls KDL_GetDriverDumpRegion(). `size` is the size of the buffer before the call, and the size of the data structure
// afterwards. numberForTrace distinguishes the calls in the trace, and has no other effect.
int readDriverStructure(int board, uint32_t structure, void* buffer, uint32_t& size, int numberForTrace)
{
    trace(TRACE_DUMP, "\n Calling KDL_GetDriverDumpRegion(%d):", numberForTrace);
    const int result = KDL_GetDriverDumpRegion(board, structure, buffer, &size);
    trace(TRACE_DUMP, "\n After KDL_GetDriverDumpRegion: status=%d", result);
    return result;
}

// Writes one of the DRIVER_STRUCTURES to the binary file. If the driver has requested the dump, the text file also
// contains the start of the SLIM.
RM_STATUS writeDriverStructureToDump(int board, uint32_t structure, FILE* records, FILE* text = nullptr)
{
    constexpr char HEADING[] = "SLI Interface Structures";
    constexpr uint32_t SLIM_WORDS_IN_TEXT = 64;
    void* words = nullptr;
    uint32_t size = 0;
    if (const RM_STATUS failed = Dump_DriverRegion(board, structure, &words, &size))
        return failed;
    const DumpBuffer owner(static_cast<uint8_t*>(words));
    const auto& [label, id, elementSize] = DRIVER_STRUCTURES[structure];
    if (structure == SLIM && gDumpType == DUMP_BY_DRIVER)
        Dump_DumpBufferToTxtFile_Word(text, words, std::min(size / 4, SLIM_WORDS_IN_TEXT), HEADING, label);
    if (!elementSize)
        return Dump_WriteHostBlockToDmpFile(records, words, size, id, HEADING, label, NO_SWAP);
    // Omit an incomplete element at the end of the array. A program that reads the file uses the number of elements to
    // find the next record.
    const uint32_t count = size / elementSize;
    return Dump_WriteHostStructToDmpFile(records, words, count * elementSize, elementSize, count, id, HEADING, label,
                                         NO_SWAP);
}

}  // namespace

// Reads a data structure that the driver and the adapter share. The caller must free the buffer.
RM_STATUS Dump_DriverRegion(int board, uint32_t structure, void** buffer, uint32_t* size)
{
    constexpr int TOO_SMALL = 3;                    // a result of the driver library
    constexpr int FIRST_CALL = 1, SECOND_CALL = 2;  // only the trace contains these numbers
    *buffer = nullptr;
    *size = 0;
    // The buffer of the first call is too small. So this call only returns the size of the data structure.
    uint64_t unused = 0;
    uint32_t bufferSize = 0;
    if (const int result = readDriverStructure(board, structure, &unused, bufferSize, FIRST_CALL);
        result != KDL_OK && result != TOO_SMALL)
        return RM_STATUS_ERROR;
    DumpBuffer content = allocateDumpBuffer(bufferSize);
    if (!content)
        return RM_STATUS_ERROR_MEMORY;
    uint32_t length = bufferSize;
    if (readDriverStructure(board, structure, content.get(), length, SECOND_CALL) != KDL_OK)
        return RM_STATUS_ERROR;
    *buffer = content.release();
    *size = std::min(length, bufferSize);
    return RM_STATUS_OK;
}

// Writes all data structures that the driver and the adapter share.
RM_STATUS Dump_SliInterfaceDump(int board, FILE* text, FILE* records)
{
    if (Options.debugMode & DEBUG_NO_SLI_DUMP)
        return RM_STATUS_OK;
    for (uint32_t structure = 0; structure < std::size(DRIVER_STRUCTURES); ++structure)
        writeDriverStructureToDump(board, structure, records, text);
    return RM_STATUS_OK;
}

// clang-format off
RM_STATUS Dump_SliRegisters(int board, FILE* records)     { return writeDriverStructureToDump(board, REGISTERS, records); }
RM_STATUS Dump_Slim(int board, FILE* text, FILE* records) { return writeDriverStructureToDump(board, SLIM, records, text); }
RM_STATUS Dump_Pcb(int board, FILE* records)              { return writeDriverStructureToDump(board, PCB, records); }
RM_STATUS Dump_Mbx(int board, FILE* records)              { return writeDriverStructureToDump(board, MAILBOX, records); }
RM_STATUS Dump_Host_Pointers(int board, FILE* records)    { return writeDriverStructureToDump(board, HOST_POINTERS, records); }
RM_STATUS Dump_Port_Pointers(int board, FILE* records)    { return writeDriverStructureToDump(board, PORT_POINTERS, records); }
RM_STATUS Dump_Rings(int board, FILE* records)            { return writeDriverStructureToDump(board, RINGS, records); }
RM_STATUS Dump_Driver_Internal(int board, FILE* records)  { return writeDriverStructureToDump(board, DRIVER_INTERNAL, records); }
// clang-format on
