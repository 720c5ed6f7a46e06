// CTest runs this file on a simulated host: --clock-speed 50
#include <functional>
#include <utility>

#include "common/locks/Semaphores.h"
#include "rmapi/config/port/PortControl.h"
#include "simulation/testing/AttributeBlocksTest.h"

class BusyAdapter : public AttributeBlocksTest {};

TEST_F(BusyAdapter, CallsReturnThatTheAdapterIsBusy)
{
    // Each function in the table below acquires the semaphore of the port. If another operation holds the semaphore,
    // the function must return RM_STATUS_ERROR_HBA_BUSY. The contents of the other arguments do not matter.
    const sim::Port& port = this->port(ZEVUDE);
    const HBA_NAME name = wwpnOf(port);
    constexpr uint32_t SIZE = 4096, COUNT_SIZE = 4;  // in bytes
    constexpr HBA_HANDLE UNUSED_HANDLE = 0;
    constexpr int ALL_COUNTERS = 1, MUST_ACQUIRE_SEMAPHORE = 0, UNUSED_NUMBER = 0;
    constexpr void* UNUSED = nullptr;
    // A block of attributes begins with the number of its entries (COUNT_SIZE bytes). The entries follow after this
    // number.
    static uint8_t block[SIZE];
    void* const entries = block + COUNT_SIZE;
    uint32_t count = 0;
    uint16_t used = 0;
    AddlHbaAttributes sli3Attributes;
    AddlHbaAttributesSLI4 sli4Attributes;
    ControllerBootAttributes boot;
    AddlHbaStatistics statistics;
    uint8_t bootState, registers[144];
    int32_t fecState, speedCapability;
    char speed[256];
    const std::pair<const char*, std::function<RM_STATUS()>> calls[] = {
        {"buildHbaAttributes", [&] { return buildHbaAttributes(&name, entries, &count, &used, SIZE); }},
        {"buildPortAttributes", [&] { return buildPortAttributes(&name, entries, &count, &used, SIZE); }},
        {"buildPortStatistics", [&] { return buildPortStatistics(&name, entries, &count, &used, SIZE, ALL_COUNTERS); }},
        {"buildDiscoveryAttributes", [&] { return buildDiscoveryAttributes(&name, entries, &count, &used, SIZE); }},
        {"buildHbaAttributes2", [&] { return buildHbaAttributes2(&name, entries, &count, &used, SIZE); }},
        {"buildPortAttributes2", [&] { return buildPortAttributes2(&name, entries, &count, &used, SIZE); }},
        {"buildPortStatistics2",
         [&] { return buildPortStatistics2(&name, entries, &count, &used, SIZE, ALL_COUNTERS); }},
        {"RizCNAGetPortState", [&] { return RizCNAGetPortState(name, entries, &count, SIZE - COUNT_SIZE); }},
        {"getAddlHbaAttributes", [&] { return getAddlHbaAttributes(&name, UNUSED_HANDLE, &sli3Attributes, UNUSED); }},
        {"getAddlHbaAttributesSLI4",
         [&] {
             return getAddlHbaAttributesSLI4(&name, UNUSED_HANDLE, &sli4Attributes, UNUSED, FUNCTION_TYPE_FC_ZEVUDE);
         }},
        {"getBootAttributesSLI4", [&] { return getBootAttributesSLI4(&name, UNUSED_HANDLE, &boot, &bootState); }},
        {"getAddlHbaStatistics",
         [&] { return getAddlHbaStatistics(&name, UNUSED_HANDLE, &statistics, MUST_ACQUIRE_SEMAPHORE); }},
        {"RizGetFECRegisters", [&] { return RizGetFECRegisters(name, registers); }},
        {"getAddlPortAttributesSLI4",
         [&] { return getAddlPortAttributesSLI4(&name, UNUSED_HANDLE, &fecState, UNUSED, UNUSED_NUMBER); }},
        {"getFCLinkSpeedAttrs",
         [&] { return getFCLinkSpeedAttrs(&name, UNUSED_HANDLE, &speedCapability, speed, sizeof speed); }},
    };

    // While another operation holds the semaphore, all functions fail.
    {
        AdapterLock held(port->board);
        ASSERT_TRUE(held);
        for (const auto& [function, call] : calls)
            EXPECT_EQ(call(), RM_STATUS_ERROR_HBA_BUSY) << function;
    }

    // The semaphore has been released. Now all functions succeed, one after the other. This shows that each function
    // releases the semaphore.
    for (const auto& [function, call] : calls)
        EXPECT_EQ(call(), RM_STATUS_OK) << function;
}
