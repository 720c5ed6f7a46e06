// CTest runs this file on a simulated host: --net api-dispatch=10.44.0.1 --clock-speed 20
#include "rmapi/api/dispatch/Dispatch.h"

#include <chrono>

#include "RmHost.h"
#include "RmPortControl.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

// The tests pass these status codes to the dispatch functions, in place of functions for local ports, remote ports and
// CIM hosts. So the result shows which of them was chosen.
enum Layer : RM_STATUS { LOCAL = 1001, REMOTE, CIM };

constexpr HBA_NAME LOCAL_HOST = {};
constexpr HBA_NAME REMOTE_HOST = {{HOST_OUT_OF_BAND, 0, 0, 0, 10, 0, 0, 1}};
constexpr HBA_NAME CIM_HOST = {{HOST_CIM, 0, 0, 0, 10, 0, 0, 1}};
constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

class Dispatch : public StartedAdapterTest {
protected:
    Dispatch() { OOB_RizOBTcpSockInit(); }
    ~Dispatch() override { OOB_RizOBTcpSockUninit(); }
};

}  // namespace

TEST_F(Dispatch, ChoosesImplementationByPortUnlessHostIsCimHost)
{
    const HBA_NAME localPort = wwpnOf(port(DIREZOV_G5));
    const struct {
        const char* title;
        HBA_NAME host, port;
        Layer byHostAndPort, byPort, byHost;  // the layer that must be chosen for these arguments
    } rows[] = {
        {"local host, local port", LOCAL_HOST, localPort, LOCAL, LOCAL, LOCAL},
        {"remote host, local port", REMOTE_HOST, localPort, LOCAL, LOCAL, REMOTE},
        {"CIM host, local port", CIM_HOST, localPort, CIM, LOCAL, CIM},
        {"local host, unknown port", LOCAL_HOST, UNKNOWN_PORT, REMOTE, REMOTE, LOCAL},
        {"remote host, unknown port", REMOTE_HOST, UNKNOWN_PORT, REMOTE, REMOTE, REMOTE},
        {"CIM host, unknown port", CIM_HOST, UNKNOWN_PORT, CIM, REMOTE, CIM},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        // dispatchByPort() accepts status codes and functions. So pass LOCAL and CIM as status codes, and REMOTE as the
        // result of a function.
        const auto remote = [] { return RM_STATUS(REMOTE); };
        EXPECT_EQ(dispatchByPort(row.host, row.port, LOCAL, remote, CIM), row.byHostAndPort);
        EXPECT_EQ(dispatchByPort(row.port, LOCAL, remote), row.byPort);
        EXPECT_EQ(dispatchByHost(row.host, LOCAL, remote, CIM), row.byHost);
    }

    // The public function RM_QueryHBA() also chooses its implementation by the port.
    EXPECT_EQ(RM_QueryHBA(REMOTE_HOST, localPort), RM_STATUS_OK);
    EXPECT_EQ(RM_QueryHBA(LOCAL_HOST, UNKNOWN_PORT), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(Dispatch, RecognizesStatusCodesThatCanMeanLostReply)
{
    // After the codes in the first list, the agent may have carried out the request nevertheless. After a download, the
    // upper 16 bits can say when the new firmware becomes active.
    constexpr RM_STATUS WITH_ACTIVATION = 0xFFE90000 | RM_STATUS_ERROR_RESOURCES;
    for (const RM_STATUS status :
         {RM_STATUS_ERROR_RESOURCES, RM_STATUS_ERROR_RESPONSE_TIMEOUT, RM_STATUS_ERROR_OOB_TIMEOUT, WITH_ACTIVATION})
        EXPECT_TRUE(canMeanLostReply(status)) << "status " << status;
    for (const RM_STATUS status : {RM_STATUS_OK, RM_STATUS_ERROR, RM_STATUS_ERROR_LINK_UNAVAILABLE,
                                   RM_STATUS_ERROR_HOST_UNREACHABLE, RM_STATUS_ERROR_HOST_NOT_RESPONDING})
        EXPECT_FALSE(canMeanLostReply(status)) << "status " << status;
}

TEST_F(Dispatch, StopsWaitingForAdapterAfterTimeLimit)
{
    // The agent does not reply. Each query waits 30 seconds, so at most three queries fit into the time limit. Shortly
    // before the limit, no further query begins.
    constexpr int TIME_LIMIT = 90, MAX_TIME_LEFT = 5;  // seconds
    const sim::TestAgent agent("api-dispatch=10.44.0.2", "", "none");
    agent.carryOutWithoutReply(opcodes::QUERY_PORT);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(waitForAdapter(agent.host(), UNKNOWN_PORT, TIME_LIMIT), RM_STATUS_ERROR_OOB_TIMEOUT);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(TIME_LIMIT - MAX_TIME_LEFT));
    EXPECT_LE(agent.receivedRequests().size(), 3u) << "each query must wait 30 s for its reply";

    // The agent ignores one more query, and replies to the next one. It does not know the port, but any reply ends the
    // waiting.
    agent.sendOrder(std::string("times ") + opcodes::QUERY_PORT + " 1");
    EXPECT_EQ(waitForAdapter(agent.host(), UNKNOWN_PORT, TIME_LIMIT), RM_STATUS_OK);
}

TEST_F(Dispatch, StopsWaitingForAdapterWhenLibraryHasStopped)
{
    OOB_RizOBTcpSockUninit();
    constexpr int TIME_LIMIT = 90;  // seconds
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(waitForAdapter(REMOTE_HOST, UNKNOWN_PORT, TIME_LIMIT), RM_STATUS(OOB_NOT_RUNNING));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(TIME_LIMIT / 2));

    // Now the library is started again directly after the first query. So the function continues to wait.
    const sim::TestAgent agent("api-dispatch=10.44.0.2", "", "none");
    EXPECT_EQ(runWithLogThatStartsLibrary([&] { return waitForAdapter(agent.host(), UNKNOWN_PORT, TIME_LIMIT); }),
              RM_STATUS_OK);
}
