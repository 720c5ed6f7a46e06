// Reads and changes whether the host can see the expansion ROM of a port. This setting is a field in the profile of the
// port's PCI function.
#include <algorithm>

#include "rmapi/adapters/commands/ConfigMailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"

namespace {

// Fields and values in the descriptor of a PCI function.
constexpr uint8_t PCI_FUNCTION = 0x40;                   // the value of byte 0 in such a descriptor
constexpr size_t FUNCTION_NUMBER = 6, ROM_SETTING = 23;  // offsets
constexpr uint32_t FUNCTION_NUMBER_MASK = 0x3FF;
constexpr uint8_t ROM_STATE = 0xC0, ROM_ON = 0x80, ROM_OFF = 0x40, ROM_CHANGEABLE = 0x20;

// The profile of a port: a list of descriptors, some of which describe PCI functions.
class Profile {
public:
    // The first call reads two descriptors, because most ports have no more. If there are more, it returns
    // RM_STATUS_ERROR_MORE_DATA and stores their number in m_count. So a second call reads all descriptors.
    RM_STATUS read(int board)
    {
        constexpr uint8_t UNUSED = 0;
        m_count = std::min<uint32_t>(m_count, std::size(m_descriptors));
        return SC_CommonGetProfileConfig_V0(board, UNUSED, UNUSED, UNUSED, m_descriptors, &m_count);
    }

    // Finds the descriptor of the PCI function with this number. If number is null, finds the first descriptor of any
    // PCI function. Returns null if no such descriptor was read.
    const ProfileDescriptor* findPciFunctionOfPort(const uint32_t* number = nullptr) const
    {
        for (const ProfileDescriptor& each : m_descriptors) {
            const uint32_t function = loadLe<uint16_t>(each.bytes + FUNCTION_NUMBER) & FUNCTION_NUMBER_MASK;
            if (each.bytes[0] == PCI_FUNCTION && (!number || *number == function))
                return &each;
        }
        return nullptr;
    }

private:
    ProfileDescriptor m_descriptors[ConfigMailbox::MAX_AREA_SIZE / sizeof(ProfileDescriptor)] = {};
    uint32_t m_count = 2;
};

}  // namespace

// Reads whether the host can see the expansion ROM (XROM), and whether this setting is fixed.
RM_STATUS SC_GetXROMPresentation(int board, uint8_t* enabled, uint8_t* fixed)
{
    if (!enabled || !fixed)
        return RM_STATUS_ERROR_INVALID_ARG;
    Profile profile;
    RM_STATUS status = profile.read(board);
    // The first call reads only two descriptors, and stores in `profile` how many there are. If none of the two
    // contains the setting, the second call reads all.
    if (status == RM_STATUS_ERROR_MORE_DATA && !profile.findPciFunctionOfPort())
        status = profile.read(board);
    const ProfileDescriptor* function = profile.findPciFunctionOfPort();
    if (!function)
        return status;

    const uint8_t rom = function->bytes[ROM_SETTING];
    const uint8_t state = rom & ROM_STATE;
    *enabled = state == ROM_ON;
    *fixed = !(rom & ROM_CHANGEABLE);
    return state == ROM_ON || state == ROM_OFF ? RM_STATUS_OK : RM_STATUS_ERROR_STATE_VALUE;
}

// Returns the descriptor of a PCI function with the new setting of the expansion ROM, for a request to the adapter.
static ProfileDescriptor createDescriptorWithNewRomSetting(const ProfileDescriptor& function, bool enable)
{
    ProfileDescriptor changed = function;
    // A request to change the profile does not contain two of the flags that the adapter returns. Their meaning is not
    // known.
    constexpr size_t FLAGS = 3;
    constexpr uint8_t FLAGS_OF_REQUEST = 0x3F;
    changed.bytes[FLAGS] &= FLAGS_OF_REQUEST;
    // The request must only change the setting of the ROM. The adapter does not change a setting that contains
    // KEEP_VALUE.
    constexpr uint8_t KEEP_VALUE = 0xFF;
    constexpr size_t OTHER_SETTINGS[] = {12, 13, 14, 16, 17};
    for (size_t offset : OTHER_SETTINGS)
        changed.bytes[offset] = KEEP_VALUE;
    constexpr uint8_t OTHER_BITS = 0x07;  // bits of the byte ROM_SETTING that must not change
    changed.bytes[ROM_SETTING] =
        static_cast<uint8_t>((changed.bytes[ROM_SETTING] & OTHER_BITS) | (enable ? ROM_ON : ROM_OFF));
    return changed;
}

// Makes the expansion ROM (XROM) visible to the host, or hides it.
RM_STATUS SC_SetXROMPresentation(int board, uint32_t pciFunction, int enable)
{
    Profile profile;
    RM_STATUS status = profile.read(board);
    // The first call reads only two descriptors, and stores in `profile` how many there are. So the second call reads
    // all.
    if (status == RM_STATUS_ERROR_MORE_DATA)
        status = profile.read(board);
    if (status)
        return status;
    const ProfileDescriptor* function = profile.findPciFunctionOfPort(&pciFunction);
    if (!function)
        return RM_STATUS_ERROR;
    if (!(function->bytes[ROM_SETTING] & ROM_STATE) || !(function->bytes[ROM_SETTING] & ROM_CHANGEABLE))
        return RM_STATUS_ERROR_NOT_SUPPORTED;

    constexpr uint8_t UNUSED = 0;
    const ProfileDescriptor changed = createDescriptorWithNewRomSetting(*function, enable != 0);
    return SC_CommonSetProfileConfig_V0(board, UNUSED, UNUSED, &changed, 1);
}
