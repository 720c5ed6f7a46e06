// What the multipath driver tells of itself and of its host. Most replies have a status at byte 4.
#include <algorithm>

#include "RmMultipath.h"
#include "simulation/adapters/Store.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/answers/storage/MultipathDriver.h"

namespace agent::multipath {
namespace {

// 0x198: a head of 208 bytes with the count, then 40 bytes for each type.
void listControlTypes(const Request&, Reply& reply)
{
    const std::string names[] = {"one path", "path set", "round robin"};
    Bytes types(208);
    for (uint32_t i = 0; i < std::size(names); ++i) {
        appendNumber(types, i + 1);
        appendText(types, names[i], 36);
    }
    putRecord(reply, 4, types);
    reply.count(4, std::size(names));
}
const Handler controlTypes(0x198, listControlTypes);

// 0x1A5
void tellDriver(const Request&, Reply& reply)
{
    Bytes version;
    appendText(version, driver().type ? "Rendlow 2.2.44" : "", 128);
    reply.number(4, RM_STATUS_OK);
    reply.number(8, driver().type);
    putRecord(reply, 12, version);
}
const Handler kind(0x1A5, tellDriver);

// 0x1A6: the room at byte 4, and there the list goes back. A port is its instance and its name, in 80 bytes.
void listPorts(const Request& request, Reply& reply)
{
    uint32_t count = 0;
    for (HBA_NAME name; LRM_mplGetAdapterWwn({}, int32_t(count), &name) == RM_STATUS_OK; ++count) {
        Bytes port;
        appendNumber(port, count);
        append(port, copyPart({name.wwn, name.wwn + 8}, 0, 76));
        if (count < request.number(4))
            putRecord(reply, 12 + 80 * count, port);
    }
    reply.count(4, count);
    reply.number(8, 0);
}
const Handler ports(0x1A6, listPorts);

// 0x1A7: a port's name at byte 4; its instance goes back at 8.
void tellInstance(const Request& request, Reply& reply)
{
    HBA_NAME name;
    std::ranges::copy(recordAt(request, 4, 8), name.wwn);
    int32_t instance = 0;
    reply.number(4, LRM_mplGetAdapterDriverDeviceInstance(name, &instance));
    reply.number(8, uint32_t(instance));
}
const Handler instance(0x1A7, tellInstance);

// 0x1A8: the other way round.
void tellName(const Request& request, Reply& reply)
{
    HBA_NAME name{};
    reply.number(4, LRM_mplGetAdapterWwn({}, int32_t(request.number(4)), &name));
    putRecord(reply, 8, {name.wwn, name.wwn + 8});
}
const Handler name(0x1A8, tellName);

// 0x1A9: the length of a SCSI address at byte 4, and the address behind it. The name goes back in the same way, at 8.
void tellUdevName(const Request& request, Reply& reply)
{
    const Bytes address = copyPart(recordAt(request, 8, 32), 0, std::min(request.number(4), 32u));
    const auto path = std::ranges::find(driver().paths, std::string(address.begin(), address.end()), &Path::address);
    if (path == driver().paths.end())
        return reply.number(4, RM_STATUS_ERROR_NO_ENTITY);
    Bytes text;
    appendText(text, path->udevName, (path->udevName.size() + 3) / 4 * 4);
    reply.number(4, RM_STATUS_OK);
    reply.number(8, uint32_t(path->udevName.size()));
    putRecord(reply, 12, text);
}
const Handler udevName(0x1A9, tellUdevName);

// 0x1AA: their number goes back at byte 8, and 132 bytes for each.
void listParameters(const Request&, Reply& reply)
{
    const std::pair<const char*, uint32_t> parameters[] = {
        {"log-verbose", 0},   {"hbeat-interval", driver().heartbeat[0]},
        {"retry-count", 5},   {"hbeat-fail", driver().heartbeat[1]},
        {"retry-delay", 250}, {"max-routes", 2048},
        {"max-paths", 8},     {"failback", 1},
        {"queue-depth", 32},
    };
    Bytes records;
    for (const auto& [name, value] : parameters) {
        appendText(records, name, 44);
        appendNumber(records, value);
        appendText(records, "", 84);
    }
    reply.number(4, RM_STATUS_OK);
    reply.count(8, std::size(parameters));
    putRecord(reply, 12, records);
}
const Handler parameters(0x1AA, listParameters);

// 0x1AB: the two values of the heartbeat.
void setHeartbeat(const Request& request, Reply& reply)
{
    driver().heartbeat[0] = request.number(4);
    driver().heartbeat[1] = request.number(8);
    reply.number(4, RM_STATUS_OK);
}
const Handler heartbeat(0x1AB, setHeartbeat);

}  // namespace
}  // namespace agent::multipath
