// Simulates the mailbox commands that write the flash of adapters below SLI-4: 0x1C writes a program, 0x81 writes an
// area, and 0x01, the command of the oldest adapters, writes to an address.
//
// The caller first erases the flash, and then sends the data in pieces. The written data are damaged if the flash was
// not erased, or if a piece does not follow the piece before.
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

// Byte offsets in the mailbox.
constexpr size_t FLAGS = 4, ADDRESS = 8, LENGTH = 12, DATA_OFFSET = 16;
constexpr size_t PROGRAM = 16;                      // only in the command that erases a program
constexpr size_t PROGRESS = 5, STEP = 6, AREA = 7;  // only in the command for areas
constexpr size_t DATA = 20;
enum Flag : uint8_t { LAST_PIECE = 0x01, DATA_IN_MAILBOX = 0x02, TO_FLASH = 0x08, ERASE = 0x10 };

constexpr uint32_t BLOCK = 0x10000;
constexpr char INCOMING[] = "flash/incoming";  // blob with the data that were received

// ---- Receiving the data

struct Transfer {
    uint8_t command;  // the command that has erased the flash; 0 if no transfer is running
    uint8_t area;
    ProgramId program;
    // Addresses. The caller must erase the flash from begin to end, and has already erased it up to erased.
    uint32_t begin, erased, end;
    uint32_t received;
    bool isDamaged;
};

Transfer& transferOf(const Port& port)
{
    return port.record<Transfer>("flash transfer");
}

void startTransfer(const Port& port, const Transfer& transfer)
{
    transferOf(port) = transfer;
    port.removeBlob(INCOMING);
}

// Stores a piece of the data. Returns false if the command is not valid. The bytes of each word are reversed in the
// mailbox.
bool receivePiece(const Port& port, Mailbox& mailbox, uint32_t address)
{
    constexpr size_t MAX_LENGTH = 128;
    constexpr uint8_t NEEDED_FLAGS = DATA_IN_MAILBOX | TO_FLASH;
    const uint32_t length = mailbox.u32(LENGTH);
    if ((mailbox.u8(FLAGS) & NEEDED_FLAGS) != NEEDED_FLAGS || mailbox.u32(DATA_OFFSET) != DATA || length == 0 ||
        length > MAX_LENGTH)
        return false;
    uint8_t bytes[MAX_LENGTH];
    for (size_t i = 0; i < length; ++i)
        bytes[i] = mailbox.u8(DATA + (i ^ 3));

    Transfer& transfer = transferOf(port);
    transfer.isDamaged |= transfer.command != mailbox.u8(1) || address != transfer.begin + transfer.received ||
                          address + length > transfer.erased;
    port.writeBlobAt(INCOMING, transfer.received, bytes, length);
    transfer.received += length;
    return true;
}

struct ReceivedData {
    Transfer transfer;
    std::string bytes;
};

ReceivedData finishTransfer(const Port& port)
{
    std::vector<uint8_t> bytes;
    port.readBlob(INCOMING, bytes);
    ReceivedData received{transferOf(port), {bytes.begin(), bytes.end()}};
    startTransfer(port, {});
    return received;
}

uint32_t wordAt(std::string_view bytes, size_t offset)
{
    ByteReader in(bytes.data(), bytes.size());
    in.seek(offset);
    return in.u32be();
}

// ---- Storing the data in the flash

uint16_t storeCheckedProgram(const Port& port, std::string_view bytes, bool isDamaged)
{
    const bool isBootBios = ProgramId{wordAt(bytes, PROGRAM_ID_AT)}.type() == ProgramType::BootBios;
    if (!isBootBios && !isAuthentic(port, bytes))
        return MAILBOX_BAD_SIGNATURE;
    return storeProgram(port, bytes, isDamaged) ? MAILBOX_OK : MAILBOX_NO_SPACE;
}

// Stores programs that follow each other without a gap. Some images begin with an additional word before the first
// program. The highest bit of this word is set.
uint16_t storeAllPrograms(const Port& port, std::string_view bytes, bool isDamaged)
{
    if (wordAt(bytes, 0) >> 31)
        bytes.remove_prefix(4);
    for (size_t length; (length = wordAt(bytes, 0)) >= PROGRAM_HEADER_SIZE && length <= bytes.size();) {
        if (const uint16_t error = storeCheckedProgram(port, bytes.substr(0, length), isDamaged))
            return error;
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

uint16_t storeArea(const Port& port, Area area, std::string_view bytes, bool isDamaged)
{
    const FlashChange change(port);
    port.writeBlob(blobOf(area), bytes.data(), bytes.size());
    if (area == Area::Programs) {
        const uint16_t status = storeAllPrograms(port, bytes, isDamaged);
        change.flash.area(area).isDamaged = status != MAILBOX_OK;
        return status;
    }
    if (area != Area::Boot && !isAuthentic(port, bytes))
        return MAILBOX_BAD_SIGNATURE;
    const size_t idAt = area == Area::Kernel ? KERNEL_ID_AT : area == Area::Boot ? BOOT_ID_AT : PROGRAM_ID_AT;
    change.flash.area(area) = {.isDamaged = isDamaged || !hasValidChecksum(bytes), .id = wordAt(bytes, idAt)};
    return MAILBOX_OK;
}

// ---- Mailbox command 0x1C. The adapter chooses the address of the program. The last piece adds the program to the
// load list.

uint16_t loadProgram(Port& port, Mailbox& mailbox)
{
    if (mailbox.u8(FLAGS) & ERASE) {
        const uint32_t length = mailbox.u32(LENGTH);
        if (!hasSpaceFor(port, length))
            return MAILBOX_NO_SPACE;
        startTransfer(
            port,
            {.command = LOAD_PROGRAM, .program = {mailbox.u32(PROGRAM), mailbox.u32(PROGRAM + 4)}, .erased = length});
        return MAILBOX_OK;
    }
    if (!receivePiece(port, mailbox, transferOf(port).received))
        return MAILBOX_FAILED;
    if (!(mailbox.u8(FLAGS) & LAST_PIECE))
        return MAILBOX_OK;

    const auto [transfer, bytes] = finishTransfer(port);
    const ProgramId id{wordAt(bytes, PROGRAM_ID_AT), wordAt(bytes, PROGRAM_ID_AT + 4)};
    const FlashChange change(port);
    return storeCheckedProgram(port, bytes,
                               transfer.isDamaged || id != transfer.program || wordAt(bytes, 0) != bytes.size());
}

// ---- Mailbox command 0x81. Each reply holds the progress, and the address for the next step.

enum Step : uint8_t { START_ERASE = 1, CONTINUE_ERASE = 2, PIECE = 3, FINAL_PIECE = 4 };
enum Progress : uint8_t { ERASING = 1, ERASED = 2, WANTS_MORE = 3, COMPLETE = 4 };

uint16_t replyWithProgress(Mailbox& mailbox, Progress progress, uint32_t address)
{
    mailbox.u8(PROGRESS) = progress;
    mailbox.put32(ADDRESS, address);
    return MAILBOX_OK;
}

uint16_t eraseNextBlock(const Port& port, Mailbox& mailbox)
{
    constexpr uint32_t ERASED_IN_ONE_STEP = BLOCK / 4;
    const uint32_t address = mailbox.u32(ADDRESS);
    if (mailbox.u8(STEP) == START_ERASE) {
        eraseArea(port, static_cast<Area>(mailbox.u8(AREA)));
        startTransfer(port, {LOAD_AREA, mailbox.u8(AREA), {}, address, address, address + mailbox.u32(LENGTH)});
    }
    Transfer& transfer = transferOf(port);
    if (transfer.command != LOAD_AREA || address != transfer.erased)
        return MAILBOX_FAILED;
    transfer.erased += std::min(ERASED_IN_ONE_STEP, transfer.end - transfer.erased);
    return replyWithProgress(mailbox, transfer.erased == transfer.end ? ERASED : ERASING, transfer.erased);
}

uint16_t loadArea(Port& port, Mailbox& mailbox)
{
    const uint8_t step = mailbox.u8(STEP), area = mailbox.u8(AREA), flags = mailbox.u8(FLAGS);
    const bool erases = step == START_ERASE || step == CONTINUE_ERASE;
    const bool isKnown = area != 0 && area <= std::size(flashOf(port).areas) && step != 0 && step <= FINAL_PIECE;
    // The flags must match the step.
    if (!isKnown || erases != bool(flags & ERASE) || (step == FINAL_PIECE) != bool(flags & LAST_PIECE))
        return MAILBOX_FAILED;
    if (erases)
        return eraseNextBlock(port, mailbox);
    if (!receivePiece(port, mailbox, mailbox.u32(ADDRESS)))
        return MAILBOX_FAILED;
    replyWithProgress(mailbox, step == PIECE ? WANTS_MORE : COMPLETE, mailbox.u32(ADDRESS) + mailbox.u32(LENGTH));
    if (step == PIECE)
        return MAILBOX_OK;
    const auto [transfer, bytes] = finishTransfer(port);
    return storeArea(port, static_cast<Area>(area), bytes,
                     transfer.isDamaged || transfer.area != area || transfer.erased != transfer.end);
}

// ---- Mailbox command 0x01. The flash begins with the kernel, and the programs follow.

// Returns the address of the first program.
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
        startTransfer(port, {.command = LOAD_FLASH, .begin = address, .erased = address});
    transfer.erased += BLOCK;
    eraseArea(port, address < programBase(port) ? Area::Kernel : Area::Programs);
    return MAILBOX_OK;
}

// Erases a configuration region. The sector is the address of the region.
uint16_t eraseSector(const Port& port, uint32_t sector)
{
    const uint32_t base = firstRegionAddressOf(port);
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
    if (!receivePiece(port, mailbox, mailbox.u32(ADDRESS)))
        return MAILBOX_FAILED;
    if (!(mailbox.u8(FLAGS) & LAST_PIECE))
        return MAILBOX_OK;

    const auto [transfer, bytes] = finishTransfer(port);
    const uint32_t base = programBase(port);
    if (transfer.begin != 0)
        return storeArea(port, Area::Programs, bytes, transfer.isDamaged || transfer.begin != base);
    storeArea(port, Area::Kernel, bytes.substr(0, base), transfer.isDamaged);
    if (bytes.size() > base)
        storeArea(port, Area::Programs, bytes.substr(base), transfer.isDamaged);
    return MAILBOX_OK;
}

// Runs the handler only for adapters below SLI-4. The others do not support the command.
template <MailboxFunction Command>
uint16_t runBelowSli4(Port& port, Mailbox& mailbox)
{
    return port->sliMode < 4 ? Command(port, mailbox) : static_cast<uint16_t>(MAILBOX_UNKNOWN_COMMAND);
}
const MailboxHandler onProgram(LOAD_PROGRAM, runBelowSli4<loadProgram>);
const MailboxHandler onArea(LOAD_AREA, runBelowSli4<loadArea>);
const MailboxHandler onFlash(LOAD_FLASH, loadFlash);

}  // namespace
}  // namespace sim
