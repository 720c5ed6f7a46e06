// Fixture for tests of the API with local converged adapters. It uses the simulated management service, because there
// is no real one for Linux.
#pragma once

#include <gmock/gmock.h>

#include "RmCna.h"
#include "simulation/testing/ModelTest.h"

constexpr HBA_NAME LOCAL_HOST = {};
// The port of ROCE_NIC, in the tree of the management service.
constexpr char NODE_OF_ROCE_NIC[] = "Bandcore3/PortDiscoveryAndConfiguration1";

class LocalConverged : public ModelTest {
protected:
    struct Change {
        const char* title;
        std::function<RM_STATUS()> operation;
        std::function<void()> prepare = [] {};
    };

    // Repeats each change many times. Each time, another call to the management service fails.
    // - After a success, the node `path` must have the same content as after a change without failures.
    // - After a failure, the change must succeed when it is made again.
    void testWithEachCallFailing(const char* path, const std::vector<Change>& changes)
    {
        for (const Change& change : changes) {
            SCOPED_TRACE(change.title);
            const auto prepare = [&] {
                service.reset();
                change.prepare();
            };
            prepare();
            const std::string before = describeNode(service.at(path));
            ASSERT_EQ(change.operation(), RM_STATUS_OK);
            const std::string after = describeNode(service.at(path));
            ASSERT_NE(before, after);
            const auto check = [&](const sim::Outcome& outcome) {
                if (outcome.status != RM_STATUS_OK) {
                    EXPECT_EQ(change.operation(), RM_STATUS_OK) << "the change must succeed when it is made again";
                } else {
                    EXPECT_TRUE(describeNode(service.at(path)) == after)
                        << "the change reports success, but is not complete";
                }
            };
            sim::testWithEachCallFailing({prepare, change.operation, check, {&service}});
        }
    }

private:
    // Returns the properties of a node and of its children as text.
    static std::string describeNode(const service::Node& node)
    {
        std::string text = node.name() + "{";
        for (const auto& [name, value] : node.properties())
            text += name + "=" + value + ";";
        for (const char* type : {"LLDP",
                                 "LocalConfiguration",
                                 "DCBX",
                                 "DCBXPortVars",
                                 "PFC",
                                 "AdministratorPFCSetting",
                                 "PriorityGroups",
                                 "AdministratorPGSetting",
                                 "PG",
                                 "ApplicationTLVGroups",
                                 "AdministratorTLVSetting",
                                 "ApplicationTLV",
                                 "QCN",
                                 "AdministratorQCNSetting",
                                 "ChannelManagement",
                                 "Channel",
                                 "ProfileManagement",
                                 "ConfiguredProfile",
                                 "Port",
                                 "Function",
                                 "LinkReconfiguration",
                                 "Personality"})
            for (const service::Node* child : node.childrenOfType(type))
                text += describeNode(*child);
        return text + "}";
    }
};
