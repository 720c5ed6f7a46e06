// Reads the firmware versions, the IEEE address and the state of the boot BIOS of an adapter.
#include <algorithm>

#include "common/Log.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/boards/Learned.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/readings/Readings.h"

// The flash contains the IEEE address in a field of 8 bytes. The first two bytes of this field are not used.
static constexpr size_t ADDRESS_START = 2;

// The functions in this file trace each step while they hold the semaphore of a port. These traces are enabled together
// with the traces of the semaphore itself.
static constexpr TraceBit TRACE_WHILE_HOLDING_PORT = TRACE_SEMAPHORE;

// ---- SLI-3 adapters

// 32-bit words in the reply to MBX_READ_REV. Word 18 contains the revision of the SLI-3 program if the command
// requested SLI3_FORM, and the revision of the SLI-2 program otherwise.
enum RevisionWord { REV_PROGRAM = 4, REV_KERNEL = 7, REV_OPERATIONAL = 8, REV_SLI1 = 13, REV_SLI2 = 18, REV_SLI3 = 18 };
static constexpr size_t REV_VALID = 7;  // the byte of the reply that says which words are valid
static constexpr uint8_t REV_VALID_PROGRAMS = 0x40, REV_VALID_SLI3 = 0x04;
static constexpr int DEFAULT_FORM = 0, SLI3_FORM = 1;  // the two forms of the reply that ReadRev() can request

static const char* getProgramName(uint8_t type)
{
    switch (type) {
        case 0:
            return "None (Warm Start Mode)";
        case PROGRAM_FIRMWARE:
            return "Initial Firmware";
        case PROGRAM_SLI1:
            return "SLI-1 Overlay";
        case PROGRAM_SLI2:
            return "SLI-2 Overlay";
        default:
            return "Unknown";
    }
}

static void formatFirmwareRevision(const SliMailbox& reply, RevisionWord word, char* text, int board)
{
    const uint32_t revision = reply.word(word);
    ShowEncodedRev(&revision, text, board);
}

// Reads the revisions of the programs. smFirmwareText receives the name of the program that the adapter is running.
static bool readFirmwareRevisions(int board, AddlHbaAttributes& record)
{
    SliMailbox reply{};
    trace(TRACE_WHILE_HOLDING_PORT, "getAddlHbaAttributes: calling ReadRev: ");
    if (ReadRev(board, &reply, DEFAULT_FORM) != 0)
        return false;
    const uint32_t program = reply.word(REV_PROGRAM);
    // Without valid revisions, the text contains only the id of the program, as a whole number and split into its
    // parts.
    if (!(reply.bytes[REV_VALID] & REV_VALID_PROGRAMS)) {
        snprintf(record.smFirmwareText, sizeof record.smFirmwareText, "%08X (%d.%d%d%c%d)", program, program >> 24,
                 program >> 20 & 0xF, program >> 16 & 0xF, program >> 8 & 0xFF, program & 0xFF);
        return true;
    }
    copyText(record.smFirmwareText, getProgramName(program >> 24));
    formatFirmwareRevision(reply, REV_SLI1, record.sli1Revision, board);
    formatFirmwareRevision(reply, REV_SLI2, record.sli2Revision, board);
    formatFirmwareRevision(reply, REV_KERNEL, record.kernelRevision, board);
    formatFirmwareRevision(reply, REV_OPERATIONAL, record.opFirmwareRevision, board);
    return true;
}

// Reads the revision of the SLI-3 program. If the firmware is too old to report this revision, changes nothing and
// returns true.
static bool readSli3Revision(int board, AddlHbaAttributes& record)
{
    SliMailbox reply{};
    bool isSupported;
    trace(TRACE_WHILE_HOLDING_PORT, "getAddlHbaAttributes: calling ReadRev (version SLI3): ");
    // checkSupportBySendingCommand() calls sendCommand(), and finds out whether the firmware supports the command.
    const auto sendCommand = [&] { return RM_STATUS(ReadRev(board, &reply, SLI3_FORM)); };
    if (checkSupportBySendingCommand(isSupported, sendCommand) != RM_STATUS_OK)
        return false;
    if (!isSupported || !(reply.bytes[REV_VALID] & REV_VALID_SLI3))
        return true;
    // smFirmwareText is the name of the program that the adapter is running. For an SLI-3 program,
    // readFirmwareRevisions() has only written "Unknown".
    const uint8_t type = reply.word(REV_PROGRAM) >> 24;
    copyText(record.smFirmwareText, type == PROGRAM_SLI3 ? "SLI-3 Overlay" : getProgramName(type));
    formatFirmwareRevision(reply, REV_SLI3, record.sli3Revision, board);
    return true;
}

static bool readIeeeAddress(int board, AddlHbaAttributes& record)
{
    uint8_t address[8] = {};
    trace(TRACE_WHILE_HOLDING_PORT, "getAddlHbaAttributes: calling ReadFlashIEEEAddress: ");
    if (ReadFlashIEEEAddress(board, address) != RM_STATUS_OK)
        return false;
    // The adapter stores the address as two 32-bit numbers with the least significant byte first.
    std::reverse(address, address + 4);
    std::reverse(address + 4, address + 8);
    std::copy(address + ADDRESS_START, std::end(address), record.ieeeAddress);
    return true;
}

// Finds the image of the boot BIOS that the adapter loads when it starts. Returns null if the adapter loads none of
// these images.
static const BootBiosImage* findImageInUse(int board, const WakeupRecord& wakeup, const BootBiosImages& images)
{
    const bool hasRom = HasExpansionRom(AdapterFamily(board)) == HAS_EXPANSION_ROM;
    const uint32_t firstWordOfId = (hasRom ? wakeup.expansionRom : wakeup.bootBios).words[0];  // identifies the image
    const BootBiosImage* end = images.images + images.enabledCount + images.disabledCount;
    const BootBiosImage* image =
        std::find_if(images.images, end, [=](const BootBiosImage& each) { return each.id.words[0] == firstWordOfId; });
    return firstWordOfId == 0 || image == end ? nullptr : image;
}

// Reads the state of the boot BIOS, and the version of the image that the adapter uses. Returns false after a failure,
// but true if there is no boot BIOS.
static bool readBootBiosStateAndVersion(int board, AddlHbaAttributes& record)
{
    constexpr int NO_BOOT_BIOS = 2;
    BootBiosImages images;
    trace(TRACE_WHILE_HOLDING_PORT, "getAddlHbaAttributes: calling IsBootBiosEnabled: ");
    if (readBootBiosState(board, record.bootBiosState, images) != 0)
        return false;
    if (record.bootBiosState == NO_BOOT_BIOS)
        return true;
    WakeupRecord wakeup;
    trace(TRACE_WHILE_HOLDING_PORT, "getAddlHbaAttributes: calling ReadWakeupParms: ");
    if (ReadWakeupParms(board, &wakeup) != 0)
        return false;

    const BootBiosImage* image = findImageInUse(board, wakeup, images);
    if (!image)
        return true;
    char version[sizeof record.bootBiosVersion] = "";
    GetVersionString(reinterpret_cast<const uint8_t*>(&image->id), version);
    copyText(record.bootBiosVersion, version);
    return true;
}

// Reads additional attributes of an SLI-3 adapter, which the HBA API does not have.
RM_STATUS getAddlHbaAttributes(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaAttributes* record, const void*)
{
    const int board = RizGetBoardNumber(port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    *record = {};
    const PortSemaphore semaphore(*port, handle, __func__);
    if (!semaphore)
        return RM_STATUS_ERROR_HBA_BUSY;
    record->hasRevisions = readFirmwareRevisions(board, *record) && readSli3Revision(board, *record);
    record->hasIeeeAddress = readIeeeAddress(board, *record);
    record->deviceId = getBoardPciInfo(board).device;
    record->hasBootBios = readBootBiosStateAndVersion(board, *record);
    return RM_STATUS_OK;
}

// ---- SLI-4 adapters

// An SLI-4 adapter has two processors, "SP" and "ULP". Reads the names and the revisions of their firmware.
static bool readFirmwareRevisionsSLI4(int board, AddlHbaAttributesSLI4& record)
{
    enum { SP_REVISION = 8, SP_NAME = 9, ULP_REVISION = 13, ULP_NAME = 14 };  // 32-bit words of the reply
    constexpr size_t NAME_LENGTH = 16, WORD_SIZE = 4;
    constexpr int UNUSED = 0;
    Sli4Mailbox reply{};
    if (ReadRev4(board, &reply, UNUSED) != 0)
        return false;
    const uint32_t spRevision = reply.word(SP_REVISION), ulpRevision = reply.word(ULP_REVISION);
    ShowEncodedRev(&spRevision, record.spRevisionText, board);
    ShowEncodedRev(&ulpRevision, record.ulpRevisionText, board);
    memcpy(record.spName, reply.bytes + WORD_SIZE * SP_NAME, NAME_LENGTH);
    memcpy(record.ulpName, reply.bytes + WORD_SIZE * ULP_NAME, NAME_LENGTH);
    return true;
}

static void readIeeeAddressAndVersionsSLI4(int board, AddlHbaAttributesSLI4& record)
{
    constexpr size_t ADDRESS_LENGTH = 6, VERSION_SIZE = 32;
    constexpr uint8_t UNKNOWN_ADDRESS = 0xFF;
    uint8_t address[8] = {};
    trace(TRACE_WHILE_HOLDING_PORT, "getAddlHbaAttributesSLI4: calling ReadFlashIEEEAddress: ");
    if (ReadFlashIEEEAddress(board, address) == RM_STATUS_OK)
        std::copy(address + ADDRESS_START, std::end(address), record.ieeeAddress);
    else
        std::fill_n(record.ieeeAddress, ADDRESS_LENGTH, UNKNOWN_ADDRESS);

    char versions[2 * VERSION_SIZE] = "";  // the active version, followed by the version in flash
    if (SLI_CFG_GetFwVersion(board, versions) != RM_STATUS_OK)
        return;
    copyText(record.activeFwVersion, {versions, strnlen(versions, VERSION_SIZE)});
    copyText(record.flashFwVersion, {versions + VERSION_SIZE, strnlen(versions + VERSION_SIZE, VERSION_SIZE)});
    record.hasFirmwareVersions = true;
}

// Reads additional attributes of an SLI-4 adapter, which the HBA API does not have.
RM_STATUS getAddlHbaAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaAttributesSLI4* record, const void*,
                                   int functionType)
{
    constexpr int32_t NOT_SUPPORTED = -1;
    const int board = RizGetBoardNumber(port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    *record = {};
    const PortSemaphore semaphore(*port, handle, __func__);
    if (!semaphore)
        return RM_STATUS_ERROR_HBA_BUSY;
    record->hasRevisions = readFirmwareRevisionsSLI4(board, *record);
    if (isSli4FcType(functionType))
        readIeeeAddressAndVersionsSLI4(board, *record);
    record->secureFwState = NOT_SUPPORTED;
    if (hasFeature(*port, FEATURE_SECURE_FW_SUPPORTED)) {
        uint32_t state;
        trace(TRACE_ADAPTER, "getAddlHbaAttributesSLI4: calling IsSecureFwEnabled: ");
        IsSecureFwEnabled(board, &state);  // also sets the state after a failure
        record->secureFwState = int32_t(state);
    }
    return RM_STATUS_OK;
}

RM_STATUS getBootAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, ControllerBootAttributes* record,
                                uint8_t* bootState)
{
    const int board = RizGetBoardNumber(port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    if (record)
        *record = {};
    const PortSemaphore semaphore(*port, handle, __func__);
    if (!semaphore)
        return RM_STATUS_ERROR_HBA_BUSY;
    if (record)
        if (const RM_STATUS failed = SC_PerformCommonGetCntlAddlAttributes(board, record))
            return failed;
    return SC_PerformCommonGetBootConfig(board, bootState);
}
