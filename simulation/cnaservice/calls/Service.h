// The management service over a tree: what its clients see of it, strictly. A wrong name, kind, parent or slot fails.
// Tests use it through simulation/testing/TestService.h. A process has one at a time.
#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "rmapi/cna/mal/Mal.h"
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {

// verb: "init", "exit", "find", "list", "get", "set", "refresh", "describe", "do" or "status". name: of the node, type,
// property or action.
struct Request {
    std::string verb;
    std::string name;
    std::string arguments;  // "=value", or "(first,second)" with "~" for a slot that is absent
};

struct Fault {
    std::string verb;    // empty: any but "status"
    std::string name;    // empty: any
    uint32_t skip = 0;   // let so many pass first
    uint32_t times = 0;  // then answer so many; 0 = all
    uint32_t status = FAILED;
    int32_t code = FAILED;  // the last status, with the next
    std::string text;
    uint32_t delayMs = 0;  // holds up no other thread; with status 0 the call is then carried out
};

class Service {
public:
    explicit Service(const std::string& description);  // a file of simulation/scenarios, or a whole path
    ~Service();

    static const MalService& functions();

    // The tree may be read and changed while no call is on its way, or under this lock.
    Node& root() { return m_tree->root(); }
    std::unique_lock<std::mutex> lock() { return std::unique_lock(m_mutex); }
    void reset();  // the tree as it is described, with the same tags; no faults, no requests

    int injectFault(const Fault& fault);  // returns a number by which it can be taken back
    void removeFault(int number);
    void removeAllFaults();

    std::vector<Request> requests() const;  // since forget(), failed ones too
    void clearRequests();
    void recordRequests(bool isEnabled);  // on at first

private:
    // A property or an action has a tag only once it has been asked for.
    struct Member {
        int32_t owner;
        MalLookup kind;
        std::string name;

        auto operator<=>(const Member&) const = default;
    };

    template <typename Work>
    uint32_t handleCall(const Request& request, Work work);
    std::optional<Fault> faultFor(const Request& request);
    std::string nameOf(int32_t tag);
    Node& node(int32_t tag);
    const std::string& member(int32_t owner, int32_t tag, MalLookup kind);
    int32_t tagOf(const Member& member);

    uint32_t find(int32_t parent, const std::string& name, int32_t* tag, int kind);
    uint32_t list(int32_t parent, const char* type, uint32_t* instances, uint32_t* count);
    uint32_t get(int32_t parent, int32_t property, char* value, uint32_t size);
    uint32_t set(int32_t parent, int32_t property, const std::string& value);
    uint32_t refresh(int32_t tag);
    uint32_t describe(int32_t parent, int32_t action, MalActionDescription* description);
    uint32_t run(int32_t parent, int32_t action, const MAL_ActionParams* params, MAL_ActionResult* result);
    uint32_t lastStatus(int32_t* code, char* text);
    uint32_t acknowledge(const char* verb);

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
