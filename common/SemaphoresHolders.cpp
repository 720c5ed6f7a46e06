#include "common/SemaphoresHolders.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr char RECORDS_NAME[] = "/RizHbaSem_holders";

// The file lies where everybody may create files, so it counts only when it is our own. A daemon that has closed its
// standard streams must not get it in their place, where its output would land in the records.
static Descriptor openRecords(size_t size)
{
    const Descriptor anywhere(shm_open(RECORDS_NAME, O_RDWR | O_CREAT, 0600));
    Descriptor file(fcntl(anywhere.get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    struct stat status {};
    if (!file || fstat(file.get(), &status) != 0 || status.st_uid != geteuid())
        return Descriptor();
    if (size_t(status.st_size) < size && ftruncate(file.get(), off_t(size)) != 0)
        return Descriptor();
    return file;
}

static struct flock byteLock(uint64_t number)
{
    struct flock lock {};
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    lock.l_start = off_t(number);
    lock.l_len = 1;
    return lock;
}

SemaphoreHolders& SemaphoreHolders::get()
{
    static auto& holders = *new SemaphoreHolders;  // never destroyed: threads may outlive the library's exit
    return holders;
}

SemaphoreHolders::SemaphoreHolders()
{
    static_assert(Record::is_always_lock_free && sizeof(Record) == sizeof(uint64_t));
    static Record unshared[SIZE];

    m_records = unshared;
    const Descriptor file = openRecords(sizeof unshared);
    void* shared =
        file ? mmap(nullptr, sizeof unshared, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0) : MAP_FAILED;
    if (shared != MAP_FAILED)
        m_records = static_cast<Record*>(shared);

    // A child would keep its parent's lock alive, and needs a number of its own.
    pthread_atfork(nullptr, nullptr, [] {
        get().m_self = 0;
        get().m_file.reset();
    });
}

uint64_t SemaphoreHolders::self()
{
    if (const uint64_t number = m_self)
        return number;
    std::lock_guard lock(m_mutex);
    if (m_self)
        return m_self;

    uint64_t number = 0;
    Descriptor file = openRecords(0);
    if (!file || getrandom(&number, sizeof number, 0) != sizeof number)
        return 0;
    number = (number >> 2) | 1;  // a valid offset in a file, and not 0
    struct flock own = byteLock(number);
    if (fcntl(file.get(), F_OFD_SETLK, &own) != 0)
        return 0;
    m_file = std::move(file);
    m_self = number;
    return number;
}

void SemaphoreHolders::enter(unsigned semaphore, uint64_t self)
{
    m_records[semaphore].exchange(self);
}

void SemaphoreHolders::leave(unsigned semaphore)
{
    m_records[semaphore] = 0;
}

bool SemaphoreHolders::isOwn(unsigned semaphore) const
{
    return m_self && m_records[semaphore] == m_self;
}

bool SemaphoreHolders::isAlive(uint64_t holder) const
{
    struct flock lock = byteLock(holder);
    return holder == m_self || fcntl(m_file.get(), F_OFD_GETLK, &lock) != 0 || lock.l_type != F_UNLCK;
}

bool SemaphoreHolders::takeOver(unsigned semaphore, uint64_t self)
{
    uint64_t holder = m_records[semaphore];
    return self && holder && !isAlive(holder) && m_records[semaphore].compare_exchange_strong(holder, self);
}
