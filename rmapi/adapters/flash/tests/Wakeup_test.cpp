// run: simhost --speed 100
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

constexpr ProgramId NONE{};

class Wakeup : public StartedAdapterTest {
protected:
    // The record in the flash of the adapter.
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
        EXPECT_EQ(ReadWakeupParms(port->board, &record), 0u);
        return record;
    }
    static void addBootBios(const sim::Port& port, const ProgramId& id)
    {
        BootBiosImages images;
        // The simulated adapter creates its list of programs at the first read
        IsBootBiosEnabled(port->board, &images);
        sim::Programs& programs = port.record<sim::Programs>("programs");
        programs.list[programs.count++] = {{id.words[0], id.words[1]}, 0x1000, ""};
    }

    const sim::Port& plain = port(0xF900);  // without an expansion ROM
    const sim::Port& withExpansion = port(0xF100);
};

}  // namespace

TEST_F(Wakeup, EntersProgramAccordingToItsType)
{
    const struct {
        uint8_t type;
        ProgramId WakeupRecord::*slot;
    } rows[] = {{PROGRAM_FIRMWARE, &WakeupRecord::initialProgram},
                {PROGRAM_BOOT_BIOS, &WakeupRecord::bootBios},
                {PROGRAM_SLI1, &WakeupRecord::sli1},
                {PROGRAM_SLI2, &WakeupRecord::sli2},
                {PROGRAM_SLI3, &WakeupRecord::sli3}};
    WakeupRecord expected = read(plain);
    WakeupRecord temporary = expected;
    for (const auto& row : rows) {
        const ProgramId id{{row.type << 24 | 0x411234u, 77}};
        EXPECT_EQ(IsWakeupImage(plain->board, &id), 0u);
        EXPECT_EQ(UpdateTempWakeupParms(plain->board, &id, &temporary), 0u);
        EXPECT_EQ(UpdateWakeupParms(plain->board, &id), 0u);
        expected.*row.slot = id;
        const WakeupRecord now = readStoredRecord(plain);
        EXPECT_EQ(memcmp(&now, &expected, sizeof now), 0) << int{row.type};
        EXPECT_EQ(IsWakeupImage(plain->board, &id), 1u);
    }
    EXPECT_EQ(memcmp(&temporary, &expected, sizeof expected), 0);

    // The record has no entry for other programs.
    for (uint32_t type : {PROGRAM_TEST, PROGRAM_UTILITY, PROGRAM_SEQUENCER, PROGRAM_UNUSED}) {
        const ProgramId id{{type << 24 | 0x411234u, 77}};
        EXPECT_EQ(UpdateWakeupParms(plain->board, &id), WAKEUP_NO_SLOT);
        EXPECT_EQ(UpdateTempWakeupParms(plain->board, &id, &temporary), type == PROGRAM_TEST ? 0 : WAKEUP_NO_SLOT);
        EXPECT_EQ(IsWakeupImage(plain->board, &id), 0u);
    }
    const WakeupRecord now = readStoredRecord(plain);
    EXPECT_EQ(memcmp(&now, &expected, sizeof now), 0);
}

TEST_F(Wakeup, DoesNotWriteBackIncompleteRecord)
{
    const ProgramId id{{0x02411234, 77}};
    WakeupRecord record;
    plain.changeSetting("claimed-length", "40");
    EXPECT_EQ(ReadWakeupParms(plain->board, &record), uint32_t(MBX_READ_FAILED));
    EXPECT_EQ(UpdateWakeupParms(plain->board, &id), uint32_t(MBX_READ_FAILED));
    EXPECT_EQ(DisableBootBios(plain->board), uint32_t(MBX_READ_FAILED));
    EXPECT_EQ(sim::callCount(plain->board, "", MBX_UPDATE_CONFIG), 0u);

    const int newer = port(0xE300)->board;
    sim::injectFault({.board = newer, .call = "KDL_IssueDumpMBox", .result = 1});
    EXPECT_NE(IsWakeupImage(newer, &id), 1u) << "the failure 1 must not be mistaken for the answer 1";
}

TEST_F(Wakeup, CopiesBootBiosToExpansionRom)
{
    const ProgramId id{{0x03795400, 9}}, next{{0x03795500, 10}};
    addBootBios(withExpansion, id);
    addBootBios(withExpansion, next);
    ASSERT_EQ(UpdateWakeupParms(withExpansion->board, &id), 0u);
    EXPECT_EQ(readStoredRecord(withExpansion).bootBios, id);
    EXPECT_EQ(readStoredRecord(withExpansion).expansionRom, id);
    EXPECT_EQ(sim::callCount(withExpansion->board, "IssueMbox", MBX_EXPANSION_ROM), 5u);

    // If only the caller's record is changed, the boot BIOS is copied too, but the record in the adapter keeps its
    // value.
    WakeupRecord temporary = read(withExpansion);
    ASSERT_EQ(UpdateTempWakeupParms(withExpansion->board, &next, &temporary), 0u);
    EXPECT_EQ(temporary.expansionRom, next);
    EXPECT_EQ(readStoredRecord(withExpansion).expansionRom, id);
    EXPECT_EQ(sim::callCount(withExpansion->board, "IssueMbox", MBX_EXPANSION_ROM), 10u);
}

TEST_F(Wakeup, ReportsFailedCopyToExpansionRom)
{
    WakeupRecord record = read(withExpansion);
    const int board = withExpansion->board;
    sim::injectFault(
        {.board = board, .command = MBX_EXPANSION_ROM, .skip = 3, .result = 1, .status = MAILBOX_STATUS_HARD_FAILURE});
    EXPECT_EQ(processLoadExpRom(board, &record, 0), uint32_t{MAILBOX_STATUS_HARD_FAILURE});
    EXPECT_EQ(gErrorData.load(), (ErrorData{MBX_EXPANSION_ROM, MAILBOX_STATUS_HARD_FAILURE}));

    // The adapter reports success but does nothing: from the first command on, or after it has begun.
    for (uint32_t begun : {0, 1}) {
        const int fault = sim::injectFault({.board = board, .command = MBX_EXPANSION_ROM, .skip = begun, .times = 0});
        EXPECT_EQ(processLoadExpRom(board, &record, 0), EXPANSION_ROM_STUCK);
        sim::removeFault(fault);
    }
    EXPECT_EQ(sim::callCount(board, "", MBX_UPDATE_CONFIG), 0u);
}

TEST_F(Wakeup, DisablesAndEnablesBootBios)
{
    constexpr int DISABLED = 0, ENABLED = 1, NO_BOOT_BIOS = 2;
    const ProgramId first{{0x03435100, 20}}, second{{0x03435200, 21}};
    BootBiosImages images;
    EXPECT_EQ(IsBootBiosEnabled(plain->board, &images), NO_BOOT_BIOS);
    EXPECT_EQ(images.enabledCount + images.disabledCount, 0u);

    addBootBios(plain, first);
    addBootBios(plain, second);
    ASSERT_EQ(UpdateWakeupParms(plain->board, &second), 0u);
    EXPECT_EQ(IsBootBiosEnabled(plain->board, &images), ENABLED);
    EXPECT_EQ(images.enabledCount, 1u);
    EXPECT_EQ(images.disabledCount, 1u);
    EXPECT_EQ(images.images[0].id, first);
    EXPECT_EQ(images.images[0].enabled, 0);
    EXPECT_EQ(images.images[1].id, second);
    EXPECT_EQ(images.images[1].enabled, 1);

    const ProgramId firmware = read(plain).initialProgram;
    ASSERT_EQ(DisableBootBios(plain->board), 0u);
    EXPECT_EQ(readStoredRecord(plain).bootBios, NONE);
    EXPECT_EQ(readStoredRecord(plain).initialProgram, firmware);
    EXPECT_EQ(IsBootBiosEnabled(plain->board, &images), DISABLED);
    EXPECT_EQ(images.disabledCount, 2u);

    // If the record cannot be read, no boot BIOS counts as enabled.
    ASSERT_EQ(UpdateWakeupParms(plain->board, &second), 0u);
    LoadList programs;
    sim::resetCallCounts();
    ASSERT_EQ(ReadFlashLoadList(plain->board, &programs), 0u);
    const uint32_t readsOfTheList = sim::callCount(plain->board, "IssueMbox", MBX_DUMP_MEMORY);
    sim::injectFault({.board = plain->board, .skip = readsOfTheList, .times = 0, .result = 1, .status = 1});
    EXPECT_EQ(IsBootBiosEnabled(plain->board, &images), DISABLED);
    EXPECT_EQ(images.enabledCount, 0u);
}

TEST_F(Wakeup, ReadsBootBiosFromExpansionRom)
{
    BootBiosImages images;
    const ProgramId bios = read(withExpansion).expansionRom;
    EXPECT_EQ(IsBootBiosEnabled(withExpansion->board, &images), 1);
    EXPECT_EQ(images.enabledCount, 1u);
    EXPECT_EQ(images.images[0].id, bios);
    ASSERT_EQ(DisableBootBios(withExpansion->board), 0u);
    EXPECT_EQ(IsBootBiosEnabled(withExpansion->board, &images), 0);
    EXPECT_EQ(images.disabledCount, 1u);
    EXPECT_EQ(images.images[0].id, bios);
    sim::injectFault({.board = withExpansion->board, .call = "IssueMbox", .result = 1, .status = 1});
    EXPECT_EQ(IsBootBiosEnabled2Mb(withExpansion->board, &images), 2);
}

// ---- Programs in an image

namespace {

// An absolute image with programs at a given position of its file.
struct ImageFile {
    std::unique_ptr<FILE, int (*)(FILE*)> file{tmpfile(), fclose};

    ImageFile(uint32_t imageBase, uint32_t size, size_t place, const std::vector<uint32_t>& programs)
    {
        std::vector<uint8_t> content(place + programs.size() * 48 + 48);
        storeBe(&content[0], NOP_IMAGE_TYPE);
        storeBe(&content[offsetof(Aif_header, rosize)], size);
        storeBe(&content[offsetof(Aif_header, imagebase)], imageBase);
        for (size_t i = 0; i < programs.size(); ++i) {
            storeBe(&content[place + i * 48], 48u);
            storeBe(&content[place + i * 48 + 4], programs[i]);
        }
        fwrite(content.data(), content.size(), 1, file.get());
        rewind(file.get());
    }
};

}  // namespace

TEST_F(Wakeup, EntersProgramsOfImageIntoRecord)
{
    constexpr uint32_t FIRMWARE = 0x02412222, SLI2 = 0x07412222, TEST_PROGRAM = 0x00F81111;
    const struct {
        uint16_t kind;
        uint32_t imageBase, size;
        size_t place;
        uint32_t result;
    } rows[] = {
        {0xF900, 0x20000, 144, 128, 1},         {0xF900, 0x40000, 144, 128, 1},
        {0xF900, 0, 0x20090, 0x20080, 1},       {0xF900, 0x10000, 0x20090, 0x20080, 1},
        {0xF980, 0x10000, 0x40090, 0x40080, 1}, {0xF900, 0, 0x20000, 0x20080, 0},
        {0xF900, 0x20000, 44, 128, 0},  // the programs are beyond the end of the image
    };
    sim::Port& adapter = port(0xF900);
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        adapter->deviceId = row.kind;
        adapter->chipId = row.kind == 0xF980 ? 0x38 : 0x28;
        startLocalAdapters();
        const WakeupRecord before = read(adapter);
        WakeupRecord record{};
        Aif_header header;
        const ImageFile image(row.imageBase, row.size, row.place, {FIRMWARE, TEST_PROGRAM, SLI2});
        EXPECT_EQ(BuildWakeupParms(adapter->board, image.file.get(), &header, &record), row.result);
        EXPECT_EQ(header.imagebase, row.imageBase);
        EXPECT_EQ(record.initialProgram.words[0], row.result ? FIRMWARE : 0);
        EXPECT_EQ(record.sli2.words[0], row.result ? SLI2 : 0);
        EXPECT_EQ(record.sli3, row.result ? before.sli3 : NONE);
    }
    WakeupRecord record{};
    Aif_header header;
    const ImageFile none(0x20000, 48, 128, {TEST_PROGRAM});
    EXPECT_EQ(BuildWakeupParms(plain->board, none.file.get(), &header, &record), 0u);
    EXPECT_EQ(BuildWakeupParms(plain->board, std::unique_ptr<FILE, int (*)(FILE*)>(tmpfile(), fclose).get(), &header,
                               &record),
              IMAGE_FILE_ERROR);
}

TEST_F(Wakeup, ReadsStateOfSecureFirmware)
{
    uint32_t state = 7;
    EXPECT_EQ(IsSecureFwEnabled(withExpansion->board, &state), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_EQ(state, 0xFFFFFFFF);
    EXPECT_EQ(IsSecureFwEnabled(withExpansion->board, nullptr), RM_STATUS_ERROR_INVALID_ARG);

    sim::Port& secure = port(0xE300);
    EXPECT_EQ(IsSecureFwEnabled(secure->board, &state), RM_STATUS_OK);
    EXPECT_EQ(state, 0u);
    secure.changeSetting("secure-firmware", "1");
    EXPECT_EQ(IsSecureFwEnabled(secure->board, &state), RM_STATUS_OK);
    EXPECT_EQ(state, 1u);
    constexpr char CALL[] = "KDL_ReadPciCfg";
    sim::resetCallCounts();
    EXPECT_EQ(IsSecureFwEnabled(secure->board, &state), RM_STATUS_OK);
    // All reads except for the last one identify the adapter
    const uint32_t readsBefore = sim::callCount(secure->board, CALL) - 1;
    sim::injectFault({.board = secure->board, .call = CALL, .skip = readsBefore, .result = 1});
    EXPECT_EQ(IsSecureFwEnabled(secure->board, &state), RM_STATUS_ERROR_LIBKDL);
    EXPECT_EQ(state, 2u);
}
