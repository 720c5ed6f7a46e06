// run: simhost
// run: threads
#include <thread>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "rmapi/config/driver/Driver.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/driverlibrary/mailbox/Programs.h"
#include "simulation/testing/AttributeBlocksTest.h"

class HbaAttributes : public AttributeBlocksTest {};

// ---- The attributes of each kind of port, in their order

static const Tags OLDER_FC = {
    HostName,     NodeWWN,       Manufacturer,     NodeSymbolicName,  DriverVersion,     DriverName,
    SerialNumber, Model,         ModelDescription, HardwareVersion,   BootCodeVersion,   FunctionType,
    OemIndicator, NumberOfPorts, FabricName,       SubsystemDeviceId, SubsystemVendorId, VendorId,
    DeviceId,     SliMode,       FirmwareVersion,  OperationalName,   Sli1FwName,        Sli2FwName,
    Sli3FwName,   IeeeAddress,   BootBiosState,    BootBiosVersion,   OpFwRevision,      KernelVersion,
    VpdModelName, VpdPortNumber, DiagVersion,      FamilyCode,        DriverFeatureList, PciFunctionNumber,
    PciBusNumber, RevisionId,    HBATemperature,   AttributeLevel,    TargetMode,        ExtendedAttrSupport};
static const Tags SLI4_FC = {HostName,           NodeWWN,
                             Manufacturer,       NodeSymbolicName,
                             DriverVersion,      DriverName,
                             SerialNumber,       Model,
                             ModelDescription,   HardwareVersion,
                             BootCodeVersion,    FunctionType,
                             OemIndicator,       NumberOfPorts,
                             FabricName,         SubsystemDeviceId,
                             SubsystemVendorId,  VendorId,
                             DeviceId,           SliMode,
                             SpFwVersion,        SpFwName,
                             UlpFwVersion,       UlpFwName,
                             IeeeAddress,        FirmwareVersion,
                             OperationalName,    FirmwareVersionOnFlash,
                             BootBiosVersion,    FCUniversalBIOSVersion,
                             FCx86BIOSVersion,   FCEFIBIOSVersion,
                             FCFCODEVersion,     BootBiosState,
                             IPLFilename,        SecureFwState,
                             ResetNeededState,   VpdModelName,
                             VpdPortNumber,      DiagVersion,
                             FamilyCode,         DriverFeatureList,
                             PciFunctionNumber,  PciBusNumber,
                             RevisionId,         HBATemperature,
                             AttributeLevel,     TargetMode,
                             ExtendedAttrSupport};
// This program has no data of converged adapters, so their attributes are missing.
static const Tags FCOE = {HostName,          NodeWWN,           Manufacturer,       NodeSymbolicName, DriverVersion,
                          DriverName,        FunctionType,      OemIndicator,       NumberOfPorts,    FabricName,
                          SubsystemDeviceId, SubsystemVendorId, VendorId,           DeviceId,         SliMode,
                          SpFwVersion,       SpFwName,          UlpFwVersion,       UlpFwName,        BootBiosState,
                          SecureFwState,     VpdModelName,      VpdPortNumber,      DiagVersion,      FamilyCode,
                          DriverFeatureList, PciFunctionNumber, PciBusNumber,       RevisionId,       HBATemperature,
                          AttributeLevel,    TargetMode,        ExtendedAttrSupport};

TEST_F(HbaAttributes, EachKindOfPortHasItsAttributes)
{
    const struct {
        uint16_t device;
        const Tags& tags;
    } kinds[] = {{0xF100, OLDER_FC}, {0xE100, OLDER_FC}, {0xFE00, OLDER_FC}, {0xFE05, OLDER_FC}, {0xE200, SLI4_FC},
                 {0xE300, SLI4_FC},  {0xF400, SLI4_FC},  {0xF500, SLI4_FC},  {0xE260, FCOE},     {0x0714, FCOE}};
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.device);
        const Block block = buildBlock(buildHbaAttributes, port(kind.device));
        EXPECT_EQ(block.status, RM_STATUS_OK);
        EXPECT_EQ(block.tags(), kind.tags);
    }
}

// Returns the tags from the beginning of the list up to last, including last.
static Tags upTo(const Tags& tags, uint16_t last)
{
    return {tags.begin(), std::find(tags.begin(), tags.end(), last) + 1};
}

TEST_F(HbaAttributes, SomeAdaptersHaveAdditionalAttributes)
{
    // If several adapters have the same serial number, the attribute AdapterIdString distinguishes them.
    sim::Port& chip = port(0xE200, 2);
    const Block shared = buildBlock(buildHbaAttributes, chip);
    EXPECT_TRUE(shared.hasTag(AdapterIdString));

    // The product data contain a list of programs.
    port(0xF100).changeSetting("vpd.V3", "T2:00,T3:00");
    startLocalAdapters();
    EXPECT_EQ(buildBlock(buildHbaAttributes, port(0xF100)).text(VpdV3Text), "T2:00,T3:00");
    constexpr uint16_t VPD_PROGRAM_TYPES = 0x1014;  // the tag in version 2
    EXPECT_EQ(buildBlock(buildHbaAttributes2, port(0xF100)).text(VPD_PROGRAM_TYPES), "T2:00,T3:00");
}

// ---- The values of the attributes

static std::vector<uint8_t> addressOf(const sim::Port& port)
{
    std::vector<uint8_t> address(port->factoryWwpn + 2, std::end(port->factoryWwpn));
    address.resize(8);
    return address;
}

TEST_F(HbaAttributes, OlderAdaptersReportTheirPrograms)
{
    sim::Port& older = port(0xE100);
    const Block block = buildBlock(buildHbaAttributes, older);
    EXPECT_EQ(block.text(DriverVersion), older->driverVersion);
    EXPECT_EQ(block.text(Model), older->model);
    EXPECT_EQ(block.text(FirmwareVersion), older->firmwareVersion);
    EXPECT_EQ(block.text(OperationalName), "SLI-3 Overlay");
    EXPECT_EQ(block.text(Sli2FwName), older->firmwareVersion);
    EXPECT_EQ(block.text(BootBiosVersion), older->optionRomVersion);
    EXPECT_EQ(block.number(FamilyCode), 0xE100u);
    EXPECT_EQ(block.number(BootBiosState), 1u);
    EXPECT_EQ(block.bytes(IeeeAddress), addressOf(older));

    // A disabled boot BIOS is still in the expansion ROM.
    ASSERT_EQ(DisableBootBios(older->board), RM_STATUS_OK);
    const Block disabled = buildBlock(buildHbaAttributes, older);
    EXPECT_EQ(disabled.number(BootBiosState), 0u);
    EXPECT_EQ(disabled.text(BootBiosVersion), older->optionRomVersion);
}

TEST_F(HbaAttributes, EachProgramHasItsRevision)
{
    sim::Port& older = port(0xF100);
    buildBlock(buildHbaAttributes, older);  // the simulated adapter creates its programs when they are first read
    auto& programs = older.record<sim::Programs>("programs");
    for (uint32_t i = 0; i < 4; ++i)  // firmware, SLI-1, SLI-2, SLI-3
        programs.list[i].id.first = (programs.list[i].id.first & 0xFFFF0000) | (i + 1) << 12;
    older.changeSetting("kernel", "0x5000");
    const std::pair<uint16_t, const char*> revisions[] = {{OpFwRevision, "1.00n0"},
                                                          {Sli1FwName, "2.00n0"},
                                                          {Sli2FwName, "3.00n0"},
                                                          {Sli3FwName, "4.00n0"},
                                                          {KernelVersion, "5.00n0"}};
    const Block block = buildBlock(buildHbaAttributes, older);
    for (const auto& [tag, revision] : revisions)
        EXPECT_EQ(block.text(tag), revision) << tag;

    // Early firmware reports one revision for all programs.
    older.changeSetting("old-revision", "1");
    const Block early = buildBlock(buildHbaAttributes, older);
    EXPECT_EQ(early.text(OperationalName), "02026102 (2.02a2)");
    for (const auto& [tag, revision] : revisions)
        EXPECT_EQ(early.text(tag), "") << tag;
}

TEST_F(HbaAttributes, NewerAdaptersReportTheVersionsOfTheirImages)
{
    sim::Port& newer = port(0xE200);
    const struct {
        uint16_t tag;
        const char* key;
        const char* version;
    } images[] = {{BootBiosVersion, "boot-universal", "1.1"}, {FCUniversalBIOSVersion, "boot-universal", "1.1"},
                  {FCx86BIOSVersion, "boot-x86", "1.2"},      {FCEFIBIOSVersion, "boot-efi", "1.3"},
                  {FCFCODEVersion, "boot-fcode", "1.4"},      {IPLFilename, "boot-file", "FILE.IPL"}};
    for (const auto& image : images)
        newer.changeSetting(image.key, image.version);
    copyText(sim::sharedStateOf(newer).flashFirmware, "15.0.1.2");
    newer.changeSetting("second-firmware", "11.2.33.4");

    const Block block = buildBlock(buildHbaAttributes, newer);
    EXPECT_EQ(block.text(SpFwVersion), "12.80n0");
    EXPECT_EQ(block.text(SpFwName), newer->firmwareVersion);
    EXPECT_EQ(block.text(UlpFwVersion), "11.20n0");
    EXPECT_EQ(block.text(UlpFwName), "11.2.33.4");
    for (const auto& image : images)
        EXPECT_EQ(block.text(image.tag), image.version) << image.tag;
    EXPECT_EQ(block.text(FirmwareVersion), newer->firmwareVersion);
    EXPECT_EQ(block.text(FirmwareVersionOnFlash), "15.0.1.2");
    // 1 means that new firmware needs a reset, and 2 means that only other changes need a reset.
    constexpr uint32_t RESET = 1, RESET_FOR_OTHER_CHANGES = 2, NO_RESET = 0xFFFFFFFF;
    EXPECT_EQ(block.number(ResetNeededState), RESET);
    EXPECT_EQ(block.bytes(IeeeAddress), addressOf(newer));
    EXPECT_EQ(buildBlock(buildHbaAttributes, port(0xE300)).number(ResetNeededState), NO_RESET);
    newer.changeSetting("activation", "0");
    newer.changeSetting("activation-csf", "1");
    EXPECT_EQ(buildBlock(buildHbaAttributes, newer).number(ResetNeededState), RESET_FOR_OTHER_CHANGES);
}

TEST_F(HbaAttributes, EachPciIdHasItsTag)
{
    const sim::Port& port = this->port(0x0714);  // this adapter has four different ids
    const Block adapter = buildBlock(buildHbaAttributes, port), discovery = buildBlock(buildDiscoveryAttributes, port);
    EXPECT_EQ(adapter.number(VendorId), port->vendorId);
    EXPECT_EQ(adapter.number(DeviceId), port->deviceId);
    for (const Block& block : {adapter, discovery}) {
        EXPECT_EQ(block.number(SubsystemVendorId), port->subsystemVendorId);
        EXPECT_EQ(block.number(SubsystemDeviceId), port->subsystemId);
    }
}

// Newer converged adapters report whether booting is enabled. Older ones always report that it is.
TEST_F(HbaAttributes, FcoeFunctionsReportWhetherTheyCanBoot)
{
    for (const uint16_t device : {0xE260, 0x0714}) {
        SC_PerformCommonSetBootConfig(port(device)->board, 0);
        const Block block = buildBlock(buildHbaAttributes, port(device));
        EXPECT_EQ(block.number(BootBiosState), device == 0x0714 ? 1u : 0u);
        EXPECT_EQ(block.number(FamilyCode), device);
    }
}

TEST_F(HbaAttributes, ReportsTemperatureAndSecureFirmware)
{
    sim::Port& newest = port(0xF500);
    sim::setTemperature(newest, 57, false);
    const Block block = buildBlock(buildHbaAttributes, newest);
    EXPECT_EQ(block.number(HBATemperature) & 0xFF, 57u);
    EXPECT_EQ(block.number(SecureFwState), 1u);
    EXPECT_EQ(block.number(AttributeLevel), 3u);

    constexpr uint32_t NOT_SUPPORTED = 0xFFFFFFFF;
    const struct {
        uint16_t device;
        const char* isSecured;
        uint32_t state;
    } rows[] = {{0xE200, "1", NOT_SUPPORTED},
                {0xE300, "0", 0},
                {0xE300, "1", 1},
                {0xF400, "0", NOT_SUPPORTED},
                {0xF400, "1", 1}};
    for (const auto& row : rows) {
        port(row.device).changeSetting("secure-firmware", row.isSecured);
        EXPECT_EQ(buildBlock(buildHbaAttributes, port(row.device)).number(SecureFwState), row.state) << row.device;
    }
}

TEST_F(HbaAttributes, AddressThatCannotBeReadConsistsOfOnes)
{
    const sim::Port& port = this->port(0xE200);
    sim::injectFault({.board = port->board, .call = "KDL_IssueDumpMBox", .times = 0, .result = 1});
    EXPECT_EQ(buildBlock(buildHbaAttributes, port).bytes(IeeeAddress),
              (std::vector<uint8_t>{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0}));
}

// ---- Blocks that end early, but are valid

TEST_F(HbaAttributes, BlockOfAnOverheatedAdapterEndsWithItsTemperature)
{
    sim::Port& hot = port(0xE200);
    sim::setTemperature(hot, 105, true);
    const Block block = buildBlock(buildHbaAttributes, hot);
    EXPECT_EQ(block.status, RM_STATUS_ERROR_HBA_OVERHEAT);
    Tags expected = upTo(SLI4_FC, FabricName);
    expected.push_back(HBATemperature);
    EXPECT_EQ(block.tags(), expected);
    EXPECT_EQ(block.number(HBATemperature), TEMPERATURE_CRITICAL);
}

// Without product data, the model comes from a table that does not contain all families.
TEST_F(HbaAttributes, AdapterWithoutProductDataHasTheModelOfItsFamily)
{
    const Block unknown = buildBlock(buildHbaAttributes, port(0xF900));
    EXPECT_EQ(unknown.status, RM_STATUS_ERROR);
    EXPECT_EQ(unknown.tags(), upTo(OLDER_FC, DriverName));

    port(0xF100).changeSetting("vpd", "none");
    copyText(port(0xF100)->model, "from the HBA API");
    startLocalAdapters();
    const Block known = buildBlock(buildHbaAttributes, port(0xF100));
    EXPECT_EQ(known.status, RM_STATUS_OK);
    EXPECT_FALSE(known.hasTag(VpdModelName));
    EXPECT_EQ(known.text(Model), "KZ8000");
    EXPECT_EQ(known.text(ModelDescription), "Pellix-X: Ferrant Fibre Channel Host Adapter");
}

// Driver parameters are read and set by the type of the driver, so this type is also needed if the block of the adapter
// ends early.
TEST_F(HbaAttributes, DriverVersionCanBeReadWithoutABlock)
{
    sim::setTemperature(port(0xE200), 105, true);
    for (const uint16_t device : {0xF900, 0xE200}) {
        EXPECT_NE(buildBlock(buildHbaAttributes, port(device)).status, RM_STATUS_OK);
        std::string version;
        EXPECT_EQ(readDriverVersion(wwpnOf(port(device)), version), RM_STATUS_OK);
        EXPECT_EQ(version, port(device)->driverVersion);
        uint32_t type = 0;
        EXPECT_EQ(GetDriverType(wwpnOf(port(device)), 0, &type), RM_STATUS_OK);
        EXPECT_EQ(type, 5u);
    }
}

// The test closes the semaphores while the builder calls the HBA API. So the builder can send no commands to the
// adapter.
TEST_F(HbaAttributes, BlockHasNoFirmwareVersionsIfTheAdapterCannotBeRead)
{
    const auto buildWhileSemaphoresClose = [&](Builder builder, const sim::Port& port) {
        sim::HeldCall call({.board = port->board, .call = "HBA_GetAdapterPortAttributes"});
        std::thread closer([&] {
            call.waitUntilMade();
            closeHbaSemaphore();
            call.release();
        });
        const Block block = buildBlock(builder, port);
        closer.join();
        startLocalAdapters();
        return block;
    };
    const Block older = buildWhileSemaphoresClose(buildHbaAttributes, port(0xF100));
    EXPECT_EQ(older.status, RM_STATUS_OK);
    EXPECT_EQ(older.tags(), upTo(OLDER_FC, FirmwareVersion));

    const Block newer = buildWhileSemaphoresClose(buildHbaAttributes, port(0xE200));
    EXPECT_EQ(newer.status, RM_STATUS_OK);
    Tags withoutFirmware = upTo(SLI4_FC, SliMode);
    withoutFirmware.insert(withoutFirmware.end(), std::find(SLI4_FC.begin(), SLI4_FC.end(), VpdModelName),
                           SLI4_FC.end());
    EXPECT_EQ(newer.tags(), withoutFirmware);
}

// ---- The HBA API

TEST_F(HbaAttributes, StaleDataAreReadASecondTime)
{
    const struct {
        const char* call;
        HBA_STATUS result;
        uint32_t times;
        RM_STATUS status;
    } rows[] = {
        {"HBA_GetAdapterAttributes", HBA_STATUS_ERROR_STALE_DATA, 1, RM_STATUS_OK},
        {"HBA_GetAdapterAttributes", HBA_STATUS_ERROR_STALE_DATA, 2, HBA_STATUS_ERROR_STALE_DATA},
        {"HBA_GetAdapterAttributes", HBA_STATUS_ERROR_ARG, 1, HBA_STATUS_ERROR_ARG},
        {"HBA_GetAdapterPortAttributes", HBA_STATUS_ERROR_STALE_DATA, 2, RM_STATUS_OK},
        {"HBA_GetAdapterPortAttributes", HBA_STATUS_ERROR_ARG, 1, HBA_STATUS_ERROR_ARG},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(row.call) + " " + std::to_string(row.result) + " x " + std::to_string(row.times));
        sim::removeAllFaults();
        sim::injectFault({.call = row.call, .times = row.times, .result = int32_t(row.result), .takesEffect = true});
        const Block block = buildBlock(buildHbaAttributes, port(0xE200));
        EXPECT_EQ(block.status, row.status);
        // After a failure, the builder has not changed the used size.
        EXPECT_EQ(block.usedSize, row.status ? 0xAAAA : buildBlock(buildHbaAttributes, port(0xE200)).usedSize);
    }
}

TEST_F(HbaAttributes, BlockOfAnUnknownPortIsNotChanged)
{
    const HBA_NAME unknown{{0x10, 0, 2, 0xD0, 0xF0, 1, 2, 3}};
    const Block block(BUFFER_SIZE, [&](auto... arguments) { return buildHbaAttributes(&unknown, arguments...); });
    EXPECT_EQ(block.status, RM_STATUS_ERROR_NOT_FOUND);
    EXPECT_EQ(block.count(), 0xAAAAAAAA);
    EXPECT_EQ(block.usedSize, 0xAAAA);
}
