// The fixture of the public calls on this host's converged functions.
#pragma once

#include <gmock/gmock.h>

#include "RmCna.h"
#include "simulation/testing/ModelTest.h"

constexpr HBA_NAME LOCAL_HOST = {};
constexpr char NEWEST_PORT_PATH[] = "Bandcore3/PortDiscoveryAndConfiguration1";

class LocalConverged : public ModelTest {
protected:
    struct Change {
        const char* name;
        std::function<RM_STATUS()> operation;
        std::function<void()> prepare = [] {};
    };

    // With each call failing in turn: where a change reports success, the node is as after one without a failure; and
    // afterwards the change can be made.
    void testWithEachCallFailing(const char* path, const std::vector<Change>& changes)
    {
        for (const Change& change : changes) {
            SCOPED_TRACE(change.name);
            const auto prepare = [&] {
                service.reset();
                change.prepare();
            };
            prepare();
            const std::string before = contentOf(service.at(path));
            ASSERT_EQ(change.operation(), 0u);
            const std::string after = contentOf(service.at(path));
            ASSERT_NE(before, after);
            const auto check = [&](const sim::Outcome& outcome) {
                if (outcome.status != RM_STATUS_OK) {
                    EXPECT_EQ(change.operation(), 0u);
                } else {
                    EXPECT_TRUE(contentOf(service.at(path)) == after) << "a success that is none";
                }
            };
            sim::testWithEachCallFailing({prepare, change.operation, check, {&service}});
        }
    }

private:
    static std::string contentOf(const service::Node& node)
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
                text += contentOf(*child);
        return text + "}";
    }
};
