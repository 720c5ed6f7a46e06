// The fixture of tests that compare requests with the bytes that hosts agreed on, and send files. Their file begins
// with "// run: simhost --scenario none --net NAME=10.34.0.1".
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

    // The payload of the latest request.
    std::string lastPayload(size_t headerSize = 104) const
    {
        return agent.receivedRequests().back().substr(headerSize);
    }

    RM_STATUS sendFile(const std::string& content) const
    {
        EXPECT_TRUE(replaceFile((clientRepository + std::string("local.bin")).c_str(), content));
        return RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", "local.bin", nullptr);
    }

    static std::string zeros(size_t count) { return std::string(count, 0); }

    static constexpr char ADD_SECOND_ADDRESS[] = "echo fd34::2 $(hostname) >>/etc/hosts";

    sim::TestAgent agent;
};
