// Simulates mailbox command 0xF9, which reads and changes the key for signed firmware. With the setting "key-commands =
// 0", the adapter does not support this command, and accepts all keys.
#include <algorithm>

#include "common/HexText.h"
#include "simulation/adapters/Restart.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/mailbox/Flash.h"

namespace sim {
namespace {

constexpr uint8_t SECURITY = 0xF9;
constexpr size_t REQUEST = 7;  // byte offset in the mailbox
enum Request : uint8_t { ZEROIZE = 5, READ_KEY = 12, SET_KEY = 13 };

bool needsSignedFirmware(const Port& port)
{
    return port.getNumericSetting("signed-firmware");
}

// Returns whether the adapter has a key for signed firmware that commands can read and change.
bool supportsFirmwareKeyCommands(const Port& port)
{
    return needsSignedFirmware(port) && port.getNumericSetting("key-commands", 1);
}

// Returns a character of the name that begins at `offset` in the mailbox. The first character of each word is in its
// highest byte.
uint8_t& characterAt(Mailbox& mailbox, size_t offset, size_t index)
{
    return mailbox.u8(offset + (index ^ 3));
}

// Replies with the name of the current key for signed firmware. The setting "key-name" replaces this name by any text.
uint16_t replyWithFirmwareKeyName(const Port& port, Mailbox& mailbox)
{
    constexpr size_t LENGTH = 8, NAME = 12;
    const std::string name = port.setting("key-name", DOWNLOAD_KEYS[getFlash(port).key].name);
    mailbox.put32(LENGTH, static_cast<uint32_t>(name.size()));
    for (size_t i = 0; i < name.size(); ++i)
        characterAt(mailbox, NAME, i) = static_cast<uint8_t>(name[i]);
    return MAILBOX_OK;
}

// Replaces the key for signed firmware by the key in the mailbox. The simulation accepts only the next key in
// DOWNLOAD_KEYS, and compares all data of this key.
uint16_t replaceFirmwareKey(const Port& port, Mailbox& mailbox)
{
    // Byte offsets in the mailbox.
    constexpr size_t FORM = 8, NAME_LENGTH = 14, PARAMETERS = 16, KEY = 24, NAME = 64;
    constexpr size_t MAX_NAME_LENGTH = 64;
    constexpr char EXPECTED_FORM[] = "200201002802";  // the same bytes for each key, in hexadecimal digits
    Flash& flash = getFlash(port);
    const bool isLastKey = flash.key + 1 == DOWNLOAD_KEYS.size();
    if (isLastKey)
        return MAILBOX_FAILED;
    const DownloadKey& next = DOWNLOAD_KEYS[flash.key + 1];

    // The mailbox contains the name, the parameters and the key in three different byte orders. See characterAt() for
    // the name. The bytes of the parameters are in reverse order, and those of the key in their normal order.
    std::string name(std::min<size_t>(mailbox.u16(NAME_LENGTH), MAX_NAME_LENGTH), '\0');
    for (size_t i = 0; i < name.size(); ++i)
        name[i] = static_cast<char>(characterAt(mailbox, NAME, i));
    uint8_t parameters[KEY - PARAMETERS];
    std::reverse_copy(mailbox.bytes + PARAMETERS, mailbox.bytes + KEY, parameters);
    const bool isFormRight = hexText(mailbox.bytes + FORM, NAME_LENGTH - FORM) == EXPECTED_FORM;
    const bool areParametersRight = hexText(parameters, sizeof parameters) == next.parameters;
    const bool isKeyRight = hexText(mailbox.bytes + KEY, NAME - KEY) == next.key;
    if (!isFormRight || name != next.name || !areParametersRight || !isKeyRight)
        return MAILBOX_FAILED;
    ++flash.key;
    ++flash.keyChangeCount;
    return MAILBOX_OK;
}

// Reads the key for signed firmware, changes it to the next key, or resets it to the first key.
uint16_t handleFirmwareKeyCommand(Port& port, Mailbox& mailbox)
{
    if (!supportsFirmwareKeyCommands(port))
        return MAILBOX_NO_SECURITY;
    switch (mailbox.u8(REQUEST)) {
        case READ_KEY:
            return replyWithFirmwareKeyName(port, mailbox);
        case SET_KEY:
            return replaceFirmwareKey(port, mailbox);
        case ZEROIZE: {
            constexpr bool WITHOUT_SELF_TEST = false;
            getFlash(port).key = 0;
            restartAdapter(port, WITHOUT_SELF_TEST);
            return MAILBOX_OK;
        }
        default:
            return MAILBOX_FAILED;
    }
}
const MailboxHandler handler(SECURITY, handleFirmwareKeyCommand);

}  // namespace

bool hasRequiredSignature(const Port& port, std::string_view bytes)
{
    if (!needsSignedFirmware(port))
        return true;
    // Signed firmware ends with a key block and a checksum. The key block contains the name of the key, and a digest of
    // all bytes before the block.
    constexpr size_t CHECKSUM_SIZE = 4;
    if (bytes.size() < KEY_BLOCK_SIZE + CHECKSUM_SIZE)
        return false;
    const size_t block = getKeyBlockOffset(bytes);
    ByteReader in(&bytes[block], KEY_BLOCK_SIZE);
    in.seek(KEY_BLOCK_DIGEST_AT);
    const bool isDigestValid = in.u32be() == calculateDigest(bytes.substr(0, block));
    in.seek(KEY_BLOCK_NAME_AT);
    const std::string keyName = in.text(KEY_BLOCK_SIZE - KEY_BLOCK_NAME_AT);
    // An adapter without key commands accepts any key.
    const bool isKeyValid = !supportsFirmwareKeyCommands(port) || keyName == DOWNLOAD_KEYS[getFlash(port).key].name;
    return isDigestValid && isKeyValid;
}

}  // namespace sim
