// Simulates the management service of converged adapters, but is stricter: a call with a wrong name, type, parent or
// argument fails.
//
// Only one service can exist in a process at a time.
#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "rmapi/cna/mal/Mal.h"
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {

// A call that the service has received.
struct Request {
    std::string verb;  // "init", "exit", "find", "list", "get", "set", "refresh", "describe", "do" or "status"
    std::string name;  // name of the node, the type, the property or the action
    // For "set" the new value, such as "=Enabled". For "do" the arguments, such as "(10,~,Force)". The sign "~" stands
    // for an absent argument.
    std::string arguments;
};

// Makes calls fail, or delays them.
struct Fault {
    std::string verb;          // the fault affects only calls with this verb; if empty, all calls except "status"
    std::string name;          // the fault affects only calls with this name; if empty, calls with any name
    uint32_t skip = 0;         // number of calls that succeed before the first one fails
    uint32_t times = 0;        // number of calls that fail; 0 if all further calls fail
    uint32_t status = FAILED;  // return value of the calls; 0 if they are only delayed
    int32_t code = FAILED;     // code and text of the last status that the service reports after a failed call
    std::string text;
    uint32_t delayMs = 0;  // delays only this call, and not the calls of other threads
};

class Service {
public:
    explicit Service(const std::string& description);  // name of a file in simulation/scenarios, or a full path
    ~Service();

    static const MalService& functions();  // the functions by which clients call the service

    // Returns the root of the tree. While other threads can call the service, the caller must first take the lock.
    Node& root() { return m_tree->root(); }
    std::unique_lock<std::mutex> lock() { return std::unique_lock(m_mutex); }
    // Undoes all changes to the tree, and removes all faults and recorded requests. The nodes of the description have
    // the same tags as before.
    void reset();

    int injectFault(const Fault& fault);  // returns the number of the fault, for removeFault()
    void removeFault(int number);
    void removeAllFaults();

    std::vector<Request> requests()
        const;  // all requests since the last clearRecordedRequests(), also those that have failed
    void clearRecordedRequests();
    void setRequestRecording(bool isEnabled);  // benchmarks disable the recording, which is enabled at first

private:
    // A property or an action of a node. Clients identify members by tags, like nodes. A member gets its tag when a
    // client first searches for its name.
    struct Member {
        int32_t owner;  // tag of the node
        MalLookup kind;
        std::string name;  // the name by which the client has searched; some properties have two spellings

        auto operator<=>(const Member&) const = default;
    };

    template <typename Work>
    uint32_t runCallOrSimulateFault(const Request& request, Work work);
    std::optional<Fault> recordRequestAndGetFaultAfterDelay(const Request& request);
    std::string findNameByTag(int32_t tag);
    Node& getNode(int32_t tag);
    const std::string& getMemberName(int32_t owner, int32_t tag, MalLookup kind);
    int32_t getOrCreateMemberTag(const Member& member);

    uint32_t findTagByName(int32_t parent, const std::string& name, int32_t* tag, int kind);
    uint32_t listChildInstanceNumbers(int32_t parent, const char* type, uint32_t* instances, uint32_t* count);
    uint32_t getProperty(int32_t parent, int32_t property, char* value, uint32_t size);
    uint32_t setNodeProperty(int32_t parent, int32_t property, const std::string& value);
    uint32_t refreshNode(int32_t tag);
    uint32_t listActionParameters(int32_t parent, int32_t action, MalActionDescription* description);
    uint32_t runAction(int32_t parent, int32_t action, const MAL_ActionParams* params, MAL_ActionResult* result);
    uint32_t getLastStatus(int32_t* code, char* text);
    uint32_t recordCall(const char* verb);

    const std::unique_ptr<Tree> m_initialTree;  // reset() copies this tree
    mutable std::mutex m_mutex;
    std::unique_ptr<Tree> m_tree;
    std::map<Member, int32_t> m_memberTags;
    std::vector<Member> m_members;  // in the order of their tags
    std::map<int, Fault> m_faults;
    int m_lastFault = 0;
    std::vector<Request> m_requests;
    bool m_recordsRequests = true;
};

}  // namespace service
