// CTest runs this file on a simulated host.
// The first tests check properties that all attribute blocks have in common. The others check the block for discovery,
// the block of the host, and version 2 of the blocks.
//
// A block consists of the count of its entries (4 bytes) and the entries. Each entry has a tag, a length and a value. A
// builder is a function that fills a block.
#include <gmock/gmock.h>
#include <unistd.h>

#include "common/Settings.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/tests/AttributeNames.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/testing/AttributeBlocksTest.h"
#include "simulation/testing/Sweep.h"

class AttributeBlocks : public AttributeBlocksTest {};

// Calls buildPortStatistics2(), which has one more parameter than the other functions that build a block. The table
// below needs functions with the same parameters.
static RM_STATUS buildStatisticsVersion2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                         uint16_t size)
{
    constexpr int ALL_COUNTERS = 1;
    return buildPortStatistics2(port, entries, count, used, size, ALL_COUNTERS);
}

// ---- Size of the buffer

TEST_F(AttributeBlocks, BlocksAreValidInBuffersOfAnySize)
{
    // Build each block in buffers of all sizes, up to the size that it needs.
    const struct {
        const char* name;
        Builder builder;
        uint16_t deviceId;
    } blocks[] = {
        {"adapter", buildHbaAttributes, PELLIX},           {"adapter", buildHbaAttributes, ZEVUDE},
        {"adapter", buildHbaAttributes, DIREZOV_FCOE},     {"port", buildPortAttributes, ZEVUDE},
        {"statistics", buildStatistics, ZEVUDE},           {"discovery", buildDiscoveryAttributes, ZEVUDE},
        {"server", buildServerAttributes, ZEVUDE},         {"adapter, version 2", buildHbaAttributes2, PELLIX},
        {"port, version 2", buildPortAttributes2, ZEVUDE}, {"statistics, version 2", buildStatisticsVersion2, ZEVUDE},
    };
    for (const auto& row : blocks) {
        const sim::Port& port = this->port(row.deviceId);
        SCOPED_TRACE(testing::Message() << "block: " << row.name << ", adapter: " << port->model);
        const Block whole = buildBlock(row.builder, port);
        ASSERT_EQ(whole.status, RM_STATUS_OK);
        const Tags allTags = whole.tags();

        // A buffer that is too small must contain the first entries of the block, and nothing beyond its end.
        constexpr int COUNT_SIZE = 4;  // the count of the entries is always written
        for (uint16_t bufferSize = 0; bufferSize <= whole.usedSize; ++bufferSize) {
            SCOPED_TRACE("buffer size " + std::to_string(bufferSize));
            const Block block = buildBlock(row.builder, port, bufferSize);
            const Tags tags = block.tags();
            ASSERT_EQ(block.status, bufferSize < whole.usedSize ? RM_STATUS_ERROR_BUFFER_TOO_SMALL : RM_STATUS_OK);
            ASSERT_LE(block.usedSize, std::max<int>(bufferSize, COUNT_SIZE));
            const Tags firstTags(allTags.begin(), allTags.begin() + long(tags.size()));
            ASSERT_EQ(toNames(tags), toNames(firstTags));
        }
    }
}

// ---- Values that cannot be read

TEST_F(AttributeBlocks, BlocksDoNotContainValuesThatCannotBeRead)
{
    // Each time that a block is built, a different call to the adapter fails. The block must then lack the values that
    // this call reads. Only these three attributes remain, with a value that means "unknown".
    //
    // If a builder makes the same call more than six times, only some of the calls fail (see maxSimilarCalls in
    // Sweep.h).
    const Tags HAVE_SPECIAL_VALUE = {HBATemperature, IeeeAddress, FecEnabled};
    const struct {
        const char* name;
        Builder builder;
        std::vector<uint16_t> deviceIds;
    } blocks[] = {{"adapter", buildHbaAttributes, {PELLIX, SILVAR, DIREZOV_G5, ZEVUDE}},
                  {"adapter, version 2", buildHbaAttributes2, {PELLIX}},
                  {"port", buildPortAttributes, {PELLIX, ZEVUDE}},
                  {"statistics", buildStatistics, {PELLIX, ZEVUDE}},
                  {"statistics, version 2", buildStatisticsVersion2, {PELLIX}},
                  {"discovery", buildDiscoveryAttributes, {PELLIX, ZEVUDE}}};
    for (const auto& row : blocks) {
        for (const uint16_t deviceId : row.deviceIds) {
            const sim::Port& port = this->port(deviceId);
            SCOPED_TRACE(testing::Message() << "block: " << row.name << ", adapter: " << port->model);
            const Block whole = buildBlock(row.builder, port);
            Block block = whole;
            const auto buildAgain = [&] {
                block = buildBlock(row.builder, port);
                return block.status;
            };
            // If the builder succeeds although a call has failed, all values in the block must be right.
            const auto checkValues = [&](const sim::Outcome& outcome) {
                if (outcome.status != RM_STATUS_OK)
                    return;
                for (const uint16_t tag : block.tags())
                    if (!std::ranges::count(HAVE_SPECIAL_VALUE, tag)) {
                        EXPECT_EQ(block.bytes(tag), whole.bytes(tag)) << getAttributeName(tag);
                    }
            };
            sim::testWithEachCallFailing(
                {.prepare = [] {}, .operation = buildAgain, .check = checkValues, .maxSimilarCalls = 6});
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
        uint16_t deviceId;
        uint32_t adapter, port, statistics, discovery;  // the number of commands for each kind of block
    } rows[] = {
        // The adapter block needs commands for temperature, revision, address, versions, boot images, boot state and
        // reset state. The port block needs the error correction and the speed. The statistics need two sets of
        // counters, and for the second adapter also the port number and the registers of the error correction.
        {DIREZOV_G5, 7, 2, 2, 1},
        {ZEVUDE_PLUS, 7, 2, 4, 1},
        {DIREZOV_FCOE, 2, 0, 2, 0},  // commands for the revision, the boot state, and the statistics
        {BRONDEL_FCOE, 1, 0, 2, 0},  // commands for the revision and the statistics
    };
    for (const auto& row : rows) {
        const sim::Port& port = this->port(row.deviceId);
        hasFeature(wwpnOf(port), FEATURE_STATISTICS);  // the first call for a port sends additional commands
        const struct {
            const char* name;
            Builder builder;
            uint32_t commands;
        } blocks[] = {{"adapter", buildHbaAttributes, row.adapter},
                      {"port", buildPortAttributes, row.port},
                      {"statistics", buildStatistics, row.statistics},
                      {"discovery", buildDiscoveryAttributes, row.discovery}};
        for (const auto& [name, builder, commands] : blocks) {
            SCOPED_TRACE(testing::Message() << "block: " << name << ", adapter: " << port->model);
            sim::resetCallCounts();
            buildBlock(builder, port);
            EXPECT_EQ(countCommands(port), commands);
            EXPECT_EQ(sim::callCount(port->board, "HBA_OpenAdapter"), 1u);
        }
    }
}

TEST_F(AttributeBlocks, BuildersSendNoCommandsIfTheBufferIsFull)
{
    constexpr size_t WITHOUT_ENTRIES = 4;  // the size of a buffer that contains only the count of the entries
    const sim::Port& port = this->port(ZEVUDE);
    hasFeature(wwpnOf(port), FEATURE_STATISTICS);  // the first call for a port sends additional commands
    sim::resetCallCounts();
    buildBlock(buildHbaAttributes, port, WITHOUT_ENTRIES);
    EXPECT_EQ(countCommands(port), 1u)
        << "only the temperature must be read, because the status shows whether the adapter is too hot";
    sim::resetCallCounts();
    buildBlock(buildPortAttributes, port, WITHOUT_ENTRIES);
    buildBlock(buildStatistics, port, WITHOUT_ENTRIES);
    EXPECT_EQ(countCommands(port), 0u);
}

// ---- Discovery

TEST_F(AttributeBlocks, DiscoveryBlockOfEachKindOfPortIsComplete)
{
    // These are the attributes of Fibre Channel ports and of FCoE functions, in the order of the block.
    const Tags fc = {HostName,          NodeWWN,           Manufacturer, FabricName,    NumberofDiscoveredPorts,
                     SubsystemVendorId, SubsystemDeviceId, FunctionType, SerialNumber,  Model,
                     ModelDescription,  PhysicalPortState, PortState,    FamilyCode,    PciFunctionNumber,
                     PciBusNumber,      TargetMode,        VpdModelName, VpdPortNumber, ExtendedAttrSupport};
    const Tags fcoe = {HostName,          NodeWWN,           Manufacturer, FabricName,    NumberofDiscoveredPorts,
                       SubsystemVendorId, SubsystemDeviceId, FunctionType, FamilyCode,    PciFunctionNumber,
                       PciBusNumber,      TargetMode,        VpdModelName, VpdPortNumber, ExtendedAttrSupport};
    for (const uint16_t deviceId : {PELLIX, SILVAR, CASKEL, TAMREL, DIREZOV_G5, DIREZOV_G6, ZEVUDE, ZEVUDE_PLUS})
        EXPECT_EQ(toNames(buildBlock(buildDiscoveryAttributes, port(deviceId)).tags()), toNames(fc))
            << port(deviceId)->model;
    for (const uint16_t deviceId : {DIREZOV_FCOE, BRONDEL_FCOE})
        EXPECT_EQ(toNames(buildBlock(buildDiscoveryAttributes, port(deviceId)).tags()), toNames(fcoe))
            << port(deviceId)->model;
}

TEST_F(AttributeBlocks, DiscoveryBlockOfAnOverheatedAdapterIsComplete)
{
    // The block of a hot adapter has the same attributes as before, but the builder reports that the adapter is too
    // hot.
    sim::Port& hot = port(DIREZOV_G5);
    const Tags whole = buildBlock(buildDiscoveryAttributes, hot).tags();
    constexpr int HOT = 105;  // degrees Celsius
    constexpr bool IS_OVERHEATED = true;
    sim::setTemperature(hot, HOT, IS_OVERHEATED);
    const Block block = buildBlock(buildDiscoveryAttributes, hot);
    EXPECT_EQ(block.status, RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(toNames(block.tags()), toNames(whole));
}

// ---- The block of the host

TEST_F(AttributeBlocks, ServerBlockDescribesTheHost)
{
    // The block contains data of the host. The port has no effect.
    const Block block = buildBlock(buildServerAttributes, port(DIREZOV_G5));
    const Tags expected = {ServerHostName, ServerRepositoryDir, ServerRepositoryDirCopy, RemoteManagerVersion,
                           ServerOsType,   OperatingSystem,     ServerLocalPortCount};
    EXPECT_EQ(toNames(block.tags()), toNames(expected));
    char host[65] = "", repository[256] = "";
    gethostname(host, sizeof host - 1);
    getRepository(repository);
    EXPECT_EQ(block.text(ServerHostName), host);
    EXPECT_EQ(block.text(ServerRepositoryDir), repository);
    EXPECT_EQ(block.text(ServerRepositoryDirCopy), repository);
    EXPECT_EQ(block.text(RemoteManagerVersion), "14.0.326.24");
    EXPECT_THAT(block.text(OperatingSystem), testing::StartsWith("Linux "));
    EXPECT_EQ(block.number(ServerLocalPortCount), RizGetDovoveBoardCount());
}

// ---- Version 2

// Version 2 of an attribute block contains the same attributes as version 1, but with other tags.
struct TagPair {
    uint16_t inVersion2, inVersion1;
};
using TagPairs = std::vector<TagPair>;

static Tags getTagsOfVersion2(const TagPairs& pairs)
{
    Tags tags;
    for (const TagPair& pair : pairs)
        tags.push_back(pair.inVersion2);
    return tags;
}

TEST_F(AttributeBlocks, Version2OfTheAdapterBlockHasTheSameValues)
{
    // The first tag of each pair belongs to version 2, and the second one to version 1. The pairs are in the order of
    // the block.
    constexpr uint16_t VENDOR_SPECIFIC_ID = 0x1003, NOT_IN_VERSION_1 = 0;
    const TagPairs pairs = {{0x1001, HostName},
                            {1, NodeWWN},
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
                            {VENDOR_SPECIFIC_ID, NOT_IN_VERSION_1},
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
                            {0x1006, FamilyCode},
                            {0x1011, DiagVersion}};
    const sim::Port& sli3 = port(PELLIX);
    const Block version2 = buildBlock(buildHbaAttributes2, sli3), version1 = buildBlock(buildHbaAttributes, sli3);
    EXPECT_EQ(version2.tags(), getTagsOfVersion2(pairs));
    for (const auto& [tag2, tag1] : pairs)
        if (tag1 != NOT_IN_VERSION_1) {
            EXPECT_EQ(version2.bytes(tag2), version1.bytes(tag1)) << getAttributeName(tag1);
        }

    // Version 1 does not contain the attribute VENDOR_SPECIFIC_ID. It must have the value that the HBA API reports.
    HBA_ADAPTERATTRIBUTES attributes;
    sim::fillHbaAdapterAttributes(sli3, attributes);
    EXPECT_EQ(version2.number(VENDOR_SPECIFIC_ID), attributes.VendorSpecificID);
}

TEST_F(AttributeBlocks, Version2OfThePortBlockHasTheSameValues)
{
    // The first tag of each pair belongs to version 2, and the second one to version 1. The pairs are in the order of
    // the block.
    const TagPairs pairs = {{0x1001, PortNodeWWN},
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
    const sim::Port& sli3 = port(PELLIX);
    const Block version2 = buildBlock(buildPortAttributes2, sli3), version1 = buildBlock(buildPortAttributes, sli3);
    EXPECT_EQ(version2.tags(), getTagsOfVersion2(pairs));
    for (const auto& [tag2, tag1] : pairs)
        EXPECT_EQ(version2.bytes(tag2), version1.bytes(tag1)) << getAttributeName(tag1);
}

// ---- Changes of attributes

TEST_F(AttributeBlocks, OnlySupportedAttributesWithACorrectSizeCanBeSet)
{
    // The attribute FecEnabled switches forward error correction on. Only SLI-4 adapters support it.
    const HBA_NAME sli3 = wwpnOf(port(PELLIX)), sli4 = wwpnOf(port(DIREZOV_G5));
    const uint32_t one = 1;
    const struct {
        const char* title;
        const HBA_NAME& port;
        uint32_t tag;
        const void* value;
        uint32_t size;
        RM_STATUS status;
    } rows[] = {
        {"valid", sli4, FecEnabled, &one, 4, RM_STATUS_OK},
        {"wrong size", sli4, FecEnabled, &one, 2, RM_STATUS_ERROR_INVALID_ARG},
        {"no value", sli4, FecEnabled, nullptr, 4, RM_STATUS_ERROR_INVALID_ARG},
        {"attribute cannot be set", sli4, PortState, &one, 4, RM_STATUS_ERROR_INVALID_ARG},
        {"unknown speed", sli4, ForcedLinkSpeed, "3", 1, RM_STATUS_ERROR_INVALID_ARG},
        {"empty text", sli4, ForcedLinkSpeed, "", 0, RM_STATUS_ERROR_INVALID_ARG},
        {"only for FCoE ports", sli4, PfcThrottleState, &one, 4, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {"only for newer adapters", sli3, FecEnabled, &one, 4, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
    };
    for (const auto& row : rows)
        EXPECT_EQ(LocalSetAdapterAttribute(&row.port, row.tag, row.value, row.size), row.status) << row.title;
}
