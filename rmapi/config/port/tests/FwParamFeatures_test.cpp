// CTest runs this file on a simulated host: --clock-speed 20
#include "rmapi/config/port/FwParamFeatures.h"

#include <thread>
#include <vector>

#include "common/Bytes.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/config/port/FwParams.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr int WRITE_OBJECT = 0x1AC;              // a command to the adapter
constexpr char PORT_CONFIG[] = "/cfg/port.cfg";  // the object with the congestion parameters

// Offsets in the object PORT_CONFIG
enum : size_t {
    MODE = 5,
    DETECTION_METHOD = 6,
    DRIVER_RESPONSE = 7,
    ACR = 8,
    BURST_SIZE = 9,
    BANDWIDTH_MAX = 10,
    BANDWIDTH_MIN = 11,
    ACR_SCALAR = 12,
    ACR_BURST_SIZE = 13,
    ACR_BANDWIDTH = 14,
    BYTE_15 = 15,  // its meaning is unknown
};

using Bytes = std::vector<uint8_t>;

class FwParamFeatures : public StartedAdapterTest {
protected:
    // Returns how often a command was sent to the port since sim::resetCallCounts().
    static uint32_t countCommands(const sim::Port& port, int command)
    {
        constexpr char BY_ANY_FUNCTION[] = "";  // of the driver library
        return sim::callCount(port->board, BY_ANY_FUNCTION, command);
    }

    RM_STATUS setCongestionParam(const char* param, int value)
    {
        RM_FwParam record{.value = value};
        copyText(record.name, param);
        return CRM_SetCgnParam(name, &record);
    }
    void writeConfigAndResetCallCounts(const Bytes& object)
    {
        constexpr int COMMIT = 1;
        int written;
        ASSERT_EQ(SLI_CFG_WriteObject(adapter->board, PORT_CONFIG, object.data(), int(object.size()), &written, COMMIT),
                  RM_STATUS_OK);
        sim::resetCallCounts();
    }
    Bytes readConfig()
    {
        constexpr size_t CAPACITY = 1024;
        Bytes object(CAPACITY);
        uint32_t size = 0;
        EXPECT_EQ(SLI_CFG_ReadObject(adapter->board, PORT_CONFIG, object.data(), int(object.size()), &size),
                  RM_STATUS_OK);
        object.resize(size);
        return object;
    }

    sim::Port& adapter = port(DIREZOV_G6);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(FwParamFeatures, CongestionParamChangesOnlyItsBytes)
{
    // At the beginning, all bytes of the object have the same value.
    Bytes expectedObject(44, 0xEE);
    writeConfigAndResetCallCounts(expectedObject);

    // Each row describes one request, and the bytes that this request changes. The names of the parameters can be
    // written in capital or small letters.
    struct ByteChange {
        size_t offset;
        uint8_t newValue;
    };
    const struct {
        const char* param;
        int value;
        std::vector<ByteChange> changes;
    } cases[] = {
        // With the modes 2, 3 and 4, the driver reacts to congestion: least with 2, and most with 4. Each change writes
        // the same values to DETECTION_METHOD, ACR_BURST_SIZE, ACR_BANDWIDTH and BYTE_15. So these bytes change only in
        // the first row.
        {"CGN-MODE",
         3,
         {{MODE, 1},
          {DETECTION_METHOD, 3},
          {DRIVER_RESPONSE, 1},
          {ACR, 1},
          {BANDWIDTH_MIN, 13},
          {ACR_SCALAR, 20},
          {ACR_BURST_SIZE, 32},
          {ACR_BANDWIDTH, 20},
          {BYTE_15, 1}}},
        {"CGN-MODE", 2, {{ACR, 0}, {BANDWIDTH_MIN, 16}, {ACR_SCALAR, 10}}},
        {"cgn-mode", 4, {{ACR, 2}, {BANDWIDTH_MIN, 13}, {ACR_SCALAR, 30}}},
        {"cgn-mode", 1, {{DRIVER_RESPONSE, 0}}},  // only the adapter reacts
        {"cgn-mode", 5, {{MODE, 2}}},             // congestion is only monitored
        {"cgn-mode", 0, {{MODE, 0}}},             // off
        {"CGN-BS", 7, {{BURST_SIZE, 7}}},
        {"CGN-BW", 19, {{BANDWIDTH_MAX, 19}}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.param << " = " << row.value);
        for (const auto& [offset, newValue] : row.changes)
            expectedObject[offset] = newValue;
        EXPECT_EQ(setCongestionParam(row.param, row.value), RM_STATUS_OK);
        EXPECT_EQ(readConfig(), expectedObject);
    }
}

TEST_F(FwParamFeatures, SucceedsIfAdapterNeedsResetForNewValue)
{
    // The adapter stores the congestion parameters in an object, which readConfig() returns.
    constexpr char RESET_NEEDED[] = "3";
    adapter.changeSetting("object-activation", RESET_NEEDED);  // is reported after an object has been written
    EXPECT_EQ(setCongestionParam("CGN-BS", 7), RM_STATUS_OK);
    EXPECT_EQ(readConfig()[BURST_SIZE], 7);
}

TEST_F(FwParamFeatures, DoesNotChangeConfigurationThatIsTooShort)
{
    // The object with the parameters has 12 bytes. The smallest valid size is 16 bytes.
    const Bytes tooShort(12, 1);
    writeConfigAndResetCallCounts(tooShort);

    // The parameters can neither be changed nor read.
    EXPECT_EQ(setCongestionParam("CGN-BS", 7), RM_STATUS_ERROR_BAD_DATA);
    RM_FwParam params[CONGESTION_PARAM_COUNT];
    GetFwParamCongestionDefaultInfo(params, CONGESTION_PARAM_COUNT);
    EXPECT_EQ(CRM_GetCongestionParams(name, params, CONGESTION_PARAM_COUNT), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(readConfig(), tooShort);
    EXPECT_EQ(countCommands(adapter, WRITE_OBJECT), 0u);
}

// To change one congestion parameter, the library reads the whole object with all parameters, and writes it back.
TEST_F(FwParamFeatures, KeepsBothOfTwoSimultaneousChanges)
{
    // Two threads change different parameters. The first write takes one second. In this time, the other thread must
    // not read the old object, because it would write the old value back.
    sim::injectFault({.board = adapter->board, .command = WRITE_OBJECT, .delayMs = 1000, .callTakesEffect = true});
    const auto setWhenPortIsFree = [this](const char* param, int value) {
        RM_STATUS status = RM_STATUS_ERROR_HBA_BUSY;
        while (status == RM_STATUS_ERROR_HBA_BUSY)
            status = setCongestionParam(param, value);
        EXPECT_EQ(status, RM_STATUS_OK) << param;
    };
    std::thread otherThread(setWhenPortIsFree, "CGN-BS", 7);
    setWhenPortIsFree("CGN-BW", 19);
    otherThread.join();
    EXPECT_EQ(readConfig()[BURST_SIZE], 7);
    EXPECT_EQ(readConfig()[BANDWIDTH_MAX], 19);
}

TEST_F(FwParamFeatures, OnlySettersNeedSemaphore)
{
    AdapterLock semaphoreOfOtherUser(adapter->board);
    ASSERT_TRUE(semaphoreOfOtherUser);

    // Setters fail, because another user holds the semaphore.
    constexpr int OFF = 0, ON = 1, LOOP = 2, POINT_TO_POINT = 3;
    EXPECT_EQ(CRM_SetFecEnable(name, OFF), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(CRM_SetFwParamFaPwwn(name, ON), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(CRM_SetFwParamDynamicDPort(name, ON), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(CRM_SetFwParamTopology(name, LOOP), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(setCongestionParam("CGN-BS", 7), RM_STATUS_ERROR_HBA_BUSY);

    // Getters do not need the semaphore. They return the old values, because nothing has changed.
    constexpr uint8_t NOT_READ = 9;
    uint8_t isFecEnabled = NOT_READ, isWwpnFromFabric = NOT_READ, isDPortDynamic = NOT_READ, topology = NOT_READ;
    EXPECT_EQ(CRM_GetFecEnable(name, &isFecEnabled), RM_STATUS_OK);
    EXPECT_EQ(isFecEnabled, ON);
    EXPECT_EQ(CRM_GetFwParamFaPwwn(name, &isWwpnFromFabric), RM_STATUS_OK);
    EXPECT_EQ(isWwpnFromFabric, OFF);
    EXPECT_EQ(CRM_GetFwParamDynamicDPort(name, &isDPortDynamic), RM_STATUS_OK);
    EXPECT_EQ(isDPortDynamic, OFF);
    EXPECT_EQ(CRM_GetFwParamTopology(name, &topology), RM_STATUS_OK);
    EXPECT_EQ(topology, POINT_TO_POINT);
    EXPECT_EQ(readConfig()[BURST_SIZE], 0);
}

TEST_F(FwParamFeatures, ReadsCongestionStatistics)
{
    constexpr uint8_t READ = 0;
    constexpr size_t COUNTERS = CONGESTION_STATISTICS_SIZE / sizeof(uint32_t);
    constexpr size_t CN = 2, DN = 5;  // indices of two counters
    adapter.changeSetting("congestion.cn", "11");
    adapter.changeSetting("congestion.dn", "14");
    uint32_t statistics[COUNTERS] = {};
    uint32_t size = sizeof statistics;
    EXPECT_EQ(GetCongestStats(name, statistics, &size, READ), RM_STATUS_OK);
    EXPECT_EQ(statistics[CN], 11u);
    EXPECT_EQ(statistics[DN], 14u);

    // If the buffer is too small, GetCongestStats() reports the necessary size.
    size = CONGESTION_STATISTICS_SIZE - 1;
    EXPECT_EQ(GetCongestStats(name, statistics, &size, READ), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(size, CONGESTION_STATISTICS_SIZE);

    // The second version of the driver's record contains no statistics.
    adapter.changeSetting("congestion-version", "2");
    EXPECT_EQ(GetCongestStats(name, statistics, &size, READ), RM_STATUS_ERROR_NO_CONGESTION_STATISTICS);

    constexpr struct {
        int driverResult;
        RM_STATUS expectedStatus;
    } CASES[] = {
        {1, RM_STATUS_ERROR},
        {2, RM_STATUS_ERROR_NO_CONGESTION_STATISTICS},
        {4, RM_STATUS_ERROR_INVALID_ARG},
        {5, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {9, RM_STATUS_ERROR},  // an unknown result
    };
    for (const auto& row : CASES) {
        sim::injectFault({.call = "KDL_GetCongestionBuffer", .result = row.driverResult});
        EXPECT_EQ(GetCongestStats(name, statistics, &size, READ), row.expectedStatus)
            << "result of the driver: " << row.driverResult;
    }

    // The driver does not support congestion management.
    adapter->features &= ~KDL_FEATURE_CONGESTION;
    EXPECT_EQ(GetCongestStats(name, statistics, &size, READ), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}
