// Functions for the natives that manage the multipath driver of a remote host. docs/architecture.md explains routes,
// and exported and free paths. The front end identifies routes, paths and devices by texts (see mpFormatDevId()).
//
// The front end first selects a host and a device, which the following natives then use. Each native reads the lists of
// the driver again.
#pragma once

#include <algorithm>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <vector>

#include "RmMultipath.h"
#include "jni/support/JniSupport.h"

using Routes = std::vector<mplRouteEntry>;
using Paths = std::vector<mplPathEntry>;

constexpr char RESULT_CLASS[] = "RendlowTemplate";  // most natives store their results in a Java object of this class
constexpr uint32_t MAX_DRIVER_ENTRIES = 2048;       // largest number of entries that a native accepts from the driver

// How the driver identifies paths
enum PlatformType : int32_t {
    PLATFORM_SCSI_ADDRESSES = 2,  // by SCSI addresses; these can change if a target has no persistent binding
    PLATFORM_PORT_NAMES = 3,      // by WWPNs
    PLATFORM_UDEV = 4,            // by WWPNs; in addition, udev has a name for each device
};

// ---- Identifiers and lists

constexpr mplIdentifier mplNullIdentifier{};

// The data of an mplIdentifier whose type is MPL_ID_FC_PATH
struct FcPath {
    HBA_NAME port, target;
    uint8_t lun;
};

std::string mpFormatDevId(const mplIdentifier& id);
std::string formatFcPath(const HBA_NAME& port, const HBA_NAME& target, int lun);
std::string formatScsiPath(int instance, int target, int lun);

// These functions remove the entries that the driver has not marked as valid.
void mpFilterRouteList(Routes& routes);
void mpFilterPathList(Paths& paths);

// Returns the first entry whose identifier has this text, or null if there is none.
template <typename Entry>
const Entry* findByText(const std::vector<Entry>& entries, mplIdentifier Entry::*id, std::string_view text)
{
    const auto found = std::ranges::find(entries, text, [&](const Entry& entry) { return mpFormatDevId(entry.*id); });
    return found == entries.end() ? nullptr : &*found;
}

constexpr size_t MAX_PATH_TEXT_LENGTH = 127;  // findPath() does not find longer texts
const mplPathEntry* findPath(const Paths& paths, std::string_view text);
// Returns the path whose text is equal to `text`. If there is none, returns the first path whose text begins with
// `text`, or null.
const mplPathEntry* findPathByPrefix(const Paths& paths, std::string_view text);

// Finds a route by its name or by the text of its device. `modeAndIndex` contains a RouteKey, and receives the index of
// the route. Returns 0, or 1 if there is no such route.
enum RouteKey : uint32_t { BY_NAME = 1, BY_DEVICE = 2 };
int retrieveRouteIdIndex(const Routes& routes, std::string_view key, uint32_t* modeAndIndex);
// Like retrieveRouteIdIndex(), but returns the route, or null.
const mplRouteEntry* findRoute(const Routes& routes, RouteKey mode, std::string_view key);

// Converts the identifiers of the entries to texts, and joins these with commas.
template <typename Entry>
std::string joinTexts(const std::vector<Entry>& entries, mplIdentifier Entry::*id)
{
    std::string texts;
    for (const Entry& entry : entries)
        texts += (&entry == entries.data() ? "" : ",") + mpFormatDevId(entry.*id);
    return texts;
}

// A list of paths in the format that the driver expects
class PathList {
public:
    PathList(const mplIdentifier& owner, const Paths& paths);
    operator const mplPathList*() const { return reinterpret_cast<const mplPathList*>(m_words.data()); }

private:
    std::vector<uint32_t> m_words;
};

// ---- Arguments

constexpr jint MAX_NAME_LENGTH = 128, MAX_KEY_LENGTH = 255;

// Reads a text. If `length` is negative, or greater than `limit`, the native method ends with RM_STATUS_ERROR.
std::string readTextArgument(Java& java, jbyteArray bytes, jint length, jint limit);

// If a native cannot allocate memory, it returns RM_STATUS_ERROR. Some natives return NO_PATH_MEMORY_STATUS instead.
constexpr NativeOptions MULTIPATH_OPTIONS = {.noMemoryCode = RM_STATUS_ERROR};
constexpr jint NO_PATH_MEMORY_STATUS = 4;

// ---- Failures

// A value for FailureAction::code. With this value, the native returns the status of the failed call. If the call has
// succeeded, but its result cannot be used, the native returns RM_STATUS_ERROR.
constexpr jint USE_CALL_STATUS = 0;

// Describes how a native ends if a step fails: which code it returns, and which message it prints on standard output.
// The message is printed even if traces are switched off.
struct FailureAction {
    jint code = RM_STATUS_ERROR;
    const char* message = nullptr;  // a format for printf, whose only argument is the status of the failed call
    // This format is printed if there is not enough memory for a list. Its argument is the number of entries. The
    // native then returns the noMemoryCode of its options instead of `code`.
    const char* noMemoryMessage = nullptr;

    // Prints the message, and throws a JavaFailure, which ends the native. `status` is the status of the failed call.
    [[noreturn]] void printMessageAndThrow(RM_STATUS status = RM_STATUS_OK) const;
};

// These actions print nothing. The native returns RM_STATUS_ERROR, or the status of the failed call.
constexpr FailureAction RETURN_ERROR = {}, RETURN_CALL_STATUS = {USE_CALL_STATUS};

constexpr char NO_PATH_MEMORY_MESSAGE[] = "\nError: failed malloc for the route path list.";

// ---- The driver

// The host and the device that the front end has selected
struct Selection {
    HBA_NAME gProxyAddr{};          // address of the host
    mplIdentifier gValidationId{};  // identifier of the device
    // The identifier as a text. selectDeviceByText() changes only this text, because it receives no identifier.
    std::string gValidationIdString;
};

struct PathsResult {
    RM_STATUS status = RM_STATUS_OK;
    Paths paths = {};  // empty after a failure
};

// The multipath driver of the selected host. The object contains a copy of the front end's selection, so that no other
// thread can change the host or the device of a running native.
class RendlowDriver {
public:
    explicit RendlowDriver(const HBA_NAME& port);
    // Like the constructor above, but first selects the host in `address`.
    explicit RendlowDriver(const PortAddress& address);

    const HBA_NAME& host() const { return m_selection.gProxyAddr; }
    const HBA_NAME& port() const { return m_port; }
    // Calls a function of the management API whose first arguments are the host and the port.
    template <typename Function, typename... Arguments>
    RM_STATUS call(Function function, const Arguments&... arguments) const
    {
        return function(host(), port(), arguments...);
    }

    const mplIdentifier& selectedDevice() const { return m_selection.gValidationId; }
    const std::string& selectedDeviceText() const { return m_selection.gValidationIdString; }
    void selectDevice(const mplIdentifier& device);
    // Selects a device by its text. The front end can also pass the text of a path (47 to 50 characters), which changes
    // nothing.
    void selectDeviceByText(const std::string& text);

    int32_t readPlatformType(const FailureAction& onFailure = {}) const;

    // The following functions read lists from the driver. Only the result of readValidPathsOrThrow() contains no
    // invalid entries. The other lists can also contain entries that the driver has not marked as valid.

    // Reads all routes. Returns nothing if the driver has no routes. For such a host, the front end expects other texts
    // than for a host whose routes are all invalid.
    std::optional<Routes> readMultipathRoutes(const FailureAction& onCountFailure = {},
                                              const FailureAction& onListFailure = {}) const;
    // Like readMultipathRoutes(), but ends the native if the driver has no routes.
    Routes readMultipathRoutesOrThrow(const FailureAction& onCountFailure = {}, const FailureAction& onListFailure = {},
                                      const FailureAction& onNoRoutes = {}) const;
    PathsResult readPathsOfRoute(const mplRouteEntry& route, const char* noMemoryMessage = nullptr) const;
    // Returns the valid paths of the route. Ends the native if there are none.
    Paths readValidPathsOrThrow(const mplRouteEntry& route, const FailureAction& onFailure = {}) const;
    Paths readFreePaths() const;
    // Reads all exported paths. The first call to the driver only finds out their number. If this number is greater
    // than `maxCount`, returns the status of this call, and no paths.
    PathsResult readExportedPaths(uint32_t maxCount = UINT32_MAX) const;
    // Like readExportedPaths(), with the same result. Only the first request to the remote host differs: its buffer is
    // empty, while readExportedPaths() sends a buffer for one path.
    PathsResult readExportedPathsForSearch() const;

    // These functions count and read the exported or the free paths to a device. `count` is the result of countPaths().
    enum DevicePaths : int32_t { EXPORTED = 0, FREE = 1 };
    uint32_t countPaths(const mplIdentifier& device, DevicePaths which, const FailureAction& onFailure) const;
    Paths readPathsToDevice(const mplIdentifier& device, DevicePaths which, uint32_t count,
                            const FailureAction& onFailure) const;

private:
    // `firstCapacity` says how many paths fit into the buffer of the first request.
    PathsResult countAndReadExportedPaths(uint32_t firstCapacity, uint32_t maxCount) const;

    Selection m_selection;
    const HBA_NAME m_port;
};

// ---- Moves

// Protects a native that moves paths in several steps. An interruption between two steps could leave the remote host
// without access to a disk. While this object exists, the library cannot be unloaded, and the process cannot end.
//
// Natives must not call Java during this time: exit() waits for them, but the Java VM does not run during exit().
class PathMove {
public:
    PathMove();
    // Waits until no native is moving paths. While the caller holds the returned lock, no native can begin a move.
    static std::unique_lock<std::shared_mutex> waitForPathMovesAndLock();

private:
    std::shared_lock<std::shared_mutex> m_lock;
};

// Exports those of the `paths` that are free after a failed move, so that the remote host can use them. Reads from the
// driver which paths are free, because only the reply may have been lost.
//
// After a failure to create a route, `primaryOfNewRoute` is the primary path of this route. If this path is not free,
// the function exports nothing: either the route exists now, or no path has moved.
void exportPathsToHostAfterFailedMove(const RendlowDriver& driver, const mplIdentifier& device, Paths paths,
                                      const mplPathEntry* primaryOfNewRoute = nullptr);

// ---- Finding devices and numbers

// The places where GetValidationId() can search for a path: in the routes, or among the exported paths, which the
// operating system of the remote host uses directly.
enum PathSource : int { IN_ROUTES = 0, AMONG_EXPORTED_PATHS = 1 };
// Finds the device to which the path or the route `text` leads. The driver calls the identifier of a device its
// validation ID. Returns 0, or 1 if nothing is found.
int GetValidationId(const RendlowDriver& driver, std::string_view text, mplIdentifier* device, PathSource source);

// Reads the number that the multipath driver uses for the port of `driver`.
RM_STATUS GetAdapterNumber(const RendlowDriver& driver, int32_t* instance);
// Reads the SCSI host number that the remote operating system has given to a port, such as 3 for
// "/sys/class/scsi_host/host3". Returns RM_STATUS_ERROR_INVALID_ARG if the attributes of the port do not contain this
// number.
RM_STATUS GetAdapterHostNumber(const RendlowDriver& driver, const HBA_NAME& port, int* number);

constexpr size_t UDEV_NAME_SIZE = 256;
// Returns the udev name of the first path that has one, or an empty text.
std::string findUdevName(const RendlowDriver& driver, const Paths& paths);
