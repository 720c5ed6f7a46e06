// Finds the short model name of an adapter by its family code.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "rmapi/adapters/boards/Families.h"

namespace {
struct ModelName {
    uint32_t family;
    char name[16];
};
}  // namespace

// clang-format off
static constexpr ModelName NAMES[] = {
    // Draxil
    {0x1AE5, "KZ1000"},   {0xF085, "KZ850"},    {0xF095, "KZ950"},    {0xF185, "KZ850-S"},
    {0xF295, "KZ950-S"},  {0xF300, "KZ300"},    {0xF700, "KZ700"},    {0xF800, "KZ800"},
    {0xF802, "KZ802"},    {0xF900, "KZ900"},    {0xF902, "KZ902"},    {0xF912, "KZ902-S"},
    // Oskelt
    {0xF098, "KZ980-S"},  {0xF980, "KZ980"},    {0xF98D, "KZ982"},
    // Kettir
    {0xF0A1, "KZ2001"},   {0xF0A5, "KZ2000-S"}, {0xFA00, "KZ2000"},   {0xFA0D, "KZ2002"},
    {0xFC00, "KZ2050"},   {0xFDA5, "KZ2002-S"},
    // Ombrel
    {0xF0D1, "KZ3001"},   {0xF0D5, "KZ3000-S"}, {0xFC10, "KZ3050"},   {0xFC1D, "KZ3052"},
    {0xFD00, "KZ3000"},   {0xFD0D, "KZ3002"},   {0xFD11, "KZ3000-S"}, {0xFD12, "KZ3002-S"},
    // Caskel
    {0xF0E1, "KZ4001"},   {0xF0E5, "KZ4000-S"}, {0xF0F5, "KZ4005"},   {0xF0F6, "KZ4006"},
    {0xF0F7, "KZ4007"},   {0xFC20, "KZ4050"},   {0xFC2D, "KZ4052"},   {0xFE00, "KZ4000"},
    {0xFE04, "KZ4004"},   {0xFE05, "KZ4100"},   {0xFE0D, "KZ4002"},   {0xFE11, "KZ4000-S"},
    {0xFE12, "KZ4002-S"}, {0xFED5, "KZ4102"},
    // Pellix
    {0x338F, "KZ8000-G"}, {0xF011, "KZ8011"},   {0xF015, "KZ8015"},   {0xF100, "KZ8000"},
    {0xF104, "KZ8004"},   {0xF10A, "KZ8000-Q"}, {0xF10B, "KZ8000-B"}, {0xF111, "KZ8000-S"},
    {0xF112, "KZ8002-S"}, {0xF180, "KZ8080"},   {0xFC40, "KZ8050"},
    // Silvar
    {0xE100, "KZ8100"},   {0xE10A, "KZ8100-A"}, {0xE10C, "KZ8100-C"}, {0xE131, "KZ8131"},
    {0xFC50, "KZ8150"},
};
// clang-format on

// In spite of its name, this function copies the short model name of a family, and not a type.
int GetAdapterType(uint32_t family, char* name)
{
    constexpr uint32_t CODE_BITS = 0xFFFFFF;
    const auto* found = std::ranges::find(NAMES, family & CODE_BITS, &ModelName::family);
    const bool isFound = found != std::end(NAMES);
    strcpy(name, isFound ? found->name : "");
    return isFound ? RM_STATUS_OK : RM_STATUS_ERROR_INVALID_ARG;
}
