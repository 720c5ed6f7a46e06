#include "common/security/PasswordMask.h"

#include <gtest/gtest.h>

#include <string>

TEST(PasswordMask, MasksATextAndRestoresIt)
{
    std::string text;
    for (char c = 1; c < 127; ++c)
        text += c;
    std::string masked(text.size() + 1, '?');
    EncryptPwd(text.c_str(), masked.data());
    EXPECT_EQ(masked.back(), '?') << "the byte after the text must not change";

    masked.pop_back();
    EXPECT_EQ(masked.find_first_of(std::string("\0\r\n ,#\t", 7) + text), std::string::npos);

    EncryptPwd(masked.c_str(), masked.data());
    EXPECT_EQ(masked, text);
}
