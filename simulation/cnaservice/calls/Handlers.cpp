/*
 * Connects the names that clients use with handler functions, and checks the arguments before a
 * handler sees them. The constructors of Action and Setting enter the address of the new object in
 * a map, under a node type and a name, and find() looks it up with the type of the given node. So
 * these objects must keep their address as long as calls are possible. Failures take two ways:
 * run() and write() return a status with the name of the parameter or setting, while the parsing
 * functions throw a CallResult, which run() and write() do not catch.
 */
#include "simulation/cnaservice/calls/Handlers.h"

#include <algorithm>
#include <stdexcept>

#include "simulation/adapters/Scenario.h"

namespace service {

// ---- Texts

uint32_t parseNumberOrThrow(const Argument& argument)
{
    // The number is parsed with 64 bits, so that values that are too large are noticed. With 32
    // bits, 4294967296 would turn into 0.
    uint64_t number = 0;
    if (!argument || !sim::parseNumber(*argument, number) || number > UINT32_MAX)
        throw CallResult(INVALID_VALUE, "no number");
    return uint32_t(number);
}

Node& getChildOrThrow(const Node& parent, const char* type, const Argument& instance)
{
    // Children are found by type and number, for example "Session3". The number is parsed and
    // written again, so "0x3" finds the same child.
    Node* child = parent.find(type + std::to_string(parseNumberOrThrow(instance)));
    if (!child)
        throw CallResult(INVALID_VALUE, std::string("no such ") + type);
    return *child;
}

StatusCode checkValue(std::string_view allowedValues, const std::string& text)
{
    // The allowed values are a range ("1..9") or a list ("a|b|c"). An empty list allows all texts.
    const size_t dots = allowedValues.find("..");
    if (dots == allowedValues.npos)
        return allowedValues.empty() || std::ranges::count(splitList(allowedValues, '|'), text) ? DONE : INVALID_VALUE;
    // The number is not limited to 32 bits here, so 4294967296 for "0..3600" gives OUT_OF_RANGE,
    // and only a text that is no number gives INVALID_VALUE. For "0..0xff", the bounds become 0
    // and 255.
    uint64_t number = 0;
    if (!sim::parseNumber(text, number))
        return INVALID_VALUE;
    const uint32_t lowest = parseNumberOrThrow(std::string(allowedValues.substr(0, dots)));
    const uint32_t highest = parseNumberOrThrow(std::string(allowedValues.substr(dots + 2)));
    return number >= lowest && number <= highest ? DONE : OUT_OF_RANGE;
}

// ---- Registration

// Returns the registered actions or settings. The key is the type of the node, and a name. The map must exist before
// the first Action or Setting is constructed.
template <typename Entry>
static auto& getRegisteredHandlers()
{
    // A local static variable is constructed at its first use, so the order in which the source
    // files initialize their handlers does not matter. Actions and settings have separate maps and
    // can share a name.
    static std::map<std::pair<std::string, std::string>, const Entry*> entries;
    return entries;
}

template <typename Entry>
static void registerHandler(const std::string& type, const std::string& name, const Entry* entry)
{
    // Handlers are usually static objects, so this exception ends the program at its start instead
    // of letting one handler hide the other.
    if (!getRegisteredHandlers<Entry>().emplace(std::pair(type, name), entry).second)
        throw std::logic_error("two handlers for " + type + "/" + name);
}

template <typename Entry>
static const Entry* findHandler(const Node& owner, const std::string& name)
{
    const auto found = getRegisteredHandlers<Entry>().find({std::string(owner.type()), name});
    return found == getRegisteredHandlers<Entry>().end() ? nullptr : found->second;
}

// ---- Actions

// Parses a parameter such as "[Cycles=1..4096]". The comment of struct Action explains this form.
static Action::Parameter parseActionParameter(std::string text)
{
    const bool isRequired = !text.starts_with('[');
    // "[Cycles=1..4096]" loses both brackets, and is then split at the sign into the name "Cycles"
    // and the allowed values "1..4096".
    if (!isRequired)
        text = text.substr(1, text.size() - 2);
    const size_t sign = text.find('=');
    return {text.substr(0, sign), isRequired, sign == text.npos ? "" : text.substr(sign + 1)};
}

Action::Action(const char* type, const char* name, std::initializer_list<const char*> parameterTexts, Handler handler)
    : handler(handler)
{
    std::ranges::transform(parameterTexts, std::back_inserter(parameters), parseActionParameter);
    registerHandler(type, name, this);
}

const Action* Action::find(const Node& owner, const std::string& name)
{
    return findHandler<Action>(owner, name);
}

CallResult Action::run(Node& owner, const Arguments& arguments) const
{
    for (size_t i = 0; i < arguments.size(); ++i) {
        const bool isFilled = arguments[i] && !arguments[i]->empty();
        if (i >= parameters.size()) {
            // Surplus arguments are an error only if they contain text. Absent or empty ones are
            // skipped.
            if (isFilled)
                return {INVALID_VALUE, "too many parameters"};
            continue;
        }
        if (!isFilled && parameters[i].required)
            return {PARAMETER_MISSING, parameters[i].name};
        // An absent optional argument is not checked, but an empty one is, so an empty text fails
        // for a list such as "Yes|No".
        const StatusCode status = arguments[i] ? checkValue(parameters[i].allowedValues, *arguments[i]) : DONE;
        if (status)
            return {status, parameters[i].name};
    }
    return handler(owner, arguments);
}

// ---- Settings

Setting::Setting(const char* type, const char* name, const char* allowedValues, Handler handler)
    : name(name), allowedValues(allowedValues), handler(handler)
{
    registerHandler(type, name, this);
}

const Setting* Setting::find(const Node& owner, const std::string& name)
{
    return findHandler<Setting>(owner, name);
}

CallResult Setting::write(Node& owner, const std::string& text) const
{
    if (const StatusCode status = checkValue(allowedValues, text))
        return {status, name};
    if (handler)
        return handler(owner, text);
    owner.set(name, text);
    return DONE;
}

}  // namespace service
