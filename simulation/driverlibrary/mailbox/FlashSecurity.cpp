// Mailbox command 0xF9: the key for which firmware has to be signed. With "key-commands = 0" an adapter does not know
// the command, and takes every key.
#include <algorithm>

#include "common/HexText.h"
#include "simulation/adapters/Restart.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/mailbox/Flash.h"

namespace sim {
namespace {

constexpr uint8_t SECURITY = 0xF9;
constexpr size_t REQUEST = 7;
enum Request : uint8_t { ZEROIZE = 5, TELL_KEY = 12, SET_KEY = 13 };

bool wantsSignatures(const Port& port)
{
    return port.settingNumber("signed-firmware");
}

bool knowsKeys(const Port& port)
{
    return wantsSignatures(port) && port.settingNumber("key-commands", 1);
}

// A name lies in the mailbox with the first character in the highest byte of a word.
uint8_t& characterAt(Mailbox& mailbox, size_t offset, size_t index)
{
    return mailbox.u8(offset + (index ^ 3));
}

// "key-name = TEXT" is one that is not of the chain.
uint16_t tellKey(const Port& port, Mailbox& mailbox)
{
    constexpr size_t LENGTH = 8, NAME = 12;
    const std::string name = port.setting("key-name", DOWNLOAD_KEYS[flashOf(port).key].name);
    mailbox.put32(LENGTH, static_cast<uint32_t>(name.size()));
    for (size_t i = 0; i < name.size(); ++i)
        characterAt(mailbox, NAME, i) = static_cast<uint8_t>(name[i]);
    return MAILBOX_OK;
}

uint16_t setKey(const Port& port, Mailbox& mailbox)
{
    constexpr size_t FORM = 8, NAME_LENGTH = 14, PARAMETERS = 16, KEY = 24, NAME = 64;
    Flash& flash = flashOf(port);
    if (flash.key + 1 == DOWNLOAD_KEYS.size())
        return MAILBOX_FAILED;
    const DownloadKey& next = DOWNLOAD_KEYS[flash.key + 1];

    std::string name(std::min<size_t>(mailbox.u16(NAME_LENGTH), 64), '\0');
    for (size_t i = 0; i < name.size(); ++i)
        name[i] = static_cast<char>(characterAt(mailbox, NAME, i));
    uint8_t parameters[KEY - PARAMETERS];
    std::reverse_copy(mailbox.bytes + PARAMETERS, mailbox.bytes + KEY, parameters);
    if (hexText(mailbox.bytes + FORM, NAME_LENGTH - FORM) != "200201002802" || name != next.name ||
        hexText(parameters, sizeof parameters) != next.parameters ||
        hexText(mailbox.bytes + KEY, NAME - KEY) != next.key)
        return MAILBOX_FAILED;
    ++flash.key;
    ++flash.keyChangeCount;
    return MAILBOX_OK;
}

uint16_t security(Port& port, Mailbox& mailbox)
{
    if (!knowsKeys(port))
        return MAILBOX_NO_SECURITY;
    switch (mailbox.u8(REQUEST)) {
        case TELL_KEY:
            return tellKey(port, mailbox);
        case SET_KEY:
            return setKey(port, mailbox);
        case ZEROIZE:
            flashOf(port).key = 0;
            restartAdapter(port, false);
            return MAILBOX_OK;
        default:
            return MAILBOX_FAILED;
    }
}
const MailboxHandler handler(SECURITY, security);

}  // namespace

bool isAuthentic(const Port& port, std::string_view bytes)
{
    if (!wantsSignatures(port))
        return true;
    if (bytes.size() < KEY_BLOCK_SIZE + 4)
        return false;
    const size_t block = keyBlockOffsetOf(bytes);
    ByteReader in(&bytes[block], KEY_BLOCK_SIZE);
    in.seek(KEY_BLOCK_DIGEST_AT);
    const bool untouched = in.u32be() == digestOf(bytes.substr(0, block));
    in.seek(KEY_BLOCK_NAME_AT);
    return untouched &&
           (!knowsKeys(port) || in.text(KEY_BLOCK_SIZE - KEY_BLOCK_NAME_AT) == DOWNLOAD_KEYS[flashOf(port).key].name);
}

}  // namespace sim
