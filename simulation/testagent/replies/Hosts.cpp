// Requests that concern the host itself: registration for management, and addresses.
#include <algorithm>
#include <set>

#include "rmapi/api/local/HostList.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testagent/Agent.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

static std::set<std::string> registeredHosts;

// Request 0x460 adds the host whose name is at byte 12 to the host list of this host. If byte 8 is not 0, the request
// removes the host from the list.
static void registerOrUnregisterHost(const Request& request, Reply& reply)
{
    const std::string name = request.text(12, 64);
    const bool isRemoval = request.byte(8);
    if (isRemoval)
        registeredHosts.erase(name);
    else
        registeredHosts.insert(name);

    RM_IP_INFO sender;
    if (OOB_GetConnIpAddress(connectionOfRequest, &sender) != OOB_OK)
        return;
    const auto changeHostList = isRemoval ? CRM_RemoveHostInHostFile : CRM_AddOrReplaceHostInHostFile;
    reply.refuseOnFailure(changeHostList(name.c_str(), sender));
}
static const Handler registration(0x460, registerOrUnregisterHost);

static std::string formatRegisteredHosts(const std::string&)
{
    std::string text;
    for (const std::string& name : registeredHosts)
        text += name + '\n';
    return text;
}
static const ControlCommand hostsQuery("hosts", formatRegisteredHosts);

// Request 0x461: the reply contains the number of addresses at byte 8, and a record of 20 bytes for each
// address from byte 12 on.
static void listHostIpAddresses(const Request&, Reply& reply)
{
    constexpr size_t RECORD_SIZE = 20, FLAGS = 18;  // the TCP port before the flags stays 0
    RM_IP_INFO addresses[OOB_MAX_LOCAL_ADDRESSES];
    const int count = RizGetLocalHostAddrs(0, addresses);
    reply.writeCount(8, uint32_t(count));
    for (int i = 0; i < count; ++i) {
        uint8_t record[RECORD_SIZE] = {};
        std::copy_n(addresses[i].address, 16, record);
        record[FLAGS] = addresses[i].flags;
        reply.writeBytes(12 + RECORD_SIZE * size_t(i), record, sizeof record);
    }
}
static const Handler addresses(0x461, listHostIpAddresses);

}  // namespace agent
