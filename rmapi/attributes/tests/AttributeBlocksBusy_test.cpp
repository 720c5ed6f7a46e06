// run: simhost --speed 50
#include <functional>
#include <utility>

#include "common/locks/Semaphores.h"
#include "rmapi/config/port/PortControl.h"
#include "simulation/testing/AttributeBlocksTest.h"

class BusyAdapter : public AttributeBlocksTest {};

// Each of these functions acquires the semaphore of the port, and releases it again.
TEST_F(BusyAdapter, CallsReturnThatTheAdapterIsBusy)
{
    const sim::Port& port = this->port(0xF400);
    const HBA_NAME name = wwpnOf(port);
    static uint8_t block[4096];
    static uint32_t count;
    static uint16_t used;
    void* const entries = block + 4;
    const std::pair<const char*, std::function<RM_STATUS()>> calls[] = {
        {"buildHbaAttributes", [&] { return buildHbaAttributes(&name, entries, &count, &used, 4096); }},
        {"buildPortAttributes", [&] { return buildPortAttributes(&name, entries, &count, &used, 4096); }},
        {"buildPortStatistics", [&] { return buildPortStatistics(&name, entries, &count, &used, 4096, 1); }},
        {"buildDiscoveryAttributes", [&] { return buildDiscoveryAttributes(&name, entries, &count, &used, 4096); }},
        {"buildHbaAttributes2", [&] { return buildHbaAttributes2(&name, entries, &count, &used, 4096); }},
        {"buildPortAttributes2", [&] { return buildPortAttributes2(&name, entries, &count, &used, 4096); }},
        {"buildPortStatistics2", [&] { return buildPortStatistics2(&name, entries, &count, &used, 4096, 1); }},
        {"RizCNAGetPortState", [&] { return RizCNAGetPortState(name, entries, &count, 4092); }},
        {"getAddlHbaAttributes",
         [&] {
             AddlHbaAttributes record;
             return getAddlHbaAttributes(&name, 0, &record, nullptr);
         }},
        {"getAddlHbaAttributesSLI4",
         [&] {
             AddlHbaAttributesSLI4 record;
             return getAddlHbaAttributesSLI4(&name, 0, &record, nullptr, 7);
         }},
        {"getBootAttributesSLI4",
         [&] {
             ControllerBootAttributes record;
             uint8_t state;
             return getBootAttributesSLI4(&name, 0, &record, &state);
         }},
        {"getAddlHbaStatistics",
         [&] {
             AddlHbaStatistics record;
             return getAddlHbaStatistics(&name, 0, &record, 0);
         }},
        {"RizGetFECRegisters",
         [&] {
             uint8_t registers[144];
             return RizGetFECRegisters(name, registers);
         }},
        {"getAddlPortAttributesSLI4",
         [&] {
             int32_t state;
             return getAddlPortAttributesSLI4(&name, 0, &state, nullptr, 0);
         }},
        {"getFCLinkSpeedAttrs",
         [&] {
             int32_t capability;
             char text[256];
             return getFCLinkSpeedAttrs(&name, 0, &capability, text, sizeof text);
         }},
    };
    // Another owner holds the semaphore.
    {
        AdapterLock held(port->board);
        ASSERT_TRUE(held);
        for (const auto& [function, call] : calls)
            EXPECT_EQ(call(), RM_STATUS_ERROR_HBA_BUSY) << function;
    }

    // The semaphore has been released.
    for (const auto& [function, call] : calls)
        EXPECT_EQ(call(), RM_STATUS_OK) << function;
}
