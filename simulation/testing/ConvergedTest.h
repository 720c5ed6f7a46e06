// The fixture of tests that manage the converged adapters of a remote host (see simulation/scenarios/converged.tree).
// In this example, the test runs on the host 10.60.0.1, and the constructor starts the remote host 10.60.0.2:
//
//     // CTest runs this file on a simulated host: --scenario none --net cna=10.60.0.1
//     class Channels : public ConvergedTest {
//     protected:
//         Channels() : ConvergedTest("cna=10.60.0.2") {}
//     };
#pragma once

#include <arpa/inet.h>

#include <cstdlib>
#include <memory>

#include "RmHost.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/CtTest.h"

constexpr char DATABASE_TARGET[] = "iqn.2001-04.com.example:database";  // the initiator is already logged in
constexpr char ARCHIVE_TARGET[] = "iqn.2001-04.com.example:archive";    // uses one-way CHAP
constexpr char VAULT_TARGET[] = "iqn.2001-04.com.example:vault";  // uses mutual CHAP; not yet found by the initiator

// Returns the agent that all tests of a file share.
inline const sim::TestAgent& resetConvergedAgent(const std::string& network)
{
    static const sim::TestAgent agent(network, "", "converged.scn");
    agent.replyNormally();       // cancels the orders of earlier tests
    agent.sendOrder("deliver");  // undoes the changes of earlier tests to the adapters
    return agent;
}

class ConvergedTest : public CtTest {
protected:
    explicit ConvergedTest(const std::string& network) : agent(resetConvergedAgent(network)) {}

    const sim::TestAgent& agent;
    const HBA_NAME host = agent.host();
};

// A list of the management API. Its memory ends directly after the last entry, so that the address sanitizer finds each
// write beyond it. The constructor receives the number of entries.
template <typename List>
class SizedList {
public:
    template <typename Entry>
    SizedList(uint32_t List::*count, uint32_t entries, Entry (List::*)[])
        : m_list(static_cast<List*>(calloc(1, sizeof(List) + entries * sizeof(Entry))), free)
    {
        m_list.get()->*count = entries;
    }
    explicit SizedList(uint32_t entries) : SizedList(&List::num_entries, entries, &List::entries) {}

    operator List*() const { return m_list.get(); }
    List* operator->() const { return m_list.get(); }

private:
    std::unique_ptr<List, decltype(&free)> m_list;
};

inline RM_IP_INFO parseIp(const char* address, uint16_t port = 0)
{
    RM_IP_INFO info{.port = port, .flags = uint8_t(strchr(address, ':') ? RM_IP_V6 : 0)};
    inet_pton(info.flags ? AF_INET6 : AF_INET, address, info.address);
    return info;
}

// Returns the address and the port, for example "10.0.0.1 3260". If the port is 0, the text contains only the address.
inline std::string text(const RM_IP_INFO& info)
{
    char address[INET6_ADDRSTRLEN];
    inet_ntop(info.flags & RM_IP_V6 ? AF_INET6 : AF_INET, info.address, address, sizeof address);
    return address + (info.port ? " " + std::to_string(info.port) : "");
}

template <typename Record>
std::string bytesOf(const Record& record)
{
    return {reinterpret_cast<const char*>(&record), sizeof record};
}
