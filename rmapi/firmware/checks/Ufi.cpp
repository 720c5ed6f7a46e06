#include "rmapi/firmware/checks/Ufi.h"

#include "common/Log.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/firmware/checks/ImageFile.h"

enum Generation : uint8_t { BC2 = 2, BC3 = 3, MORVANE = 4 };

// Checks that the file is for the expected generation, and that its length is correct. `caller` and `field` only appear
// in the trace.
static RM_STATUS checkUfiGenerationAndSize(const char* path, Generation expectedGeneration, const char* caller,
                                           const char* field)
{
    char text[24], version[25];
    uint8_t generation = 0;
    if (const RM_STATUS failed = GetRawUFIBuildString(path, text))
        return failed;
    if (DecodeRawBuildString(text, &generation, version) != RM_STATUS_OK)
        return RM_STATUS_ERROR_INCOMP_IMAGE;
    if (generation == expectedGeneration)
        return VerifyUFIFileSize(path);
    trace(TRACE_ADAPTER, "[%s] %s = %s. Return RM_STATUS_ERROR_INCOMP_IMAGE\n", caller, field, text);
    return RM_STATUS_ERROR_INCOMP_IMAGE;
}

// Writes the result of a check to the trace, and converts it to a status.
static RM_STATUS traceAndReturnVerificationStatus(const char* caller, bool isAccepted, const char* reason = "")
{
    trace(TRACE_ADAPTER, "[%s] Firmware %s. %sReturning RM_STATUS_%s\n", caller,
          isAccepted ? "verified" : "verification failed", reason, isAccepted ? "OK" : "ERROR_INCOMP_IMAGE");
    return isAccepted ? RM_STATUS_OK : RM_STATUS_ERROR_INCOMP_IMAGE;
}

RM_STATUS VerifyCNAFirmwareBC2(const CnaImageRequest* request)
{
    trace(TRACE_ADAPTER, "[VerifyCNAFirmwareBC2] BC2 device detected.  Verifying BC2 firmware.\n");
    if (!request)
        return RM_STATUS_ERROR_INVALID_ARG;
    const char* const FIELD_IN_TRACE = "ufi_header.buildVersionString[0]";
    if (const RM_STATUS refused = checkUfiGenerationAndSize(request->path, BC2, __func__, FIELD_IN_TRACE))
        return refused;
    ufi_header header;
    if (const RM_STATUS failed = ReadUFIHeaderBC2(request->path, &header))
        return failed;
    if (header.controller.vendorId != request->VendorId) {
        trace(TRACE_ADAPTER, "[VerifyCNAFirmwareBC2] NO MATCH UFI vendorID %x\n", header.controller.vendorId);
        return RM_STATUS_ERROR_INCOMP_IMAGE;
    }
    if (header.controller.deviceId == request->DeviceId) {
        trace(TRACE_ADAPTER, "[VerifyCNAFirmwareBC2] MATCH UFI deviceID %x\n", header.controller.deviceId);
        return RM_STATUS_OK;
    }
    // The header contains only one device id. But the file can be for several adapters, which are listed in its flash
    // directory.
    constexpr uint32_t START_OF_FILE = 0;
    ufi_flash_dir directory;
    if (const RM_STATUS failed = ReadUFIFlashDir(request->path, &directory, START_OF_FILE))
        return failed;
    return traceAndReturnVerificationStatus(__func__, isUFIFlashDirBC2(&directory));
}

RM_STATUS VerifyCNAFirmwareBC3(const CnaImageRequest* request)
{
    constexpr uint32_t BC3_R = 16, BC3_R_P2 = 17;  // hardware revisions
    if (!request)
        return RM_STATUS_ERROR_INVALID_ARG;
    const uint32_t revision = request->HwRevisionID;
    trace(TRACE_ADAPTER, "[VerifyCNAFirmwareBC3] This is a %s adapter. revisionID=%d\n",
          revision < BC3_R    ? "BC3"
          : revision == BC3_R ? "BC3-R"
                              : "BC3-R P2",
          revision);
    const char* const FIELD_IN_TRACE = "ufi_header_bc3.buidVersionString[0]";  // the name of the checked field
    if (const RM_STATUS refused = checkUfiGenerationAndSize(request->path, BC3, __func__, FIELD_IN_TRACE))
        return refused;
    // Adapters before the revision BC3-R accept all files of this generation.
    constexpr bool ACCEPTED = true;
    if (revision < BC3_R)
        return traceAndReturnVerificationStatus(__func__, ACCEPTED);

    ufi_header_bc3 header;
    if (const RM_STATUS failed = ReadUFIHeaderBC3(request->path, &header))
        return failed;
    // An adapter of the revision BC3-R also accepts files for BC3-R P2. An adapter of the revision BC3-R P2 accepts
    // only these files.
    const bool isAccepted =
        header.asicTypeRevision == BC3_R_P2 || (header.asicTypeRevision == BC3_R && revision == BC3_R);
    char reason[64];
    // In the trace, "==" means that the adapter accepts the file, even if the two revisions are different.
    snprintf(reason, sizeof reason, "AsicTypeRevision %X %s revisionID %X. ", header.asicTypeRevision,
             isAccepted ? "==" : "!=", revision);
    return traceAndReturnVerificationStatus(__func__, isAccepted, reason);
}

RM_STATUS VerifyCNAFirmwareMorvane(const CnaImageRequest* request)
{
    if (!request)
        return RM_STATUS_ERROR_INVALID_ARG;
    const char* const FIELD_IN_TRACE = "ufi_header.buidVersionString";
    if (const RM_STATUS refused = checkUfiGenerationAndSize(request->path, MORVANE, __func__, FIELD_IN_TRACE))
        return refused;
    // Files for Morvane adapters have the same header as files for BC3 adapters.
    ufi_header_bc3 header;
    if (const RM_STATUS failed = ReadUFIHeaderBC3(request->path, &header))
        return failed;
    // The file contains the latest hardware revision that it supports.
    const bool isAccepted = header.asicTypeRevision >= request->HwRevisionID;
    char reason[64];
    snprintf(reason, sizeof reason, "ASIC_Support %X %s revisionID %X. ", header.asicTypeRevision,
             isAccepted ? ">=" : "<", request->HwRevisionID);
    return traceAndReturnVerificationStatus(__func__, isAccepted, reason);
}

RM_STATUS VerifyCNAImage(const CnaImageRequest* request)
{
    if (!request)
        return RM_STATUS_ERROR_INVALID_ARG;
    const auto verifyAs = [&](const char* generation, RM_STATUS (*verify)(const CnaImageRequest*)) {
        trace(TRACE_ADAPTER, "[VerifyCNAImage] %s device detected.  Calling VerifyCNAFirmware%s().\n", generation,
              generation);
        return verify(request);
    };
    if (isMorvaneBoard(request->DeviceId))
        return verifyAs("Morvane", VerifyCNAFirmwareMorvane);
    if (isBrondelBoard(request->DeviceId))
        return verifyAs("BC3", VerifyCNAFirmwareBC3);
    return verifyAs("BC2", VerifyCNAFirmwareBC2);
}

RM_STATUS VerifyCNAFirmware(uint32_t deviceId, uint32_t vendorId, uint32_t subDeviceId, uint32_t subVendorId,
                            uint32_t revisionId, const char* path)
{
    if (!path)
        return RM_STATUS_ERROR_INVALID_ARG;
    trace(TRACE_ADAPTER,
          "\n[VerifyCNAFirmware] DeviceId: 0x%x, VendorId: 0x%x, SubDeviceId: 0x%x, SubVendorId: 0x%x, HwRevisionID: "
          "0x%x\n"
          "                    File: %s\n",
          deviceId, vendorId, subDeviceId, subVendorId, revisionId, path);
    if (!containsExtension(path, KIND_UFI) && !containsExtension(path, KIND_GRP))
        return RM_STATUS_ERROR_INCOMP_IMAGE;
    constexpr uint32_t NO_TAG = 0;  // only a download needs the number of the port in the management service
    const CnaImageRequest request{NO_TAG, path, deviceId, vendorId, subDeviceId, subVendorId, revisionId};
    const RM_STATUS status = VerifyCNAImage(&request);
    if (status != RM_STATUS_OK)
        trace(TRACE_ADAPTER, "[VerifyCNAFirmware] Verification failed: %d\n", status);
    return status;
}

// Not supported, because this platform has no management service for converged adapters.
RM_STATUS DownloadCNAImage(const CnaImageRequest*, uint32_t)
{
    return RM_STATUS_ERROR_MAL;
}
