// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <thread>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "rmapi/attributes/tests/AttributeNames.h"
#include "rmapi/config/driver/Driver.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/driverlibrary/mailbox/Programs.h"
#include "simulation/testing/AttributeBlocksTest.h"

class HbaAttributes : public AttributeBlocksTest {};

// ---- The attributes of each kind of port, in their order

static const Tags SLI3_FC = {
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
// The block of an FCoE function can also have attributes that come from the management service for converged adapters.
// This test runs without this service, so the list does not contain these attributes.
static const Tags FCOE = {HostName,          NodeWWN,           Manufacturer,       NodeSymbolicName, DriverVersion,
                          DriverName,        FunctionType,      OemIndicator,       NumberOfPorts,    FabricName,
                          SubsystemDeviceId, SubsystemVendorId, VendorId,           DeviceId,         SliMode,
                          SpFwVersion,       SpFwName,          UlpFwVersion,       UlpFwName,        BootBiosState,
                          SecureFwState,     VpdModelName,      VpdPortNumber,      DiagVersion,      FamilyCode,
                          DriverFeatureList, PciFunctionNumber, PciBusNumber,       RevisionId,       HBATemperature,
                          AttributeLevel,    TargetMode,        ExtendedAttrSupport};

TEST_F(HbaAttributes, BlockOfEachKindOfPortIsComplete)
{
    // Each block must contain exactly the attributes that the list for its kind of port contains, in the same order.
    // toNames() only makes the message of a failure readable.
    const struct {
        uint16_t deviceId;
        const Tags& tags;
    } rows[] = {{PELLIX, SLI3_FC},     {SILVAR, SLI3_FC},     {CASKEL, SLI3_FC}, {TAMREL, SLI3_FC},
                {DIREZOV_G5, SLI4_FC}, {DIREZOV_G6, SLI4_FC}, {ZEVUDE, SLI4_FC}, {ZEVUDE_PLUS, SLI4_FC},
                {DIREZOV_FCOE, FCOE},  {BRONDEL_FCOE, FCOE}};
    for (const auto& row : rows) {
        SCOPED_TRACE(port(row.deviceId)->model);
        const Block block = buildBlock(buildHbaAttributes, port(row.deviceId));
        EXPECT_EQ(block.status, RM_STATUS_OK);
        EXPECT_EQ(toNames(block.tags()), toNames(row.tags));
    }
}

static Tags getTagsUpToAndIncluding(const Tags& tags, uint16_t last)
{
    return {tags.begin(), std::find(tags.begin(), tags.end(), last) + 1};
}

TEST_F(HbaAttributes, SomeAdaptersHaveAdditionalAttributes)
{
    // A card with two ASICs counts as two adapters with the same serial number. Only the attribute AdapterIdString
    // distinguishes them. The third port of this kind belongs to such a card.
    constexpr int THIRD_PORT = 2;
    EXPECT_TRUE(buildBlock(buildHbaAttributes, port(DIREZOV_G5, THIRD_PORT)).hasTag(AdapterIdString));

    // The product data of this adapter contain a list of programs. Versions 1 and 2 of the block return this list.
    port(PELLIX).changeSetting("vpd.V3", "T2:00,T3:00");
    // Start the library again, so that it reads the changed data.
    initializeLocalAdapters();
    EXPECT_EQ(buildBlock(buildHbaAttributes, port(PELLIX)).text(VpdV3Text), "T2:00,T3:00");
    constexpr uint16_t VPD_PROGRAM_TYPES = 0x1014;  // the tag in version 2, in place of VpdV3Text
    EXPECT_EQ(buildBlock(buildHbaAttributes2, port(PELLIX)).text(VPD_PROGRAM_TYPES), "T2:00,T3:00");
}

// ---- The values of the attributes

// Returns the expected value of the attribute IeeeAddress: the last 6 bytes of the WWPN that the port got in the
// factory, and two zeros.
static std::vector<uint8_t> getIeeeAddress(const sim::Port& port)
{
    std::vector<uint8_t> address(port->factoryWwpn + 2, std::end(port->factoryWwpn));
    address.resize(8);
    return address;
}

TEST_F(HbaAttributes, BlockOfSli3AdapterContainsItsModelAndVersions)
{
    // The simulated adapter has known values, and the block must contain them.
    sim::Port& sli3 = port(SILVAR);
    constexpr uint32_t ENABLED = 1, DISABLED = 0;
    const Block block = buildBlock(buildHbaAttributes, sli3);
    EXPECT_EQ(block.text(DriverVersion), sli3->driverVersion);
    EXPECT_EQ(block.text(Model), sli3->model);
    EXPECT_EQ(block.text(FirmwareVersion), sli3->firmwareVersion);
    EXPECT_EQ(block.text(OperationalName), "SLI-3 Overlay");
    EXPECT_EQ(block.text(Sli2FwName), sli3->firmwareVersion);
    EXPECT_EQ(block.text(BootBiosVersion), sli3->optionRomVersion);
    EXPECT_EQ(block.number(FamilyCode), SILVAR);
    EXPECT_EQ(block.number(BootBiosState), ENABLED);
    EXPECT_EQ(block.bytes(IeeeAddress), getIeeeAddress(sli3));

    // The boot BIOS is disabled. It is still in the expansion ROM, so the block still contains its version.
    ASSERT_EQ(DisableBootBios(sli3->board), RM_STATUS_OK);
    const Block disabled = buildBlock(buildHbaAttributes, sli3);
    EXPECT_EQ(disabled.number(BootBiosState), DISABLED);
    EXPECT_EQ(disabled.text(BootBiosVersion), sli3->optionRomVersion);
}

TEST_F(HbaAttributes, BlockContainsTheRevisionOfEachProgram)
{
    // The firmware, the three overlays and the kernel get different revisions. The revision is in the lower 16 bits of
    // a program id: 0x1000 means 1.00n0.
    constexpr uint32_t NEW_REVISIONS[] = {0x1000, 0x2000, 0x3000, 0x4000}, ID_WITHOUT_REVISION = 0xFFFF0000;
    sim::Port& sli3 = port(PELLIX);
    buildBlock(buildHbaAttributes, sli3);  // the simulated adapter creates its programs when they are first read
    auto& programs = sli3.record<sim::Programs>("programs");
    for (size_t i = 0; i < std::size(NEW_REVISIONS); ++i) {
        uint32_t& id = programs.list[i].id.first;
        id = (id & ID_WITHOUT_REVISION) | NEW_REVISIONS[i];
    }
    sli3.changeSetting("kernel", "0x5000");
    const std::pair<uint16_t, const char*> revisions[] = {{OpFwRevision, "1.00n0"},
                                                          {Sli1FwName, "2.00n0"},
                                                          {Sli2FwName, "3.00n0"},
                                                          {Sli3FwName, "4.00n0"},
                                                          {KernelVersion, "5.00n0"}};
    const Block block = buildBlock(buildHbaAttributes, sli3);
    for (const auto& [tag, revision] : revisions)
        EXPECT_EQ(block.text(tag), revision) << getAttributeName(tag);

    // Early firmware reports only its own version, here 2.02a2, which becomes a part of OperationalName. The other
    // attributes are empty.
    sli3.changeSetting("old-revision", "1");
    const Block early = buildBlock(buildHbaAttributes, sli3);
    EXPECT_EQ(early.text(OperationalName), "02026102 (2.02a2)");
    for (const auto& [tag, unused] : revisions)
        EXPECT_EQ(early.text(tag), "") << getAttributeName(tag);
}

TEST_F(HbaAttributes, BlockOfSli4AdapterContainsItsVersions)
{
    // Set the versions of the boot code. Two attributes contain the version that the setting "boot-universal" sets.
    sim::Port& sli4 = port(DIREZOV_G5);
    const struct {
        uint16_t tag;
        const char* setting;  // of the simulated adapter
        const char* version;
    } images[] = {{BootBiosVersion, "boot-universal", "1.1"}, {FCUniversalBIOSVersion, "boot-universal", "1.1"},
                  {FCx86BIOSVersion, "boot-x86", "1.2"},      {FCEFIBIOSVersion, "boot-efi", "1.3"},
                  {FCFCODEVersion, "boot-fcode", "1.4"},      {IPLFilename, "boot-file", "FILE.IPL"}};
    for (const auto& image : images)
        sli4.changeSetting(image.setting, image.version);

    // The adapter runs the firmware 12.8.351.47. The attributes SpFwVersion and UlpFwVersion come from numbers, which
    // contain only the first two parts of a version. The library adds "0n0": 12.8.351.47 becomes 12.80n0, and 11.2.33.4
    // becomes 11.20n0.
    copyText(sim::getSharedAdapterState(sli4).flashFirmware, "15.0.1.2");
    sli4.changeSetting("second-firmware", "11.2.33.4");

    const Block block = buildBlock(buildHbaAttributes, sli4);
    EXPECT_EQ(block.text(SpFwVersion), "12.80n0");
    EXPECT_EQ(block.text(SpFwName), sli4->firmwareVersion);
    EXPECT_EQ(block.text(UlpFwVersion), "11.20n0");
    EXPECT_EQ(block.text(UlpFwName), "11.2.33.4");
    for (const auto& image : images)
        EXPECT_EQ(block.text(image.tag), image.version) << getAttributeName(image.tag);
    EXPECT_EQ(block.text(FirmwareVersion), sli4->firmwareVersion);
    EXPECT_EQ(block.text(FirmwareVersionOnFlash), "15.0.1.2");
    EXPECT_EQ(block.bytes(IeeeAddress), getIeeeAddress(sli4));

    // The adapter needs a reset, because only then it runs the firmware from its flash. Another adapter has no new
    // firmware, and needs no reset.
    constexpr uint32_t RESET_FOR_FIRMWARE = 1, RESET_FOR_OTHER_CHANGES = 2, NO_RESET = 0xFFFFFFFF;
    EXPECT_EQ(block.number(ResetNeededState), RESET_FOR_FIRMWARE);
    EXPECT_EQ(buildBlock(buildHbaAttributes, port(DIREZOV_G6)).number(ResetNeededState), NO_RESET);

    // The new firmware no longer needs a reset, but another change does.
    sli4.changeSetting("activation", "0");      // what the new firmware needs: nothing
    sli4.changeSetting("activation-csf", "1");  // whether other changes are waiting
    EXPECT_EQ(buildBlock(buildHbaAttributes, sli4).number(ResetNeededState), RESET_FOR_OTHER_CHANGES);
}

TEST_F(HbaAttributes, BlocksContainEachPciIdWithTheRightTag)
{
    // This adapter has four different PCI ids. So the test would fail if two of them were exchanged.
    const sim::Port& port = this->port(BRONDEL_FCOE);
    const Block adapter = buildBlock(buildHbaAttributes, port), discovery = buildBlock(buildDiscoveryAttributes, port);
    EXPECT_EQ(adapter.number(VendorId), port->vendorId);
    EXPECT_EQ(adapter.number(DeviceId), port->deviceId);
    for (const Block& block : {adapter, discovery}) {
        EXPECT_EQ(block.number(SubsystemVendorId), port->subsystemVendorId);
        EXPECT_EQ(block.number(SubsystemDeviceId), port->subsystemId);
    }
}

TEST_F(HbaAttributes, BlockOfFcoeFunctionShowsWhetherTheHostCanBootFromIt)
{
    // Booting is disabled on both adapters. Direzov adapters report this, but Brondel adapters always report that
    // booting is enabled.
    constexpr uint32_t ENABLED = 1, DISABLED = 0;
    for (const auto& [deviceId, expectedState] : {std::pair{DIREZOV_FCOE, DISABLED}, {BRONDEL_FCOE, ENABLED}}) {
        const sim::Port& port = this->port(deviceId);
        SCOPED_TRACE(port->model);
        SC_PerformCommonSetBootConfig(port->board, DISABLED);
        const Block block = buildBlock(buildHbaAttributes, port);
        EXPECT_EQ(block.number(BootBiosState), expectedState);
        EXPECT_EQ(block.number(FamilyCode), deviceId);
    }
}

TEST_F(HbaAttributes, BlockContainsTemperatureAndStateOfSecureFirmware)
{
    constexpr uint32_t DISABLED = 0, ENABLED = 1, NOT_SUPPORTED = 0xFFFFFFFF;  // states of secure firmware
    constexpr uint32_t CELSIUS = 57, CELSIUS_MASK = 0xFF;  // the other bits of the temperature are its thresholds
    constexpr bool NOT_OVERHEATED = false;
    // The simulated ZEVUDE_PLUS adapter runs only secure firmware. This is its initial setting.
    sim::Port& newest = port(ZEVUDE_PLUS);
    sim::setTemperature(newest, CELSIUS, NOT_OVERHEATED);
    const Block block = buildBlock(buildHbaAttributes, newest);
    EXPECT_EQ(block.number(HBATemperature) & CELSIUS_MASK, CELSIUS);
    EXPECT_EQ(block.number(SecureFwState), ENABLED);
    EXPECT_EQ(block.number(AttributeLevel), 3u) << "this value is the same for all adapters";

    // DIREZOV_G5 adapters never report the state of secure firmware. ZEVUDE adapters report this state only if secure
    // firmware is enabled.
    const struct {
        uint16_t deviceId;
        const char* isSecured;  // "1" if secure firmware is enabled
        uint32_t state;
    } rows[] = {{DIREZOV_G5, "1", NOT_SUPPORTED},
                {DIREZOV_G6, "0", DISABLED},
                {DIREZOV_G6, "1", ENABLED},
                {ZEVUDE, "0", NOT_SUPPORTED},
                {ZEVUDE, "1", ENABLED}};
    for (const auto& row : rows) {
        const sim::Port& port = this->port(row.deviceId);
        port.changeSetting("secure-firmware", row.isSecured);
        EXPECT_EQ(buildBlock(buildHbaAttributes, port).number(SecureFwState), row.state)
            << port->model << " with the setting " << row.isSecured;
    }
}

TEST_F(HbaAttributes, AddressThatCannotBeReadConsistsOfOnes)
{
    // All commands that could read the IEEE address from the adapter fail. The attribute then has a value that means
    // "unknown".
    const sim::Port& port = this->port(DIREZOV_G5);
    sim::injectFault({.board = port->board, .call = "KDL_IssueDumpMBox", .times = sim::ALL_CALLS, .result = 1});
    EXPECT_EQ(buildBlock(buildHbaAttributes, port).bytes(IeeeAddress),
              (std::vector<uint8_t>{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0}));
}

// ---- Blocks that end early, but are valid

TEST_F(HbaAttributes, BlockOfAnOverheatedAdapterEndsWithItsTemperature)
{
    // An overheated adapter has stopped. So the block contains only the attributes that come before the temperature.
    constexpr bool OVERHEATED = true;
    constexpr int HOT = 105;  // degrees Celsius
    sim::Port& hot = port(DIREZOV_G5);
    sim::setTemperature(hot, HOT, OVERHEATED);
    const Block block = buildBlock(buildHbaAttributes, hot);
    EXPECT_EQ(block.status, RM_STATUS_ERROR_HBA_OVERHEAT);
    const Tags expected = joinTags({getTagsUpToAndIncluding(SLI4_FC, FabricName), {HBATemperature}});
    EXPECT_EQ(toNames(block.tags()), toNames(expected));
    EXPECT_EQ(block.number(HBATemperature), TEMPERATURE_CRITICAL);
}

TEST_F(HbaAttributes, AdapterWithoutProductDataHasAModel)
{
    // The two adapters in this test have no product data, so the library searches for their models in a table. The
    // table does not contain the family of the first adapter. Its model comes from the HBA API, and only the attributes
    // with product data are missing.
    Tags expected = SLI3_FC;
    std::erase(expected, VpdModelName);
    std::erase(expected, VpdPortNumber);
    const Block old = buildBlock(buildHbaAttributes, port(DRAXIL));
    EXPECT_EQ(old.status, RM_STATUS_OK);
    EXPECT_EQ(toNames(old.tags()), toNames(expected));
    EXPECT_EQ(old.text(Model), port(DRAXIL)->model);
    EXPECT_EQ(old.text(ModelDescription), port(DRAXIL)->modelDescription);
    EXPECT_EQ(buildBlock(buildDiscoveryAttributes, port(DRAXIL)).status, RM_STATUS_OK);

    // The table contains the family of the second adapter. The block contains the model from the table, and not the
    // model that the HBA API reports.
    port(PELLIX).changeSetting("vpd", "none");
    copyText(port(PELLIX)->model, "from the HBA API");
    initializeLocalAdapters();
    const Block known = buildBlock(buildHbaAttributes, port(PELLIX));
    EXPECT_EQ(known.status, RM_STATUS_OK);
    EXPECT_FALSE(known.hasTag(VpdModelName));
    EXPECT_EQ(known.text(Model), "KZ8000");
    EXPECT_EQ(known.text(ModelDescription), "Pellix-X: Ferrant Fibre Channel Host Adapter");

    // If the PCI ids cannot be read, the library cannot find the adapter in the table. So the block ends before the
    // model. DriverName is its last attribute.
    sim::injectFault(
        {.board = port(PELLIX)->board, .call = "KDL_ReadPciCfg", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    initializeLocalAdapters();
    const Block unknown = buildBlock(buildHbaAttributes, port(PELLIX));
    EXPECT_EQ(unknown.status, RM_STATUS_ERROR);
    EXPECT_EQ(toNames(unknown.tags()), toNames(getTagsUpToAndIncluding(SLI3_FC, DriverName)));
    EXPECT_EQ(buildBlock(buildDiscoveryAttributes, port(PELLIX)).status, RM_STATUS_ERROR);
}

TEST_F(HbaAttributes, DriverVersionCanBeReadEvenIfTheBlockEndsEarly)
{
    // Two adapters are too hot. So buildHbaAttributes() fails, but the version and the type of the driver must still be
    // found.
    constexpr uint32_t LINUX_DRIVER_FROM_VERSION_8 = 5;
    constexpr HBA_HANDLE UNUSED_HANDLE = 0;
    constexpr int HOT = 105;  // degrees Celsius
    constexpr bool OVERHEATED = true;
    for (const uint16_t deviceId : {PELLIX, DIREZOV_G5}) {
        sim::Port& port = this->port(deviceId);
        SCOPED_TRACE(port->model);
        sim::setTemperature(port, HOT, OVERHEATED);
        EXPECT_NE(buildBlock(buildHbaAttributes, port).status, RM_STATUS_OK);
        std::string version;
        EXPECT_EQ(readDriverVersion(wwpnOf(port), version), RM_STATUS_OK);
        EXPECT_EQ(version, port->driverVersion);
        uint32_t type = 0;
        EXPECT_EQ(GetDriverType(wwpnOf(port), UNUSED_HANDLE, &type), RM_STATUS_OK);
        EXPECT_EQ(type, LINUX_DRIVER_FROM_VERSION_8);
    }
}

TEST_F(HbaAttributes, BlockHasNoFirmwareVersionsIfTheAdapterCannotBeRead)
{
    // Builds a block, and closes the semaphores while the builder calls the HBA API. After that, the builder cannot
    // send commands to the adapter, so it cannot read the firmware versions.
    const auto buildWhileSemaphoresClose = [&](Builder builder, const sim::Port& port) {
        sim::HeldCall call({.board = port->board, .call = "HBA_GetAdapterPortAttributes"});
        std::thread closer([&] {
            call.waitUntilCallIsMade();
            closeHbaSemaphore();
            call.release();
        });
        const Block block = buildBlock(builder, port);
        closer.join();
        initializeLocalAdapters();  // creates the semaphores again
        return block;
    };

    // The block of an SLI-3 adapter ends with FirmwareVersion, which the HBA API reports. The versions that must be
    // read from the adapter are missing.
    const Block sli3 = buildWhileSemaphoresClose(buildHbaAttributes, port(PELLIX));
    EXPECT_EQ(sli3.status, RM_STATUS_OK);
    EXPECT_EQ(toNames(sli3.tags()), toNames(getTagsUpToAndIncluding(SLI3_FC, FirmwareVersion)));

    // For an SLI-4 adapter, only the firmware versions are missing: the attributes between SliMode and VpdModelName,
    // which the builder must read from the adapter.
    const Block sli4 = buildWhileSemaphoresClose(buildHbaAttributes, port(DIREZOV_G5));
    EXPECT_EQ(sli4.status, RM_STATUS_OK);
    const Tags beforeVersions = getTagsUpToAndIncluding(SLI4_FC, SliMode),
               afterVersions(std::find(SLI4_FC.begin(), SLI4_FC.end(), VpdModelName), SLI4_FC.end());
    EXPECT_EQ(toNames(sli4.tags()), toNames(joinTags({beforeVersions, afterVersions})));
}

// ---- The HBA API

TEST_F(HbaAttributes, StaleDataAreReadASecondTime)
{
    // If the HBA API reports that its data are stale, buildHbaAttributes() reads them once more. If they are still
    // stale, the function accepts them from HBA_GetAdapterPortAttributes(), but not from HBA_GetAdapterAttributes().
    constexpr uint16_t UNCHANGED = 0xAAAA;  // the used size before the call; a builder that fails does not change it
    const uint16_t wholeSize = buildBlock(buildHbaAttributes, port(DIREZOV_G5)).usedSize;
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
        SCOPED_TRACE(testing::Message() << row.call << " returns " << row.result << ", " << row.times << " times");
        sim::removeAllFaults();
        // With "callTakesEffect", the call returns its data in spite of the error.
        sim::injectFault(
            {.call = row.call, .times = row.times, .result = int32_t(row.result), .callTakesEffect = true});
        const Block block = buildBlock(buildHbaAttributes, port(DIREZOV_G5));
        EXPECT_EQ(block.status, row.status);
        EXPECT_EQ(block.usedSize, row.status == RM_STATUS_OK ? wholeSize : UNCHANGED);
    }
}

TEST_F(HbaAttributes, BlockOfAnUnknownPortIsNotChanged)
{
    // The class Block sets these values before it calls the builder.
    constexpr uint32_t INITIAL_COUNT = 0xAAAAAAAA;
    constexpr uint16_t INITIAL_SIZE = 0xAAAA;
    const HBA_NAME unknown{{0x10, 0, 2, 0xD0, 0xF0, 1, 2, 3}};
    const Block block(BUFFER_SIZE, [&](auto... arguments) { return buildHbaAttributes(&unknown, arguments...); });
    EXPECT_EQ(block.status, RM_STATUS_ERROR_NOT_FOUND);
    EXPECT_EQ(block.count(), INITIAL_COUNT);
    EXPECT_EQ(block.usedSize, INITIAL_SIZE);
}
