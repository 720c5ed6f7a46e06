#include "common/security/PasswordMask.h"

#include <gtest/gtest.h>

#include <string>

TEST(PasswordMask, MasksATextAndRestoresIt)
{
    // A text with all ASCII characters except for NUL and DEL
    std::string text;
    for (char c = 1; c < 127; ++c)
        text += c;

    // Mask the text. The buffer has one more byte, which must not change.
    std::string masked(text.size() + 1, '?');
    EncryptPwd(text.c_str(), masked.data());
    EXPECT_EQ(masked.back(), '?');
    masked.pop_back();

    // A masked text must not contain a NUL, a line end, a blank, a comma or "#". No character above 127 is one of
    // these.
    for (const char character : masked)
        EXPECT_GE(uint8_t(character), 128) << "masked character " << int(uint8_t(character));

    // Mask the text again. This restores the original text.
    EncryptPwd(masked.c_str(), masked.data());
    EXPECT_EQ(masked, text);
}
