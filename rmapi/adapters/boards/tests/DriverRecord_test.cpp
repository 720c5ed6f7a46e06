// run: simhost
#include "rmapi/adapters/boards/DriverRecord.h"

#include "platform/testing/AdapterTest.h"
#include "platform/testing/LocalAdapters.h"

class DriverRecordTest : public AdapterTest {
protected:
    DriverRecordTest() { enumerateAdapters(); }
};

TEST_F(DriverRecordTest, OneFailureDoesNotMakeAnOldDriver)
{
    const sim::Port& port = this->port(0xE300);
    KdlDrvInfo info;
    for (const int result : {KDL_FAILED, KDL_OK}) {  // the latter without content
        sim::inject({.board = port->board, .call = "KDL_GetDrvInfo", .result = result});
        ASSERT_EQ(readDriver(port->board, info), 0);
        EXPECT_EQ(info.version, KDL_DRV_INFO_FEATURES);
        EXPECT_EQ(info.features, port->features);
    }
    sim::inject({.board = port->board, .call = "KDL_GetDrvInfo", .times = 2, .result = KDL_FAILED});
    EXPECT_NE(readDriver(port->board, info), 0);
}

TEST_F(DriverRecordTest, AnOldDriverTellsItsNames)
{
    const sim::Port& port = this->port(0xE300);
    port.changeSetting("driver-info-version", "2");
    KdlDrvInfo info;
    ASSERT_EQ(readDriver(port->board, info), 0);
    EXPECT_EQ(info.version, KDL_DRV_INFO_NAMES);
    EXPECT_EQ(info.wwpn, nameOf(port));
    EXPECT_EQ(info.features, 0u);
    EXPECT_EQ(info.sliMode, KDL_SLI_4);
}
