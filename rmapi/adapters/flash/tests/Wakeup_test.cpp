// CTest runs this file on a simulated host: --clock-speed 100
#include "rmapi/adapters/flash/Wakeup.h"

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "rmapi/adapters/flash/LoadList.h"
#include "simulation/adapters/Control.h"
#include "simulation/driverlibrary/mailbox/Programs.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr uint32_t NOT_LOADED = 0, LOADED = 1;              // results of IsWakeupImage()
constexpr int DISABLED = 0, ENABLED = 1, NO_BOOT_BIOS = 2;  // results of IsBootBiosEnabled()
constexpr uint32_t SUCCESS = 0;                             // the result of all other functions after a success
constexpr ProgramId NO_PROGRAM{};

// The second byte of a program id: it says for which family of adapters the program is, and whether it is firmware or
// a boot BIOS.
constexpr uint8_t DRAXIL_FIRMWARE = 0x41, DRAXIL_BIOS = 0x43, PELLIX_BIOS = 0x79;

ProgramId makeId(uint32_t type, uint8_t family, const std::string& version)
{
    constexpr uint32_t ANY_NUMBER = 77;
    return {{type << 24 | uint32_t{family} << 16 | sim::encodeVersion(version), ANY_NUMBER}};
}

class Wakeup : public StartedAdapterTest {
protected:
    // Reads the record in the flash of the adapter, without the functions under test.
    static WakeupRecord readStoredRecord(const sim::Port& port)
    {
        std::vector<uint8_t> region;
        WakeupRecord record{};
        EXPECT_TRUE(port.readBlob("region/4", region));
        memcpy(&record, region.data(), std::min(region.size(), sizeof record));
        return record;
    }
    static WakeupRecord read(const sim::Port& port)
    {
        WakeupRecord record{};
        EXPECT_EQ(ReadWakeupParms(port->board, &record), SUCCESS);
        return record;
    }
    // Adds a boot BIOS to the programs in the flash. The wake-up record does not change.
    static void addBootBios(const sim::Port& port, const ProgramId& id)
    {
        constexpr uint32_t SIZE = 0x1000;
        BootBiosImages images;
        IsBootBiosEnabled(port->board, &images);  // at this read, the simulated adapter creates its list of programs
        sim::Programs& programs = port.record<sim::Programs>("programs");
        programs.list[programs.count++] = {{id.words[0], id.words[1]}, SIZE, ""};
    }

    const sim::Port& withoutExpansionRom = port(DRAXIL);
    const sim::Port& withExpansionRom = port(PELLIX);
};

}  // namespace

TEST_F(Wakeup, WritesProgramIntoEntryOfItsType)
{
    // The wake-up record has one entry for each of these types. The adapter has no expansion ROM, to which a boot BIOS
    // would also be copied.
    const struct {
        ProgramType type;
        ProgramId WakeupRecord::*entry;
    } rows[] = {{PROGRAM_FIRMWARE, &WakeupRecord::initialProgram},
                {PROGRAM_BOOT_BIOS, &WakeupRecord::bootBios},
                {PROGRAM_SLI1, &WakeupRecord::sli1},
                {PROGRAM_SLI2, &WakeupRecord::sli2},
                {PROGRAM_SLI3, &WakeupRecord::sli3}};
    WakeupRecord expected = read(withoutExpansionRom);
    WakeupRecord temporary = expected;  // UpdateTempWakeupParms() changes only this copy, and not the adapter
    for (const auto& row : rows) {
        SCOPED_TRACE("program type " + std::to_string(row.type));
        const ProgramId id = makeId(row.type, DRAXIL_FIRMWARE, "1.20a4");
        EXPECT_EQ(IsWakeupImage(withoutExpansionRom->board, &id), NOT_LOADED);
        EXPECT_EQ(UpdateTempWakeupParms(withoutExpansionRom->board, &id, &temporary), SUCCESS);
        EXPECT_EQ(UpdateWakeupParms(withoutExpansionRom->board, &id), SUCCESS);

        expected.*row.entry = id;
        EXPECT_EQ(readStoredRecord(withoutExpansionRom), expected);
        EXPECT_EQ(IsWakeupImage(withoutExpansionRom->board, &id), LOADED);
    }
    EXPECT_EQ(temporary, expected);

    // The record has no entry for other types of programs. So it must not change. UpdateTempWakeupParms() ignores test
    // programs, and reports success for them.
    for (const ProgramType type : {PROGRAM_TEST, PROGRAM_UTILITY, PROGRAM_SEQUENCER, PROGRAM_UNUSED}) {
        SCOPED_TRACE("program type " + std::to_string(type));
        const ProgramId id = makeId(type, DRAXIL_FIRMWARE, "1.20a4");
        EXPECT_EQ(UpdateWakeupParms(withoutExpansionRom->board, &id), WAKEUP_NO_SLOT);
        EXPECT_EQ(UpdateTempWakeupParms(withoutExpansionRom->board, &id, &temporary),
                  type == PROGRAM_TEST ? SUCCESS : WAKEUP_NO_SLOT);
        EXPECT_EQ(IsWakeupImage(withoutExpansionRom->board, &id), NOT_LOADED);
    }
    EXPECT_EQ(readStoredRecord(withoutExpansionRom), expected);
}

TEST_F(Wakeup, DoesNotWriteBackIncompleteRecord)
{
    // The adapter returns only 40 of the 60 bytes of the record. If a function changed this part and wrote it back, the
    // adapter would lose the other 20 bytes.
    const ProgramId id = makeId(PROGRAM_FIRMWARE, DRAXIL_FIRMWARE, "1.20a4");
    WakeupRecord record;
    withoutExpansionRom.changeSetting("claimed-length", "40");
    EXPECT_EQ(ReadWakeupParms(withoutExpansionRom->board, &record), uint32_t(MBX_READ_FAILED));
    EXPECT_EQ(UpdateWakeupParms(withoutExpansionRom->board, &id), uint32_t(MBX_READ_FAILED));
    EXPECT_EQ(DisableBootBios(withoutExpansionRom->board), uint32_t(MBX_READ_FAILED));
    EXPECT_EQ(sim::callCount(withoutExpansionRom->board, "", MBX_UPDATE_CONFIG), 0u);

    // The driver library returns the failure 1 for a newer adapter. IsWakeupImage() must not return this number,
    // because its result 1 (LOADED) means that the adapter loads the program.
    const int newer = port(DIREZOV_G6)->board;
    sim::injectFault({.board = newer, .call = "KDL_IssueDumpMBox", .result = 1});
    EXPECT_NE(IsWakeupImage(newer, &id), LOADED);
}

TEST_F(Wakeup, CopiesBootBiosToExpansionRom)
{
    // This adapter has an expansion ROM. Its flash contains two boot BIOSes, which can be copied to this ROM. The
    // simulated adapter needs five commands for a copy.
    constexpr uint32_t COMMANDS_OF_COPY = 5;
    const int board = withExpansionRom->board;
    const ProgramId first = makeId(PROGRAM_BOOT_BIOS, PELLIX_BIOS, "5.40n0");
    const ProgramId second = makeId(PROGRAM_BOOT_BIOS, PELLIX_BIOS, "5.50n0");
    addBootBios(withExpansionRom, first);
    addBootBios(withExpansionRom, second);

    // The first boot BIOS is entered into the record of the adapter, and is copied to the expansion ROM.
    ASSERT_EQ(UpdateWakeupParms(board, &first), SUCCESS);
    EXPECT_EQ(readStoredRecord(withExpansionRom).bootBios, first);
    EXPECT_EQ(readStoredRecord(withExpansionRom).expansionRom, first);
    EXPECT_EQ(sim::callCount(board, "IssueMbox", MBX_EXPANSION_ROM), COMMANDS_OF_COPY);

    // The second boot BIOS is entered only into a copy of the record in memory. It is copied to the expansion ROM too,
    // but the record of the adapter does not change.
    WakeupRecord temporary = read(withExpansionRom);
    ASSERT_EQ(UpdateTempWakeupParms(board, &second, &temporary), SUCCESS);
    EXPECT_EQ(temporary.expansionRom, second);
    EXPECT_EQ(readStoredRecord(withExpansionRom).expansionRom, first);
    EXPECT_EQ(sim::callCount(board, "IssueMbox", MBX_EXPANSION_ROM), 2 * COMMANDS_OF_COPY);
}

TEST_F(Wakeup, ReportsFailedCopyToExpansionRom)
{
    constexpr int WRITE_RECORD = 0;  // a value of the argument noUpdate
    WakeupRecord record = read(withExpansionRom);
    const int board = withExpansionRom->board;

    // The copy to the expansion ROM needs five commands. The fourth command fails.
    sim::injectFault(
        {.board = board, .command = MBX_EXPANSION_ROM, .skip = 3, .result = 1, .status = MAILBOX_STATUS_HARD_FAILURE});
    EXPECT_EQ(processLoadExpRom(board, &record, WRITE_RECORD), uint32_t{MAILBOX_STATUS_HARD_FAILURE});
    EXPECT_EQ(gErrorData.load(), (ErrorData{MBX_EXPANSION_ROM, MAILBOX_STATUS_HARD_FAILURE}));

    // The commands return success, but have no effect: either all commands, or all except the first one. So the adapter
    // makes no progress.
    for (const uint32_t effectiveCommands : {0, 1}) {
        SCOPED_TRACE("commands with an effect: " + std::to_string(effectiveCommands));
        const int fault = sim::injectFault({.board = board,
                                            .command = MBX_EXPANSION_ROM,
                                            .skip = effectiveCommands,
                                            .times = sim::ALL_CALLS,
                                            .result = 0});
        EXPECT_EQ(processLoadExpRom(board, &record, WRITE_RECORD), EXPANSION_ROM_STUCK);
        sim::removeFault(fault);
    }
    EXPECT_EQ(sim::callCount(board, "", MBX_UPDATE_CONFIG), 0u) << "after a failed copy, the record must not change";
}

TEST_F(Wakeup, DisablesAndEnablesBootBios)
{
    // This adapter has no expansion ROM, and its flash does not contain a boot BIOS yet.
    const int board = withoutExpansionRom->board;
    BootBiosImages images;
    EXPECT_EQ(IsBootBiosEnabled(board, &images), NO_BOOT_BIOS);
    EXPECT_EQ(images.enabledCount + images.disabledCount, 0u);

    // The flash contains two boot BIOSes. Only the second one is enabled, because the wake-up record contains its id.
    const ProgramId first = makeId(PROGRAM_BOOT_BIOS, DRAXIL_BIOS, "5.10n0");
    const ProgramId second = makeId(PROGRAM_BOOT_BIOS, DRAXIL_BIOS, "5.20n0");
    addBootBios(withoutExpansionRom, first);
    addBootBios(withoutExpansionRom, second);
    ASSERT_EQ(UpdateWakeupParms(board, &second), SUCCESS);
    EXPECT_EQ(IsBootBiosEnabled(board, &images), ENABLED);
    EXPECT_EQ(images.enabledCount, 1u);
    EXPECT_EQ(images.disabledCount, 1u);
    EXPECT_EQ(images.images[0].id, first);
    EXPECT_EQ(images.images[0].enabled, 0);
    EXPECT_EQ(images.images[1].id, second);
    EXPECT_EQ(images.images[1].enabled, 1);

    // Disabling removes the boot BIOS from the record, and nothing else.
    const ProgramId firmware = read(withoutExpansionRom).initialProgram;
    ASSERT_EQ(DisableBootBios(board), SUCCESS);
    EXPECT_EQ(readStoredRecord(withoutExpansionRom).bootBios, NO_PROGRAM);
    EXPECT_EQ(readStoredRecord(withoutExpansionRom).initialProgram, firmware);
    EXPECT_EQ(IsBootBiosEnabled(board, &images), DISABLED);
    EXPECT_EQ(images.disabledCount, 2u);

    // The second boot BIOS is enabled again, but the wake-up record cannot be read. Then a boot BIOS counts as
    // disabled. IsBootBiosEnabled() first reads the list of programs, which must succeed.
    ASSERT_EQ(UpdateWakeupParms(board, &second), SUCCESS);
    const auto failAllCommandsAfterProgramList = [&] {
        LoadList programs;
        sim::resetCallCounts();
        ASSERT_EQ(ReadFlashLoadList(board, &programs), SUCCESS);
        const uint32_t commandsForList = sim::callCount(board, "IssueMbox", MBX_DUMP_MEMORY);
        sim::injectFault({.board = board, .skip = commandsForList, .times = sim::ALL_CALLS, .result = 1, .status = 1});
    };
    failAllCommandsAfterProgramList();
    EXPECT_EQ(IsBootBiosEnabled(board, &images), DISABLED);
    EXPECT_EQ(images.enabledCount, 0u);
}

TEST_F(Wakeup, ReadsBootBiosFromExpansionRom)
{
    // This adapter has an expansion ROM, which contains a boot BIOS.
    const int board = withExpansionRom->board;
    const ProgramId bios = read(withExpansionRom).expansionRom;
    BootBiosImages images;
    EXPECT_EQ(IsBootBiosEnabled(board, &images), ENABLED);
    EXPECT_EQ(images.enabledCount, 1u);
    EXPECT_EQ(images.images[0].id, bios);

    // A disabled boot BIOS remains in the expansion ROM.
    ASSERT_EQ(DisableBootBios(board), SUCCESS);
    EXPECT_EQ(IsBootBiosEnabled(board, &images), DISABLED);
    EXPECT_EQ(images.disabledCount, 1u);
    EXPECT_EQ(images.images[0].id, bios);

    // The wake-up record cannot be read. IsBootBiosEnabled2Mb() begins with this record, so the first command fails.
    // IsBootBiosEnabled() would first read the list of programs.
    sim::injectFault({.board = board, .call = "IssueMbox", .result = 1, .status = 1});
    EXPECT_EQ(IsBootBiosEnabled2Mb(board, &images), NO_BOOT_BIOS);
}

// ---- Programs in an image

namespace {

constexpr uint32_t IMAGE_HEADER_SIZE = 128, PROGRAM_SIZE = 48;

// An absolute image: a file that contains the flash of an adapter, or only its programs.
struct ImageFile {
    std::unique_ptr<FILE, int (*)(FILE*)> file{tmpfile(), fclose};

    // Writes a header with the flash address and the length of the image, and the programs at this position in the
    // file. The caller passes the first word of each program's id.
    ImageFile(uint32_t flashAddress, uint32_t length, size_t positionOfPrograms, const std::vector<uint32_t>& programs)
    {
        std::vector<uint8_t> content(positionOfPrograms + (programs.size() + 1) * PROGRAM_SIZE);
        storeBe(&content[0], NOP_IMAGE_TYPE);
        storeBe(&content[offsetof(Aif_header, rosize)], length);
        storeBe(&content[offsetof(Aif_header, imagebase)], flashAddress);
        for (size_t i = 0; i < programs.size(); ++i) {
            uint8_t* program = &content[positionOfPrograms + i * PROGRAM_SIZE];
            storeBe(program, PROGRAM_SIZE);
            storeBe(program + 4, programs[i]);
        }
        fwrite(content.data(), content.size(), 1, file.get());
        rewind(file.get());
    }
};

}  // namespace

TEST_F(Wakeup, EntersProgramsOfImageIntoRecord)
{
    // Each image contains these three programs. The library must enter the firmware (the initial program) and the SLI-2
    // program into the record. The record has no entry for a test program.
    constexpr uint32_t FIRMWARE = 0x02412222, SLI2 = 0x07412222, TEST_PROGRAM = 0x00F81111;
    constexpr uint32_t PROGRAMS_SIZE = 3 * PROGRAM_SIZE;

    // An image contains only programs if the flash address in its header is DRAXIL_KERNEL_SIZE or OSKELT_KERNEL_SIZE.
    // With any other address, the image begins with the kernel, like the flash.
    constexpr uint32_t DRAXIL_KERNEL_SIZE = 0x20000, OSKELT_KERNEL_SIZE = 0x40000, OTHER_ADDRESS = 0x10000;
    constexpr uint32_t WITHOUT_KERNEL = 0;
    const struct {
        const char* image;
        uint16_t deviceId;
        uint32_t flashAddress, length;  // in the header of the image
        uint32_t kernelSize;            // the number of bytes between the header and the programs
        bool isUsed;                    // true if the library finds the programs
    } rows[] = {
        {"only programs", DRAXIL, DRAXIL_KERNEL_SIZE, PROGRAMS_SIZE, WITHOUT_KERNEL, true},
        {"only programs of a larger flash", DRAXIL, OSKELT_KERNEL_SIZE, PROGRAMS_SIZE, WITHOUT_KERNEL, true},
        {"whole flash", DRAXIL, 0, DRAXIL_KERNEL_SIZE + PROGRAMS_SIZE, DRAXIL_KERNEL_SIZE, true},
        {"unusual flash address", DRAXIL, OTHER_ADDRESS, DRAXIL_KERNEL_SIZE + PROGRAMS_SIZE, DRAXIL_KERNEL_SIZE, true},
        {"large flash", OSKELT, OTHER_ADDRESS, OSKELT_KERNEL_SIZE + PROGRAMS_SIZE, OSKELT_KERNEL_SIZE, true},
        {"ends after the kernel", DRAXIL, 0, DRAXIL_KERNEL_SIZE, DRAXIL_KERNEL_SIZE, false},
        {"ends within the first program", DRAXIL, DRAXIL_KERNEL_SIZE, PROGRAM_SIZE - 4, WITHOUT_KERNEL, false},
    };
    sim::Port& adapter = port(DRAXIL);
    const auto changeFamily = [&](uint16_t deviceId) {
        constexpr uint32_t OSKELT_CHIP = 0x38, DRAXIL_CHIP = 0x28;
        adapter->deviceId = deviceId;
        adapter->chipId = deviceId == OSKELT ? OSKELT_CHIP : DRAXIL_CHIP;
        initializeLocalAdapters();
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.image);
        changeFamily(row.deviceId);
        const WakeupRecord before = read(adapter);
        WakeupRecord record{};
        Aif_header header;
        const ImageFile image(row.flashAddress, row.length, IMAGE_HEADER_SIZE + row.kernelSize,
                              {FIRMWARE, TEST_PROGRAM, SLI2});
        EXPECT_EQ(BuildWakeupParms(adapter->board, image.file.get(), &header, &record), row.isUsed ? 1u : 0u);
        EXPECT_EQ(header.imagebase, row.flashAddress);

        // The image has no SLI-3 program. So BuildWakeupParms() takes this id from the wake-up record of the adapter.
        // If it does not find any program in the image, it does not fill `record`.
        EXPECT_EQ(record.initialProgram.words[0], row.isUsed ? FIRMWARE : 0);
        EXPECT_EQ(record.sli2.words[0], row.isUsed ? SLI2 : 0);
        EXPECT_EQ(record.sli3, row.isUsed ? before.sli3 : NO_PROGRAM);
    }

    // The image contains only a test program, for which the record has no entry.
    WakeupRecord record{};
    Aif_header header;
    const ImageFile onlyTest(DRAXIL_KERNEL_SIZE, PROGRAM_SIZE, IMAGE_HEADER_SIZE, {TEST_PROGRAM});
    EXPECT_EQ(BuildWakeupParms(adapter->board, onlyTest.file.get(), &header, &record), 0u);

    const std::unique_ptr<FILE, int (*)(FILE*)> emptyFile(tmpfile(), fclose);
    EXPECT_EQ(BuildWakeupParms(adapter->board, emptyFile.get(), &header, &record), IMAGE_FILE_ERROR);
}

TEST_F(Wakeup, ReadsStateOfSecureFirmware)
{
    // An older adapter does not have secure firmware.
    constexpr uint32_t DISABLED_STATE = 0, ENABLED_STATE = 1, UNREADABLE = 2, NO_STATE = 0xFFFFFFFF;
    uint32_t state = 7;
    EXPECT_EQ(IsSecureFwEnabled(withExpansionRom->board, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(IsSecureFwEnabled(withExpansionRom->board, &state), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_EQ(state, NO_STATE);

    // A newer adapter supports secure firmware. It is first disabled, and then enabled.
    sim::Port& secure = port(DIREZOV_G6);
    EXPECT_EQ(IsSecureFwEnabled(secure->board, &state), RM_STATUS_OK);
    EXPECT_EQ(state, DISABLED_STATE);
    secure.changeSetting("secure-firmware", "1");
    EXPECT_EQ(IsSecureFwEnabled(secure->board, &state), RM_STATUS_OK);
    EXPECT_EQ(state, ENABLED_STATE);

    // The register with the state cannot be read. Only the last read may fail, because the function first reads other
    // registers to identify the adapter.
    constexpr char READ_REGISTER[] = "KDL_ReadPciCfg";
    sim::resetCallCounts();
    EXPECT_EQ(IsSecureFwEnabled(secure->board, &state), RM_STATUS_OK);
    const uint32_t readsBefore = sim::callCount(secure->board, READ_REGISTER) - 1;
    sim::injectFault({.board = secure->board, .call = READ_REGISTER, .skip = readsBefore, .result = 1});
    EXPECT_EQ(IsSecureFwEnabled(secure->board, &state), RM_STATUS_ERROR_LIBKDL);
    EXPECT_EQ(state, UNREADABLE);
}
