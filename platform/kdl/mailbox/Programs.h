// Programs in the flash of adapters below SLI-4, which they keep as separate entries, and the wake-up record that says
// which of them run.
#pragma once

#include <cstdint>
#include <string>

#include "platform/adapters/Store.h"

namespace sim {

enum class ProgramType : uint8_t { Test = 0, Firmware = 2, BootBios = 3, Sli1 = 6, Sli2 = 7, Sli3 = 11 };

// type << 24 | family and kind << 16 | version; and a second word.
struct ProgramId {
    uint32_t first;
    uint32_t second;
    bool operator==(const ProgramId&) const = default;
    ProgramType type() const { return static_cast<ProgramType>(first >> 24); }
};

struct Program {
    ProgramId id;
    uint32_t size;  // in bytes, header included
    char text[24];
};

inline constexpr uint32_t MAX_PROGRAMS = 32;
struct Programs {
    uint8_t filled;
    uint32_t count;
    Program list[MAX_PROGRAMS];  // in the order of the flash load list
};
Programs& programsOf(const Port& port);

// The first program of a type; zero when there is none.
ProgramId programOf(const Port& port, ProgramType type);

// Configuration region 4, 15 words.
struct WakeUpRecord {
    ProgramId firmware;
    uint32_t flags;
    ProgramId bootBios;  // zero: switched off
    ProgramId sli[4];
    ProgramId expansionRom;
};
static_assert(sizeof(WakeUpRecord) == 60);
WakeUpRecord factoryWakeUp(const Port& port);

// A version text such as "2.82a4".
struct Version {
    unsigned major, minor, third;
    char kind;  // n, a, b or x
    unsigned release;
};
Version readVersion(const std::string& text);

// As the lower 16 bits of a program id.
uint16_t encodeVersion(const std::string& text);

}  // namespace sim
