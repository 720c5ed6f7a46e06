// What the multipath natives share. The front end names routes, paths and devices by the texts of their identifiers;
// it first chooses a host and a device, and the other natives then work on these. Lists are read anew for each call.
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
constexpr uint32_t MAX_DRIVER_ENTRIES = 2048;  // of a list that the driver counts

// The kinds of driver.
enum PlatformType : int32_t {
    PLATFORM_SCSI_ADDRESSES = 2,  // its paths are named by numbers, which only persistent bindings keep stable
    PLATFORM_PORT_NAMES = 3,
    PLATFORM_UDEV = 4,  // port names too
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

// These keep the valid entries.
void mpFilterRouteList(Routes& routes);
void mpFilterPathList(Paths& paths);

// The first entry whose identifier has this text; null without one. The same goes for the two behind it.
template <typename Entry>
const Entry* findByText(const std::vector<Entry>& entries, mplIdentifier Entry::*id, std::string_view text)
{
    const auto found = std::ranges::find(entries, text, [&](const Entry& entry) { return mpFormatDevId(entry.*id); });
    return found == entries.end() ? nullptr : &*found;
}

constexpr size_t MAX_PATH_TEXT_LENGTH = 127;  // a longer one names no path
const mplPathEntry* findPath(const Paths& paths, std::string_view text);
const mplPathEntry* findPathByPrefix(const Paths& paths, std::string_view text);  // an equal text wins

// Stores the place of the route whose name, or with BY_DEVICE whose device, has this text. 0, or 1 without one.
enum RouteKey : uint32_t { BY_NAME = 1, BY_DEVICE = 2 };
int retrieveRouteIdIndex(const Routes& routes, std::string_view key, uint32_t* modeAndIndex);
const mplRouteEntry* findRoute(const Routes& routes, RouteKey mode, std::string_view key);

// With commas between them.
template <typename Entry>
std::string joinTexts(const std::vector<Entry>& entries, mplIdentifier Entry::*id)
{
    std::string texts;
    for (const Entry& entry : entries)
        texts += (&entry == entries.data() ? "" : ",") + mpFormatDevId(entry.*id);
    return texts;
}

// A list as the driver takes it.
class PathList {
public:
    PathList(const mplIdentifier& owner, const Paths& paths);
    operator const mplPathList*() const { return reinterpret_cast<const mplPathList*>(m_words.data()); }

private:
    std::vector<uint32_t> m_words;
};

// ---- Arguments

constexpr jint MAX_NAME_LENGTH = 128, MAX_KEY_LENGTH = 255;

std::string readTextArgument(Java& java, jbyteArray bytes, jint length, jint limit);  // 1 for a length outside the limit

// The options of most natives, and the code that the others have for lack of memory.
constexpr NativeOptions MULTIPATH_OPTIONS = {.noMemoryCode = RM_STATUS_ERROR};
constexpr jint NO_PATH_MEMORY_STATUS = 4;

// ---- Steps that fail

constexpr jint USE_CALL_STATUS = 0;  // as a code: that of the call, or 1 when it is the answer that will not do

// How a native ends when a step fails. Messages go to standard output, whatever the trace switch says.
struct FailureAction {
    jint code = RM_STATUS_ERROR;
    const char* message = nullptr;   // a format for the status
    const char* noMemoryMessage = nullptr;  // one for the room that could not be had; the code is then the frame's

    [[noreturn]] void operator()(RM_STATUS status = RM_STATUS_OK) const;
};

constexpr char NO_PATH_MEMORY_MESSAGE[] = "\nError: failed malloc for the route path list.";

// ---- The driver

struct Selection {
    HBA_NAME gProxyAddr{};
    mplIdentifier gValidationId{};
    std::string gValidationIdString;  // its text, unless a native has been given another key since
};

struct PathsResult {
    RM_STATUS status = RM_STATUS_OK;
    Paths paths = {};  // none after a failure
};

// The multipath driver of the chosen host, as one of its adapter ports reaches it. It has its own copy of what is
// chosen, so a native stays with one host and device whatever other threads choose meanwhile.
class RendlowDriver {
public:
    explicit RendlowDriver(const HBA_NAME& port);
    explicit RendlowDriver(const PortAddress& address);  // chooses its host

    const HBA_NAME& host() const { return m_selection.gProxyAddr; }
    const HBA_NAME& port() const { return m_port; }
    // A management call that begins with host and port.
    template <typename Function, typename... Arguments>
    RM_STATUS call(Function function, const Arguments&... arguments) const
    {
        return function(host(), port(), arguments...);
    }

    const mplIdentifier& device() const { return m_selection.gValidationId; }
    const std::string& key() const { return m_selection.gValidationIdString; }
    void chooseDevice(const mplIdentifier& device);
    void chooseKey(const std::string& key);  // one as long as the text of a path means the device that is chosen

    int32_t readPlatformType(const FailureAction& refusal = {}) const;

    // No list is filtered but where it says so.
    std::optional<Routes> readRoutes(const FailureAction& count = {}, const FailureAction& list = {}) const;  // none: it counts none
    Routes readRoutesOrFail(const FailureAction& count = {}, const FailureAction& list = {}, const FailureAction& none = {}) const;
    PathsResult readRoutePaths(const mplRouteEntry& route, const char* noMemory = nullptr) const;
    Paths readUsablePaths(const mplRouteEntry& route, const FailureAction& refusal = {}) const;  // filtered; at least one
    Paths readFreePaths() const;
    // The driver does not count these: a first read with little room tells their number. Its status stands for more
    // than the most.
    PathsResult readExportedPaths(uint32_t firstRoom, uint32_t most = UINT32_MAX) const;

    enum DevicePaths : int32_t { EXPORTED = 0, FREE = 1 };
    uint32_t countPaths(const mplIdentifier& device, DevicePaths which, const FailureAction& refusal) const;
    Paths readDevicePaths(const mplIdentifier& device, DevicePaths which, uint32_t count, const FailureAction& refusal) const;

private:
    Selection m_selection;
    const HBA_NAME m_port;
};

// ---- Moves

// The other host's system has no path to a disk whose paths are neither exported nor in a route. So each end of the
// front end, a signal and exit too, waits for who moves them: this lives from the first request to the last. Nothing in
// between may need the VM, which stands still during an exit.
class PathMove {
public:
    PathMove();
    static std::unique_lock<std::shared_mutex> waitForAllAndLock();  // and lets none begin while the lock is held

private:
    std::shared_lock<std::shared_mutex> m_lock;
};

// For a move of which a request has failed: exports those of the paths that are free, or none unless the chosen one is.
// No status tells that: the answer may have been lost, and the request sent again.
void exportPathsAfterFailedMove(const RendlowDriver& driver, const mplIdentifier& device, Paths paths, const mplPathEntry* chosen = nullptr);

// ---- Look-ups

// The device behind the path, or the route, with this text. 0, or 1 when it is not found.
enum PathSource : int { IN_ROUTES = 0, AMONG_EXPORTED = 1 };
int GetValidationId(const RendlowDriver& driver, std::string_view text, mplIdentifier* device, PathSource source);

RM_STATUS GetAdapterNumber(const RendlowDriver& driver, int32_t* instance);
// The SCSI host number of any port of that host; 4 when its attributes name none.
RM_STATUS GetAdapterHostNumber(const RendlowDriver& driver, const HBA_NAME& port, int* number);

constexpr size_t UDEV_NAME_SIZE = 256;
// That of the first path that has one; empty without any.
std::string findUdevName(const RendlowDriver& driver, const Paths& paths);
