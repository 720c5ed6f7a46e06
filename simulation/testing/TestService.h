// Simulates the management service of converged adapters while this object exists. Tests do not need a simulated host
// for this.
//
//     TestService service;
//     service.injectFault({.verb = "do", .name = "Login", .code = service::AUTHENTICATION_FAILED});
//     EXPECT_EQ(MAL_TargetLogin(service.tag("Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/Target5"), &request),
//               RM_STATUS_ERROR_AUTHENTICATION);
//
// With the option `.sources = {&service}`, a sweep (Sweep.h) makes the calls to the service fail.
#pragma once

#include "simulation/cnaservice/calls/Service.h"
#include "simulation/testing/Sweep.h"

// Paths of nodes in simulation/scenarios/converged.tree.
namespace converged {
constexpr char OLDER_ADAPTER[] = "Bandcore1", NEWEST_ADAPTER[] = "Bandcore3", DEAD_ADAPTER[] = "Bandcore4";
constexpr char PORT[] = "Bandcore1/PortDiscoveryAndConfiguration0";
constexpr char SECOND_PORT[] = "Bandcore1/PortDiscoveryAndConfiguration2";
constexpr char TWISTED_PAIR_PORT[] = "Bandcore3/PortDiscoveryAndConfiguration4";
constexpr char NIC[] = "Bandcore1/NICPhysicalHBA4";
constexpr char SRIOV_NIC[] = "Bandcore3/NICPhysicalHBA2";
constexpr char ISCSI[] = "Bandcore1/iSCSIPhysicalHBA3";
constexpr char INITIATOR[] = "Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0";
}  // namespace converged

class TestService : public service::Service, public sim::CallSource {
public:
    explicit TestService(const std::string& description = "converged.tree") : Service(description)
    {
        setMalService(&functions());
    }
    ~TestService() override { setMalService(nullptr); }

    service::Node& at(std::string_view path) { return root().at(path); }
    int32_t tag(std::string_view path) { return at(path).tag(); }

    // Returns all changes of properties and all actions since the last call of this function, including refused ones.
    // For example: "ETO=30 Login(~,~,~,~,False)". The sign "~" stands for an absent argument.
    std::string takeWritesAndActions()
    {
        std::string text;
        for (const service::Request& request : requests())
            if (request.verb == "set" || request.verb == "do")
                text += (text.empty() ? "" : " ") + request.name + request.arguments;
        clearCalls();
        return text;
    }

    // ---- For sweeps. The name of a call consists of the verb and the name of the property or
    // action, for example "get ETO".

    void clearCalls() override { Service::clearRecordedRequests(); }
    std::vector<sim::Call> calls() const override
    {
        std::vector<sim::Call> made;
        for (const service::Request& request : requests())
            made.push_back({request.verb + " " + request.name});
        return made;
    }
    void injectFailure(const sim::Call& call, uint32_t skip, bool lasting) override
    {
        const size_t blank = call.name.find(' ');
        m_fault = injectFault({call.name.substr(0, blank), call.name.substr(blank + 1), skip, lasting ? 0u : 1u});
    }
    void removeFailure() override { removeFault(m_fault); }

private:
    int m_fault = 0;
};
