// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include "rmapi/events/PortEvents.h"

#include <atomic>
#include <string>

#include "common/HexText.h"
#include "common/Settings.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/events/tests/PortEventsTest.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class PortEventsTest : public AdapterTest {
protected:
    PortEventsTest() { initializeLocalAdapters(); }
    ~PortEventsTest() override { sim::removeAllFaults(); }

    Registrations m_registrations;
};

TEST_F(PortEventsTest, ReportsEventsOfDriver)
{
    strcpy(DUMP_PATH_DEFAULT, "/opt/Dump");  // a variable; the texts of the events contain this path
    sim::Port& port = this->port(DIREZOV_G5);
    for (uint32_t type : {PORT_EVENT_DUMP, PORT_EVENT_TEMPERATURE, PORT_EVENT_RSCN})
        ASSERT_EQ(m_registrations.add(wwpnOf(port), type), RM_STATUS_OK);

    // The driver has created a dump. The callback must receive an event with the path of the dump. event.getRecord()
    // returns the data of the event as a PortEventRecord.
    constexpr size_t RECORD_SIZE = 144;
    sim::notifyChange(port, sim::Change::Dump);
    ReceivedEvent event = waitForEvent().value();
    EXPECT_EQ(event.port, wwpnOf(port));
    EXPECT_EQ(event.type, PORT_EVENT_DUMP);
    ASSERT_EQ(event.data.size(), RECORD_SIZE);
    EXPECT_EQ(event.getRecord().port, wwpnOf(port));
    EXPECT_EQ(event.getRecord().kind, PORT_DUMPED);
    EXPECT_STREQ(event.getRecord().text, "Driver Initiated dump has been collected at /opt/Dump");

    // The driver reports a temperature. The text of the event contains its severity.
    constexpr struct {
        uint32_t driverSeverity;
        const char* expectedText;
    } SEVERITIES[] = {
        {KDL_TEMPERATURE_CRITICAL, "CRITICAL"},
        {KDL_TEMPERATURE_WARNING, "WARNING"},
        {KDL_TEMPERATURE_NORMAL, "NORMAL"},
        {4, "Unknown"},
    };
    for (const auto& row : SEVERITIES) {
        SCOPED_TRACE(row.expectedText);
        sim::notifyChange(port, sim::Change::Temperature, row.driverSeverity);
        event = waitForEvent().value();
        EXPECT_EQ(event.type, PORT_EVENT_TEMPERATURE);
        EXPECT_EQ(event.getRecord().kind, PORT_TEMPERATURE);
        EXPECT_EQ(event.getRecord().text, std::string("A dump has been collected at /opt/Dump due to ") +
                                              row.expectedText + " temperature event");
    }

    // The fabric reports a change (an RSCN). Its first byte is 5: the last two bits are the address format (1), and the
    // bits above are the qualifier (1). The address 01:02:03 follows.
    sim::notifyChange(port, sim::Change::Targets, 0x05010203);
    event = waitForEvent().value();
    EXPECT_EQ(event.type, PORT_EVENT_RSCN);
    ASSERT_EQ(event.data.size(), sizeof(_RSCN_EVENT));
    const auto rscn = event.getRecord<_RSCN_EVENT>();
    EXPECT_EQ(rscn.domain, 1);
    EXPECT_EQ(rscn.area, 2);
    EXPECT_EQ(rscn.port, 3);
    EXPECT_EQ(rscn.addressFormat, 1);
    EXPECT_EQ(rscn.qualifier, 1u);
}

TEST(RscnPayload, ContainsOneEventForEachWord)
{
    constexpr uint32_t WORD_SIZE = 4;
    // The last two bits of an event's first byte are the address format. The bits above are the qualifier.
    const uint8_t payload[] = {
        0x61, 4, 0, 12,  // command, length of an event, total length
        0x05, 1, 2, 3,   // qualifier and address format, domain, area, port
        0x3B, 4, 5, 6,   // the same fields of the second event
        0x01, 7, 8,      // an incomplete event
    };
    constexpr _RSCN_EVENT EXPECTED[] = {
        {.domain = 1, .area = 2, .port = 3, .addressFormat = 1, .qualifier = 1},
        {.domain = 4, .area = 5, .port = 6, .addressFormat = 3, .qualifier = 14},
    };
    // Cut the payload after each of its bytes. Only complete events must be returned.
    for (uint32_t size = 0; size <= sizeof payload; ++size) {
        SCOPED_TRACE(testing::Message() << "the payload is cut after " << size << " bytes");
        const std::vector<uint8_t> cut(payload, payload + size);  // sanitizers find reads after the end of this copy
        const std::vector<_RSCN_EVENT> events = Convert_RSCN_Payload(cut.data(), size);
        const uint32_t words = size / WORD_SIZE;
        ASSERT_EQ(events.size(), words == 0 ? 0 : words - 1);
        for (size_t i = 0; i < events.size(); ++i)
            EXPECT_EQ(hexText(&events[i], sizeof events[i]), hexText(&EXPECTED[i], sizeof EXPECTED[i])) << i;
    }
}

TEST_F(PortEventsTest, RefusesInvalidRegistrations)
{
    // These registrations are invalid: a null callback, an event that only NIC ports have, an unknown event and an
    // unknown port.
    constexpr uint32_t UNKNOWN_EVENT = 7;
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};
    const HBA_NAME fc = wwpnOf(port(DIREZOV_G5));
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_DUMP, nullptr), PORT_EVENT_INVALID);
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_LINK), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(m_registrations.add(fc, UNKNOWN_EVENT), PORT_EVENT_INVALID);
    EXPECT_EQ(m_registrations.add(UNKNOWN_PORT, PORT_EVENT_RSCN), RM_STATUS_ERROR_INVALID_HANDLE);

    // FCoE ports of an older converged adapter only have RSCN events. FCoE ports of a newer converged adapter have all
    // events.
    const HBA_NAME olderConverged = wwpnOf(port(BRONDEL_FCOE));
    EXPECT_EQ(m_registrations.add(olderConverged, PORT_EVENT_DUMP), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(m_registrations.add(olderConverged, PORT_EVENT_TEMPERATURE), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(m_registrations.add(olderConverged, PORT_EVENT_RSCN), RM_STATUS_OK);
    EXPECT_EQ(m_registrations.add(wwpnOf(port(DIREZOV_FCOE)), PORT_EVENT_DUMP), RM_STATUS_OK);

    // The driver refuses the first registration. After that, each type of event can be registered once.
    sim::injectFault({.call = "KDL_RegisterForEvent", .result = KDL_FAILED});
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_DUMP), PORT_EVENT_REFUSED_BY_DRIVER);
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_DUMP), RM_STATUS_OK);
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_DUMP), PORT_EVENT_REGISTERED_ALREADY);
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_RSCN), RM_STATUS_OK);
    EXPECT_EQ(m_registrations.add(fc, PORT_EVENT_RSCN), PORT_EVENT_REGISTERED_ALREADY);
}

TEST_F(PortEventsTest, EndsRegistration)
{
    // There are two registrations. The test ends the first one, which is for changes in the fabric (RSCNs).
    sim::Port& port = this->port(DIREZOV_G5);
    ASSERT_EQ(m_registrations.add(wwpnOf(port), PORT_EVENT_RSCN), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(wwpnOf(port), PORT_EVENT_DUMP), RM_STATUS_OK);
    void* const rscnRegistration = m_registrations.handles[0];

    // The driver refuses to end the registration, and continues to report events. So the callback must
    // still receive them.
    sim::injectFault({.call = "KDL_unRegisterForEvent", .result = RM_STATUS_ERROR_LIBKDL});
    EXPECT_EQ(UnRegisterForAdapterPortEvents(rscnRegistration), RM_STATUS_ERROR_LIBKDL);
    sim::notifyChange(port, sim::Change::Targets, 1);
    EXPECT_EQ(waitForEvent().value().type, PORT_EVENT_RSCN);

    // The registration ends. The next event that the callback receives is the dump, and not the RSCN before it.
    EXPECT_EQ(UnRegisterForAdapterPortEvents(rscnRegistration), RM_STATUS_OK);
    sim::notifyChange(port, sim::Change::Targets, 2);
    sim::notifyChange(port, sim::Change::Dump);
    EXPECT_EQ(waitForEvent().value().type, PORT_EVENT_DUMP);

    // The old handle remains invalid, even if there is a new registration for the same events.
    ASSERT_EQ(m_registrations.add(wwpnOf(port), PORT_EVENT_RSCN), RM_STATUS_OK);
    EXPECT_EQ(UnRegisterForAdapterPortEvents(rscnRegistration), RM_STATUS_ERROR);
    sim::notifyChange(port, sim::Change::Targets, 3);
    EXPECT_EQ(waitForEvent().value().type, PORT_EVENT_RSCN);
}

TEST_F(PortEventsTest, CallbackCanEndItsOwnRegistration)
{
    static std::atomic<void*> handle;
    static std::atomic<RM_STATUS> status;  // the result of ending the registration
    const auto endItself = [](HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length) {
        status = UnRegisterForAdapterPortEvents(handle);
        storeReceivedEvent(port, type, data, length);
    };
    sim::Port& port = this->port(DIREZOV_G5);
    ASSERT_EQ(m_registrations.add(wwpnOf(port), PORT_EVENT_RSCN, endItself), RM_STATUS_OK);
    handle = m_registrations.handles[0];
    sim::notifyChange(port, sim::Change::Targets, 1);
    ASSERT_TRUE(waitForEvent());
    EXPECT_EQ(status, RM_STATUS_OK);
    EXPECT_EQ(UnRegisterForAdapterPortEvents(handle), RM_STATUS_ERROR) << "the registration has already ended";
}
