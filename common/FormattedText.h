// A text of any length, made as printf makes it.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

__attribute__((format(printf, 1, 2))) inline std::string formatted(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    char* made = nullptr;
    const int length = vasprintf(&made, format, arguments);
    va_end(arguments);
    const std::unique_ptr<char, void (*)(void*)> text(length < 0 ? nullptr : made, free);
    return text ? text.get() : "";
}
