// run: simhost
// run: threads
#include <thread>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Events = AdapterTest;
using sim::Change;

TEST_F(Events, ReachOtherProcesses)
{
    sim::EventReader reader;
    sim::Port& port = this->port(0xE200);
    ASSERT_TRUE(runInOtherProcess([&] {
        sim::setLink(port, sim::LinkState::Unplugged);
        sim::setLink(port, sim::LinkState::Unplugged);  // nothing new
        sim::setTemperature(port, 95, false);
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
    EXPECT_FALSE(reader.next(event));
}

TEST_F(Events, SleepingReaderIsWokenAndStopped)
{
    sim::EventReader reader;
    sim::Event event{};
    int seen = 0;
    std::thread thread([&] {
        while (reader.wait(event)) {
            ++seen;
            if (event.change == Change::Dump)
                sim::notifyChange(port(0xE300), Change::Names);
        }
    });
    sim::EventReader answers;
    sim::notifyChange(port(0xE200), Change::Dump);
    sim::Event answer{};
    while (answer.change != Change::Names)
        ASSERT_TRUE(answers.wait(answer));
    reader.stop();
    thread.join();
    EXPECT_GE(seen, 1);
    EXPECT_FALSE(reader.wait(event));
}

TEST_F(Events, SlowReaderMissesTheOldest)
{
    sim::EventReader reader;
    for (uint32_t i = 0; i < 3000; ++i)
        sim::notifyChange(port(0xE200), Change::Targets, i);
    sim::Event event;
    ASSERT_TRUE(reader.wait(event));
    uint32_t count = 1;
    for (uint32_t next = event.value + 1; reader.next(event); ++next, ++count)
        ASSERT_EQ(event.value, next);
    EXPECT_EQ(event.value, 2999u);
    EXPECT_GE(count, 1000u);
}
