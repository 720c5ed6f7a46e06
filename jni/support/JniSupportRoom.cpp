#include "jni/support/JniSupportRoom.h"

#include <algorithm>

FetchedRoom::FetchedRoom(const Retry& retry, const Shape& shape, Callback<RM_STATUS(void*, uint32_t*)> call)
{
    uint32_t room = 0, count = retry.first;
    const auto ask = [&] {
        room = count;
        m_bytes.reset();
        m_bytes.reset(calloc(1, std::max(shape.header + room * shape.entry, shape.least)));
        if (!m_bytes)
            throw std::bad_alloc();
        return call(m_bytes.get(), &count);
    };
    status = ask();
    if (status != RM_STATUS_OK && std::ranges::count(retry.codes, status) && count <= retry.limit)
        status = ask();
    m_count = status == RM_STATUS_OK ? std::min(count, room) : 0;
}
