// CTest runs this file on a simulated host: --net api-attributes=10.43.0.1
#include <algorithm>
#include <string>
#include <vector>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "common/HexText.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

constexpr uint32_t CAPACITY = 4096;

// Reads an attribute block of a port, and stores it with the status of the call.
struct Block {
    std::vector<uint8_t> bytes = std::vector<uint8_t>(CAPACITY);
    uint32_t size = CAPACITY;
    RM_STATUS status;

    Block(HBA_NAME host, HBA_NAME port, decltype(RM_GetHBAAttributes) read = RM_GetHBAAttributes)
        : status(read(host, port, reinterpret_cast<RM_AttributeBlock*>(bytes.data()), &size))
    {
    }
    std::string content() const { return hexText(bytes.data(), size); }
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
    // Returns the attribute block that the remote host itself reads from its port.
    static std::string readOnRemoteHost(const sim::TestAgent& agent, HBA_NAME port)
    {
        const std::string block = agent.query("attributes " + hexText(port.wwn, sizeof port.wwn));
        return hexText(block.data(), block.size());
    }
};

}  // namespace

TEST_F(Attributes, OfRemotePortAreTheSameAsOnItsHost)
{
    // Read the attributes of each remote port twice: with the library, and on the remote host itself. One adapter of
    // the remote host is too hot.
    constexpr int SECOND_PORT = 1;
    const sim::Port& hotPort = port(ZEVUDE, SECOND_PORT);
    const sim::TestAgent agent("api-attributes=10.43.0.2",
                               "adapterctl temperature " + std::to_string(hotPort->board) + " 110 overheated");
    for (const uint16_t kind : {PELLIX, DIREZOV_G5, ZEVUDE, ZEVUDE_PLUS, BRONDEL_FCOE}) {
        SCOPED_TRACE(testing::Message() << "PCI device id 0x" << std::hex << kind);
        const HBA_NAME name = remoteNameOf(wwpnOf(port(kind)));
        const Block remote(agent.host(), name);
        EXPECT_EQ(remote.status, RM_STATUS_OK);
        EXPECT_GT(remote.size, 300u) << "the block must contain many attributes";
        EXPECT_EQ(remote.content(), readOnRemoteHost(agent, name));
    }

    // An overheated adapter returns its attributes together with a failure.
    constexpr uint32_t SIZE_OF_EMPTY_BLOCK = 4;
    const HBA_NAME name = remoteNameOf(wwpnOf(hotPort));
    const Block remote(agent.host(), name);
    EXPECT_EQ(remote.status, RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_GT(remote.size, SIZE_OF_EMPTY_BLOCK);
    EXPECT_EQ(remote.content(), readOnRemoteHost(agent, name));
}

TEST_F(Attributes, ContainSameFecRegistersForLocalAndRemotePort)
{
    // The simulated adapters of both hosts have the same values in these registers.
    const sim::TestAgent agent("api-attributes=10.43.0.2");
    const HBA_NAME name = wwpnOf(port(ZEVUDE));
    const Block local({}, name, RM_GetPortStatistics);
    const Block remote(agent.host(), remoteNameOf(name), RM_GetPortStatistics);
    for (const uint32_t tag : {FecWideCounter, FecRegister01, FecRegister08, FecRegister09, FecRegister16}) {
        EXPECT_NE(local.value(tag), "") << "attribute " << tag << " must not be missing";
        EXPECT_EQ(local.value(tag), remote.value(tag)) << "attribute " << tag;
    }
}
