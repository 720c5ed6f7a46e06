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
class PlainNumbers {
public:
    PlainNumbers() : m_programs(uselocale(newlocale(LC_ALL_MASK, "C", locale_t{}))) {}  // "C" is always there
    ~PlainNumbers() { uselocale(m_programs); }
    PlainNumbers(const PlainNumbers&) = delete;
    PlainNumbers& operator=(const PlainNumbers&) = delete;

private:
    const locale_t m_programs;
};

__attribute__((format(printf, 1, 2))) inline std::string formatted(const char* format, ...)
{
    const PlainNumbers plain;
    va_list arguments;
    va_start(arguments, format);
    char* made = nullptr;
    const int length = vasprintf(&made, format, arguments);
    va_end(arguments);
    const std::unique_ptr<char, void (*)(void*)> text(length < 0 ? nullptr : made, free);
    return text ? text.get() : "";
}
