#include "jni/support/JniSupportFetch.h"

#include <algorithm>

ApiCallBuffer::ApiCallBuffer(const FetchOptions& options, const RecordSizes& sizes,
                             Callback<RM_STATUS(void*, uint32_t*)> call)
{
    // Before a call, `count` is the number of entries that must fit into the buffer. After the call, it is the number
    // of entries that the management API has.
    uint32_t capacity = 0, count = options.firstCapacity;
    const auto callWithNewBuffer = [&] {
        capacity = count;
        m_bytes.reset();  // releases the first buffer before the second buffer is allocated
        m_bytes.reset(calloc(1, std::max(sizes.header + capacity * sizes.entry, sizes.minimum)));
        if (!m_bytes)
            throw std::bad_alloc();
        return call(m_bytes.get(), &count);
    };
    status = callWithNewBuffer();
    const bool isBufferTooSmall = status != RM_STATUS_OK && std::ranges::count(options.retryCodes, status);
    if (isBufferTooSmall && count <= options.maxEntries)
        status = callWithNewBuffer();
    m_count = status == RM_STATUS_OK ? std::min(count, capacity) : 0;
}
