// run: simhost --scenario firmware.scn --speed 50
// Downloads files of all kinds to the older adapters. Checks what their flash contains afterwards, and what they run.
#include "rmapi/firmware/Areas.h"

#include "rmapi/firmware/DownloadPaths.h"
#include "rmapi/firmware/checks/ImageFile.h"
#include "simulation/testing/FirmwareTest.h"

namespace {

class Areas : public FirmwareTest {
protected:
    static uint32_t countAreaCommands(const sim::Port& port) { return sim::callCount(port->board, "", MBX_LOAD_AREA); }
    static std::string readExpansionRomVersion(const sim::Port& port)
    {
        return sim::decodeVersion(flashOf(port).expansionRom.first);
    }
    static std::string readBootState(const sim::Port& port)
    {
        BootBiosImages images;
        return IsBootBiosEnabled(port->board, &images) == 1 ? "on" : "off";
    }

    const sim::Port& pellix = port(0xF100);
    const sim::Port& quenor = port(0xF180);
    const sim::Port& flat = port(0xF900);
};

}  // namespace

TEST_F(Areas, ChainUpdatesAllImagesOfEachFamily)
{
    for (const uint16_t device : {0xF900, 0xF980, 0xF100, 0xF180, 0xFE00, 0xFE05}) {
        SCOPED_TRACE(testing::Message() << std::hex << device);
        const sim::Port& adapter = port(device);
        const auto family = static_cast<uint16_t>(AdapterFamily(adapter->board));
        const image::Release& release = device == 0xF180 ? SIGNED_RELEASE : NEW_RELEASE;
        ASSERT_EQ(downloadFirmware(adapter, "new.all", image::createAllFile(family, release)), RM_STATUS_OK);
        for (const image::Program& program : image::programsOf(family, release)) {
            EXPECT_EQ(readStoredImage(adapter, image::programIdOf(program)), image::createPrgImage(program));
            EXPECT_EQ(programVersions(adapter, program.type), program.version) << "the old program must be deleted";
        }
        EXPECT_EQ(readAttribute(adapter, FirmwareVersion), "3.21a5");
        EXPECT_EQ(readAttribute(adapter, Sli2FwName), "3.21a5");
        EXPECT_EQ(readAttribute(adapter, BootCodeVersion), "6.13b2");
        EXPECT_EQ(readAttribute(adapter, BootBiosVersion), "6.13b2");
    }
    EXPECT_EQ(readStoredImage(pellix, sim::Area::Kernel), imageBodyOf(image::createAwcImage(0xF100, NEW_RELEASE)));
    EXPECT_EQ(readStoredImage(pellix, sim::Area::Boot), imageBodyOf(image::createBwcImage(0x79, "6.13b2", 0xF100)));
    EXPECT_EQ(readStoredImage(quenor, sim::Area::Loader), imageBodyOf(image::createFwcImage(0x30, "3.21a5", 2)));
    EXPECT_EQ(readExpansionRomVersion(pellix), "6.13b2");
}

TEST_F(Areas, SingleProgramIsWrittenBesideTheOldOnes)
{
    // The adapter runs the new firmware, and keeps the old program in its flash.
    ASSERT_EQ(downloadFirmware(pellix, "new.prg", createPrgImage(0xF100, Firmware)), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(pellix, FirmwareVersion), "3.21a5");
    EXPECT_EQ(readAttribute(pellix, Sli2FwName), "2.02a2");
    EXPECT_EQ(programVersions(pellix, Firmware), "2.02a2 3.21a5");

    // Boot code and test programs are accepted. Tools and programs for other adapters are refused.
    ASSERT_EQ(downloadFirmware(pellix, "boot.prg", createPrgImage(0xF100, BootBios)), RM_STATUS_OK);
    EXPECT_EQ(readExpansionRomVersion(pellix), "6.13b2");
    EXPECT_EQ(downloadFirmware(pellix, "test.prg", image::createPrgImage({Test, 0x11, "1.10a1"})), RM_STATUS_OK);
    EXPECT_EQ(downloadFirmware(pellix, "tool.prg", image::createPrgImage({Utility, 0x78, "1.10a1"})), RM_STATUS_ERROR);
    EXPECT_EQ(downloadFirmware(pellix, "other.prg", createPrgImage(0xFE00, Firmware)), RM_STATUS_ERROR_INCOMP_IMAGE);

    // A list in the product data replaces the table of families, except for adapters of an OEM.
    pellix.changeSetting("vpd.V3", "T2:E3");
    EXPECT_EQ(downloadFirmware(pellix, "new.prg", createPrgImage(0xF100, Firmware)), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(downloadFirmware(pellix, "other.prg", createPrgImage(0xFE00, Firmware)), RM_STATUS_OK);
    const sim::Port& oem = port(0xF100, 1);
    oem.changeSetting("vpd.V3", "T2:E3");
    EXPECT_EQ(downloadFirmware(oem, "new.prg", createPrgImage(0xF100, Firmware)), RM_STATUS_OK);
}

TEST_F(Areas, ImageWithOneOverlayKeepsTheOtherPrograms)
{
    // The image contains one overlay, a program of an unknown type, and test programs.
    ASSERT_EQ(DisableBootBios(pellix->board), RM_STATUS_OK);
    std::vector<image::Program> programs = {image::programOf(0xF100, Sli2, NEW_RELEASE), {Utility, 0x78, "1.10a1"}};
    for (uint8_t id = 1; id <= 12; ++id)
        programs.push_back({Test, id, "1.10a1", 64});
    ASSERT_EQ(downloadFirmware(pellix, "new.dwc", image::createDwcImage(0x73, "3.21a5", programs)), RM_STATUS_OK);
    EXPECT_EQ(programVersions(pellix, Sli2), "3.21a5");
    EXPECT_EQ(programVersions(pellix, Firmware) + programVersions(pellix, Sli1) + programVersions(pellix, Sli3),
              "2.02a22.02a22.02a2");
    EXPECT_EQ(programVersions(pellix, BootBios), "5.30a7") << "a disabled boot BIOS must not be deleted";
    EXPECT_EQ(programVersions(pellix, Utility), "") << "a program of an unknown type must be skipped";
    EXPECT_EQ(readStoredImage(pellix, image::programIdOf(programs.back())), image::createPrgImage(programs.back()));
    EXPECT_EQ(countAreaCommands(pellix), 0u);
}

TEST_F(Areas, DeletesProgramsIfTheFlashIsFull)
{
    // The flash has space for the original programs and 3 KB more. The download deletes programs that are not used.
    const image::Release between{"2.50a1"};
    pellix.changeSetting("flash-capacity", std::to_string(0x21000 + 3072));
    ASSERT_EQ(downloadFirmware(pellix, "between.prg", createPrgImage(0xF100, Firmware, between)), RM_STATUS_OK);
    ASSERT_EQ(DisableBootBios(pellix->board), RM_STATUS_OK);
    ASSERT_EQ(downloadFirmware(pellix, "new.dwc", image::createDwcImage(0xF100, {"3.21a5"})), RM_STATUS_OK);
    EXPECT_EQ(programVersions(pellix, Firmware), "3.21a5");
    EXPECT_EQ(programVersions(pellix, BootBios), "5.30a7");

    // If an image cannot fit, the adapter keeps its firmware. A single program replaces all programs of its type.
    pellix.changeSetting("flash-capacity", std::to_string(0x10000 + 3072));
    EXPECT_EQ(downloadFirmware(pellix, "between.dwc", image::createDwcImage(0xF100, between)), RM_STATUS_ERROR);
    EXPECT_TRUE(restartPort(pellix));
    EXPECT_EQ(downloadFirmware(pellix, "between.prg", createPrgImage(0xF100, Firmware, between)), RM_STATUS_OK);
    EXPECT_EQ(programVersions(pellix, Firmware), "2.50a1");
}

TEST_F(Areas, KernelOfAChainIsSkippedIfTheAdapterRunsIt)
{
    // The adapter runs the same version as the kernel in the chain. A single file is written nevertheless.
    const std::string same = image::createAwcImage(0x78, "2.02a2"),
                      chain = image::joinImages({same, image::createDwcImage(0xF100, NEW_RELEASE)});
    ASSERT_EQ(downloadFirmware(pellix, "new.all", chain), RM_STATUS_OK);
    EXPECT_EQ(countAreaCommands(pellix), 0u);
    ASSERT_EQ(downloadFirmware(pellix, "same.awc", same), RM_STATUS_OK);
    EXPECT_EQ(readStoredImage(pellix, sim::Area::Kernel), imageBodyOf(same));

    // The adapter has restarted, so its flash contains the kernel that it runs.
    sim::resetCallCounts();
    ASSERT_EQ(downloadFirmware(pellix, "new.all", chain), RM_STATUS_OK);
    EXPECT_EQ(countAreaCommands(pellix), 0u) << "the kernel must be skipped after the reset";

    // Without the semaphore of the port, the library cannot read whether another kernel was written.
    EXPECT_EQ(UpdateDraxilFirmware(pellix->board, folder.path("new.all").c_str()), 0u);
    EXPECT_GT(countAreaCommands(pellix), 0u) << "the kernel must be written";
}

TEST_F(Areas, BootAreaOfAChainKeepsTheBootBiosEnabledOrDisabled)
{
    const auto chainWith = [](const char* version) {
        return image::joinImages({image::createBwcImage(0x79, version, 0xF100)});
    };
    // The wake-up record names a boot BIOS program, which has priority over the boot area.
    ASSERT_EQ(downloadFirmware(pellix, "boot.all", chainWith("6.00a1")), RM_STATUS_OK);
    EXPECT_EQ(readExpansionRomVersion(pellix), "5.30a7");

    // The boot BIOS is disabled, and stays disabled.
    ASSERT_EQ(DisableBootBios(pellix->board), RM_STATUS_OK);
    ASSERT_EQ(DeleteImageType(pellix->board, PROGRAM_BOOT_BIOS), 0u);
    ASSERT_EQ(downloadFirmware(pellix, "boot.all", chainWith("6.10a1")), RM_STATUS_OK);
    EXPECT_EQ(readExpansionRomVersion(pellix) + readBootState(pellix), "6.10a1off");

    // A single boot area enables the boot BIOS, and it stays enabled with the next chain.
    ASSERT_EQ(downloadFirmware(pellix, "boot.bwc", image::createBwcImage(0x79, "6.20a1", 0xF100)), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(pellix, BootCodeVersion) + readBootState(pellix), "6.20a1on");
    ASSERT_EQ(downloadFirmware(pellix, "boot.all", chainWith("6.30a1")), RM_STATUS_OK);
    EXPECT_EQ(readExpansionRomVersion(pellix) + readBootState(pellix), "6.30a1on");
}

TEST_F(Areas, WakeUpRecordContainsTheProgramsOfAnImage)
{
    ASSERT_EQ(DisableBootBios(pellix->board), RM_STATUS_OK);
    const ImageFile file = openImageFile(folder.write("new.dwc", image::createDwcImage(0xF100, NEW_RELEASE)).c_str());
    constexpr uint32_t HAS_CHANGED = 1;
    // In a chain, the boot BIOS of the image is not entered.
    WakeupRecord record;
    EXPECT_EQ(BuildWakeupParms2Mb_DWC(pellix->board, KIND_ALL, 0, file.get(), 0, 0, &record), HAS_CHANGED);
    EXPECT_EQ(sim::decodeVersion(record.sli3.words[0]), "3.21a5");
    EXPECT_EQ(countFlashChanges(pellix), 1u);
    // From a .dwc file, the boot BIOS is copied to the expansion ROM, but stays disabled.
    EXPECT_EQ(BuildWakeupParms2Mb_DWC(pellix->board, KIND_DWC, 0, file.get(), 0, 0, &record), HAS_CHANGED);
    EXPECT_GT(sim::callCount(pellix->board, "", MBX_EXPANSION_ROM), 0u);
    EXPECT_EQ(readBootState(pellix), "off");
}

TEST_F(Areas, LargeEarlyFirmwareIsReplacedAsAWhole)
{
    // An image without firmware would leave the adapter without any, and is refused.
    store().reset();
    copyText(quenor->firmwareVersion, "2.02a1");
    EXPECT_EQ(downloadFirmware(quenor, "overlay.dwc",
                               image::createDwcImage(0x73, "3.21a5", {image::programOf(0xF180, Sli2, SIGNED_RELEASE)})),
              RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(countFlashChanges(quenor), 0u);
    // A new kernel keeps the old programs.
    ASSERT_EQ(
        downloadFirmware(quenor, "kernel.all", image::joinImages({image::createAwcImage(0xF180, SIGNED_RELEASE)})),
        RM_STATUS_OK);
    EXPECT_TRUE(restartPort(quenor)) << "the wake-up record must still name the old programs";

    // An image with all programs replaces the old ones.
    const std::string file = image::createDwcImage(0xF180, SIGNED_RELEASE);
    ASSERT_EQ(downloadFirmware(quenor, "new.dwc", file), RM_STATUS_OK);
    EXPECT_EQ(readStoredImage(quenor, sim::Area::Programs), imageBodyOf(file));
    EXPECT_EQ(sim::callCount(quenor->board, "", MBX_LOAD_PROGRAM), 0u);
    EXPECT_EQ(readAttribute(quenor, FirmwareVersion) + readExpansionRomVersion(quenor), "3.21a56.13b2");
}

TEST_F(Areas, FlatImageIsWrittenToTheBaseOfItsFamily)
{
    const std::string file = image::createDwcImage(0xF900, NEW_RELEASE);
    ASSERT_EQ(downloadFirmware(flat, "new.dwc", file), RM_STATUS_OK);
    EXPECT_EQ(readStoredImage(flat, sim::Area::Programs), imageBodyOf(file));
    EXPECT_EQ(readAttribute(flat, FirmwareVersion), "3.21a5");

    // Another family has another base.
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

TEST_F(Areas, FlatFamiliesOnlyAcceptTheirOwnImages)
{
    const struct {
        uint32_t chip;
        std::string file;
        RM_STATUS status;
    } rows[] = {
        {0x26, image::createDwcImage(0xF900, NEW_RELEASE), RM_STATUS_OK},  // 0xF902
        {0x26, image::createDwcImage(0xF800, NEW_RELEASE), RM_STATUS_ERROR_INCOMP_IMAGE},
        {0x26, image::createAwcImage(0xF800, NEW_RELEASE), RM_STATUS_ERROR_INCOMP_IMAGE},
        {0x28, image::createFlatDwcImage({image::programOf(0xF900, Sli2, NEW_RELEASE)}), RM_STATUS_ERROR_INCOMP_IMAGE},
        {0x21, image::createDwcImage(0xF800, {"3.71a1"}), RM_STATUS_OK},  // 0xF800
        {0x21, image::createDwcImage(0xF800, {"3.81a1"}), RM_STATUS_ERROR},
        {0x21, image::createAllFile(0xF800, {"3.81a1"}), RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        store().reset();
        flat->chipId = row.chip;
        startLocalAdapters();
        sim::resetCallCounts();
        EXPECT_EQ(downloadFirmware(flat, "a.dwc", row.file), row.status) << "row " << &row - rows;
        EXPECT_EQ(countFlashChanges(flat) != 0, row.status == RM_STATUS_OK) << "row " << &row - rows;
    }
}

TEST_F(Areas, FlatImagesAreAcceptedByTheIdOfTheirFirmware)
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
            EXPECT_EQ(downloadFirmware(flat, "a.dwc", image::createFlatDwcImage({{Firmware, id, "3.21a5"}})),
                      RM_STATUS_OK);
            EXPECT_STREQ(flat->firmwareVersion, "3.21a5");
        }
    }
    // As a single program, one of these ids is refused.
    store().reset();
    startLocalAdapters();
    EXPECT_EQ(downloadFirmware(flat, "a.prg", image::createPrgImage({Firmware, 0x42, "3.21a5"})),
              RM_STATUS_ERROR_INCOMP_IMAGE);
}

// An image with base 0 begins with the kernel. It can end before the programs. But if it replaces them, it must contain
// firmware.
TEST_F(Areas, FlatImagesMustContainFirmwareIfTheyReplaceIt)
{
    constexpr uint8_t KERNEL = 0x40;
    constexpr size_t BASE = 0x20000;
    const std::vector<image::Program> programs = image::programsOf(0xF900, {"3.21a5"});
    const auto append = [](std::string file, const std::string& data) {
        file.insert(file.size() - 4, data);
        storeBe(&file[offsetof(Aif_header, rosize)], uint32_t(file.size() - image::HEADER_SIZE - 4));
        image::updateChecksum(file);
        return file;
    };
    const std::string kernelAndPrograms = image::createFlatAwcImage(KERNEL, "3.21a5", programs),
                      smallKernel = image::createAwcImage(KERNEL, "3.21a5"),
                      largestKernel = image::createAwcImage(KERNEL, "3.21a5", {}, BASE),
                      dwc = image::createFlatDwcImage(programs);
    const char* const OLD_FIRMWARE = "1.92a1";
    const struct {
        std::string file;
        const char* runningFirmware;  // null if the file is refused
    } rows[] = {
        {smallKernel, OLD_FIRMWARE},
        {largestKernel, OLD_FIRMWARE},
        {kernelAndPrograms, "3.21a5"},
        {append(kernelAndPrograms, std::string(512, 0)), "3.21a5"},
        {append(kernelAndPrograms, std::string(512, '\xFF')), "3.21a5"},
        {append(kernelAndPrograms, std::string(512, '\x12')), "3.21a5"},
        {append(dwc, std::string(512, 0)), "3.21a5"},
        {append(dwc, std::string(512, '\x12')), "3.21a5"},
        {append(largestKernel, std::string(4, '\xFF')), nullptr},
        {append(largestKernel, std::string(512, 0)), nullptr},
        {image::createFlatAwcImage(KERNEL, "3.21a5", {image::programOf(0xF900, Sli2, NEW_RELEASE)}), nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        store().reset();
        sim::resetCallCounts();
        const bool isAccepted = row.runningFirmware != nullptr;
        EXPECT_EQ(downloadFirmware(flat, "a.all", row.file), isAccepted ? RM_STATUS_OK : RM_STATUS_ERROR_INCOMP_IMAGE);
        EXPECT_EQ(countFlashChanges(flat) != 0, isAccepted);
        EXPECT_TRUE(restartPort(flat));
        EXPECT_STREQ(flat->firmwareVersion, isAccepted ? row.runningFirmware : OLD_FIRMWARE);
    }

    // A file with this extension has no checksums. The first dot of the path begins the extension.
    const std::string path = "/tmp/new.aif";
    ASSERT_TRUE(replaceFile(path.c_str(), dwc.substr(0, dwc.size() - 4)));
    EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(flat), path.c_str()), RM_STATUS_OK);
    EXPECT_STREQ(flat->firmwareVersion, "3.21a5");
}

TEST_F(Areas, WakeUpRecordDoesNotNameOverlaysThatAFlatImageHasErased)
{
    const std::string file = image::createFlatDwcImage(
        {image::programOf(0xF900, Firmware, NEW_RELEASE), image::programOf(0xF900, Sli2, NEW_RELEASE)});
    ASSERT_EQ(downloadFirmware(flat, "all.dwc", image::createDwcImage(0xF900, {"3.11a1"})), RM_STATUS_OK);
    EXPECT_EQ(downloadFirmware(flat, "fewer.dwc", file), RM_STATUS_OK);
    EXPECT_TRUE(restartPort(flat));
    EXPECT_STREQ(flat->firmwareVersion, "3.21a5");
}

TEST_F(Areas, ImagesThatAreLargerThanTheirAreaAreRefused)
{
    // The programs are larger than the flash of the adapter.
    EXPECT_EQ(downloadFirmware(flat, "a.dwc", image::createDwcImage(0xF900, {"3.21a5", "", {}, 0x18000})),
              RM_STATUS_ERROR_INCOMP_IMAGE);
    // The kernel is larger than the area that its header names.
    std::string kernel = image::createAwcImage(0xF100, NEW_RELEASE);
    storeBe(&kernel[offsetof(Aif_header, Area_Size)], 1024u);
    image::updateChecksum(kernel);
    EXPECT_EQ(downloadFirmware(pellix, "a.awc", kernel), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(countFlashChanges(flat) + countFlashChanges(pellix), 0u);
}

TEST_F(Areas, AdapterOfUnknownFamilyGetsNoFirmware)
{
    constexpr struct {
        uint16_t chip;
        uint32_t status;
    } ROWS[] = {
        {0, RM_STATUS_ERROR},                    // the chip could not be read
        {0x7777, RM_STATUS_ERROR_INCOMP_IMAGE},  // no table contains this chip
    };
    for (const auto& row : ROWS) {
        flat->chipId = row.chip;
        startLocalAdapters();
        sim::resetCallCounts();
        EXPECT_EQ(downloadFirmware(flat, "a.all", image::createAllFile(0xF100, NEW_RELEASE)), row.status);
        EXPECT_EQ(downloadFirmware(flat, "a.prg", createPrgImage(0xFE00, Firmware)), row.status);
        EXPECT_EQ(countFlashChanges(flat), 0u);
    }
}

TEST_F(Areas, DamagedFilesDoNotChangeTheAdapter)
{
    // The first image of each file is correct, and the second one has a fault.
    const std::string kernel = image::createAwcImage(0xF180, SIGNED_RELEASE);
    const auto createDamagedImage = [](size_t offset, uint32_t word, bool hasNewChecksum) {
        std::string file = image::createDwcImage(0xF180, SIGNED_RELEASE);
        storeBe(&file[offset], word);
        if (hasNewChecksum)
            image::updateChecksum(file);
        return file;
    };
    constexpr bool NEW_CHECKSUM = true, OLD_CHECKSUM = false;
    constexpr size_t SECOND_PROGRAM = 132 + 1024;
    const struct {
        const char* name;
        std::string second;
        RM_STATUS status;
    } rows[] = {
        {"a.all", createDamagedImage(SECOND_PROGRAM + 100, 0, NEW_CHECKSUM), RM_STATUS_ERROR},
        {"a.all", createDamagedImage(SECOND_PROGRAM, 0x100000, NEW_CHECKSUM), RM_STATUS_ERROR},
        {"a.all", createDamagedImage(SECOND_PROGRAM, 44, NEW_CHECKSUM), RM_STATUS_ERROR},
        {"a.dwc", createDamagedImage(100, 1, OLD_CHECKSUM), RM_STATUS_ERROR},
        {"a.dwc", image::createDwcImage(0xF180, SIGNED_RELEASE).substr(0, 60), RM_STATUS_ERROR},
        {"a.dwc", image::createDwcImage(0xFE00, SIGNED_RELEASE), RM_STATUS_ERROR_INCOMP_IMAGE},
        {"a.dwc", image::createDwcImage(0xF180, NEW_RELEASE), RM_STATUS_ERROR_FW_SIGNATURE},
        {"a.all", image::createDwcImage(0x73, "3.21a5", {{Utility, 0x72, "3.21a5", 1024, 2}}),
         RM_STATUS_ERROR_INCOMP_IMAGE},
        {"a.all", image::createBwcImage(0x79, "6.13b2", 0xF100), RM_STATUS_ERROR_INCOMP_IMAGE},
    };
    for (const auto& row : rows)
        EXPECT_EQ(downloadFirmware(quenor, row.name, image::joinImages({kernel, row.second})), row.status)
            << "row " << &row - rows;

    // A boot area of 64 bytes could be erased, but not written.
    constexpr uint32_t PIECE_SIZE = 64;
    std::string tiny = image::createBwcImage(0x79, "6.13b2", 0xF100).substr(0, image::HEADER_SIZE + PIECE_SIZE + 4);
    storeBe(&tiny[offsetof(Aif_header, rosize)], PIECE_SIZE);
    image::updateChecksum(tiny);
    EXPECT_EQ(downloadFirmware(pellix, "a.bwc", tiny), RM_STATUS_ERROR);
    EXPECT_EQ(countFlashChanges(pellix), 0u);

    // A single program with a wrong checksum is refused.
    std::string program = createPrgImage(0xF180, Firmware, SIGNED_RELEASE);
    ++program[100];
    EXPECT_EQ(downloadFirmware(quenor, "a.prg", program), RM_STATUS_ERROR);
    EXPECT_EQ(countFlashChanges(quenor) + countResets(quenor), 0u);
}

TEST_F(Areas, DownloadFailsIfTheAdapterDoesNotFinishAStep)
{
    for (const uint32_t skip : {1, 6}) {  // the adapter stops while it erases, and while it writes
        const int fault = sim::injectFault(
            {.board = pellix->board, .command = MBX_LOAD_AREA, .skip = skip, .times = 0, .delayMs = 1000});
        EXPECT_EQ(downloadFirmware(pellix, "new.awc", image::createAwcImage(0xF100, NEW_RELEASE)), RM_STATUS_ERROR);
        sim::removeFault(fault);
    }
    EXPECT_EQ(countResets(pellix), 0u);
}

TEST_F(Areas, DownloadFailsIfTheDriverIsBusyWhenTheWakeUpRecordIsRead)
{
    constexpr int RETRIES = 16, DRIVER_BUSY = 1, MAILBOX_BUSY = 0xFF;
    sim::injectFault({.board = flat->board,
                      .command = MBX_DUMP_MEMORY,
                      .times = RETRIES,
                      .result = DRIVER_BUSY,
                      .status = MAILBOX_BUSY});
    EXPECT_EQ(downloadFirmware(flat, "new.dwc", image::createDwcImage(0xF900, NEW_RELEASE)), RM_STATUS_ERROR);
    EXPECT_EQ(countFlashChanges(flat), 0u);
}
