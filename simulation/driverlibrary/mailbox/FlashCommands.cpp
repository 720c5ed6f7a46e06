// Simulates the mailbox commands that write the flash of adapters below SLI-4:
//
// - 0x1C writes a program.
// - 0x81 writes an area.
// - 0x01 writes to an address. Only the oldest adapters use this command.
//
// The caller first erases the flash, and then sends the data in pieces. The adapter also accepts wrong pieces, but then
// the data in the flash are damaged.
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
constexpr size_t COMMAND = 1, FLAGS = 4, ADDRESS = 8, LENGTH = 12, DATA_OFFSET = 16;
constexpr size_t PROGRAM = 16;                      // only in LOAD_PROGRAM with the flag ERASE
constexpr size_t PROGRESS = 5, STEP = 6, AREA = 7;  // only in LOAD_AREA
constexpr size_t DATA = 20;
enum Flag : uint8_t { LAST_PIECE = 0x01, DATA_IN_MAILBOX = 0x02, TO_FLASH = 0x08, ERASE = 0x10 };

constexpr uint32_t BLOCK = 0x10000;            // the flash is erased in blocks of this size
constexpr char INCOMING[] = "flash/incoming";  // the blob that stores the pieces until the last piece was received

// ---- Receiving the data

struct Transfer {
    uint8_t command;  // the command that has erased the flash; 0 if no transfer is running
    uint8_t area;
    ProgramId program;
    // The caller must erase the flash from `begin` to `end`. The part from `begin` to `erasedEnd` is already erased.
    uint32_t begin, erasedEnd, end;
    uint32_t received;  // number of received bytes
    bool isDamaged;     // a piece had a wrong command or a wrong address
};

Transfer& getFlashTransfer(const Port& port)
{
    return port.record<Transfer>("flash transfer");
}

// Starts a new transfer of firmware. Deletes the pieces that an unfinished transfer has left.
void startFlashTransfer(const Port& port, const Transfer& transfer)
{
    getFlashTransfer(port) = transfer;
    port.removeBlob(INCOMING);
}

// Adds a piece of the new firmware to the blob INCOMING. Returns false if the command is not valid. A piece at a wrong
// address is accepted, but damages the firmware.
bool receiveFirmwarePiece(const Port& port, Mailbox& mailbox, uint32_t address)
{
    constexpr size_t MAX_LENGTH = 128;
    constexpr uint8_t NEEDED_FLAGS = DATA_IN_MAILBOX | TO_FLASH;
    const uint32_t length = mailbox.u32(LENGTH);
    if ((mailbox.u8(FLAGS) & NEEDED_FLAGS) != NEEDED_FLAGS || mailbox.u32(DATA_OFFSET) != DATA || length == 0 ||
        length > MAX_LENGTH)
        return false;
    uint8_t bytes[MAX_LENGTH];
    // In the mailbox, the bytes of each word are in reverse order.
    for (size_t i = 0; i < length; ++i)
        bytes[i] = mailbox.u8(DATA + (i ^ 3));

    Transfer& transfer = getFlashTransfer(port);
    const bool isSameCommand = transfer.command == mailbox.u8(COMMAND);
    const bool followsLastPiece = address == transfer.begin + transfer.received;
    const bool isErased = address + length <= transfer.erasedEnd;
    if (!isSameCommand || !followsLastPiece || !isErased)
        transfer.isDamaged = true;
    port.writeBlobAt(INCOMING, transfer.received, bytes, length);
    transfer.received += length;
    return true;
}

struct ReceivedData {
    Transfer transfer;
    std::string bytes;
};

// Returns all pieces that were received, and forgets the transfer.
ReceivedData takeReceivedFlashData(const Port& port)
{
    std::vector<uint8_t> bytes;
    port.readBlob(INCOMING, bytes);
    ReceivedData received{getFlashTransfer(port), {bytes.begin(), bytes.end()}};
    getFlashTransfer(port) = {};
    port.removeBlob(INCOMING);
    return received;
}

uint32_t readBigEndianWord(std::string_view bytes, size_t offset)
{
    ByteReader in(bytes.data(), bytes.size());
    in.seek(offset);
    return in.u32be();
}

// ---- Storing the data in the flash

// Stores a program if it has the signature that the adapter requires. Boot programs do not need a signature.
uint16_t checkSignatureAndStoreProgram(const Port& port, std::string_view bytes, bool isDamaged)
{
    const bool isBootBios = ProgramId{readBigEndianWord(bytes, PROGRAM_ID_AT)}.type() == ProgramType::BootBios;
    if (!isBootBios && !hasRequiredSignature(port, bytes))
        return MAILBOX_BAD_SIGNATURE;
    return storeProgram(port, bytes, isDamaged) ? MAILBOX_OK : MAILBOX_NO_SPACE;
}

// Stores all programs of an image. Each program begins with its length, and the next program follows immediately.
uint16_t storeAllPrograms(const Port& port, std::string_view bytes, bool isDamaged)
{
    // Some images have an additional word before the first program. Its highest bit is set, so it cannot be a length.
    const bool hasAdditionalWord = readBigEndianWord(bytes, 0) >> 31;
    if (hasAdditionalWord)
        bytes.remove_prefix(4);
    for (;;) {
        const size_t length = readBigEndianWord(bytes, 0);
        if (length < PROGRAM_HEADER_SIZE || length > bytes.size())
            return MAILBOX_OK;
        if (const uint16_t error = checkSignatureAndStoreProgram(port, bytes.substr(0, length), isDamaged))
            return error;
        bytes.remove_prefix(length);
    }
}

void eraseFlashArea(const Port& port, Area area)
{
    const FlashChange change(port);
    // The adapter cannot start with an erased area.
    change.flash.area(area) = {.isDamaged = true};
    port.removeBlob(flashBlobNameOf(area));
    if (area == Area::Programs) {
        const Programs& programs = getFlashPrograms(port);
        // After each removal, the next program is the first one in the list.
        while (programs.count)
            removeProgram(port, programs.list[0].id);
    }
}

// Stores the new content of an area. Returns the mailbox status.
uint16_t storeFlashArea(const Port& port, Area area, std::string_view bytes, bool isDamaged)
{
    // After the area is stored, the destructor of this object determines which programs the next start loads.
    const FlashChange change(port);
    port.writeBlob(flashBlobNameOf(area), bytes.data(), bytes.size());
    if (area == Area::Programs) {
        const uint16_t status = storeAllPrograms(port, bytes, isDamaged);
        change.flash.area(area).isDamaged = status != MAILBOX_OK;
        return status;
    }
    const bool needsSignature = area != Area::Boot;  // boot code is not signed
    // If the signature is missing, the content is stored nevertheless. But the area keeps the mark `isDamaged` that it
    // got when it was erased, so the adapter cannot start.
    if (needsSignature && !hasRequiredSignature(port, bytes))
        return MAILBOX_BAD_SIGNATURE;
    size_t idOffset = PROGRAM_ID_AT;
    if (area == Area::Kernel)
        idOffset = KERNEL_ID_AT;
    else if (area == Area::Boot)
        idOffset = BOOT_ID_AT;
    change.flash.area(area) = {.isDamaged = isDamaged || !hasValidChecksum(bytes),
                               .id = readBigEndianWord(bytes, idOffset)};
    return MAILBOX_OK;
}

// ---- Mailbox command 0x1C. The adapter chooses the address of the program. When the adapter has received the last
// piece, it stores the program.

uint16_t writeProgram(Port& port, Mailbox& mailbox)
{
    // The first command of a transfer has the flag ERASE. It contains only the id and the length of the program.
    if (mailbox.u8(FLAGS) & ERASE) {
        const uint32_t length = mailbox.u32(LENGTH);
        if (!hasFlashSpaceForProgram(port, length))
            return MAILBOX_NO_SPACE;
        const ProgramId program{mailbox.u32(PROGRAM), mailbox.u32(PROGRAM + 4)};
        startFlashTransfer(port, {.command = LOAD_PROGRAM, .program = program, .erasedEnd = length});
        return MAILBOX_OK;
    }
    if (!receiveFirmwarePiece(port, mailbox, getFlashTransfer(port).received))
        return MAILBOX_FAILED;
    if (!(mailbox.u8(FLAGS) & LAST_PIECE))
        return MAILBOX_OK;

    const auto [transfer, bytes] = takeReceivedFlashData(port);
    const ProgramId id{readBigEndianWord(bytes, PROGRAM_ID_AT), readBigEndianWord(bytes, PROGRAM_ID_AT + 4)};
    const bool isRightProgram = id == transfer.program && readBigEndianWord(bytes, 0) == bytes.size();
    // After the program is stored, the destructor of this object determines which programs the next start loads.
    const FlashChange change(port);
    return checkSignatureAndStoreProgram(port, bytes, transfer.isDamaged || !isRightProgram);
}

// ---- Mailbox command 0x81. Each reply contains the progress, and the address that the next command must contain.

enum Step : uint8_t { START_ERASE = 1, CONTINUE_ERASE = 2, PIECE = 3, FINAL_PIECE = 4 };
enum Progress : uint8_t { ERASING = 1, ERASED = 2, WANTS_MORE = 3, COMPLETE = 4 };

uint16_t replyWithProgress(Mailbox& mailbox, Progress progress, uint32_t address)
{
    mailbox.u8(PROGRESS) = progress;
    mailbox.put32(ADDRESS, address);
    return MAILBOX_OK;
}

// Erases the next part of an area. The caller repeats the command until the whole area is erased.
uint16_t eraseNextPartOfFlashArea(const Port& port, Mailbox& mailbox)
{
    constexpr uint32_t PART_SIZE = 0x4000;  // an invented size; programs continue at the address in the reply
    const uint32_t address = mailbox.u32(ADDRESS);
    if (mailbox.u8(STEP) == START_ERASE) {
        eraseFlashArea(port, static_cast<Area>(mailbox.u8(AREA)));
        startFlashTransfer(port, {.command = LOAD_AREA,
                                  .area = mailbox.u8(AREA),
                                  .begin = address,
                                  .erasedEnd = address,
                                  .end = address + mailbox.u32(LENGTH)});
    }
    Transfer& transfer = getFlashTransfer(port);
    if (transfer.command != LOAD_AREA || address != transfer.erasedEnd)
        return MAILBOX_FAILED;
    transfer.erasedEnd += std::min(PART_SIZE, transfer.end - transfer.erasedEnd);
    return replyWithProgress(mailbox, transfer.erasedEnd == transfer.end ? ERASED : ERASING, transfer.erasedEnd);
}

// Erases a part of an area, or receives a piece of its new content. The last piece completes the area.
uint16_t eraseOrWriteFlashArea(Port& port, Mailbox& mailbox)
{
    const uint8_t step = mailbox.u8(STEP), area = mailbox.u8(AREA), flags = mailbox.u8(FLAGS);
    const bool isErase = step == START_ERASE || step == CONTINUE_ERASE;
    const bool isFinalPiece = step == FINAL_PIECE;
    const bool isAreaValid = area != 0 && area <= std::size(getFlash(port).areas);
    const bool isStepValid = step != 0 && step <= FINAL_PIECE;
    const bool areFlagsRight = isErase == bool(flags & ERASE) && isFinalPiece == bool(flags & LAST_PIECE);
    if (!isAreaValid || !isStepValid || !areFlagsRight)
        return MAILBOX_FAILED;
    if (isErase)
        return eraseNextPartOfFlashArea(port, mailbox);
    if (!receiveFirmwarePiece(port, mailbox, mailbox.u32(ADDRESS)))
        return MAILBOX_FAILED;
    replyWithProgress(mailbox, isFinalPiece ? COMPLETE : WANTS_MORE, mailbox.u32(ADDRESS) + mailbox.u32(LENGTH));
    if (!isFinalPiece)
        return MAILBOX_OK;
    const auto [transfer, bytes] = takeReceivedFlashData(port);
    // The adapter stores the area even if the caller has made a mistake, but marks it as damaged.
    const bool isWholeAreaErased = transfer.area == area && transfer.erasedEnd == transfer.end;
    return storeFlashArea(port, static_cast<Area>(area), bytes, transfer.isDamaged || !isWholeAreaErased);
}

// ---- Mailbox command 0x01. The flash begins with the kernel, which the programs follow.

// Returns the address at which the kernel ends and the programs begin.
uint32_t getFirstProgramAddress(const Port& port)
{
    constexpr uint16_t OSKELT = 0xF980;  // this family of adapters reserves more space for the kernel
    return port->deviceId == OSKELT ? 0x40000 : 0x20000;
}

// Erases one block of the flash. A caller that needs more space erases several consecutive blocks before it sends data.
uint16_t eraseBlock(const Port& port, uint32_t address, uint32_t length)
{
    if (address % BLOCK || length != BLOCK)
        return MAILBOX_FAILED;
    Transfer& transfer = getFlashTransfer(port);
    const bool continuesTransfer =
        transfer.command == LOAD_FLASH && !transfer.received && address == transfer.erasedEnd;
    if (!continuesTransfer)
        startFlashTransfer(port, {.command = LOAD_FLASH, .begin = address, .erasedEnd = address});
    transfer.erasedEnd += BLOCK;
    // The block belongs to the area of the kernel or to the area of the programs. An area without this block is
    // useless, so the simulation erases the whole area at once.
    eraseFlashArea(port, address < getFirstProgramAddress(port) ? Area::Kernel : Area::Programs);
    return MAILBOX_OK;
}

uint16_t eraseConfigRegionAt(const Port& port, uint32_t address)
{
    const uint32_t firstRegion = getFirstConfigRegionAddress(port);
    if (address < firstRegion || address % REGION_SIZE != firstRegion % REGION_SIZE)
        return MAILBOX_FAILED;
    eraseConfigRegion(port, (address - firstRegion) / REGION_SIZE);
    return MAILBOX_OK;
}

// Stores all data that were received since the flash was erased, and returns the mailbox status.
uint16_t storeReceivedFlashData(const Port& port)
{
    const auto [transfer, bytes] = takeReceivedFlashData(port);
    const uint32_t kernelSize = getFirstProgramAddress(port);
    // Data that begin at address 0 contain the kernel, and the programs can follow. Other data contain only the
    // programs.
    if (transfer.begin != 0) {
        // The adapter finds the programs only if they begin directly after the kernel.
        const bool isAtWrongAddress = transfer.begin != kernelSize;
        return storeFlashArea(port, Area::Programs, bytes, transfer.isDamaged || isAtWrongAddress);
    }
    // The command succeeds even if a signature is missing. The caller only notices that the adapter cannot start.
    storeFlashArea(port, Area::Kernel, bytes.substr(0, kernelSize), transfer.isDamaged);
    if (bytes.size() > kernelSize)
        storeFlashArea(port, Area::Programs, bytes.substr(kernelSize), transfer.isDamaged);
    return MAILBOX_OK;
}

uint16_t eraseOrWriteFlash(Port& port, Mailbox& mailbox)
{
    // If the whole word at FLAGS has this value, the command erases the sector of a configuration region. FLASH_UNLOCK
    // protects the flash against accidental changes, and 0x2A is the code of this operation.
    constexpr uint32_t ERASE_SECTOR = FLASH_UNLOCK << 8 | 0x2A;
    if (mailbox.u32(FLAGS) == ERASE_SECTOR)
        return eraseConfigRegionAt(port, mailbox.u32(ADDRESS));
    // SLI-4 adapters support no other operation of this command.
    if (port->sliMode >= 4)
        return MAILBOX_FAILED;
    if (mailbox.u8(FLAGS) & ERASE)
        return eraseBlock(port, mailbox.u32(ADDRESS), mailbox.u32(LENGTH));
    if (!receiveFirmwarePiece(port, mailbox, mailbox.u32(ADDRESS)))
        return MAILBOX_FAILED;
    const bool isLastPiece = mailbox.u8(FLAGS) & LAST_PIECE;
    return isLastPiece ? storeReceivedFlashData(port) : uint16_t{MAILBOX_OK};
}

// Runs a handler if the adapter is below SLI-4. SLI-4 adapters do not support the command.
template <MailboxFunction Command>
uint16_t runIfBelowSli4(Port& port, Mailbox& mailbox)
{
    return port->sliMode < 4 ? Command(port, mailbox) : static_cast<uint16_t>(MAILBOX_UNKNOWN_COMMAND);
}
const MailboxHandler onProgram(LOAD_PROGRAM, runIfBelowSli4<writeProgram>);
const MailboxHandler onArea(LOAD_AREA, runIfBelowSli4<eraseOrWriteFlashArea>);
const MailboxHandler onFlash(LOAD_FLASH, eraseOrWriteFlash);

}  // namespace
}  // namespace sim
