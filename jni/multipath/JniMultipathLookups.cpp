// Finds the device of a path, and the numbers and names that the operating system of the remote host uses
// for ports and devices.
#include <charconv>

#include "RmAttributes.h"
#include "RmStorage.h"
#include "common/Bytes.h"
#include "common/CallResults.h"
#include "jni/multipath/JniMultipath.h"
#include "jni/support/JniSupportFetch.h"

// ---- Devices. The multipath driver calls the identifier of a device its validation ID.

// Finds the path with this text. Returns the device to which the path leads: the driver calls its identifier a
// validation ID.
static std::optional<mplIdentifier> findDeviceOfPath(const Paths& paths, std::string_view text)
{
    const mplPathEntry* path = findByText(paths, &mplPathEntry::pathId, text);
    return path ? std::optional(path->validationId) : std::nullopt;
}

// Finds the route with this text, or a route that contains the path with this text. Returns the device of the route.
static std::optional<mplIdentifier> findDeviceInRoutes(const RendlowDriver& driver, std::string_view text)
{
    for (const mplRouteEntry& route :
         driver.readMultipathRoutesOrThrow({.message = "\nERROR: GetValidationId:  back from route count."})) {
        const auto [failed, paths] = driver.readPathsOfRoute(route, NO_PATH_MEMORY_MESSAGE);
        if (failed)
            continue;
        // All paths of a route lead to the same device. If the route has no paths, its own entry contains the
        // identifier of the device.
        if (mpFormatDevId(route.routeId) == text)
            return paths.empty() ? route.validationId : paths[0].validationId;
        if (const auto device = findDeviceOfPath(paths, text))
            return device;
    }
    return std::nullopt;
}

// Finds the device to which a path or a route leads. Its identifier is called "validation ID" by the multipath driver.
// Returns 0, or 1 if there is no such path or route.
int GetValidationId(const RendlowDriver& driver, std::string_view text, mplIdentifier* device, PathSource source)
try {
    // The other value of `source` is AMONG_EXPORTED_PATHS.
    const auto foundDevice = source == IN_ROUTES ? findDeviceInRoutes(driver, text)
                                                 : findDeviceOfPath(driver.readExportedPathsForSearch().paths, text);
    if (!foundDevice)
        return 1;
    *device = *foundDevice;
    return 0;
} catch (const JavaFailure&) {
    return 1;
} catch (const std::bad_alloc&) {
    return 1;
}

// ---- The numbers that the multipath driver and the operating system use for a port

RM_STATUS GetAdapterNumber(const RendlowDriver& driver, int32_t* instance)
{
    return driver.call(RM_mplGetAdapterDriverDeviceInstance, instance);
}

// Reads the number from a name such as "/sys/class/scsi_host/host3".
static bool parseHostNumber(std::string_view name, int* number)
{
    // Skip the folder "scsi_host" first, because its name also contains "host".
    for (const std::string_view word : {"scsi_host", "host"}) {
        const size_t position = name.find(word);
        if (position == name.npos)
            return false;
        name.remove_prefix(position + word.size());
    }
    return std::from_chars(name.data(), name.data() + name.size(), *number).ec == std::errc();
}

// Reads the SCSI host number of a port, for example 3 if its device name is "/sys/class/scsi_host/host3".
RM_STATUS GetAdapterHostNumber(const RendlowDriver& driver, const HBA_NAME& port, int* number)
{
    constexpr uint32_t BLOCK_SIZE = 900;  // in bytes
    AttributeBlock block(BLOCK_SIZE);
    if (const RM_STATUS failed = block.read(RM_GetPortAttributes, driver.host(), port))
        return failed;
    const auto name = block.values().findText(OSDeviceName);
    if (!name)
        printToStdout("ERROR: RM_GetPortAttributes: RM_GetAttributeValue call failed for Attribute ID %x (%d)\n",
                      OSDeviceName, RM_STATUS_ERROR_INVALID_ARG);
    return name && parseHostNumber(*name, number) ? RM_STATUS_OK : RM_STATUS_ERROR_INVALID_ARG;
}

// ---- Names

// Returns a text such as "3:0:5:1": SCSI host, bus, target and LUN. Returns nothing if the target is not found.
static std::optional<std::string> findScsiAddress(const RendlowDriver& driver, const FcPath& path)
{
    constexpr uint32_t MAX_TARGETS = 1024;
    int hostNumber = 0;
    if (GetAdapterHostNumber(driver, path.port, &hostNumber) != RM_STATUS_OK)
        return std::nullopt;
    const auto targets =
        fetchList(&RM_NodeInfo::entries, {.firstCapacity = MAX_TARGETS, .retryCodes = {}},
                  [&](RM_NodeInfo* list) { return RM_GetAllNodeInfo(driver.host(), path.port, list); });
    const auto target = std::ranges::find(targets.entries, path.target, &RM_NodeInfoEntry::wwpn);
    if (target == targets.entries.end())
        return std::nullopt;
    // The number of the bus is always 0.
    return std::to_string(hostNumber) + ":0:" + std::to_string(int(target->targetID)) + ":" + std::to_string(path.lun);
}

std::string findUdevName(const RendlowDriver& driver, const Paths& paths)
{
    constexpr size_t MIN_NAME_LENGTH = 3;  // a shorter text means that the device has no udev name
    for (const mplPathEntry& entry : paths) {
        const auto path = loadLe<FcPath>(entry.pathId.value);
        const auto address = findScsiAddress(driver, path);
        char name[UDEV_NAME_SIZE] = {};
        if (address && RM_getUdevDeviceName(driver.host(), path.port, address->c_str(), name) == RM_STATUS_OK &&
            getTextView(name).size() >= MIN_NAME_LENGTH)
            return std::string(getTextView(name));
    }
    return "";
}
