#include "simulation/testagent/replies/storage/MultipathDriver.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <optional>

#include "common/FormattedText.h"
#include "common/HexText.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testagent/Orders.h"

namespace agent::multipath {

// ---- Records

void append(Bytes& record, const Bytes& more)
{
    record.insert(record.end(), more.begin(), more.end());
}

void appendNumber(Bytes& record, uint32_t value, size_t width)
{
    for (size_t i = 0; i < width; ++i)
        record.push_back(uint8_t(value >> 8 * i));  // little-endian
}

void appendTextOfWidth(Bytes& record, const std::string& text, size_t width)
{
    append(record, copyPartAndPad({text.begin(), text.end()}, 0, width));
}

uint32_t readNumberLeAt(const Bytes& record, size_t position)
{
    return __builtin_bswap32(readNumberAt(record, position));
}

Bytes copyPartAndPad(const Bytes& record, size_t position, size_t size)
{
    Bytes result(size);
    for (size_t i = 0; i < size && position + i < record.size(); ++i)
        result[i] = record[position + i];
    return result;
}

static Bytes reverseWordBytes(Bytes record)
{
    for (auto word = record.begin(); record.end() - word >= 4; word += 4)
        std::reverse(word, word + 4);
    return record;
}

Bytes readByteSwappedWords(const Request& request, size_t offset, size_t size)
{
    return reverseWordBytes(copyPartAndPad(request.message(), request.headerSize() + offset, size));
}

void writeByteSwappedWords(Reply& reply, size_t offset, Bytes record)
{
    const Bytes bytes = reverseWordBytes(std::move(record));
    reply.writeBytes(offset, bytes.data(), bytes.size());
}

// ---- Paths that exist when the driver starts

static constexpr uint32_t SCSI_ADDRESS_TYPE = 2;  // a driver of this type identifies paths by their SCSI address

enum IdType : uint32_t { NAME = 1, SCSI_ADDRESS = 6, TEXT = 7, FC_PATH = 8 };

static Identifier createIdentifier(IdType type, const Bytes& value)
{
    // Only identifiers of type NAME contain the format and the length of their value. For all other types, both are 0.
    constexpr uint32_t BINARY_DATA = 1;
    const uint32_t format = type == NAME ? BINARY_DATA : 0;
    const uint32_t length = type == NAME ? uint32_t(value.size()) : 0;
    Identifier id;
    appendNumber(id, type, sizeof(uint16_t));
    appendNumber(id, format, sizeof(uint16_t));
    appendNumber(id, length);
    append(id, copyPartAndPad(value, 0, IDENTIFIER_SIZE - id.size()));
    return id;
}

static Identifier createTextIdentifier(const std::string& text)
{
    return createIdentifier(TEXT, {text.begin(), text.end()});
}

static Identifier createPathIdentifier(uint32_t type, const sim::Port& port, const sim::Target& target, uint32_t lun)
{
    Bytes value;
    if (type == SCSI_ADDRESS_TYPE) {
        // A SCSI address consists of four numbers of 16 bits.
        for (const uint32_t number : {uint32_t(port->board), 0u, uint32_t(target.scsiId), lun})
            appendNumber(value, number, sizeof(uint16_t));
        return createIdentifier(SCSI_ADDRESS, value);
    }
    // Drivers of all other types identify a path by the names of both ports, and a single byte for the LUN.
    append(value, {port->wwpn, port->wwpn + 8});
    append(value, {target.wwpn, target.wwpn + 8});
    appendNumber(value, lun, sizeof(uint8_t));
    return createIdentifier(FC_PATH, value);
}

static std::string formatScsiAddress(const sim::Port& port, const sim::Target& target, uint32_t lun)
{
    return std::to_string(port->scsiHost) + ":0:" + std::to_string(target.scsiId) + ":" + std::to_string(lun);
}

// Returns the same name for all paths to a disk.
static std::string formatUdevName(const sim::Target& target, uint32_t lun)
{
    return "/dev/disk/by-id/scsi-" + hexText(target.wwnn, sizeof target.wwnn) + formatText("%02x", lun);
}

static void addPath(Driver& driver, const sim::Port& port, const sim::Target& target, uint32_t lun)
{
    constexpr uint32_t WORKING = 1;
    Bytes device(target.wwnn, target.wwnn + 8);
    appendNumber(device, lun, sizeof(uint8_t));
    Path path{.id = createPathIdentifier(driver.type, port, target, lun),
              .device = createIdentifier(NAME, device),
              .number = uint32_t(driver.paths.size()),
              .address = formatScsiAddress(port, target, lun),
              .udevName = formatUdevName(target, lun),
              .status = {WORKING}};
    // The counters have invented values, which are different for each path.
    for (uint32_t i = 1; i < std::size(path.status); ++i)
        path.status[i] = 100 * (path.number + 1) + i;
    driver.paths.push_back(path);
}

static Driver createMultipathDriver()
{
    constexpr uint32_t NO_DRIVER = 0, DEFAULT_TYPE = 4;  // the default type identifies paths by the names of the ports
    sim::Store* store = sim::Store::get();
    // A test sets the type of the driver and the number of shared paths in the settings of board 0, see
    // MultipathDriver.h.
    const sim::Port* board0 = store ? store->findPortByBoard(0) : nullptr;
    Driver driver{board0 ? uint32_t(board0->getNumericSetting("multipath.type", DEFAULT_TYPE)) : NO_DRIVER};
    if (driver.type == NO_DRIVER)
        return driver;
    constexpr uint32_t MAX_LUN = UINT8_MAX;  // the identifier of a path has only one byte for the LUN
    for (int i = 0; i < store->portCount(); ++i) {
        sim::Port& port = store->port(i);
        const std::lock_guard lock(port);
        for (const sim::Target& target : sim::targets(port))
            for (const sim::Lun& lun : sim::luns(port, target)) {
                if (port->board < 0 || lun.isNamespace)
                    continue;
                driver.udevNames[formatScsiAddress(port, target, lun.number)] = formatUdevName(target, lun.number);
                if (lun.number <= MAX_LUN)
                    addPath(driver, port, target, lun.number);
            }
    }
    for (Path& path : driver.paths)
        if (path.number < board0->getNumericSetting("multipath.shared-paths"))
            path.device = createTextIdentifier("shared disk");
    return driver;
}

Driver& driver()
{
    static Driver driver = createMultipathDriver();
    return driver;
}

// Restarts the driver with invented routes. These routes have no paths, so they are listed as free routes.
static std::string restartDriverWithNewRoutes(const std::string& count)
{
    const Bytes emptyControlRecord(16);
    driver() = createMultipathDriver();
    for (unsigned long i = 0; i < strtoul(count.c_str(), nullptr, 10); ++i)
        driver().routes.push_back({.id = createTextIdentifier("route " + std::to_string(i)),
                                   .device = createTextIdentifier("device " + std::to_string(i)),
                                   .control = emptyControlRecord});
    return DONE_REPLY;
}
static const ControlCommand routesOrder("routes", restartDriverWithNewRoutes);

// Carries out the order "multipath": resets all ports, and restarts the driver as one of this type (see
// "multipath.type" in MultipathDriver.h).
static std::string changeDriverTypeAndRestart(const std::string& type)
{
    sim::Store::get()->restoreInitialState();
    sim::Store::get()->findPortByBoard(0)->changeSetting("multipath.type", type);
    // The driver reads its type only when it starts. After this restart, it has no routes.
    constexpr char NO_ROUTES[] = "0";
    return restartDriverWithNewRoutes(NO_ROUTES);
}
static const ControlCommand typeOrder("multipath", changeDriverTypeAndRestart);

// Restarts the driver with this number of invented routes. Three paths lead to the device of each route: one belongs to
// the route, one is free, and one is exported. Each route has a target of its own.
static std::string restartDriverWithNewRoutesAndPaths(const std::string& count)
{
    restartDriverWithNewRoutes(count);
    driver().paths.clear();
    uint64_t index = 0;
    for (const Route& route : driver().routes) {
        sim::Target target{};
        memcpy(target.wwpn, &index, sizeof index);
        ++index;
        for (const uint32_t lun : {0, 1, 2})
            driver().paths.push_back(
                {.id = createPathIdentifier(driver().type, *sim::Store::get()->findPortByBoard(0), target, lun),
                 .device = route.device,
                 .number = uint32_t(driver().paths.size()),
                 .isExported = lun == 2,
                 .route = lun == 0 ? &route : nullptr});
    }
    return DONE_REPLY;
}
static const ControlCommand crowdOrder("crowd", restartDriverWithNewRoutesAndPaths);

// Clears the valid bit of the route or path with this index. MEMBER is the list that contains it: Driver::routes or
// Driver::paths.
template <auto MEMBER>
static std::string invalidateRouteOrPath(const std::string& number)
{
    auto& entries = driver().*MEMBER;
    const size_t index = strtoul(number.c_str(), nullptr, 10);
    if (index >= entries.size())
        return FAILED_REPLY;
    std::next(entries.begin(), long(index))->isValid = false;
    return DONE_REPLY;
}
static const ControlCommand invalidRoute("invalid-route", invalidateRouteOrPath<&Driver::routes>);
static const ControlCommand invalidPath("invalid-path", invalidateRouteOrPath<&Driver::paths>);

Path* Driver::findPath(const Identifier& id)
{
    const auto found = std::ranges::find(paths, id, &Path::id);
    return found == paths.end() ? nullptr : &*found;
}

Route* Driver::findRoute(const Identifier& id)
{
    // A device has at most one route. So the identifier of the device also identifies the route.
    const auto found =
        std::ranges::find_if(routes, [&](const Route& route) { return route.id == id || route.device == id; });
    return found == routes.end() ? nullptr : &*found;
}

}  // namespace agent::multipath
