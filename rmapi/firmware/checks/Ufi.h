// Reads UFI files, which contain firmware for one generation of converged adapters: 2 (BC2, the Drussel family), 3
// (BC3, the Brondel family) or 4 (the Morvane family).
//
// Numbers in the files are little-endian. A text that fills its whole field has no terminating zero.
//
// Unless its comment says otherwise, a function returns RM_STATUS_OK, or
// - RM_STATUS_ERROR_INCOMP_IMAGE if the file is for other adapters,
// - RM_STATUS_ERROR_LONG_FWIMAGE or RM_STATUS_ERROR_SHORT_FWIMAGE if the length in the header is wrong,
// - RM_STATUS_ERROR_READING_RESOURCE if the file cannot be opened (callers expect this code),
// - RM_STATUS_ERROR_OPENING_RESOURCE if the file is empty or has no flash directory,
// - RM_STATUS_ERROR if the flash directory is incomplete,
// - RM_STATUS_ERROR_INVALID_ARG if an argument is null.
#pragma once

#include "RmTypes.h"

struct CnaImageRequest {
    uint32_t tag;  // the number of the port in the management service; only needed for downloads
    const char* path;
    uint32_t DeviceId;
    uint32_t VendorId;
    uint32_t SubDeviceId;
    uint32_t SubVendorId;
    uint32_t HwRevisionID;
};

struct ufi_controller {
    uint32_t vendorId;
    uint32_t deviceId;
    uint32_t subVendorId;
    uint32_t subDeviceId;
};

// The header of files for adapters of generation 2. The headers for all generations of adapters contain fileLength and
// buildVersionString at the same offsets.
struct ufi_header {
    char signature[32];
    uint32_t checksum;
    uint32_t antidote;
    ufi_controller controller;
    uint32_t fileLength;
    uint32_t chunkNumber;
    uint32_t chunkSize;
    uint32_t numImages;
    char buildVersionString[24];
};
static_assert(sizeof(ufi_header) == 96 && offsetof(ufi_header, fileLength) == 56);

// The header of files for adapters of the generations 3 and 4.
struct ufi_header_bc3 {
    char signature[52];
    char ufiVersion[4];
    uint32_t fileLength;
    uint32_t checksum;
    uint32_t antidote;
    uint32_t numImages;
    char buildVersionString[24];
    uint8_t asicTypeRevision;
    uint8_t reserved[31];
};
static_assert(sizeof(ufi_header_bc3) == 128 && offsetof(ufi_header_bc3, asicTypeRevision) == 96);

// The flash directory lists the adapters for which the file was built. Its offset in the file is a multiple of 32
// bytes.
struct ufi_flash_dir {
    char cookie[32];
    uint32_t formatRevNumber;
    uint32_t checksum;
    uint32_t antidote;
    uint32_t buildNumber;
    ufi_controller controllers[8];
    uint8_t reserved[2080];
};
static_assert(sizeof(ufi_flash_dir) == 2256);

// ---- Checks whether a converged adapter accepts a file

// Determines the generation of the adapter by its device id, and calls one of the next three functions.
RM_STATUS VerifyCNAImage(const CnaImageRequest* request);
RM_STATUS VerifyCNAFirmwareBC2(const CnaImageRequest* request);
RM_STATUS VerifyCNAFirmwareBC3(const CnaImageRequest* request);
RM_STATUS VerifyCNAFirmwareMorvane(const CnaImageRequest* request);
// Calls VerifyCNAImage(). Also returns RM_STATUS_ERROR_INCOMP_IMAGE if the path contains neither ".ufi" nor ".grp".
RM_STATUS VerifyCNAFirmware(uint32_t deviceId, uint32_t vendorId, uint32_t subDeviceId, uint32_t subVendorId,
                            uint32_t revisionId, const char* path);
// Not supported: always returns RM_STATUS_ERROR_MAL, because this platform has no management service for converged
// adapters.
RM_STATUS DownloadCNAImage(const CnaImageRequest* request, uint32_t flags);

// ---- Reading parts of a file

RM_STATUS ReadUFIHeader(const char* path, uint8_t* buffer, uint32_t length);
RM_STATUS ReadUFIHeaderBC2(const char* path, ufi_header* out);
RM_STATUS ReadUFIHeaderBC3(const char* path, ufi_header_bc3* out);
// Finds the flash directory and reads it. The search begins at startOffset.
RM_STATUS ReadUFIFlashDir(const char* path, ufi_flash_dir* out, uint32_t startOffset);
RM_STATUS GetRawUFIBuildString(const char* path, char out[24]);
// Splits the text that GetRawUFIBuildString() reads. For example, "3 10.6.228.0" becomes generation 3 and version
// "10.6.228.0". Returns RM_STATUS_ERROR if the text does not begin with a digit from 1 to 4.
RM_STATUS DecodeRawBuildString(const char* text, uint8_t* generation, char version[25]);
RM_STATUS VerifyUFIFileSize(const char* path);
uint32_t GetFileLength(const char* path);  // returns 0 if the file cannot be opened
// These functions return whether a file is for generation 2 (BC2) or 3 (BC3): its flash directory contains the PCI
// device id of an adapter of this generation.
bool isUFIFlashDirBC2(const ufi_flash_dir* directory);
bool isUFIFlashDirBC3(const ufi_flash_dir* directory);

// These functions convert the numbers of a record to the byte order of the host.
void SwapUFIHeaderForBigEndian(ufi_header* header);
void SwapUFIHeaderForBigEndianBC3(ufi_header_bc3* header);
void SwapUFIFlashDirForBigEndian(ufi_flash_dir* directory);
// These functions write a record to the trace.
void WriteUFIHeaderDebug(const ufi_header* header);
void WriteUFIHeaderDebugBC3(const ufi_header_bc3* header);
void WriteUFIFlashDirDebug(const ufi_flash_dir* directory);
