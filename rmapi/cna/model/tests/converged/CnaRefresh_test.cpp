// run: simhost --scenario converged.scn
// run: threads
#include <thread>

#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/cna/model/tests/converged/Asking.h"
#include "simulation/testing/Timing.h"

using converged::ISCSI, converged::OLDER_ADAPTER;

class Refresh : public ModelTest {
protected:
    // Versions of the firmware (read with the adapter) and of the driver (read with the function).
    struct Versions {
        std::string firmware, driver;
        bool operator==(const Versions&) const = default;
        friend void PrintTo(const Versions& versions, std::ostream* stream)
        {
            *stream << "firmware " << versions.firmware << ", driver " << versions.driver;
        }
    };

    // Changes both versions in the simulated service, and refreshes a group of attributes. Returns the versions that
    // the library reports then.
    Versions updateAndRefresh(const char* version, uint32_t group, RM_STATUS expectedStatus = RM_STATUS_OK)
    {
        service.at(OLDER_ADAPTER).set("ActiveFirmwareVersion", version);
        service.at(ISCSI).set("Driver/DriverVersion", version);
        EXPECT_EQ(RizRefreshCNAAttrs(ISCSI_FUNCTION, group), expectedStatus);
        return {readAttributeText(ISCSI_FUNCTION, FirmwareVersion), readAttributeText(ISCSI_FUNCTION, DriverVersion)};
    }

    // Sets the age of the attributes of the adapter and of the function.
    static void setAge(int seconds)
    {
        findConvergedAdapter(ISCSI_FUNCTION)->m_LastPropsTime = time(nullptr) - seconds;
        findConvergedFunction(ISCSI_FUNCTION)->m_LastRefreshTime = time(nullptr) - seconds;
    }
};

TEST_F(Refresh, ReadsAttributesAgainAfterThreeSeconds)
{
    constexpr std::chrono::milliseconds SURELY_FRESH{1900};  // ages are counted in whole seconds

    // Refresh several times within a short time.
    std::vector<Versions> versions;
    ASSERT_TRUE(canBeDoneWithin(SURELY_FRESH, [&] {
        versions = {updateAndRefresh("a", CNA_GROUP_ALL), updateAndRefresh("b", CNA_GROUP_ALL)};
        readCapability(FIRST_NIC, FEATURE_REFRESH_ATTRS);
        versions.push_back(updateAndRefresh("c", CNA_GROUP_ALL));
        versions.push_back(updateAndRefresh("d", CNA_GROUP_ALL));
        versions.push_back(updateAndRefresh("e", CNA_GROUP_DISCOVERY));
        setAge(3);
    }));
    EXPECT_EQ(versions,
              (std::vector<Versions>{
                  {"a", "a"},
                  {"a", "a"},  // too early
                  {"a", "c"},  // FEATURE_REFRESH_ATTRS requests one refresh of the function, not of the adapter
                  {"a", "c"},  // too early again
                  {"a", "e"},  // the discovery group always refreshes the function
              }));

    // After 3 seconds, each group refreshes its attributes.
    EXPECT_EQ(updateAndRefresh("f", CNA_GROUP_ADAPTER), (Versions{"f", "e"}));
    setAge(3);
    EXPECT_EQ(updateAndRefresh("g", CNA_GROUP_PHYSICAL), (Versions{"f", "g"}));

    // If the clock has been set back, the attributes are read again.
    setAge(-3600);
    EXPECT_EQ(updateAndRefresh("h", CNA_GROUP_ALL), (Versions{"h", "h"}));

    constexpr uint32_t UNKNOWN_GROUP = 3;
    setAge(3);
    EXPECT_EQ(updateAndRefresh("i", UNKNOWN_GROUP, RM_STATUS_ERROR), (Versions{"h", "h"}));
}

TEST_F(Refresh, KeepsTheOldValuesAfterAFailure)
{
    EXPECT_EQ(updateAndRefresh("a", CNA_GROUP_ALL), (Versions{"a", "a"}));
    setAge(3);

    // The adapter is busy.
    service.injectFault({.verb = "get", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(updateAndRefresh("b", CNA_GROUP_ALL, RM_STATUS_ERROR), (Versions{"a", "a"}));
    EXPECT_EQ(updateAndRefresh("b", CNA_GROUP_DISCOVERY, RM_STATUS_ERROR_HBA_BUSY), (Versions{"a", "a"}));

    // The controller is dead.
    service.removeAllFaults();
    service.at(OLDER_ADAPTER).set("ControllerStatus", "Dead");
    EXPECT_EQ(updateAndRefresh("c", CNA_GROUP_DISCOVERY, RM_STATUS_ERROR), (Versions{"a", "a"}));

    // The next refresh succeeds at once. The status of the firmware is now 2 (other), because "Ready" is written
    // differently.
    service.at(OLDER_ADAPTER).set("ControllerStatus", "Alive");
    service.at(OLDER_ADAPTER).set("FirmwareStatus", "ready");
    EXPECT_EQ(updateAndRefresh("d", CNA_GROUP_ALL), (Versions{"d", "d"}));
    EXPECT_EQ(readAttributeNumber(ISCSI_FUNCTION, FirmwareStatus), "2");
}

// Several threads read attributes while others refresh them. The readers must only see complete values.
TEST_F(Refresh, ReadersSeeOnlyCompleteValues)
{
    constexpr uint32_t FIRST_TAG = 513, LAST_TAG = 866;
    const std::string versions[] = {"1", std::string(31, '2')};
    updateAndRefresh("1", CNA_GROUP_ALL);
    service.recordRequests(false);
    CnaAdapter* adapter = findConvergedAdapter(ISCSI_FUNCTION);
    const HBA_NAME names[] = {ISCSI_FUNCTION, SECOND_NIC, THIRD_NIC, FCOE_FUNCTION};

    const auto read = [&](std::stop_token stop, HBA_NAME name) {
        for (uint32_t tag = FIRST_TAG; !stop.stop_requested(); tag = tag < LAST_TAG ? tag + 1 : FIRST_TAG) {
            char speed[255];
            readAttributeText(name, tag);
            readAttributeNumber(name, tag);
            readCapability(name, tag % FEATURE_COUNT);
            RizCNAGetPortSpeed(name, speed, tag, nullptr);
            EXPECT_EQ(RizGetWwpn(RizGetBoardNumber(&name), &name), 0);
            EXPECT_EQ(std::ranges::count(versions, readAttributeText(ISCSI_FUNCTION, DriverVersion)), 1);
            EXPECT_EQ(std::ranges::count(versions, readAttributeText(name, FirmwareVersion)), 1);
        }
    };
    const auto refresh = [&](uint32_t group) {
        for (int round = 0; round < 30; ++round) {
            if (const auto tree = service.lock()) {
                service.at(OLDER_ADAPTER).set("ActiveFirmwareVersion", versions[round % 2]);
                service.at(ISCSI).set("Driver/DriverVersion", versions[round % 2]);
            }
            if (const auto fields = lockFields(adapter))
                adapter->m_LastPropsTime = 0;
            for (const HBA_NAME& name : names)
                RizRefreshCNAAttrs(name, group);
            adapter->WriteDebug(nullptr);
        }
    };

    std::vector<std::jthread> readers, refreshers;
    for (const HBA_NAME& name : names)
        readers.emplace_back(read, name);
    for (const uint32_t group : {CNA_GROUP_ALL, CNA_GROUP_DISCOVERY, CNA_GROUP_LINK})
        refreshers.emplace_back(refresh, group);
    refreshers.clear();  // waits for these threads; the readers stop afterwards
}

TEST_F(Refresh, ASlowRefreshDoesNotBlockReaders)
{
    // One thread waits for the service.
    service.injectFault({.verb = "get", .name = "DriverName", .status = 0, .delayMs = 120'000});
    std::atomic<bool> hasEnded = false;
    std::jthread slowRefresh([&] {
        RizRefreshCNAAttrs(ISCSI_FUNCTION, CNA_GROUP_ALL);
        hasEnded = true;
    });
    while (!std::ranges::count(service.calls(), sim::Call{"get DriverName"}))
        std::this_thread::yield();

    // Meanwhile, this thread can read attributes.
    EXPECT_EQ(readAttributeText(ISCSI_FUNCTION, DriverName), "friscsi");
    EXPECT_EQ(readCapability(ISCSI_FUNCTION, FEATURE_REFRESH_ATTRS), 0u);
    EXPECT_FALSE(hasEnded);
    service.removeAllFaults();  // ends the delay
}
