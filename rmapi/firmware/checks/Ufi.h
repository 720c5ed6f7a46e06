// UFI files, the firmware of converged adapters. Their numbers are little-endian; a text may fill its field.
//
// Statuses: 194 the file is for other adapters, 196 it is longer than it says, 197 shorter, 199 it cannot be opened,
// 200 it is empty or has no flash directory, 1 that is cut short, 4 an argument is missing.
#pragma once

#include "RmTypes.h"

struct CnaImageRequest {
    uint32_t tag;  // of the port, for a download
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

// Of generation 2. Length and build text stand at the same places in all.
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

// Somewhere in the file, at a multiple of 32 bytes.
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

// ---- Whether a file fits a function: by its device id, and for each generation

RM_STATUS VerifyCNAImage(const CnaImageRequest* request);
RM_STATUS VerifyCNAFirmwareBC2(const CnaImageRequest* request);
RM_STATUS VerifyCNAFirmwareBC3(const CnaImageRequest* request);
RM_STATUS VerifyCNAFirmwareMorvane(const CnaImageRequest* request);
// 194 too for a name that is not that of such a file.
RM_STATUS VerifyCNAFirmware(uint32_t deviceId, uint32_t vendorId, uint32_t subDeviceId, uint32_t subVendorId,
                            uint32_t revisionId, const char* path);
// It takes the management service of converged adapters, which this platform lacks: 114.
RM_STATUS DownloadCNAImage(const CnaImageRequest* request, uint32_t flags);

// ---- Reading

RM_STATUS ReadUFIHeader(const char* path, uint8_t* buffer, uint32_t length);
RM_STATUS ReadUFIHeaderBC2(const char* path, ufi_header* out);
RM_STATUS ReadUFIHeaderBC3(const char* path, ufi_header_bc3* out);
RM_STATUS ReadUFIFlashDir(const char* path, ufi_flash_dir* out, uint32_t startOffset);
RM_STATUS GetRawUFIBuildString(const char* path, char out[24]);
// "3 10.6.228.0" gives 3 and "10.6.228.0". 1: it begins with no generation.
RM_STATUS DecodeRawBuildString(const char* text, uint8_t* generation, char version[25]);
RM_STATUS VerifyUFIFileSize(const char* path);
uint32_t GetFileLength(const char* path);  // 0 when it cannot be opened
// Whether the directory names a controller of the generation.
bool isUFIFlashDirBC2(const ufi_flash_dir* directory);
bool isUFIFlashDirBC3(const ufi_flash_dir* directory);

void SwapUFIHeaderForBigEndian(ufi_header* header);
void SwapUFIHeaderForBigEndianBC3(ufi_header_bc3* header);
void SwapUFIFlashDirForBigEndian(ufi_flash_dir* directory);
// Into the trace.
void WriteUFIHeaderDebug(const ufi_header* header);
void WriteUFIHeaderDebugBC3(const ufi_header_bc3* header);
void WriteUFIFlashDirDebug(const ufi_flash_dir* directory);
