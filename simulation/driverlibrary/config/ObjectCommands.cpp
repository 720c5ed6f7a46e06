// Simulates the configuration commands that list, read, write and remove objects in the flash, see ObjectStore.h. The
// data of an object are in the separate buffer ConfigCommand::extra.
#include "simulation/driverlibrary/config/ConfigResponse.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"
#include "simulation/driverlibrary/config/ObjectStore.h"

namespace sim {
namespace {

// The payload of a request consists of two words, the name of the object, the number of buffer descriptors, and these
// descriptors. Each descriptor begins with the length of a buffer.
constexpr size_t NAME_WIDTH = 104;
constexpr size_t DESCRIPTOR_COUNT_OFFSET = 112;
constexpr size_t DESCRIPTOR_SIZE = 12;
constexpr uint32_t LENGTH_MASK = 0xFFFFFF;  // lengths have 24 bits

constexpr size_t ENTRY_SIZE = 160;  // size of an entry in the list of objects

struct ObjectRequest {
    uint32_t lengthAndFlags = 0;  // the flags are different for each command; see also listDirectory()
    uint32_t offset = 0;          // offset in the object
    std::string name;
    size_t bufferSize = 0;  // sum of the lengths of all buffers, but not more than ConfigCommand::extraSize
    bool isValid = false;
};

// Says whether a request contains descriptors of the caller's data buffers. Only the request to remove an object has
// none, because it transfers no data.
enum class BufferDescriptors { None, Present };

// Reads the payload of a request. Sets `isValid` to false if the request has a wrong length or no name.
ObjectRequest parseFlashObjectRequest(const ConfigCommand& command, BufferDescriptors descriptors)
{
    ObjectRequest request;
    const bool hasDescriptors = descriptors == BufferDescriptors::Present;
    const size_t minLength = DESCRIPTOR_COUNT_OFFSET + (hasDescriptors ? sizeof(uint32_t) : 0);
    ByteReader in = makeRequestReader(command, minLength);
    request.lengthAndFlags = in.u32le();
    request.offset = in.u32le();
    request.name = in.text(NAME_WIDTH);
    if (hasDescriptors) {
        const uint32_t count = in.u32le();
        // The length in the header must be right for this number of descriptors.
        if (command.claimedRequestLength != DESCRIPTOR_COUNT_OFFSET + sizeof count + size_t{count} * DESCRIPTOR_SIZE)
            return request;
        // Add up the lengths of the data buffers. Each descriptor begins with the length of one buffer.
        for (uint32_t i = 0; i < count && in.ok(); ++i) {
            request.bufferSize += in.u32le() & LENGTH_MASK;
            in.skip(DESCRIPTOR_SIZE - sizeof(uint32_t));  // the rest of the descriptor
        }
        // The memory that the caller provides can be smaller than the descriptors say.
        request.bufferSize = std::min(request.bufferSize, command.extraSize);
    }
    request.isValid = in.ok() && !request.name.empty();
    return request;
}

// Returns the maximum number of bytes or list entries that one command transfers, even if the buffers are larger. The
// scenario can set this limit with "object-round".
size_t getTransferLimit(const Port& port)
{
    constexpr uint32_t LARGEST_LENGTH = LENGTH_MASK;
    return port.getNumericSetting("object-round", LARGEST_LENGTH);
}

template <ConfigFunction Command>
uint8_t runIfFlashObjectsSupported(Port& port, ConfigCommand& command)
{
    return getAbilities(port).objects ? Command(port, command) : refuseUnsupported(command);
}

// Writes an entry of the list of objects. `out` has ENTRY_SIZE bytes.
void writeDirectoryEntry(const Port& port, const ObjectEntry& entry, uint8_t* out)
{
    constexpr size_t KIND = 3, SIZE = 4, NAME = 8, REVISION = 32;  // offsets
    constexpr uint8_t DIRECTORY = 1 << 5;
    constexpr size_t MAX_REVISION_LENGTH = 31;
    memset(out, 0, ENTRY_SIZE);
    out[KIND] = entry.isDirectory ? DIRECTORY : 0;
    storeLe(out + SIZE, static_cast<uint32_t>(entry.size));
    memcpy(out + NAME, entry.name.c_str(), std::min(entry.name.size(), REVISION - NAME - 1));
    // All objects have the version of the firmware as their revision. This is a simplification of the simulation.
    memcpy(out + REVISION, port->firmwareVersion, strnlen(port->firmwareVersion, MAX_REVISION_LENGTH));
}

// Writes the entries to the buffer ConfigCommand::extra. The response itself contains only their number.
uint8_t listDirectory(Port& port, ConfigCommand& command)
{
    const ObjectRequest request = parseFlashObjectRequest(command, BufferDescriptors::Present);
    if (!request.isValid)
        return CONFIG_BAD_FIELD;
    const std::vector<ObjectEntry> entries = listFlashDirectory(port, request.name);
    if (entries.empty())
        return refuse(command, CONFIG_FAILED, ADDITIONAL_NO_OBJECT);

    // In this command, the first word of the request contains a number of entries, and the index of the first entry.
    const size_t requestedCount = request.lengthAndFlags & 0xFFFF, begin = request.lengthAndFlags >> 16;
    std::vector<uint8_t> content(4);
    if (requestedCount == 0) {  // the caller requests only the number of entries
        storeLe(content.data(), static_cast<uint32_t>(entries.size()));
        return fillResponse(command, content);
    }
    const size_t remainingCount = entries.size() - std::min(begin, entries.size());
    const size_t bufferCapacity = request.bufferSize / ENTRY_SIZE;
    const size_t maxCount = getTransferLimit(port);  // for this command, the limit is a number of entries
    const size_t count = std::min({requestedCount, remainingCount, bufferCapacity, maxCount});
    for (size_t i = 0; i < count; ++i)
        writeDirectoryEntry(port, entries[begin + i], command.extra + i * ENTRY_SIZE);
    storeLe(content.data(), static_cast<uint16_t>(count));
    return fillResponse(command, content);
}
const ConfigHandler onList(CONFIG_COMMON, 0xAD, runIfFlashObjectsSupported<listDirectory>);

// Reads a part of an object. If the requested length is 0, the command reports the size of the object instead.
uint8_t readFlashObject(Port& port, ConfigCommand& command)
{
    constexpr uint32_t END = 0x80000000;  // flag in the response: the data extend to the end of the object
    const ObjectRequest request = parseFlashObjectRequest(command, BufferDescriptors::Present);
    if (!request.isValid)
        return CONFIG_BAD_FIELD;
    size_t size;
    if (!findFlashObjectSize(port, request.name, size))
        return refuse(command, CONFIG_FAILED, ADDITIONAL_NO_OBJECT);

    const size_t requestedLength = request.lengthAndFlags & LENGTH_MASK;
    const size_t length = std::min({requestedLength, request.bufferSize, getTransferLimit(port)});
    size_t reportedLength = size;
    bool isAtEnd = false;
    if (requestedLength) {
        reportedLength = readFlashObjectAt(port, request.name, request.offset, command.extra, length);
        isAtEnd = request.offset + reportedLength >= size;
    }
    std::vector<uint8_t> content(8);
    storeLe(&content[0], static_cast<uint32_t>(reportedLength));
    storeLe(&content[4], isAtEnd ? END : 0);
    return fillResponse(command, content);
}
const ConfigHandler onRead(CONFIG_COMMON, 0xAB, runIfFlashObjectsSupported<readFlashObject>);

// Returns what must happen before the adapter uses the new content of an object.
Activation getActivationOfObject(const Port& port, const std::string& name)
{
    if (name == FIRMWARE_OBJECT)
        return getFirmwareActivation(port);
    return {.neededReset = static_cast<uint8_t>(port.getNumericSetting("object-activation")), .hasOtherChanges = 0};
}

// Writes a piece of an object. The object keeps its old content until the last piece was written. If the last piece has
// the flag NO_COMMIT, the object does not change at all.
uint8_t writeFlashObject(Port& port, ConfigCommand& command)
{
    constexpr uint32_t LAST = 0x80000000, NO_COMMIT = 0x40000000;
    constexpr size_t NEEDED_RESET = 4, OTHER_CHANGES = 5;  // offsets of the members of Activation in the response
    const ObjectRequest request = parseFlashObjectRequest(command, BufferDescriptors::Present);
    const size_t requestedLength = request.lengthAndFlags & LENGTH_MASK;
    // If the piece is too long, only its beginning is written. The caller then sends the rest.
    const size_t length = std::min(requestedLength, getTransferLimit(port));
    const bool isWholePiece = length == requestedLength;
    if (!request.isValid || requestedLength > request.bufferSize ||
        !writeFlashObjectPiece(port, request.name, request.offset, command.extra, length))
        return CONFIG_BAD_FIELD;

    std::vector<uint8_t> content(8);
    storeLe(&content[0], static_cast<uint32_t>(length));
    const bool mustCommit = (request.lengthAndFlags & (LAST | NO_COMMIT)) == LAST;
    if (mustCommit && isWholePiece) {
        const ImageVerdict verdict = request.name == FIRMWARE_OBJECT ? checkFirmwareImage(port) : ImageVerdict::Good;
        if (verdict != ImageVerdict::Good)
            return refuse(command, CONFIG_FAILED,
                          verdict == ImageVerdict::Damaged ? ADDITIONAL_BAD_SIGNATURE : ADDITIONAL_OTHER_DEVICE);
        commitFlashObject(port, request.name);
        const Activation activation = getActivationOfObject(port, request.name);
        content[NEEDED_RESET] = activation.neededReset;
        content[OTHER_CHANGES] = activation.hasOtherChanges;
    }
    return fillResponse(command, content);
}
const ConfigHandler onWrite(CONFIG_COMMON, 0xAC, runIfFlashObjectsSupported<writeFlashObject>);

uint8_t removeRequestedFlashObject(Port& port, ConfigCommand& command)
{
    // The request transfers no data, so it does not describe any buffers.
    const ObjectRequest request = parseFlashObjectRequest(command, BufferDescriptors::None);
    if (!request.isValid)
        return CONFIG_BAD_FIELD;
    if (!removeObject(port, request.name))
        return refuse(command, CONFIG_FAILED, ADDITIONAL_NO_OBJECT);
    return CONFIG_DONE;
}
const ConfigHandler onRemove(CONFIG_COMMON, 0xAE, runIfFlashObjectsSupported<removeRequestedFlashObject>);

}  // namespace
}  // namespace sim
