// run: simhost
#include <string>

#include "simulation/hbaapi/tests/HbaTest.h"

using HbaFabric = HbaTest;

TEST_F(HbaFabric, TheNameServerAnswersWhileThereIsALink)
{
    sim::Port& port = this->port(0xE300);
    const HBA_HANDLE handle = openAdapter(port);
    uint8_t request[20] = {1, 0, 0, 0, 0xFC, 2, 0, 0, 0x01, 0x18, 0, 0, 0, 0, 0, 0, 0, 0x40, 0x00, 0x00};
    uint8_t reply[1024] = {};
    ASSERT_EQ(HBA_SendCTPassThru(handle, request, sizeof request, reply, sizeof reply), HBA_STATUS_OK);
    EXPECT_EQ(reply[8] << 8 | reply[9], 0x8002);
    EXPECT_EQ(std::string(reply + 17, reply + 17 + reply[16]), "Storage port 0");

    request[19] = 9;  // an address that nobody has
    ASSERT_EQ(HBA_SendCTPassThru(handle, request, sizeof request, reply, sizeof reply), HBA_STATUS_OK);
    EXPECT_EQ(reply[8] << 8 | reply[9], 0x8001);

    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(HBA_SendCTPassThru(handle, request, sizeof request, reply, sizeof reply), HBA_STATUS_ERROR);
}
