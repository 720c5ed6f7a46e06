// The chosen host and device, and the lists of that host's driver.
#include "jni/multipath/JniMultipath.h"

#include <mutex>

#include "jni/support/JniSupportRoom.h"

std::string readTextArgument(Java& java, jbyteArray bytes, jint length, jint limit)
{
    java.requireNotNull(bytes);
    if (length < 0 || length > limit)
        throw JavaFailure{RM_STATUS_ERROR};
    return java.text(bytes, length).c_str();
}

void FailureAction::operator()(RM_STATUS status) const
{
    if (message)
        jniPrint(message, status);
    if (code != USE_CALL_STATUS)
        throw JavaFailure{code};
    throw JavaFailure{jint(status ? status : RM_STATUS_ERROR)};
}

// ---- What is chosen

namespace {

struct Kept : Selection {
    std::mutex lock;
};

// Never destroyed: Java threads outlive the library's exit.
Kept& kept()
{
    static auto& selection = *new Kept;
    return selection;
}

}  // namespace

RendlowDriver::RendlowDriver(const HBA_NAME& port) : m_port(port)
{
    const std::lock_guard lock(kept().lock);
    m_selection = kept();
}

RendlowDriver::RendlowDriver(const PortAddress& address) : m_port(address.port)
{
    const std::lock_guard lock(kept().lock);
    kept().gProxyAddr = address.host;
    m_selection = kept();
}

void RendlowDriver::chooseDevice(const mplIdentifier& device)
{
    m_selection.gValidationId = device;
    m_selection.gValidationIdString = mpFormatDevId(device);
    const std::lock_guard lock(kept().lock);
    kept().gValidationIdString = key();
    kept().gValidationId = device;
}

void RendlowDriver::chooseKey(const std::string& key)
{
    constexpr size_t SHORTEST_PATH = 47, LONGEST_PATH = 50;
    if (key.size() >= SHORTEST_PATH && key.size() <= LONGEST_PATH)
        return;
    m_selection.gValidationIdString = key;
    const std::lock_guard lock(kept().lock);
    kept().gValidationIdString = key;
}

// ---- Reading

constexpr RM_STATUS TOO_LITTLE_ROOM = RM_STATUS_ERROR_NOT_SUPPORTED;

int32_t RendlowDriver::readPlatformType(const FailureAction& refusal) const
{
    int32_t type = 0;
    char version[256];
    if (const RM_STATUS failed = RM_IsHostRendlowEnabled(host(), port(), &type, version))
        refusal(failed);
    return type;
}

static uint32_t counted(Callback<RM_STATUS(int32_t*)> count, const FailureAction& refusal)
{
    int32_t number = 0;
    const RM_STATUS failed = count(&number);
    if (failed || uint32_t(number) > MAX_DRIVER_ENTRIES)
        refusal(failed);
    return uint32_t(number);
}

// One call, with just this room.
template <typename List, typename Entries, typename Read>
static auto readOnce(Entries List::*entries, size_t countAt, uint32_t room, const char* noMemory, const Read& read)
try {
    return fetchList(entries, {.first = room, .retryCodes = {}, .countOffset = countAt}, read);
} catch (const std::bad_alloc&) {
    if (noMemory)
        jniPrint(noMemory, int(room));
    throw;
}

static auto fetchPaths(const mplIdentifier& owner, uint32_t room, const char* noMemory,
                       Callback<RM_STATUS(mplPathList*)> read)
{
    return readOnce(&mplPathList::entries, offsetof(mplPathList, pathCount), room, noMemory, [&](mplPathList* list) {
        list->routeId = owner;
        return read(list);
    });
}

static PathsResult readPaths(const mplIdentifier& owner, uint32_t room, const char* noMemory,
                             Callback<RM_STATUS(mplPathList*)> read)
{
    const auto list = fetchPaths(owner, room, noMemory, read);
    return {list.status, {list.entries.begin(), list.entries.end()}};
}

static Paths required(PathsResult read, const FailureAction& refusal)
{
    if (read.status)
        refusal(read.status);
    return std::move(read.paths);
}

std::optional<Routes> RendlowDriver::readRoutes(const FailureAction& count, const FailureAction& list) const
{
    const uint32_t room = counted([&](int32_t* number) { return call(RM_mplGetRouteListCount, number); }, count);
    if (room == 0)
        return std::nullopt;
    const auto read = readOnce(&mplRouteList::entries, offsetof(mplRouteList, routeCount), room, list.noMemoryMessage,
                               [&](mplRouteList* routes) { return call(RM_mplGetRouteList, routes); });
    if (read.status)
        list(read.status);
    return Routes(read.entries.begin(), read.entries.end());
}

Routes RendlowDriver::readRoutesOrFail(const FailureAction& count, const FailureAction& list,
                                       const FailureAction& none) const
{
    std::optional<Routes> all = readRoutes(count, list);
    if (!all)
        none();
    return std::move(*all);
}

PathsResult RendlowDriver::readRoutePaths(const mplRouteEntry& route, const char* noMemory) const
{
    return readPaths(route.routeId, MPL_MAX_PATHS, noMemory,
                     [&](mplPathList* list) { return call(RM_mplGetPathList, list); });
}

Paths RendlowDriver::readUsablePaths(const mplRouteEntry& route, const FailureAction& refusal) const
{
    Paths paths = required(readRoutePaths(route, refusal.noMemoryMessage), refusal);
    mpFilterPathList(paths);
    if (paths.empty())
        refusal();
    return paths;
}

Paths RendlowDriver::readFreePaths() const
{
    const uint32_t room = counted([&](int32_t* number) { return call(RM_mplGetFreePathListCount, number); }, {});
    if (room == 0)
        return {};
    const auto read = [&](mplPathList* list) { return call(RM_mplGetFreePathList, list); };
    return required(readPaths(mplNullIdentifier, room, nullptr, read), {});
}

PathsResult RendlowDriver::readExportedPaths(uint32_t firstRoom, uint32_t most) const
{
    const auto read = [&](mplPathList* list) { return call(RM_mplGetExportedPaths, list); };
    const auto probe = fetchPaths(mplNullIdentifier, firstRoom, nullptr, read);
    const uint32_t count = probe.list->pathCount;
    if ((probe.status != RM_STATUS_OK && probe.status != TOO_LITTLE_ROOM) || count > most)
        return {probe.status};
    return count == 0 ? PathsResult{} : readPaths(mplNullIdentifier, count, nullptr, read);
}

uint32_t RendlowDriver::countPaths(const mplIdentifier& device, DevicePaths which, const FailureAction& refusal) const
{
    return counted([&](int32_t* number) { return call(RM_mplGetDevicePathListCount, &device, number, which); },
                   refusal);
}

Paths RendlowDriver::readDevicePaths(const mplIdentifier& device, DevicePaths which, uint32_t count,
                                     const FailureAction& refusal) const
{
    const auto read = [&](mplPathList* list) { return call(RM_mplGetDevicePathList, list, which); };
    return required(readPaths(device, count, refusal.noMemoryMessage, read), refusal);
}
