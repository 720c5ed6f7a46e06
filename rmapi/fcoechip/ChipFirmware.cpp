// Checks and downloads firmware files of the chip. A firmware file consists of a header, the image and a trailer. All
// of them are sequences of little-endian words.
#include "rmapi/fcoechip/ChipFirmware.h"

#include <sys/stat.h>

#include <new>
#include <optional>
#include <vector>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "common/Log.h"
#include "common/security/FirmwareFiles.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/fcoechip/ChipSender.h"
#include "rmapi/fcoechip/ChipSession.h"

namespace {

struct zozovi_image_hdr_t {
    uint32_t unread[2];  // not checked
    uint32_t version;
    uint32_t file_length;
    uint32_t image_length;
    uint32_t unread2[2];  // not checked
    uint32_t checksum_offset;
};

// The trailer at the end of the file. Its type is called a header, because the error messages below contain the name
// zozovi_version_hdr_t.
struct zozovi_version_hdr_t {
    uint32_t padded;  // 1 if there is padding between the image and this trailer, otherwise 0
    uint32_t type;
    uint32_t version;
    uint32_t checksum;  // all words before this trailer, combined by "exclusive or"
};

struct ChipFile {
    std::string bytes;
    uint32_t type = 0;
};

struct FileError {
    uint32_t code;
    const char* message;
};

}  // namespace

constexpr size_t WORD_SIZE = sizeof(uint32_t);
constexpr uint32_t CANNOT_OPEN = 400;

constexpr char ZOZOVI_FW_FILE_OPEN_ERROR[] = "\nZozovi Firmware File Open Error:";
constexpr char ZOZOVI_FW_FILE_VALIDATION_ERROR[] = "\nZozovi Firmware File Validation Error:";
// clang-format off
constexpr FileError ZOZOVI_FW_FILE_VALIDATION_ERROR_1 = {401, "\nError 1: File Size is not mod-4"};
constexpr FileError ZOZOVI_FW_FILE_VALIDATION_ERROR_2 = {402, "\nError 2: zozovi_image_hdr_t.file_length != file size: "};
constexpr FileError ZOZOVI_FW_FILE_VALIDATION_ERROR_3 = {403, "\nError 3: 32-bit XOR Checksum Error: "};
constexpr FileError ZOZOVI_FW_FILE_VALIDATION_ERROR_4 = {404, "\nError 4: zozovi_image_hdr_t.version != zozovi_version_hdr_t.version"};
constexpr FileError ZOZOVI_FW_FILE_VALIDATION_ERROR_5 = {405, "\nError 5: zozovi_image_hdr_t.checksum_offset != file size minus 4 bytes"};
constexpr FileError ZOZOVI_FW_FILE_VALIDATION_ERROR_6 = {406, "\nError 6: zozovi_version_hdr_t.padded: invalid"};
constexpr FileError ZOZOVI_FW_FILE_VALIDATION_ERROR_7 = {407, "\nError 7: zozovi_image_hdr_t.image_length: invalid"};
constexpr FileError ZOZOVI_FW_FILE_VALIDATION_ERROR_8 = {408, "\nError 8: zozovi_image_hdr_t.image_length: invalid"};
constexpr FileError ZOZOVI_FW_FILE_VALIDATION_ERROR_9 = {409, "\nError 9: zozovi_version_hdr_t.type: invalid"};
// clang-format on

// ---- Checks

static uint32_t logAndReturnFileError(const FileError& error)
{
    rm_fprintf(LogFp, "%s%s", ZOZOVI_FW_FILE_VALIDATION_ERROR, error.message);
    return error.code;
}

static uint32_t logAndReturnOpenError()
{
    rm_fprintf(LogFp, "%s", ZOZOVI_FW_FILE_OPEN_ERROR);
    return CANNOT_OPEN;
}

static uint32_t checkChecksum(const std::string& bytes, uint32_t stored)
{
    // The checksum covers the whole file, except for the trailer at its end.
    uint32_t sum = 0;
    for (size_t offset = 0; offset < bytes.size() - sizeof(zozovi_version_hdr_t); offset += WORD_SIZE)
        sum ^= loadLe<uint32_t>(&bytes[offset]);
    if (sum == stored)
        return RM_STATUS_OK;
    const uint32_t code = logAndReturnFileError(ZOZOVI_FW_FILE_VALIDATION_ERROR_3);
    rm_fprintf(LogFp, "CS(internal)=0x%08X, CS(computed)=0x%08X", stored, sum);
    return code;
}

static uint32_t checkHeaderFields(const zozovi_image_hdr_t& header, const zozovi_version_hdr_t& trailer)
{
    const size_t maxImageLength = header.file_length - sizeof trailer;
    // If a rule is not fulfilled, its error is reported. Without padding, the image fills the file up to the trailer.
    // With padding, the image is shorter.
    const std::pair<bool, const FileError&> rules[] = {
        {header.version == trailer.version, ZOZOVI_FW_FILE_VALIDATION_ERROR_4},
        {header.checksum_offset == header.file_length - WORD_SIZE, ZOZOVI_FW_FILE_VALIDATION_ERROR_5},
        {trailer.padded <= 1, ZOZOVI_FW_FILE_VALIDATION_ERROR_6},
        {trailer.padded || header.image_length == maxImageLength, ZOZOVI_FW_FILE_VALIDATION_ERROR_7},
        {!trailer.padded || header.image_length < maxImageLength, ZOZOVI_FW_FILE_VALIDATION_ERROR_8},
        {trailer.type == 1 || trailer.type == 2, ZOZOVI_FW_FILE_VALIDATION_ERROR_9},  // there are only these two types
    };
    for (const auto& [isFulfilled, error] : rules)
        if (!isFulfilled)
            return logAndReturnFileError(error);
    return RM_STATUS_OK;
}

static uint32_t checkLengthChecksumAndHeader(ChipFile& file)
{
    const size_t size = file.bytes.size();
    const auto header = ByteReader(file.bytes.data(), size).raw<zozovi_image_hdr_t>();
    if (header.file_length != size || size < sizeof header + sizeof(zozovi_version_hdr_t)) {
        const uint32_t code = logAndReturnFileError(ZOZOVI_FW_FILE_VALIDATION_ERROR_2);
        rm_fprintf(LogFp, "Int=%d, Ext=%zu", header.file_length, size);  // the length in the header, the real length
        return code;
    }
    const auto trailer = loadLe<zozovi_version_hdr_t>(&file.bytes[size - sizeof(zozovi_version_hdr_t)]);
    file.type = trailer.type;
    const uint32_t code = checkChecksum(file.bytes, trailer.checksum);
    return code ? code : checkHeaderFields(header, trailer);
}

// Returns RM_STATUS_OK, a code from 400 to 409 if the file is faulty, or RM_STATUS_ERROR_MEMORY if it is too large.
static uint32_t readAndCheckFirmwareFile(const char* path, ChipFile& file, uint32_t& length)
try {
    constexpr off_t MAX_FILE_SIZE = 256 << 20;
    if (isTracing(TRACE_FCOE_CHIP))
        rm_printf("\nEPT: VerifyZozoviFirmwareFile: \n pFileName=%s", path ? path : "");
    struct stat fileStatus;
    if (!path || stat(path, &fileStatus) != 0)
        return logAndReturnOpenError();
    length = uint32_t(fileStatus.st_size);
    // If a file has several faults, the first of these checks decides which error the caller receives.
    if (length % WORD_SIZE != 0)
        return logAndReturnFileError(ZOZOVI_FW_FILE_VALIDATION_ERROR_1);
    if (fileStatus.st_size > MAX_FILE_SIZE)
        return RM_STATUS_ERROR_MEMORY;
    constexpr bool FOLLOWS_FOREIGN_LINKS = true;  // because the function only reads the file
    const Descriptor opened = openFirmwareFile(path, FOLLOWS_FOREIGN_LINKS);
    if (!opened || !readWholeFile(opened.get(), file.bytes, MAX_FILE_SIZE))
        return logAndReturnOpenError();
    // Another process can have changed the file since stat(). So check the length of the content, too.
    if (file.bytes.size() % WORD_SIZE != 0)
        return logAndReturnFileError(ZOZOVI_FW_FILE_VALIDATION_ERROR_1);
    return checkLengthChecksumAndHeader(file);
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_MEMORY;
}

uint32_t VerifyZozoviFirmwareFile(const char* path, uint32_t* imageType, uint32_t* fileLength)
{
    ChipFile file;
    const uint32_t code = readAndCheckFirmwareFile(path, file, *fileLength);
    if (code == RM_STATUS_OK)
        *imageType = file.type;
    return code;
}

// Converts a code that describes a fault of a firmware file to an RM_STATUS. There is only one status for all faults of
// the content, RM_STATUS_ERROR_CHECKSUM. The log says which fault was found.
RM_STATUS MapZozoviFwDownloadStatus(uint32_t code)
{
    if (code == RM_STATUS_OK || code == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
        return code;
    if (code == CANNOT_OPEN)
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    const bool isFileError =
        code >= ZOZOVI_FW_FILE_VALIDATION_ERROR_1.code && code <= ZOZOVI_FW_FILE_VALIDATION_ERROR_9.code;
    return isFileError ? RM_STATUS_ERROR_CHECKSUM : RM_STATUS_ERROR;
}

// ---- Download

static std::vector<uint32_t> createDownloadCommand(const ChipFile& file)
{
    const size_t size = file.bytes.size();  // a multiple of WORD_SIZE, as readAndCheckFirmwareFile() has checked
    if (isTracing(TRACE_FCOE_CHIP))
        rm_printf("\nReturned file size = %zu.\nMallocSize = %zu.", size,
                  size + chip::DOWNLOAD.requestWords * WORD_SIZE);
    // The command consists of three words (requestWords) and the whole file. The words are the code of the command, and
    // the size and the type of the file.
    std::vector<uint32_t> command = {chip::DOWNLOAD.code, uint32_t(size), file.type};
    command.resize(chip::DOWNLOAD.requestWords + size / WORD_SIZE);
    memcpy(&command[chip::DOWNLOAD.requestWords], file.bytes.data(), size);
    return command;
}

// Writes the firmware once, and then restarts the chip.
static RM_STATUS writeFirmwareAndRestartChip(int board, const std::vector<uint32_t>& command,
                                             ChipMaintenance& maintenance)
{
    // With this debug option, writeFirmware() has started the golden image, which needs no maintenance mode.
    if (!(Options.debugMode & DEBUG_DOWNLOAD_ON_GOLDEN))
        if (const RM_STATUS failed = maintenance.enter())
            return failed;
    uint32_t response = 0, responseLength = sizeof response;
    if (const RM_STATUS failed =
            IssueZozoviCommand(board, command.data(), uint32_t(command.size() * WORD_SIZE),
                               /* words before the file */ chip::DOWNLOAD.requestWords, &response, &responseLength))
        return failed;
    return CRM_ZozoviCmd_Reset(board, CHIP_OPERATIONAL_IMAGE);
}

// Writes the firmware. If this fails, starts the golden image, which is the chip's firmware for repairs, and tries once
// more.
static RM_STATUS writeFirmware(int board, const std::vector<uint32_t>& command, ChipMaintenance& maintenance)
{
    // With this debug option, start the golden image already before the first attempt. Then
    // writeFirmwareAndRestartChip() does not put the chip into maintenance mode.
    if (Options.debugMode & DEBUG_DOWNLOAD_ON_GOLDEN)
        if (const RM_STATUS failed = CRM_ZozoviCmd_Reset(board, CHIP_GOLDEN_IMAGE))
            return failed;
    if (writeFirmwareAndRestartChip(board, command, maintenance) == RM_STATUS_OK)
        return RM_STATUS_OK;
    const RM_STATUS failed = CRM_ZozoviCmd_Reset(board, CHIP_GOLDEN_IMAGE);
    return failed ? failed : writeFirmwareAndRestartChip(board, command, maintenance);
}

RM_STATUS CRM_ZozoviDownload(int board, const char* path, uint32_t)
try {
    if (const RM_STATUS refused = checkChipFeature(board, FEATURE_CEEDOWNLOAD))
        return refused;
    ChipFile file;
    uint32_t length = 0;
    if (const uint32_t code = readAndCheckFirmwareFile(path, file, length))
        return code;
    const std::vector<uint32_t> command = createDownloadCommand(file);

    // All ports of the adapter share the chip, so acquire all their semaphores. A board without a port name has no
    // semaphore, so it is updated without a lock.
    std::optional<AllPortsLock> lock;
    HBA_NAME port;
    if (RizGetWwpn(board, &port) == RM_STATUS_OK)
        lock.emplace(port);
    if (lock && !*lock)
        return RM_STATUS_ERROR_HBA_BUSY;
    // While this object exists, the process does not end. This protects the chip from an incomplete download. If the
    // process is already ending, the object is false, and the download must not begin.
    const UncutWork uninterruptibleWork;
    if (!uninterruptibleWork)
        return RM_STATUS_ERROR_HBA_BUSY;
    ChipMaintenance maintenance(board);
    const RM_STATUS status = writeFirmware(board, command, maintenance);
    if (status == RM_STATUS_OK)
        maintenance.leavePortAsItIs();  // the restart of the chip has already ended maintenance mode
    else
        leaveMaintenance(board, maintenance);
    return status;
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_MEMORY;
}
