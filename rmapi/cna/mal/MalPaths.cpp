#include "rmapi/cna/mal/MalPaths.h"

#include <algorithm>
#include <span>

#include "rmapi/cna/mal/MalActions.h"
#include "rmapi/cna/mal/MalTexts.h"

// Finds the tag of a node, property or action of the management service ("Diza") by its path. If the path does not
// exist, `parent` is the last node that was found.
RM_STATUS _GetDizaTagFromPath(const char* path, int32_t* tag, int32_t* parent)
{
    constexpr char SEPARATORS[] = "/\\";
    constexpr size_t MIN_LENGTH = 3;  // a separator and a name of at least two characters
    *tag = *parent = MAL_ROOT;
    if (!path || strlen(path) < MIN_LENGTH || !strchr(SEPARATORS, path[0]))
        return RM_STATUS_ERROR_INVALID_ARG;
    const std::vector<std::string> names = splitText(path, SEPARATORS);
    if (names.empty())
        return RM_STATUS_ERROR_INVALID_ARG;
    for (const std::string& name : names) {
        *parent = *tag;
        if (MAL_get_node_tag(*parent, name.c_str(), tag, MAL_PATH) != RM_STATUS_OK) {
            *tag = MAL_ROOT;  // do not return the tag of the last node that was found
            return RM_STATUS_ERROR_TARGET_NOT_FOUND;
        }
    }
    return RM_STATUS_OK;
}

static void storeServiceStatus(int32_t* serviceStatus, int32_t code)
{
    if (serviceStatus)
        *serviceStatus = code;
}

// ---- Properties

// If `status` is a failure, stores the code that the service has recorded for it. Returns `status` unchanged.
static RM_STATUS storeServiceStatusIfFailed(RM_STATUS status, int32_t* serviceStatus)
{
    if (status != RM_STATUS_OK)
        if (const MalLastStatus last = readMalLastStatus(); last.fetchStatus == MAL_SUCCESS)
            storeServiceStatus(serviceStatus, last.code);
    return status;
}

RM_STATUS MAL_GetPropValFromPath(const char* path, char* value, uint32_t* valueSize, int32_t* serviceStatus)
{
    storeServiceStatus(serviceStatus, MAL_SUCCESS);
    if (!path || !value || !valueSize || *valueSize == 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    int32_t property = 0, parent = 0;
    if (const RM_STATUS failed = _GetDizaTagFromPath(path, &property, &parent))
        return failed;
    char text[MAL_TEXT_SIZE] = "";
    if (const RM_STATUS failed = MAL_get_property_val(parent, property, text, sizeof text))
        return storeServiceStatusIfFailed(failed, serviceStatus);

    const std::string content = copyFieldText(text);
    if (content.size() >= *valueSize) {
        *valueSize = uint32_t(content.size() + 1);
        return RM_STATUS_ERROR_MORE_DATA;
    }
    strcpy(value, content.c_str());
    return RM_STATUS_OK;
}

RM_STATUS MAL_SetPropValFromPath(const char* path, const char* value, uint32_t length, int32_t* serviceStatus)
{
    storeServiceStatus(serviceStatus, MAL_SUCCESS);
    if (!path || !value || length == 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    int32_t property = 0, parent = 0;
    if (const RM_STATUS failed = _GetDizaTagFromPath(path, &property, &parent))
        return failed;
    return storeServiceStatusIfFailed(MAL_set_property_val(parent, property, value, length), serviceStatus);
}

// ---- Actions

namespace {
struct Argument {
    std::string name, value;
};
}  // namespace

// Parses texts of the form "name=value". Returns false if a name or a value is missing, or if there are too many texts.
// The value of "name=a=b" is "a".
static bool parseArguments(uint32_t count, const char* const* texts, std::vector<Argument>& arguments)
{
    if (count > MAL_MAX_PARAMETERS || (count && !texts))
        return false;
    for (const char* text : std::span(texts, count)) {
        const std::vector<std::string> pieces = splitText(text ? text : "", "=");
        if (pieces.size() < 2)
            return false;
        arguments.push_back({pieces[0], pieces[1]});
    }
    return true;
}

// Copies the values of the arguments to `sortedValues`, in the order in which the action expects its parameters.
// Returns false if a required argument is missing, or if there are too many arguments.
static bool checkAndSortArguments(const MalActionDescription& action, const std::vector<Argument>& arguments,
                                  MalArguments& sortedValues)
{
    if (arguments.size() > action.count)
        return false;
    for (uint32_t i = 0; i < std::min(action.count, MAL_MAX_PARAMETERS); ++i) {
        // Search for the argument with this name, in upper or lower case.
        const std::string name = copyFieldText(action.parameters[i].name);
        const auto match = std::ranges::find_if(
            arguments, [&](const Argument& argument) { return equalsAnyIgnoringCase(argument.name, {name}); });
        if (match != arguments.end())
            sortedValues[i] = match->value;
        else if (action.parameters[i].required)
            return false;
    }
    return true;
}

RM_STATUS MAL_DoActionFromPath(const char* path, uint32_t count, const char* const* parameters, int32_t* serviceStatus)
{
    storeServiceStatus(serviceStatus, MAL_SUCCESS);
    int32_t action = 0, parent = 0;
    if (const RM_STATUS failed = _GetDizaTagFromPath(path, &action, &parent))
        return failed;
    std::vector<Argument> arguments;  // names and values, in the order of the caller
    if (!parseArguments(count, parameters, arguments))
        return RM_STATUS_ERROR_INVALID_ARG;
    MalActionDescription description{};
    if (const RM_STATUS failed = malDescribeAction(parent, action, description))
        return failed;
    MalArguments sortedValues(MAL_MAX_PARAMETERS);  // parameters that the caller omits keep the text ABSENT
    if (!checkAndSortArguments(description, arguments, sortedValues))
        return RM_STATUS_ERROR_INVALID_ARG;

    const RM_STATUS status = MalAction(parent, action).run(sortedValues, {.keepServiceStatus = true});
    storeServiceStatus(serviceStatus, int32_t(status));
    return status == RM_STATUS_OK ? RM_STATUS_OK : RM_STATUS_ERROR_MAL;
}
