#include "rmapi/adapters/flash/ConfigRegions.h"

#include <algorithm>

#include "MakerIds.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/commands/Timed.h"
#include "rmapi/adapters/flash/LoadList.h"
#include "rmapi/adapters/flash/RegionMailbox.h"
#include "rmapi/adapters/inventory/Capabilities.h"

const char gSigRegion8_X86[5] = "BIOS";
const char gSigRegion8_OB[5] = "OPEN";
const char gSigRegion9[5] = "EXTB";
const char gSigRegion10[5] = "EFIB";

// ---- Calls of the driver library

int BFS_IssueMboxWithRetry(int board, void* mailbox, int inSize, int outSize, int, int)
{
    constexpr uint32_t RETRIES = 3, DELAY_MS = 100;
    const bool hasSli4Mailbox = isSli4FcAdapter(board) || isDirezovCnaUsingBoardNum(board);
    return callAndLogDuration(board, "KDL_IssueMboxWithRetry", [&] {
        if (hasSli4Mailbox)
            return KDL_IssueMboxWithRetryV2(board, mailbox, SLI4_MAILBOX_WORDS, RETRIES, DELAY_MS);
        return KDL_IssueMboxWithRetry(board, mailbox, static_cast<uint32_t>(inSize), static_cast<uint32_t>(outSize),
                                      RETRIES, DELAY_MS);
    });
}

int BFS_IssueMboxWithRetryEx(int board, void* mailbox, void* data, int mode, int inWords, int outWords, int retries,
                             int delay)
{
    return callAndLogDuration(board, "KDL_IssueMboxWithRetryEx", [&] {
        return KDL_IssueMboxWithRetryEx(board, mailbox, data, static_cast<uint8_t>(mode),
                                        static_cast<uint32_t>(inWords), static_cast<uint32_t>(outWords),
                                        static_cast<uint32_t>(retries), static_cast<uint32_t>(delay));
    });
}

// Reads a configuration region or a page of the transceiver, and logs the duration of the call. "Dump" stands for
// reading.
int BFS_IssueDumpMBox(int board, int type, int region, int port, void* buffer, uint32_t* length)
{
    constexpr uint32_t START = 0;
    return callAndLogDuration(board, "KDL_IssueDumpMBox", [&] {
        return KDL_IssueDumpMBox(board, static_cast<uint32_t>(type), static_cast<uint32_t>(port),
                                 static_cast<uint32_t>(region), START, buffer, length);
    });
}

// Writes, erases or creates a configuration region, and logs the duration of the call.
RM_STATUS BFS_IssueUpdateCfgMBox(int board, int request, int region, const void* data, uint32_t length, uint32_t* out)
{
    const int result = callAndLogDuration(board, "KDL_IssueUpdateCfgMBox", [&] {
        return KDL_IssueUpdateCfgMBox(board, static_cast<uint32_t>(request), static_cast<uint32_t>(region), data,
                                      length, out);
    });
    return result == KDL_OK ? RM_STATUS_OK : RM_STATUS_ERROR_REGION_UPDATE;
}

// ---- Reading

namespace {

// Offsets in the mailbox commands MBX_DUMP_MEMORY and MBX_UPDATE_CONFIG.
constexpr size_t REQUEST = 4, REGION = 8, LENGTH = 10;
constexpr size_t LENGTH_WORD = 4;  // the word with the length of the data in the separate buffer

// A mailbox command that reads or writes a configuration region. The data are in a separate buffer.
struct RegionExchange {
    SliMailbox mailbox{};
    uint8_t data[1024] = {};

    RegionExchange(MailboxCommand command, int type, int region, uint32_t length)
    {
        constexpr uint8_t TYPE_MASK = 0xF, SEPARATE_BUFFER = 0x30;
        mailbox.command() = command;
        mailbox.bytes[REQUEST] = static_cast<uint8_t>((type & TYPE_MASK) | SEPARATE_BUFFER);
        storeLe(mailbox.bytes + REGION, static_cast<uint16_t>(region));
        mailbox.setWord(LENGTH_WORD, length);
    }
    int send(int board, uint32_t size)
    {
        constexpr int SEPARATE_BUFFER_MODE = 5;
        constexpr int RETRIES = 3, DELAY_MS = 100;
        const int words = static_cast<int>((size + 3) / 4);
        return BFS_IssueMboxWithRetryEx(board, &mailbox, data, SEPARATE_BUFFER_MODE, words, words, RETRIES, DELAY_MS);
    }
};

}  // namespace

// Finds the port number for a dump. With a wrong number, the adapter would return the transceiver data of another port.
// For a region, the number does not matter, and may still be unknown.
static RM_STATUS findPortNumberForDump(int board, int type, uint32_t& port)
{
    if (type == KDL_DUMP_TRANSCEIVER)
        return readPhysicalPortNumber(board, port);
    port = static_cast<uint32_t>(std::max(RizGetPortNumber(board), 0));
    return RM_STATUS_OK;
}

// Reads a configuration region or a page of the transceiver.
RM_STATUS BFS_GenericDumpV2(int board, int type, int region, uint32_t size, uint32_t* length, void* buffer)
{
    constexpr uint16_t NOT_SUPPORTED = 0xE0;
    // For newer adapters, the driver library has a function that reads the data.
    if (canDriverAccessFlashRegions(board)) {
        uint32_t port = 0;
        const RM_STATUS failed = findPortNumberForDump(board, type, port);
        return failed ? failed : BFS_GenericDumpV3(board, type, region, static_cast<int>(port), size, length, buffer);
    }

    // An older adapter needs a mailbox command.
    size = std::min<uint32_t>(size, sizeof RegionExchange::data);
    RegionExchange exchange(MBX_DUMP_MEMORY, type, region, size / 4);
    const int result = exchange.send(board, size);
    updateReasonForNoReplyToLastCommand(result, exchange.mailbox.status());
    if (result == KDL_MAILBOX_FAILED && exchange.mailbox.status() == NOT_SUPPORTED)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    if (const RM_STATUS failed = convertRegionStatus(result, exchange.mailbox))
        return failed;
    *length = std::min(exchange.mailbox.word(LENGTH_WORD), size);
    memcpy(buffer, exchange.data, *length);
    return RM_STATUS_OK;
}

// Reads a configuration region or a page of the transceiver, like BFS_GenericDumpV2(), but only from newer adapters.
// `port` is the number of the port on its adapter.
RM_STATUS BFS_GenericDumpV3(int board, int type, int region, int port, uint32_t size, uint32_t* length, void* buffer)
{
    constexpr uint32_t TRANSCEIVER_PAGE = 256;
    *length = size;
    switch (BFS_IssueDumpMBox(board, type, region, port, buffer, length)) {
        case KDL_OK:
            return type == KDL_DUMP_TRANSCEIVER && *length < TRANSCEIVER_PAGE ? RM_STATUS_ERROR_BAD_DATA : RM_STATUS_OK;
        case KDL_DUMP_NOT_SUPPORTED:
            return RM_STATUS_ERROR_NOT_SUPPORTED;
        case 3:
        case 5:
        case 6:  // the driver library has these three codes for a region that cannot be read
            return RM_STATUS_ERROR_REGION_UNREADABLE;
        case KDL_DUMP_NEVER_WRITTEN:
            return RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
        default:
            return RM_STATUS_ERROR;
    }
}

RM_STATUS BFS_ReadConfigRegion(int board, int region, uint32_t size, uint32_t* length, void* buffer)
{
    return BFS_GenericDumpV2(board, KDL_DUMP_REGION, region, size, length, buffer);
}

RM_STATUS checkRegionLength(RM_STATUS status, uint32_t length, uint32_t minSize)
{
    if (status != RM_STATUS_OK || length >= minSize)
        return status;
    return length ? RM_STATUS_ERROR_BAD_DATA : RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
}

// Returns whether the adapter replies at the moment. Reads a region that all SLI-4 adapters have: the address that the
// adapter got in the factory.
static bool isAdapterReplying(int board, decltype(BFS_ReadConfigRegion)* read)
{
    HBA_NAME address;
    uint32_t length = sizeof address;
    return read(board, REGION_FACTORY_ADDRESS_SLI4, sizeof address, &length, &address) == RM_STATUS_OK;
}

RM_STATUS readWholeRegion(int board, int region, void* image, uint32_t size, uint32_t minSize,
                          decltype(BFS_ReadConfigRegion)* read)
{
    // If an existing region counted as empty or missing, the caller could overwrite its data. So the region counts as
    // empty or missing only after three attempts.
    //
    // On SLI-4 adapters, a missing region is unreadable. But all regions are also unreadable while the adapter does not
    // reply for a moment. A check after the last attempt would be too late, because this moment could just have ended.
    constexpr int ATTEMPTS = 3;
    int unreadableCount = 0;
    bool repliesBeforeLastAttempt = false;
    for (int i = 0; i < ATTEMPTS; ++i) {
        const bool isLastAttempt = i == ATTEMPTS - 1;
        const bool wasAlwaysUnreadable = unreadableCount == i;
        if (isLastAttempt && wasAlwaysUnreadable)
            repliesBeforeLastAttempt = isAdapterReplying(board, read);
        uint32_t length = size;
        const RM_STATUS status = read(board, region, size, &length, image);
        const bool isUnreadable = status == RM_STATUS_ERROR_REGION_UNREADABLE;
        const bool isEmpty = status == RM_STATUS_OK && length == 0;
        if (!isUnreadable && !isEmpty)
            return checkRegionLength(status, length, minSize);
        unreadableCount += isUnreadable;
    }
    if (unreadableCount == 0)
        return RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
    const bool isMissing = unreadableCount == ATTEMPTS && repliesBeforeLastAttempt;
    return isMissing ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR_REGION_UNREADABLE;
}

static RM_STATUS readBootRegion(int board, ConfigRegion region, uint32_t size, void* image)
{
    // Region 8 (REGION_BOOT) has a shorter form for OpenBoot hosts. So it can be complete with fewer bytes.
    const uint32_t minSize = region == REGION_BOOT ? uint32_t{REGION_SIZE_BOOT_OB} : size;
    const RM_STATUS status = readWholeRegion(board, region, image, size, minSize);
    // A newer adapter may not have this boot region. The region then counts as empty.
    return status == RM_STATUS_ERROR_NOT_SUPPORTED && canDriverAccessFlashRegions(board) ? RM_STATUS_OK : status;
}

// Reads the boot settings for the BIOS of x86 hosts.
RM_STATUS BFS_ReadConfigRegion8_X86(int board, void* image)
{
    return readBootRegion(board, REGION_BOOT, REGION_SIZE_BOOT_X86, image);
}

// Reads the boot settings for OpenBoot hosts ("OB"), which the adapter stores as big-endian words. Region 8 contains
// either these settings or those for x86 hosts.
RM_STATUS BFS_ReadConfigRegion8_OB(int board, void* image)
{
    const RM_STATUS status = readBootRegion(board, REGION_BOOT, REGION_SIZE_BOOT_OB, image);
    if (status == RM_STATUS_OK)
        SwapDataBlock(image, image, REGION_SIZE_BOOT_OB);
    return status;
}

// Reads the additional boot devices for the BIOS of x86 hosts. Region 8 contains the first boot device.
RM_STATUS BFS_ReadConfigRegion9(int board, void* image)
{
    return readBootRegion(board, REGION_BOOT_DEVICES, REGION_SIZE_BOOT_DEVICES, image);
}

// Reads the boot settings for EFI hosts.
RM_STATUS BFS_ReadConfigRegion10(int board, void* image)
{
    return readBootRegion(board, REGION_EFI, REGION_SIZE_EFI, image);
}

// ---- Writing

// The position of the adapter's result in its reply, and the result if no space is reserved for the region in flash.
constexpr size_t RESULT_WORD = 3;
constexpr uint32_t RESULT_NO_SPACE = static_cast<uint32_t>(-11);

RM_STATUS BFS_WriteConfigRegionV2(int board, int region, uint32_t length, const void* image)
{
    constexpr uint16_t FAILED = 1;
    if (length > sizeof RegionExchange::data)
        return RM_STATUS_ERROR_INVALID_ARG;
    // The command contains the length in two fields.
    RegionExchange exchange(MBX_UPDATE_CONFIG, KDL_REGION_WRITE, region, length);
    storeLe(exchange.mailbox.bytes + LENGTH, static_cast<uint16_t>(length));
    memcpy(exchange.data, image, length);
    const int result = exchange.send(board, length);
    if (result == KDL_OK)
        return RM_STATUS_OK;
    // If no space is reserved for the region in flash, the region does not exist yet.
    const bool isMissing = result == KDL_MAILBOX_FAILED && exchange.mailbox.status() == FAILED &&
                           exchange.mailbox.word(RESULT_WORD) == RESULT_NO_SPACE;
    return isMissing ? RM_STATUS_ERROR_REGION_MISSING : RM_STATUS_ERROR;
}

RM_STATUS BFS_WriteConfigRegion(int board, int region, uint32_t length, const void* image)
{
    const RM_STATUS status = BFS_WriteConfigRegionV2(board, region, length, image);
    if (status != RM_STATUS_ERROR_REGION_MISSING)
        return status;
    // The flash has no space for the region yet. Create the space, and write the region again.
    if (const RM_STATUS failed = BFS_ReconstructRegion(board, region, length))
        return failed;
    return BFS_WriteConfigRegionV2(board, region, length, image);
}

RM_STATUS BFS_WriteConfigRegionSLI4(int board, int region, uint32_t length, const void* image)
{
    uint32_t result = 0;
    const auto write = [&] { return BFS_IssueUpdateCfgMBox(board, KDL_REGION_WRITE, region, image, length, &result); };
    const RM_STATUS status = write();
    if (status == RM_STATUS_OK || result != RESULT_NO_SPACE)
        return status;
    // The flash has no space for the region yet. Create the space, and write the region again.
    if (const RM_STATUS failed = BFS_ReconstructRegion(board, region, length))
        return failed;
    return write();
}

static RM_STATUS writeBootRegion(int board, ConfigRegion region, uint32_t size, const void* image)
{
    const auto write = canDriverAccessFlashRegions(board) ? BFS_WriteConfigRegionSLI4 : BFS_WriteConfigRegion;
    return write(board, region, size, image);
}

// Writes the boot settings for the BIOS of x86 hosts.
RM_STATUS BFS_WriteConfigRegion8_X86(int board, const void* image)
{
    return writeBootRegion(board, REGION_BOOT, REGION_SIZE_BOOT_X86, image);
}

// Writes the boot settings for OpenBoot hosts ("OB").
RM_STATUS BFS_WriteConfigRegion8_OB(int board, const void* image)
{
    uint8_t bigEndianWords[REGION_SIZE_BOOT_OB];  // the adapter stores the OpenBoot settings in this format
    SwapDataBlock(bigEndianWords, image, sizeof bigEndianWords);
    return writeBootRegion(board, REGION_BOOT, sizeof bigEndianWords, bigEndianWords);
}

// Writes the additional boot devices for the BIOS of x86 hosts. Region 8 contains the first boot device.
RM_STATUS BFS_WriteConfigRegion9(int board, const void* image)
{
    return writeBootRegion(board, REGION_BOOT_DEVICES, REGION_SIZE_BOOT_DEVICES, image);
}

// Writes the boot settings for EFI hosts.
RM_STATUS BFS_WriteConfigRegion10(int board, const void* image)
{
    return writeBootRegion(board, REGION_EFI, REGION_SIZE_EFI, image);
}

// ---- Reserving space for a region

static RM_STATUS recreateRegionOfConvergedAdapter(int board, int region, uint32_t length)
{
    uint32_t result = 0;
    if (region == REGION_NV_PARAMS)  // converged adapters do not have region 0
        return RM_STATUS_OK;
    if (const RM_STATUS failed = BFS_IssueUpdateCfgMBox(board, KDL_REGION_ERASE, region, nullptr, 0, &result))
        return failed;
    return BFS_IssueUpdateCfgMBox(board, KDL_REGION_CREATE, region, nullptr, length, &result);
}

// Finds the flash address of region 0. The adapter does not report this address, so the function derives it from the
// address of the first program in flash.
static RM_STATUS findFlashAddressOfRegion0(int board, uint32_t& base)
{
    constexpr uint32_t NODE_WORDS = 6;       // size of a node in the list of programs
    constexpr uint32_t PROGRAM_ADDRESS = 8;  // offset in the node
    constexpr uint32_t ADDRESS_MASK = 0xFFFFF;
    RegionMailbox mailbox;
    if (const int failed = mailbox.readMemory(board, FLASH_LIST_HEAD, 1))
        return static_cast<RM_STATUS>(failed);
    if (const int failed = mailbox.readMemory(board, loadLe<uint32_t>(mailbox.data()), NODE_WORDS))
        return static_cast<RM_STATUS>(failed);
    // There are two layouts of the flash. Each of them has its own addresses for the first program and for region 0.
    switch (loadLe<uint32_t>(mailbox.data() + PROGRAM_ADDRESS) & ADDRESS_MASK) {
        case 0x20000:
            base = 0x70000;
            return RM_STATUS_OK;
        case 0x40004:
            base = 0x1E0000;
            return RM_STATUS_OK;
        default:
            return RM_STATUS_ERROR_REGION_UPDATE;
    }
}

static int eraseSector(int board, uint32_t address)
{
    constexpr uint32_t ERASE = 0x2A;
    constexpr uint32_t DATA_SIZE = 4, DATA_OFFSET = SliMailbox::DATA_START;
    RegionMailbox mailbox{};
    mailbox.command() = MBX_LOAD_FLASH;
    mailbox.setWord(1, FLASH_UNLOCK << 8 | ERASE);
    mailbox.setWord(2, address);
    // The next two words describe the data in the mailbox. An erase command contains only 4 bytes of data, which are 0.
    mailbox.setWord(3, DATA_SIZE);
    mailbox.setWord(4, DATA_OFFSET);
    return mailbox.send(board);
}

// Sends the request KDL_REGION_CREATE or KDL_REGION_CLEAN_UP.
static int sendRegionRequest(int board, uint8_t request, int region, uint32_t length)
{
    constexpr uint8_t WITHOUT_DATA_BUFFER = 0x10;
    RegionMailbox mailbox{};
    mailbox.command() = MBX_UPDATE_CONFIG;
    mailbox.bytes[REQUEST] = request | WITHOUT_DATA_BUFFER;
    storeLe(mailbox.bytes + REGION, static_cast<uint16_t>(region));
    // The command contains the length in two fields.
    storeLe(mailbox.bytes + LENGTH, static_cast<uint16_t>(length));
    mailbox.setWord(LENGTH_WORD, length);
    return mailbox.send(board);
}

RM_STATUS BFS_ReconstructRegion(int board, int region, uint32_t length)
{
    constexpr uint32_t SECTOR_SIZE = 4096, NO_LENGTH = 0;
    constexpr int NO_REGION = 0;
    if (IsDrusselUsingBoardNum(board))  // also true for all other converged adapters
        return recreateRegionOfConvergedAdapter(board, region, length);
    uint32_t base = 0;
    if (const RM_STATUS failed = findFlashAddressOfRegion0(board, base))
        return failed;
    // Each region has a sector of its own. So the other regions keep their contents.
    int result = eraseSector(board, base + static_cast<uint32_t>(region) * SECTOR_SIZE);
    // First send a clean-up request, which contains no region number. Then create the region.
    if (result == KDL_OK)
        result = sendRegionRequest(board, KDL_REGION_CLEAN_UP, NO_REGION, NO_LENGTH);
    if (result == KDL_OK)
        result = sendRegionRequest(board, KDL_REGION_CREATE, region, length);
    return static_cast<RM_STATUS>(result);
}

// In spite of their names, these two functions do nothing. They exist because other programs may call them.
void BFS_PrintConfigRegion8_X86(const void*) {}
void BFS_PrintConfigRegion10(const void*) {}
