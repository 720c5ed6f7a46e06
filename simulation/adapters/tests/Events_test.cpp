// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <thread>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Events = AdapterTest;
using sim::Change;

TEST_F(Events, ReachOtherProcesses)
{
    // Another process unplugs the cable of a port, and then heats the adapter. The second call of setLink() changes
    // nothing, so it does not cause an event.
    sim::EventReader reader;
    sim::Port& port = this->port(DIREZOV_G5);
    constexpr int WARNING_CELSIUS = 95;  // the adapter reports a warning from 90 degrees on
    constexpr bool IS_OVERHEATED = false;
    ASSERT_TRUE(runInOtherProcess([&] {
        sim::setLink(port, sim::LinkState::Unplugged);
        sim::setLink(port, sim::LinkState::Unplugged);
        sim::setTemperature(port, WARNING_CELSIUS, IS_OVERHEATED);
        return true;
    }));

    // This process receives two events: one for the link, and one for the temperature.
    sim::Event event;
    ASSERT_TRUE(reader.wait(event));
    EXPECT_EQ(event.portIndex, port.index());
    EXPECT_EQ(event.change, Change::Link);
    EXPECT_EQ(event.value, static_cast<uint32_t>(sim::LinkState::Unplugged));

    ASSERT_TRUE(reader.wait(event));
    EXPECT_EQ(event.change, Change::Temperature);
    EXPECT_EQ(event.value, static_cast<uint32_t>(sim::TemperatureEvent::Warning));
    EXPECT_FALSE(reader.next(event)) << "there must not be a third event";
}

TEST_F(Events, ReachAWaitingReaderUntilItIsStopped)
{
    // A thread waits for events. When it receives the event "Dump", it causes the event "Names" as a reply.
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

    // The test causes the event "Dump", and waits for the reply. The reply shows that the thread was woken.
    sim::EventReader replyReader;
    sim::notifyChange(port(DIREZOV_G5), Change::Dump);
    sim::Event reply{};
    while (reply.change != Change::Names)
        ASSERT_TRUE(replyReader.wait(reply));

    // stop() ends the wait of the thread. After that, wait() returns false at once.
    reader.stop();
    thread.join();
    EXPECT_GE(eventCount, 1);
    EXPECT_FALSE(reader.wait(event));
}

TEST_F(Events, SlowReadersMissTheOldestEvents)
{
    // More events are sent than the host can keep. The reader does not read any of them in this time. The value of each
    // event is its number.
    constexpr uint32_t SENT_EVENTS = 3000, GUARANTEED_EVENTS = 1000;
    sim::EventReader reader;
    for (uint32_t i = 0; i < SENT_EVENTS; ++i)
        sim::notifyChange(port(DIREZOV_G5), Change::Targets, i);

    // The reader receives only the newest events. No event is missing between them.
    sim::Event event;
    ASSERT_TRUE(reader.wait(event));
    uint32_t receivedCount = 1;
    uint32_t previousValue = event.value;
    while (reader.next(event)) {
        ASSERT_EQ(event.value, previousValue + 1);
        previousValue = event.value;
        ++receivedCount;
    }
    EXPECT_EQ(event.value, SENT_EVENTS - 1) << "the reader must receive the last event";
    EXPECT_GE(receivedCount, GUARANTEED_EVENTS);
}
