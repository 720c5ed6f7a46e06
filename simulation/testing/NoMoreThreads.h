#pragma once

#include <pthread.h>

#include <cstddef>

// As long as it lives no thread of this process can be started.
class NoMoreThreads {
public:
    NoMoreThreads()
    {
        pthread_attr_t huge;
        pthread_getattr_default_np(&m_usual);
        pthread_attr_init(&huge);
        pthread_attr_setstacksize(&huge, size_t(1) << 50);  // nobody gets such a stack
        pthread_setattr_default_np(&huge);
    }
    ~NoMoreThreads() { pthread_setattr_default_np(&m_usual); }
    NoMoreThreads(const NoMoreThreads&) = delete;
    NoMoreThreads& operator=(const NoMoreThreads&) = delete;

private:
    pthread_attr_t m_usual;
};
