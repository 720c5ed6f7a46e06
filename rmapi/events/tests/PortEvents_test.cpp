// run: simhost
// run: threads
#include "rmapi/events/PortEvents.h"

#include <atomic>
#include <string>

#include "common/Settings.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/events/tests/PortEventsTest.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class PortEventsTest : public AdapterTest {
protected:
    PortEventsTest() { startLocalAdapters(); }
    ~PortEventsTest() override { sim::removeAllFaults(); }

    Registrations m_registrations;
};

TEST_F(PortEventsTest, ReportsEventsOfDriver)
{
    strcpy(DUMP_PATH_DEFAULT, "/opt/Dump");
    sim::Port& port = this->port(0xE200);
    for (uint32_t type : {PORT_EVENT_DUMP, PORT_EVENT_TEMPERATURE, PORT_EVENT_RSCN})
        ASSERT_EQ(m_registrations.add(wwpnOf(port), type), RM_STATUS_OK);

    sim::notifyChange(port, sim::Change::Dump);
    ReceivedEvent event = waitForEvent().value();
    EXPECT_EQ(event.port, wwpnOf(port));
    EXPECT_EQ(event.type, PORT_EVENT_DUMP);
    ASSERT_EQ(event.data.size(), 144U);
    EXPECT_EQ(event.as().port, wwpnOf(port));
    EXPECT_EQ(event.as().kind, PORT_DUMPED);
    EXPECT_STREQ(event.as().text, "Driver Initiated dump has been collected at /opt/Dump");

    constexpr std::pair<uint32_t, const char*> SEVERITIES[] = {{KDL_TEMPERATURE_CRITICAL, "CRITICAL"},
                                                               {KDL_TEMPERATURE_WARNING, "WARNING"},
                                                               {KDL_TEMPERATURE_NORMAL, "NORMAL"},
                                                               {4, "Unknown"}};
    for (const auto& [kind, severity] : SEVERITIES) {
        sim::notifyChange(port, sim::Change::Temperature, kind);
        event = waitForEvent().value();
        EXPECT_EQ(event.type, PORT_EVENT_TEMPERATURE);
        EXPECT_EQ(event.as().kind, PORT_TEMPERATURE);
        EXPECT_EQ(event.as().text,
                  std::string("A dump has been collected at /opt/Dump due to ") + severity + " temperature event");
    }

    sim::notifyChange(port, sim::Change::Targets, 0x05010203);
    event = waitForEvent().value();
    EXPECT_EQ(event.type, PORT_EVENT_RSCN);
    ASSERT_EQ(event.data.size(), 8U);
    const auto rscn = event.as<_RSCN_EVENT>();
    EXPECT_EQ((std::vector<uint32_t>{rscn.domain, rscn.area, rscn.port, rscn.addressFormat, rscn.qualifier}),
              (std::vector<uint32_t>{1, 2, 3, 1, 1}));
}

TEST(RscnPayload, ContainsOneEventForEachWord)
{
    const uint8_t payload[] = {0x61, 4, 0, 12, 0x05, 1, 2, 3, 0x3B, 4, 5, 6, 0x01, 7, 8};
    constexpr _RSCN_EVENT EXPECTED[] = {{1, 2, 3, 1, 1}, {4, 5, 6, 3, 14}};
    for (uint32_t size = 0; size <= sizeof payload; ++size) {
        const std::vector<uint8_t> cut(payload, payload + size);
        const std::vector<_RSCN_EVENT> events = Convert_RSCN_Payload(cut.data(), size);
        ASSERT_EQ(events.size(), size < 8 ? 0 : size / 4 - 1) << size;
        for (size_t i = 0; i < events.size(); ++i)
            EXPECT_EQ(memcmp(&events[i], &EXPECTED[i], sizeof EXPECTED[i]), 0) << size;
    }
}

TEST_F(PortEventsTest, RefusesInvalidRegistrations)
{
    const HBA_NAME fc = wwpnOf(port(0xE200));
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_DUMP, nullptr), PORT_EVENT_INVALID);
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_LINK), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(m_registrations.add(fc, 7), PORT_EVENT_INVALID);
    EXPECT_EQ(m_registrations.add({{0x10, 0, 1}}, PORT_EVENT_RSCN), RM_STATUS_ERROR_INVALID_HANDLE);
    const HBA_NAME olderConverged = wwpnOf(port(0x0714));
    EXPECT_EQ(m_registrations.add(olderConverged, PORT_EVENT_DUMP), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(m_registrations.add(olderConverged, PORT_EVENT_TEMPERATURE), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(m_registrations.add(olderConverged, PORT_EVENT_RSCN), RM_STATUS_OK);
    EXPECT_EQ(m_registrations.add(wwpnOf(port(0xE260)), PORT_EVENT_DUMP), RM_STATUS_OK);

    // The driver refuses once. After that, each type of event can be registered once.
    sim::injectFault({.call = "KDL_RegisterForEvent", .result = 1});
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_DUMP), PORT_EVENT_REFUSED_BY_DRIVER);
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_DUMP), RM_STATUS_OK);
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_DUMP), PORT_EVENT_REGISTERED_ALREADY);
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_RSCN), RM_STATUS_OK);
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_RSCN), PORT_EVENT_REGISTERED_ALREADY);
}

TEST_F(PortEventsTest, EndsRegistration)
{
    sim::Port& port = this->port(0xE200);
    ASSERT_EQ(m_registrations.add(wwpnOf(port), PORT_EVENT_RSCN), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(wwpnOf(port), PORT_EVENT_DUMP), RM_STATUS_OK);
    void* const rscn = m_registrations.handles[0];

    // The driver refuses to end the registration, and continues to report events. So the callback must still receive
    // them.
    sim::injectFault({.call = "KDL_unRegisterForEvent", .result = 12});
    EXPECT_EQ(UnRegisterForAdapterPortEvents(rscn), RM_STATUS_ERROR_LIBKDL);
    sim::notifyChange(port, sim::Change::Targets, 1);
    EXPECT_EQ(waitForEvent().value().type, PORT_EVENT_RSCN);

    EXPECT_EQ(UnRegisterForAdapterPortEvents(rscn), RM_STATUS_OK);
    sim::notifyChange(port, sim::Change::Targets, 2);
    sim::notifyChange(port, sim::Change::Dump);
    EXPECT_EQ(waitForEvent().value().type, PORT_EVENT_DUMP);

    // The old handle remains invalid, even if there is a new registration for the same events.
    ASSERT_EQ(m_registrations.add(wwpnOf(port), PORT_EVENT_RSCN), RM_STATUS_OK);
    EXPECT_EQ(UnRegisterForAdapterPortEvents(rscn), RM_STATUS_ERROR);
    sim::notifyChange(port, sim::Change::Targets, 3);
    EXPECT_EQ(waitForEvent().value().type, PORT_EVENT_RSCN);
}

TEST_F(PortEventsTest, CallbackCanEndItsOwnRegistration)
{
    static std::atomic<void*> handle;
    static std::atomic<RM_STATUS> status;
    const auto endItself = [](HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length) {
        status = UnRegisterForAdapterPortEvents(handle);
        storeReceivedEvent(port, type, data, length);
    };
    sim::Port& port = this->port(0xE200);
    ASSERT_EQ(m_registrations.add(wwpnOf(port), PORT_EVENT_RSCN, endItself), RM_STATUS_OK);
    handle = m_registrations.handles[0];
    sim::notifyChange(port, sim::Change::Targets, 1);
    ASSERT_TRUE(waitForEvent());
    EXPECT_EQ(status, 0U);
    EXPECT_EQ(UnRegisterForAdapterPortEvents(handle), RM_STATUS_ERROR);
}
