// Fixture for the tests of jni/diagnostics. Besides this host, there is a test agent: a simulated remote host with the
// same adapters. Each test file has its own agent.
#pragma once

#include <gmock/gmock.h>

#include <thread>

#include "RmDiag.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/JavaTest.h"

class DiagnosticsTest : public LoadedJavaTest {
protected:
    // `setup` contains shell commands that the remote host executes when it starts.
    explicit DiagnosticsTest(const std::string& network, const std::string& setup = "")
        : agent(getSharedAgent(network, setup))
    {
        agent.replyNormally();
    }

    // The tested natives return BRIDGE_EXCEPTION if Java throws an exception, and BRIDGE_NO_OBJECT if an object is null
    // or of a wrong class.
    static constexpr int BRIDGE_EXCEPTION = 1002, BRIDGE_NO_OBJECT = 1003;
    // The tested natives return this code if a required attribute is missing.
    static constexpr int BRIDGE_NO_ATTRIBUTE = 1004;

    // Returns the WWPN of a port of the remote host. This host has the same ports, and their WWPNs differ in only one
    // byte.
    static HBA_NAME getRemoteWwpn(uint16_t deviceId)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(port(deviceId));
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }
    static Java createIntHolder(int value) { return createObject("GenericInt").set("value", value); }

    // ---- Requests and replies. Their payloads are texts of hexadecimal digits.

    // Returns 32-bit numbers in the form in which a payload contains them: with the highest byte first.
    static std::string formatWords(const std::vector<uint32_t>& words)
    {
        std::string digits;
        for (const uint32_t word : words) {
            const uint32_t bigEndian = __builtin_bswap32(word);
            digits += hexText(&bigEndian, sizeof bigEndian);
        }
        return digits;
    }
    // Returns a field of `size` bytes, which contains the text, followed by zeros.
    static std::string formatField(const std::string& text, size_t size)
    {
        return formatHex(text) + formatZeroBytes(size - text.size());
    }
    static std::string formatZeroBytes(size_t count) { return std::string(2 * count, '0'); }

    // Lets the remote host accept requests with this opcode, and reply with this payload. Before the payload, the reply
    // contains a word that can have any value.
    void setReply(const std::string& opcode, const std::string& payload) const
    {
        constexpr uint32_t ANY_WORD = 201;
        agent.sendOrder(formatOrderToReplyWithPayload(opcode, formatWords({ANY_WORD}) + payload));
    }
    void forgetReceivedRequests() const { agent.sendOrder("forget"); }
    // Returns the payloads of all received requests with these opcodes, without the first word.
    std::vector<std::string> getRequestPayloads(const std::vector<std::string>& opcodes) const
    {
        constexpr size_t OPCODE_OFFSET = 8, PAYLOAD_OFFSET = 108;
        std::vector<std::string> payloads;
        for (const std::string& request : agent.receivedRequests()) {
            const int opcode = loadBe<uint16_t>(request.data() + OPCODE_OFFSET);
            if (std::ranges::count(opcodes, (testing::Message() << std::hex << opcode).GetString()))
                payloads.push_back(formatHex(request.substr(PAYLOAD_OFFSET)));
        }
        return payloads;
    }

    // Waits until the condition is true. Returns false after about a minute.
    template <typename Condition>
    static bool waitUntil(Condition condition)
    {
        for (int attempt = 0; attempt < 30'000; ++attempt) {
            if (condition())
                return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        return false;
    }

    const sim::TestAgent& agent;
    const HBA_NAME host = agent.host();

private:
    static const sim::TestAgent& getSharedAgent(const std::string& network, const std::string& setup)
    {
        static const sim::TestAgent agent(network, setup);
        return agent;
    }
};
