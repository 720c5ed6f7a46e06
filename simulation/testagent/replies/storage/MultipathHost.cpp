// Requests for data of the multipath driver and of its host. Most replies have a status at byte 4.
#include <algorithm>

#include "RmMultipath.h"
#include "simulation/adapters/Store.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/replies/storage/MultipathDriver.h"

namespace agent::multipath {
namespace {

// Request 0x198 lists the ways in which a route can use its paths (control types). The reply has a head of 208 bytes,
// and 40 bytes for each type.
void listPathSelectionMethods(const Request&, Reply& reply)
{
    const std::string names[] = {"one path", "path set", "round robin"};
    Bytes types(208);
    for (uint32_t i = 0; i < std::size(names); ++i) {
        appendNumber(types, i + 1);
        appendTextOfWidth(types, names[i], 36);
    }
    writeByteSwappedWords(reply, 4, types);
    reply.writeCount(4, std::size(names));
}
const Handler controlTypes(0x198, listPathSelectionMethods);

// Request 0x1A5: the reply contains the type of the driver at byte 8, and its version from byte 12 on.
void replyDriverVersion(const Request&, Reply& reply)
{
    constexpr uint32_t NO_DRIVER = 0;
    Bytes version;
    appendTextOfWidth(version, driver().type == NO_DRIVER ? "" : "Rendlow 2.2.44", 128);
    reply.writeNumber(4, RM_STATUS_OK);
    reply.writeNumber(8, driver().type);
    writeByteSwappedWords(reply, 12, version);  // the library expects 32-bit numbers, although this is a text
}
const Handler kind(0x1A5, replyDriverVersion);

// Request 0x1A6: byte 4 contains the capacity of the caller's list. Each port in the reply has 80 bytes: its instance
// number and its name.
void listPorts(const Request& request, Reply& reply)
{
    uint32_t count = 0;
    for (HBA_NAME name; LRM_mplGetAdapterWwn({}, int32_t(count), &name) == RM_STATUS_OK; ++count) {
        Bytes port;
        appendNumber(port, count);
        append(port, copyPartAndPad({name.wwn, name.wwn + 8}, 0, 76));
        if (count < request.number(4))
            writeByteSwappedWords(reply, 12 + 80 * count, port);
    }
    reply.writeCount(4, count);
    reply.writeNumber(8, 0);
}
const Handler ports(0x1A6, listPorts);

// Request 0x1A7 converts the name of a port at byte 4 to its instance number. The reply contains the number at byte 8.
void replyInstanceNumberOfPort(const Request& request, Reply& reply)
{
    HBA_NAME name;
    std::ranges::copy(readByteSwappedWords(request, 4, 8), name.wwn);
    int32_t instance = 0;
    reply.writeNumber(4, LRM_mplGetAdapterDriverDeviceInstance(name, &instance));
    reply.writeNumber(8, uint32_t(instance));
}
const Handler instance(0x1A7, replyInstanceNumberOfPort);

// Request 0x1A8 converts the instance number of a port at byte 4 to its name. The reply contains the name at byte 8.
void replyPortName(const Request& request, Reply& reply)
{
    HBA_NAME name{};
    reply.writeNumber(4, LRM_mplGetAdapterWwn({}, int32_t(request.number(4)), &name));
    writeByteSwappedWords(reply, 8, {name.wwn, name.wwn + 8});
}
const Handler name(0x1A8, replyPortName);

// Request 0x1A9 returns the udev name of a device. The length of the device's SCSI address is at byte 4, the address at
// byte 8.
void replyUdevName(const Request& request, Reply& reply)
{
    const Bytes address = copyPartAndPad(readByteSwappedWords(request, 8, 32), 0, std::min(request.number(4), 32u));
    const auto found = driver().udevNames.find(std::string(address.begin(), address.end()));
    if (found == driver().udevNames.end())
        return reply.writeNumber(4, RM_STATUS_ERROR_NO_ENTITY);
    // The size of the text must be a multiple of 4, because writeByteSwappedWords() reverses whole words.
    const std::string& udevName = found->second;
    Bytes text;
    appendTextOfWidth(text, udevName, (udevName.size() + 3) / 4 * 4);
    reply.writeNumber(4, RM_STATUS_OK);
    reply.writeNumber(8, uint32_t(udevName.size()));
    writeByteSwappedWords(reply, 12, text);
}
const Handler udevName(0x1A9, replyUdevName);

// Request 0x1AA lists the parameters of the multipath driver. Each parameter has 132 bytes: its name, its value and 84
// unused bytes.
void listMultipathDriverParameters(const Request&, Reply& reply)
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
        appendTextOfWidth(records, name, 44);
        appendNumber(records, value);
        append(records, Bytes(84));
    }
    reply.writeNumber(4, RM_STATUS_OK);
    reply.writeCount(8, std::size(parameters));
    writeByteSwappedWords(reply, 12, records);
}
const Handler parameters(0x1AA, listMultipathDriverParameters);

// Request 0x1AB changes the heartbeat parameters of the multipath driver. Byte 4 contains the new value of the
// parameter "hbeat-interval", byte 8 that of "hbeat-fail".
void setMultipathHeartbeatParameters(const Request& request, Reply& reply)
{
    driver().heartbeat[0] = request.number(4);
    driver().heartbeat[1] = request.number(8);
    reply.writeNumber(4, RM_STATUS_OK);
}
const Handler heartbeat(0x1AB, setMultipathHeartbeatParameters);

}  // namespace
}  // namespace agent::multipath
