// CTest runs this file on a simulated host.
#include <string>

#include "simulation/hbaapi/tests/HbaTest.h"

using HbaFabric = HbaTest;

TEST_F(HbaFabric, NameServerRepliesWhileLinkIsUp)
{
    // The request consists of a preamble of 16 bytes, which names the service and the command, and of an address. The
    // name server returns the name of the port that has this address.
    constexpr size_t SERVICE = 4, COMMAND = 8, ADDRESS = 16;  // byte offsets
    constexpr uint16_t NAME_SERVER = 0xFC02, READ_PORT_NAME = 0x0118;
    constexpr uint32_t ADDRESS_OF_TARGET = 0x400000, UNUSED_ADDRESS = 0x400009;
    uint8_t request[20] = {1};  // begins with the revision
    storeBe(request + SERVICE, NAME_SERVER);
    storeBe(request + COMMAND, READ_PORT_NAME);

    sim::Port& port = this->port(DIREZOV_G6);
    const HBA_HANDLE handle = openAdapter(port);
    uint8_t reply[1024] = {};
    const auto sendRequest = [&](uint32_t address) {
        storeBe(request + ADDRESS, address);
        return HBA_SendCTPassThru(handle, request, sizeof request, reply, sizeof reply);
    };

    // The reply begins with a preamble, which contains the result. Then follow the length of the port's name and the
    // name.
    constexpr size_t RESULT = 8, NAME_LENGTH = 16, NAME = 17;  // byte offsets
    constexpr uint16_t REJECT = 0x8001, ACCEPT = 0x8002;
    ASSERT_EQ(sendRequest(ADDRESS_OF_TARGET), HBA_STATUS_OK);
    EXPECT_EQ(loadBe<uint16_t>(reply + RESULT), ACCEPT);
    EXPECT_EQ(std::string(reply + NAME, reply + NAME + reply[NAME_LENGTH]), "Storage port 0");

    // No port has this address. The call succeeds, but the name server rejects the request.
    ASSERT_EQ(sendRequest(UNUSED_ADDRESS), HBA_STATUS_OK);
    EXPECT_EQ(loadBe<uint16_t>(reply + RESULT), REJECT);

    // Without a link, the request does not reach the name server, and the call fails.
    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(sendRequest(UNUSED_ADDRESS), HBA_STATUS_ERROR);
}
