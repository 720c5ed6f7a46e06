// run: simhost --speed 20
#include "rmapi/config/port/FwParamFeatures.h"

#include <gmock/gmock.h>

#include <thread>
#include <vector>

#include "common/Bytes.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/config/port/FwParams.h"
#include "simulation/testing/LocalAdapters.h"

using testing::ElementsAre;

namespace {

constexpr int WRITE_OBJECT = 0x1AC;              // a command to the adapter
constexpr char PORT_CONFIG[] = "/cfg/port.cfg";  // the object with the congestion parameters

// Offsets in this object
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
    BYTE_15 = 15,
};

using Bytes = std::vector<uint8_t>;

class FwParamFeatures : public StartedAdapterTest {
protected:
    RM_STATUS setCongestion(const char* param, int value)
    {
        RM_FwParam record{.value = value};
        copyText(record.name, param);
        return CRM_SetCgnParam(name, &record);
    }
    void writeConfig(const Bytes& object)
    {
        int written;
        ASSERT_EQ(SLI_CFG_WriteObject(adapter->board, PORT_CONFIG, object.data(), int(object.size()), &written, 1),
                  RM_STATUS_OK);
        sim::resetCallCounts();
    }
    Bytes config()
    {
        Bytes object(1024);
        uint32_t size = 0;
        EXPECT_EQ(SLI_CFG_ReadObject(adapter->board, PORT_CONFIG, object.data(), int(object.size()), &size),
                  RM_STATUS_OK);
        object.resize(size);
        return object;
    }

    sim::Port& adapter = port(0xE300);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(FwParamFeatures, CongestionParamChangesOnlyItsBytes)
{
    Bytes object(44, 0xEE);
    writeConfig(object);
    const struct {
        const char* param;
        int value;
        std::vector<std::pair<size_t, uint8_t>> changes;
    } CASES[] = {
        // The first change also writes the bytes that always have the same values.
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
        {"cgn-mode", 1, {{DRIVER_RESPONSE, 0}}},
        {"cgn-mode", 5, {{MODE, 2}}},
        {"cgn-mode", 0, {{MODE, 0}}},
        {"CGN-BS", 7, {{BURST_SIZE, 7}}},
        {"CGN-BW", 19, {{BANDWIDTH_MAX, 19}}},
    };
    for (const auto& row : CASES) {
        for (const auto& [offset, byte] : row.changes)
            object[offset] = byte;
        EXPECT_EQ(setCongestion(row.param, row.value), RM_STATUS_OK) << row.param;
        EXPECT_EQ(config(), object) << row.param << " " << row.value;
    }
}

TEST_F(FwParamFeatures, SucceedsIfAdapterNeedsResetForNewValue)
{
    adapter.changeSetting("object-activation", "3");
    EXPECT_EQ(setCongestion("CGN-BS", 7), RM_STATUS_OK);
    EXPECT_EQ(config()[BURST_SIZE], 7);
}

TEST_F(FwParamFeatures, DoesNotChangeConfigurationThatIsTooShort)
{
    const Bytes tooShort(12, 1);
    writeConfig(tooShort);
    EXPECT_EQ(setCongestion("CGN-BS", 7), RM_STATUS_ERROR_BAD_DATA);
    RM_FwParam params[CONGESTION_PARAM_COUNT];
    GetFwParamCongestionDefaultInfo(params, CONGESTION_PARAM_COUNT);
    EXPECT_EQ(CRM_GetCongestionParams(name, params, CONGESTION_PARAM_COUNT), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(config(), tooShort);
    EXPECT_EQ(sim::callCount(adapter->board, "", WRITE_OBJECT), 0u);
}

// Each change reads the whole object, and writes it back.
TEST_F(FwParamFeatures, KeepsBothOfTwoSimultaneousChanges)
{
    // The first write takes so long that the other thread could read and write the object in the meantime.
    sim::injectFault({.board = adapter->board, .command = WRITE_OBJECT, .delayMs = 1000, .takesEffect = true});
    const auto set = [this](const char* param, int value) {
        RM_STATUS status;
        while ((status = setCongestion(param, value)) == RM_STATUS_ERROR_HBA_BUSY) {
        }
        EXPECT_EQ(status, RM_STATUS_OK) << param;
    };
    std::thread other(set, "CGN-BS", 7);
    set("CGN-BW", 19);
    other.join();
    EXPECT_EQ(config()[BURST_SIZE], 7);
    EXPECT_EQ(config()[BANDWIDTH_MAX], 19);
}

TEST_F(FwParamFeatures, OnlySettersNeedSemaphore)
{
    AdapterLock otherUser(adapter->board);
    ASSERT_TRUE(otherUser);

    // Setters fail, because another user holds the semaphore.
    EXPECT_EQ(CRM_SetFecEnable(name, 0), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(CRM_SetFwParamFaPwwn(name, 1), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(CRM_SetFwParamDynamicDPort(name, 1), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(CRM_SetFwParamTopology(name, 2), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(setCongestion("CGN-BS", 7), RM_STATUS_ERROR_HBA_BUSY);

    // Getters do not need the semaphore.
    uint8_t fec = 0, assigned = 9, dynamic = 9, topology = 9;
    EXPECT_EQ(CRM_GetFecEnable(name, &fec), RM_STATUS_OK);
    EXPECT_EQ(CRM_GetFwParamFaPwwn(name, &assigned), RM_STATUS_OK);
    EXPECT_EQ(CRM_GetFwParamDynamicDPort(name, &dynamic), RM_STATUS_OK);
    EXPECT_EQ(CRM_GetFwParamTopology(name, &topology), RM_STATUS_OK);
    EXPECT_THAT((std::vector<int>{fec, assigned, dynamic, topology, config()[BURST_SIZE]}), ElementsAre(1, 0, 0, 3, 0));
}

TEST_F(FwParamFeatures, ReadsCongestionStatistics)
{
    constexpr uint8_t READ = 0;
    constexpr size_t CN = 2, DN = 5;  // indices of two counters
    adapter.changeSetting("congestion.cn", "11");
    adapter.changeSetting("congestion.dn", "14");
    uint32_t statistics[12] = {};
    uint32_t size = sizeof statistics;
    EXPECT_EQ(GetCongestStats(name, statistics, &size, READ), RM_STATUS_OK);
    EXPECT_EQ(statistics[CN], 11u);
    EXPECT_EQ(statistics[DN], 14u);

    // If the buffer is too small, the function reports the necessary size.
    size = CONGESTION_STATISTICS_SIZE - 1;
    EXPECT_EQ(GetCongestStats(name, statistics, &size, READ), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(size, CONGESTION_STATISTICS_SIZE);

    // A version of the driver's record that contains no statistics
    adapter.changeSetting("congestion-version", "2");
    EXPECT_EQ(GetCongestStats(name, statistics, &size, READ), RM_STATUS_ERROR_NO_CONGESTION_STATISTICS);

    // Each failure of the driver is converted to a status code.
    constexpr struct {
        int driverResult;
        RM_STATUS expectedStatus;
    } CASES[] = {{1, RM_STATUS_ERROR},
                 {2, RM_STATUS_ERROR_NO_CONGESTION_STATISTICS},
                 {4, RM_STATUS_ERROR_INVALID_ARG},
                 {5, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
                 {9, RM_STATUS_ERROR}};
    for (const auto& row : CASES) {
        sim::injectFault({.call = "KDL_GetCongestionBuffer", .result = row.driverResult});
        EXPECT_EQ(GetCongestStats(name, statistics, &size, READ), row.expectedStatus) << row.driverResult;
    }

    // A driver that does not support congestion management
    adapter->features &= ~KDL_FEATURE_CONGESTION;
    EXPECT_EQ(GetCongestStats(name, statistics, &size, READ), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}
