// CTest runs this file on a simulated host: --scenario firmware.scn --clock-speed 50
// Downloads files of all kinds to the older adapters (see ImageFile.h). Then checks which programs the flash contains,
// and which of them the adapter runs.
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

    // Returns whether an area of the flash, or a program in it, consists of exactly these bytes. EXPECT_EQ would print
    // whole images after a failure.
    template <typename Place>
    static bool hasStoredImage(const sim::Port& port, Place place, const std::string& image)
    {
        return readStoredImage(port, place) == image;
    }

    // Images contain an id, which says for which adapters they were built. These ids are for Pellix adapters.
    static constexpr uint8_t KERNEL_ID = 0x78, TOOL_ID = 0x78, OVERLAY_ID = 0x73, BOOT_ID = 0x79, LOADER_ID = 0x30;

    const sim::Port& pellix = port(PELLIX);
    const sim::Port& signedPellix = port(PELLIX_S);  // accepts only signed firmware
    const sim::Port& flatAdapter = port(DRAXIL);     // has no expansion ROM, and its flash is not divided into areas
};

}  // namespace

TEST_F(Areas, AllFileUpdatesKernelProgramsAndBootCode)
{
    // A .all file contains images for all areas of the flash. NEW_RELEASE and SIGNED_RELEASE both contain the firmware
    // 3.21a5 and the boot code 6.13b2.
    for (const uint16_t device : {DRAXIL, OSKELT, PELLIX, PELLIX_S, CASKEL, TAMREL}) {
        SCOPED_TRACE(testing::Message() << "device id 0x" << std::hex << device);
        const sim::Port& adapter = port(device);
        const auto family = static_cast<uint16_t>(AdapterFamily(adapter->board));
        const image::Release& release = device == PELLIX_S ? SIGNED_RELEASE : NEW_RELEASE;
        ASSERT_EQ(downloadFirmware(adapter, "new.all", image::createCompleteFirmwareFile(family, release)),
                  RM_STATUS_OK);

        // The flash contains the new programs, and not the old ones.
        for (const image::Program& program : image::getProgramsOfFamily(family, release)) {
            SCOPED_TRACE(testing::Message() << "program of type " << int(program.type));
            EXPECT_TRUE(hasStoredImage(adapter, image::getProgramId(program), image::createPrgImage(program)));
            EXPECT_EQ(listProgramVersions(adapter, program.type), program.version) << "the old program must be deleted";
        }

        // The adapter runs the new firmware and boot code.
        EXPECT_EQ(readAttribute(adapter, FirmwareVersion), "3.21a5");
        EXPECT_EQ(readAttribute(adapter, Sli2FwName), "3.21a5");
        EXPECT_EQ(readAttribute(adapter, BootCodeVersion), "6.13b2");
        EXPECT_EQ(readAttribute(adapter, BootBiosVersion), "6.13b2");
    }

    // The .all file also contains a kernel, boot code, and for the adapter that needs signed firmware a loader. All of
    // them are in flash.
    constexpr size_t KEY = 2;  // the number of the key that the signed loader needs
    EXPECT_TRUE(hasStoredImage(pellix, sim::Area::Kernel, getImageBody(image::createAwcImage(PELLIX, NEW_RELEASE))));
    EXPECT_TRUE(
        hasStoredImage(pellix, sim::Area::Boot, getImageBody(image::createBootCodeImage(BOOT_ID, "6.13b2", PELLIX))));
    EXPECT_TRUE(hasStoredImage(signedPellix, sim::Area::Loader,
                               getImageBody(image::createLoaderImage(LOADER_ID, "3.21a5", KEY))));
    EXPECT_EQ(readExpansionRomVersion(pellix), "6.13b2");
}

TEST_F(Areas, SingleProgramIsAddedIfTheAdapterAcceptsIt)
{
    // createPrgImage() creates firmware with the version 3.21a5, or boot code with the version 6.13b2. The adapter runs
    // the new firmware, and keeps the old program (2.02a2) in its flash.
    ASSERT_EQ(downloadFirmware(pellix, "new.prg", createPrgImage(PELLIX, Firmware)), RM_STATUS_OK);
    EXPECT_EQ(readAttribute(pellix, FirmwareVersion), "3.21a5");
    EXPECT_EQ(readAttribute(pellix, Sli2FwName), "2.02a2");
    EXPECT_EQ(listProgramVersions(pellix, Firmware), "2.02a2 3.21a5");

    // Boot code and test programs are accepted, too.
    ASSERT_EQ(downloadFirmware(pellix, "boot.prg", createPrgImage(PELLIX, BootBios)), RM_STATUS_OK);
    EXPECT_EQ(readExpansionRomVersion(pellix), "6.13b2");
    EXPECT_EQ(
        downloadFirmware(pellix, "test.prg", image::createPrgImage({.type = Test, .id = 0x11, .version = "1.10a1"})),
        RM_STATUS_OK);

    // Tools (utilities) are refused, and so are programs for other adapters.
    EXPECT_EQ(downloadFirmware(pellix, "tool.prg",
                               image::createPrgImage({.type = Utility, .id = TOOL_ID, .version = "1.10a1"})),
              RM_STATUS_ERROR);
    EXPECT_EQ(downloadFirmware(pellix, "other.prg", createPrgImage(CASKEL, Firmware)), RM_STATUS_ERROR_INCOMP_IMAGE);

    // An adapter can have a list of the programs that it accepts. This list contains only the firmware of Caskel
    // adapters, so the Pellix adapter accepts no other firmware.
    const char* const FIRMWARE_OF_CASKEL = "T2:E3";  // programs of type 2 (firmware) with the id E3
    pellix.changeSetting("vpd.V3", FIRMWARE_OF_CASKEL);
    EXPECT_EQ(downloadFirmware(pellix, "new.prg", createPrgImage(PELLIX, Firmware)), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(downloadFirmware(pellix, "other.prg", createPrgImage(CASKEL, Firmware)), RM_STATUS_OK);

    // The second Pellix adapter was made for a server manufacturer (OEM). Such an adapter also accepts the programs of
    // its own family, although they are not in the list.
    const sim::Port& oemPellix = port(PELLIX, 1);
    oemPellix.changeSetting("vpd.V3", FIRMWARE_OF_CASKEL);
    EXPECT_EQ(downloadFirmware(oemPellix, "new.prg", createPrgImage(PELLIX, Firmware)), RM_STATUS_OK);
}

TEST_F(Areas, ImageWithOneOverlayKeepsTheOtherPrograms)
{
    // The image contains an SLI-2 overlay, a tool (utility), and twelve test programs.
    ASSERT_EQ(DisableBootBios(pellix->board), RM_STATUS_OK);
    std::vector<image::Program> programs = {image::getProgramOfFamily(PELLIX, Sli2, NEW_RELEASE),
                                            {.type = Utility, .id = TOOL_ID, .version = "1.10a1"}};
    for (uint8_t id = 1; id <= 12; ++id)
        programs.push_back({.type = Test, .id = id, .version = "1.10a1", .size = 64});
    ASSERT_EQ(downloadFirmware(pellix, "new.dwc", image::createDwcImage(OVERLAY_ID, "3.21a5", programs)), RM_STATUS_OK);

    // The overlay and the test programs are in the flash. The tool is not, because a download skips programs of this
    // type.
    EXPECT_EQ(listProgramVersions(pellix, Sli2), "3.21a5");
    EXPECT_TRUE(hasStoredImage(pellix, image::getProgramId(programs.back()), image::createPrgImage(programs.back())))
        << "the last test program";
    EXPECT_EQ(listProgramVersions(pellix, Utility), "");

    // The image contains no programs of these types. So the flash keeps the old programs (2.02a2 and 5.30a7), even the
    // disabled boot BIOS.
    EXPECT_EQ(listProgramVersions(pellix, Firmware), "2.02a2");
    EXPECT_EQ(listProgramVersions(pellix, Sli1), "2.02a2");
    EXPECT_EQ(listProgramVersions(pellix, Sli3), "2.02a2");
    EXPECT_EQ(listProgramVersions(pellix, BootBios), "5.30a7");
    EXPECT_EQ(countAreaCommands(pellix), 0u) << "the area of the programs must not be written as a whole";
}

TEST_F(Areas, DeletesProgramsIfTheFlashIsFull)
{
    constexpr size_t SIZE_OF_ORIGINAL_PROGRAMS = 0x21000, SMALLER_SIZE = 0x10000, FREE_SPACE = 3072;
    const image::Release between{"2.50a1"};  // newer than the original firmware, and older than the release below

    // The flash has space for the original programs and 3 KB more. So new firmware of 1 KB fits, and the original
    // firmware stays in the flash without being used.
    pellix.changeSetting("flash-capacity", std::to_string(SIZE_OF_ORIGINAL_PROGRAMS + FREE_SPACE));
    ASSERT_EQ(downloadFirmware(pellix, "between.prg", createPrgImage(PELLIX, Firmware, between)), RM_STATUS_OK);

    // An image with several programs does not fit. So its download deletes the unused programs, and tries again. The
    // old boot BIOS (5.30a7) must not be deleted, although it is disabled.
    ASSERT_EQ(DisableBootBios(pellix->board), RM_STATUS_OK);
    ASSERT_EQ(downloadFirmware(pellix, "new.dwc", image::createDwcImage(PELLIX, {"3.21a5"})), RM_STATUS_OK);
    EXPECT_EQ(listProgramVersions(pellix, Firmware), "3.21a5");
    EXPECT_EQ(listProgramVersions(pellix, BootBios), "5.30a7");

    // The flash is so small that the image does not even fit after all unused programs were deleted. The download
    // fails, but the adapter keeps its firmware, and can start.
    pellix.changeSetting("flash-capacity", std::to_string(SMALLER_SIZE + FREE_SPACE));
    EXPECT_EQ(downloadFirmware(pellix, "between.dwc", image::createDwcImage(PELLIX, between)), RM_STATUS_ERROR);
    EXPECT_TRUE(restartPort(pellix)) << "the adapter must still be able to start";

    // But a file with a single program is accepted: if the flash is full, its download also deletes the old program,
    // although the adapter uses it.
    EXPECT_EQ(downloadFirmware(pellix, "between.prg", createPrgImage(PELLIX, Firmware, between)), RM_STATUS_OK);
    EXPECT_EQ(listProgramVersions(pellix, Firmware), "2.50a1");
}

TEST_F(Areas, KernelInAnAllFileIsSkippedIfTheAdapterRunsIt)
{
    // The kernel in this .all file has the version that the adapter runs. So the download does not write the kernel.
    const std::string sameKernel = image::createAwcImage(KERNEL_ID, "2.02a2"),
                      allFile = image::joinImages({sameKernel, image::createDwcImage(PELLIX, NEW_RELEASE)});
    ASSERT_EQ(downloadFirmware(pellix, "new.all", allFile), RM_STATUS_OK);
    EXPECT_EQ(countAreaCommands(pellix), 0u) << "the kernel must not be written";

    // The same kernel in a .awc file is written nevertheless.
    ASSERT_EQ(downloadFirmware(pellix, "same.awc", sameKernel), RM_STATUS_OK);
    EXPECT_TRUE(hasStoredImage(pellix, sim::Area::Kernel, getImageBody(sameKernel)));

    // The adapter has restarted after the download of the .awc file, and runs the kernel that is now in its flash. So
    // another download of the .all file skips the kernel again.
    sim::resetCallCounts();
    ASSERT_EQ(downloadFirmware(pellix, "new.all", allFile), RM_STATUS_OK);
    EXPECT_EQ(countAreaCommands(pellix), 0u) << "the kernel must not be written";

    // The mark KERNEL_WRITTEN says that the flash may contain another kernel than the adapter runs. This call does not
    // hold the semaphore of the port, so it cannot read the mark. To be safe, it writes the kernel.
    EXPECT_EQ(UpdateDraxilFirmware(pellix->board, folder.path("new.all").c_str()), 0u);
    EXPECT_GT(countAreaCommands(pellix), 0u);
}

TEST_F(Areas, AllFileDoesNotEnableOrDisableTheBootBios)
{
    // The adapter can have boot code in two places: a boot BIOS program, and the boot area. These .all files contain
    // only an image for the boot area.
    const auto createAllFileWithBootArea = [](const char* version) {
        return image::joinImages({image::createBootCodeImage(BOOT_ID, version, PELLIX)});
    };

    // The adapter has a boot BIOS program (version 5.30a7), which has priority over the boot area. So the adapter
    // continues to use this program.
    ASSERT_EQ(downloadFirmware(pellix, "boot.all", createAllFileWithBootArea("6.00a1")), RM_STATUS_OK);
    EXPECT_EQ(readExpansionRomVersion(pellix), "5.30a7");

    // The boot BIOS is disabled, and its program is deleted. So the adapter uses the new boot area, but booting stays
    // disabled.
    ASSERT_EQ(DisableBootBios(pellix->board), RM_STATUS_OK);
    ASSERT_EQ(DeleteImageType(pellix->board, PROGRAM_BOOT_BIOS), 0u);
    ASSERT_EQ(downloadFirmware(pellix, "boot.all", createAllFileWithBootArea("6.10a1")), RM_STATUS_OK);
    EXPECT_EQ(readExpansionRomVersion(pellix), "6.10a1");
    EXPECT_EQ(readBootState(pellix), "off");

    // Unlike a .all file, a .bwc file enables the boot BIOS.
    ASSERT_EQ(downloadFirmware(pellix, "boot.bwc", image::createBootCodeImage(BOOT_ID, "6.20a1", PELLIX)),
              RM_STATUS_OK);
    EXPECT_EQ(readAttribute(pellix, BootCodeVersion), "6.20a1");
    EXPECT_EQ(readBootState(pellix), "on");

    // Another .all file does not disable the boot BIOS again.
    ASSERT_EQ(downloadFirmware(pellix, "boot.all", createAllFileWithBootArea("6.30a1")), RM_STATUS_OK);
    EXPECT_EQ(readExpansionRomVersion(pellix), "6.30a1");
    EXPECT_EQ(readBootState(pellix), "on");
}

TEST_F(Areas, WakeUpRecordContainsTheProgramsOfAnImage)
{
    // BuildWakeupParms2Mb_DWC() enters the programs of an image in a copy of the wake-up record. The kind of the file
    // decides what happens to the boot BIOS of the image.
    ASSERT_EQ(DisableBootBios(pellix->board), RM_STATUS_OK);
    const ImageFile file = openImageFile(folder.write("new.dwc", image::createDwcImage(PELLIX, NEW_RELEASE)).c_str());
    WakeupRecord record;
    const auto enterPrograms = [&](FileKind fileKind) {
        constexpr int BOOT_BIOS_ONLY_FROM_DWC_FILES = 0, UNUSED = 0;
        constexpr uint32_t IMAGE_OFFSET = 0;
        return BuildWakeupParms2Mb_DWC(pellix->board, fileKind, BOOT_BIOS_ONLY_FROM_DWC_FILES, file.get(), IMAGE_OFFSET,
                                       UNUSED, &record);
    };
    constexpr uint32_t RECORD_HAS_CHANGED = 1;

    // The wake-up record names the new SLI-3 overlay (3.21a5). The boot BIOS in a .all file is ignored. So the flash
    // has changed only once: when DisableBootBios() was called above.
    EXPECT_EQ(enterPrograms(KIND_ALL), RECORD_HAS_CHANGED);
    EXPECT_EQ(sim::decodeVersion(record.sli3.words[0]), "3.21a5");
    EXPECT_EQ(countFlashChanges(pellix), 1u);

    // The boot BIOS of a .dwc file is copied to the expansion ROM, but stays disabled.
    EXPECT_EQ(enterPrograms(KIND_DWC), RECORD_HAS_CHANGED);
    EXPECT_GT(sim::callCount(pellix->board, "", MBX_EXPANSION_ROM), 0u);
    EXPECT_EQ(readBootState(pellix), "off");
}

TEST_F(Areas, LargeEarlyFirmwareIsReplacedAsAWhole)
{
    // Early firmware of this family (version 2.0) is so large that a download must erase all old programs before it
    // writes new ones.
    simulatedAdapters().restoreInitialState();
    copyText(signedPellix->firmwareVersion, "2.02a1");

    // An image with only an overlay is refused: after its download, the adapter would have no firmware.
    const std::string onlyOverlay =
        image::createDwcImage(OVERLAY_ID, "3.21a5", {image::getProgramOfFamily(PELLIX_S, Sli2, SIGNED_RELEASE)});
    EXPECT_EQ(downloadFirmware(signedPellix, "overlay.dwc", onlyOverlay), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(countFlashChanges(signedPellix), 0u);

    // A file with only a kernel is accepted, because the kernel has an area of its own. So nothing happens to the old
    // programs, and the adapter can start with them.
    const std::string onlyKernel = image::joinImages({image::createAwcImage(PELLIX_S, SIGNED_RELEASE)});
    ASSERT_EQ(downloadFirmware(signedPellix, "kernel.all", onlyKernel), RM_STATUS_OK);
    EXPECT_TRUE(restartPort(signedPellix)) << "the wake-up record must still name the old programs";
    EXPECT_EQ(readAttribute(signedPellix, KernelVersion), "3.21a5");
    EXPECT_EQ(readAttribute(signedPellix, FirmwareVersion), "2.02a1") << "the programs are still the old ones";

    // An image with all programs replaces the old ones. The area is written as a whole, and not program by program. The
    // new release contains the firmware 3.21a5 and the boot code 6.13b2.
    const std::string allPrograms = image::createDwcImage(PELLIX_S, SIGNED_RELEASE);
    ASSERT_EQ(downloadFirmware(signedPellix, "new.dwc", allPrograms), RM_STATUS_OK);
    EXPECT_TRUE(hasStoredImage(signedPellix, sim::Area::Programs, getImageBody(allPrograms)));
    EXPECT_EQ(sim::callCount(signedPellix->board, "", MBX_LOAD_PROGRAM), 0u) << "programs must not be written singly";
    EXPECT_EQ(readAttribute(signedPellix, FirmwareVersion), "3.21a5");
    EXPECT_EQ(readExpansionRomVersion(signedPellix), "6.13b2");
}

TEST_F(Areas, FlatImageIsWrittenToTheBaseOfItsFamily)
{
    // Adapters without an expansion ROM have a flat flash. The programs begin at a fixed address, the base. The header
    // of an image contains the base for which the image was built.
    const std::string file = image::createDwcImage(DRAXIL, NEW_RELEASE);
    ASSERT_EQ(downloadFirmware(flatAdapter, "new.dwc", file), RM_STATUS_OK);
    EXPECT_TRUE(hasStoredImage(flatAdapter, sim::Area::Programs, getImageBody(file)));
    EXPECT_EQ(readAttribute(flatAdapter, FirmwareVersion), NEW_RELEASE.version);

    // The family Oskelt has a different base from Draxil. So an Oskelt adapter refuses an image with the base of
    // Draxil.
    constexpr uint32_t BASE_OF_DRAXIL = 0x20000, BASE_OF_OSKELT = 0x40000;
    constexpr int WITH_CHECKSUM = 1;
    const sim::Port& oskelt = port(OSKELT);
    const std::vector<image::Program> programs = image::getProgramsOfFamily(OSKELT, {"3.21a5"});
    const auto writeImage = [&](uint32_t base) {
        const std::string path = folder.write("a", image::createDwcImageForFlashWithoutAreas(programs, base));
        return StartAbsDownload(oskelt->board, openImageFile(path.c_str()).get(), WITH_CHECKSUM);
    };
    EXPECT_EQ(writeImage(BASE_OF_DRAXIL), IMAGE_WRONG_BASE);
    EXPECT_EQ(writeImage(BASE_OF_OSKELT), 0u);
    EXPECT_TRUE(restartPort(oskelt)) << "the adapter must be able to start with the image";
    EXPECT_STREQ(oskelt->firmwareVersion, "3.21a5");
}

TEST_F(Areas, AdaptersWithFlatFlashAcceptOnlyTheirOwnImages)
{
    // Each row changes the chip of the simulated adapter, because the chip decides to which family an adapter belongs.
    constexpr uint32_t CHIP_OF_F902 = 0x26, CHIP_OF_F900 = 0x28, CHIP_OF_F800 = 0x21;
    const struct {
        const char* description;
        uint32_t chip;
        std::string file;
        RM_STATUS expectedStatus;
    } rows[] = {
        {.description = "programs for the families 0xF900 and 0xF902",
         .chip = CHIP_OF_F902,
         .file = image::createDwcImage(DRAXIL, NEW_RELEASE),
         .expectedStatus = RM_STATUS_OK},
        {.description = "programs for another family",
         .chip = CHIP_OF_F902,
         .file = image::createDwcImage(0xF800, NEW_RELEASE),
         .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE},
        {.description = "a kernel for another family",
         .chip = CHIP_OF_F902,
         .file = image::createAwcImage(0xF800, NEW_RELEASE),
         .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE},
        {.description = "an additional program (SLI-2 overlay) without the firmware itself",
         .chip = CHIP_OF_F900,
         .file = image::createDwcImageForFlashWithoutAreas({image::getProgramOfFamily(DRAXIL, Sli2, NEW_RELEASE)}),
         .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE},
        // The family 0xF800 refuses new versions: from version 3 on, those with the digit 8 or 9 after the point.
        {.description = "a version that is not too new",
         .chip = CHIP_OF_F800,
         .file = image::createDwcImage(0xF800, {"3.71a1"}),
         .expectedStatus = RM_STATUS_OK},
        {.description = "a version that is too new",
         .chip = CHIP_OF_F800,
         .file = image::createDwcImage(0xF800, {"3.81a1"}),
         .expectedStatus = RM_STATUS_ERROR},
        {.description = "a .all file with a version that is too new",
         .chip = CHIP_OF_F800,
         .file = image::createCompleteFirmwareFile(0xF800, {"3.81a1"}),
         .expectedStatus = RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.description);
        simulatedAdapters().restoreInitialState();
        flatAdapter->chipId = row.chip;
        initializeLocalAdapters();  // reads the chip again
        sim::resetCallCounts();
        EXPECT_EQ(downloadFirmware(flatAdapter, "a.dwc", row.file), row.expectedStatus);
        EXPECT_EQ(countFlashChanges(flatAdapter) != 0, row.expectedStatus == RM_STATUS_OK)
            << "only an accepted file may change the flash";
    }
}

TEST_F(Areas, FamiliesAcceptFlatImagesWithTheirFirmwareIds)
{
    // A flat image is for adapters whose flash is not divided into areas. The device id and the chip of an adapter
    // decide which ids of firmware it accepts.
    const struct {
        uint16_t deviceId;
        uint32_t chip;
        std::vector<uint8_t> acceptedIds;
    } rows[] = {
        {.deviceId = 0xF700, .chip = 0x20, .acceptedIds = {0x11, 0x12, 0x90}},
        {.deviceId = 0xF800, .chip = 0x21, .acceptedIds = {0x21, 0x22, 0x23, 0xA0}},
        {.deviceId = 0xF800, .chip = 0x25, .acceptedIds = {0x21, 0x22, 0x23, 0xA0}},
        {.deviceId = 0xF085, .chip = 0x28, .acceptedIds = {0xB0}},
        {.deviceId = 0xF900, .chip = 0x28, .acceptedIds = {0x41, 0x42, 0x43, 0xC0}},
        {.deviceId = 0xF900, .chip = 0x26, .acceptedIds = {0x41, 0x42, 0x43, 0xC0}},
        {.deviceId = 0xF095, .chip = 0x28, .acceptedIds = {0xD0}},
        {.deviceId = 0xF095, .chip = 0x26, .acceptedIds = {0xD0}},
    };
    for (const auto& row : rows) {
        for (const uint8_t id : row.acceptedIds) {
            SCOPED_TRACE(testing::Message() << std::hex << "device id 0x" << row.deviceId << ", chip 0x" << row.chip
                                            << ", id 0x" << int(id));
            simulatedAdapters().restoreInitialState();
            flatAdapter->deviceId = row.deviceId;
            flatAdapter->chipId = row.chip;
            initializeLocalAdapters();  // reads the device id and the chip again
            EXPECT_EQ(downloadFirmware(flatAdapter, "a.dwc",
                                       image::createDwcImageForFlashWithoutAreas({{Firmware, id, "3.21a5"}})),
                      RM_STATUS_OK);
            EXPECT_STREQ(flatAdapter->firmwareVersion, "3.21a5");
        }
    }

    // The adapter has its original device id again (DRAXIL). It accepts firmware with the id 0x42 in an image, as in
    // one of the rows above, but not as a single program.
    simulatedAdapters().restoreInitialState();
    initializeLocalAdapters();
    EXPECT_EQ(downloadFirmware(flatAdapter, "a.prg", image::createPrgImage({Firmware, 0x42, "3.21a5"})),
              RM_STATUS_ERROR_INCOMP_IMAGE);
}

TEST_F(Areas, FlatImagesMustContainFirmwareIfTheyReplaceIt)
{
    // A flat image is for an adapter whose flash is not divided into areas: the kernel is followed by the programs. So
    // a large image with a kernel can erase the old programs. Then it must contain new firmware.
    constexpr uint8_t KERNEL_ID_OF_DRAXIL = 0x40;
    constexpr size_t BASE_OF_PROGRAMS = 0x20000, CHECKSUM_SIZE = 4;
    const std::vector<image::Program> programs = image::getProgramsOfFamily(DRAXIL, {"3.21a5"});

    // Adds data at the end of the image, and corrects the length and the checksum of the file.
    const auto append = [](std::string file, const std::string& data) {
        file.insert(file.size() - CHECKSUM_SIZE, data);
        storeBe(&file[offsetof(Aif_header, rosize)], uint32_t(file.size() - image::HEADER_SIZE - CHECKSUM_SIZE));
        image::updateChecksum(file);
        return file;
    };
    const std::string zeros(512, 0), erasedFlash(512, '\xFF'), otherBytes(512, '\x12');

    // createAwcImage() creates an image with only a kernel.
    const image::Program overlay = image::getProgramOfFamily(DRAXIL, Sli2, NEW_RELEASE);
    const std::string kernelAndPrograms = image::createKernelAndProgramsImage(KERNEL_ID_OF_DRAXIL, "3.21a5", programs),
                      smallKernel = image::createAwcImage(KERNEL_ID_OF_DRAXIL, "3.21a5"),
                      largestKernel = image::createAwcImage(KERNEL_ID_OF_DRAXIL, "3.21a5", {}, BASE_OF_PROGRAMS),
                      onlyPrograms = image::createDwcImageForFlashWithoutAreas(programs),
                      kernelAndOverlay = image::createKernelAndProgramsImage(KERNEL_ID_OF_DRAXIL, "3.21a5", {overlay});
    const char* const OLD_FIRMWARE = "1.92a1";
    const struct {
        const char* description;
        std::string file;
        const char* expectedFirmware;  // null if the file is refused
    } rows[] = {
        {"a small kernel", smallKernel, OLD_FIRMWARE},
        {"a kernel that ends where the programs begin", largestKernel, OLD_FIRMWARE},
        // Any data can follow the last program. The download must not take them for another program, and must not
        // refuse the file because of them.
        {"a kernel with programs", kernelAndPrograms, "3.21a5"},
        {"a kernel with programs and zeros", append(kernelAndPrograms, zeros), "3.21a5"},
        {"a kernel with programs and erased flash", append(kernelAndPrograms, erasedFlash), "3.21a5"},
        {"a kernel with programs and other bytes", append(kernelAndPrograms, otherBytes), "3.21a5"},
        {"programs and zeros", append(onlyPrograms, zeros), "3.21a5"},
        {"programs and other bytes", append(onlyPrograms, otherBytes), "3.21a5"},
        // The next files would erase the old firmware, and contain no new firmware.
        {"a kernel that is one word too long", append(largestKernel, std::string(4, '\xFF')), nullptr},
        {"a kernel with zeros in place of programs", append(largestKernel, zeros), nullptr},
        {"a kernel with an overlay, but without firmware", kernelAndOverlay, nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.description);
        simulatedAdapters().restoreInitialState();
        sim::resetCallCounts();
        const bool isAccepted = row.expectedFirmware != nullptr;
        EXPECT_EQ(downloadFirmware(flatAdapter, "a.all", row.file),
                  isAccepted ? RM_STATUS_OK : RM_STATUS_ERROR_INCOMP_IMAGE);
        EXPECT_EQ(countFlashChanges(flatAdapter) != 0, isAccepted) << "only an accepted file may change the flash";
        EXPECT_TRUE(restartPort(flatAdapter)) << "the adapter must be able to start";
        EXPECT_STREQ(flatAdapter->firmwareVersion, isAccepted ? row.expectedFirmware : OLD_FIRMWARE);
    }

    // A .aif file needs no checksums, so the checksum at its end is removed. The path must not contain an earlier dot,
    // because the extension begins at the first dot.
    const std::string path = "/tmp/new.aif";
    ASSERT_TRUE(replaceFile(path.c_str(), onlyPrograms.substr(0, onlyPrograms.size() - CHECKSUM_SIZE)));
    EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(flatAdapter), path.c_str()), RM_STATUS_OK);
    EXPECT_STREQ(flatAdapter->firmwareVersion, "3.21a5");
}

TEST_F(Areas, WakeUpRecordDoesNotListErasedOverlays)
{
    // The flash of this adapter is not divided into areas, so each image replaces all programs. The second image lacks
    // some overlays of the first one. If the wake-up record still listed an erased overlay, the adapter could not
    // start.
    const std::string fewerPrograms =
        image::createDwcImageForFlashWithoutAreas({image::getProgramOfFamily(DRAXIL, Firmware, NEW_RELEASE),
                                                   image::getProgramOfFamily(DRAXIL, Sli2, NEW_RELEASE)});
    ASSERT_EQ(downloadFirmware(flatAdapter, "all.dwc", image::createDwcImage(DRAXIL, {"3.11a1"})), RM_STATUS_OK);
    EXPECT_EQ(downloadFirmware(flatAdapter, "fewer.dwc", fewerPrograms), RM_STATUS_OK);
    EXPECT_TRUE(restartPort(flatAdapter)) << "the wake-up record must not name an erased overlay";
    EXPECT_EQ(flatAdapter->firmwareVersion, NEW_RELEASE.version);
}

TEST_F(Areas, ImagesThatAreLargerThanTheirAreaAreRefused)
{
    // The programs are larger than the flash of the adapter.
    const std::string largePrograms = image::createDwcImage(DRAXIL, {.version = "3.21a5", .programSize = 0x18000});
    EXPECT_EQ(downloadFirmware(flatAdapter, "a.dwc", largePrograms), RM_STATUS_ERROR_INCOMP_IMAGE);

    // The kernel is larger than the area that its header names.
    constexpr uint32_t SMALL_AREA = 1024;
    std::string kernel = image::createAwcImage(PELLIX, NEW_RELEASE);
    storeBe(&kernel[offsetof(Aif_header, Area_Size)], SMALL_AREA);
    image::updateChecksum(kernel);
    EXPECT_EQ(downloadFirmware(pellix, "a.awc", kernel), RM_STATUS_ERROR_INCOMP_IMAGE);

    EXPECT_EQ(countFlashChanges(flatAdapter) + countFlashChanges(pellix), 0u) << "nothing may be erased or written";
}

TEST_F(Areas, AdapterOfUnknownFamilyGetsNoFirmware)
{
    constexpr struct {
        const char* situation;
        uint16_t chip;
        uint32_t expectedStatus;
    } ROWS[] = {
        {.situation = "the chip could not be read", .chip = 0, .expectedStatus = RM_STATUS_ERROR},
        {.situation = "no table contains this chip", .chip = 0x7777, .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE},
    };
    for (const auto& row : ROWS) {
        SCOPED_TRACE(row.situation);
        flatAdapter->chipId = row.chip;
        initializeLocalAdapters();  // reads the chip again
        sim::resetCallCounts();
        EXPECT_EQ(downloadFirmware(flatAdapter, "a.all", image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE)),
                  row.expectedStatus);
        EXPECT_EQ(downloadFirmware(flatAdapter, "a.prg", createPrgImage(CASKEL, Firmware)), row.expectedStatus);
        EXPECT_EQ(countFlashChanges(flatAdapter), 0u);
    }
}

TEST_F(Areas, RefusedFilesDoNotChangeTheAdapter)
{
    // Each file in `rows` contains a correct kernel, and then an image that is damaged or not suitable for the adapter.
    // The download must find the fault before it writes the kernel. Both .all and .dwc files are tested, because
    // different functions check them.

    // Returns an image with programs, in which one word has a wrong value. The checksum of the image is wrong, too,
    // unless it is calculated again (NEW_CHECKSUM).
    constexpr bool NEW_CHECKSUM = true, OLD_CHECKSUM = false;
    const auto createDamagedImage = [](size_t offset, uint32_t word, bool hasNewChecksum) {
        std::string file = image::createDwcImage(PELLIX_S, SIGNED_RELEASE);
        storeBe(&file[offset], word);
        if (hasNewChecksum)
            image::updateChecksum(file);
        return file;
    };
    // Offsets in the image, and wrong values for the length of the second program
    constexpr size_t ADDITIONAL_WORD = 4;  // precedes the first program
    constexpr size_t FIRST_PROGRAM = image::HEADER_SIZE + ADDITIONAL_WORD, PROGRAM_SIZE = 1024;
    constexpr size_t SECOND_PROGRAM = FIRST_PROGRAM + PROGRAM_SIZE;  // its first word is its length
    constexpr size_t UNUSED_WORD_OF_HEADER = 100, WORD_OF_CODE = SECOND_PROGRAM + 100;
    constexpr uint32_t BEYOND_THE_IMAGE = 0x100000, SHORTER_THAN_A_HEADER = 44;

    constexpr size_t HALF_HEADER = image::HEADER_SIZE / 2 - 4;  // joinImages() appends a checksum of 4 bytes
    const std::string kernel = image::createAwcImage(PELLIX_S, SIGNED_RELEASE);
    const struct {
        const char* fault;
        const char* name;
        std::string secondImage;
        RM_STATUS expectedStatus;
    } rows[] = {
        {.fault = "a program with a wrong checksum",
         .name = "a.all",
         .secondImage = createDamagedImage(WORD_OF_CODE, 0, NEW_CHECKSUM),
         .expectedStatus = RM_STATUS_ERROR},
        {.fault = "a program that is longer than the image",
         .name = "a.all",
         .secondImage = createDamagedImage(SECOND_PROGRAM, BEYOND_THE_IMAGE, NEW_CHECKSUM),
         .expectedStatus = RM_STATUS_ERROR},
        {.fault = "a program that is shorter than its header",
         .name = "a.all",
         .secondImage = createDamagedImage(SECOND_PROGRAM, SHORTER_THAN_A_HEADER, NEW_CHECKSUM),
         .expectedStatus = RM_STATUS_ERROR},
        {.fault = "an image with a wrong checksum",
         .name = "a.dwc",
         .secondImage = createDamagedImage(UNUSED_WORD_OF_HEADER, 1, OLD_CHECKSUM),
         .expectedStatus = RM_STATUS_ERROR},
        {.fault = "an image that ends in its header",
         .name = "a.dwc",
         .secondImage = image::createDwcImage(PELLIX_S, SIGNED_RELEASE).substr(0, HALF_HEADER),
         .expectedStatus = RM_STATUS_ERROR},
        {.fault = "programs for another family",
         .name = "a.dwc",
         .secondImage = image::createDwcImage(CASKEL, SIGNED_RELEASE),
         .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE},
        {.fault = "programs without signatures",
         .name = "a.dwc",
         .secondImage = image::createDwcImage(PELLIX_S, NEW_RELEASE),
         .expectedStatus = RM_STATUS_ERROR_FW_SIGNATURE},
        {.fault = "only a program of an unknown type",
         .name = "a.all",
         .secondImage = image::createDwcImage(OVERLAY_ID, "3.21a5",
                                              {{.type = Utility, .id = 0x72, .version = "3.21a5", .key = 2}}),
         .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE},
        {.fault = "boot code for another family",
         .name = "a.all",
         .secondImage = image::createBootCodeImage(BOOT_ID, "6.13b2", PELLIX),
         .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.fault);
        EXPECT_EQ(downloadFirmware(signedPellix, row.name, image::joinImages({kernel, row.secondImage})),
                  row.expectedStatus);
    }

    // This image for the boot area contains only one piece of data, but the adapter needs at least two pieces. So the
    // download must refuse the image before it erases the area.
    const auto createImageWithOnePiece = [] {
        constexpr uint32_t PIECE_SIZE = 64, CHECKSUM_SIZE = 4;
        std::string file = image::createBootCodeImage(BOOT_ID, "6.13b2", PELLIX);
        file.resize(image::HEADER_SIZE + PIECE_SIZE + CHECKSUM_SIZE);
        storeBe(&file[offsetof(Aif_header, rosize)], PIECE_SIZE);
        image::updateChecksum(file);
        return file;
    };
    EXPECT_EQ(downloadFirmware(pellix, "a.bwc", createImageWithOnePiece()), RM_STATUS_ERROR);
    EXPECT_EQ(countFlashChanges(pellix), 0u);

    // A single program with a wrong checksum is refused.
    std::string program = createPrgImage(PELLIX_S, Firmware, SIGNED_RELEASE);
    ++program[100];
    EXPECT_EQ(downloadFirmware(signedPellix, "a.prg", program), RM_STATUS_ERROR);

    // None of these files has changed or reset the adapter.
    EXPECT_EQ(countFlashChanges(signedPellix) + countResets(signedPellix), 0u);
}

TEST_F(Areas, DownloadFailsIfTheAdapterDoesNotFinishAStep)
{
    const struct {
        const char* situation;
        uint32_t completedCommands;
    } rows[] = {
        {.situation = "the adapter stops while it erases", .completedCommands = 1},
        {.situation = "the adapter stops while it writes", .completedCommands = 6},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.situation);
        // The adapter reports success for all commands, but the later ones have no effect. So the download must give
        // up.
        //
        // While the adapter writes, the download ends at the first command without an effect. While the adapter erases,
        // it gives up after two minutes. The clock of the simulated host runs 50 times faster.
        const int fault = sim::injectFault({.board = pellix->board,
                                            .command = MBX_LOAD_AREA,
                                            .skip = row.completedCommands,
                                            .times = sim::ALL_CALLS,
                                            .delayMs = 1000});
        EXPECT_EQ(downloadFirmware(pellix, "new.awc", image::createAwcImage(PELLIX, NEW_RELEASE)), RM_STATUS_ERROR);
        sim::removeFault(fault);
    }
    EXPECT_EQ(countResets(pellix), 0u) << "a half-written adapter would not start again";
}

TEST_F(Areas, DownloadFailsIfTheDriverIsBusyWhenTheWakeUpRecordIsRead)
{
    // The library reads the wake-up record by the command MBX_DUMP_MEMORY, which fails at all 16 attempts. The download
    // must not continue without the record.
    constexpr int RETRIES = 16, DRIVER_BUSY = 1, MAILBOX_BUSY = 0xFF;
    sim::injectFault({.board = flatAdapter->board,
                      .command = MBX_DUMP_MEMORY,
                      .times = RETRIES,
                      .result = DRIVER_BUSY,
                      .status = MAILBOX_BUSY});
    EXPECT_EQ(downloadFirmware(flatAdapter, "new.dwc", image::createDwcImage(DRAXIL, NEW_RELEASE)), RM_STATUS_ERROR);
    EXPECT_EQ(countFlashChanges(flatAdapter), 0u);
}
