// The fixture for tests that compare requests byte by byte, and that send files to a test agent. A test file that uses
// this fixture begins with "// run: simhost --scenario none --net NAME=10.34.0.1".
#pragma once

#include "common/Settings.h"
#include "rmapi/remote/requests/RrmApiFiles.h"
#include "simulation/testing/CtTest.h"

class RequestTest : public CtTest {
protected:
    explicit RequestTest(const std::string& network) : agent(network + "=10.34.0.2,fd34::2", ADD_SECOND_ADDRESS)
    {
        getRepository(clientRepository);
    }

    // Returns the payload of the last request that the agent has received.
    std::string lastPayload(size_t headerSize = CT_GS3_HEADER_SIZE) const
    {
        return agent.receivedRequests().back().substr(headerSize);
    }

    // Writes the content to a file in the local repository, and sends this file to the agent as remote.bin.
    RM_STATUS sendFile(const std::string& content) const
    {
        EXPECT_TRUE(replaceFile((clientRepository + std::string("local.bin")).c_str(), content));
        return RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", "local.bin", nullptr);
    }

    static std::string zeros(size_t count) { return std::string(count, 0); }

    static constexpr char ADD_SECOND_ADDRESS[] = "echo fd34::2 $(hostname) >>/etc/hosts";

    sim::TestAgent agent;
};
