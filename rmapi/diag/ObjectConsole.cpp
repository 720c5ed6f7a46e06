#include "rmapi/diag/ObjectConsole.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <memory>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/diag/DPort.h"
#include "rmapi/diag/dumps/DumpObject.h"

// ---- Checking arguments and printing failures

// The numbers of the commands in ObjectConsole.h
enum Command {
    COUNT_OBJECTS = 1,
    READ_SIZE,
    LIST_USUAL_OBJECTS,
    LIST_DIRECTORY,
    READ_OBJECT,
    WRITE_OBJECT,
    DELETE_OBJECT,
    FORCE_DUMP,
    SET_LINK_STATE,
    SET_DPORT_MODE,
    READ_DPORT_RESULTS
};

constexpr RM_STATUS INVALID_ARGUMENT = RM_STATUS_ERROR_INVALID_ARG;

// Prints an error and returns false if a name is missing or too long. If the command also needs a file, `direction`
// must be "Input" or "Output".
static bool checkNamesAndPrintError(Command command, const char* name, const char* direction = nullptr,
                                    const char* file = nullptr)
{
    if (strlen(name) >= OBJECT_NAME_SIZE) {
        rm_printf("Error: ObjectName too big, limit %d\n", OBJECT_NAME_SIZE - 1);
        return false;
    }
    const bool isFileMissing = direction && !*file;
    if (*name && !isFileMissing)
        return true;

    const bool expectsDirectory = command == COUNT_OBJECTS || command == LIST_DIRECTORY;
    if (!*name)
        rm_printf("Error:  %s\n", expectsDirectory ? "Invalid ObjectName" : "ObjectName not specified");
    else
        rm_printf("Error:  %s FileName not specified\n", direction);
    rm_printf("Syntax: ZozIro DirezovTest <wwpn> %d <ObjectName>", command);
    if (direction)
        rm_printf(" <%s FileName>", direction);
    rm_printf("\n");
    return false;
}

// Prints a message if the status of a command is a failure. Returns the same status.
static RM_STATUS printIfFailed(RM_STATUS status, const char* name, const char* action = "reading")
{
    if (status == OBJECT_NOT_FOUND)
        rm_printf("Error: Cannot find object: %s\n", name);
    else if (status != RM_STATUS_OK)
        rm_printf("Error %s %s: status %d\n", action, name, status);
    return status;
}

// Converts a decimal number, or a hexadecimal number that begins with "0x". Returns 0 for any other text.
static int parseNumber(const char* text)
{
    const bool isHex = text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
    return int(std::clamp<long long>(strtoll(text, nullptr, isHex ? 16 : 10), INT_MIN, INT_MAX));
}

// ---- Sizes and listings

static RM_STATUS DIREZOVTST_GetObjectListCount(int board, const char* name)
{
    if (!checkNamesAndPrintError(COUNT_OBJECTS, name))
        return INVALID_ARGUMENT;
    uint32_t count = 0;
    if (const RM_STATUS failed = SLI_CFG_GetObjectListCount(board, name, &count))
        return printIfFailed(failed, name);
    rm_printf("ObjectCount for %s%s is %d\n", *name == '/' ? "" : "/", name, count);
    return RM_STATUS_OK;
}

static RM_STATUS DIREZOVTST_GetObjectSize(int board, const char* name)
{
    if (!checkNamesAndPrintError(READ_SIZE, name))
        return INVALID_ARGUMENT;
    uint32_t size = 0;
    if (const RM_STATUS failed = SLI_CFG_GetObjectSize(board, name, &size))
        return printIfFailed(failed, name);
    rm_printf("ObjectSize for %s is %d\n", name, size);
    return RM_STATUS_OK;
}

// Prints the sizes of the objects that most adapters have.
static RM_STATUS DIREZOVTST_ListObjects_Quick(int board)
{
    static constexpr const char* quickList[] = {
        "/prg/srb.prg",      "/prg/sp_boot.prg",  "/prg/sp_common.prg", "/prg/sp_fc3.prg",  "/prg/sp_fc4.prg",
        "/prg/sp_ntr.prg",   "/prg/sp_fbt.prg",   "/prg/sp_diags.prg",  "/prg/ulp_fc3.prg", "/prg/ulp_fc4.prg",
        "/prg/ulp_ntr.prg",  "/prg/ulp_fbt.prg",  "/prg/ulp_diags.prg", "/prg/wol.prg",     "/vpd/fc_pf.vpd",
        "/vpd/fc_bf.vpd",    "/vpd/fc_vf.vpd",    "/vpd/ntr_pf.vpd",    "/vpd/ntr_bf.vpd",  "/vpd/ntr_vf.vpd",
        "/vpd/iscsi_pf.vpd", "/vpd/iscsi_bf.vpd", "/vpd/iscsi_vf.vpd",  "/xrom/fc.xrom",    "/xrom/ntr.xrom",
        "/xrom/iscsi.xrom",  "/dbg/dump.bin",
    };
    rm_printf("Size\t\tName\n");
    for (const char* name : quickList)
        if (uint32_t size = 0; SLI_CFG_GetObjectSize(board, name, &size) == RM_STATUS_OK)
            rm_printf("%-9d\t%s\n", size, name);
    rm_printf("\n");
    return RM_STATUS_OK;
}

static RM_STATUS DIREZOVTST_PrintObject(const char* directory, const uint8_t* entry)
{
    enum Type { NORMAL, DIRECTORY, LINKED };
    constexpr size_t NAME_WIDTH = 24;
    if (!directory || !entry)
        return INVALID_ARGUMENT;
    // The upper three bits of the fourth byte are the type, which decides what the number means.
    ByteReader in(entry, OBJECT_ENTRY_SIZE);
    in.skip(3);
    const int type = in.u8() >> 5;
    const uint32_t number = in.u32le();
    const std::string name = in.text(NAME_WIDTH), revision = in.text(in.remaining());

    // The name of the root directory is "/", so no other "/" must follow.
    const bool isRoot = strlen(directory) < 2;
    rm_printf("\t%s%s%s:\tType: 0x%x ", directory, isRoot ? "" : "/", name.c_str(), type);
    if (type == NORMAL)
        rm_printf("(Normal)    bytes: %d    ", number);
    else if (type == DIRECTORY)
        rm_printf("(Directory) elements: %d ", number);
    else if (type == LINKED)
        rm_printf("(Linked)    handle: %d   ", number);
    else
        rm_printf("(Unknown)   info: x%08x  ", number);
    rm_printf("\tRevName: %s\n", revision.c_str());
    return RM_STATUS_OK;
}

// The adapter may report a size that is much too large. The buffer is not initialized, so that the system provides
// memory only for the used part.
static std::unique_ptr<uint8_t[]> allocateBuffer(uint64_t size)
{
    return std::unique_ptr<uint8_t[]>(size > INT_MAX ? nullptr : new (std::nothrow) uint8_t[size]);
}

static RM_STATUS DIREZOVTST_ListObjects(int board, const char* directory)
{
    if (!checkNamesAndPrintError(LIST_DIRECTORY, directory))
        return INVALID_ARGUMENT;
    constexpr int ONLY_COUNT = 0;
    uint32_t count = 0;
    const RM_STATUS countStatus = SLI_CFG_ListObjects(board, nullptr, ONLY_COUNT, directory, &count);
    if (countStatus != RM_STATUS_OK && countStatus != RM_STATUS_ERROR_MORE_DATA)
        return printIfFailed(countStatus, directory);
    rm_printf("%s directory object count: %d\n\n", directory, count);

    const auto entries = allocateBuffer(uint64_t(count) * OBJECT_ENTRY_SIZE);
    if (!entries)
        return RM_STATUS_ERROR_NO_RESOURCE;
    if (const RM_STATUS failed = SLI_CFG_ListObjects(board, entries.get(), int(count), directory, &count))
        return printIfFailed(failed, directory);
    for (size_t i = 0; i < count; ++i)
        DIREZOVTST_PrintObject(directory, &entries[i * OBJECT_ENTRY_SIZE]);
    return RM_STATUS_OK;
}

// ---- Contents

static RM_STATUS writeFile(const char* path, const uint8_t* content, size_t size)
{
    FILE* file = fopen(path, "wbe");
    if (!file) {
        rm_printf("Error opening file %s:\n", path);
        return RM_STATUS_ERROR;
    }
    // With a buffer, fwrite() would count data that have not reached the file yet.
    setvbuf(file, nullptr, _IONBF, 0);
    const size_t written = fwrite(content, 1, size, file);
    const bool isClosed = fclose(file) == 0;
    rm_printf("%d bytes written\n", int(written));
    return written == size && isClosed ? RM_STATUS_OK : RM_STATUS_ERROR_WRITING_FILE;
}

static RM_STATUS DIREZOVTST_ReadObject(int board, const char* name, const char* file)
{
    if (!checkNamesAndPrintError(READ_OBJECT, name, "Output", file))
        return INVALID_ARGUMENT;
    rm_printf("Output FileName: %s\n", file);
    rm_printf("ObjectName: %s\n", name);
    constexpr int ONLY_SIZE = 0;
    uint32_t size = 0;
    const RM_STATUS sizeStatus = SLI_CFG_ReadObject(board, name, nullptr, ONLY_SIZE, &size);
    if (sizeStatus != RM_STATUS_OK && sizeStatus != RM_STATUS_ERROR_MORE_DATA)
        return printIfFailed(sizeStatus, name);
    rm_printf("ObjectSize: %d bytes\n", size);

    const uint64_t bufferSize = (uint64_t(size) + 3) / 4 * 4;  // SLI_CFG_ReadObject() needs a multiple of 4
    const auto content = allocateBuffer(bufferSize);
    if (!content)
        return RM_STATUS_ERROR_NO_RESOURCE;
    if (const RM_STATUS failed = SLI_CFG_ReadObject(board, name, content.get(), int(bufferSize), &size))
        return printIfFailed(failed, name);
    rm_printf("%d bytes read\n", size);
    return writeFile(file, content.get(), size);
}

static RM_STATUS DIREZOVTST_WriteObject(int board, const char* name, const char* file)
{
    if (!checkNamesAndPrintError(WRITE_OBJECT, name, "Input", file))
        return INVALID_ARGUMENT;
    rm_printf("Input FileName: %s\n", file);
    rm_printf("ObjectName: %s\n", name);
    return printIfFailed(FFS_DownloadFile(board, name, file), name, "writing");
}

static RM_STATUS DIREZOVTST_DeleteObject(int board, const char* name)
{
    if (!checkNamesAndPrintError(DELETE_OBJECT, name))
        return INVALID_ARGUMENT;
    rm_printf("Deleting ObjectName: %s\n", name);
    return printIfFailed(SLI_CFG_DeleteObject(board, name), name, "deleting");
}

// Makes the firmware create a dump, and store it as an object in flash.
static RM_STATUS DIREZOVTST_ForceDump(int board)
{
    return Dump_ForceFFSDump(board);
}

// ---- Link diagnostics
//
// These commands may take the port out of service. The port stays out of service until the user enters another command
// that brings it back.

// Sends a state of four bits to the adapter. The library itself only uses two states: LinkDiagnosticState::ENTER and
// LEAVE (see Guards.h).
static RM_STATUS DIREZOVTST_FcoeSetLinkDiagState(int board, int bits)
{
    if (bits < 0x01 || bits > 0x0F) {
        rm_printf("Error: p1(Bits) must be 0x01 - 0x0F \n");
        return INVALID_ARGUMENT;
    }
    return SC_Perform_FcoeSetLinkDiagState(board, uint8_t(bits));
}

static RM_STATUS DIREZOVTST_FcoeSetDPortMode(int board, int mode, int command)
{
    if (mode != DPORT_MODE_TEST || (command != DPORT_START && command != DPORT_STOP)) {
        rm_printf("Error: p1(Mode) must be 0; p2(Stop) must be 0 or 1\n");
        return INVALID_ARGUMENT;
    }
    return SC_Perform_FcoeSetDPortMode(board, mode, command, nullptr, nullptr);
}

static void printDPortTestPhases(const _RM_DIAG_RESULTS_DPORT& results)
{
    constexpr char HEADING_FORMAT[] = "%4s %3s %5s %11s %12s %10s %10s\n";
    rm_printf(HEADING_FORMAT, "Pass", "Err", "Phase", "PhaseResult", "PhaseLatency", "LocDetErrs", "RemDetErrs");
    rm_printf(HEADING_FORMAT, "----", "---", "-----", "-----------", "------------", "----------", "----------");
    for (int i = 0; i < results.NumPhases; ++i) {
        const RM_DPortPhase& phase = results.phases[i];
        const int hasErrors = phase.flags & DPORT_PHASE_HAS_ERRORS;
        rm_printf("%4x %3x %5x %11x ", i, hasErrors, phase.Phase, phase.PhaseResult);
        if (hasErrors)  // then PhaseLatency contains the number of errors that this port has detected
            rm_printf("%12s %10x %10x\n", "", phase.PhaseLatency, phase.RemDetErrs);
        else
            rm_printf("%12x\n", phase.PhaseLatency);
    }
}

static RM_STATUS DIREZOVTST_FcoeGetDPortResults(int board)
{
    _RM_DIAG_RESULTS_DPORT results{};
    if (const RM_STATUS failed = SC_Perform_FcoeGetDPortResults(board, &results)) {
        rm_printf("FCOE_GET_DPORT_RESULTS: Error\n");
        return failed;
    }
    rm_printf("\nFCOE_GET_DPORT_RESULTS: Success\n");
    rm_printf("BuffersRequired:   %x\n", results.BuffersRequired);
    rm_printf("FrameSize:         %x\n", results.FrameSize);
    rm_printf("LinkDistance:      %x\n", results.LinkDistance);
    rm_printf("NumPhases:         %x\n", results.NumPhases);
    rm_printf("OverallTestResult: %x\n", results.OverallTestResult);
    rm_printf("RoundTripLatency:  %x\n\n", results.RoundTripLatency);
    printDPortTestPhases(results);
    return RM_STATUS_OK;
}

// Runs a debug command for the objects in flash or for the link. ObjectConsole.h lists the commands with their
// arguments p1 and p2.
RM_STATUS CRM_DirezovTest(HBA_NAME port, int command, const char* p1, const char* p2, const char*, const char*,
                          const char*, void*)
{
    constexpr uint32_t FIBRE_CHANNEL_FAMILY = 0xE200, CONVERGED_FAMILY = 0xE260;
    const int board = RizGetBoardNumber(&port);
    if (const uint32_t family = AdapterFamily(board); family != FIBRE_CHANNEL_FAMILY && family != CONVERGED_FAMILY)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    const char* firstArgument = p1 ? p1 : "";
    const char* secondArgument = p2 ? p2 : "";
    switch (command) {
        case COUNT_OBJECTS:
            return DIREZOVTST_GetObjectListCount(board, firstArgument);
        case READ_SIZE:
            return DIREZOVTST_GetObjectSize(board, firstArgument);
        case LIST_USUAL_OBJECTS:
            return DIREZOVTST_ListObjects_Quick(board);
        case LIST_DIRECTORY:
            return DIREZOVTST_ListObjects(board, firstArgument);
        case READ_OBJECT:
            return DIREZOVTST_ReadObject(board, firstArgument, secondArgument);
        case WRITE_OBJECT:
            return DIREZOVTST_WriteObject(board, firstArgument, secondArgument);
        case DELETE_OBJECT:
            return DIREZOVTST_DeleteObject(board, firstArgument);
        case FORCE_DUMP:
            return DIREZOVTST_ForceDump(board);
        case SET_LINK_STATE:
            return DIREZOVTST_FcoeSetLinkDiagState(board, parseNumber(firstArgument));
        case SET_DPORT_MODE:  // ignores the first argument: the mode is always DPORT_MODE_TEST
            return DIREZOVTST_FcoeSetDPortMode(board, DPORT_MODE_TEST, parseNumber(secondArgument));
        case READ_DPORT_RESULTS:
            return DIREZOVTST_FcoeGetDPortResults(board);
        default:
            return INVALID_ARGUMENT;
    }
}
