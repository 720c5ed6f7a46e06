// The file system in the flash of an SLI-4 adapter. It stores named objects. Each port has its own objects for its
// configuration and its VPD. All other objects belong to the whole adapter.
//
// Lock the port before you call these functions.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

inline constexpr char FIRMWARE_OBJECT[] = "/prg";
inline constexpr char DUMP_OBJECT[] = "/dbg/dump.bin";  // always exists; is empty if there is no dump

// These two functions return false if there is no such object.
bool findFlashObjectSize(const Port& port, const std::string& name, size_t& size);
bool removeObject(const Port& port, const std::string& name);

// Reads up to `size` bytes of an object, beginning at `offset`. Returns the number of bytes that were read.
size_t readFlashObjectAt(const Port& port, const std::string& name, size_t offset, void* to, size_t size);

// Writes a piece of an object's new content. Returns false if the piece does not begin where the previous one ended.
// The object keeps its old content until commitFlashObject() is called.
bool writeFlashObjectPiece(const Port& port, const std::string& name, size_t offset, const void* from, size_t size);
void commitFlashObject(const Port& port, const std::string& name);

struct ObjectEntry {
    std::string name;  // without its directory
    bool isDirectory;
    size_t size;  // in bytes; for a directory, the number of objects in it
};
// Returns an empty list if there is no such directory.
std::vector<ObjectEntry> listFlashDirectory(const Port& port, const std::string& directory);

// Writes a dump to DUMP_OBJECT, as the firmware does after KDL_SetDumpEnv(). The dump waits until an older dump was
// removed. Each dump ends with a different byte: first 0xD5, then 0xD6, and so on.
void writeFirmwareDump(const Port& port);

// Checks new firmware that was written to FIRMWARE_OBJECT, but not committed. commitFlashObject() commits the
// firmware without any check, so call this function first.
enum class ImageVerdict { Good, OtherDevice, Damaged };
ImageVerdict checkFirmwareImage(const Port& port);
// Returns the version of the firmware in FIRMWARE_OBJECT. The adapter may still run an older version.
std::string getFlashFirmwareVersion(const Port& port);

// What must happen before the adapter runs new firmware. The scenario can set the two members with "activation" and
// "activation-csf". For objects other than firmware, it can set `neededReset` with "object-activation".
struct Activation {
    enum NeededReset : uint8_t {
        NO_RESET = 0,            // the adapter runs the new firmware at once
        REBOOT = 1,              // a reboot of the host
        DEPENDS_ON_CHANGES = 2,  // RESET, or PCI_RESET if `hasOtherChanges` is 1
        RESET = 3,               // a reset of the adapter
        OTHER_RESET = 4,         // programs treat this value like RESET
        PCI_RESET = 5,           // a reset of the PCI bus, which not all drivers support
    };
    uint8_t neededReset;
    uint8_t hasOtherChanges;  // 1 if other changes than the new firmware also wait for a reset
};
Activation getFirmwareActivation(const Port& port);

}  // namespace sim
