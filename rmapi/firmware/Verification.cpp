#include "rmapi/firmware/Verification.h"

#include <syslog.h>

#include "common/AttributeList.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "common/SystemLog.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/firmware/LogTexts.h"
#include "rmapi/firmware/Programs.h"
#include "rmapi/firmware/Repository.h"
#include "rmapi/firmware/checks/Compatibility.h"
#include "rmapi/firmware/checks/Grp.h"
#include "rmapi/firmware/checks/ImageSummary.h"
#include "rmapi/firmware/checks/Ufi.h"

// ---- The description (Sra) of a file

// Opens the copy of the file in the repository. If there is no copy, opens the file itself.
static ImageFile openRepositoryCopyOrFile(const char* path)
{
    std::string copy;
    ImageFile file = openImageFile(buildFirmwareFilePath(path, copy) == RM_STATUS_OK ? copy.c_str() : path);
    return file ? std::move(file) : openImageFile(path);
}

// Fills in an Sra, the description of a firmware file (see RmFirmware.h). The file must be for an older adapter.
//
// Before the call, *fVerified is the OEM flag of the adapter. Afterwards, it is the verdict of the adapter's list of
// accepted programs, vpdProgType (see ListVerdict).
RM_STATUS GetSra(const char* path, uint32_t family, Sra* out, const char* vpdProgType, uint8_t* fVerified)
{
    if (!out || !fVerified)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (!path || strlen(path) < SHORTEST_IMAGE_PATH || strlen(path) > LONGEST_IMAGE_PATH)
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    const FileKind kind = fileKindByExtension(path);
    if (kind == KIND_UFI)
        return RM_STATUS_ERROR_INCOMP_IMAGE;
    *out = {};
    const ImageFile file = openRepositoryCopyOrFile(path);
    if (!file)
        return RM_STATUS_ERROR_OPENING_RESOURCE;

    const uint32_t imageShape = GetImageType(file.get());
    if (imageShape == IMAGE_RELATIVE)  // the file contains a single program
        return VerifyPrg(file.get(), out, family, vpdProgType, fVerified);
    if (imageShape != IMAGE_ABSOLUTE)
        return RM_STATUS_ERROR_READING_RESOURCE;

    // The file contains absolute images, which have fixed addresses in flash. An adapter without an expansion ROM
    // accepts one image in a file. VerifyAwcDwc() does not use the list, so *fVerified does not change.
    const bool hasExpansionRom = HasExpansionRom(family) == 0;  // 0 means yes
    if (!hasExpansionRom)
        return VerifyAwcDwc(file.get(), out, family);
    // For all other adapters, a file can contain several images. If it has the extension of a file without images, this
    // extension is ignored.
    const bool hasWrongExtension = kind == KIND_PRG || kind == KIND_GRP;
    const FileKind imageKind = hasWrongExtension ? KIND_NONE : kind;
    return VerifyOskeltFile(file.get(), imageKind, GetFileChecksumType(path), family, out, vpdProgType, fVerified);
}

// Fills in an Sra, the description of a firmware file (see RmFirmware.h). The library exports this function under two
// names.
RM_STATUS RM_GetSra(const char* path, uint32_t family, Sra* out, const char* vpdProgType, uint8_t* fVerified)
{
    return GetSra(path, family, out, vpdProgType, fVerified);
}

// ---- Check of a file for a port

namespace {

class Verification {
public:
    Verification(const HBA_NAME& port, const char* path, const PortQueries& queries)
        : m_port(port), m_path(path), m_queries(queries)
    {
    }
    RM_STATUS run(int board);

private:
    using GrpFileCheck = RM_STATUS (*)(const char* path);

    // Returns whether the feature has the expected value. If the feature cannot be read, the function returns false and
    // sets m_readFailure.
    bool hasFeatureValue(uint32_t tag, uint32_t expected);
    bool hasFeature(uint32_t tag) { return hasFeatureValue(tag, 1); }

    GrpFileCheck findGrpFileCheck(bool isConverged);
    RM_STATUS readPortAttributes();
    RM_STATUS readAcceptedPrograms(const AttributeValues& attributes, int board, std::string& list) const;
    RM_STATUS checkOlderAdapterAcceptsFile(const AttributeValues& attributes, int board);
    RM_STATUS logIfFailed(RM_STATUS status, const char* additionalText = "") const;

    const HBA_NAME m_port;
    const char* const m_path;
    const PortQueries& m_queries;
    uint32_t m_attributeBlock[1024] = {};  // the attributes of the port, see readPortAttributes()
    // The reason why a feature could not be read. If this is not RM_STATUS_OK, the verification must fail.
    RM_STATUS m_readFailure = RM_STATUS_OK;
};

bool Verification::hasFeatureValue(uint32_t tag, uint32_t expected)
{
    uint32_t value = !expected;  // differs from the expected value, in case readFeature() does not set it
    // If an older remote host does not support a feature, it returns a failure. This means that the port does not have
    // the feature, and the verification can continue.
    const RM_STATUS status = m_queries.readFeature(tag, &value);
    if (status != RM_STATUS_OK && !isNotSupportedByRemote(status))
        m_readFailure = status;
    return status == RM_STATUS_OK && value == expected;
}

// Writes a line to the system log if the status is a failure. Returns the same status.
RM_STATUS Verification::logIfFailed(RM_STATUS status, const char* additionalText) const
{
    if (status != RM_STATUS_OK)
        CRM_SystemLog(LOG_ERR, "Attempt to update adapter %s using image file '%s' failed - error %s. %s %s.",
                      formatWwpnInUpperCase(m_port).c_str(), getPathForLog(m_path),
                      std::to_string(static_cast<int32_t>(status)).c_str(), getStatusText(status).c_str(),
                      additionalText);
    return status;
}

// Returns the function that checks .grp files for this adapter. Returns null if the adapter does not use .grp files.
Verification::GrpFileCheck Verification::findGrpFileCheck(bool isConverged)
{
    // This feature is always read, because the verification must fail if it cannot be read (see m_readFailure).
    const bool isDirezovCna = hasFeature(FEATURE_DIREZOV_CNA);
    if (hasFeature(FEATURE_DIREZOV_FC))
        return hasFeature(FEATURE_DIREZOV_G6) ? FFS_VerifyFirmwareG6 : FFS_VerifyFirmwareV2;
    if (isDirezovCna)
        return FFS_VerifyFirmwareV2;
    if (isConverged || !hasFeature(FEATURE_ZEVUDE))
        return nullptr;
    return hasFeature(FEATURE_ZEVUDE_PLUS) ? FFS_VerifyFirmwareZevudePlus : FFS_VerifyFirmwareZevude;
}

RM_STATUS Verification::readPortAttributes()
{
    constexpr int ATTEMPTS = 60;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        uint32_t size = sizeof m_attributeBlock;
        const RM_STATUS status =
            m_queries.readAttributes(reinterpret_cast<RM_AttributeBlock*>(m_attributeBlock), &size);
        if (status != RM_STATUS_ERROR_HBA_BUSY)
            return logIfFailed(status);
        trace(TRACE_SEMAPHORE, "[RM_VerifyFirmwareA] ADAPTER_BUSY: RetryCount=%d", attempt);
        riz_usleep(ONE_SECOND);
    }
    return RM_STATUS_ERROR_HBA_BUSY;
}

// Copies the adapter's list of accepted programs from the attributes. If they contain no list, reads the list of a
// local port again, because the first read may have failed.
RM_STATUS Verification::readAcceptedPrograms(const AttributeValues& attributes, int board, std::string& list) const
{
    constexpr size_t LONGEST_LIST = 255;
    list = attributes.text(VpdV3Text).substr(0, LONGEST_LIST);
    return list.empty() && board >= 0 ? readAcceptedProgramsFromVpd(board, list) : RM_STATUS_OK;
}

// Checks a file for an older adapter. GetSra() checks and describes the file. If the list of the adapter does not
// contain the program, isFileForFamily() also checks this description.
RM_STATUS Verification::checkOlderAdapterAcceptsFile(const AttributeValues& attributes, int board)
{
    const uint32_t family = attributes.number(FamilyCode);  // 0 if the family could not be read
    if (family == 0)
        return RM_STATUS_ERROR_HBA_BUSY;  // the caller can try again later
    std::string list;
    if (const RM_STATUS failed = readAcceptedPrograms(attributes, board, list))
        return logIfFailed(failed);

    const uint8_t oemFlag = hasFeature(FEATURE_ZOV_VORSTA) ? OEM_PLATFORM : 0;
    if (m_readFailure)  // hasFeature() could not read the feature
        return logIfFailed(m_readFailure);

    Sra sra{};                  // the description of the file
    uint8_t verdict = oemFlag;  // GetSra() reads the OEM flag, and replaces it with the verdict
    const RM_STATUS status = GetSra(m_path, family, &sra, list.c_str(), &verdict);
    trace(TRACE_ADAPTER, "%s(HbaType:0x%x, fVerified:0x%x, vpdProgType: %s)\n",
          status ? m_queries.sraFailureTrace : "[RM_VerifyFirmwareA] RM_GetSra == RM_STATUS_OK: ", family, verdict,
          list.c_str());
    if (status != RM_STATUS_OK)
        return logIfFailed(status);
    if (verdict == LISTED)
        return RM_STATUS_OK;

    if (isTracing(TRACE_ADAPTER))
        rm_printf(
            "HbaType: 0x%x\nSra.uctsra.sra1.Hba_type: 0x%x\nSra.uctsra.sra1.Rsc_subtype: "
            "0x%x\nSra.uctsra.sra1.Rsc_progtype: 0x%x\n",
            family, sra.Hba_type, sra.Rsc_subtype, sra.Rsc_progtype);
    return isFileForFamily(family, sra) ? RM_STATUS_OK : RM_STATUS_ERROR_INCOMP_IMAGE;
}

// Checks whether the file can be written to the adapter of the port.
RM_STATUS Verification::run(int board)
{
    constexpr uint32_t NOT_SUPPORTED = 0;
    // The next calls read features of the port. If a feature cannot be read, they set m_readFailure.
    const bool isConverged = m_queries.usesCheckForConvergedAdapters && hasFeature(FEATURE_CNA);
    const GrpFileCheck checkGrpFile = findGrpFileCheck(isConverged);  // null if the adapter does not use .grp files
    const bool lacksDownloads =
        hasFeatureValue(isConverged ? FEATURE_CNA_FWDOWNLOAD : FEATURE_FWDOWNLOAD, NOT_SUPPORTED);
    if (lacksDownloads)  // this feature could be read, so an earlier failure does not matter
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (m_readFailure)
        return logIfFailed(m_readFailure);
    if (checkGrpFile) {
        const RM_STATUS status = checkGrpFile(m_path);
        const bool needsHint = status != RM_STATUS_OK && readWhetherSecureFirmwareIsOff(m_port, board);
        return logIfFailed(status, needsHint ? ". Secure Firmware is disabled." : "");
    }

    if (const RM_STATUS failed = readPortAttributes())
        return failed;
    const AttributeValues attributes(m_attributeBlock, sizeof m_attributeBlock);
    if (!isConverged)
        return checkOlderAdapterAcceptsFile(attributes, board);
    const std::optional<uint32_t> device = attributes.findNumber32(DeviceId);
    if (!device)
        return RM_STATUS_ERROR_HBA_BUSY;  // the device id could not be read; the caller can try again later
    return logIfFailed(VerifyCNAFirmware(*device, attributes.number(VendorId), attributes.number(SubsystemDeviceId),
                                         attributes.number(SubsystemVendorId), attributes.number(RevisionId), m_path));
}

}  // namespace

RM_STATUS verifyFirmwareFile(const HBA_NAME& port, const char* path, const PortQueries& queries)
{
    if (!IsDovoveHBA(&port))
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    const int board = RizGetBoardNumber(&port);
    trace(TRACE_ADAPTER, "\n[RM_VerifyFirmwareA] Begin firmware verification: board %d\n", board);
    if (!path || !*path)
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    // checkPortFirst() is the check for ports of CIM hosts. If it returns RM_STATUS_ERROR_HW_NOT_SUPPORTED, the port
    // needs no check, and accepts every file.
    if (const RM_STATUS failed = queries.checkPortFirst ? queries.checkPortFirst() : 0)
        return failed == RM_STATUS_ERROR_HW_NOT_SUPPORTED ? RM_STATUS_OK : failed;
    return Verification(port, path, queries).run(board);
}
