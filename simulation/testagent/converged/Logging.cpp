// Requests for the settings of the firmware log of an adapter. The record of a module has 112 bytes: four destinations
// and the name of the module. The record of a destination has 20 bytes: a mask of ports, a mask of functions, the log
// level, and the name of the destination.
#include "simulation/testagent/converged/Functions.h"

namespace agent {

static constexpr size_t MODULE_SIZE = 112, DESTINATION_SIZE = 20, MODULE_NAME = 80;
static constexpr char MODULE[] = "ExtFATModule", DESTINATION[] = "ExtFATMode";

// Log levels of the adapter. The index is the code in messages. Code 0 leaves the level unchanged.
static constexpr const char* LEVELS[] = {"", "255", "0", "1", "4", "5", "8", "16", "32", "48", "64", "128"};

using LoggingHandler = RM_STATUS (*)(Node& logging, const Request& request, Reply& reply);

template <LoggingHandler HANDLE>
static RM_STATUS handleLogging(const Function& function, const Request& request, Reply& reply)
{
    Node* logging = function.controller.find("ExtFATData");
    return logging ? HANDLE(*logging, request, reply) : RM_STATUS_ERROR_NOT_SUPPORTED;
}

static void writeModule(Reply& reply, size_t offset, const Node& module)
{
    reply.writeText(offset + MODULE_NAME, module.text("ModuleString"), 32);
    for (const Node* destination : module.childrenOfType(DESTINATION)) {
        writeNumbers(reply, offset, *destination, {"PortMask", "PCIFunctionMask"});
        reply.writeNumber(offset + 8, uint32_t(findWord(destination->text("TraceLevel"), LEVELS)));
        reply.writeText(offset + 12, destination->text("Mode"), 8);
        offset += DESTINATION_SIZE;
    }
}

// Request 0x459: the reply contains five numbers from byte 8 on, the kind of log at byte 28, and space for 64 modules
// from byte 60 on.
static RM_STATUS replyConfig(Node& logging, const Request&, Reply& reply)
{
    const std::vector<std::string> destinations = service::splitList(logging.text("SupportedModes"), ',');
    const std::vector<Node*>& modules = logging.childrenOfType(MODULE);
    uint32_t bits = 0;
    for (const std::string& destination : destinations)
        bits |= 1u << findWord(destination, service::LOG_DESTINATIONS);
    writeNumbers(reply, 8, logging, {"MaxLogEntries", "LogEntrySize"});
    reply.writeCount(16, uint32_t(destinations.size()));
    reply.writeCount(20, uint32_t(modules.size()));
    reply.writeNumber(24, bits);
    reply.writeText(28, logging.text("LoggingType"), 32);
    reply.writeZeros(60, 64 * MODULE_SIZE);
    for (size_t i = 0; i < modules.size(); ++i)
        writeModule(reply, 60 + MODULE_SIZE * i, *modules[i]);
    return RM_STATUS_OK;
}

// Request 0x45A: byte 24 contains the module. Destinations that the adapter does not have are ignored.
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

// Request 0x45B: byte 8 contains the level. From byte 12 on, a word for each destination says whether its level is to
// be changed.
static RM_STATUS setLevel(Node& logging, const Request& request, Reply&)
{
    const uint32_t code = request.number(8);
    if (code == 0 || code >= std::size(LEVELS))
        return RM_STATUS_ERROR_PARAM_VALUE;
    RM_STATUS status = RM_STATUS_ERROR_PARAM_VALUE;  // if the request selects no destination
    for (size_t i = 0; i < std::size(service::LOG_DESTINATIONS); ++i) {
        if (request.number(12 + 4 * i)) {
            service::setLogLevel(logging, service::LOG_DESTINATIONS[i], LEVELS[code]);
            status = RM_STATUS_OK;
        }
    }
    return status;
}

static RM_STATUS restoreDefaults(Node& logging, const Request&, Reply&)
{
    service::restoreLogging(logging);
    return RM_STATUS_OK;
}

static const FunctionHandler HANDLERS[] = {
    {0x459, 8, handleLogging<replyConfig>},
    {0x45A, 8, handleLogging<setModule>},
    {0x45B, 28, handleLogging<setLevel>},
    {0x45C, 8, handleLogging<restoreDefaults>},
};

}  // namespace agent
