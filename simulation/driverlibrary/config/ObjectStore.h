// Flash file system of an SLI-4 adapter: named objects. Configuration and VPD belong to a port, the rest to the whole
// adapter. Objects that every adapter has from the start are made up when they are read; only what is written takes
// room. Callers hold the port's lock.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

inline constexpr char FIRMWARE_OBJECT[] = "/prg";
inline constexpr char DUMP_OBJECT[] = "/dbg/dump.bin";  // always there, empty while no dump waits

// These are false when there is no such object.
bool objectSize(const Port& port, const std::string& name, size_t& size);
bool removeObject(const Port& port, const std::string& name);

// What there is from the offset on.
size_t readObjectAt(const Port& port, const std::string& name, size_t offset, void* to, size_t size);

// Writes it in pieces, the first at offset 0; false when one does not follow the piece before it. The object keeps its
// old contents until finishObject.
bool writeObjectPiece(const Port& port, const std::string& name, size_t offset, const void* from, size_t size);
void finishObject(const Port& port, const std::string& name);

struct ObjectEntry {
    std::string name;  // without its directory
    bool isDirectory;
    size_t size;  // in bytes, of a directory in entries
};
// Empty when there is no such directory.
std::vector<ObjectEntry> listObjects(const Port& port, const std::string& directory);

// The adapter's firmware writes its dump, as KDL_SetDumpEnv asks for; "dump-size = N" says how many bytes.
// It waits behind those not yet deleted, and is filled up with 0xD5, the next with 0xD6, and so on.
void writeFirmwareDump(const Port& port);

// Of the pieces that were written to FIRMWARE_OBJECT, before they take the place of the firmware.
enum class ImageVerdict { Good, OtherDevice, Damaged };
ImageVerdict checkFirmwareImage(const Port& port);
// The version that the image in FIRMWARE_OBJECT tells. It runs once it has been activated.
std::string flashFirmwareVersionOf(const Port& port);

// What it takes until firmware runs that was written, as the scenario says: "activation = N", 0 nothing, 1 a reboot, 2
// a reset of the PCI bus when the driver can do it ("activation-csf = 1"), 3 and 4 a reset, 5 one of the PCI bus. Other
// objects take nothing, or what "object-activation = N" says.
struct Activation {
    uint8_t change;
    uint8_t csf;
};
Activation activationOf(const Port& port);

}  // namespace sim
