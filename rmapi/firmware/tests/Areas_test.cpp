// run: simhost --scenario firmware.scn --speed 50
// What the flash of the older adapters holds after each kind of file, and what runs.
#include "rmapi/firmware/Areas.h"

#include "rmapi/firmware/DownloadPaths.h"
#include "rmapi/firmware/checks/ImageFile.h"
#include "simulation/testing/FirmwareTest.h"

namespace {

class Areas : public FirmwareTest {
protected:
    static uint32_t areaCommands(const sim::Port& port) { return sim::callCount(port->board, "", MBX_LOAD_AREA); }
    static std::string inExpansionRom(const sim::Port& port)
    {
        return sim::decodeVersion(flashOf(port).expansionRom.first);
    }
    static std::string bootState(const sim::Port& port)
    {
        BootBiosImages images;
        return IsBootBiosEnabled(port->board, &images) == 1 ? "on" : "off";
    }

    const sim::Port& pellix = port(0xF100);
    const sim::Port& quenor = port(0xF180);
    const sim::Port& flat = port(0xF900);
};

}  // namespace

TEST_F(Areas, ChainUpdatesEachFamily)
{
    for (const uint16_t device : {0xF900, 0xF980, 0xF100, 0xF180, 0xFE00, 0xFE05}) {
        SCOPED_TRACE(testing::Message() << std::hex << device);
        const sim::Port& adapter = port(device);
        const auto family = static_cast<uint16_t>(AdapterFamily(adapter->board));
        const image::Release& release = device == 0xF180 ? SIGNED_RELEASE : NEW_RELEASE;
        ASSERT_EQ(downloadFirmware(adapter, "new.all", image::createAllFile(family, release)), 0u);
        for (const image::Program& program : image::programsOf(family, release)) {
            EXPECT_EQ(readStoredImage(adapter, image::programIdOf(program)), image::createPrgImage(program));
            EXPECT_EQ(programVersions(adapter, program.type), program.version) << "the one that it replaces is gone";
        }
        EXPECT_EQ(readAttribute(adapter, FirmwareVersion), "3.21a5");
        EXPECT_EQ(readAttribute(adapter, Sli2FwName), "3.21a5");
        EXPECT_EQ(readAttribute(adapter, BootCodeVersion), "6.13b2");
        EXPECT_EQ(readAttribute(adapter, BootBiosVersion), "6.13b2");
    }
    EXPECT_EQ(readStoredImage(pellix, sim::Area::Kernel), imageBodyOf(image::createAwcImage(0xF100, NEW_RELEASE)));
    EXPECT_EQ(readStoredImage(pellix, sim::Area::Boot), imageBodyOf(image::createBwcImage(0x79, "6.13b2", 0xF100)));
    EXPECT_EQ(readStoredImage(quenor, sim::Area::Loader), imageBodyOf(image::createFwcImage(0x30, "3.21a5", 2)));
    EXPECT_EQ(inExpansionRom(pellix), "6.13b2");
}

TEST_F(Areas, SingleProgramDeletesNothing)
{
    ASSERT_EQ(downloadFirmware(pellix, "new.prg", createPrgImage(0xF100, Firmware)), 0u);
    EXPECT_EQ(readAttribute(pellix, FirmwareVersion), "3.21a5");
    EXPECT_EQ(readAttribute(pellix, Sli2FwName), "2.02a2");
    EXPECT_EQ(programVersions(pellix, Firmware), "2.02a2 3.21a5");

    ASSERT_EQ(downloadFirmware(pellix, "boot.prg", createPrgImage(0xF100, BootBios)), 0u);
    EXPECT_EQ(inExpansionRom(pellix), "6.13b2");
    EXPECT_EQ(downloadFirmware(pellix, "test.prg", image::createPrgImage({Test, 0x11, "1.10a1"})), 0u);
    EXPECT_EQ(downloadFirmware(pellix, "tool.prg", image::createPrgImage({Utility, 0x78, "1.10a1"})), 1u);
    EXPECT_EQ(downloadFirmware(pellix, "other.prg", createPrgImage(0xFE00, Firmware)), 194u);

    pellix.changeSetting("vpd.V3", "T2:E3");
    EXPECT_EQ(downloadFirmware(pellix, "new.prg", createPrgImage(0xF100, Firmware)), 194u);
    EXPECT_EQ(downloadFirmware(pellix, "other.prg", createPrgImage(0xFE00, Firmware)), 0u);
    const sim::Port& oem = port(0xF100, 1);
    oem.changeSetting("vpd.V3", "T2:E3");
    EXPECT_EQ(downloadFirmware(oem, "new.prg", createPrgImage(0xF100, Firmware)), 0u);
}

TEST_F(Areas, ImageWithOneOverlayLeavesTheOthers)
{
    ASSERT_EQ(DisableBootBios(pellix->board), 0u);
    std::vector<image::Program> programs = {image::programOf(0xF100, Sli2, NEW_RELEASE), {Utility, 0x78, "1.10a1"}};
    for (uint8_t id = 1; id <= 12; ++id)
        programs.push_back({Test, id, "1.10a1", 64});
    ASSERT_EQ(downloadFirmware(pellix, "new.dwc", image::createDwcImage(0x73, "3.21a5", programs)), 0u);
    EXPECT_EQ(programVersions(pellix, Sli2), "3.21a5");
    EXPECT_EQ(programVersions(pellix, Firmware) + programVersions(pellix, Sli1) + programVersions(pellix, Sli3),
              "2.02a22.02a22.02a2");
    EXPECT_EQ(programVersions(pellix, BootBios), "5.30a7") << "it is only switched off";
    EXPECT_EQ(programVersions(pellix, Utility), "") << "left out";
    EXPECT_EQ(readStoredImage(pellix, image::programIdOf(programs.back())), image::createPrgImage(programs.back()));
    EXPECT_EQ(areaCommands(pellix), 0u);
}

TEST_F(Areas, FullFlashIsCleaned)
{
    // The factory's programs, and 3 KB.
    const image::Release between{"2.50a1"};
    pellix.changeSetting("flash-capacity", std::to_string(0x21000 + 3072));
    ASSERT_EQ(downloadFirmware(pellix, "between.prg", createPrgImage(0xF100, Firmware, between)), 0u);
    ASSERT_EQ(DisableBootBios(pellix->board), 0u);
    ASSERT_EQ(downloadFirmware(pellix, "new.dwc", image::createDwcImage(0xF100, {"3.21a5"})), 0u);
    EXPECT_EQ(programVersions(pellix, Firmware), "3.21a5");
    EXPECT_EQ(programVersions(pellix, BootBios), "5.30a7");

    // What cannot fit leaves what runs; a single program takes the place of all of its type.
    pellix.changeSetting("flash-capacity", std::to_string(0x10000 + 3072));
    EXPECT_EQ(downloadFirmware(pellix, "between.dwc", image::createDwcImage(0xF100, between)), 1u);
    EXPECT_TRUE(restartPort(pellix));
    EXPECT_EQ(downloadFirmware(pellix, "between.prg", createPrgImage(0xF100, Firmware, between)), 0u);
    EXPECT_EQ(programVersions(pellix, Firmware), "2.50a1");
}

TEST_F(Areas, KernelThatRunsIsSkippedInAChain)
{
    const std::string same = image::createAwcImage(0x78, "2.02a2"),
                      chain = image::joinImages({same, image::createDwcImage(0xF100, NEW_RELEASE)});
    ASSERT_EQ(downloadFirmware(pellix, "new.all", chain), 0u);
    EXPECT_EQ(areaCommands(pellix), 0u);
    ASSERT_EQ(downloadFirmware(pellix, "same.awc", same), 0u);
    EXPECT_EQ(readStoredImage(pellix, sim::Area::Kernel), imageBodyOf(same));

    sim::resetCallCounts();
    ASSERT_EQ(downloadFirmware(pellix, "new.all", chain), 0u);
    EXPECT_EQ(areaCommands(pellix), 0u) << "what was written runs since the reset";
    EXPECT_EQ(UpdateDraxilFirmware(pellix->board, folder.path("new.all").c_str()), 0u);
    EXPECT_GT(areaCommands(pellix), 0u) << "nobody knows the marks of a port that is not held";
}

TEST_F(Areas, BootAreaKeepsTheSwitchInAChain)
{
    const auto chainWith = [](const char* version) {
        return image::joinImages({image::createBwcImage(0x79, version, 0xF100)});
    };
    ASSERT_EQ(downloadFirmware(pellix, "boot.all", chainWith("6.00a1")), 0u);
    EXPECT_EQ(inExpansionRom(pellix), "5.30a7") << "a program that the record names goes before the area";

    ASSERT_EQ(DisableBootBios(pellix->board), 0u);
    ASSERT_EQ(DeleteImageType(pellix->board, PROGRAM_BOOT_BIOS), 0u);
    ASSERT_EQ(downloadFirmware(pellix, "boot.all", chainWith("6.10a1")), 0u);
    EXPECT_EQ(inExpansionRom(pellix) + bootState(pellix), "6.10a1off");

    ASSERT_EQ(downloadFirmware(pellix, "boot.bwc", image::createBwcImage(0x79, "6.20a1", 0xF100)), 0u);
    EXPECT_EQ(readAttribute(pellix, BootCodeVersion) + bootState(pellix), "6.20a1on");
    ASSERT_EQ(downloadFirmware(pellix, "boot.all", chainWith("6.30a1")), 0u);
    EXPECT_EQ(inExpansionRom(pellix) + bootState(pellix), "6.30a1on");
}

TEST_F(Areas, RecordIsBuiltFromAnImage)
{
    ASSERT_EQ(DisableBootBios(pellix->board), 0u);
    const ImageFile file = openImageFile(folder.write("new.dwc", image::createDwcImage(0xF100, NEW_RELEASE)).c_str());
    WakeupRecord record;
    EXPECT_EQ(BuildWakeupParms2Mb_DWC(pellix->board, KIND_ALL, 0, file.get(), 0, 0, &record), 1u);
    EXPECT_EQ(sim::decodeVersion(record.sli3.words[0]), "3.21a5");
    EXPECT_EQ(countFlashChanges(pellix), 1u);
    EXPECT_EQ(BuildWakeupParms2Mb_DWC(pellix->board, KIND_DWC, 0, file.get(), 0, 0, &record), 1u);
    EXPECT_GT(sim::callCount(pellix->board, "", MBX_EXPANSION_ROM), 0u);
    EXPECT_EQ(bootState(pellix), "off");
}

TEST_F(Areas, EarlyFirmwareIsWrittenOver)
{
    store().reset();
    copyText(quenor->firmwareVersion, "2.02a1");
    EXPECT_EQ(downloadFirmware(quenor, "overlay.dwc",
                               image::createDwcImage(0x73, "3.21a5", {image::programOf(0xF180, Sli2, SIGNED_RELEASE)})),
              194u);
    EXPECT_EQ(countFlashChanges(quenor), 0u);
    ASSERT_EQ(
        downloadFirmware(quenor, "kernel.all", image::joinImages({image::createAwcImage(0xF180, SIGNED_RELEASE)})), 0u);
    EXPECT_TRUE(restartPort(quenor)) << "its programs are still named";

    const std::string file = image::createDwcImage(0xF180, SIGNED_RELEASE);
    ASSERT_EQ(downloadFirmware(quenor, "new.dwc", file), 0u);
    EXPECT_EQ(readStoredImage(quenor, sim::Area::Programs), imageBodyOf(file));
    EXPECT_EQ(sim::callCount(quenor->board, "", MBX_LOAD_PROGRAM), 0u);
    EXPECT_EQ(readAttribute(quenor, FirmwareVersion) + inExpansionRom(quenor), "3.21a56.13b2");
}

TEST_F(Areas, FlatImageGoesToItsBase)
{
    const std::string file = image::createDwcImage(0xF900, NEW_RELEASE);
    ASSERT_EQ(downloadFirmware(flat, "new.dwc", file), 0u);
    EXPECT_EQ(readStoredImage(flat, sim::Area::Programs), imageBodyOf(file));
    EXPECT_EQ(readAttribute(flat, FirmwareVersion), "3.21a5");

    const sim::Port& large = port(0xF980);
    const std::vector<image::Program> programs = image::programsOf(0xF980, {"3.21a5"});
    const auto write = [&](uint32_t base) {
        return StartAbsDownload(
            large->board, openImageFile(folder.write("a", image::createFlatDwcImage(programs, base)).c_str()).get(), 1);
    };
    EXPECT_EQ(write(0x20000), IMAGE_WRONG_BASE);
    EXPECT_EQ(write(0x40000), 0u);
    EXPECT_TRUE(restartPort(large));
    EXPECT_STREQ(large->firmwareVersion, "3.21a5");
}

TEST_F(Areas, FlatFamiliesTakeOnlyTheirOwn)
{
    const struct {
        uint32_t chip;
        std::string file;
        RM_STATUS status;
    } rows[] = {
        {0x26, image::createDwcImage(0xF900, NEW_RELEASE), 0},  // 0xF902
        {0x26, image::createDwcImage(0xF800, NEW_RELEASE), 194},
        {0x26, image::createAwcImage(0xF800, NEW_RELEASE), 194},
        {0x28, image::createFlatDwcImage({image::programOf(0xF900, Sli2, NEW_RELEASE)}), 194},
        {0x21, image::createDwcImage(0xF800, {"3.71a1"}), 0},  // 0xF800
        {0x21, image::createDwcImage(0xF800, {"3.81a1"}), 1},
        {0x21, image::createAllFile(0xF800, {"3.81a1"}), 1},
    };
    for (const auto& row : rows) {
        store().reset();
        flat->chipId = row.chip;
        startLocalAdapters();
        sim::resetCallCounts();
        EXPECT_EQ(downloadFirmware(flat, "a.dwc", row.file), row.status) << &row - rows;
        EXPECT_EQ(countFlashChanges(flat) != 0, row.status == 0) << &row - rows;
    }
}

TEST_F(Areas, FlatImagesAreToldByTheIdOfTheirFirmware)
{
    const struct {
        uint16_t device;
        uint32_t chip;
        std::vector<uint8_t> ids;
    } rows[] = {
        {0xF700, 0x20, {0x11, 0x12, 0x90}},
        {0xF800, 0x21, {0x21, 0x22, 0x23, 0xA0}},
        {0xF800, 0x25, {0x21, 0x22, 0x23, 0xA0}},  // 0xF802
        {0xF085, 0x28, {0xB0}},
        {0xF900, 0x28, {0x41, 0x42, 0x43, 0xC0}},
        {0xF900, 0x26, {0x41, 0x42, 0x43, 0xC0}},  // 0xF902
        {0xF095, 0x28, {0xD0}},
        {0xF095, 0x26, {0xD0}},  // 0xF295
    };
    for (const auto& row : rows) {
        for (const uint8_t id : row.ids) {
            SCOPED_TRACE(testing::Message() << "row " << &row - rows << ", id " << int(id));
            store().reset();
            flat->deviceId = row.device;
            flat->chipId = row.chip;
            startLocalAdapters();
            EXPECT_EQ(downloadFirmware(flat, "a.dwc", image::createFlatDwcImage({{Firmware, id, "3.21a5"}})), 0u);
            EXPECT_STREQ(flat->firmwareVersion, "3.21a5");
        }
    }
    store().reset();
    startLocalAdapters();
    EXPECT_EQ(downloadFirmware(flat, "a.prg", image::createPrgImage({Firmware, 0x42, "3.21a5"})), 194u);
}

// With base 0 an image begins with the kernel. It may end there, but not leave the adapter without firmware.
TEST_F(Areas, FlatImagesBringWhatTheyErase)
{
    constexpr uint8_t KERNEL = 0x40;
    constexpr size_t BASE = 0x20000;
    const std::vector<image::Program> programs = image::programsOf(0xF900, {"3.21a5"});
    const auto followedBy = [](std::string file, const std::string& rest) {
        file.insert(file.size() - 4, rest);
        storeBe(&file[offsetof(Aif_header, rosize)], uint32_t(file.size() - image::HEADER_SIZE - 4));
        image::updateChecksum(file);
        return file;
    };
    const std::string both = image::createFlatAwcImage(KERNEL, "3.21a5", programs),
                      small = image::createAwcImage(KERNEL, "3.21a5"),
                      whole = image::createAwcImage(KERNEL, "3.21a5", {}, BASE),
                      dwc = image::createFlatDwcImage(programs);
    const struct {
        std::string file;
        const char* runs;  // null: it is refused
    } rows[] = {
        {small, "1.92a1"},
        {whole, "1.92a1"},
        {both, "3.21a5"},
        {followedBy(both, std::string(512, 0)), "3.21a5"},
        {followedBy(both, std::string(512, '\xFF')), "3.21a5"},
        {followedBy(both, std::string(512, '\x12')), "3.21a5"},
        {followedBy(dwc, std::string(512, 0)), "3.21a5"},
        {followedBy(dwc, std::string(512, '\x12')), "3.21a5"},
        {followedBy(whole, std::string(4, '\xFF')), nullptr},
        {followedBy(whole, std::string(512, 0)), nullptr},
        {image::createFlatAwcImage(KERNEL, "3.21a5", {image::programOf(0xF900, Sli2, NEW_RELEASE)}), nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        store().reset();
        sim::resetCallCounts();
        EXPECT_EQ(downloadFirmware(flat, "a.all", row.file), row.runs ? 0u : 194u);
        EXPECT_EQ(countFlashChanges(flat) != 0, row.runs != nullptr);
        EXPECT_TRUE(restartPort(flat));
        EXPECT_STREQ(flat->firmwareVersion, row.runs ? row.runs : "1.92a1");
    }

    // The name's first dot tells whether there are checksums.
    const std::string path = "/tmp/new.aif";
    ASSERT_TRUE(replaceFile(path.c_str(), dwc.substr(0, dwc.size() - 4)));
    EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(flat), path.c_str()), 0u);
    EXPECT_STREQ(flat->firmwareVersion, "3.21a5");
}

TEST_F(Areas, OverlaysThatAFlatImageErasesAreNotStartedAnyMore)
{
    const std::string file = image::createFlatDwcImage(
        {image::programOf(0xF900, Firmware, NEW_RELEASE), image::programOf(0xF900, Sli2, NEW_RELEASE)});
    ASSERT_EQ(downloadFirmware(flat, "all.dwc", image::createDwcImage(0xF900, {"3.11a1"})), 0u);
    EXPECT_EQ(downloadFirmware(flat, "fewer.dwc", file), 0u);
    EXPECT_TRUE(restartPort(flat));
    EXPECT_STREQ(flat->firmwareVersion, "3.21a5");
}

TEST_F(Areas, NothingIsWrittenBeyondWhatIsErased)
{
    EXPECT_EQ(downloadFirmware(flat, "a.dwc", image::createDwcImage(0xF900, {"3.21a5", "", {}, 0x18000})), 194u);
    std::string kernel = image::createAwcImage(0xF100, NEW_RELEASE);
    storeBe(&kernel[offsetof(Aif_header, Area_Size)], 1024u);
    image::updateChecksum(kernel);
    EXPECT_EQ(downloadFirmware(pellix, "a.awc", kernel), 194u);
    EXPECT_EQ(countFlashChanges(flat) + countFlashChanges(pellix), 0u);
}

TEST_F(Areas, BoardOfNoKnownFamilyTakesNothing)
{
    constexpr struct {
        uint16_t chip;
        uint32_t status;
    } ROWS[] = {{0, 1}, {0x7777, 194}};  // unread, and new
    for (const auto& row : ROWS) {
        flat->chipId = row.chip;
        startLocalAdapters();
        sim::resetCallCounts();
        EXPECT_EQ(downloadFirmware(flat, "a.all", image::createAllFile(0xF100, NEW_RELEASE)), row.status);
        EXPECT_EQ(downloadFirmware(flat, "a.prg", createPrgImage(0xFE00, Firmware)), row.status);
        EXPECT_EQ(countFlashChanges(flat), 0u);
    }
}

TEST_F(Areas, NothingChangesForAFileThatGoesWrongLater)
{
    const std::string kernel = image::createAwcImage(0xF180, SIGNED_RELEASE);
    const auto damaged = [](size_t offset, uint32_t word, bool resealed) {
        std::string file = image::createDwcImage(0xF180, SIGNED_RELEASE);
        storeBe(&file[offset], word);
        if (resealed)
            image::updateChecksum(file);
        return file;
    };
    constexpr size_t SECOND_PROGRAM = 132 + 1024;
    const struct {
        const char* name;
        std::string second;
        RM_STATUS status;
    } rows[] = {
        {"a.all", damaged(SECOND_PROGRAM + 100, 0, true), 1},
        {"a.all", damaged(SECOND_PROGRAM, 0x100000, true), 1},
        {"a.all", damaged(SECOND_PROGRAM, 44, true), 1},
        {"a.dwc", damaged(100, 1, false), 1},
        {"a.dwc", image::createDwcImage(0xF180, SIGNED_RELEASE).substr(0, 60), 1},
        {"a.dwc", image::createDwcImage(0xFE00, SIGNED_RELEASE), 194},
        {"a.dwc", image::createDwcImage(0xF180, NEW_RELEASE), 245},
        {"a.all", image::createDwcImage(0x73, "3.21a5", {{Utility, 0x72, "3.21a5", 1024, 2}}), 194},
        {"a.all", image::createBwcImage(0x79, "6.13b2", 0xF100), 194},
    };
    for (const auto& row : rows)
        EXPECT_EQ(downloadFirmware(quenor, row.name, image::joinImages({kernel, row.second})), row.status)
            << &row - rows;
    std::string tiny = image::createBwcImage(0x79, "6.13b2", 0xF100).substr(0, image::HEADER_SIZE + 64 + 4);
    storeBe(&tiny[offsetof(Aif_header, rosize)], 64u);
    image::updateChecksum(tiny);
    EXPECT_EQ(downloadFirmware(pellix, "a.bwc", tiny), 1u);
    EXPECT_EQ(countFlashChanges(pellix), 0u);
    std::string program = createPrgImage(0xF180, Firmware, SIGNED_RELEASE);
    ++program[100];
    EXPECT_EQ(downloadFirmware(quenor, "a.prg", program), 1u);
    EXPECT_EQ(countFlashChanges(quenor) + countResets(quenor), 0u);
}

TEST_F(Areas, AdapterThatDoesNotGetOnEndsTheDownload)
{
    for (const uint32_t skip : {1, 6}) {  // in the erase, and in the data
        const int fault = sim::injectFault(
            {.board = pellix->board, .command = MBX_LOAD_AREA, .skip = skip, .times = 0, .delayMs = 1000});
        EXPECT_EQ(downloadFirmware(pellix, "new.awc", image::createAwcImage(0xF100, NEW_RELEASE)), 1u);
        sim::removeFault(fault);
    }
    EXPECT_EQ(countResets(pellix), 0u);
}

TEST_F(Areas, BusyDriverIsNoWakeUpRecord)
{
    sim::injectFault({.board = flat->board, .command = MBX_DUMP_MEMORY, .times = 16, .result = 1, .status = 0xFF});
    EXPECT_EQ(downloadFirmware(flat, "new.dwc", image::createDwcImage(0xF900, NEW_RELEASE)), 1u);
    EXPECT_EQ(countFlashChanges(flat), 0u);
}
