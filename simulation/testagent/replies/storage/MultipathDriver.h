// Simulates a multipath driver for requests 0x190 to 0x1AD. The management library supports multipath drivers only on
// remote hosts, so the agent cannot read these data through the library.
//
// Paths to the same LUN of the same target node lead to the same device. When the driver starts, all paths are free.
// Only LUNs up to 255 have paths, but all LUNs have udev names.
//
// Tests can change two settings of board 0:
// - "multipath.type" is the type of the driver, normally 4. A driver of type 2 identifies paths by their SCSI address,
//   all others by the names of the ports. 0 means that there is no driver.
// - "multipath.shared-paths" is the number of paths that lead to the same device, the "shared disk".
#pragma once

#include <list>
#include <map>

#include "simulation/testagent/Message.h"

namespace agent::multipath {

// The identifier of a path, a route or a device. It is a record of the driver, as it is in the memory of this host
// (little-endian).
using Identifier = Bytes;
constexpr size_t IDENTIFIER_SIZE = 72;
constexpr size_t MAX_ROUTE_PATHS = 8;  // highest number of paths that a route can have

void append(Bytes& record, const Bytes& more);
void appendNumber(Bytes& record, uint32_t value, size_t width = 4);
void appendTextOfWidth(Bytes& record, const std::string& text, size_t width);
uint32_t readNumberLeAt(const Bytes& record, size_t position);
// Returns `size` bytes of the record from `position` on. Bytes after the end of the record are 0.
Bytes copyPartAndPad(const Bytes& record, size_t position, size_t size);

// These functions reverse the bytes of each word, because the management library sends these records as a sequence of
// 32-bit numbers, even if they contain texts.
Bytes readByteSwappedWords(const Request& request, size_t offset, size_t size);
void writeByteSwappedWords(Reply& reply, size_t offset, Bytes record);

struct Route {
    Identifier id;
    Identifier device;
    Bytes control;  // a record that says which of its paths the route uses
    bool isValid = true;
};

struct Path {
    Identifier id;
    Identifier device;
    uint32_t number;
    std::string address;   // "host:bus:target:LUN"
    std::string udevName;  // name of the device that udev has created
    uint32_t status[10];   // state, four counters, and five values that no request can change
    bool isValid = true;
    bool isExported = false;
    const Route* route = nullptr;

    bool isFree() const { return !isExported && !route; }
};

struct Driver {
    uint32_t type;
    std::vector<Path> paths;
    std::map<std::string, std::string> udevNames;  // the udev name of each LUN, by its address "host:bus:target:LUN"
    std::list<Route> routes;
    // The parameters "hbeat-interval" and "hbeat-fail". The simulation only stores them.
    uint32_t heartbeat[2] = {10, 3};

    Path* findPath(const Identifier& id);
    Route* findRoute(const Identifier& id);  // `id` identifies the route or its device
};
Driver& driver();

}  // namespace agent::multipath
