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

    drawNumber();
    // A child would keep its parent's lock alive, and needs a number of its own. It must not call get(), which waits
    // for this constructor: another thread may fork before it returns.
    static SemaphoreHolders& self = *this;
    pthread_atfork(nullptr, nullptr, [] { self.drawNumber(); });
}

// The lock needs a file of its own: children inherit the mapping, which keeps the other one open.
void SemaphoreHolders::drawNumber()
{
    m_self = 0;
    m_file = openRecords(0);
    uint64_t number = 0;
    if (!m_file || getrandom(&number, sizeof number, 0) != sizeof number)
        return;
    number = (number >> 2) | 1;  // a valid offset in a file, and not 0
    struct flock own = byteLock(number);
    if (fcntl(m_file.get(), F_OFD_SETLK, &own) == 0)
        m_self = number;
}

void SemaphoreHolders::enter(unsigned semaphore)
{
    m_records[semaphore] = m_self;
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

bool SemaphoreHolders::takeOver(unsigned semaphore)
{
    uint64_t holder = m_records[semaphore];
    return m_self && holder && !isAlive(holder) && m_records[semaphore].compare_exchange_strong(holder, m_self);
}
