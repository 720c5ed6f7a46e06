// Functions for the natives that manage the multipath driver of a remote host. A route is a group of paths to one
// device. The front end identifies routes, paths and devices by texts (see mpFormatDevId()). It first selects a host
// and a device, and then calls natives that work on this selection. Each native reads the lists of the driver again.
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

constexpr char TEMPLATE_CLASS[] = "RendlowTemplate";
constexpr uint32_t MAX_DRIVER_ENTRIES = 2048;  // largest number of entries that a native accepts from the driver

// How the driver identifies paths
enum PlatformType : int32_t {
    // SCSI addresses, which stay the same only if the targets have persistent bindings
    PLATFORM_SCSI_ADDRESSES = 2,
    PLATFORM_PORT_NAMES = 3,  // WWPNs
    PLATFORM_UDEV = 4,        // WWPNs; the operating system also has a device name from udev
};

// ---- Identifiers and lists

constexpr mplIdentifier mplNullIdentifier{};

// The value of an identifier of type MPL_ID_FC_PATH.
struct FcPath {
    HBA_NAME port, target;
    uint8_t lun;
};

std::string mpFormatDevId(const mplIdentifier& id);
std::string formatFcPath(const HBA_NAME& port, const HBA_NAME& target, int lun);
std::string formatScsiPath(int instance, int target, int lun);

// Remove the entries that the driver has marked as invalid.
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

// Finds a route by its name or by the text of its device. Before the call, `modeAndIndex` contains a RouteKey. After
// it, it contains the index of the route. Returns 0, or 1 if there is no such route.
enum RouteKey : uint32_t { BY_NAME = 1, BY_DEVICE = 2 };
int retrieveRouteIdIndex(const Routes& routes, std::string_view key, uint32_t* modeAndIndex);
// Like retrieveRouteIdIndex(), but returns the route, or null.
const mplRouteEntry* findRoute(const Routes& routes, RouteKey mode, std::string_view key);

// Returns the texts of the identifiers, separated by commas.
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

// Reads a text. Ends the native with RM_STATUS_ERROR if `length` is negative, or greater than `limit`.
std::string readTextArgument(Java& java, jbyteArray bytes, jint length, jint limit);

// If a native cannot allocate memory, it returns RM_STATUS_ERROR. Some natives return NO_PATH_MEMORY_STATUS instead.
constexpr NativeOptions MULTIPATH_OPTIONS = {.noMemoryCode = RM_STATUS_ERROR};
constexpr jint NO_PATH_MEMORY_STATUS = 4;

// ---- Failures

// A code of FailureAction. The native returns the status of the failed call, or RM_STATUS_ERROR if the call succeeded
// but its result is not usable.
constexpr jint USE_CALL_STATUS = 0;

// Says how a native ends if a part of it fails. The messages are printed on standard output, even if traces are
// switched off.
struct FailureAction {
    jint code = RM_STATUS_ERROR;
    const char* message = nullptr;  // printed with the status as an argument of the format
    // Printed if memory for a list cannot be allocated. The argument of the format is the number of entries. The
    // native then returns the noMemoryCode of its options instead of `code`.
    const char* noMemoryMessage = nullptr;

    // Prints the message, and ends the native.
    [[noreturn]] void operator()(RM_STATUS status = RM_STATUS_OK) const;
};

constexpr char NO_PATH_MEMORY_MESSAGE[] = "\nError: failed malloc for the route path list.";

// ---- The driver

// The host and the device that the front end has selected
struct Selection {
    HBA_NAME gProxyAddr{};          // address of the host
    mplIdentifier gValidationId{};  // identifier of the device
    // text of the device. chooseKey() can change this text without the identifier.
    std::string gValidationIdString;
};

struct PathsResult {
    RM_STATUS status = RM_STATUS_OK;
    Paths paths = {};  // empty after a failure
};

// The multipath driver of the selected host, which is reached through an adapter port. The object copies the selection
// of the front end. So a native continues with the same host and device, even if another thread changes the selection.
class RendlowDriver {
public:
    explicit RendlowDriver(const HBA_NAME& port);
    // Also selects the host of this address.
    explicit RendlowDriver(const PortAddress& address);

    const HBA_NAME& host() const { return m_selection.gProxyAddr; }
    const HBA_NAME& port() const { return m_port; }
    // Calls a function of the management API whose first arguments are the host and the port.
    template <typename Function, typename... Arguments>
    RM_STATUS call(Function function, const Arguments&... arguments) const
    {
        return function(host(), port(), arguments...);
    }

    const mplIdentifier& device() const { return m_selection.gValidationId; }
    const std::string& key() const { return m_selection.gValidationIdString; }
    void chooseDevice(const mplIdentifier& device);
    // Selects a device by its text. If the text has the length of a path, the selection does not change.
    void chooseKey(const std::string& key);

    int32_t readPlatformType(const FailureAction& onFailure = {}) const;

    // The following functions read lists from the driver. The lists also contain invalid entries, unless noted
    // otherwise.
    // Returns nothing if the driver reports that it has no routes. The arguments say how the native ends if the routes
    // cannot be counted, or if they cannot be read.
    std::optional<Routes> readRoutes(const FailureAction& count = {}, const FailureAction& list = {}) const;
    // Like readRoutes(), but ends the native with `none` if the driver has no routes.
    Routes readRoutesOrFail(const FailureAction& count = {}, const FailureAction& list = {},
                            const FailureAction& none = {}) const;
    PathsResult readRoutePaths(const mplRouteEntry& route, const char* noMemoryMessage = nullptr) const;
    // Returns the valid paths of the route. Ends the native if there are none.
    Paths readUsablePaths(const mplRouteEntry& route, const FailureAction& onFailure = {}) const;
    Paths readFreePaths() const;
    // The driver has no function that counts exported paths. So the first call has a buffer for `firstCapacity` paths,
    // and reports their number. If there are more than `maxCount` paths, the result has the status of this first call,
    // and no paths.
    PathsResult readExportedPaths(uint32_t firstCapacity, uint32_t maxCount = UINT32_MAX) const;

    enum DevicePaths : int32_t { EXPORTED = 0, FREE = 1 };
    uint32_t countPaths(const mplIdentifier& device, DevicePaths which, const FailureAction& onFailure) const;
    Paths readDevicePaths(const mplIdentifier& device, DevicePaths which, uint32_t count,
                          const FailureAction& onFailure) const;

private:
    Selection m_selection;
    const HBA_NAME m_port;
};

// ---- Moves

// Protects a native that moves paths in several steps. Between the steps, some paths are neither exported nor part of
// a route. If the native were interrupted then, the remote host could lose its access to a disk. So while an object of
// this class exists, the front end cannot end: neither by an unload, nor by a signal, nor by exit(). Natives must not
// call Java during this time, because the VM stands still during exit().
class PathMove {
public:
    PathMove();
    // Waits until no native moves paths. No other native can begin to move paths while the caller holds the lock.
    static std::unique_lock<std::shared_mutex> waitForAllAndLock();

private:
    std::shared_lock<std::shared_mutex> m_lock;
};

// Cleans up after a failed move: exports the paths that are free now. If `chosen` is set, and this path is not free,
// no path is exported. The function reads the state of the paths from the driver, because the status of the failed
// request does not show it: the driver may have carried out the request although its reply was lost.
void exportPathsAfterFailedMove(const RendlowDriver& driver, const mplIdentifier& device, Paths paths,
                                const mplPathEntry* chosen = nullptr);

// ---- Look-ups

// Finds the device to which a path or a route leads. Returns 0, or 1 if there is no path or route with this text.
enum PathSource : int { IN_ROUTES = 0, AMONG_EXPORTED = 1 };
int GetValidationId(const RendlowDriver& driver, std::string_view text, mplIdentifier* device, PathSource source);

RM_STATUS GetAdapterNumber(const RendlowDriver& driver, int32_t* instance);
// Reads the number that the operating system of the remote host has given to a port (its SCSI host). Returns
// RM_STATUS_OK, RM_STATUS_ERROR_INVALID_ARG if the attributes of the port do not contain this number, or the status of
// the failed call.
RM_STATUS GetAdapterHostNumber(const RendlowDriver& driver, const HBA_NAME& port, int* number);

constexpr size_t UDEV_NAME_SIZE = 256;
// Returns the udev name of the first path that has one, or an empty text.
std::string findUdevName(const RendlowDriver& driver, const Paths& paths);
