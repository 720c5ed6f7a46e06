// Flash file system of an SLI-4 adapter: named objects that its ports share. Those that every adapter has from the
// start are made up when they are read; only what is written takes room.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/adapters/Store.h"

namespace sim {

inline constexpr char FIRMWARE_OBJECT[] = "/prg";
inline constexpr char DUMP_OBJECT[] = "/dbg/dump.bin";  // empty while no dump waits

// False when there is no such object.
bool readObject(const Port& port, const std::string& name, std::vector<uint8_t>& content);
void writeObject(const Port& port, const std::string& name, const void* content, size_t size);
bool removeObject(const Port& port, const std::string& name);

// The adapter's firmware writes its dump, as KDL_SetDumpEnv asks for.
void takeFirmwareDump(const Port& port);

// An image that is written to FIRMWARE_OBJECT tells its version in the 32 bytes from here. The adapter reports it as
// the one in flash, and runs it after its next restart.
inline constexpr size_t IMAGE_VERSION_OFFSET = 16;
std::string flashFirmwareOf(const Port& port);

}  // namespace sim
