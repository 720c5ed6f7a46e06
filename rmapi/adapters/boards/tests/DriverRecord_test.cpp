// run: simhost
#include "rmapi/adapters/boards/DriverRecord.h"

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class DriverRecordTest : public AdapterTest {
protected:
    DriverRecordTest() { enumerateAdapters(); }
};

// In these tests, a fault with the result KDL_OK means that the driver reports success, but does not fill the record.

TEST_F(DriverRecordTest, ReadsNewRecordAgainAfterOneFailure)
{
    const sim::Port& port = this->port(0xE300);
    KdlDrvInfo info;
    for (const int result : {KDL_FAILED, KDL_OK}) {
        sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .result = result});
        ASSERT_EQ(readDriverRecord(port->board, info), KDL_OK);
        EXPECT_EQ(info.version, KDL_DRV_INFO_FEATURES);
        EXPECT_EQ(info.features, port->features);
    }

    // Two failures: neither the new nor the old record can be read.
    sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = 2, .result = KDL_FAILED});
    EXPECT_NE(readDriverRecord(port->board, info), KDL_OK);
}

TEST_F(DriverRecordTest, ReadsPortNameAgainAfterOneFailure)
{
    const sim::Port& port = this->port(0xE300);
    for (const int result : {KDL_FAILED, KDL_OK}) {
        HBA_NAME name{};
        sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .result = result});
        ASSERT_EQ(readPortWwn(port->board, name), KDL_OK);
        EXPECT_EQ(name, wwpnOf(port));
        sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = 2, .result = result});
        EXPECT_NE(readPortWwn(port->board, name), KDL_OK);
    }
}

TEST_F(DriverRecordTest, ReadsNamesFromOldDriver)
{
    // Drivers with version 2 reject the new record. Drivers with version 3 return their own record instead.
    const sim::Port& port = this->port(0xE300);
    for (const int newestVersion : {2, 3}) {
        port.changeSetting("driver-info-version", std::to_string(newestVersion));
        KdlDrvInfo info;
        ASSERT_EQ(readDriverRecord(port->board, info), KDL_OK);
        EXPECT_EQ(info.version, newestVersion);
        EXPECT_EQ(info.wwpn, wwpnOf(port));
        EXPECT_EQ(info.features, 0u);
        EXPECT_EQ(info.sliMode, KDL_SLI_4);
    }
}
