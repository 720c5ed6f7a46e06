// Writing the flash of adapters below SLI-4: a program (0x1C), an area (0x81), and by address (0x01), as the oldest
// do. Data come in pieces behind an erase. What comes without one, or for another place than the next, is spoiled.
#include <algorithm>

#include "MakerIds.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/mailbox/Flash.h"
#include "simulation/driverlibrary/mailbox/Memory.h"
#include "simulation/driverlibrary/mailbox/Regions.h"

namespace sim {
namespace {

constexpr uint8_t LOAD_FLASH = 0x01, LOAD_PROGRAM = 0x1C, LOAD_AREA = 0x81;

constexpr size_t FLAGS = 4, ADDRESS = 8, LENGTH = 12, DATA_OFFSET = 16;
constexpr size_t PROGRAM = 16;                      // in the erase of a program
constexpr size_t PROGRESS = 5, STEP = 6, AREA = 7;  // of an area
constexpr size_t DATA = 20;
enum Flag : uint8_t { LAST_PIECE = 0x01, DATA_IN_MAILBOX = 0x02, TO_FLASH = 0x08, ERASE = 0x10 };

constexpr uint32_t BLOCK = 0x10000;
constexpr char INCOMING[] = "flash/incoming";

// ---- What is being written

struct Transfer {
    uint8_t command;  // 0: nothing is erased
    uint8_t area;
    ProgramId program;
    uint32_t begin, erased, end;  // addresses: erased from the first to the second, and to be up to the third
    uint32_t received;
    bool spoiled;
};

Transfer& transferOf(const Port& port)
{
    return port.record<Transfer>("flash transfer");
}

void begin(const Port& port, const Transfer& transfer)
{
    transferOf(port) = transfer;
    port.removeBlob(INCOMING);
}

// False for a piece that is none. Its words have come in the host's order.
bool takePiece(const Port& port, Mailbox& mailbox, uint32_t address)
{
    constexpr size_t LARGEST = 128;
    constexpr uint8_t NEEDED = DATA_IN_MAILBOX | TO_FLASH;
    const uint32_t length = mailbox.u32(LENGTH);
    if ((mailbox.u8(FLAGS) & NEEDED) != NEEDED || mailbox.u32(DATA_OFFSET) != DATA || length == 0 || length > LARGEST)
        return false;
    uint8_t bytes[LARGEST];
    for (size_t i = 0; i < length; ++i)
        bytes[i] = mailbox.u8(DATA + (i ^ 3));

    Transfer& transfer = transferOf(port);
    transfer.spoiled |= transfer.command != mailbox.u8(1) || address != transfer.begin + transfer.received ||
                        address + length > transfer.erased;
    port.writeBlobAt(INCOMING, transfer.received, bytes, length);
    transfer.received += length;
    return true;
}

struct Written {
    Transfer transfer;
    std::string bytes;
};

Written finish(const Port& port)
{
    std::vector<uint8_t> bytes;
    port.readBlob(INCOMING, bytes);
    Written written{transferOf(port), {bytes.begin(), bytes.end()}};
    begin(port, {});
    return written;
}

uint32_t wordAt(std::string_view bytes, size_t offset)
{
    ByteReader in(bytes.data(), bytes.size());
    in.seek(offset);
    return in.u32be();
}

// ---- What becomes of it

uint16_t takeProgram(const Port& port, std::string_view bytes, bool spoiled)
{
    const bool boots = ProgramId{wordAt(bytes, PROGRAM_ID_AT)}.type() == ProgramType::BootBios;
    if (!boots && !isAuthentic(port, bytes))
        return MAILBOX_BAD_SIGNATURE;
    return storeProgram(port, bytes, spoiled) ? MAILBOX_OK : MAILBOX_NO_SPACE;
}

// They lie back to back, perhaps behind a word that is no length.
uint16_t takePrograms(const Port& port, std::string_view bytes, bool spoiled)
{
    if (wordAt(bytes, 0) >> 31)
        bytes.remove_prefix(4);
    for (size_t length; (length = wordAt(bytes, 0)) >= PROGRAM_HEADER_SIZE && length <= bytes.size();) {
        if (const uint16_t refused = takeProgram(port, bytes.substr(0, length), spoiled))
            return refused;
        bytes.remove_prefix(length);
    }
    return MAILBOX_OK;
}

void eraseArea(const Port& port, Area area)
{
    const FlashChange change(port);
    change.flash.area(area) = {.isDamaged = true};
    port.removeBlob(blobOf(area));
    for (const Programs& programs = programsOf(port); area == Area::Programs && programs.count;)
        removeProgram(port, programs.list[0].id);
}

uint16_t takeArea(const Port& port, Area area, std::string_view bytes, bool spoiled)
{
    const FlashChange change(port);
    port.writeBlob(blobOf(area), bytes.data(), bytes.size());
    if (area == Area::Programs) {
        const uint16_t status = takePrograms(port, bytes, spoiled);
        change.flash.area(area).isDamaged = status != MAILBOX_OK;
        return status;
    }
    if (area != Area::Boot && !isAuthentic(port, bytes))
        return MAILBOX_BAD_SIGNATURE;
    const size_t idAt = area == Area::Kernel ? KERNEL_ID_AT : area == Area::Boot ? BOOT_ID_AT : PROGRAM_ID_AT;
    change.flash.area(area) = {.isDamaged = spoiled || !hasValidChecksum(bytes), .id = wordAt(bytes, idAt)};
    return MAILBOX_OK;
}

// ---- 0x1C: the adapter finds the place, and the program joins the load list with its last piece

uint16_t loadProgram(Port& port, Mailbox& mailbox)
{
    if (mailbox.u8(FLAGS) & ERASE) {
        const uint32_t length = mailbox.u32(LENGTH);
        if (!hasSpaceFor(port, length))
            return MAILBOX_NO_SPACE;
        begin(port,
              {.command = LOAD_PROGRAM, .program = {mailbox.u32(PROGRAM), mailbox.u32(PROGRAM + 4)}, .erased = length});
        return MAILBOX_OK;
    }
    if (!takePiece(port, mailbox, transferOf(port).received))
        return MAILBOX_FAILED;
    if (!(mailbox.u8(FLAGS) & LAST_PIECE))
        return MAILBOX_OK;

    const auto [transfer, bytes] = finish(port);
    const ProgramId id{wordAt(bytes, PROGRAM_ID_AT), wordAt(bytes, PROGRAM_ID_AT + 4)};
    const FlashChange change(port);
    return takeProgram(port, bytes, transfer.spoiled || id != transfer.program || wordAt(bytes, 0) != bytes.size());
}

// ---- 0x81: each answer tells the progress and the address for the next step

enum Step : uint8_t { START_ERASE = 1, CONTINUE_ERASE = 2, PIECE = 3, FINAL_PIECE = 4 };
enum Progress : uint8_t { ERASING = 1, ERASED = 2, WANTS_MORE = 3, COMPLETE = 4 };

uint16_t answer(Mailbox& mailbox, Progress progress, uint32_t address)
{
    mailbox.u8(PROGRESS) = progress;
    mailbox.put32(ADDRESS, address);
    return MAILBOX_OK;
}

uint16_t eraseStep(const Port& port, Mailbox& mailbox)
{
    constexpr uint32_t AT_ONCE = BLOCK / 4;
    const uint32_t address = mailbox.u32(ADDRESS);
    if (mailbox.u8(STEP) == START_ERASE) {
        eraseArea(port, static_cast<Area>(mailbox.u8(AREA)));
        begin(port, {LOAD_AREA, mailbox.u8(AREA), {}, address, address, address + mailbox.u32(LENGTH)});
    }
    Transfer& transfer = transferOf(port);
    if (transfer.command != LOAD_AREA || address != transfer.erased)
        return MAILBOX_FAILED;
    transfer.erased += std::min(AT_ONCE, transfer.end - transfer.erased);
    return answer(mailbox, transfer.erased == transfer.end ? ERASED : ERASING, transfer.erased);
}

uint16_t loadArea(Port& port, Mailbox& mailbox)
{
    const uint8_t step = mailbox.u8(STEP), area = mailbox.u8(AREA), flags = mailbox.u8(FLAGS);
    const bool erases = step == START_ERASE || step == CONTINUE_ERASE;
    if (area == 0 || area > std::size(flashOf(port).areas) || step == 0 || step > FINAL_PIECE ||
        erases != bool(flags & ERASE) || (step == FINAL_PIECE) != bool(flags & LAST_PIECE))
        return MAILBOX_FAILED;
    if (erases)
        return eraseStep(port, mailbox);
    if (!takePiece(port, mailbox, mailbox.u32(ADDRESS)))
        return MAILBOX_FAILED;
    answer(mailbox, step == PIECE ? WANTS_MORE : COMPLETE, mailbox.u32(ADDRESS) + mailbox.u32(LENGTH));
    if (step == PIECE)
        return MAILBOX_OK;
    const auto [transfer, bytes] = finish(port);
    return takeArea(port, static_cast<Area>(area), bytes,
                    transfer.spoiled || transfer.area != area || transfer.erased != transfer.end);
}

// ---- 0x01: the kernel lies at the begin of flash, the programs behind it

uint32_t programBase(const Port& port)
{
    return port->deviceId == 0xF980 ? 0x40000 : 0x20000;
}

uint16_t eraseBlock(const Port& port, uint32_t address, uint32_t length)
{
    if (address % BLOCK || length != BLOCK)
        return MAILBOX_FAILED;
    Transfer& transfer = transferOf(port);
    if (transfer.command != LOAD_FLASH || transfer.received || address != transfer.erased)
        begin(port, {.command = LOAD_FLASH, .begin = address, .erased = address});
    transfer.erased += BLOCK;
    eraseArea(port, address < programBase(port) ? Area::Kernel : Area::Programs);
    return MAILBOX_OK;
}

// The sector of a configuration region.
uint16_t eraseSector(const Port& port, uint32_t sector)
{
    const uint32_t base = regionBase(port);
    if (sector < base || sector % REGION_SIZE != base % REGION_SIZE)
        return MAILBOX_FAILED;
    eraseRegion(port, (sector - base) / REGION_SIZE);
    return MAILBOX_OK;
}

uint16_t loadFlash(Port& port, Mailbox& mailbox)
{
    constexpr uint32_t ERASE_SECTOR = FLASH_UNLOCK << 8 | 0x2A;
    if (mailbox.u32(FLAGS) == ERASE_SECTOR)
        return eraseSector(port, mailbox.u32(ADDRESS));
    if (port->sliMode >= 4)
        return MAILBOX_FAILED;
    if (mailbox.u8(FLAGS) & ERASE)
        return eraseBlock(port, mailbox.u32(ADDRESS), mailbox.u32(LENGTH));
    if (!takePiece(port, mailbox, mailbox.u32(ADDRESS)))
        return MAILBOX_FAILED;
    if (!(mailbox.u8(FLAGS) & LAST_PIECE))
        return MAILBOX_OK;

    const auto [transfer, bytes] = finish(port);
    const uint32_t base = programBase(port);
    if (transfer.begin != 0)
        return takeArea(port, Area::Programs, bytes, transfer.spoiled || transfer.begin != base);
    takeArea(port, Area::Kernel, bytes.substr(0, base), transfer.spoiled);
    if (bytes.size() > base)
        takeArea(port, Area::Programs, bytes.substr(base), transfer.spoiled);
    return MAILBOX_OK;
}

template <MailboxFunction Command>
uint16_t belowSli4(Port& port, Mailbox& mailbox)
{
    return port->sliMode < 4 ? Command(port, mailbox) : static_cast<uint16_t>(MAILBOX_UNKNOWN_COMMAND);
}
const MailboxHandler onProgram(LOAD_PROGRAM, belowSli4<loadProgram>);
const MailboxHandler onArea(LOAD_AREA, belowSli4<loadArea>);
const MailboxHandler onFlash(LOAD_FLASH, loadFlash);

}  // namespace
}  // namespace sim
