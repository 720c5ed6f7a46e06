// run: simhost --net api-attributes=10.43.0.1
#include <algorithm>
#include <string>
#include <vector>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

constexpr uint32_t ROOM = 4096;

struct Block {
    std::vector<uint8_t> bytes = std::vector<uint8_t>(ROOM);
    uint32_t size = ROOM;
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
    Attributes() { EXPECT_EQ(RM_InitLib(), 0u); }
    ~Attributes() override { EXPECT_EQ(RM_ExitLib(), 0u); }

    // The second host has the same adapters under names of its own.
    static HBA_NAME onSecondHost(HBA_NAME port)
    {
        port.wwn[5] += 0x10;
        return port;
    }
    static std::string textOf(HBA_NAME port)
    {
        char text[17];
        for (int i = 0; i < 8; ++i)
            snprintf(text + 2 * i, 3, "%02x", port.wwn[i]);
        return text;
    }
};

}  // namespace

TEST_F(Attributes, AreTheSameFromAnotherHostAsThere)
{
    const sim::Port& hot = port(0xF400, 1);
    const sim::TestAgent agent("api-attributes=10.43.0.2",
                               "adapterctl temperature " + std::to_string(hot->board) + " 110 overheated");

    for (const uint16_t kind : {0xF100, 0xE200, 0xF400, 0xF500, 0x0714}) {
        const HBA_NAME name = onSecondHost(wwpnOf(port(kind)));
        const Block remote(agent.host(), name);
        EXPECT_EQ(remote.status, 0u) << std::hex << kind;
        EXPECT_GT(remote.size, 300u);
        EXPECT_TRUE(remote.content() == agent.query("attributes " + textOf(name))) << std::hex << kind;
    }

    const HBA_NAME name = onSecondHost(wwpnOf(hot));
    const Block remote(agent.host(), name);
    EXPECT_EQ(remote.status, 231u);
    EXPECT_GT(remote.size, 4u);
    EXPECT_TRUE(remote.content() == agent.query("attributes " + textOf(name)));
}

TEST_F(Attributes, HaveTheSameFecRegistersOnBothHosts)
{
    const sim::TestAgent agent("api-attributes=10.43.0.2");
    const HBA_NAME name = wwpnOf(port(0xF400));
    const Block here({}, name, RM_GetPortStatistics), there(agent.host(), onSecondHost(name), RM_GetPortStatistics);
    for (const uint32_t tag : {FecWideCounter, FecRegister01, FecRegister08, FecRegister09, FecRegister16}) {
        EXPECT_NE(here.value(tag), "") << tag;
        EXPECT_EQ(here.value(tag), there.value(tag)) << tag;
    }
}
