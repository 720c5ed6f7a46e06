// CTest runs this file on a simulated host: --scenario converged.scn
// ./test.sh tsan also runs this file, to find data races.
// Tests when the library reads the attributes of converged adapters again.
#include <gmock/gmock.h>

#include <thread>

#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/cna/model/tests/converged/ReadAttributes.h"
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

    // Changes both versions in the service, and refreshes a group of attributes. Returns the versions that the library
    // then reports: the old ones if it has not read the attributes again.
    Versions changeAndRefresh(const char* version, uint32_t group, RM_STATUS expectedStatus = RM_STATUS_OK)
    {
        service.at(OLDER_ADAPTER).set("ActiveFirmwareVersion", version);
        service.at(ISCSI).set("Driver/DriverVersion", version);
        EXPECT_EQ(RizRefreshCNAAttrs(ISCSI_FUNCTION, group), expectedStatus);
        return {readAttributeText(ISCSI_FUNCTION, FirmwareVersion), readAttributeText(ISCSI_FUNCTION, DriverVersion)};
    }

    // Makes the library believe that it has read the attributes this number of seconds ago.
    static void setAge(int seconds)
    {
        findConvergedAdapter(ISCSI_FUNCTION)->m_LastPropsTime = time(nullptr) - seconds;
        findConvergedFunction(ISCSI_FUNCTION)->m_LastRefreshTime = time(nullptr) - seconds;
    }
};

TEST_F(Refresh, ReadsAttributesAgainAfterThreeSeconds)
{
    // All calls inside canBeDoneWithin() must be made in less than two seconds. The library only compares whole
    // seconds, so an attribute that is slightly older than two seconds can already count as three seconds old.
    constexpr std::chrono::milliseconds SURELY_FRESH{1900};
    std::vector<Versions> versions;
    ASSERT_TRUE(canBeDoneWithin(SURELY_FRESH, [&] {
        versions = {changeAndRefresh("a", CNA_GROUP_ALL), changeAndRefresh("b", CNA_GROUP_ALL)};
        readCapability(FIRST_NIC, FEATURE_REFRESH_ATTRS);  // requests a refresh
        versions.push_back(changeAndRefresh("c", CNA_GROUP_ALL));
        versions.push_back(changeAndRefresh("d", CNA_GROUP_ALL));
        versions.push_back(changeAndRefresh("e", CNA_GROUP_DISCOVERY));
        setAge(3);
    }));

    // Each row contains the versions that the library has reported after one of the calls above: first that of the
    // firmware, and then that of the driver. The adapter is only read again after three seconds, even if a caller
    // requests a refresh. So its firmware version remains "a".
    EXPECT_EQ(versions,
              (std::vector<Versions>{
                  {"a", "a"},  // call "a": the first call reads all attributes
                  {"a", "a"},  // call "b": nothing is read, because the attributes are less than three seconds old
                  {"a", "c"},  // call "c": FEATURE_REFRESH_ATTRS has requested one refresh of the function
                  {"a", "c"},  // call "d": nothing is read
                  {"a", "e"},  // call "e": the discovery group always refreshes the function
              }));

    // The attributes are three seconds old now. The group CNA_GROUP_ADAPTER only refreshes the adapter, to which the
    // firmware version belongs. The group CNA_GROUP_PHYSICAL only refreshes the function, to which the driver version
    // belongs.
    EXPECT_EQ(changeAndRefresh("f", CNA_GROUP_ADAPTER), (Versions{"f", "e"}));
    setAge(3);
    EXPECT_EQ(changeAndRefresh("g", CNA_GROUP_PHYSICAL), (Versions{"f", "g"}));

    // Somebody has set the clock back by an hour, so the attributes seem to come from the future. The library reads
    // them again.
    setAge(-3600);
    EXPECT_EQ(changeAndRefresh("h", CNA_GROUP_ALL), (Versions{"h", "h"}));

    // An unknown group refreshes nothing.
    constexpr uint32_t UNKNOWN_GROUP = 3;
    setAge(3);
    EXPECT_EQ(changeAndRefresh("i", UNKNOWN_GROUP, RM_STATUS_ERROR), (Versions{"h", "h"}));
}

TEST_F(Refresh, KeepsTheOldValuesAfterAFailure)
{
    // changeAndRefresh("a", group) changes both versions in the service to "a", and refreshes a group of attributes. It
    // returns the versions that the library reports afterwards.
    const Versions oldVersions = {.firmware = "a", .driver = "a"};
    EXPECT_EQ(changeAndRefresh("a", CNA_GROUP_ALL), oldVersions);
    setAge(3);  // after three seconds, the next call reads the attributes again

    // The adapter is busy. Only the discovery group reports this status.
    service.injectFault({.verb = "get", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(changeAndRefresh("b", CNA_GROUP_ALL, RM_STATUS_ERROR), oldVersions);
    EXPECT_EQ(changeAndRefresh("b", CNA_GROUP_DISCOVERY, RM_STATUS_ERROR_HBA_BUSY), oldVersions);

    // A dead controller cannot be refreshed.
    service.removeAllFaults();
    service.at(OLDER_ADAPTER).set("ControllerStatus", "Dead");
    EXPECT_EQ(changeAndRefresh("c", CNA_GROUP_DISCOVERY, RM_STATUS_ERROR), oldVersions);

    // The failed calls do not count as a refresh, so the next call reads the attributes at once. The status of the
    // firmware is 2 (other), because "Ready" must have a capital letter.
    service.at(OLDER_ADAPTER).set("ControllerStatus", "Alive");
    service.at(OLDER_ADAPTER).set("FirmwareStatus", "ready");
    EXPECT_EQ(changeAndRefresh("d", CNA_GROUP_ALL), (Versions{"d", "d"}));
    EXPECT_EQ(readAttributeNumber(ISCSI_FUNCTION, FirmwareStatus), "2");
}

TEST_F(Refresh, ReadersSeeOnlyCompleteValues)
{
    // Four threads read attributes, while three other threads change and refresh the versions. The versions alternate
    // between a short and a long text. A reader must never see a part of a text.
    constexpr uint32_t FIRST_TAG = 513, LAST_TAG = 866;  // the attributes that the threads read
    const std::string versions[] = {"1", std::string(31, '2')};
    changeAndRefresh("1", CNA_GROUP_ALL);
    service.setRequestRecording(false);  // the recorded requests would need much memory
    CnaAdapter* adapter = findConvergedAdapter(ISCSI_FUNCTION);
    const HBA_NAME names[] = {ISCSI_FUNCTION, SECOND_NIC, THIRD_NIC, FCOE_FUNCTION};

    // Reads all values of a function until the thread must stop. Most values are not checked: the thread sanitizer
    // reports reads without a lock.
    const auto read = [&](std::stop_token stop, HBA_NAME name) {
        for (uint32_t tag = FIRST_TAG; !stop.stop_requested(); tag = tag < LAST_TAG ? tag + 1 : FIRST_TAG) {
            char speed[255];
            readAttributeText(name, tag);
            readAttributeNumber(name, tag);
            readCapability(name, tag % FEATURE_COUNT);
            RizCNAGetPortSpeed(name, speed, /* kind of speed */ tag, nullptr);
            EXPECT_EQ(RizGetWwpn(RizGetBoardNumber(&name), &name), 0);
            EXPECT_THAT(versions, testing::Contains(readAttributeText(ISCSI_FUNCTION, DriverVersion)));
            EXPECT_THAT(versions, testing::Contains(readAttributeText(name, FirmwareVersion)));
        }
    };
    const auto changeAndRefreshAll = [&](uint32_t group) {
        for (int round = 0; round < 30; ++round) {
            {
                const auto serviceLock = service.lock();
                service.at(OLDER_ADAPTER).set("ActiveFirmwareVersion", versions[round % 2]);
                service.at(ISCSI).set("Driver/DriverVersion", versions[round % 2]);
            }
            {
                const auto adapterLock = lockFields(adapter);
                adapter->m_LastPropsTime = 0;  // so the attributes are old enough for a refresh
            }
            for (const HBA_NAME& name : names)
                RizRefreshCNAAttrs(name, group);
            adapter->WriteDebug(nullptr);  // reads all values of the adapter
        }
    };

    std::vector<std::jthread> readers, refreshers;
    for (const HBA_NAME& name : names)
        readers.emplace_back(read, name);
    for (const uint32_t group : {CNA_GROUP_ALL, CNA_GROUP_DISCOVERY, CNA_GROUP_LINK})
        refreshers.emplace_back(changeAndRefreshAll, group);
    refreshers.clear();  // waits for these threads; the readers stop afterwards
}

TEST_F(Refresh, ASlowRefreshDoesNotBlockReaders)
{
    // A second thread refreshes the attributes. The service only replies after two minutes. Wait until it has received
    // the request.
    service.injectFault({.verb = "get", .name = "DriverName", .status = MAL_SUCCESS, .delayMs = 120'000});
    std::atomic<bool> hasEnded = false;
    std::jthread slowRefresh([&] {
        RizRefreshCNAAttrs(ISCSI_FUNCTION, CNA_GROUP_ALL);
        hasEnded = true;
    });
    while (!std::ranges::count(service.calls(), sim::Call{"get DriverName"}))
        std::this_thread::yield();

    // While the other thread waits for the service, this thread can read attributes. It can also request another
    // refresh, by reading the capability FEATURE_REFRESH_ATTRS, whose value is always 0.
    EXPECT_EQ(readAttributeText(ISCSI_FUNCTION, DriverName), "friscsi");
    EXPECT_EQ(readCapability(ISCSI_FUNCTION, FEATURE_REFRESH_ATTRS), 0u);
    EXPECT_FALSE(hasEnded);
    service.removeAllFaults();  // ends the delay
}
