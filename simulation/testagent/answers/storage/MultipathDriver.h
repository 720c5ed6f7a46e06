// The multipath driver of the agent's host, which the library knows nothing of. Each LUN up to 255 that a port sees is
// a path; those to the same LUN of the same target node lead to one device. All are free at first.
//
// Settings of board 0: "multipath.type" is the kind of driver, 4 unless it says otherwise. Type 2 names paths by their
// SCSI address, the others by port names. 0: there is none. "multipath.shared-paths": so many paths, from the first
// on, lead to one device of their own, "shared disk".
#pragma once

#include <list>
#include <map>

#include "simulation/testagent/Message.h"

namespace agent::multipath {

// Records are held as the bytes that they are in this host's memory, numbers low byte first.
using Identifier = Bytes;
constexpr size_t IDENTIFIER_SIZE = 72;
constexpr size_t MAX_ROUTE_PATHS = 8;  // of a route

void append(Bytes& record, const Bytes& more);
void appendNumber(Bytes& record, uint32_t value, size_t width = 4);
void appendText(Bytes& record, const std::string& text, size_t width);
uint32_t numberLeAt(const Bytes& record, size_t position);
Bytes copyPart(const Bytes& record, size_t position, size_t size);

// On the wire each of their words is turned round, whatever it holds.
Bytes recordAt(const Request& request, size_t offset, size_t size);
void putRecord(Reply& reply, size_t offset, Bytes record);

struct Route {
    Identifier id;
    Identifier device;
    Bytes control;
    bool isValid = true;
};

struct Path {
    Identifier id;
    Identifier device;
    uint32_t number;
    std::string address;   // "host:bus:target:LUN"
    std::string udevName;  // of its device
    uint32_t status[10];   // its state, four counters and five values
    bool isValid = true;
    bool isExported = false;
    const Route* route = nullptr;

    bool isFree() const { return !isExported && !route; }
};

struct Driver {
    uint32_t type;
    std::vector<Path> paths;
    std::list<Route> routes;
    uint32_t heartbeat[2] = {10, 3};  // its interval, and how often it may fail

    Path* findPath(const Identifier& id);
    Route* findRoute(const Identifier& id);  // by its own identifier, or by that of its device
};
Driver& driver();

}  // namespace agent::multipath
