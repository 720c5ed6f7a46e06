// For tests that manage the converged adapters of another host (platform/scenarios/converged.tree):
//
//     // run: simhost --scenario none --net cna=10.60.0.1
//     class Channels : public ConvergedTest {
//     protected:
//         Channels() : ConvergedTest("cna=10.60.0.2") {}
//     };
#pragma once

#include <arpa/inet.h>

#include <cstdlib>
#include <memory>

#include "RmHost.h"
#include "platform/testing/ConvergedNames.h"
#include "platform/testing/CtTest.h"

constexpr char DATABASE[] = "iqn.2001-04.com.example:database";  // logged in
constexpr char ARCHIVE[] = "iqn.2001-04.com.example:archive";    // with one-way CHAP
constexpr char VAULT[] = "iqn.2001-04.com.example:vault";        // with mutual CHAP; not added yet

// The agent that the tests of a file share, with its adapters as they were delivered and without orders.
inline const sim::TestAgent& freshConvergedAgent(const std::string& network)
{
    static const sim::TestAgent agent(network, "", "converged.scn");
    agent.tell("normal");
    agent.tell("deliver");
    return agent;
}

class ConvergedTest : public CtTest {
protected:
    explicit ConvergedTest(const std::string& network) : agent(freshConvergedAgent(network)) {}

    const sim::TestAgent& agent;
    const HBA_NAME host = agent.host();
};

// A list with exactly the room for so many entries, so that the sanitizer sees a write behind them.
template <typename List>
class Room {
public:
    template <typename Entry>
    Room(uint32_t List::*count, uint32_t entries, Entry (List::*)[])
        : m_list(static_cast<List*>(calloc(1, sizeof(List) + entries * sizeof(Entry))), free)
    {
        m_list.get()->*count = entries;
    }
    explicit Room(uint32_t entries) : Room(&List::num_entries, entries, &List::entries) {}

    operator List*() const { return m_list.get(); }
    List* operator->() const { return m_list.get(); }

private:
    std::unique_ptr<List, decltype(&free)> m_list;
};

inline RM_IP_INFO ip(const char* address, uint16_t port = 0)
{
    RM_IP_INFO info{.port = port, .flags = uint8_t(strchr(address, ':') ? RM_IP_V6 : 0)};
    inet_pton(info.flags ? AF_INET6 : AF_INET, address, info.address);
    return info;
}

// "10.0.0.1 3260"; without a port that is 0.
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
