// CTest runs this file with: simhost
// ./test.sh tsan runs this file, too.
#include <thread>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Events = AdapterTest;
using sim::Change;

TEST_F(Events, ReachOtherProcesses)
{
    sim::EventReader reader;
    sim::Port& port = this->port(DIREZOV_G5);

    // The second call changes nothing, so it does not cause an event.
    constexpr int WARNING_CELSIUS = 95;
    constexpr bool IS_OVERHEATED = false;
    ASSERT_TRUE(runInOtherProcess([&] {
        sim::setLink(port, sim::LinkState::Unplugged);
        sim::setLink(port, sim::LinkState::Unplugged);
        sim::setTemperature(port, WARNING_CELSIUS, IS_OVERHEATED);
        return true;
    }));

    sim::Event event;
    ASSERT_TRUE(reader.wait(event));
    EXPECT_EQ(event.portIndex, port.index());
    EXPECT_EQ(event.change, Change::Link);
    EXPECT_EQ(event.value, static_cast<uint32_t>(sim::LinkState::Unplugged));

    ASSERT_TRUE(reader.wait(event));
    EXPECT_EQ(event.change, Change::Temperature);
    EXPECT_EQ(event.value, static_cast<uint32_t>(sim::TemperatureEvent::Warning));
    EXPECT_FALSE(reader.next(event)) << "there must not be another event";
}

TEST_F(Events, ReachAWaitingReaderUntilItIsStopped)
{
    // A thread waits for events, and replies to the event "Dump" with the event "Names". So this test knows when the
    // thread has received the event.
    sim::EventReader reader;
    sim::Event event{};
    int eventCount = 0;
    std::thread thread([&] {
        while (reader.wait(event)) {
            ++eventCount;
            if (event.change == Change::Dump)
                sim::notifyChange(port(DIREZOV_G6), Change::Names);
        }
    });
    sim::EventReader replyReader;
    sim::notifyChange(port(DIREZOV_G5), Change::Dump);
    sim::Event reply{};
    while (reply.change != Change::Names)
        ASSERT_TRUE(replyReader.wait(reply));

    // stop() ends the thread and all later waits.
    reader.stop();
    thread.join();
    EXPECT_GE(eventCount, 1);
    EXPECT_FALSE(reader.wait(event));
}

TEST_F(Events, SlowReadersMissTheOldestEvents)
{
    constexpr uint32_t SENT_EVENTS = 3000, GUARANTEED_EVENTS = 1000;
    sim::EventReader reader;
    for (uint32_t i = 0; i < SENT_EVENTS; ++i)
        sim::notifyChange(port(DIREZOV_G5), Change::Targets, i);

    // The reader gets the newest events, without a gap.
    sim::Event event;
    ASSERT_TRUE(reader.wait(event));
    uint32_t count = 1;
    for (uint32_t previousValue = event.value; reader.next(event); previousValue = event.value) {
        ASSERT_EQ(event.value, previousValue + 1);
        ++count;
    }
    EXPECT_EQ(event.value, SENT_EVENTS - 1);
    EXPECT_GE(count, GUARANTEED_EVENTS);
}
