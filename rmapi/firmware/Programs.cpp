#include "rmapi/firmware/Programs.h"

#include <algorithm>

#include "common/FieldText.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/adapters/flash/LoadList.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "rmapi/firmware/FlashCommands.h"
#include "rmapi/firmware/Keys.h"
#include "rmapi/firmware/checks/Compatibility.h"
#include "rmapi/firmware/checks/ImageFamilies.h"

// ---- Checks

RM_STATUS readAcceptedProgramsFromVpd(int board, std::string& list)
{
    // If the driver has not read the product data from the adapter yet, it returns empty texts. Then the inventory
    // reads the product data from the adapter.
    KdlVpdInfo info{.version = 1};
    if (TVXKDLGetVPD(board, &info, sizeof info) == KDL_OK && (info.model[0] || info.programTypes[0])) {
        list = fieldText(info.programTypes);
        return RM_STATUS_OK;
    }
    const HbaPort* port = getInventory().GetHbaPortObject(static_cast<unsigned>(board));
    if (!port)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    // The product data contain the list in the field V3.
    const ReadResult<PortVpd> vpd = port->GetOrReadVpd();
    list = vpd ? vpd->v3Text : "";
    return vpd.status;
}

// Sets the flag to OEM_PLATFORM if the adapter was made for a server manufacturer. These adapters have the feature
// FEATURE_ZOV_VORSTA.
static RM_STATUS readOemFlag(int board, uint8_t& flag)
{
    HBA_NAME port;
    bool isOem = false;
    const RM_STATUS failed =
        RizGetWwpn(board, &port) == 0 ? checkIfFeatureIsSupported(port, FEATURE_ZOV_VORSTA, isOem) : RM_STATUS_ERROR;
    flag = isOem ? OEM_PLATFORM : 0;
    return failed;
}

// Reads the product data up to three times, because the adapter may be busy.
FirmwareRules::FirmwareRules(int board) : board(board), family(AdapterFamily(board))
{
    constexpr int ATTEMPTS = 3;
    constexpr uint32_t PAUSE = 1'000'000;  // in microseconds
    for (int attempt = 1; attempt <= ATTEMPTS && !areUsable; ++attempt) {
        if (attempt > 1)
            riz_usleep(PAUSE);
        const RM_STATUS flagStatus = readOemFlag(board, oemFlag),
                        listStatus = readAcceptedProgramsFromVpd(board, vpdList);
        const RM_STATUS failed = flagStatus ? flagStatus : listStatus;
        // An adapter with damaged firmware may need this download. Then the table in ImageFamilies.cpp decides which
        // firmware the adapter accepts.
        const bool isAdapterDamaged = attempt == ATTEMPTS && failed == RM_STATUS_ERROR_MAILBOX_FAILED;
        areUsable = !failed || isAdapterDamaged;
    }
}

uint32_t checkProgramIsComplete(FILE* file, uint64_t offset, const Image_header& header)
{
    if (!hasGoodChecksum(header))
        return IMAGE_BAD_CHECKSUM;
    const bool isCutShort = header.length < sizeof header || checkMinFileLength(file, offset + header.length) != 0;
    if (isCutShort)
        return IMAGE_END_OF_FILE;
    return checkFileChecksum(file, offset, header.length) == 0 ? 0 : IMAGE_BAD_CHECKSUM;
}

// Checks that the adapter accepts a program with this id. The list in the product data of the adapter decides. If this
// list does not decide (see ListResult), the table in ImageFamilies.cpp decides.
static uint32_t checkAdapterAcceptsProgramId(const FirmwareRules& rules, const ProgramId& id)
{
    const ListResult listResult = checkProgramByVpdList(rules.vpdList.c_str(), id, rules.oemFlag);
    if (listResult.isRefused) {
        trace(TRACE_ADAPTER,
              "[StartRelativeDownload] eVPD_EXIST_NO_MATCH. (board:%d, ProgType:0x%x, ID:0x%x). ZOV_Vorsta: FALSE. "
              "Returning as Incompatible...\n",
              rules.board, id.type(), id.family());
        return IMAGE_INCOMPATIBLE;
    }
    // The table contains no test programs. They are accepted without a check.
    if (listResult.needsCheckByFamilyTable())
        return id.type() == PROGRAM_TEST
                   ? 0
                   : checkProgramByFamilyTable(static_cast<int>(rules.family), id, static_cast<char>(rules.oemFlag));
    trace(TRACE_ADAPTER,
          "[StartRelativeDownload] fVPDProgTypeMatch = %d. Use eVPD (board:%d, ProgType:0x%x, ID:0x%x)\n",
          listResult.verdict, rules.board, id.type(), id.family());
    return 0;
}

uint32_t checkAdapterAcceptsProgram(const FirmwareRules& rules, FILE* file, uint64_t offset, const Image_header& header)
{
    if (rules.family == FAMILY_WITHOUT_PROGRAMS)
        return IMAGE_INCOMPATIBLE;
    if (const uint32_t refused = checkAdapterAcceptsProgramId(rules, header.id))
        return refused;
    // Boot code contains the PCI device id of its adapter. A download only checks this id for FAMILY_QUENOR.
    if (rules.family != FAMILY_QUENOR || header.id.type() != PROGRAM_BOOT_BIOS)
        return 0;
    return seekTo(file, offset + sizeof header) ? ValidatePellixOrQuenorBootProgId(file, rules.family)
                                                : IMAGE_FILE_ERROR;
}

// ---- Writing

// Sends the key of a signed program to the adapter, which otherwise refuses the program. Only FAMILY_QUENOR needs keys,
// and not for boot code.
static uint32_t installKeyForSignedProgram(const FirmwareRules& rules, FILE* file, uint64_t offset,
                                           const Image_header& header, uint8_t* signedFlag)
{
    if (rules.family != FAMILY_QUENOR || header.id.type() == PROGRAM_BOOT_BIOS)
        return 0;
    if (!seekTo(file, offset + sizeof header))
        return IMAGE_FILE_ERROR;
    const uint32_t failed = AuthenticatePRG(static_cast<uint32_t>(rules.board), file, &header, signedFlag);
    if (failed)
        trace(TRACE_ADAPTER,
              "[StartRelativeDownload] PRG: ERROR_IMAGE_NOT_DIGITALLY_SIGNED.(Type: 0x%x, ID: 0x%x). Returning "
              "Incorrect FW Sig...\n",
              header.id.type(), header.id.family());
    return failed;
}

// Lets the adapter choose a free part of its flash for the program, and erase it.
static uint32_t eraseFlashForProgram(int board, const Image_header& header)
{
    constexpr size_t ID_WORD = 4;
    constexpr uint32_t NO_ADDRESS = 0;  // the adapter chooses the address
    FlashCommand command(MBX_LOAD_PROGRAM, FLASH_DATA_IN_MAILBOX | FLASH_ERASE, NO_ADDRESS, header.length);
    command.setWord(ID_WORD, header.id.words[0]);
    command.setWord(ID_WORD + 1, header.id.words[1]);
    const uint32_t failed = command.sendAndIdentifyFailure(board, FLASH_NO_SPACE);
    if (failed == FLASH_NO_SPACE)
        trace(TRACE_ADAPTER,
              "[StartRelativeDownload] *** ERASE_FLASH failed. IssueMboxWithRetry returned NO_FLASH_MEM_AVAIL (0x%x)\n",
              failed);
    return failed;
}

// Sends the data of a program to the adapter. If asWords is true, the file contains big-endian words. If `temporary` is
// true, the adapter does not start with the program yet. Returns FLASH_BAD_SIGNATURE if the adapter refuses the
// signature.
static uint32_t sendProgramData(int board, FILE* file, uint32_t size, bool asWords, bool temporary)
{
    constexpr uint32_t NO_ADDRESS = 0;  // the adapter has chosen the address
    const uint8_t flags = FLASH_DATA_IN_MAILBOX | (temporary ? FLASH_TEMPORARY : 0);
    return forEachPiece(size, [&](uint32_t, uint32_t length, bool isLast) {
        FlashCommand command(MBX_LOAD_PROGRAM, flags | (isLast ? FLASH_LAST_PIECE : 0), NO_ADDRESS, length);
        if (isLast)
            trace(TRACE_ADAPTER, "[StartRelativeDownload] Setting load_cmplt bit to 1.  *Last packet*\n");
        return command.readPiece(file, asWords) ? command.sendAndIdentifyFailure(board, FLASH_BAD_SIGNATURE)
                                                : IMAGE_FILE_ERROR;
    });
}

// Treats WAKEUP_NO_SLOT as a success: the adapter needs no entry in the wake-up record for programs of this type, such
// as test programs.
static uint32_t ignoreMissingWakeupRecordEntry(uint32_t result)
{
    return result == WAKEUP_NO_SLOT ? 0 : result;
}

// Enters a program in the wake-up record of the adapter, which from now on starts with this program.
static uint32_t enterProgramInAdapterRecord(int board, const ProgramId& id)
{
    const uint32_t failed = ignoreMissingWakeupRecordEntry(UpdateWakeupParms(board, &id));
    // The program is complete. So its part of the firmware no longer counts as half-written (see HalfWritten.h).
    if (!failed)
        endPart(board, getFirmwarePartBit(id));
    return failed;
}

// Enters a program in a copy of the wake-up record. The caller later sends this copy to the adapter.
static uint32_t enterProgramInWakeupRecordCopy(int board, const ProgramId& id, bool isInFlash, WakeupRecord& record)
{
    // UpdateTempWakeupParms() also copies a boot BIOS from flash to the expansion ROM.
    if (isInFlash)
        return ignoreMissingWakeupRecordEntry(UpdateTempWakeupParms(board, &id, &record));
    setProgramInWakeupRecord(board, id, record);
    return 0;
}

// Writes a program to flash. eraseMode and dataMode are those of StartRelativeDownload().
static uint32_t writeProgram(int board, int eraseMode, int dataMode, FILE* file, uint64_t offset,
                             const Image_header& header, bool temporary)
{
    if (!seekTo(file, offset))
        return IMAGE_FILE_ERROR;
    GetAdapterState(board);  // waits until the adapter is ready
    if (eraseMode == ERASE_FREE_SPACE) {
        if (const uint32_t failed = eraseFlashForProgram(board, header))
            return failed;
    }
    return sendProgramData(board, file, header.length, dataMode == DATA_AS_WORDS, temporary);
}

// Checks one program, and writes it to flash if writesProgram is true. If `temporary` is true, the adapter does not
// start with the program yet: the function only enters the program in wakeupRecord and programList. "Relative" means
// that the adapter itself chooses the address in flash.
uint32_t StartRelativeDownload(const FirmwareRules& rules, int eraseMode, int dataMode, FILE* file,
                               WakeupRecord* wakeupRecord, bool temporary, ProgramList* programList, bool writesProgram,
                               uint8_t* signedFlag)
{
    const int board = rules.board;
    const uint64_t offset = getReadPosition(file);
    Image_header header;
    if (const uint32_t failed = readHeader(file, header))
        return failed;
    if (!hasGoodChecksum(header))
        return IMAGE_BAD_CHECKSUM;
    if (const uint32_t refused = checkAdapterAcceptsProgram(rules, file, offset, header))
        return refused;
    if (const uint32_t damaged = checkProgramIsComplete(file, offset, header))
        return damaged;
    // The adapter also needs the key if writesProgram is false, because the caller then writes the program as a part of
    // an image.
    if (const uint32_t refused = installKeyForSignedProgram(rules, file, offset, header, signedFlag))
        return refused;

    if (writesProgram) {
        if (const uint32_t failed = writeProgram(board, eraseMode, dataMode, file, offset, header, temporary))
            return failed;
    }

    if (!temporary)
        return enterProgramInAdapterRecord(board, header.id);
    const bool isInFlash = writesProgram;
    if (const uint32_t failed = enterProgramInWakeupRecordCopy(board, header.id, isInFlash, *wakeupRecord))
        return failed;
    if (programList)
        programList->push_back(header.id);
    return 0;
}

// ---- Deleting

static uint32_t deleteProgram(int board, const ProgramId& id)
{
    return static_cast<uint32_t>(DeleteLoadEntry(board, reinterpret_cast<const uint8_t*>(&id)));
}

// Deletes all programs of this type from the flash.
uint32_t DeleteImageType(int board, uint8_t type)
{
    ProgramList inFlash;
    if (const uint32_t failed = readFlashProgramIds(board, inFlash))
        return failed;
    for (const ProgramId& id : inFlash) {
        if (const uint32_t failed = id.type() == type ? deleteProgram(board, id) : 0)
            return failed;
    }
    return 0;
}

ProgramList listProgramsInWakeupRecord(const WakeupRecord& record)
{
    return {record.initialProgram, record.bootBios, record.sli1,        record.sli2,
            record.sli3,           record.sli4,     record.expansionRom};
}

// Deletes the programs that the adapter does not need.
uint32_t CleanFlash(int board)
{
    constexpr uint8_t ID_OF_KEPT_TEST_PROGRAM = 0xF8;
    WakeupRecord record;
    if (ReadWakeupParms(board, &record))
        return static_cast<uint32_t>(MBX_READ_FAILED);
    ProgramList inFlash, keep = listProgramsInWakeupRecord(record);
    if (const uint32_t failed = readFlashProgramIds(board, inFlash))
        return failed;
    // Besides the programs in the wake-up record, one test program is kept. The reason is unknown.
    const auto test = std::ranges::find_if(
        inFlash, [](auto& id) { return id.type() == PROGRAM_TEST && id.family() == ID_OF_KEPT_TEST_PROGRAM; });
    if (test != inFlash.end())
        keep.push_back(*test);
    DeleteOldPRGs(board, keep);
    return 0;
}

void DeleteOldPRGs(int board, std::span<const ProgramId> keepList)
{
    ProgramList inFlash;
    if (readFlashProgramIds(board, inFlash))
        return;
    for (const ProgramId& id : inFlash) {
        if (std::ranges::count(keepList, id)) {
            trace(TRACE_ADAPTER, "[DeleteOldPRGs]Skip this Entry, load pointers match.\n");
            continue;
        }
        trace(TRACE_ADAPTER, "[DeleteOldPRGs]Add this Entry to delete list: %08x %08x\n", id.words[0], id.words[1]);
        if (const uint32_t failed = deleteProgram(board, id))
            trace(TRACE_ADAPTER, "[DeleteOldPRGs]\t returnStat=0x%08x, mbxStatus=0x%08x\n", failed,
                  gErrorData.load().status);
    }
}
