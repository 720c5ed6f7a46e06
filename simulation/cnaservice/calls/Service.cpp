#include "simulation/cnaservice/calls/Service.h"

#include <condition_variable>
#include <cstdio>
#include <filesystem>

namespace service {

// The tags of properties and actions begin with this number, so that they are different from the tags of nodes.
static constexpr int32_t FIRST_MEMBER_TAG = 1 << 24;
static constexpr char ABSENT_ARGUMENT = '\xFF';  // first character of an argument that is absent

// Clients can write the names of some properties in two ways. The key is the other spelling. The value is the name that
// the property has in the tree.
static const std::map<std::string, std::string> OTHER_SPELLINGS = {
    {"MacAddress", "MACAddress"}, {"PermanentMacAddress", "PermanentMACAddress"}, {"ProfileID", "ProfileId"}};

static Service* runningService;
static thread_local CallResult lastResult;  // returned by getLastStatus()

// A fault can delay a call. removeAllFaults() ends all delays: it increases `faultRemovals`, and notifies
// `faultsRemoved`. So a test can inject a very long delay, and end this delay at the right moment.
static std::condition_variable faultsRemoved;
static uint64_t faultRemovals;  // protected by the mutex of the service

Service::Service(const std::string& description)
    : m_initialTree(readAdapterTree(std::filesystem::path(SCENARIO_FOLDER) / description))
{
    reset();
    runningService = this;
}

Service::~Service()
{
    runningService = nullptr;
}

void Service::reset()
{
    std::lock_guard lock(m_mutex);
    m_tree = std::make_unique<Tree>();
    m_tree->root().copyPropertiesAndChildrenFrom(m_initialTree->root());
    m_faults.clear();
    m_requests.clear();
    lastResult = {};
}

// ---- Faults and the record of requests

int Service::injectFault(const Fault& fault)
{
    std::lock_guard lock(m_mutex);
    m_faults[++m_lastFault] = fault;
    return m_lastFault;
}

void Service::removeFault(int number)
{
    std::lock_guard lock(m_mutex);
    m_faults.erase(number);
}

void Service::removeAllFaults()
{
    std::lock_guard lock(m_mutex);
    m_faults.clear();
    // Calls that are being delayed continue at once.
    ++faultRemovals;
    faultsRemoved.notify_all();
}

std::vector<Request> Service::requests() const
{
    std::lock_guard lock(m_mutex);
    return m_requests;
}

void Service::clearRecordedRequests()
{
    std::lock_guard lock(m_mutex);
    m_requests.clear();
}

void Service::setRequestRecording(bool isEnabled)
{
    std::lock_guard lock(m_mutex);
    m_recordsRequests = isEnabled;
}

// Records the request. If there is a fault for this request, the function waits for the delay of the fault, and returns
// the fault.
std::optional<Fault> Service::recordRequestAndGetFaultAfterDelay(const Request& request)
{
    std::unique_lock lock(m_mutex);
    if (m_recordsRequests)
        m_requests.push_back(request);
    for (auto& [number, fault] : m_faults) {
        // A fault without a verb applies to all requests, except to those for the last status ("status").
        const bool isSameVerb = fault.verb.empty() ? request.verb != "status" : fault.verb == request.verb;
        if (!isSameVerb || (!fault.name.empty() && fault.name != request.name))
            continue;
        if (fault.skip) {  // the fault lets its first requests succeed
            --fault.skip;
            continue;
        }
        const Fault currentFault = fault;
        const bool isPermanent = fault.times == 0;
        if (!isPermanent) {
            --fault.times;
            if (fault.times == 0)
                m_faults.erase(int(number));
        }
        // The delay ends early if the test removes all faults.
        faultsRemoved.wait_for(lock, std::chrono::milliseconds(currentFault.delayMs),
                               [before = faultRemovals] { return faultRemovals != before; });
        return currentFault;
    }
    return std::nullopt;
}

// Carries out a request by calling `work`, unless a fault lets the request fail. getLastStatus() then returns the
// result if it is a failure, or if the request runs an action ("do").
template <typename Work>
uint32_t Service::runCallOrSimulateFault(const Request& request, Work work)
{
    const std::optional<Fault> fault = recordRequestAndGetFaultAfterDelay(request);
    CallResult callResult;
    if (fault && fault->status) {
        callResult = {fault->code, fault->text};
        callResult.status = fault->status;
    } else {
        try {
            std::lock_guard lock(m_mutex);
            callResult = work();
        } catch (const CallResult& refusal) {
            callResult = refusal;
        }
    }
    if (request.verb == "do" || (callResult.status && request.verb != "status"))
        lastResult = callResult;
    return callResult.status;
}

// ---- Tags

Node& Service::getNode(int32_t tag)
{
    Node* found = m_tree->findByTag(tag);
    if (!found)
        throw CallResult(INVALID_VALUE, "no such node");
    return *found;
}

int32_t Service::getOrCreateMemberTag(const Member& member)
{
    const auto [entry, isNew] = m_memberTags.emplace(member, FIRST_MEMBER_TAG + int32_t(m_members.size()));
    if (isNew)
        m_members.push_back(member);
    return entry->second;
}

// Returns the name of a member (a property or an action) for which a client has received this tag. Throws a CallResult
// if `owner` has no such member.
const std::string& Service::getMemberName(int32_t owner, int32_t tag, MalLookup kind)
{
    const size_t index = size_t(tag) - FIRST_MEMBER_TAG;
    if (index >= m_members.size() || m_members[index].owner != owner || m_members[index].kind != kind)
        throw CallResult(INVALID_VALUE, "the node has no such member");
    return m_members[index].name;
}

// Returns the name of the node, property or action with this tag, or an empty text if the tag is unknown.
std::string Service::findNameByTag(int32_t tag)
{
    std::lock_guard lock(m_mutex);
    if (const Node* found = m_tree->findByTag(tag))
        return found->name();
    const size_t index = size_t(tag) - FIRST_MEMBER_TAG;
    return index < m_members.size() ? m_members[index].name : "";
}

// Returns the name that a property has in the tree. `name` is the name that the client has used. It can have another
// spelling, for example "MacAddress" for "MACAddress".
static std::string getNameInTree(const Node& owner, const std::string& name)
{
    const auto found = OTHER_SPELLINGS.find(name);
    return found == OTHER_SPELLINGS.end() || owner.hasProperty(name) ? name : found->second;
}

// ---- Calls

// Finds a child, a property or an action of a node, and returns its tag: the number by which clients refer to it in
// later calls.
uint32_t Service::findTagByName(int32_t parent, const std::string& name, int32_t* tag, int kind)
{
    return runCallOrSimulateFault({"find", name}, [&]() -> CallResult {
        const Node& owner = getNode(parent);
        // MAL_PATH stands for all three kinds.
        const auto isWantedKind = [kind](MalLookup memberKind) { return kind == memberKind || kind == MAL_PATH; };
        if (name.empty() || name.starts_with('.') || name.find('/') != name.npos)
            return {INVALID_VALUE, "no name"};
        if (const Node* child = isWantedKind(MAL_CHILD) ? owner.find(name) : nullptr)
            *tag = child->tag();
        else if (isWantedKind(MAL_PROPERTY) && owner.hasProperty(getNameInTree(owner, name)))
            *tag = getOrCreateMemberTag({parent, MAL_PROPERTY, name});
        else if (isWantedKind(MAL_ACTION) && Action::find(owner, name))
            *tag = getOrCreateMemberTag({parent, MAL_ACTION, name});
        else
            return {FAILED, "no " + name + " of this kind in " + owner.name()};
        return DONE;
    });
}

uint32_t Service::listChildInstanceNumbers(int32_t parent, const char* type, uint32_t* instances, uint32_t* count)
{
    return runCallOrSimulateFault({"list", type}, [&]() -> CallResult {
        const std::vector<Node*>& children = getNode(parent).childrenOfType(type);
        if (children.size() > *count)
            return ARRAY_TOO_SMALL;
        *count = 0;
        for (const Node* child : children)
            instances[(*count)++] = child->instance();
        return DONE;
    });
}

uint32_t Service::getProperty(int32_t parent, int32_t property, char* value, uint32_t size)
{
    return runCallOrSimulateFault({"get", findNameByTag(property)}, [&]() -> CallResult {
        const Node& owner = getNode(parent);
        const std::string& clientName = getMemberName(parent, property, MAL_PROPERTY);
        const std::string name = getNameInTree(owner, clientName);  // for example "MACAddress" for "MacAddress"
        snprintf(value, size, "%s", owner.text(name).c_str());
        return DONE;
    });
}

uint32_t Service::setNodeProperty(int32_t parent, int32_t property, const std::string& value)
{
    const std::string recordedValue = "=" + value;  // a test then reads the name and the value, such as "ETO=30"
    return runCallOrSimulateFault({"set", findNameByTag(property), recordedValue}, [&]() -> CallResult {
        Node& owner = getNode(parent);
        const std::string& clientName = getMemberName(parent, property, MAL_PROPERTY);
        const std::string name = getNameInTree(owner, clientName);  // for example "MACAddress" for "MacAddress"
        const Setting* setting = Setting::find(owner, name);
        // A text ends at its first zero byte. So if `value` contains a zero byte, the client has passed a length that
        // is larger than the text.
        const bool isLengthTooLarge = value.find('\0') != value.npos;
        if (isLengthTooLarge || value.size() >= MAL_TEXT_SIZE)
            return {INVALID_VALUE, "no text of this length"};
        return setting ? setting->write(owner, value) : READ_ONLY;
    });
}

uint32_t Service::refreshNode(int32_t tag)
{
    return runCallOrSimulateFault({"refresh", findNameByTag(tag)}, [&]() -> CallResult {
        getNode(tag);  // only checks that the node exists, because the tree is always up to date
        return DONE;
    });
}

uint32_t Service::listActionParameters(int32_t parent, int32_t action, MalActionDescription* description)
{
    return runCallOrSimulateFault({"describe", findNameByTag(action)}, [&]() -> CallResult {
        *description = {};
        const Action* found = Action::find(getNode(parent), getMemberName(parent, action, MAL_ACTION));
        for (const Action::Parameter& parameter : found->parameters) {
            auto& described = description->parameters[description->count++];
            parameter.name.copy(described.name, sizeof described.name - 1);
            described.required = parameter.required;
        }
        return DONE;
    });
}

static Arguments convertToActionArguments(const MAL_ActionParams& params)
{
    Arguments arguments;
    for (size_t i = 0; i < arguments.size(); ++i)
        if (params.texts[i][0] != ABSENT_ARGUMENT)
            arguments[i] = params.texts[i];
    return arguments;
}

// Returns the arguments as a text for the record of requests, for example "(10,~,Force)". The sign "~" stands for an
// absent argument. Empty arguments at the end are left out.
static std::string formatArguments(const Arguments& arguments)
{
    std::string text;
    for (const Argument& argument : arguments)
        text += argument.value_or("~") + ",";
    text.erase(text.find_last_not_of(',') + 1);
    return "(" + text + ")";
}

uint32_t Service::runAction(int32_t parent, int32_t action, const MAL_ActionParams* params, MAL_ActionResult* result)
{
    const Arguments arguments = convertToActionArguments(*params);
    return runCallOrSimulateFault({"do", findNameByTag(action), formatArguments(arguments)}, [&] {
        Node& owner = getNode(parent);
        const Action* found = Action::find(owner, getMemberName(parent, action, MAL_ACTION));
        const CallResult callResult = found->run(owner, arguments);
        result->value = callResult.value;
        return callResult;
    });
}

uint32_t Service::getLastStatus(int32_t* code, char* text)
{
    return runCallOrSimulateFault({"status"}, [&]() -> CallResult {
        *code = lastResult.code;
        snprintf(text, MAL_STATUS_TEXT_SIZE, "%s", lastResult.text.c_str());
        return DONE;
    });
}

// Handles a call that only starts or ends the connection of a client. Such a call is only recorded.
uint32_t Service::recordCall(const char* verb)
{
    return runCallOrSimulateFault({verb}, [] { return CallResult(); });
}

const MalService& Service::functions()
{
    static constexpr MalService FUNCTIONS = {
        .findNodeTag = [](auto... arguments) { return runningService->findTagByName(arguments...); },
        .listInstances = [](auto... arguments) { return runningService->listChildInstanceNumbers(arguments...); },
        .getProperty = [](auto... arguments) { return runningService->getProperty(arguments...); },
        .setProperty =
            [](int32_t parent, int32_t property, const char* value, uint32_t length) {
                return runningService->setNodeProperty(parent, property, std::string(value, length));
            },
        .refreshGroup = [](int32_t tag) { return runningService->refreshNode(tag); },
        .doAction = [](auto... arguments) { return runningService->runAction(arguments...); },
        .getLastStatus = [](auto... arguments) { return runningService->getLastStatus(arguments...); },
        .init = [] { return runningService->recordCall("init"); },
        .exit = [] { return runningService->recordCall("exit"); },
        .describeAction = [](auto... arguments) { return runningService->listActionParameters(arguments...); },
    };
    return FUNCTIONS;
}

}  // namespace service
