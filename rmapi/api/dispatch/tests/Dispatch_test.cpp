// run: simhost --net api-dispatch=10.44.0.1 --speed 20
#include "rmapi/api/dispatch/Dispatch.h"

#include <chrono>

#include "RmHost.h"
#include "RmPortControl.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestAgent.h"

namespace {

enum Layer : RM_STATUS { LOCAL = 1001, REMOTE, CIM };

constexpr HBA_NAME THIS_HOST = {};
constexpr HBA_NAME OTHER_HOST = {{HOST_OUT_OF_BAND, 0, 0, 0, 10, 0, 0, 1}};
constexpr HBA_NAME CIM_HOST = {{HOST_CIM, 0, 0, 0, 10, 0, 0, 1}};
constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

class Dispatch : public StartedAdapterTest {
protected:
    Dispatch() { OOB_RizOBTcpSockInit(); }
    ~Dispatch() override { OOB_RizOBTcpSockUninit(); }
};

}  // namespace

TEST_F(Dispatch, GoesByThePortAndNotByTheHost)
{
    const HBA_NAME known = wwpnOf(port(0xE200));
    const struct {
        HBA_NAME host, port;
        Layer standard, withoutCim, byHost;
    } rows[] = {
        {THIS_HOST, known, LOCAL, LOCAL, LOCAL},
        {OTHER_HOST, known, LOCAL, LOCAL, REMOTE},
        {CIM_HOST, known, CIM, LOCAL, CIM},
        {THIS_HOST, UNKNOWN_PORT, REMOTE, REMOTE, LOCAL},
        {OTHER_HOST, UNKNOWN_PORT, REMOTE, REMOTE, REMOTE},
        {CIM_HOST, UNKNOWN_PORT, CIM, REMOTE, CIM},
    };
    for (const auto& row : rows) {
        const auto remote = [] { return RM_STATUS(REMOTE); };
        EXPECT_EQ(dispatch(row.host, row.port, LOCAL, remote, CIM), row.standard);
        EXPECT_EQ(dispatch(row.port, LOCAL, remote), row.withoutCim);
        EXPECT_EQ(dispatchByHost(row.host, LOCAL, remote, CIM), row.byHost);
    }
    EXPECT_EQ(RM_QueryHBA(OTHER_HOST, known), 0u);
    EXPECT_EQ(RM_QueryHBA(THIS_HOST, UNKNOWN_PORT), 2u);
}

TEST_F(Dispatch, TellsWhichStatusesMeanARestart)
{
    for (const RM_STATUS status : {252u, 254u, 302u, 0xFFE900FCu})
        EXPECT_TRUE(canMeanRestart(status)) << status;
    for (const RM_STATUS status : {0u, 1u, 253u, 301u, 303u})
        EXPECT_FALSE(canMeanRestart(status)) << status;
}

TEST_F(Dispatch, WaitsForAnAdapterByTheClock)
{
    const sim::TestAgent agent("api-dispatch=10.44.0.2", "", "none");
    agent.sendOrder("silent 151");
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(waitForAdapter(agent.host(), UNKNOWN_PORT, 90), 302u);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(85));
    EXPECT_LE(agent.receivedRequests().size(), 3u) << "a question takes 30 s";

    agent.sendOrder("times 151 1");
    EXPECT_EQ(waitForAdapter(agent.host(), UNKNOWN_PORT, 90), 0u);
}
