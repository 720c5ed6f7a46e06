// The fixture for tests that compare requests byte by byte, and that send files to a test agent. The first line of a
// test file that uses this fixture must be:
//
//     // CTest runs this file on a simulated host: --scenario none --net NAME=10.34.0.1
#pragma once

#include "common/Settings.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "rmapi/remote/requests/RrmApiFiles.h"

class RequestTest : public CtTest {
protected:
    explicit RequestTest(const std::string& network) : agent(network + "=10.34.0.2,fd34::2", ADD_SECOND_ADDRESS)
    {
        getRepository(clientRepository);
    }

    // Returns the payload of the last request that the agent has received, in hexadecimal.
    std::string formatLastPayload(size_t headerSize = CT_GS3_HEADER_SIZE) const
    {
        return formatHex(agent.receivedRequests().back().substr(headerSize));
    }

    // Writes the content to a file in the local repository, and sends this file to the agent as remote.bin.
    RM_STATUS sendFile(const std::string& content) const
    {
        EXPECT_TRUE(replaceFile((clientRepository + std::string("local.bin")).c_str(), content));
        return RRM_SendSoftwareResource(agent.host(), PORT, "remote.bin", "local.bin", nullptr);
    }

    // Returns the field that contains the name of a file in a request, in hexadecimal: the size, 28 zero bytes, and the
    // name with a NUL. Zeros fill the last word.
    static std::string formatFileName(const std::string& name)
    {
        constexpr size_t NAME_OFFSET = 32;
        const size_t nameSize = name.size() + 1, sizeInWholeWords = (nameSize + 3) / 4 * 4;
        return formatWord(uint32_t(NAME_OFFSET + nameSize)) + formatZeros(28) + formatTextField(name, sizeInWholeWords);
    }

    static constexpr char ADD_SECOND_ADDRESS[] = "echo fd34::2 $(hostname) >>/etc/hosts";

    sim::TestAgent agent;
};
