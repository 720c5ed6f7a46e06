// Formats texts like printf(), but always with a decimal point.
#pragma once

#include <locale.h>

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

// Gives the calling thread the locale "C" until this object is destroyed. The program may have set another locale, for
// example with a decimal comma, which other programs could not read.
class PosixLocaleScope {
public:
    // newlocale() cannot fail here, because the locale "C" always exists.
    PosixLocaleScope() : m_previousLocale(uselocale(newlocale(LC_ALL_MASK, "C", locale_t{}))) {}
    ~PosixLocaleScope() { uselocale(m_previousLocale); }
    PosixLocaleScope(const PosixLocaleScope&) = delete;
    PosixLocaleScope& operator=(const PosixLocaleScope&) = delete;

private:
    const locale_t m_previousLocale;
};

__attribute__((format(printf, 1, 2))) inline std::string formatText(const char* format, ...)
{
    const PosixLocaleScope posixLocale;
    va_list arguments;
    va_start(arguments, format);
    char* allocated = nullptr;
    const int length = vasprintf(&allocated, format, arguments);
    va_end(arguments);
    const std::unique_ptr<char, void (*)(void*)> text(length < 0 ? nullptr : allocated, free);
    return text ? text.get() : "";
}
