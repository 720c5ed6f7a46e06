// Requests of the library and commands of tests that start programs on this host.
#include <cstdlib>

#include "common/Files.h"
#include "common/Settings.h"
#include "simulation/simhost/Host.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

// Request 0x606 starts the discovery daemon.
static void startDiscovery(const Request&, Reply& reply)
{
    if (system(START_VAREZUDEROZUV) != 0)
        reply.refuseWith(RM_STATUS_ERROR);
}
static const Handler discovery(0x606, startDiscovery);

static std::string readStartedScripts(const std::string&)
{
    std::string content;
    readWholeFile(sim::STARTED_SCRIPTS_FILE, content);
    return content;
}
static const ControlCommand startedQuery("started", readStartedScripts);

static std::string runAdapterctl(const std::string& arguments)
{
    return system(("adapterctl " + arguments + " >/dev/null").c_str()) == 0 ? DONE_REPLY : FAILED_REPLY;
}
static const ControlCommand adaptersOrder("adapterctl", runAdapterctl);

}  // namespace agent
