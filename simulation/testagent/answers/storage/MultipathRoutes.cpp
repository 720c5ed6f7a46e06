// The routes and paths of the multipath driver. Only free paths can be exported, added to a route or made one.
#include <algorithm>
#include <functional>

#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"
#include "simulation/testagent/answers/storage/MultipathDriver.h"

namespace agent::multipath {
namespace {

constexpr size_t ROUTE_SIZE = 148, PATH_SIZE = 152, PATH_LIST_HEAD = 80;
constexpr size_t CHUNK = MAX_REPLY_SIZE - 112;
constexpr uint8_t TOO_LITTLE_ROOM = 2;
constexpr RM_STATUS UNKNOWN = RM_STATUS_ERROR_NO_ENTITY, NOT_FREE = RM_STATUS_ERROR_DUPLICATE;
constexpr uint32_t ONE_PATH = 1, PATH_SET = 2;

// ---- Lists. An empty one travels with one empty entry.

// The first request has offset 0 at byte 4 and the caller's record at 8; it gets as much as that has room for. Later
// ones only have their offset, so the list is kept for them. The offset goes back at byte 4, the chunk from 8.
void tellChunk(const Request& request, Reply& reply, size_t head, size_t entrySize, const std::function<Bytes()>& list)
{
    static std::map<uint16_t, Bytes> kept;
    Bytes& whole = kept[request.opcode()];
    const size_t offset = request.number(4);
    size_t most = CHUNK;
    if (offset == 0) {
        whole = list();
        whole.resize(std::max(whole.size(), head + entrySize));
        most = std::min(most, head + entrySize * std::max(request.number(head), 1u));
    }
    reply.number(4, uint32_t(offset));
    putRecord(reply, 8, copyPart(whole, offset, std::min(most, whole.size() - std::min(offset, whole.size()))));
}

// Behind its count and a spare word.
void appendEntries(Bytes& list, const Bytes& entries, size_t entrySize)
{
    appendNumber(list, uint32_t(entries.size() / entrySize) + orders().extraCount);
    appendNumber(list, 0);
    append(list, entries);
}

Bytes routeList(bool onlyFree)
{
    constexpr uint32_t VALID = 0x1;
    Bytes entries, list;
    for (const Route& route : driver().routes) {
        if (onlyFree && std::ranges::count(driver().paths, &route, &Path::route))
            continue;
        append(entries, route.id);
        append(entries, route.device);
        appendNumber(entries, route.isValid ? VALID : 0);
    }
    appendEntries(list, entries, ROUTE_SIZE);
    return list;
}

// 0x190
void listRoutes(const Request& request, Reply& reply)
{
    tellChunk(request, reply, 8, ROUTE_SIZE, [] { return routeList(false); });
}
const Handler routes(0x190, listRoutes);

// 0x191
void countRoutes(const Request&, Reply& reply)
{
    reply.count(4, uint32_t(driver().routes.size()));
}
const Handler routeCount(0x191, countRoutes);

// 0x192: the caller's record at byte 4, and there the list goes back, as far as one reply holds it.
void listFreeRoutes(const Request& request, Reply& reply)
{
    constexpr uint32_t MOST = (MAX_REPLY_SIZE - 116) / ROUTE_SIZE;
    Bytes list = routeList(true);
    list.resize(std::min(list.size(), 8 + ROUTE_SIZE * std::min(request.number(4), MOST)));
    putRecord(reply, 4, list);
}
const Handler freeRoutes(0x192, listFreeRoutes);

bool isListed(const Path& path, uint16_t opcode, const Identifier& owner)
{
    switch (opcode) {
        case 0x193:
            return path.route && path.route->id == owner;
        case 0x194:
        case 0x195:
            return path.isFree() && path.device == owner;
        case 0x1AC:
        case 0x1AD:
            return path.isExported && path.device == owner;
        case 0x1A2:
            return path.isExported;
        default:
            return path.isFree();
    }
}

Bytes pathEntries(uint16_t opcode, const Identifier& owner)
{
    constexpr uint32_t PRIMARY = 0x1, VALID = 0x8;
    Bytes entries;
    for (const Path& path : driver().paths) {
        if (!isListed(path, opcode, owner))
            continue;
        const Bytes& control = path.route ? path.route->control : Bytes();
        const bool isPrimary = numberLeAt(control, 0) == ONE_PATH && copyPart(control, 16, IDENTIFIER_SIZE) == path.id;
        append(entries, path.id);
        append(entries, path.device);
        appendNumber(entries, path.number);
        appendNumber(entries, (path.isValid ? VALID : 0) | (isPrimary ? PRIMARY : 0));
    }
    return entries;
}

// 0x193 of a route; 0x194 the free and 0x1AD the exported ones of a device; 0x196 and 0x1A2 those of the host. With too
// little room it is refused, and still tells the count.
void listPaths(const Request& request, Reply& reply)
{
    const Identifier owner = recordAt(request, 8, IDENTIFIER_SIZE);
    const bool isFirst = request.number(4) == 0;
    if (isFirst && request.opcode() == 0x193 && !driver().findRoute(owner))
        return reply.refuseWith(UNKNOWN);
    tellChunk(request, reply, PATH_LIST_HEAD, PATH_SIZE, [&] {
        Bytes list = owner;
        appendEntries(list, pathEntries(request.opcode(), owner), PATH_SIZE);
        if (numberLeAt(list, IDENTIFIER_SIZE) > request.number(8 + IDENTIFIER_SIZE))
            reply.refuse(VENDOR_SPECIFIC, 0, TOO_LITTLE_ROOM);
        return list;
    });
}
const Handler pathLists[] = {
    {0x193, listPaths}, {0x194, listPaths}, {0x1AD, listPaths}, {0x196, listPaths}, {0x1A2, listPaths}};

// 0x195 the free and 0x1AC the exported ones of the device at byte 4; 0x197 the free ones of the host.
void countPaths(const Request& request, Reply& reply)
{
    reply.count(4, uint32_t(pathEntries(request.opcode(), recordAt(request, 4, IDENTIFIER_SIZE)).size() / PATH_SIZE));
}
const Handler pathCounts[] = {{0x195, countPaths}, {0x1AC, countPaths}, {0x197, countPaths}};

// ---- Changes, each of all its paths or of none

// Those of the list at this byte; none when one of them is unknown or not as it has to be.
std::vector<Path*> pathsAt(const Request& request, size_t list, const std::function<bool(const Path&)>& fits)
{
    std::vector<Path*> paths;
    for (uint32_t i = 0; i < request.number(list + IDENTIFIER_SIZE); ++i) {
        Path* path = driver().findPath(recordAt(request, list + PATH_LIST_HEAD + i * PATH_SIZE, IDENTIFIER_SIZE));
        if (!path || !fits(*path))
            return {};
        paths.push_back(path);
    }
    return paths;
}

Bytes controlAt(const Request& request, size_t offset)
{
    const uint32_t type = request.number(offset);
    return recordAt(request, offset, type == ONE_PATH ? 160 : type == PATH_SET ? 1240 : 16);
}

RM_STATUS addPaths(const Request& request, const Route& route)
{
    const auto paths =
        pathsAt(request, 4, [&](const Path& path) { return path.isFree() && path.device == route.device; });
    if (paths.empty() ||
        paths.size() + size_t(std::ranges::count(driver().paths, &route, &Path::route)) > MAX_ROUTE_PATHS)
        return NOT_FREE;
    for (Path* path : paths)
        path->route = &route;
    return RM_STATUS_OK;
}

RM_STATUS removePaths(const Request& request, const Route& route)
{
    const auto paths = pathsAt(request, 4, [&](const Path& path) { return path.route == &route; });
    for (Path* path : paths)
        path->route = nullptr;
    return paths.empty() ? UNKNOWN : RM_STATUS_OK;
}

// 0x199 adds, 0x19A removes: the list at byte 4, and there the status goes back.
void changeRoute(const Request& request, Reply& reply)
{
    const Route* route = driver().findRoute(recordAt(request, 4, IDENTIFIER_SIZE));
    reply.number(4, !route ? UNKNOWN : (request.opcode() == 0x199 ? addPaths : removePaths)(request, *route));
}
const Handler addition(0x199, changeRoute), removal(0x19A, changeRoute);

// 0x19B: the list at byte 4, which names the route, and its control at 8196. The status goes back at byte 8.
void createRoute(const Request& request, Reply& reply)
{
    const Identifier id = recordAt(request, 4, IDENTIFIER_SIZE);
    const Path* first = driver().findPath(recordAt(request, 4 + PATH_LIST_HEAD, IDENTIFIER_SIZE));
    if (!first || driver().findRoute(id) || driver().findRoute(first->device))
        return reply.number(8, first ? NOT_FREE : UNKNOWN);
    const RM_STATUS status =
        addPaths(request, driver().routes.emplace_back(id, first->device, controlAt(request, 8196)));
    if (status)
        driver().routes.pop_back();
    reply.number(8, status);
}
const Handler creation(0x19B, createRoute);

// The route at byte 4; without one the request is refused.
template <void (*answer)(const Request&, Route&, Reply&)>
void withRoute(const Request& request, Reply& reply)
{
    Route* route = driver().findRoute(recordAt(request, 4, IDENTIFIER_SIZE));
    route ? answer(request, *route, reply) : reply.refuseWith(UNKNOWN);
}

// 0x19C
void deleteRoute(const Request&, Route& route, Reply& reply)
{
    for (Path& path : driver().paths)
        if (path.route == &route)
            path.route = nullptr;
    driver().routes.remove_if([&](const Route& one) { return &one == &route; });
    reply.number(8, 0);
}
const Handler deletion(0x19C, withRoute<deleteRoute>);

// 0x19D
void tellControl(const Request&, Route& route, Reply& reply)
{
    putRecord(reply, 4, route.control);
}
const Handler control(0x19D, withRoute<tellControl>);

// 0x19E: the control at byte 76.
void setControl(const Request& request, Route& route, Reply&)
{
    route.control = controlAt(request, 76);
}
const Handler newControl(0x19E, withRoute<setControl>);

// 0x1A3 exports, 0x1A4 imports: the list at byte 8.
void movePaths(const Request& request, Reply& reply)
{
    const bool out = request.opcode() == 0x1A3;
    const auto paths = pathsAt(request, 8, [=](const Path& path) { return out ? path.isFree() : path.isExported; });
    if (paths.size() != request.number(8 + IDENTIFIER_SIZE))
        return reply.refuseWith(NOT_FREE);
    for (Path* path : paths)
        path->isExported = out;
    reply.number(4, 0);
}
const Handler exporting(0x1A3, movePaths), importing(0x1A4, movePaths);

// ---- One path, named by one of the two identifiers from byte 4; the other is that of its route or device

template <void (*answer)(const Request&, Path&, Reply&)>
void withPath(const Request& request, Reply& reply)
{
    const Identifier first = recordAt(request, 4, IDENTIFIER_SIZE), second = recordAt(request, 76, IDENTIFIER_SIZE);
    Path* path = driver().findPath(second);
    if (!path || !path->route || path->route->id != first)
        path = driver().findPath(first);
    const bool isNamed = path && (path->id == second || path->device == second);
    isNamed ? answer(request, *path, reply) : reply.refuseWith(UNKNOWN);
}

// 0x19F
void tellStatus(const Request&, Path& path, Reply& reply)
{
    reply.number(4, 48);
    reply.number(8, 0);
    for (size_t i = 0; i < std::size(path.status); ++i)
        reply.number(12 + 4 * i, path.status[i]);
}
const Handler status(0x19F, withPath<tellStatus>);

// 0x1A0: the record at byte 148. Its second word has a bit for each of the five behind it that is to be taken.
void setStatus(const Request& request, Path& path, Reply&)
{
    for (size_t i = 0; i < 5; ++i)
        if (request.number(152) >> i & 1)
            path.status[i] = request.number(156 + 4 * i);
}
const Handler newStatus(0x1A0, withPath<setStatus>);

// 0x1A1
void tellInfo(const Request&, Path& path, Reply& reply)
{
    Bytes info;
    for (const uint32_t word :
         {140u, path.number + 1000, path.number + 2000, path.number + 3000, path.number + 4000, 0u})
        appendNumber(info, word);
    appendText(info, "path " + std::to_string(path.number), 16);
    appendText(info, path.address, 20);
    appendText(info, path.udevName, 80);
    putRecord(reply, 4, info);
}
const Handler info(0x1A1, withPath<tellInfo>);

}  // namespace
}  // namespace agent::multipath
