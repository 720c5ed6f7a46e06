// The public functions that return the versions of the software on this host, the model name for a type of adapter, and
// the path of the installation directory.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>

#include "RmLibrary.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/inventory/Inventory.h"

static constexpr size_t VERSION_SIZE = 64;  // size of the buffer for the version of one component

// ---- Versions

namespace {
struct Component {
    uint32_t type;
    const char* name;
    std::string (*getVersion)();  // null if the component does not report its version
};
}  // namespace

static std::string getProductVersion()
{
    return PRODUCT_VERSION;
}

static std::string readDriverLibraryVersion()
{
    char version[VERSION_SIZE] = "";
    RM_GetKdlLibVer(version);
    return version;
}

// Returns the version of Diza, the management service of converged adapters. Feature_GetDizaVersion() returns an empty
// text, because this service does not exist for Linux.
static std::string getManagementServiceVersion()
{
    constexpr void* UNUSED = nullptr;
    return Feature_GetDizaVersion(UNUSED);
}

// Returns the version of the component that configures adapters automatically. This component has its own version
// numbers, which do not follow PRODUCT_VERSION.
static std::string getAutoConfigurationVersion()
{
    return "2.1a0";
}

static constexpr Component COMPONENTS[] = {
    {VERSION_SUITE, "Management suite", getProductVersion},
    {VERSION_API, "Management API", getProductVersion},
    {VERSION_DISCOVERY, "Discovery", getProductVersion},
    {VERSION_DRIVER_LIBRARY, "Driver library", readDriverLibraryVersion},
    {VERSION_CNA_SERVICE, "CNA service", getManagementServiceVersion},
    {VERSION_CNA_LIBRARY, "CNA library", nullptr},
    {VERSION_AGENT, "Remote manager", nullptr},
    {VERSION_AUTO_CONFIGURATION, "Auto-configuration", getAutoConfigurationVersion},
};

// Copies the version into the caller's buffer. If the buffer is too small, returns RM_STATUS_ERROR_BUFFER_OVERFLOW, and
// copies nothing.
static RM_STATUS copyVersion(const std::string& version, char* text, uint32_t capacity)
{
    if (version.size() >= capacity)
        return RM_STATUS_ERROR_BUFFER_OVERFLOW;
    if (!text)
        return RM_STATUS_ERROR_INVALID_ARG;
    strcpy(text, version.c_str());
    return RM_STATUS_OK;
}

// Copies the version of a software component into the buffer `text`. `type` selects the component (see COMPONENTS).
// *size is the size of the buffer before the call, and the length of the version after it.
static RM_STATUS getVersion(uint32_t type, char* text, uint32_t* size)
{
    if (!text || !size)
        return RM_STATUS_ERROR_INVALID_ARG;
    const auto* component = std::ranges::find(COMPONENTS, type, &Component::type);
    if (component == std::end(COMPONENTS))
        return RM_STATUS_ERROR_VERSION_TYPE;
    if (!component->getVersion)
        return RM_STATUS_ERROR_NOT_SUPPORTED;

    const std::string version = component->getVersion();
    const uint32_t capacity = *size;
    *size = uint32_t(version.size());  // the caller also receives the length if the buffer is too small
    if (const RM_STATUS failed = copyVersion(version, text, capacity))
        return failed;
    trace(TRACE_LIBRARY_VERSION, "RM_GetVersion OK: [%u] %s %s VerStrSize=%u returnedSize=%zu", type, component->name,
          text, capacity, version.size());
    return RM_STATUS_OK;
}

RM_STATUS RM_GetVersion(uint32_t type, char* text, uint32_t* size)
{
    const RM_STATUS status = getVersion(type, text, size);
    if (status != RM_STATUS_OK)
        trace(TRACE_LIBRARY_VERSION, "RM_GetVersion FAILED: error=%u VersType=%u", status, type);
    return status;
}

// Writes the versions of the components from VERSION_SUITE to VERSION_AGENT. Each version occupies 64 bytes.
RM_STATUS LRM_GetAllVersions(char texts[448])
{
    if (!texts)
        return RM_STATUS_ERROR_INVALID_ARG;
    static_assert((VERSION_AGENT - VERSION_SUITE + 1) * VERSION_SIZE == 448);
    for (uint32_t type = VERSION_SUITE; type <= VERSION_AGENT; ++type, texts += VERSION_SIZE) {
        uint32_t size = VERSION_SIZE;
        if (RM_GetVersion(type, texts, &size) != RM_STATUS_OK || size == 0)
            strcpy(texts, "Not Available");
    }
    return RM_STATUS_OK;
}

// Returns the version of this library as numbers.
RM_STATUS RM_Revision(uint32_t* major, uint32_t* minor, char* letter, uint32_t* build)
{
    if (!major || !minor || !letter || !build)
        return RM_STATUS_ERROR_INVALID_ARG;
    sscanf(PRODUCT_VERSION, "%u.%u.%*u.%u", major, minor, build);
    *letter = 'F';  // every version has this letter in place of the third number (see RmLibrary.h)
    return RM_STATUS_OK;
}

RM_STATUS RM_GetKdlLibVer(char* text)
{
    char version[256] = "";
    KDL_GetLibVer(version);
    if (text)
        snprintf(text, VERSION_SIZE, "%s", version);
    return RM_STATUS_OK;
}

// Returns the version of Diza, the management service of converged adapters.
RM_STATUS RM_DizaVersion(char* text, uint32_t size)
{
    return copyVersion(getManagementServiceVersion(), text, size);
}

// ---- Names and directories

// Finds the model name for a type of adapter.
RM_STATUS RM_GetAdapterType(uint32_t adapterType, char* model)
{
    return model ? RM_STATUS(GetAdapterType(adapterType, model)) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS RM_GetAppInstallDirA(char* path, uint32_t size)
{
    if (!path && size)
        return RM_STATUS_ERROR_INVALID_ARG;
    return GetAppInstallDirA(path, size);
}

RM_STATUS RM_GetAppInstallDirW(wchar_t* path, uint32_t size)
{
    return GetAppInstallDirW(path, size);
}
