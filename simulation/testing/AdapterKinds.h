// The simulated adapters that tests use, named after their families. The values are PCI device ids:
// AdapterTest::port() finds a port by this id.
#pragma once

#include <cstdint>

// Fibre Channel adapters with the older command interface, SLI-3
inline constexpr uint16_t DRAXIL = 0xF900;    // 2 Gbit/s, no sensor and no dump
inline constexpr uint16_t OSKELT = 0xF980;    // 2 Gbit/s
inline constexpr uint16_t CASKEL = 0xFE00;    // 4 Gbit/s
inline constexpr uint16_t PELLIX = 0xF100;    // 8 Gbit/s
inline constexpr uint16_t PELLIX_S = 0xF180;  // 8 Gbit/s, accepts only signed firmware
inline constexpr uint16_t SILVAR = 0xE100;    // 8 Gbit/s

// Fibre Channel adapters with the newer command interface, SLI-4
inline constexpr uint16_t DIREZOV_G5 = 0xE200;   // 16 Gbit/s
inline constexpr uint16_t DIREZOV_G6 = 0xE300;   // 32 Gbit/s
inline constexpr uint16_t ZEVUDE = 0xF400;       // 32 Gbit/s
inline constexpr uint16_t ZEVUDE_PLUS = 0xF500;  // 64 Gbit/s

// FCoE ports
inline constexpr uint16_t TAMREL = 0xFE05;        // 10 Gbit/s, SLI-3, with an FCoE chip
inline constexpr uint16_t BRONDEL_FCOE = 0x0714;  // 10 Gbit/s, SLI-4
inline constexpr uint16_t DIREZOV_FCOE = 0xE260;  // 10 Gbit/s, SLI-4
