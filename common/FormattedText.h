// A text of any length, made as printf makes it, but with a point in fractions whatever the locale.
#pragma once

#include <locale.h>

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

// Other programs read what we write, and the one that we are in may have set its user's locale. That stays as it is:
// only the calling thread has another one, for as long as this lives.
class PosixLocaleScope {
public:
    PosixLocaleScope() : m_previousLocale(uselocale(newlocale(LC_ALL_MASK, "C", locale_t{}))) {}  // "C" is always there
    ~PosixLocaleScope() { uselocale(m_previousLocale); }
    PosixLocaleScope(const PosixLocaleScope&) = delete;
    PosixLocaleScope& operator=(const PosixLocaleScope&) = delete;

private:
    const locale_t m_previousLocale;
};

__attribute__((format(printf, 1, 2))) inline std::string formatText(const char* format, ...)
{
    const PosixLocaleScope plain;
    va_list arguments;
    va_start(arguments, format);
    char* made = nullptr;
    const int length = vasprintf(&made, format, arguments);
    va_end(arguments);
    const std::unique_ptr<char, void (*)(void*)> text(length < 0 ? nullptr : made, free);
    return text ? text.get() : "";
}
