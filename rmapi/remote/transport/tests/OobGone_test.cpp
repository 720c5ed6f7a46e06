// Stations that are gone, or no longer wait for their answer.
// run: simhost --net oob-gone=10.88.0.1 --speed 50
#include <map>
#include <mutex>

#include "rmapi/remote/transport/tests/OobTest.h"
#include "simulation/testing/AdditionalHost.h"

using namespace std::chrono_literals;

static std::mutex lock;
static std::map<std::string, uint32_t> handles;  // by what came in on them

static int callback(void* payload, uint32_t length, uint32_t, uint32_t handle)
{
    std::lock_guard guard(lock);
    handles[std::string(static_cast<char*>(payload), length)] = handle;
    return 0;
}

// Waits for it.
static uint32_t handleOf(const std::string& request)
{
    for (;; std::this_thread::sleep_for(1s))
        if (std::lock_guard guard(lock); handles.contains(request))
            return handles[request];
}

static bool isOpen(uint32_t handle)
{
    RM_IP_INFO peer;
    return OOB_GetConnIpAddress(handle, &peer) == OOB_OK;
}

// Sends requests from a host of its own: one that is followed by half of the next, and one that waits for its answer.
static std::vector<std::string> stationAt(const std::string& address)
{
    const auto quoted = [](const std::string& bytes) {
        std::string text;
        for (const uint8_t byte : bytes)
            text += '\\' + std::to_string(byte >> 6) + std::to_string(byte >> 3 & 7) + std::to_string(byte & 7);
        return "'" + text + "'";
    };
    const std::string server = "/dev/tcp/10.88.0.1/" + std::to_string(TEST_PORT);
    const std::string one = makeFrame(1, "half " + address) + makeFrame(2, "half", 100);
    const std::string other = makeFrame(1, "whole " + address);
    const std::string script = "exec 3<>" + server + " 4<>" + server + "; printf " + quoted(one) + " >&3; printf " +
                               quoted(other) + " >&4; exec sleep infinity";
    return {"--net", "oob-gone=" + address, "--scenario", "none", "--", "bash", "-c", script};
}

class OobGone : public testing::Test {
protected:
    OobGone()
    {
        handles.clear();
        EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, callback), OOB_OK);
    }
    ~OobGone() override { RizOBTcpSockStopServer(); }
};

TEST_F(OobGone, StationsWithoutACable)
{
    const sim::AdditionalHost lost(stationAt("10.88.0.2")), other(stationAt("10.88.0.3"));
    const uint32_t ofLost[] = {handleOf("half 10.88.0.2"), handleOf("whole 10.88.0.2")};
    const uint32_t ofOther[] = {handleOf("half 10.88.0.3"), handleOf("whole 10.88.0.3")};

    lost.unplug();
    for (const uint32_t handle : {ofLost[1], ofOther[1]})
        EXPECT_EQ(OOB_SendMgmtResponseCommandFunc(0, "answer", 6, 1, handle), OOB_OK);
    const auto end = std::chrono::steady_clock::now() + 1h;
    while ((isOpen(ofLost[0]) || isOpen(ofLost[1])) && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(1s);
    for (int i = 0; i < 2; ++i) {
        EXPECT_FALSE(isOpen(ofLost[i])) << i;
        EXPECT_TRUE(isOpen(ofOther[i])) << i;
    }
}

// Stations wait for a minute at most.
static void expectRoomInTime(const std::string& request)
{
    const auto start = std::chrono::steady_clock::now();
    std::vector<PlainSocket> stations;
    for (int i = 0; i < OOB_MAX_SERVER_CONNECTIONS; ++i) {
        stations.push_back(connectToLocalServer());
        stations.back().write(request);
    }
    const auto hasCome = [] {
        std::lock_guard guard(lock);
        return handles.contains("next");
    };
    while (!hasCome() && std::chrono::steady_clock::now() < start + 1h) {
        stations.push_back(connectToLocalServer());
        stations.back().write(makeFrame(1, "next"));
        std::this_thread::sleep_for(1s);
    }
    EXPECT_TRUE(hasCome());
    EXPECT_GE(std::chrono::steady_clock::now() - start, 1min);
}

TEST_F(OobGone, StationsWhoseRequestsAreNeverAnswered)
{
    expectRoomInTime(makeFrame(1, "whole"));
}

TEST_F(OobGone, StationsWhoseRequestsNeverEnd)
{
    expectRoomInTime(makeFrame(1, "half", 100));
}
