// What the natives of diagnostics share.
#pragma once

#include <algorithm>

#include "jni/support/JniSupport.h"

// The entries that a record counts, as far as it has room for them.
template <typename Entry, size_t ROOM>
std::span<const Entry> within(const Entry (&entries)[ROOM], size_t count)
{
    return {entries, std::min(count, ROOM)};
}
