// run: simhost
#include "rmapi/adapters/boards/DriverRecord.h"

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class DriverRecordTest : public AdapterTest {
protected:
    DriverRecordTest() { enumerateAdapters(); }
};

TEST_F(DriverRecordTest, OneFailureDoesNotMakeAnOldDriver)
{
    const sim::Port& port = this->port(0xE300);
    KdlDrvInfo info;
    for (const int result : {KDL_FAILED, KDL_OK}) {  // the latter without content
        sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .result = result});
        ASSERT_EQ(readDriverRecord(port->board, info), 0);
        EXPECT_EQ(info.version, KDL_DRV_INFO_FEATURES);
        EXPECT_EQ(info.features, port->features);
    }
    sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = 2, .result = KDL_FAILED});
    EXPECT_NE(readDriverRecord(port->board, info), 0);
}

TEST_F(DriverRecordTest, ThePortsNameStandsInTheOlderRecord)
{
    const sim::Port& port = this->port(0xE300);
    for (const int result : {KDL_FAILED, KDL_OK}) {
        HBA_NAME name{};
        sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .result = result});
        ASSERT_EQ(readPortWwn(port->board, name), 0);
        EXPECT_EQ(name, wwpnOf(port));
        sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = 2, .result = result});
        EXPECT_NE(readPortWwn(port->board, name), 0);
    }
}

TEST_F(DriverRecordTest, AnOldDriverTellsItsNames)
{
    const sim::Port& port = this->port(0xE300);
    for (const int newest : {2, 3}) {  // the latter does not refuse the newer record, but answers with its own
        port.changeSetting("driver-info-version", std::to_string(newest));
        KdlDrvInfo info;
        ASSERT_EQ(readDriverRecord(port->board, info), 0);
        EXPECT_EQ(info.version, newest);
        EXPECT_EQ(info.wwpn, wwpnOf(port));
        EXPECT_EQ(info.features, 0u);
        EXPECT_EQ(info.sliMode, KDL_SLI_4);
    }
}
