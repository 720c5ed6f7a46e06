// run: simhost --net api-attributes=10.43.0.1
#include <algorithm>
#include <string>
#include <vector>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

constexpr uint32_t CAPACITY = 4096;

// An attribute block that has been read, with the status of the call.
struct Block {
    std::vector<uint8_t> bytes = std::vector<uint8_t>(CAPACITY);
    uint32_t size = CAPACITY;
    RM_STATUS status;

    Block(HBA_NAME host, HBA_NAME port, decltype(RM_GetHBAAttributes) read = RM_GetHBAAttributes)
        : status(read(host, port, reinterpret_cast<RM_AttributeBlock*>(bytes.data()), &size))
    {
    }
    std::string content() const { return {bytes.begin(), bytes.begin() + size}; }
    std::string value(uint32_t tag) const
    {
        uint16_t length = 0;
        const void* value = RM_GetAttributeValue(bytes.data(), tag, &length, nullptr);
        return {static_cast<const char*>(value), length};
    }
};

class Attributes : public AdapterTest {
protected:
    Attributes() { EXPECT_EQ(RM_InitLib(), RM_STATUS_OK); }
    ~Attributes() override { EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK); }

    // Converts the name of a local port to the name of the same port of the remote host, which has the same adapters.
    static HBA_NAME remoteNameOf(HBA_NAME port)
    {
        constexpr size_t HOST_NUMBER = 5;
        port.wwn[HOST_NUMBER] += 0x10;
        return port;
    }
    static std::string formatName(HBA_NAME port)
    {
        char text[2 * sizeof port.wwn + 1];
        for (size_t i = 0; i < sizeof port.wwn; ++i)
            snprintf(text + 2 * i, 3, "%02x", port.wwn[i]);
        return text;
    }
};

}  // namespace

TEST_F(Attributes, OfRemotePortEqualThoseThatItsHostReadsItself)
{
    const sim::Port& hotPort = port(0xF400, 1);
    const sim::TestAgent agent("api-attributes=10.43.0.2",
                               "adapterctl temperature " + std::to_string(hotPort->board) + " 110 overheated");

    for (const uint16_t deviceId : {0xF100, 0xE200, 0xF400, 0xF500, 0x0714}) {
        const HBA_NAME name = remoteNameOf(wwpnOf(port(deviceId)));
        const Block remote(agent.host(), name);
        EXPECT_EQ(remote.status, RM_STATUS_OK) << std::hex << deviceId;
        EXPECT_GT(remote.size, 300u);
        EXPECT_TRUE(remote.content() == agent.query("attributes " + formatName(name))) << std::hex << deviceId;
    }

    // An overheated adapter returns its attributes together with a failure.
    const HBA_NAME name = remoteNameOf(wwpnOf(hotPort));
    const Block remote(agent.host(), name);
    EXPECT_EQ(remote.status, RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_GT(remote.size, 4u);
    EXPECT_TRUE(remote.content() == agent.query("attributes " + formatName(name)));
}

TEST_F(Attributes, ContainSameFecRegistersForLocalAndRemotePort)
{
    const sim::TestAgent agent("api-attributes=10.43.0.2");
    const HBA_NAME name = wwpnOf(port(0xF400));
    const Block local({}, name, RM_GetPortStatistics);
    const Block remote(agent.host(), remoteNameOf(name), RM_GetPortStatistics);
    for (const uint32_t tag : {FecWideCounter, FecRegister01, FecRegister08, FecRegister09, FecRegister16}) {
        EXPECT_NE(local.value(tag), "") << tag;
        EXPECT_EQ(local.value(tag), remote.value(tag)) << tag;
    }
}
