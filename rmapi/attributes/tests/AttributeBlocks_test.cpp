// run: simhost
// Tests for the blocks of all kinds, and for the blocks of the discovery, of the host and of version 2.
#include <unistd.h>

#include "common/Settings.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/testing/AttributeBlocksTest.h"
#include "simulation/testing/Sweep.h"

class AttributeBlocks : public AttributeBlocksTest {};

static RM_STATUS buildStatistics2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size)
{
    return buildPortStatistics2(port, entries, count, used, size, 1);
}

// ---- Size of the buffer

TEST_F(AttributeBlocks, BlocksAreValidInBuffersOfAnySize)
{
    const struct {
        const char* name;
        Builder builder;
        uint16_t device;
    } blocks[] = {
        {"adapter", buildHbaAttributes, 0xF100},   {"adapter", buildHbaAttributes, 0xF400},
        {"adapter", buildHbaAttributes, 0xE260},   {"port", buildPortAttributes, 0xF400},
        {"statistics", buildStatistics, 0xF400},   {"discovery", buildDiscoveryAttributes, 0xF400},
        {"server", buildServerAttributes, 0xF400}, {"adapter 2", buildHbaAttributes2, 0xF100},
        {"port 2", buildPortAttributes2, 0xF400},  {"statistics 2", buildStatistics2, 0xF400},
    };
    for (const auto& row : blocks) {
        SCOPED_TRACE(std::string(row.name) + " " + std::to_string(row.device));
        const Block whole = buildBlock(row.builder, port(row.device));
        ASSERT_EQ(whole.status, RM_STATUS_OK);
        const Tags all = whole.tags();
        for (uint16_t bufferSize = 0; bufferSize <= whole.usedSize; ++bufferSize) {
            const Block block = buildBlock(row.builder, port(row.device), bufferSize);
            const Tags tags = block.tags();
            ASSERT_EQ(block.status, bufferSize < whole.usedSize ? RM_STATUS_ERROR_BUFFER_TOO_SMALL : RM_STATUS_OK)
                << bufferSize;
            ASSERT_LE(block.usedSize, std::max<int>(bufferSize, 4));
            ASSERT_EQ(tags, Tags(all.begin(), all.begin() + long(tags.size()))) << bufferSize;
        }
    }
}

// ---- Values that cannot be read

TEST_F(AttributeBlocks, BlocksDoNotContainValuesThatCannotBeRead)
{
    // These attributes have a special value if they cannot be read.
    const Tags HAVE_SPECIAL_VALUE = {HBATemperature, IeeeAddress, FecEnabled};
    const struct {
        Builder builder;
        std::vector<uint16_t> devices;
    } rows[] = {{buildHbaAttributes, {0xF100, 0xE100, 0xE200, 0xF400}},
                {buildHbaAttributes2, {0xF100}},
                {buildPortAttributes, {0xF100, 0xF400}},
                {buildStatistics, {0xF100, 0xF400}},
                {buildStatistics2, {0xF100}},
                {buildDiscoveryAttributes, {0xF100, 0xF400}}};
    for (const auto& row : rows) {
        for (const uint16_t device : row.devices) {
            SCOPED_TRACE(testing::Message() << &row - rows << " " << std::hex << device);
            const sim::Port& port = this->port(device);
            const Block whole = buildBlock(row.builder, port);
            Block block = whole;
            sim::testWithEachCallFailing({.prepare = [] {},
                                          .operation = [&] { return (block = buildBlock(row.builder, port)).status; },
                                          .check =
                                              [&](const sim::Outcome& outcome) {
                                                  for (const uint16_t tag : outcome.status ? Tags{} : block.tags())
                                                      if (!std::ranges::count(HAVE_SPECIAL_VALUE, tag)) {
                                                          EXPECT_EQ(block.bytes(tag), whole.bytes(tag)) << tag;
                                                      }
                                              },
                                          .sampleAbove = 6});
        }
    }
}

// ---- Number of commands

// Counts the commands that are sent to the adapter itself, and not only to its driver.
static uint32_t countCommands(const sim::Port& port)
{
    uint32_t sum = 0;
    for (const char* call : {"IssueMbox", "KDL_IssueMboxWithRetry", "KDL_IssueMboxWithRetryV2",
                             "KDL_IssueMboxWithRetryEx", "KDL_IssueDumpMBox"})
        sum += sim::callCount(port->board, call);
    return sum;
}

TEST_F(AttributeBlocks, BuildersSendOnlyTheNecessaryCommands)
{
    const struct {
        uint16_t device;
        uint32_t adapter, port, statistics, discovery;
    } rows[] = {
        // The adapter block needs temperature, revision, address, versions, boot images, boot state and reset state.
        // The port block needs error correction and speed. The statistics need two sets of counters, and for the second
        // adapter also the port number and the registers of the error correction.
        {0xE200, 7, 2, 2, 1},
        {0xF500, 7, 2, 4, 1},
        {0xE260, 2, 0, 2, 0},  // the adapter block needs revision and boot state
        {0x0714, 1, 0, 2, 0},  // the adapter block needs the revision
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.device);
        const sim::Port& port = this->port(row.device);
        hasFeature(wwpnOf(port), FEATURE_STATISTICS);  // the first call for a port sends additional commands
        const std::pair<Builder, uint32_t> blocks[] = {{buildHbaAttributes, row.adapter},
                                                       {buildPortAttributes, row.port},
                                                       {buildStatistics, row.statistics},
                                                       {buildDiscoveryAttributes, row.discovery}};
        for (const auto& [builder, commands] : blocks) {
            sim::resetCallCounts();
            buildBlock(builder, port);
            EXPECT_EQ(countCommands(port), commands);
            EXPECT_EQ(sim::callCount(port->board, "HBA_OpenAdapter"), 1u);
        }
    }
}

TEST_F(AttributeBlocks, BuildersSendNoCommandsIfTheBufferIsFull)
{
    const sim::Port& port = this->port(0xF400);
    hasFeature(wwpnOf(port), FEATURE_STATISTICS);
    sim::resetCallCounts();
    buildBlock(buildHbaAttributes, port, 4);
    EXPECT_EQ(countCommands(port), 1u) << "only the temperature must be read, because it can end the block";
    sim::resetCallCounts();
    buildBlock(buildPortAttributes, port, 4);
    buildBlock(buildStatistics, port, 4);
    EXPECT_EQ(countCommands(port), 0u);
}

// ---- Discovery

TEST_F(AttributeBlocks, DiscoveryBlockOfEachKindHasItsAttributes)
{
    const Tags fc = {HostName,          NodeWWN,           Manufacturer, FabricName,    NumberofDiscoveredPorts,
                     SubsystemVendorId, SubsystemDeviceId, FunctionType, SerialNumber,  Model,
                     ModelDescription,  PhysicalPortState, PortState,    FamilyCode,    PciFunctionNumber,
                     PciBusNumber,      TargetMode,        VpdModelName, VpdPortNumber, ExtendedAttrSupport};
    const Tags fcoe = {HostName,          NodeWWN,           Manufacturer, FabricName,    NumberofDiscoveredPorts,
                       SubsystemVendorId, SubsystemDeviceId, FunctionType, FamilyCode,    PciFunctionNumber,
                       PciBusNumber,      TargetMode,        VpdModelName, VpdPortNumber, ExtendedAttrSupport};
    for (const uint16_t device : {0xF100, 0xE100, 0xFE00, 0xFE05, 0xE200, 0xE300, 0xF400, 0xF500})
        EXPECT_EQ(buildBlock(buildDiscoveryAttributes, port(device)).tags(), fc) << device;
    for (const uint16_t device : {0xE260, 0x0714})
        EXPECT_EQ(buildBlock(buildDiscoveryAttributes, port(device)).tags(), fcoe) << device;
}

TEST_F(AttributeBlocks, DiscoveryBlockOfAnOverheatedAdapterIsComplete)
{
    sim::Port& hot = port(0xE200);
    const Tags whole = buildBlock(buildDiscoveryAttributes, hot).tags();
    sim::setTemperature(hot, 105, true);
    const Block block = buildBlock(buildDiscoveryAttributes, hot);
    EXPECT_EQ(block.status, RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(block.tags(), whole);
}

// ---- The block of the host

TEST_F(AttributeBlocks, ServerBlockDescribesTheHost)
{
    const Block block = buildBlock(buildServerAttributes, port(0xE200));
    EXPECT_EQ(block.tags(), (Tags{ServerHostName, ServerRepositoryDir, ServerRepositoryDirCopy, RemoteManagerVersion,
                                  ServerOsType, OperatingSystem, ServerLocalPortCount}));
    char host[65] = "", repository[256] = "";
    gethostname(host, sizeof host - 1);
    getRepository(repository);
    EXPECT_EQ(block.text(ServerHostName), host);
    EXPECT_EQ(block.text(ServerRepositoryDir), repository);
    EXPECT_EQ(block.text(ServerRepositoryDirCopy), repository);
    EXPECT_EQ(block.text(RemoteManagerVersion), "14.0.326.24");
    EXPECT_EQ(block.text(OperatingSystem).substr(0, 6), "Linux ");
    EXPECT_EQ(block.number(ServerLocalPortCount), RizGetDovoveBoardCount());
}

// ---- Version 2. Each row of the tables has a tag of version 2, and the tag of the same attribute in version 1.

TEST_F(AttributeBlocks, Version2OfTheAdapterBlockHasTheSameValues)
{
    const Tags tags = {0x1001, 1,      2,      3,      4,      5,      0x1002, 6,     0x100C, 8,
                       9,      7,      0x1003, 0x1004, 0x1007, 0x1008, 0x1009, 0x224, 0x100A, 0x1005,
                       0x100B, 0x100D, 0x100E, 0x1012, 0x1013, 0x1010, 0x1006, 0x1011};
    const sim::Port& older = port(0xF100);
    const Block second = buildBlock(buildHbaAttributes2, older), first = buildBlock(buildHbaAttributes, older);
    EXPECT_EQ(second.tags(), tags);
    const std::pair<uint16_t, uint16_t> pairs[] = {{1, NodeWWN},
                                                   {2, Manufacturer},
                                                   {3, SerialNumber},
                                                   {4, Model},
                                                   {5, ModelDescription},
                                                   {0x1002, NodeSymbolicName},
                                                   {6, HardwareVersion},
                                                   {0x100C, DriverVersion},
                                                   {8, BootCodeVersion},
                                                   {9, FirmwareVersion},
                                                   {7, DriverName},
                                                   {0x1004, NumberOfPorts},
                                                   {0x1007, OperationalName},
                                                   {0x1008, Sli1FwName},
                                                   {0x1009, Sli2FwName},
                                                   {0x224, Sli3FwName},
                                                   {0x100A, IeeeAddress},
                                                   {0x1005, DeviceId},
                                                   {0x100B, BootBiosState},
                                                   {0x100D, BootBiosVersion},
                                                   {0x100E, FabricName},
                                                   {0x1012, OpFwRevision},
                                                   {0x1013, KernelVersion},
                                                   {0x1010, VpdModelName},
                                                   {0x1006, FamilyCode}};
    for (const auto& [tag, firstVersionTag] : pairs)
        EXPECT_EQ(second.bytes(tag), first.bytes(firstVersionTag)) << tag;
    // Version 1 does not contain this attribute.
    constexpr uint16_t VENDOR_SPECIFIC_ID = 0x1003;
    HBA_ADAPTERATTRIBUTES attributes;
    sim::fillHbaAdapterAttributes(older, attributes);
    EXPECT_EQ(second.number(VENDOR_SPECIFIC_ID), attributes.VendorSpecificID);
}

TEST_F(AttributeBlocks, Version2OfThePortBlockHasTheSameValues)
{
    const std::pair<uint16_t, uint16_t> pairs[] = {{0x1001, PortNodeWWN},
                                                   {0x1002, PortWWN},
                                                   {0x100A, PortFabricName},
                                                   {1, PortSupportedFc4Types},
                                                   {0x1008, PortActiveFc4Types},
                                                   {0x1003, PortSymbolicName},
                                                   {5, OSDeviceName},
                                                   {0x1004, PortFcId},
                                                   {0x1005, PortType},
                                                   {0x1006, PortState},
                                                   {0x1007, PortSupportedClassofService},
                                                   {2, PortSupportedSpeed},
                                                   {3, PortSpeed},
                                                   {4, PortMaxFrameSize},
                                                   {0x1009, NumberofDiscoveredPorts}};
    const Block second = buildBlock(buildPortAttributes2, port(0xF100)),
                first = buildBlock(buildPortAttributes, port(0xF100));
    Tags tags;
    for (const auto& [tag, firstVersionTag] : pairs) {
        tags.push_back(tag);
        EXPECT_EQ(second.bytes(tag), first.bytes(firstVersionTag)) << tag;
    }
    EXPECT_EQ(second.tags(), tags);
}

// ---- Changes of attributes

TEST_F(AttributeBlocks, OnlySupportedAttributesWithACorrectSizeCanBeSet)
{
    const HBA_NAME withoutFec = wwpnOf(port(0xF100)), withFec = wwpnOf(port(0xE200));
    const uint32_t one = 1;
    const struct {
        const HBA_NAME& port;
        uint32_t tag;
        const void* value;
        uint32_t size;
        RM_STATUS status;
    } rows[] = {
        {withFec, FecEnabled, &one, 4, RM_STATUS_OK},
        {withFec, FecEnabled, &one, 2, RM_STATUS_ERROR_INVALID_ARG},
        {withFec, FecEnabled, nullptr, 4, RM_STATUS_ERROR_INVALID_ARG},
        {withFec, PortState, &one, 4, RM_STATUS_ERROR_INVALID_ARG},
        {withFec, ForcedLinkSpeed, "3", 1, RM_STATUS_ERROR_INVALID_ARG},
        {withFec, ForcedLinkSpeed, "", 0, RM_STATUS_ERROR_INVALID_ARG},
        {withFec, PfcThrottleState, &one, 4, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {withoutFec, FecEnabled, &one, 4, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
    };
    for (const auto& row : rows)
        EXPECT_EQ(LocalSetAdapterAttribute(&row.port, row.tag, row.value, row.size), row.status) << row.tag;
}
