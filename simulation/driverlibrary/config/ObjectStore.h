// The file system in the flash of an SLI-4 adapter. It stores named objects. Each port has its own objects for its
// configuration and its VPD. All other objects belong to the whole adapter.
//
// The content that the factory has written to an object is not stored. It is calculated whenever a program reads the
// object.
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
bool findObjectSize(const Port& port, const std::string& name, size_t& size);
bool removeObject(const Port& port, const std::string& name);

// Reads up to `size` bytes of an object, beginning at `offset`. Returns the number of bytes that were read.
size_t readObjectAt(const Port& port, const std::string& name, size_t offset, void* to, size_t size);

// Writes a piece of an object's new content. The first piece has the offset 0, and each other piece must begin where
// the previous one ended. Otherwise this function returns false. The object keeps its old content until
// commitWrittenObject() is called.
bool writeObjectPiece(const Port& port, const std::string& name, size_t offset, const void* from, size_t size);
void commitWrittenObject(const Port& port, const std::string& name);

struct ObjectEntry {
    std::string name;  // without its directory
    bool isDirectory;
    size_t size;  // in bytes; for a directory, the number of objects in it
};
// Returns an empty list if there is no such directory.
std::vector<ObjectEntry> listObjects(const Port& port, const std::string& directory);

// Writes a dump to DUMP_OBJECT, as the firmware does when a program requests a dump with KDL_SetDumpEnv(). If
// DUMP_OBJECT still contains an older dump, the new dump waits until the older one was removed. The setting "dump-size"
// is the size of the dump in bytes. The unused end of the first dump contains the byte 0xD5, that of the next dump
// 0xD6, and so on.
void writeFirmwareDump(const Port& port);

// Checks new firmware that was written to FIRMWARE_OBJECT. Call this function before commitWrittenObject().
enum class ImageVerdict { Good, OtherDevice, Damaged };
ImageVerdict checkFirmwareImage(const Port& port);
// Returns the version of the firmware in FIRMWARE_OBJECT. The adapter may still run an older version.
std::string flashFirmwareVersionOf(const Port& port);

// What must happen before the adapter runs new firmware. The scenario can set these values with "activation" and
// "activation-csf". For objects other than firmware, it can set `change` with "object-activation".
struct Activation {
    // 0 nothing, 1 reboot, 2 depends on `csf`, 3 and 4 reset of the adapter, 5 reset of the PCI bus
    uint8_t change;
    // If `change` is 2 and `csf` is 1, a reset of the PCI bus is enough, provided that the driver supports this reset.
    uint8_t csf;
};
Activation activationOf(const Port& port);

}  // namespace sim
