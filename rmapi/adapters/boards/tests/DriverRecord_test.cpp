// CTest runs this file on a simulated host.
#include "rmapi/adapters/boards/DriverRecord.h"

#include <string>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class DriverRecordTest : public AdapterTest {
protected:
    DriverRecordTest() { readAndCountAdapters(); }
};

// The two ways in which a read can fail: the driver reports a failure,
// or it reports success and does not fill the record.
constexpr int FAILURES[] = {KDL_FAILED, KDL_OK};

TEST_F(DriverRecordTest, ReadsNewRecordAgainAfterOneFailure)
{
    // The first read fails, or succeeds without filling the record. The function must read the new version of the
    // record again, because only this version contains the features.
    const sim::Port& port = this->port(DIREZOV_G6);
    KdlDrvInfo info;
    for (const int result : FAILURES) {
        SCOPED_TRACE("result " + std::to_string(result));
        sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = 1, .result = result});
        ASSERT_EQ(readDriverAndPortInfo(port->board, info), KDL_OK);
        EXPECT_EQ(info.version, KDL_DRV_INFO_FEATURES);
        EXPECT_EQ(info.features, port->features);
    }

    // The function reads the new version, then the old version, and then the new version again. Here the first two
    // reads fail, so the function gives up.
    sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = 2, .result = KDL_FAILED});
    EXPECT_NE(readDriverAndPortInfo(port->board, info), KDL_OK);
}

TEST_F(DriverRecordTest, ReadsPortNameAgainAfterOneFailure)
{
    // The first read fails: the driver reports a failure, or it reports success and does not fill the record.
    const sim::Port& port = this->port(DIREZOV_G6);
    for (const int result : FAILURES) {
        SCOPED_TRACE("result " + std::to_string(result));
        HBA_NAME name{};
        sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = 1, .result = result});
        ASSERT_EQ(readPortWwn(port->board, name), KDL_OK);
        EXPECT_EQ(name, wwpnOf(port));

        // The first two attempts fail. The function must not try a third time.
        sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = 2, .result = result});
        EXPECT_NE(readPortWwn(port->board, name), KDL_OK);
    }
}

TEST_F(DriverRecordTest, ReadsNamesFromOldDriver)
{
    // readDriverAndPortInfo() requests version 4 of the record. A driver that supports only version 2 rejects this
    // request. A driver that supports version 3 returns this version.
    const sim::Port& port = this->port(DIREZOV_G6);
    for (const int newestVersion : {2, 3}) {
        SCOPED_TRACE("version " + std::to_string(newestVersion));
        port.changeSetting("driver-info-version", std::to_string(newestVersion));
        KdlDrvInfo info;
        ASSERT_EQ(readDriverAndPortInfo(port->board, info), KDL_OK);
        EXPECT_EQ(info.version, newestVersion);
        EXPECT_EQ(info.wwpn, wwpnOf(port));
        EXPECT_EQ(info.features, 0u) << "older records do not contain the features";
        EXPECT_EQ(info.sliMode, KDL_SLI_4) << "must be found by the device id";
    }
}
