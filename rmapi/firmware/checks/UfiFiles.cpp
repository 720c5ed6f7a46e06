// Reads the headers and the flash directory of UFI files.
#include <sys/stat.h>

#include <algorithm>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/firmware/checks/ImageFile.h"
#include "rmapi/firmware/checks/Ufi.h"

// ---- Byte order

// On a big-endian host, converts the 32-bit words between two offsets of a record.
static void convertWordsToHostByteOrder(void* record, size_t begin, size_t end, const char* caller)
{
    if (!record || !isBigEndian())
        return;
    trace(TRACE_ADAPTER, "%s: isBigEndian() TRUE. Swaping the header information.\n", caller);
    uint8_t* words = static_cast<uint8_t*>(record) + begin;
    SwapDataBlock(words, words, static_cast<uint32_t>(end - begin));
}

void SwapUFIHeaderForBigEndian(ufi_header* header)
{
    // All members between the signature and the build text are numbers.
    convertWordsToHostByteOrder(header, offsetof(ufi_header, checksum), offsetof(ufi_header, buildVersionString),
                                __func__);
}

void SwapUFIHeaderForBigEndianBC3(ufi_header_bc3* header)
{
    // All members between the two version texts are numbers.
    convertWordsToHostByteOrder(header, offsetof(ufi_header_bc3, fileLength),
                                offsetof(ufi_header_bc3, buildVersionString), __func__);
}

void SwapUFIFlashDirForBigEndian(ufi_flash_dir* directory)
{
    // All members between the cookie and the reserved space are numbers.
    convertWordsToHostByteOrder(directory, offsetof(ufi_flash_dir, formatRevNumber), offsetof(ufi_flash_dir, reserved),
                                __func__);
}

// ---- Traces

static void logField(const char* name, uint32_t value)
{
    rm_fprintf(LogFp, "%s: 0x%x\n", name, value);
}

template <size_t N>
static void logField(const char* name, const char (&text)[N])
{
    const std::string terminatedText(text, N);  // the field may have no terminating zero
    rm_fprintf(LogFp, "%s: %s\n", name, terminatedText.c_str());
}

static void logController(const ufi_controller& controller)
{
    logField("vendorId", controller.vendorId);
    logField("deviceId", controller.deviceId);
    logField("subVendorId", controller.subVendorId);
    logField("subDeviceId", controller.subDeviceId);
}

void WriteUFIHeaderDebug(const ufi_header* header)
{
    if (!header || !isTracing(TRACE_ADAPTER))
        return;
    rm_fprintf(LogFp, "\nUFI File Header\n");
    logField("signature", header->signature);
    logField("checksum", header->checksum);
    logField("antidote", header->antidote);
    logController(header->controller);
    logField("fileLength", header->fileLength);
    logField("chunkNumber", header->chunkNumber);
    logField("chunkSize", header->chunkSize);
    logField("numImages", header->numImages);
    logField("buildVersionString", header->buildVersionString);
}

void WriteUFIHeaderDebugBC3(const ufi_header_bc3* header)
{
    if (!header || !isTracing(TRACE_ADAPTER))
        return;
    rm_fprintf(LogFp, "\nUFI File Header (BC3/Morvane)\n");
    logField("signature", header->signature);
    logField("ufiVersion", header->ufiVersion);
    logField("fileLength", header->fileLength);
    logField("checksum", header->checksum);
    logField("antidote", header->antidote);
    logField("numImages", header->numImages);
    logField("buildVersionString", header->buildVersionString);
    logField("AsicTypeRevision", header->asicTypeRevision);
}

void WriteUFIFlashDirDebug(const ufi_flash_dir* directory)
{
    if (!directory || !isTracing(TRACE_ADAPTER))
        return;
    rm_fprintf(LogFp, "\nUFI Flash Directory Header\n");
    logField("cookie", directory->cookie);
    logField("formatRevNumber", directory->formatRevNumber);
    logField("checksum", directory->checksum);
    logField("antidote", directory->antidote);
    logField("buildNumber", directory->buildNumber);
    std::ranges::for_each(directory->controllers, logController);
}

// ---- Headers

static ImageFile openUfiFile(const char* path, const char* caller)
{
    ImageFile file = openImageFile(path);
    if (!file)
        trace(TRACE_ADAPTER, "[%s] RM_STATUS_ERROR_READING_RESOURCE - Unable to open ifstream! Status = %d\n", caller,
              RM_STATUS_ERROR_READING_RESOURCE);
    return file;
}

RM_STATUS ReadUFIHeader(const char* path, uint8_t* buffer, uint32_t length)
{
    if (!path || !buffer)
        return RM_STATUS_ERROR_INVALID_ARG;
    memset(buffer, 0, length);
    const ImageFile file = openUfiFile(path, __func__);
    if (!file)
        return RM_STATUS_ERROR_READING_RESOURCE;
    const size_t read = fread(buffer, 1, length, file.get());
    if (read == length)
        return RM_STATUS_OK;
    trace(TRACE_ADAPTER, "[ReadUFIHeader] bytes read %zu < header length %u. Return RM_STATUS_ERROR_SHORT_FWIMAGE\n",
          read, length);
    return RM_STATUS_ERROR_SHORT_FWIMAGE;
}

// Reads the header of a file for generation 2 (BC2, the Drussel family).
RM_STATUS ReadUFIHeaderBC2(const char* path, ufi_header* out)
{
    if (const RM_STATUS failed = ReadUFIHeader(path, reinterpret_cast<uint8_t*>(out), sizeof *out))
        return failed;
    SwapUFIHeaderForBigEndian(out);  // does nothing on a little-endian host
    WriteUFIHeaderDebug(out);
    return RM_STATUS_OK;
}

// Reads the header of a file for generation 3 (BC3, the Brondel family) or generation 4 (the Morvane family).
RM_STATUS ReadUFIHeaderBC3(const char* path, ufi_header_bc3* out)
{
    if (const RM_STATUS failed = ReadUFIHeader(path, reinterpret_cast<uint8_t*>(out), sizeof *out))
        return failed;
    SwapUFIHeaderForBigEndianBC3(out);  // does nothing on a little-endian host
    WriteUFIHeaderDebugBC3(out);
    return RM_STATUS_OK;
}

// Reads the build text of a UFI file, for example "3 10.6.228.0".
RM_STATUS GetRawUFIBuildString(const char* path, char out[24])
{
    if (!out)
        return RM_STATUS_ERROR_INVALID_ARG;
    ufi_header header;
    if (const RM_STATUS failed = ReadUFIHeaderBC2(path, &header))
        return failed;
    header.buildVersionString[sizeof header.buildVersionString - 1] = '\0';
    strcpy(out, header.buildVersionString);
    return RM_STATUS_OK;
}

RM_STATUS DecodeRawBuildString(const char* text, uint8_t* generation, char version[25])
{
    constexpr size_t LONGEST = sizeof(ufi_header::buildVersionString);
    if (!text || !*text || !generation || !version)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (text[0] < '1' || text[0] > '4')
        return RM_STATUS_ERROR;
    *generation = static_cast<uint8_t>(std::max(text[0], '2') - '0');  // files for generation 1 count as generation 2
    // In "3 10.6.228.0", the generation and a blank precede the version. If there is no such blank, as in "1.7", the
    // whole text is the version.
    std::string_view build(text, strnlen(text, LONGEST));
    const bool hasGenerationPrefix = text[1] == ' ';
    build.remove_prefix(hasGenerationPrefix ? 2 : 0);
    version[build.copy(version, LONGEST)] = '\0';
    return RM_STATUS_OK;
}

// ---- Length

static uint64_t readFileLength(const char* path)
{
    const ImageFile file = path ? openImageFile(path) : ImageFile(nullptr, fclose);
    struct stat status;
    return file && fstat(fileno(file.get()), &status) == 0 ? static_cast<uint64_t>(status.st_size) : 0;
}

// Returns the length of the file as a 32-bit number, because the header of a UFI file contains such a length.
uint32_t GetFileLength(const char* path)
{
    return static_cast<uint32_t>(std::min<uint64_t>(readFileLength(path), UINT32_MAX));
}

RM_STATUS VerifyUFIFileSize(const char* path)
{
    if (!path)
        return RM_STATUS_ERROR_INVALID_ARG;
    const uint32_t length = GetFileLength(path);
    if (length == 0)
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    ufi_header header;
    if (const RM_STATUS failed = ReadUFIHeaderBC2(path, &header))
        return failed;
    if (length == header.fileLength)
        return RM_STATUS_OK;
    const bool isTooShort = length < header.fileLength;
    trace(TRACE_ADAPTER, "[VerifyUFIFileSize] fileLength %c ufi_header.fileLength. Return RM_STATUS_ERROR_%s_FWIMAGE\n",
          isTooShort ? '<' : '>', isTooShort ? "SHORT" : "LONG");
    trace(TRACE_ADAPTER, "[VerifyUFIFileSize] fileLength: 0x%x ,ufi_header.fileLength: 0x%x\n", length,
          header.fileLength);
    return isTooShort ? RM_STATUS_ERROR_SHORT_FWIMAGE : RM_STATUS_ERROR_LONG_FWIMAGE;
}

// ---- Flash directory

RM_STATUS ReadUFIFlashDir(const char* path, ufi_flash_dir* out, uint32_t startOffset)
{
    constexpr char COOKIE[] = "*** QK FLAS\0\0\0\0\0H DIRECTORY *** ";  // two texts of 16 bytes
    constexpr size_t COOKIE_SIZE = sizeof out->cookie;
    if (!path || !out)
        return RM_STATUS_ERROR_INVALID_ARG;
    *out = {};
    const ImageFile file = openUfiFile(path, __func__);
    if (!file || !seekTo(file.get(), startOffset))
        return RM_STATUS_ERROR_READING_RESOURCE;
    // The flash directory begins with the cookie, whose distance from startOffset is a multiple of COOKIE_SIZE.
    char piece[COOKIE_SIZE];
    do {
        if (fread(piece, COOKIE_SIZE, 1, file.get()) != 1)
            return RM_STATUS_ERROR_OPENING_RESOURCE;
    } while (memcmp(piece, COOKIE, COOKIE_SIZE) != 0);

    // Reads the whole directory, which includes the cookie.
    if (!seekTo(file.get(), getReadPosition(file.get()) - COOKIE_SIZE) || fread(out, sizeof *out, 1, file.get()) != 1)
        return RM_STATUS_ERROR;
    SwapUFIFlashDirForBigEndian(out);
    WriteUFIFlashDirDebug(out);
    return RM_STATUS_OK;
}

// Returns whether the directory lists an adapter of generation 2 (BC2, the Drussel family).
bool isUFIFlashDirBC2(const ufi_flash_dir* directory)
{
    return directory && std::ranges::any_of(directory->controllers, isDrusselBoard, &ufi_controller::deviceId);
}

// Returns whether the directory lists an adapter of generation 3 (BC3, the Brondel family).
bool isUFIFlashDirBC3(const ufi_flash_dir* directory)
{
    return directory && std::ranges::any_of(directory->controllers, isBrondelBoard, &ufi_controller::deviceId);
}
