// run: simhost
#include <string>

#include "simulation/hbaapi/tests/HbaTest.h"

using HbaFabric = HbaTest;

TEST_F(HbaFabric, NameServerRepliesWhileLinkIsUp)
{
    constexpr int CT_REJECT = 0x8001, CT_ACCEPT = 0x8002;
    const auto responseIn = [](const uint8_t* reply) { return reply[8] << 8 | reply[9]; };

    // GSPN_ID: the name of the port with the address in the last three bytes.
    sim::Port& port = this->port(0xE300);
    const HBA_HANDLE handle = openAdapter(port);
    uint8_t request[20] = {1, 0, 0, 0, 0xFC, 2, 0, 0, 0x01, 0x18, 0, 0, 0, 0, 0, 0, 0, 0x40, 0x00, 0x00};
    uint8_t reply[1024] = {};
    ASSERT_EQ(HBA_SendCTPassThru(handle, request, sizeof request, reply, sizeof reply), HBA_STATUS_OK);
    EXPECT_EQ(responseIn(reply), CT_ACCEPT);
    EXPECT_EQ(std::string(reply + 17, reply + 17 + reply[16]), "Storage port 0");

    // No port has this address.
    request[19] = 9;
    ASSERT_EQ(HBA_SendCTPassThru(handle, request, sizeof request, reply, sizeof reply), HBA_STATUS_OK);
    EXPECT_EQ(responseIn(reply), CT_REJECT);

    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(HBA_SendCTPassThru(handle, request, sizeof request, reply, sizeof reply), HBA_STATUS_ERROR);
}
