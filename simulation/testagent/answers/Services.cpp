// Services of this host that others ask for.
#include <cstdlib>

#include "common/Files.h"
#include "common/Settings.h"
#include "simulation/simhost/Host.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

// 0x606
static void startDiscovery(const Request&, Reply& reply)
{
    if (system(START_VAREZUDEROZUV) != 0)
        reply.refuseWith(RM_STATUS_ERROR);
}
static const Handler discovery(0x606, startDiscovery);

static std::string startedScripts(const std::string&)
{
    std::string content;
    readWholeFile(sim::STARTED_SCRIPTS_FILE, content);
    return content;
}
static const Query startedQuestion("started", startedScripts);

static std::string changeAdapters(const std::string& arguments)
{
    return system(("adapterctl " + arguments + " >/dev/null").c_str()) == 0 ? "ok" : "?";
}
static const Query adaptersOrder("adapterctl", changeAdapters);

}  // namespace agent
