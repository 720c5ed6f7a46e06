#include "simulation/cnaservice/calls/Service.h"

#include <condition_variable>
#include <cstdio>
#include <filesystem>

namespace service {

static constexpr int32_t FIRST_MEMBER_TAG = 1 << 24;  // above those of all nodes
static constexpr char ABSENT = '\xFF';

// Two names of one value.
static const std::map<std::string, std::string> SPELLINGS = {
    {"MacAddress", "MACAddress"}, {"PermanentMacAddress", "PermanentMACAddress"}, {"ProfileID", "ProfileId"}};

static Service* running;
static thread_local CallResult lastAnswer;

// A delay ends early when all faults are withdrawn, so that a test can hold a call for as long as it needs.
static std::condition_variable withdrawn;
static uint64_t withdrawals;  // under the service's lock

Service::Service(const std::string& description)
    : m_described(readTree(std::filesystem::path(SCENARIO_FOLDER) / description))
{
    reset();
    running = this;
}

Service::~Service()
{
    running = nullptr;
}

void Service::reset()
{
    std::lock_guard lock(m_mutex);
    m_tree = std::make_unique<Tree>();
    m_tree->root().mergeFrom(m_described->root());
    m_faults.clear();
    m_requests.clear();
    lastAnswer = {};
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
    ++withdrawals;
    withdrawn.notify_all();
}

std::vector<Request> Service::requests() const
{
    std::lock_guard lock(m_mutex);
    return m_requests;
}

void Service::clearRequests()
{
    std::lock_guard lock(m_mutex);
    m_requests.clear();
}

void Service::recordRequests(bool keep)
{
    std::lock_guard lock(m_mutex);
    m_keepRequests = keep;
}

// Returns after the fault's delay.
std::optional<Fault> Service::faultFor(const Request& request)
{
    std::unique_lock lock(m_mutex);
    if (m_keepRequests)
        m_requests.push_back(request);
    for (auto& [number, fault] : m_faults) {
        const bool verbFits = fault.verb.empty() ? request.verb != "status" : fault.verb == request.verb;
        if (!verbFits || (!fault.name.empty() && fault.name != request.name))
            continue;
        if (fault.skip) {
            --fault.skip;
            continue;
        }
        const Fault due = fault;
        if (fault.times && --fault.times == 0)
            m_faults.erase(int(number));
        withdrawn.wait_for(lock, std::chrono::milliseconds(due.delayMs),
                           [before = withdrawals] { return withdrawals != before; });
        return due;
    }
    return std::nullopt;
}

// Every action leaves a last status, other calls only when they fail.
template <typename Work>
uint32_t Service::handleCall(const Request& request, Work work)
{
    const std::optional<Fault> fault = faultFor(request);
    CallResult answer;
    if (fault && fault->status) {
        answer = {fault->code, fault->text};
        answer.status = fault->status;
    } else {
        try {
            std::lock_guard lock(m_mutex);
            answer = work();
        } catch (const CallResult& refusal) {
            answer = refusal;
        }
    }
    if (request.verb == "do" || (answer.status && request.verb != "status"))
        lastAnswer = answer;
    return answer.status;
}

// ---- Tags

Node& Service::node(int32_t tag)
{
    Node* found = m_tree->findByTag(tag);
    if (!found)
        throw CallResult(INVALID_VALUE, "no such node");
    return *found;
}

int32_t Service::tagOf(const Member& member)
{
    const auto [entry, isNew] = m_tags.emplace(member, FIRST_MEMBER_TAG + int32_t(m_members.size()));
    if (isNew)
        m_members.push_back(member);
    return entry->second;
}

const std::string& Service::member(int32_t owner, int32_t tag, MalLookup kind)
{
    const size_t index = size_t(tag) - FIRST_MEMBER_TAG;
    if (index >= m_members.size() || m_members[index].owner != owner || m_members[index].kind != kind)
        throw CallResult(INVALID_VALUE, "the node has no such member");
    return m_members[index].name;
}

std::string Service::nameOf(int32_t tag)
{
    std::lock_guard lock(m_mutex);
    if (const Node* found = m_tree->findByTag(tag))
        return found->name();
    const size_t index = size_t(tag) - FIRST_MEMBER_TAG;
    return index < m_members.size() ? m_members[index].name : "";
}

static std::string valueNamed(const Node& owner, const std::string& name)
{
    const auto other = SPELLINGS.find(name);
    return other == SPELLINGS.end() || owner.hasProperty(name) ? name : other->second;
}

// ---- Calls

uint32_t Service::find(int32_t parent, const std::string& name, int32_t* tag, int kind)
{
    return handleCall({"find", name}, [&]() -> CallResult {
        const Node& owner = node(parent);
        const auto wanted = [kind](MalLookup one) { return kind == one || kind == MAL_PATH; };
        if (name.empty() || name.starts_with('.') || name.find('/') != name.npos)
            return {INVALID_VALUE, "no name"};
        if (const Node* child = wanted(MAL_CHILD) ? owner.find(name) : nullptr)
            *tag = child->tag();
        else if (wanted(MAL_PROPERTY) && owner.hasProperty(valueNamed(owner, name)))
            *tag = tagOf({parent, MAL_PROPERTY, name});
        else if (wanted(MAL_ACTION) && Action::find(owner, name))
            *tag = tagOf({parent, MAL_ACTION, name});
        else
            return {FAILED, "no " + name + " of this kind in " + owner.name()};
        return DONE;
    });
}

uint32_t Service::list(int32_t parent, const char* type, uint32_t* instances, uint32_t* count)
{
    return handleCall({"list", type}, [&]() -> CallResult {
        const std::vector<Node*>& children = node(parent).childrenOfType(type);
        if (children.size() > *count)
            return ARRAY_TOO_SMALL;
        *count = 0;
        for (const Node* child : children)
            instances[(*count)++] = child->instance();
        return DONE;
    });
}

uint32_t Service::get(int32_t parent, int32_t property, char* value, uint32_t size)
{
    return handleCall({"get", nameOf(property)}, [&]() -> CallResult {
        const Node& owner = node(parent);
        snprintf(value, size, "%s", owner.text(valueNamed(owner, member(parent, property, MAL_PROPERTY))).c_str());
        return DONE;
    });
}

uint32_t Service::set(int32_t parent, int32_t property, const std::string& value)
{
    return handleCall({"set", nameOf(property), "=" + value}, [&]() -> CallResult {
        Node& owner = node(parent);
        const Setting* setting = Setting::find(owner, valueNamed(owner, member(parent, property, MAL_PROPERTY)));
        if (value.size() >= MAL_TEXT_SIZE || value.find('\0') != value.npos)
            return {INVALID_VALUE, "no text of this length"};
        return setting ? setting->write(owner, value) : READ_ONLY;
    });
}

uint32_t Service::refresh(int32_t tag)
{
    return handleCall({"refresh", nameOf(tag)}, [&]() -> CallResult {
        node(tag);
        return DONE;
    });
}

uint32_t Service::describe(int32_t parent, int32_t action, MalActionDescription* description)
{
    return handleCall({"describe", nameOf(action)}, [&]() -> CallResult {
        *description = {};
        for (const auto& parameter : Action::find(node(parent), member(parent, action, MAL_ACTION))->parameters) {
            auto& described = description->parameters[description->count++];
            parameter.name.copy(described.name, sizeof described.name - 1);
            described.required = parameter.required;
        }
        return DONE;
    });
}

uint32_t Service::run(int32_t parent, int32_t action, const MAL_ActionParams* params, MAL_ActionResult* result)
{
    Slots slots;
    std::string shown;
    for (size_t i = 0; i < slots.size(); ++i) {
        if (params->texts[i][0] != ABSENT)
            slots[i] = params->texts[i];
        shown += slots[i].value_or("~") + ",";
    }
    shown.erase(shown.find_last_not_of(',') + 1);
    return handleCall({"do", nameOf(action), "(" + shown + ")"}, [&] {
        Node& owner = node(parent);
        const CallResult answer = Action::find(owner, member(parent, action, MAL_ACTION))->run(owner, slots);
        result->value = answer.value;
        return answer;
    });
}

uint32_t Service::lastStatus(int32_t* code, char* text)
{
    return handleCall({"status"}, [&]() -> CallResult {
        *code = lastAnswer.code;
        snprintf(text, MAL_STATUS_TEXT_SIZE, "%s", lastAnswer.text.c_str());
        return DONE;
    });
}

uint32_t Service::acknowledge(const char* verb)
{
    return handleCall({verb}, [] { return CallResult(); });
}

const MalService& Service::functions()
{
    static constexpr MalService FUNCTIONS = {
        .findNodeTag = [](auto... arguments) { return running->find(arguments...); },
        .listInstances = [](auto... arguments) { return running->list(arguments...); },
        .getProperty = [](auto... arguments) { return running->get(arguments...); },
        .setProperty = [](int32_t parent, int32_t property, const char* value,
                          uint32_t length) { return running->set(parent, property, std::string(value, length)); },
        .refreshGroup = [](int32_t tag) { return running->refresh(tag); },
        .doAction = [](auto... arguments) { return running->run(arguments...); },
        .getLastStatus = [](auto... arguments) { return running->lastStatus(arguments...); },
        .init = [] { return running->acknowledge("init"); },
        .exit = [] { return running->acknowledge("exit"); },
        .describeAction = [](auto... arguments) { return running->describe(arguments...); },
    };
    return FUNCTIONS;
}

}  // namespace service
