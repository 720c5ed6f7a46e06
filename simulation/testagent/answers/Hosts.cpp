// This host among others.
#include <algorithm>
#include <set>

#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

static std::set<std::string> registered;

// 0x460: the host named at byte 12 comes under the management of this one, or leaves it when byte 8 says so.
static void registerHost(const Request& request, Reply&)
{
    const std::string name = request.text(12, 64);
    if (request.byte(8))
        registered.erase(name);
    else
        registered.insert(name);
}
static const Handler registration(0x460, registerHost);

static std::string registeredHosts(const std::string&)
{
    std::string text;
    for (const std::string& name : registered)
        text += name + '\n';
    return text;
}
static const Query hostsQuestion("hosts", registeredHosts);

// 0x461: the addresses of this host, their number at byte 8, records of 20 bytes from byte 12.
static void listAddresses(const Request&, Reply& reply)
{
    constexpr size_t RECORD_SIZE = 20;
    RM_IP_INFO addresses[OOB_MAX_LOCAL_ADDRESSES];
    const int count = RizGetLocalHostAddrs(0, addresses);
    reply.count(8, uint32_t(count));
    for (int i = 0; i < count; ++i) {
        uint8_t record[RECORD_SIZE] = {};
        std::copy_n(addresses[i].address, 16, record);
        record[18] = addresses[i].flags;
        reply.bytes(12 + RECORD_SIZE * size_t(i), record, sizeof record);
    }
}
static const Handler addresses(0x461, listAddresses);

}  // namespace agent
