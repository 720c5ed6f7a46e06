#include "common/locks/SemaphoresHolders.h"

#include <fcntl.h>
#include <linux/futex.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstddef>
#include <mutex>
#include <utility>
#include <vector>

#include "common/Files.h"
#include "common/locks/OwnSharedMemory.h"
#include "common/locks/SemaphoresNotes.h"

using namespace std::chrono_literals;
using Clock = HolderLock::Clock;

static constexpr char FILE_NAME[] = "/RizHbaSem_holders";
// A process that dies wakes nobody, so waiters look again at times.
static constexpr timespec LONGEST_SLEEP = {0, std::chrono::nanoseconds(10ms).count()};
// Who has waited longer than anybody does was stopped, and is passed over.
static constexpr auto LONGEST_WAIT = 3s;
static constexpr size_t MAX_SPARES = 16;

struct HolderLock::Slot {
    std::atomic<uint8_t> record;
    uint8_t formerMarks;  // processes of an older version clear them at every release, and act on what they find
    std::atomic<uint8_t> marks;
    std::atomic<uint32_t> releases;
    std::atomic<uint32_t> waiters;  // saves calls while it is 0; the dead are still counted
};
static_assert(sizeof(HolderLock::Slot) == 12 && offsetof(HolderLock::Slot, marks) == 2 && sizeof(off_t) == 8);
using Note = std::atomic<uint32_t>;  // behind the slots: for each port its parts, then for each their PCI function
static constexpr size_t FILE_SIZE = HolderLock::SLOT_COUNT * sizeof(HolderLock::Slot) + 2 * HolderLock::PORT_COUNT * sizeof(Note);

// ---- The file

namespace {
// What this process has of the file. A forked child closes the descriptors, or it would keep the locks of a dead
// parent.
struct OpenFile {
    std::mutex mutex;  // no fork comes between opening a descriptor and listing it
    std::vector<int> descriptors;
    std::vector<int> spares;  // those of them that no hold uses; opening costs more than all the rest
    HolderLock::Slot* slots = nullptr;
    ino_t inode = 0;  // of the file that is mapped there
};
}  // namespace

// Made before any thread can fork, and never destroyed: threads may outlive the library's exit.
static OpenFile& gFile = *new OpenFile;

static void closeInChild()
{
    for (const int descriptor : gFile.descriptors)
        close(descriptor);
    gFile.descriptors.clear();
    gFile.spares.clear();
    gFile.mutex.unlock();
}

static const int gForkGuard = pthread_atfork([] { gFile.mutex.lock(); }, [] { gFile.mutex.unlock(); }, closeInChild);

// It counts only when it is our own. A daemon that has closed its standard streams must not get it in their place,
// where its output would land in the slots.
static Descriptor openOwnFile(struct stat& status)
{
    const auto create = [](const std::string& suffix) {
        return bool(Descriptor(shm_open((FILE_NAME + suffix).c_str(), O_RDWR | O_CREAT | O_EXCL, 0600)));
    };
    if (createRootSharedMemory(FILE_NAME + 1, create) == CreateResult::Busy) {
        errno = ETIMEDOUT;
        return Descriptor();
    }
    Descriptor file(shm_open(FILE_NAME, O_RDWR, 0));
    if (file && file.get() <= STDERR_FILENO)
        file.reset(fcntl(file.get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    if (!file || fstat(file.get(), &status) != 0)
        return Descriptor();
    errno = EACCES;
    return status.st_uid == geteuid() ? std::move(file) : Descriptor();
}

// The slots of a file that somebody has removed stay mapped: holds may still use them.
static bool mapSlots(const Descriptor& file, ino_t inode)
{
    if ((errno = posix_fallocate(file.get(), 0, FILE_SIZE)) != 0)
        return false;
    void* slots = mmap(nullptr, FILE_SIZE, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0);
    if (slots == MAP_FAILED)
        return false;
    gFile.slots = static_cast<HolderLock::Slot*>(slots);
    gFile.inode = inode;
    return true;
}

// Others have the file all the same, and rely on everybody's using it.
static bool isPassing(int error)
{
    return error == EMFILE || error == ENFILE || error == ENOMEM || error == EINTR || error == ETIMEDOUT;
}

static void closeListed(int descriptor)
{
    std::erase(gFile.descriptors, descriptor);
    close(descriptor);
}

// -1 when none is left of the file that others would open now.
static int takeSpare()
{
    while (!gFile.spares.empty()) {
        const int spare = gFile.spares.back();
        gFile.spares.pop_back();
        struct stat status {};
        if (fstat(spare, &status) == 0 && status.st_ino == gFile.inode && status.st_nlink && status.st_uid == geteuid())
            return spare;
        closeListed(spare);
    }
    return -1;
}

// -1 with errno. A descriptor that was mapped bears no lock: children inherit the mapping, which keeps it open.
static int openListed()
{
    for (;;) {
        struct stat status {};
        Descriptor file = openOwnFile(status);
        if (file && gFile.slots && status.st_ino == gFile.inode)
            return gFile.descriptors.emplace_back(file.release());
        if (!file || !mapSlots(file, status.st_ino))
            return -1;
    }
}

bool HolderLock::open()
{
    std::lock_guard lock(gFile.mutex);
    m_file = takeSpare();
    if (m_file < 0)
        m_file = openListed();
    m_slot = m_file < 0 ? nullptr : gFile.slots + m_slotNumber;
    return m_slot;
}

// ---- The locks

static struct flock lockOf(short type, off_t start, off_t length)
{
    struct flock lock {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = start;
    lock.l_len = length;
    return lock;
}

static bool setLock(int file, short type, off_t start, off_t length = 1)
{
    struct flock lock = lockOf(type, start, length);
    return fcntl(file, F_OFD_SETLK, &lock) == 0;
}

// Each slot has a byte for every microsecond of 142 years.
static off_t placeInQueue(unsigned slot, Clock::time_point arrival)
{
    constexpr int TIME_BITS = 52;
    return (off_t(slot + 1) << TIME_BITS) + std::max<off_t>(arrival.time_since_epoch() / 1us, 0);
}

bool HolderLock::hasWaiterBetween(Clock::time_point from, Clock::time_point before) const
{
    const off_t start = placeInQueue(m_slotNumber, from), length = placeInQueue(m_slotNumber, before) - start;
    struct flock lock = lockOf(F_WRLCK, start, length);
    return m_slot->waiters && length > 0 && fcntl(m_file, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

HolderLock::State HolderLock::take(Clock::time_point until)
{
    const Clock::time_point arrival = Clock::now();
    for (Clock::time_point now = arrival;; now = Clock::now()) {
        const uint32_t releases = m_slot->releases;
        const bool isLastTry = now >= until;
        if (isLastTry || !hasWaiterBetween(now - LONGEST_WAIT, arrival)) {
            if (setLock(m_file, F_WRLCK, m_slotNumber))
                return State::Held;  // its place in the queue goes with the lock, and nobody is next before that
            if (errno != EAGAIN && errno != EACCES)
                return State::Failed;
        }
        if (isLastTry)
            return State::Busy;
        if (!std::exchange(m_hasWaited, true)) {
            ++m_slot->waiters;
            setLock(m_file, F_RDLCK, placeInQueue(m_slotNumber, arrival));
        }
        syscall(SYS_futex, &m_slot->releases, FUTEX_WAIT, releases, &LONGEST_SLEEP);
    }
}

HolderLock::HolderLock(unsigned slot, Clock::time_point until) : m_slotNumber(slot)
{
    if (open())
        m_state = take(until);
    else
        m_state = isPassing(errno) ? State::Failed : State::NoFile;
}

HolderLock::~HolderLock()
{
    if (m_file < 0 || isInherited())
        return;
    constexpr off_t ALL = 0;
    setLock(m_file, F_UNLCK, 0, ALL);
    m_slot->waiters -= m_hasWaited;
    ++m_slot->releases;
    if (m_slot->waiters)
        syscall(SYS_futex, &m_slot->releases, FUTEX_WAKE, INT_MAX);

    std::lock_guard lock(gFile.mutex);
    if (gFile.spares.size() < MAX_SPARES)
        gFile.spares.push_back(m_file);
    else
        closeListed(m_file);
}

bool HolderLock::isInherited() const
{
    return m_process != thisProcess();
}

bool HolderLock::hasSemaphoreRecord() const
{
    return m_state == State::Held && m_slot->record;
}

void HolderLock::setSemaphoreRecord(bool isSet)
{
    if (m_state == State::Held)
        m_slot->record = isSet;
}

std::optional<uint8_t> HolderLock::readMarks() const
{
    return m_state == State::Held && !isInherited() ? std::optional(m_slot->marks.load()) : std::nullopt;
}

void HolderLock::setMarks(uint8_t marks)
{
    if (m_state == State::Held && !isInherited())
        m_slot->marks = marks;
}

std::atomic<uint32_t>& halfWrittenFlashParts(unsigned board)
{
    std::lock_guard lock(gFile.mutex);
    return reinterpret_cast<Note*>(gFile.slots + HolderLock::SLOT_COUNT)[board];
}

std::atomic<uint32_t>& halfWrittenFlashFunction(unsigned board)
{
    return halfWrittenFlashParts(HolderLock::PORT_COUNT + board);
}
