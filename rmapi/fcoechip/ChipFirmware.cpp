// A firmware file of the chip consists of little-endian words: a header, the image and a trailer.
#include "rmapi/fcoechip/ChipFirmware.h"

#include <sys/stat.h>

#include <new>
#include <optional>
#include <vector>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/fcoechip/ChipSender.h"
#include "rmapi/fcoechip/ChipSession.h"

namespace {

struct zozovi_image_hdr_t {
    uint32_t unread[2];
    uint32_t version;
    uint32_t file_length;
    uint32_t image_length;
    uint32_t unread2[2];
    uint32_t checksum_offset;
};

struct zozovi_version_hdr_t {
    uint32_t padded;
    uint32_t type;
    uint32_t version;
    uint32_t checksum;  // exclusive or of all words before the trailer
};

struct ChipFile {
    std::string bytes;
    uint32_t type = 0;
};

struct Flaw {
    uint32_t code;
    const char* message;
};

}  // namespace

constexpr size_t WORD = sizeof(uint32_t);
constexpr uint32_t CANNOT_OPEN = 400;

constexpr char ZOZOVI_FW_FILE_OPEN_ERROR[] = "\nZozovi Firmware File Open Error:";
constexpr char ZOZOVI_FW_FILE_VALIDATION_ERROR[] = "\nZozovi Firmware File Validation Error:";
// clang-format off
constexpr Flaw ZOZOVI_FW_FILE_VALIDATION_ERROR_1 = {401, "\nError 1: File Size is not mod-4"};
constexpr Flaw ZOZOVI_FW_FILE_VALIDATION_ERROR_2 = {402, "\nError 2: zozovi_image_hdr_t.file_length != file size: "};
constexpr Flaw ZOZOVI_FW_FILE_VALIDATION_ERROR_3 = {403, "\nError 3: 32-bit XOR Checksum Error: "};
constexpr Flaw ZOZOVI_FW_FILE_VALIDATION_ERROR_4 = {404, "\nError 4: zozovi_image_hdr_t.version != zozovi_version_hdr_t.version"};
constexpr Flaw ZOZOVI_FW_FILE_VALIDATION_ERROR_5 = {405, "\nError 5: zozovi_image_hdr_t.checksum_offset != file size minus 4 bytes"};
constexpr Flaw ZOZOVI_FW_FILE_VALIDATION_ERROR_6 = {406, "\nError 6: zozovi_version_hdr_t.padded: invalid"};
constexpr Flaw ZOZOVI_FW_FILE_VALIDATION_ERROR_7 = {407, "\nError 7: zozovi_image_hdr_t.image_length: invalid"};
constexpr Flaw ZOZOVI_FW_FILE_VALIDATION_ERROR_8 = {408, "\nError 8: zozovi_image_hdr_t.image_length: invalid"};
constexpr Flaw ZOZOVI_FW_FILE_VALIDATION_ERROR_9 = {409, "\nError 9: zozovi_version_hdr_t.type: invalid"};
// clang-format on

// ---- Checks

static uint32_t refuse(const Flaw& flaw)
{
    rm_fprintf(LogFp, "%s%s", ZOZOVI_FW_FILE_VALIDATION_ERROR, flaw.message);
    return flaw.code;
}

static uint32_t refuseUnopened()
{
    rm_fprintf(LogFp, "%s", ZOZOVI_FW_FILE_OPEN_ERROR);
    return CANNOT_OPEN;
}

static uint32_t checkSum(const std::string& bytes, uint32_t stored)
{
    uint32_t sum = 0;
    for (size_t at = 0; at < bytes.size() - sizeof(zozovi_version_hdr_t); at += WORD)
        sum ^= loadLe<uint32_t>(&bytes[at]);
    if (sum == stored)
        return RM_STATUS_OK;
    const uint32_t code = refuse(ZOZOVI_FW_FILE_VALIDATION_ERROR_3);
    rm_fprintf(LogFp, "CS(internal)=0x%08X, CS(computed)=0x%08X", stored, sum);
    return code;
}

static uint32_t checkFields(const zozovi_image_hdr_t& header, const zozovi_version_hdr_t& trailer)
{
    const size_t imageRoom = header.file_length - sizeof trailer;
    const std::pair<bool, const Flaw&> rules[] = {
        {header.version == trailer.version, ZOZOVI_FW_FILE_VALIDATION_ERROR_4},
        {header.checksum_offset == header.file_length - WORD, ZOZOVI_FW_FILE_VALIDATION_ERROR_5},
        {trailer.padded <= 1, ZOZOVI_FW_FILE_VALIDATION_ERROR_6},
        {trailer.padded || header.image_length == imageRoom, ZOZOVI_FW_FILE_VALIDATION_ERROR_7},
        {!trailer.padded || header.image_length < imageRoom, ZOZOVI_FW_FILE_VALIDATION_ERROR_8},
        {trailer.type == 1 || trailer.type == 2, ZOZOVI_FW_FILE_VALIDATION_ERROR_9},
    };
    for (const auto& [holds, flaw] : rules)
        if (!holds)
            return refuse(flaw);
    return RM_STATUS_OK;
}

static uint32_t checkContent(ChipFile& file)
{
    const size_t size = file.bytes.size();
    const auto header = ByteReader(file.bytes.data(), size).raw<zozovi_image_hdr_t>();
    if (header.file_length != size || size < sizeof header + sizeof(zozovi_version_hdr_t)) {
        const uint32_t code = refuse(ZOZOVI_FW_FILE_VALIDATION_ERROR_2);
        rm_fprintf(LogFp, "Int=%d, Ext=%zu", header.file_length, size);
        return code;
    }
    const auto trailer = loadLe<zozovi_version_hdr_t>(&file.bytes[size - sizeof(zozovi_version_hdr_t)]);
    file.type = trailer.type;
    const uint32_t flawed = checkSum(file.bytes, trailer.checksum);
    return flawed ? flawed : checkFields(header, trailer);
}

static uint32_t readChecked(const char* path, ChipFile& file, uint32_t& length)
try {
    constexpr off_t LARGEST = 256 << 20;
    if (tracing(TRACE_FCOE_CHIP))
        rm_printf("\nEPT: VerifyZozoviFirmwareFile: \n pFileName=%s", path ? path : "");
    struct stat found;
    if (!path || stat(path, &found) != 0)
        return refuseUnopened();
    length = uint32_t(found.st_size);
    if (length % WORD != 0)
        return refuse(ZOZOVI_FW_FILE_VALIDATION_ERROR_1);
    if (found.st_size > LARGEST)
        return RM_STATUS_ERROR_MEMORY;
    if (!S_ISREG(found.st_mode) || !readWholeFile(path, file.bytes, LARGEST))
        return refuseUnopened();
    if (file.bytes.size() % WORD != 0)  // it has changed meanwhile
        return refuse(ZOZOVI_FW_FILE_VALIDATION_ERROR_1);
    return checkContent(file);
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_MEMORY;
}

uint32_t VerifyZozoviFirmwareFile(const char* path, uint32_t* imageType, uint32_t* fileLength)
{
    ChipFile file;
    const uint32_t code = readChecked(path, file, *fileLength);
    if (code == RM_STATUS_OK)
        *imageType = file.type;
    return code;
}

RM_STATUS MapZozoviFwDownloadStatus(uint32_t code)
{
    if (code == RM_STATUS_OK || code == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
        return code;
    if (code == CANNOT_OPEN)
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    const bool isFlaw =
        code >= ZOZOVI_FW_FILE_VALIDATION_ERROR_1.code && code <= ZOZOVI_FW_FILE_VALIDATION_ERROR_9.code;
    return isFlaw ? RM_STATUS_ERROR_CHECKSUM : RM_STATUS_ERROR;
}

// ---- Download

static std::vector<uint32_t> commandFor(const ChipFile& file)
{
    const size_t size = file.bytes.size();
    if (tracing(TRACE_FCOE_CHIP))
        rm_printf("\nReturned file size = %zu.\nMallocSize = %zu.", size, size + chip::DOWNLOAD.requestWords * WORD);
    std::vector<uint32_t> command = {chip::DOWNLOAD.code, uint32_t(size), file.type};
    command.resize(chip::DOWNLOAD.requestWords + size / WORD);
    memcpy(&command[chip::DOWNLOAD.requestWords], file.bytes.data(), size);
    return command;
}

static RM_STATUS attempt(int board, const std::vector<uint32_t>& command, ChipMaintenance& maintenance)
{
    if (!(Options.debugMode & DEBUG_DOWNLOAD_ON_GOLDEN))
        if (const RM_STATUS failed = maintenance.enter())
            return failed;
    uint32_t response = 0, responseLength = sizeof response;
    if (const RM_STATUS failed = IssueZozoviCommand(board, command.data(), uint32_t(command.size() * WORD),
                                                    chip::DOWNLOAD.requestWords, &response, &responseLength))
        return failed;
    return CRM_ZozoviCmd_Reset(board, CHIP_OPERATIONAL_IMAGE);
}

static RM_STATUS writeFirmware(int board, const std::vector<uint32_t>& command, ChipMaintenance& maintenance)
{
    if (Options.debugMode & DEBUG_DOWNLOAD_ON_GOLDEN)
        if (const RM_STATUS failed = CRM_ZozoviCmd_Reset(board, CHIP_GOLDEN_IMAGE))
            return failed;
    if (attempt(board, command, maintenance) == RM_STATUS_OK)
        return RM_STATUS_OK;
    const RM_STATUS failed = CRM_ZozoviCmd_Reset(board, CHIP_GOLDEN_IMAGE);
    return failed ? failed : attempt(board, command, maintenance);
}

RM_STATUS CRM_ZozoviDownload(int board, const char* path, uint32_t)
try {
    if (const RM_STATUS refused = checkChipFeature(board, FEATURE_CEEDOWNLOAD))
        return refused;
    ChipFile file;
    uint32_t length = 0;
    if (const uint32_t flawed = readChecked(path, file, length))
        return flawed;
    const std::vector<uint32_t> command = commandFor(file);

    std::optional<AllPortsLock> lock;  // the ports share the chip; a board without a name has no semaphore
    if (HBA_NAME port; RizGetWwpn(board, &port) == RM_STATUS_OK && !lock.emplace(port))
        return RM_STATUS_ERROR_HBA_BUSY;
    const UncutWork uncut;
    if (!uncut)
        return RM_STATUS_ERROR_HBA_BUSY;
    ChipMaintenance maintenance(board);
    const RM_STATUS status = writeFirmware(board, command, maintenance);
    if (status == RM_STATUS_OK)
        maintenance.dismiss();  // the reset has ended it
    leaveMaintenance(board, maintenance);
    return status;
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_MEMORY;
}
