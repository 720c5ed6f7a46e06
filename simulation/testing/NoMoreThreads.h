#pragma once

#include <pthread.h>

#include <cstddef>

// While this object exists, this process cannot start any thread.
class NoMoreThreads {
public:
    NoMoreThreads()
    {
        pthread_attr_t hugeStack;
        pthread_getattr_default_np(&m_defaultAttributes);
        pthread_attr_init(&hugeStack);
        pthread_attr_setstacksize(&hugeStack, size_t(1) << 50);  // a stack of this size cannot be allocated
        pthread_setattr_default_np(&hugeStack);
    }
    ~NoMoreThreads() { pthread_setattr_default_np(&m_defaultAttributes); }
    NoMoreThreads(const NoMoreThreads&) = delete;
    NoMoreThreads& operator=(const NoMoreThreads&) = delete;

private:
    pthread_attr_t m_defaultAttributes;
};
