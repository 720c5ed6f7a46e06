// Gives the process of a test a locale like that of Germany: a comma before fractions, and a point between thousands.
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <clocale>
#include <cstdio>
#include <locale>
#include <string>

#include "simulation/testing/TestFolder.h"

// While this object exists, the process has a locale with a decimal comma. The class creates this locale, because not
// every machine has such a locale.
class CommaLocale {
public:
    CommaLocale()
    {
        const std::string source = m_folder.write("source",
                                                  "LC_CTYPE\nEND LC_CTYPE\nLC_NUMERIC\ndecimal_point \",\"\n"
                                                  "thousands_sep \".\"\ngrouping 3;3\nEND LC_NUMERIC\n");
        const std::string command = "localedef --no-archive -c -i " + source + " " + m_folder.path("comma");
        // The status is ignored, because localedef reports warnings: this locale lacks some categories.
        (void)!system((command + " >/dev/null 2>&1").c_str());
        setenv("LOCPATH", m_folder.path("").c_str(), 1);
        m_formerLocale = std::locale::global(std::locale(std::locale::classic(), new Numbers));
        setlocale(LC_ALL, "comma");
        EXPECT_EQ(formatHalf(), "0,5");
    }
    ~CommaLocale()
    {
        EXPECT_EQ(formatHalf(), "0,5") << "the program's own locale was changed";
        std::locale::global(m_formerLocale);  // restores the locale of C functions too
        unsetenv("LOCPATH");
    }
    CommaLocale(const CommaLocale&) = delete;
    CommaLocale& operator=(const CommaLocale&) = delete;

private:
    // The format of numbers for C++ streams.
    class Numbers : public std::numpunct<char> {
        char do_decimal_point() const override { return ','; }
        char do_thousands_sep() const override { return '.'; }
        std::string do_grouping() const override { return "\3"; }
    };

    static std::string formatHalf()
    {
        char text[8];
        snprintf(text, sizeof text, "%.1f", 0.5);
        return text;
    }

    const TestFolder m_folder;
    std::locale m_formerLocale;
};
