// The flash file system of an SLI-4 adapter. It stores named objects. Each port has its own objects for its
// configuration and its VPD; all other objects belong to the whole adapter. The contents of objects from the factory
// are computed when they are read, so they need no memory.
//
// Callers hold the lock of the port.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

inline constexpr char FIRMWARE_OBJECT[] = "/prg";
inline constexpr char DUMP_OBJECT[] = "/dbg/dump.bin";  // always exists, and is empty while there is no dump

// These two functions return false if there is no such object.
bool findObjectSize(const Port& port, const std::string& name, size_t& size);
bool removeObject(const Port& port, const std::string& name);

// Reads up to size bytes from the offset on. Returns the number of bytes that were read.
size_t readObjectAt(const Port& port, const std::string& name, size_t offset, void* to, size_t size);

// Writes a piece of an object. The first piece has the offset 0. Returns false if a piece does not follow the piece
// before. The object keeps its old contents until finishObject() is called.
bool writeObjectPiece(const Port& port, const std::string& name, size_t offset, const void* from, size_t size);
void finishObject(const Port& port, const std::string& name);

struct ObjectEntry {
    std::string name;  // without its directory
    bool isDirectory;
    size_t size;  // in bytes; for a directory, the number of objects in it
};
// Returns an empty list if there is no such directory.
std::vector<ObjectEntry> listObjects(const Port& port, const std::string& directory);

// Simulates that the firmware writes a dump, as KDL_SetDumpEnv() requests. The setting "dump-size" is the size of the
// dump in bytes. If DUMP_OBJECT still holds an older dump, the new one appears there after the older dumps have been
// removed. The first dump is filled up with the byte 0xD5, the next one with 0xD6, and so on.
void writeFirmwareDump(const Port& port);

// Checks the pieces that were written to FIRMWARE_OBJECT, before finishObject() replaces the firmware by them.
enum class ImageVerdict { Good, OtherDevice, Damaged };
ImageVerdict checkFirmwareImage(const Port& port);
// Returns the version of the firmware in FIRMWARE_OBJECT. The adapter may still run an older version.
std::string flashFirmwareVersionOf(const Port& port);

// Says what is needed until the adapter runs the firmware that was written last. The scenario sets the members with
// "activation" and "activation-csf". For objects other than firmware, it can set the reported change with
// "object-activation".
struct Activation {
    uint8_t change;  // 0 nothing, 1 reboot, 2 see csf, 3 and 4 reset of the adapter, 5 reset of the PCI bus
    uint8_t csf;     // 1 if a reset of the PCI bus is enough for the change 2, provided that the driver supports it
};
Activation activationOf(const Port& port);

}  // namespace sim
