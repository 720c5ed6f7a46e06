// Simulates the management service of converged adapters. Calls have the same effect as on a real host, but they are
// checked more strictly: each call with a wrong name, type, parent or parameter fails. Tests use this class through
// simulation/testing/TestService.h. A process can have one service at a time.
#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "rmapi/cna/mal/Mal.h"
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {

// A call that the service has received. The verb is "init", "exit", "find", "list", "get", "set", "refresh",
// "describe", "do" or "status". The name is that of the node, type, property or action.
struct Request {
    std::string verb;
    std::string name;
    std::string arguments;  // "=value", or "(first,second)" where "~" stands for an absent parameter
};

struct Fault {
    std::string verb;          // an empty verb stands for all except "status"
    std::string name;          // an empty name stands for all
    uint32_t skip = 0;         // number of calls that succeed first
    uint32_t times = 0;        // number of calls that fail then; 0 for all
    uint32_t status = FAILED;  // returned by the call; 0 only delays the call
    int32_t code = FAILED;     // last status that the service reports afterwards
    std::string text;
    uint32_t delayMs = 0;  // does not delay the calls of other threads
};

class Service {
public:
    explicit Service(const std::string& description);  // file in simulation/scenarios, or a full path
    ~Service();

    static const MalService& functions();

    // Returns the root of the tree. While another thread can call the service, the caller must hold lock().
    Node& root() { return m_tree->root(); }
    std::unique_lock<std::mutex> lock() { return std::unique_lock(m_mutex); }
    void reset();  // restores the description; removes all faults and recorded requests; nodes keep their tags

    int injectFault(const Fault& fault);  // returns a number for removeFault()
    void removeFault(int number);
    void removeAllFaults();

    std::vector<Request> requests() const;  // since the last clearRequests(); also contains requests that failed
    void clearRequests();
    void recordRequests(bool isEnabled);  // enabled at first

private:
    // A property or an action of a node. It gets a tag when a client looks for its name for the first time.
    struct Member {
        int32_t owner;
        MalLookup kind;
        std::string name;

        auto operator<=>(const Member&) const = default;
    };

    template <typename Work>
    uint32_t handleCall(const Request& request, Work work);
    std::optional<Fault> takeFault(const Request& request);
    std::string getNameOfTag(int32_t tag);
    Node& getNode(int32_t tag);
    const std::string& getMemberName(int32_t owner, int32_t tag, MalLookup kind);
    int32_t getOrCreateTag(const Member& member);

    uint32_t findTag(int32_t parent, const std::string& name, int32_t* tag, int kind);
    uint32_t listInstances(int32_t parent, const char* type, uint32_t* instances, uint32_t* count);
    uint32_t getProperty(int32_t parent, int32_t property, char* value, uint32_t size);
    uint32_t setProperty(int32_t parent, int32_t property, const std::string& value);
    uint32_t refreshNode(int32_t tag);
    uint32_t describeAction(int32_t parent, int32_t action, MalActionDescription* description);
    uint32_t runAction(int32_t parent, int32_t action, const MAL_ActionParams* params, MAL_ActionResult* result);
    uint32_t getLastStatus(int32_t* code, char* text);
    uint32_t recordCall(const char* verb);

    const std::unique_ptr<Tree> m_described;
    mutable std::mutex m_mutex;
    std::unique_ptr<Tree> m_tree;
    std::map<Member, int32_t> m_tags;
    std::vector<Member> m_members;
    std::map<int, Fault> m_faults;
    int m_lastFault = 0;
    std::vector<Request> m_requests;
    bool m_keepRequests = true;
};

}  // namespace service
