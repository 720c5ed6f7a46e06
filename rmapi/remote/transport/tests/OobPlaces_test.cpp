// Who keeps his place at an agent, and who gives it away.
// run: simhost
// run: threads
#include <map>
#include <mutex>

#include "rmapi/remote/transport/tests/OobTest.h"

using namespace std::chrono_literals;

namespace {

struct Request {
    uint32_t tag, handle;
};

std::mutex lock;
std::map<std::string, int> runs;  // of each request
std::vector<Request> unanswered;

int runsOf(const std::string& request)
{
    std::lock_guard guard(lock);
    return runs[request];
}

int answer(const Request& request, const std::string& text)
{
    return OOB_SendMgmtResponseCommandFunc(0, text.data(), uint32_t(text.size()), request.tag, request.handle);
}

// Answers at once, or later.
int callback(void* payload, uint32_t length, uint32_t tag, uint32_t handle)
{
    const std::string text(static_cast<char*>(payload), length);
    std::unique_lock guard(lock);
    ++runs[text];
    if (text == "later") {
        unanswered.push_back({tag, handle});
        return 0;
    }
    guard.unlock();
    return answer({tag, handle}, text);
}

class OobPlaces : public testing::Test {
protected:
    OobPlaces()
    {
        runs.clear();
        unanswered.clear();
        EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, callback), OOB_OK);
    }
    ~OobPlaces() override { RizOBTcpSockStopServer(); }

    static void ask(const PlainSocket& station, const std::string& text)
    {
        station.write(makeFrame(1, text));
        EXPECT_EQ(station.readFrame(), makeFrame(1, text));
    }

    // It is answered when the test wants.
    static void askForLater(const PlainSocket& station)
    {
        const int before = runsOf("later");
        station.write(makeFrame(1, "later"));
        while (runsOf("later") == before)
            std::this_thread::sleep_for(1ms);
    }

    // Knocks until there is a place for it, which may take as long as stations must have been at rest.
    static PlainSocket getIn(const std::string& text)
    {
        for (int i = 0; i < 6000; ++i) {
            PlainSocket station = connectToLocalServer();
            station.write(makeFrame(1, text));
            if (station.readFrame() == makeFrame(1, text))
                return station;
            std::this_thread::sleep_for(10ms);
        }
        ADD_FAILURE() << "no place became free";
        return connectToLocalServer();
    }

    std::vector<PlainSocket> stations;
};

TEST_F(OobPlaces, StationsAtRestMakeRoomAndThoseAtWorkDoNot)
{
    for (int i = 0; i < OOB_MAX_SERVER_CONNECTIONS; ++i)
        stations.push_back(connectToLocalServer());
    askForLater(stations[0]);
    stations[1].write(makeFrame(1, "half", 8));
    for (int i = 2; i < OOB_MAX_SERVER_CONNECTIONS; ++i)
        ask(stations[i], "there?");

    for (int i = 0; i < 40; ++i)
        stations.push_back(getIn("now?"));
    EXPECT_EQ(answer(unanswered.at(0), "at last"), OOB_OK);
    EXPECT_EQ(stations[0].readFrame(), makeFrame(1, "at last"));
    stations[1].write("time");
    EXPECT_EQ(stations[1].readFrame(), makeFrame(1, "halftime"));
}

TEST_F(OobPlaces, ThirtyAtWork)
{
    for (int i = 0; i < OOB_MAX_SERVER_CONNECTIONS; ++i) {
        stations.push_back(connectToLocalServer());
        askForLater(stations.back());
    }
    std::this_thread::sleep_for(1s);
    EXPECT_TRUE(connectToLocalServer().waitUntilClosed());

    stations.pop_back();
    getIn("now?");
    for (const Request& request : unanswered)
        answer(request, "done");
    for (const PlainSocket& station : stations)
        EXPECT_EQ(station.readFrame(), makeFrame(1, "done"));
}

// The request is on its way when the place is taken: an end, and no reset, tells the station to send it again.
TEST_F(OobPlaces, ARequestThatComesTooLateIsNotCarriedOut)
{
    for (int i = 0; i < OOB_MAX_SERVER_CONNECTIONS; ++i) {
        stations.push_back(connectToLocalServer());
        ask(stations.back(), i == 0 ? "first" : "there?");
    }
    getIn("now?");
    EXPECT_TRUE(stations[0].write(makeFrame(2, "mine")));
    char byte;
    EXPECT_EQ(recv(stations[0].fd(), &byte, 1, 0), 0);
    getIn("mine");
    EXPECT_EQ(runsOf("mine"), 1);
}

// A station with a connection to the agent, or none at first.
class Station {
public:
    ~Station() { RizOBTcpSockCloseRemoteHost(m_handle); }

    void askUntilAnswered(const std::string& text)
    {
        while (!ask(text)) {
            EXPECT_TRUE(!m_hasPlace || m_status == OOB_CONNECTION_LOST) << m_status;
            m_hasPlace = false;
            RizOBTcpSockCloseRemoteHost(m_handle);
            while (RizOBTcpSockOpenRemoteHost(&m_handle, 0, localHost()) != OOB_OK)
                std::this_thread::sleep_for(10ms);  // perhaps the others are all at work
        }
        m_hasPlace = true;
    }

private:
    bool ask(const std::string& text)
    {
        Exchange exchange(m_handle, text, 100, 60);
        m_status = exchange.sendStatus == OOB_QUEUED ? exchange.wait() : exchange.sendStatus;
        return m_status == OOB_OK && exchange.reply() == text;
    }

    uint32_t m_handle = 0;
    bool m_hasPlace = false;
    int m_status = OOB_OK;
};

// Each sends its next request at about the time at which its place is the next to be taken.
TEST_F(OobPlaces, MoreStationsThanPlaces)
{
    constexpr int STATIONS = OOB_MAX_SERVER_CONNECTIONS + 10, ROUNDS = 4;
    ASSERT_EQ(RizOBTcpSockInit(), OOB_OK);
    std::vector<std::jthread> threads;
    for (int i = 0; i < STATIONS; ++i)
        threads.emplace_back([i] {
            Station station;
            for (int round = 0; round < ROUNDS; ++round) {
                station.askUntilAnswered(std::to_string(i) + "/" + std::to_string(round));
                std::this_thread::sleep_for(1s);
            }
        });
    threads.clear();
    std::lock_guard guard(lock);
    EXPECT_EQ(runs.size(), size_t(STATIONS * ROUNDS));
    for (const auto& [text, count] : runs)
        EXPECT_EQ(count, 1) << text;
    RizOBTcpSockUninit();
}

}  // namespace
