// Which software this host has, and what adapters are called.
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

static constexpr size_t VERSION_ROOM = 64;

// ---- Versions

namespace {
struct Component {
    uint32_t type;
    const char* name;
    std::string (*version)();  // null: it tells none
};
}  // namespace

static std::string productVersion()
{
    return PRODUCT_VERSION;
}

static std::string driverLibraryVersion()
{
    char version[VERSION_ROOM] = "";
    RM_GetKdlLibVer(version);
    return version;
}

static std::string serviceVersion()
{
    return Feature_GetDizaVersion(nullptr);
}

static std::string autoConfigurationVersion()
{
    return "2.1a0";
}

static constexpr Component COMPONENTS[] = {
    {VERSION_SUITE, "Management suite", productVersion},
    {VERSION_API, "Management API", productVersion},
    {VERSION_DISCOVERY, "Discovery", productVersion},
    {VERSION_DRIVER_LIBRARY, "Driver library", driverLibraryVersion},
    {VERSION_CNA_SERVICE, "CNA service", serviceVersion},
    {VERSION_CNA_LIBRARY, "CNA library", nullptr},
    {VERSION_AGENT, "Remote manager", nullptr},
    {VERSION_AUTO_CONFIGURATION, "Auto-configuration", autoConfigurationVersion},
};

// A text that does not fit with its end is not copied.
static RM_STATUS copyWhole(const std::string& version, char* text, uint32_t room)
{
    if (version.size() >= room)
        return RM_STATUS_ERROR_BUFFER_OVERFLOW;
    if (!text)
        return RM_STATUS_ERROR_INVALID_ARG;
    strcpy(text, version.c_str());
    return RM_STATUS_OK;
}

static RM_STATUS getVersion(uint32_t type, char* text, uint32_t* size)
{
    if (!text || !size)
        return RM_STATUS_ERROR_INVALID_ARG;
    const auto* component = std::ranges::find(COMPONENTS, type, &Component::type);
    if (component == std::end(COMPONENTS))
        return RM_STATUS_ERROR_VERSION_TYPE;
    if (!component->version)
        return RM_STATUS_ERROR_NOT_SUPPORTED;

    const std::string version = component->version();
    const uint32_t room = *size;
    *size = uint32_t(version.size());
    if (const RM_STATUS failed = copyWhole(version, text, room))
        return failed;
    trace(TRACE_LIBRARY_VERSION, "RM_GetVersion OK: [%u] %s %s VerStrSize=%u returnedSize=%zu", type, component->name,
          text, room, version.size());
    return RM_STATUS_OK;
}

RM_STATUS RM_GetVersion(uint32_t type, char* text, uint32_t* size)
{
    const RM_STATUS status = getVersion(type, text, size);
    if (status != RM_STATUS_OK)
        trace(TRACE_LIBRARY_VERSION, "RM_GetVersion FAILED: error=%u VersType=%u", status, type);
    return status;
}

RM_STATUS LRM_GetAllVersions(char texts[448])
{
    if (!texts)
        return RM_STATUS_ERROR_INVALID_ARG;
    static_assert((VERSION_AGENT - VERSION_SUITE + 1) * VERSION_ROOM == 448);
    for (uint32_t type = VERSION_SUITE; type <= VERSION_AGENT; ++type, texts += VERSION_ROOM) {
        uint32_t size = VERSION_ROOM;
        if (RM_GetVersion(type, texts, &size) != RM_STATUS_OK || size == 0)
            strcpy(texts, "Not Available");
    }
    return RM_STATUS_OK;
}

RM_STATUS RM_Revision(uint32_t* major, uint32_t* minor, char* letter, uint32_t* build)
{
    if (!major || !minor || !letter || !build)
        return RM_STATUS_ERROR_INVALID_ARG;
    sscanf(PRODUCT_VERSION, "%u.%u.%*u.%u", major, minor, build);
    *letter = 'F';
    return RM_STATUS_OK;
}

RM_STATUS RM_GetKdlLibVer(char* text)
{
    char version[256] = "";
    KDL_GetLibVer(version);
    if (text)
        snprintf(text, VERSION_ROOM, "%s", version);
    return RM_STATUS_OK;
}

RM_STATUS RM_DizaVersion(char* text, uint32_t size)
{
    return copyWhole(Feature_GetDizaVersion(nullptr), text, size);
}

// ---- Names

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
