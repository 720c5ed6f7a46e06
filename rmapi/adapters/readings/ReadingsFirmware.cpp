// What the firmware of an adapter tells of itself and of the boot BIOS.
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

static constexpr size_t ADDRESS_START = 2;  // the 6 bytes of an address follow 2 others in flash

// ---- Adapters below SLI-4

// Words of the answer to MBX_READ_REV. Which of them mean something is told by bits of byte 7.
enum RevisionWord { REV_PROGRAM = 4, REV_KERNEL = 7, REV_OPERATIONAL = 8, REV_SLI1 = 13, REV_SLI2 = 18, REV_SLI3 = 18 };
static constexpr size_t REV_VALID = 7;
static constexpr uint8_t REV_VALID_PROGRAMS = 0x40, REV_VALID_SLI3 = 0x04;

static const char* programName(uint8_t type)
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

static void showRevision(const SliMailbox& answer, RevisionWord word, char* text, int board)
{
    const uint32_t revision = answer.word(word);
    ShowEncodedRev(&revision, text, board);
}

static bool readRevisions(int board, AddlHbaAttributes& record)
{
    SliMailbox answer{};
    trace(TRACE_SEMAPHORE, "getAddlHbaAttributes: calling ReadRev: ");
    if (ReadRev(board, &answer, 0) != 0)
        return false;
    const uint32_t program = answer.word(REV_PROGRAM);
    if (!(answer.bytes[REV_VALID] & REV_VALID_PROGRAMS)) {
        snprintf(record.smFirmwareText, sizeof record.smFirmwareText, "%08X (%d.%d%d%c%d)", program, program >> 24,
                 program >> 20 & 0xF, program >> 16 & 0xF, program >> 8 & 0xFF, program & 0xFF);
        return true;
    }
    copyText(record.smFirmwareText, programName(program >> 24));
    showRevision(answer, REV_SLI1, record.sli1Revision, board);
    showRevision(answer, REV_SLI2, record.sli2Revision, board);
    showRevision(answer, REV_KERNEL, record.kernelRevision, board);
    showRevision(answer, REV_OPERATIONAL, record.opFirmwareRevision, board);
    return true;
}

// Not every firmware knows this form.
static bool readSli3Revision(int board, AddlHbaAttributes& record)
{
    SliMailbox answer{};
    bool knowsIt;
    trace(TRACE_SEMAPHORE, "getAddlHbaAttributes: calling ReadRev (version SLI3): ");
    if (checkCommandSupport(knowsIt, [&] { return RM_STATUS(ReadRev(board, &answer, 1)); }) != RM_STATUS_OK)
        return false;
    if (!knowsIt || !(answer.bytes[REV_VALID] & REV_VALID_SLI3))
        return true;
    const uint8_t type = answer.word(REV_PROGRAM) >> 24;
    copyText(record.smFirmwareText, type == PROGRAM_SLI3 ? "SLI-3 Overlay" : programName(type));
    showRevision(answer, REV_SLI3, record.sli3Revision, board);
    return true;
}

static bool readAddress(int board, AddlHbaAttributes& record)
{
    uint8_t address[8] = {};
    trace(TRACE_SEMAPHORE, "getAddlHbaAttributes: calling ReadFlashIEEEAddress: ");
    if (ReadFlashIEEEAddress(board, address) != RM_STATUS_OK)
        return false;
    std::reverse(address, address + 4);
    std::reverse(address + 4, address + 8);
    std::copy(address + ADDRESS_START, std::end(address), record.ieeeAddress);
    return true;
}

static bool readBootBios(int board, AddlHbaAttributes& record)
{
    constexpr int NONE = 2;
    BootBiosImages images;
    trace(TRACE_SEMAPHORE, "getAddlHbaAttributes: calling IsBootBiosEnabled: ");
    const bool isSure = readBootBiosState(board, record.bootBiosState, images) == 0;
    if (!isSure || record.bootBiosState == NONE)
        return isSure;
    WakeupRecord wakeup;
    trace(TRACE_SEMAPHORE, "getAddlHbaAttributes: calling ReadWakeupParms: ");
    if (ReadWakeupParms(board, &wakeup) != 0)
        return false;
    const bool hasExpansionRom = HasExpansionRom(AdapterFamily(board)) == 0;
    const uint32_t program = (hasExpansionRom ? wakeup.expansionRom : wakeup.bootBios).words[0];
    BootBiosImage* end = images.images + images.enabledCount + images.disabledCount;
    const BootBiosImage* image = std::find_if(std::begin(images.images), end,
                                              [=](const BootBiosImage& found) { return found.id.words[0] == program; });
    if (program == 0 || image == end)
        return true;
    char version[sizeof record.bootBiosVersion] = "";
    GetVersionString(reinterpret_cast<const uint8_t*>(&image->id), version);
    copyText(record.bootBiosVersion, version);
    return true;
}

RM_STATUS getAddlHbaAttributes(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaAttributes* record, const void*)
{
    const int board = RizGetBoardNumber(port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    *record = {};
    const PortSemaphore semaphore(*port, handle, __func__);
    if (!semaphore)
        return RM_STATUS_ERROR_HBA_BUSY;
    record->hasRevisions = readRevisions(board, *record) && readSli3Revision(board, *record);
    record->hasIeeeAddress = readAddress(board, *record);
    record->deviceId = getBoardPciInfo(board).device;
    record->hasBootBios = readBootBios(board, *record);
    return RM_STATUS_OK;
}

// ---- SLI-4

static bool readRevisionsSLI4(int board, AddlHbaAttributesSLI4& record)
{
    enum { REV_FIRST = 8, REV_FIRST_NAME = 9, REV_SECOND = 13, REV_SECOND_NAME = 14 };  // words of the answer
    constexpr size_t NAME_LENGTH = 16;
    constexpr int VERSION = 4;
    Sli4Mailbox answer{};
    if (ReadRev4(board, &answer, VERSION) != 0)
        return false;
    const uint32_t first = answer.word(REV_FIRST), second = answer.word(REV_SECOND);
    ShowEncodedRev(&first, record.spRevisionText, board);
    ShowEncodedRev(&second, record.ulpRevisionText, board);
    memcpy(record.spName, answer.bytes + 4 * REV_FIRST_NAME, NAME_LENGTH);
    memcpy(record.ulpName, answer.bytes + 4 * REV_SECOND_NAME, NAME_LENGTH);
    return true;
}

static void readFlashSLI4(int board, AddlHbaAttributesSLI4& record)
{
    constexpr size_t ADDRESS_LENGTH = 6;
    uint8_t address[8] = {};
    trace(TRACE_SEMAPHORE, "getAddlHbaAttributesSLI4: calling ReadFlashIEEEAddress: ");
    if (ReadFlashIEEEAddress(board, address) == RM_STATUS_OK)
        std::copy(address + ADDRESS_START, std::end(address), record.ieeeAddress);
    else
        std::fill_n(record.ieeeAddress, ADDRESS_LENGTH, 0xFF);

    char versions[64] = "";
    if (SLI_CFG_GetFwVersion(board, versions) != RM_STATUS_OK)
        return;
    copyText(record.activeFwVersion, {versions, strnlen(versions, 32)});
    copyText(record.flashFwVersion, {versions + 32, strnlen(versions + 32, 32)});
    record.hasFirmwareVersions = true;
}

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
    record->hasRevisions = readRevisionsSLI4(board, *record);
    if (isSli4FcType(functionType))
        readFlashSLI4(board, *record);
    record->secureFwState = NOT_SUPPORTED;
    if (hasFeature(*port, FEATURE_SECURE_FW_SUPPORTED)) {
        uint32_t state;
        trace(TRACE_ADAPTER, "getAddlHbaAttributesSLI4: calling IsSecureFwEnabled: ");
        IsSecureFwEnabled(board, &state);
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
