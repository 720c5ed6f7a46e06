#include "jni/support/JniSupportRoom.h"

#include <algorithm>

FetchedBuffer::FetchedBuffer(const FetchOptions& retry, const Shape& shape, Callback<RM_STATUS(void*, uint32_t*)> call)
{
    uint32_t room = 0, count = retry.first;
    const auto ask = [&] {
        room = count;
        m_bytes.reset();
        m_bytes.reset(calloc(1, std::max(shape.header + room * shape.entry, shape.minSize)));
        if (!m_bytes)
            throw std::bad_alloc();
        return call(m_bytes.get(), &count);
    };
    status = ask();
    if (status != RM_STATUS_OK && std::ranges::count(retry.retryCodes, status) && count <= retry.maxEntries)
        status = ask();
    m_count = status == RM_STATUS_OK ? std::min(count, room) : 0;
}
