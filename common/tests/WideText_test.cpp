#include "common/WideText.h"

#include <gmock/gmock.h>

#include <cstring>

// Reads a text from a field in which a host has stored it with characters of this type.
template <typename Character, size_t SIZE>
static std::string storeAndRead(const Character (&text)[SIZE])
{
    wchar_t field[8] = {};
    static_assert(sizeof text <= sizeof field);
    memcpy(field, text, sizeof text);
    return readWideText(field);
}

TEST(WideText, HasCharactersOfAnySize)
{
    EXPECT_EQ(storeAndRead(""), "");
    EXPECT_EQ(storeAndRead("v"), "v");
    EXPECT_EQ(storeAndRead("db"), "db");

    // A letter with an accent has two bytes in UTF-8, and a Chinese character has three.
    const std::string text = "vm\u00e9\u4e2d";
    EXPECT_EQ(storeAndRead("vm\u00e9\u4e2d"), text);
    EXPECT_EQ(storeAndRead(u"vm\u00e9\u4e2d"), text);
    EXPECT_EQ(storeAndRead(U"vm\u00e9\u4e2d"), text);

    // The first character is not in Latin-1, so its second byte is not 0.
    EXPECT_EQ(storeAndRead(u"\u0160k"), "\u0160k");
    EXPECT_EQ(storeAndRead(U"\u0160k"), "\u0160k");
    EXPECT_EQ(storeAndRead(U"\u4e2d1"), "\u4e2d1");

    // Emojis are not supported, but the other characters of the text must be correct.
    EXPECT_THAT(storeAndRead(U"\U0001f680 vm"), testing::EndsWith(" vm"));
    // These texts must not be mistaken for an emoji: one with a tab, and an empty one with other bytes after its NUL.
    EXPECT_EQ(storeAndRead(u"a\tb"), "a\tb");
    EXPECT_EQ(storeAndRead("\0\0\1\0\5"), "");

    // The text fills the whole field.
    const wchar_t full[] = {'a', 'b', 'c'};
    EXPECT_EQ(readWideText(full), "abc");
}
