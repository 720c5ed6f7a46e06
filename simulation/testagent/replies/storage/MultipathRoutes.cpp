// Requests for the routes and paths of the multipath driver. Only a free path can be exported or added to a route.
#include <algorithm>
#include <functional>
#include <span>

#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"
#include "simulation/testagent/replies/storage/MultipathDriver.h"

namespace agent::multipath {
namespace {

constexpr size_t ROUTE_SIZE = 148, PATH_SIZE = 152;  // size of an entry in a list
// Sizes of the heads of the lists. Each head ends with the number of entries and an unused word. The head of a list of
// paths begins with an identifier.
constexpr size_t ROUTE_LIST_HEAD = 8, PATH_LIST_HEAD = IDENTIFIER_SIZE + 8;
constexpr size_t PATH_COUNT = IDENTIFIER_SIZE;  // offset of the number of entries in a list of paths
constexpr size_t MAX_PIECE_SIZE = MAX_PAYLOAD_SIZE - 8;
constexpr uint8_t LIST_TOO_SMALL = 2;
constexpr RM_STATUS NO_SUCH_ROUTE_OR_PATH = RM_STATUS_ERROR_NO_ENTITY;
constexpr RM_STATUS CONFLICT = RM_STATUS_ERROR_DUPLICATE;  // a path is in the wrong state, or the route already exists
constexpr uint16_t ROUTE_PATHS = 0x193, ADD_PATHS = 0x199, EXPORT_PATHS = 0x1A3;  // opcodes

// The types of control records. A control record says which paths a route uses: the primary path, or a set of paths.
constexpr uint32_t ONE_PATH = 1, PATH_SET = 2;

// ---- Lists

// Offsets in a request for a list. The first request also contains the head of the caller's list.
constexpr size_t PIECE_OFFSET = 4, CALLERS_LIST = 8;

// Returns the capacity of the caller's list. The head of the list ends with the capacity and an unused word.
uint32_t getCallersCapacity(const Request& request, size_t headSize)
{
    constexpr size_t CAPACITY_AND_UNUSED_WORD = 8;
    return request.number(CALLERS_LIST + headSize - CAPACITY_AND_UNUSED_WORD);
}

// Sends one piece of a list that can be too long for one reply. The library requests the pieces one after the other.
// The request contains the offset of the piece in the list, and the reply repeats it.
void replyPieceOfList(const Request& request, Reply& reply, size_t headSize, size_t entrySize,
                      const std::function<Bytes()>& createList)
{
    static std::map<uint16_t, Bytes> storedLists;
    Bytes& storedList = storedLists[request.opcode()];
    const size_t offset = request.number(PIECE_OFFSET);
    size_t maxSize = MAX_PIECE_SIZE;
    const bool isFirstPiece = offset == 0;
    if (isFirstPiece) {
        storedList = createList();
        // An empty list is sent with one empty entry.
        const size_t minListSize = headSize + entrySize;
        storedList.resize(std::max(storedList.size(), minListSize));
        // The first piece must fit into the caller's list.
        const uint32_t capacity = getCallersCapacity(request, headSize);
        maxSize = std::min(maxSize, headSize + entrySize * std::max(capacity, 1u));
    }
    const auto rest = std::span(storedList).subspan(std::min(offset, storedList.size()));
    const auto piece = rest.first(std::min(maxSize, rest.size()));
    constexpr size_t PIECE = 8;  // offset in the reply
    reply.writeNumber(PIECE_OFFSET, uint32_t(offset));
    writeByteSwappedWords(reply, PIECE, Bytes(piece.begin(), piece.end()));
}

// Appends the number of entries, an unused word, and the entries. If a test has sent the command "surplus" (see
// Orders.h), the reported number is too high.
void appendCountAndEntries(Bytes& list, const Bytes& entries, size_t entrySize)
{
    appendNumber(list, uint32_t(entries.size() / entrySize) + getTestOrders().extraCount);
    appendNumber(list, 0);
    append(list, entries);
}

bool hasNoPaths(const Route& route)
{
    return std::ranges::count(driver().paths, &route, &Path::route) == 0;
}

Bytes createMultipathRouteList(const std::function<bool(const Route&)>& isWanted)
{
    constexpr uint32_t VALID = 0x1;
    Bytes entries, list;
    for (const Route& route : driver().routes) {
        if (!isWanted(route))
            continue;
        append(entries, route.id);
        append(entries, route.device);
        appendNumber(entries, route.isValid ? VALID : 0);
    }
    appendCountAndEntries(list, entries, ROUTE_SIZE);
    return list;
}

void listMultipathRoutes(const Request& request, Reply& reply)
{
    const auto isAnyRoute = [](const Route&) { return true; };
    replyPieceOfList(request, reply, ROUTE_LIST_HEAD, ROUTE_SIZE, [&] { return createMultipathRouteList(isAnyRoute); });
}
const Handler routes(0x190, listMultipathRoutes);

void countMultipathRoutes(const Request&, Reply& reply)
{
    reply.writeCount(4, uint32_t(driver().routes.size()));
}
const Handler routeCount(0x191, countMultipathRoutes);

// Request 0x192 lists the routes without paths, as many as fit into the reply. Byte 4 contains the capacity of the
// caller's list.
void listRoutesWithoutPaths(const Request& request, Reply& reply)
{
    constexpr size_t LIST = 4;  // offset in the reply
    constexpr uint32_t MAX_ROUTES = (MAX_PAYLOAD_SIZE - LIST - ROUTE_LIST_HEAD) / ROUTE_SIZE;
    const uint32_t maxCount = std::min(request.number(4), MAX_ROUTES);
    Bytes list = createMultipathRouteList(hasNoPaths);
    list.resize(std::min(list.size(), ROUTE_LIST_HEAD + ROUTE_SIZE * maxCount));
    writeByteSwappedWords(reply, LIST, list);
}
const Handler freeRoutes(0x192, listRoutesWithoutPaths);

// Returns whether the reply to a request with this opcode contains the path. `owner` is the route or
// the device in the request.
bool isPathRequested(const Path& path, uint16_t opcode, const Identifier& owner)
{
    switch (opcode) {
        case ROUTE_PATHS:
            return path.route && path.route->id == owner;
        case 0x194:  // list the free paths of a device
        case 0x195:  // count the free paths of a device
            return path.isFree() && path.device == owner;
        case 0x1AC:  // count the exported paths of a device
        case 0x1AD:  // list the exported paths of a device
            return path.isExported && path.device == owner;
        case 0x1A2:  // list all exported paths
            return path.isExported;
        default:  // list or count all free paths
            return path.isFree();
    }
}

// Creates the list of paths for the reply to a request with this opcode. `owner` is the route or the device in the
// request.
Bytes createPathEntries(uint16_t opcode, const Identifier& owner)
{
    constexpr uint32_t PRIMARY = 0x1, VALID = 0x8;
    Bytes entries;
    for (const Path& path : driver().paths) {
        if (!isPathRequested(path, opcode, owner))
            continue;
        // A control record of type ONE_PATH contains the identifier of the primary path. If the path has no route,
        // `control` is empty, and readNumberLeAt() returns the type 0.
        const Bytes& control = path.route ? path.route->control : Bytes();
        constexpr size_t TYPE = 0, PRIMARY_PATH = 16;
        const bool isPrimary = readNumberLeAt(control, TYPE) == ONE_PATH &&
                               copyPartAndPad(control, PRIMARY_PATH, IDENTIFIER_SIZE) == path.id;
        append(entries, path.id);
        append(entries, path.device);
        appendNumber(entries, path.number);
        appendNumber(entries, (path.isValid ? VALID : 0) | (isPrimary ? PRIMARY : 0));
    }
    return entries;
}

// Lists paths. The opcode says which ones:
// - 0x193: the paths of a route
// - 0x194 or 0x1AD: the free or the exported paths of a device
// - 0x196 or 0x1A2: all free or all exported paths of the host
//
// The head of the caller's list contains the identifier of the route or device, and the capacity. If the list is too
// small, the refusal still contains the number of paths.
void listMultipathPaths(const Request& request, Reply& reply)
{
    const Identifier owner = readByteSwappedWords(request, CALLERS_LIST, IDENTIFIER_SIZE);
    const bool isFirstPiece = request.number(PIECE_OFFSET) == 0;
    if (isFirstPiece && request.opcode() == ROUTE_PATHS && !driver().findRoute(owner))
        return reply.refuseWith(NO_SUCH_ROUTE_OR_PATH);
    replyPieceOfList(request, reply, PATH_LIST_HEAD, PATH_SIZE, [&] {
        Bytes list = owner;
        appendCountAndEntries(list, createPathEntries(request.opcode(), owner), PATH_SIZE);
        // A test can let the list report more paths than it has. So this number is read from the list.
        const uint32_t reportedCount = readNumberLeAt(list, PATH_COUNT);
        const uint32_t capacity = request.number(CALLERS_LIST + PATH_COUNT);
        if (reportedCount > capacity)
            reply.refuse(VENDOR_SPECIFIC, 0, LIST_TOO_SMALL);
        return list;
    });
}
const Handler pathLists[] = {{ROUTE_PATHS, listMultipathPaths},
                             {0x194, listMultipathPaths},
                             {0x1AD, listMultipathPaths},
                             {0x196, listMultipathPaths},
                             {0x1A2, listMultipathPaths}};

// Counts the free (request 0x195) or exported (0x1AC) paths of the device at byte 4, or all free
// paths of the host (0x197).
void countMultipathPaths(const Request& request, Reply& reply)
{
    const Identifier device = readByteSwappedWords(request, 4, IDENTIFIER_SIZE);
    const Bytes entries = createPathEntries(request.opcode(), device);
    reply.writeCount(4, uint32_t(entries.size() / PATH_SIZE));
}
const Handler pathCounts[] = {{0x195, countMultipathPaths}, {0x1AC, countMultipathPaths}, {0x197, countMultipathPaths}};

// ---- Changes. Each request changes all its paths or none.

// Returns the paths in the list that begins at byte `list` of the request. Returns no paths if one of them is unknown,
// or if isAllowed() returns false for one of them.
std::vector<Path*> findPaths(const Request& request, size_t list, const std::function<bool(const Path&)>& isAllowed)
{
    std::vector<Path*> paths;
    for (uint32_t i = 0; i < request.number(list + PATH_COUNT); ++i) {
        Path* path =
            driver().findPath(readByteSwappedWords(request, list + PATH_LIST_HEAD + i * PATH_SIZE, IDENTIFIER_SIZE));
        if (!path || !isAllowed(*path))
            return {};
        paths.push_back(path);
    }
    return paths;
}

// Reads a control record, which says which of its paths a route uses. The size of the record depends on its type.
Bytes readRouteControlRecord(const Request& request, size_t offset)
{
    constexpr size_t ONE_PATH_SIZE = 160, PATH_SET_SIZE = 1240, OTHER_SIZE = 16;
    const uint32_t type = request.number(offset);
    size_t size = OTHER_SIZE;
    if (type == ONE_PATH)
        size = ONE_PATH_SIZE;
    else if (type == PATH_SET)
        size = PATH_SET_SIZE;
    return readByteSwappedWords(request, offset, size);
}

// In requests that add paths to a route or remove them, the list of paths begins at this offset. The list begins with
// the identifier of the route.
constexpr size_t PATHS_OF_ROUTE = 4;

RM_STATUS addPathsToRoute(const Request& request, const Route& route)
{
    const auto canBeAdded = [&](const Path& path) { return path.isFree() && path.device == route.device; };
    const auto paths = findPaths(request, PATHS_OF_ROUTE, canBeAdded);
    const auto currentPathCount = size_t(std::ranges::count(driver().paths, &route, &Path::route));
    if (paths.empty() || paths.size() + currentPathCount > MAX_ROUTE_PATHS)
        return CONFLICT;
    for (Path* path : paths)
        path->route = &route;
    return RM_STATUS_OK;
}

RM_STATUS removePathsFromRoute(const Request& request, const Route& route)
{
    const auto belongsToRoute = [&](const Path& path) { return path.route == &route; };
    const auto paths = findPaths(request, PATHS_OF_ROUTE, belongsToRoute);
    for (Path* path : paths)
        path->route = nullptr;
    // findPaths() returns no paths if a path in the request does not belong to the route.
    return paths.empty() ? NO_SUCH_ROUTE_OR_PATH : RM_STATUS_OK;
}

// Requests 0x199 (adds paths to a route) and 0x19A (removes paths from a route). The reply contains the status at byte
// 4.
void addOrRemovePathsOfRoute(const Request& request, Reply& reply)
{
    const Route* route = driver().findRoute(readByteSwappedWords(request, PATHS_OF_ROUTE, IDENTIFIER_SIZE));
    RM_STATUS status = NO_SUCH_ROUTE_OR_PATH;
    if (route && request.opcode() == ADD_PATHS)
        status = addPathsToRoute(request, *route);
    else if (route)
        status = removePathsFromRoute(request, *route);
    reply.writeNumber(4, status);
}
const Handler addition(ADD_PATHS, addOrRemovePathsOfRoute), removal(0x19A, addOrRemovePathsOfRoute);

// Request 0x19B: the list of paths begins with the identifier of the new route. The control record of this route is at
// byte 8196.
void createMultipathRoute(const Request& request, Reply& reply)
{
    const Identifier id = readByteSwappedWords(request, PATHS_OF_ROUTE, IDENTIFIER_SIZE);
    const Path* first =
        driver().findPath(readByteSwappedWords(request, PATHS_OF_ROUTE + PATH_LIST_HEAD, IDENTIFIER_SIZE));
    // The path must exist, but neither this route nor another route to the same device.
    if (!first || driver().findRoute(id) || driver().findRoute(first->device))
        return reply.writeNumber(8, first ? CONFLICT : NO_SUCH_ROUTE_OR_PATH);
    const Route& route = driver().routes.emplace_back(id, first->device, readRouteControlRecord(request, 8196));
    const RM_STATUS status = addPathsToRoute(request, route);
    if (status)
        driver().routes.pop_back();
    reply.writeNumber(8, status);
}
const Handler creation(0x19B, createMultipathRoute);

// Calls `handle` with the route whose identifier is at byte 4 of the request. Refuses the request
// if there is no such route.
template <void (*handle)(const Request&, Route&, Reply&)>
void callHandlerWithRoute(const Request& request, Reply& reply)
{
    Route* route = driver().findRoute(readByteSwappedWords(request, 4, IDENTIFIER_SIZE));
    if (route)
        handle(request, *route, reply);
    else
        reply.refuseWith(NO_SUCH_ROUTE_OR_PATH);
}

void deleteMultipathRoute(const Request&, Route& route, Reply& reply)
{
    for (Path& path : driver().paths)
        if (path.route == &route)
            path.route = nullptr;
    driver().routes.remove_if([&](const Route& other) { return &other == &route; });
    reply.writeNumber(8, RM_STATUS_OK);
}
const Handler deletion(0x19C, callHandlerWithRoute<deleteMultipathRoute>);

// Request 0x19D reads the control record of a route, which says which of its paths the route uses.
void replyPathsUsedByRoute(const Request&, Route& route, Reply& reply)
{
    writeByteSwappedWords(reply, 4, route.control);
}
const Handler control(0x19D, callHandlerWithRoute<replyPathsUsedByRoute>);

// Request 0x19E changes which of its paths a route uses. The new control record is at byte 76.
void setPathsUsedByRoute(const Request& request, Route& route, Reply&)
{
    route.control = readRouteControlRecord(request, 76);
}
const Handler newControl(0x19E, callHandlerWithRoute<setPathsUsedByRoute>);

// Requests 0x1A3 (exports paths) and 0x1A4 (imports them again): only free paths can be exported, and only exported
// paths can be imported.
void exportOrImportPaths(const Request& request, Reply& reply)
{
    constexpr size_t PATHS = 8;  // offset of the list
    const bool isExport = request.opcode() == EXPORT_PATHS;
    const auto paths =
        findPaths(request, PATHS, [=](const Path& path) { return isExport ? path.isFree() : path.isExported; });
    const uint32_t wantedCount = request.number(PATHS + PATH_COUNT);
    if (paths.size() != wantedCount)
        return reply.refuseWith(CONFLICT);
    for (Path* path : paths)
        path->isExported = isExport;
    reply.writeNumber(4, RM_STATUS_OK);
}
const Handler exporting(EXPORT_PATHS, exportOrImportPaths), importing(0x1A4, exportOrImportPaths);

// ---- Requests for one path

// Requests describe a path by two identifiers. Returns this path, or null if there is none.
Path* findPathByTwoIdentifiers(const Identifier& first, const Identifier& second)
{
    // The identifiers can be those of the route and of the path.
    Path* path = driver().findPath(second);
    if (path && path->route && path->route->id == first)
        return path;
    // They can also be those of the path and of its device, or the identifier of the path twice.
    path = driver().findPath(first);
    return path && (path->device == second || path->id == second) ? path : nullptr;
}

// Calls `handle` with the path that the identifiers at byte 4 and at byte 76 of the request describe. Refuses the
// request if there is no such path.
template <void (*handle)(const Request&, Path&, Reply&)>
void callHandlerWithPath(const Request& request, Reply& reply)
{
    Path* path = findPathByTwoIdentifiers(readByteSwappedWords(request, 4, IDENTIFIER_SIZE),
                                          readByteSwappedWords(request, 76, IDENTIFIER_SIZE));
    if (path)
        handle(request, *path, reply);
    else
        reply.refuseWith(NO_SUCH_ROUTE_OR_PATH);
}

void replyPathStateAndCounters(const Request&, Path& path, Reply& reply)
{
    constexpr uint32_t RECORD_SIZE = 48;
    reply.writeNumber(4, RECORD_SIZE);
    reply.writeNumber(8, 0);
    for (size_t i = 0; i < std::size(path.status); ++i)
        reply.writeNumber(12 + 4 * i, path.status[i]);
}
const Handler status(0x19F, callHandlerWithPath<replyPathStateAndCounters>);

// Request 0x1A0 sets the state and the four counters of a path. The word at byte 152 has a bit for each value that is
// to be set.
void setPathStateAndCounters(const Request& request, Path& path, Reply&)
{
    constexpr size_t SETTABLE_VALUES = 5;
    for (size_t i = 0; i < SETTABLE_VALUES; ++i)
        if (request.number(152) >> i & 1)
            path.status[i] = request.number(156 + 4 * i);
}
const Handler newStatus(0x1A0, callHandlerWithPath<setPathStateAndCounters>);

void replyPathInfo(const Request&, Path& path, Reply& reply)
{
    constexpr uint32_t RECORD_SIZE = 140;
    Bytes info;
    // The record begins with its size, four values and a reserved word. The four values are invented, and different for
    // each path, so that tests notice if the library confuses them.
    for (const uint32_t word :
         {RECORD_SIZE, path.number + 1000, path.number + 2000, path.number + 3000, path.number + 4000, 0u})
        appendNumber(info, word);
    appendTextOfWidth(info, "path " + std::to_string(path.number), 16);
    appendTextOfWidth(info, path.address, 20);
    appendTextOfWidth(info, path.udevName, 80);
    writeByteSwappedWords(reply, 4, info);
}
const Handler info(0x1A1, callHandlerWithPath<replyPathInfo>);

}  // namespace
}  // namespace agent::multipath
