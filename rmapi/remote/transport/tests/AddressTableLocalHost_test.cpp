// CTest runs this file on a simulated host.
#include <gmock/gmock.h>

#include "rmapi/remote/transport/AddressTable.h"
#include "simulation/testing/AdapterTest.h"

class LocalHostAddress : public AdapterTest {};

TEST_F(LocalHostAddress, IsRecognised)
{
    // These host names contain the IP addresses 127.0.0.1 and 127.0.0.2. IsProxyLocalhost() returns true only for
    // 127.0.0.1.
    EXPECT_TRUE(IsProxyLocalhost({{HOST_OUT_OF_BAND, 0, 0, 0, 127, 0, 0, 1}}));
    EXPECT_FALSE(IsProxyLocalhost({{HOST_OUT_OF_BAND, 0, 0, 0, 127, 0, 0, 2}}));

    // With HOST_IN_TABLE, the last four bytes are an id, and not an IP address. The address table does not contain this
    // id.
    EXPECT_FALSE(IsProxyLocalhost({{HOST_OUT_OF_BAND, HOST_IN_TABLE, 0, 0, 127, 0, 0, 1}}));
}
