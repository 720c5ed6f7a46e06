// What the firmware of a function's adapter logs. A module has 112 bytes: four destinations, then its name. A
// destination has 20: the masks of ports and of functions, the level, its name.
#include "simulation/testagent/converged/Functions.h"

namespace agent {

static constexpr size_t MODULE_SIZE = 112, DESTINATION_SIZE = 20, MODULE_NAME = 80;
static constexpr char MODULE[] = "ExtFATModule", DESTINATION[] = "ExtFATMode";

// The adapter's levels by their codes. Code 0 leaves a level as it is.
static constexpr const char* LEVELS[] = {"", "255", "0", "1", "4", "5", "8", "16", "32", "48", "64", "128"};

using LoggingAnswer = RM_STATUS (*)(Node& logging, const Request& request, Reply& reply);

template <LoggingAnswer ANSWER>
static RM_STATUS ofLogging(const Function& function, const Request& request, Reply& reply)
{
    Node* logging = function.controller.find("ExtFATData");
    return logging ? ANSWER(*logging, request, reply) : RM_STATUS_ERROR_NOT_SUPPORTED;
}

static void putModule(Reply& reply, size_t offset, const Node& module)
{
    reply.text(offset + MODULE_NAME, module.text("ModuleString"), 32);
    for (const Node* destination : module.childrenOfType(DESTINATION)) {
        putNumbers(reply, offset, *destination, {"PortMask", "PCIFunctionMask"});
        reply.number(offset + 8, uint32_t(indexOfWord(destination->text("TraceLevel"), LEVELS)));
        reply.text(offset + 12, destination->text("Mode"), 8);
        offset += DESTINATION_SIZE;
    }
}

// 0x459: five numbers from byte 8, the kind of log at 28, and places for 64 modules from 60.
static RM_STATUS tell(Node& logging, const Request&, Reply& reply)
{
    const std::vector<std::string> destinations = service::splitList(logging.text("SupportedModes"), ',');
    const std::vector<Node*>& modules = logging.childrenOfType(MODULE);
    uint32_t bits = 0;
    for (const std::string& destination : destinations)
        bits |= 1u << indexOfWord(destination, service::LOG_DESTINATIONS);
    putNumbers(reply, 8, logging, {"MaxLogEntries", "LogEntrySize"});
    reply.count(16, uint32_t(destinations.size()));
    reply.count(20, uint32_t(modules.size()));
    reply.number(24, bits);
    reply.text(28, logging.text("LoggingType"), 32);
    reply.zeros(60, 64 * MODULE_SIZE);
    for (size_t i = 0; i < modules.size(); ++i)
        putModule(reply, 60 + MODULE_SIZE * i, *modules[i]);
    return RM_STATUS_OK;
}

// 0x45A: the module at byte 24. Destinations that the adapter lacks are passed over.
static RM_STATUS setModule(Node& logging, const Request& request, Reply&)
{
    constexpr size_t FIRST = 24, END = FIRST + MODULE_NAME;
    const Node* module = logging.findWith(MODULE, "ModuleString", request.text(END, 32));
    if (!module)
        return RM_STATUS_ERROR_PARAM_VALUE;
    for (size_t at = FIRST; at < END; at += DESTINATION_SIZE)
        if (request.number(at + 8) >= std::size(LEVELS))
            return RM_STATUS_ERROR_PARAM_VALUE;
    for (size_t at = FIRST; at < END; at += DESTINATION_SIZE) {
        Node* destination = module->findWith(DESTINATION, "Mode", request.text(at + 12, 8));
        if (!destination)
            continue;
        destination->setHex("PortMask", request.number(at));
        destination->setHex("PCIFunctionMask", request.number(at + 4));
        if (const uint32_t code = request.number(at + 8))
            destination->set("TraceLevel", LEVELS[code]);
    }
    return RM_STATUS_OK;
}

// 0x45B: the level at byte 8, and a switch for each destination behind it.
static RM_STATUS setLevel(Node& logging, const Request& request, Reply&)
{
    const uint32_t code = request.number(8);
    if (code == 0 || code >= std::size(LEVELS))
        return RM_STATUS_ERROR_PARAM_VALUE;
    RM_STATUS status = RM_STATUS_ERROR_PARAM_VALUE;  // unless one is chosen
    for (size_t i = 0; i < std::size(service::LOG_DESTINATIONS); ++i) {
        if (request.number(12 + 4 * i)) {
            service::setLogLevel(logging, service::LOG_DESTINATIONS[i], LEVELS[code]);
            status = RM_STATUS_OK;
        }
    }
    return status;
}

// 0x45C
static RM_STATUS restore(Node& logging, const Request&, Reply&)
{
    service::restoreLogging(logging);
    return RM_STATUS_OK;
}

static const FunctionHandler HANDLERS[] = {
    {0x459, 8, ofLogging<tell>},
    {0x45A, 8, ofLogging<setModule>},
    {0x45B, 28, ofLogging<setLevel>},
    {0x45C, 8, ofLogging<restore>},
};

}  // namespace agent
