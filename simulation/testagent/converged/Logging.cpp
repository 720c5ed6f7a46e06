// Requests for the settings of the firmware log of an adapter. Each module of the firmware has a log level for each of
// four destinations. The record of a module begins with the records of its destinations.
#include "simulation/testagent/converged/Functions.h"

namespace agent {

static constexpr size_t MODULE_SIZE = 112, MODULE_NAME_OFFSET = 80, MODULE_NAME_SIZE = 32;
static constexpr size_t DESTINATION_SIZE = 20, FUNCTION_MASK_OFFSET = 4, LEVEL_OFFSET = 8, DESTINATION_NAME_OFFSET = 12,
                        DESTINATION_NAME_SIZE = 8;
static constexpr char MODULE[] = "ExtFATModule", DESTINATION[] = "ExtFATMode";

// The log levels, as the adapter tree contains them. Requests and replies contain the index in this list.
static constexpr const char* LEVELS[] = {"", "255", "0", "1", "4", "5", "8", "16", "32", "48", "64", "128"};
static constexpr uint32_t UNCHANGED = 0;  // with this index, a request leaves the level of a destination unchanged

using LoggingHandler = RM_STATUS (*)(Node& logging, const Request& request, Reply& reply);

// Calls HANDLE with the log settings of the adapter to which the PCI function belongs.
template <LoggingHandler HANDLE>
static RM_STATUS callHandlerWithLogSettings(const Function& function, const Request& request, Reply& reply)
{
    Node* logging = function.controller.find("ExtFATData");
    return logging ? HANDLE(*logging, request, reply) : RM_STATUS_ERROR_NOT_SUPPORTED;
}

static void writeLogModule(Reply& reply, size_t offset, const Node& module)
{
    reply.writeText(offset + MODULE_NAME_OFFSET, module.text("ModuleString"), MODULE_NAME_SIZE);
    size_t entry = offset;  // the record of the module begins with its destinations
    for (const Node* destination : module.childrenOfType(DESTINATION)) {
        writeNumbers(reply, entry, *destination, {"PortMask", "PCIFunctionMask"});
        reply.writeNumber(entry + LEVEL_OFFSET, uint32_t(findWordIndex(destination->text("TraceLevel"), LEVELS)));
        reply.writeText(entry + DESTINATION_NAME_OFFSET, destination->text("Mode"), DESTINATION_NAME_SIZE);
        entry += DESTINATION_SIZE;
    }
}

// Request 0x459: the reply has space for 64 modules. The unused entries are 0.
static RM_STATUS replyLogSettings(Node& logging, const Request&, Reply& reply)
{
    const std::vector<std::string> destinations = service::splitList(logging.text("SupportedModes"), ',');
    const std::vector<Node*>& modules = logging.childrenOfType(MODULE);
    uint32_t destinationBits = 0;
    for (const std::string& destination : destinations)
        destinationBits |= 1u << findWordIndex(destination, service::LOG_DESTINATIONS);
    writeNumbers(reply, 8, logging, {"MaxLogEntries", "LogEntrySize"});
    reply.writeCount(16, uint32_t(destinations.size()));
    reply.writeCount(20, uint32_t(modules.size()));
    reply.writeNumber(24, destinationBits);
    reply.writeText(28, logging.text("LoggingType"), 32);
    reply.writeZeros(60, 64 * MODULE_SIZE);
    for (size_t i = 0; i < modules.size(); ++i)
        writeLogModule(reply, 60 + MODULE_SIZE * i, *modules[i]);
    return RM_STATUS_OK;
}

// Request 0x45A: the record of a module is at byte 24. Log destinations that the adapter does not have are ignored.
static RM_STATUS setLogSettingsOfModule(Node& logging, const Request& request, Reply&)
{
    constexpr size_t RECORD = 24, NAME = RECORD + MODULE_NAME_OFFSET;  // the destinations end where the name begins
    const Node* module = logging.findChildWithProperty(MODULE, "ModuleString", request.text(NAME, MODULE_NAME_SIZE));
    if (!module)
        return RM_STATUS_ERROR_PARAM_VALUE;
    // Check the levels of all destinations before the first change.
    for (size_t entry = RECORD; entry < NAME; entry += DESTINATION_SIZE)
        if (request.number(entry + LEVEL_OFFSET) >= std::size(LEVELS))
            return RM_STATUS_ERROR_PARAM_VALUE;
    for (size_t entry = RECORD; entry < NAME; entry += DESTINATION_SIZE) {
        const std::string name = request.text(entry + DESTINATION_NAME_OFFSET, DESTINATION_NAME_SIZE);
        Node* destination = module->findChildWithProperty(DESTINATION, "Mode", name);
        if (!destination)
            continue;
        destination->setHex("PortMask", request.number(entry));
        destination->setHex("PCIFunctionMask", request.number(entry + FUNCTION_MASK_OFFSET));
        const uint32_t level = request.number(entry + LEVEL_OFFSET);
        if (level != UNCHANGED)
            destination->set("TraceLevel", LEVELS[level]);
    }
    return RM_STATUS_OK;
}

// Request 0x45B: byte 8 contains the new level for all modules. From byte 12 on, a word for each destination says
// whether the level for this destination is to be changed.
static RM_STATUS setLogLevel(Node& logging, const Request& request, Reply&)
{
    const uint32_t level = request.number(8);
    if (level == UNCHANGED || level >= std::size(LEVELS))
        return RM_STATUS_ERROR_PARAM_VALUE;
    RM_STATUS status = RM_STATUS_ERROR_PARAM_VALUE;  // the result if the request selects no destination
    for (size_t i = 0; i < std::size(service::LOG_DESTINATIONS); ++i) {
        if (request.number(12 + 4 * i)) {
            service::setLogLevel(logging, service::LOG_DESTINATIONS[i], LEVELS[level]);
            status = RM_STATUS_OK;
        }
    }
    return status;
}

static RM_STATUS restoreDefaultLogSettings(Node& logging, const Request&, Reply&)
{
    service::restoreLogging(logging);
    return RM_STATUS_OK;
}

static const FunctionHandler HANDLERS[] = {
    {0x459, 8, callHandlerWithLogSettings<replyLogSettings>},
    {0x45A, 8, callHandlerWithLogSettings<setLogSettingsOfModule>},
    {0x45B, 28, callHandlerWithLogSettings<setLogLevel>},
    {0x45C, 8, callHandlerWithLogSettings<restoreDefaultLogSettings>},
};

}  // namespace agent
