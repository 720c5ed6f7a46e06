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
#include <vector>

#include "common/Files.h"
#include "common/locks/OwnSharedMemory.h"
#include "common/locks/SemaphoresNotes.h"

using namespace std::chrono_literals;
using Clock = SlotLock::Clock;

// The port holders' file, in which a process locks the ports that it uses (see SemaphoresHolders.h). shm_open() needs
// the name with a slash.
static constexpr char NAME_WITH_SLASH[] = "/RizHbaSem_holders";
static constexpr const char* NAME_WITHOUT_SLASH = NAME_WITH_SLASH + 1;
// If a process dies while it holds a port, it does not wake the threads that wait for this port. So these threads check
// at least this often whether the port is free.
static constexpr timespec MAX_SLEEP = {0, std::chrono::nanoseconds(10ms).count()};
// Each waiting thread gives up after this time. If a thread has waited longer, its process must be suspended, for
// example by SIGSTOP, and other threads need not wait for it.
static constexpr auto MAX_WAIT = 3s;
static constexpr size_t MAX_SPARE_DESCRIPTORS = 16;

// The data of a slot in the port holders' file (see SemaphoresHolders.h).
struct SlotLock::Slot {
    std::atomic<uint8_t> isSemaphoreTaken;
    uint8_t formerMarks;  // not used: older versions of this library clear this byte when they release the slot
    std::atomic<uint8_t> marks;
    std::atomic<uint32_t> releases;  // how often the slot was released; waiting threads sleep until this changes
    std::atomic<uint32_t> waiters;   // 0 if no thread waits; too high after a waiting process was killed
};
static_assert(sizeof(SlotLock::Slot) == 12 && offsetof(SlotLock::Slot, marks) == 2 && sizeof(off_t) == 8);
// After the slots, the file contains the numbers of SemaphoresNotes.h, which describe adapters with half-written flash:
// first the numbers that identify the half-written parts, and then the numbers that identify the PCI functions.
using FlashNote = std::atomic<uint32_t>;
static constexpr size_t FILE_SIZE =
    SlotLock::SLOT_COUNT * sizeof(SlotLock::Slot) + 2 * SlotLock::PORT_COUNT * sizeof(FlashNote);

// ---- The file

namespace {
// The descriptors and the memory mapping of the port holders' file. A forked child closes the descriptors. Otherwise it
// would keep the locks of its parent when the parent dies.
struct OpenFile {
    std::mutex mutex;  // prevents a fork between opening a descriptor and adding it to the list
    std::vector<int> descriptors;
    std::vector<int> spareDescriptors;  // open, but not used now; they save time, because opening the file is slow
    SlotLock::Slot* slots = nullptr;
    ino_t inode = 0;  // identifies the mapped file
};
}  // namespace

// The object is created before any thread can call fork(). It is never destroyed, because threads may still use it
// after the end of main().
static OpenFile& gFile = *new OpenFile;

static void closePortHoldersFileInChild()
{
    for (const int descriptor : gFile.descriptors)
        close(descriptor);
    gFile.descriptors.clear();
    gFile.spareDescriptors.clear();
    // The parent has locked the mutex before the fork (see gForkGuard).
    gFile.mutex.unlock();
}

static const int gForkGuard =
    pthread_atfork([] { gFile.mutex.lock(); }, [] { gFile.mutex.unlock(); }, closePortHoldersFileInChild);

// Opens the port holders' file (see SemaphoresHolders.h), and creates it if necessary. Fails with EACCES if the file
// belongs to another user.
//
// The descriptor is never 0, 1 or 2. A daemon may have closed its standard streams, and its output would then be
// written to the file.
static Descriptor openPortHoldersFile(struct stat& status)
{
    // The suffix is not empty if the new file first needs a temporary name (see OwnSharedMemory.h).
    const auto create = [](const std::string& suffix) {
        return bool(Descriptor(shm_open((NAME_WITH_SLASH + suffix).c_str(), O_RDWR | O_CREAT | O_EXCL, 0600)));
    };
    if (createSharedMemoryOwnedByRoot(NAME_WITHOUT_SLASH, create) == CreateResult::Busy) {
        errno = ETIMEDOUT;
        return Descriptor();
    }
    Descriptor file(shm_open(NAME_WITH_SLASH, O_RDWR, 0));
    if (file && file.get() <= STDERR_FILENO)
        file.reset(fcntl(file.get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    if (!file || fstat(file.get(), &status) != 0)
        return Descriptor();
    const bool isOwnFile = status.st_uid == geteuid();
    if (!isOwnFile) {
        errno = EACCES;
        return Descriptor();
    }
    return file;
}

// Maps the port holders' file into memory. If an older port holders' file was mapped before, its mapping is not
// removed, because other threads may still use it.
static bool mapPortHoldersFile(const Descriptor& file, ino_t inode)
{
    errno = posix_fallocate(file.get(), 0, FILE_SIZE);
    if (errno != 0)
        return false;
    void* slots = mmap(nullptr, FILE_SIZE, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0);
    if (slots == MAP_FAILED)
        return false;
    gFile.slots = static_cast<SlotLock::Slot*>(slots);
    gFile.inode = inode;
    return true;
}

// Returns whether opening the file failed for a temporary reason. In this case, the caller must not continue without
// the lock, because other processes rely on the lock.
static bool isTemporaryFailure(int error)
{
    return error == EMFILE || error == ENFILE || error == ENOMEM || error == EINTR || error == ETIMEDOUT;
}

static void closeDescriptorOfPortHoldersFile(int descriptor)
{
    std::erase(gFile.descriptors, descriptor);
    close(descriptor);
}

// Returns a spare descriptor, or -1 if there is none. Closes spare descriptors whose file has been replaced or belongs
// to another user.
static int takeSpareDescriptorOfPortHoldersFile()
{
    while (!gFile.spareDescriptors.empty()) {
        const int spare = gFile.spareDescriptors.back();
        gFile.spareDescriptors.pop_back();
        struct stat status {};
        const bool hasStatus = fstat(spare, &status) == 0;
        const bool isCurrentFile = status.st_ino == gFile.inode && status.st_nlink > 0;
        const bool isOwnFile = status.st_uid == geteuid();
        if (hasStatus && isCurrentFile && isOwnFile)
            return spare;
        closeDescriptorOfPortHoldersFile(spare);
    }
    return -1;
}

// Opens another descriptor of the port holders' file, and adds it to gFile.descriptors. Also maps the file into memory
// if this is necessary. Returns -1 and sets errno if this fails.
static int openNewDescriptorOfPortHoldersFile()
{
    struct stat status {};
    Descriptor file = openPortHoldersFile(status);
    // The file must be mapped if this has not been done yet, or if a new file has replaced the mapped one.
    while (file && !(gFile.slots && status.st_ino == gFile.inode)) {
        if (!mapPortHoldersFile(file, status.st_ino))
            return -1;
        // Open the file again for the locks. If the locks used the descriptor of the mapping, they would last until the
        // file is unmapped, also in all forked children.
        file.reset();
        file = openPortHoldersFile(status);
    }
    return file ? gFile.descriptors.emplace_back(file.release()) : -1;
}

// Gets a descriptor of the port holders' file, and the address of the slot m_slotNumber in this file.
bool SlotLock::openPortHoldersFileAndFindSlot()
{
    std::lock_guard lock(gFile.mutex);
    // Use a descriptor that was opened for an earlier lock, because opening the file again is slow.
    m_file = takeSpareDescriptorOfPortHoldersFile();
    if (m_file < 0)
        m_file = openNewDescriptorOfPortHoldersFile();
    m_slot = m_file < 0 ? nullptr : gFile.slots + m_slotNumber;
    return m_slot != nullptr;
}

// ---- The locks

static struct flock createLockRequest(short type, off_t start, off_t length)
{
    struct flock lock {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = start;
    lock.l_len = length;
    return lock;
}

static bool setFileLock(int file, short type, off_t start, off_t length = 1)
{
    struct flock lock = createLockRequest(type, start, length);
    return fcntl(file, F_OFD_SETLK, &lock) == 0;
}

// Returns the offset of the byte that a waiting thread locks (see SemaphoresHolders.h). The lower 52 bits contain the
// time in microseconds. The upper bits contain the slot plus 1, so that the byte never lies inside the file.
static off_t computeLockOffsetOfWaitingThread(unsigned slot, Clock::time_point arrival)
{
    constexpr int TIME_BITS = 52;
    return (off_t(slot + 1) << TIME_BITS) + std::max<off_t>(arrival.time_since_epoch() / 1us, 0);
}

// A waiting thread locks a byte whose offset stands for the time at which it began to wait. So the function looks for a
// locked byte between the offsets of the two times.
bool SlotLock::hasThreadThatBeganToWaitBetween(Clock::time_point from, Clock::time_point before) const
{
    const off_t start = computeLockOffsetOfWaitingThread(m_slotNumber, from);
    const off_t length = computeLockOffsetOfWaitingThread(m_slotNumber, before) - start;
    // F_OFD_GETLK does not lock these bytes. It only reports whether another thread has locked one of them.
    struct flock lock = createLockRequest(F_WRLCK, start, length);
    return m_slot->waiters && length > 0 && fcntl(m_file, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

// Adds this thread to the queue of the slot, unless it is already there. The thread locks a byte that
// hasThreadThatBeganToWaitBetween() finds. If the process dies, the kernel removes this lock.
void SlotLock::addThisThreadToQueue(Clock::time_point arrival)
{
    if (m_isInQueue)
        return;
    m_isInQueue = true;
    ++m_slot->waiters;
    setFileLock(m_file, F_RDLCK, computeLockOffsetOfWaitingThread(m_slotNumber, arrival));
}

// Waits until this thread can lock the slot of a port: slot n is byte n of the port holders' file. While the thread
// waits, it has a place in the queue.
SlotLock::State SlotLock::waitAndLockPortSlot(Clock::time_point until)
{
    const Clock::time_point arrival = Clock::now();
    for (Clock::time_point now = arrival;; now = Clock::now()) {
        // Read this number before the attempt to lock the slot. If the slot is released after the attempt, the number
        // has changed, and FUTEX_WAIT below returns at once.
        const uint32_t releases = m_slot->releases;
        // Threads that have waited longer come first, except those of suspended processes (see MAX_WAIT). The last try
        // ignores the queue, so that a call without waiting time can get a free slot.
        const bool isLastTry = now >= until;
        const bool canTryNow = isLastTry || !hasThreadThatBeganToWaitBetween(now - MAX_WAIT, arrival);
        if (canTryNow) {
            if (setFileLock(m_file, F_WRLCK, m_slotNumber))
                return State::Held;  // the destructor releases the slot, and the place in the queue
            const bool isLockedByOther = errno == EAGAIN || errno == EACCES;
            if (!isLockedByOther)
                return State::Failed;
        }
        if (isLastTry)
            return State::Busy;
        addThisThreadToQueue(arrival);
        // Sleep until the slot is released, but not longer than MAX_SLEEP.
        syscall(SYS_futex, &m_slot->releases, FUTEX_WAIT, releases, &MAX_SLEEP);
    }
}

// Locks a slot in the port holders' file. Each port has a slot there, and the process that has locked the slot holds
// the port (see SemaphoresHolders.h).
SlotLock::SlotLock(unsigned slot, Clock::time_point until) : m_slotNumber(slot)
{
    if (openPortHoldersFileAndFindSlot())
        m_state = waitAndLockPortSlot(until);
    else  // after a failure that is not temporary, the file cannot be used, as if it were missing
        m_state = isTemporaryFailure(errno) ? State::Failed : State::NoFile;
}

SlotLock::~SlotLock()
{
    // A forked child does not hold the lock, and closePortHoldersFileInChild() has already closed its descriptors.
    if (m_file < 0 || isCopyInForkedChild())
        return;
    // Release the slot, and the place of this thread in the queue.
    constexpr off_t WHOLE_FILE = 0;
    setFileLock(m_file, F_UNLCK, 0, WHOLE_FILE);
    if (m_isInQueue)
        --m_slot->waiters;
    ++m_slot->releases;  // keeps threads from falling asleep if they have just failed to lock the slot
    if (m_slot->waiters)
        syscall(SYS_futex, &m_slot->releases, FUTEX_WAKE, INT_MAX);

    // Keep the descriptor for a later lock, because opening the file is slow.
    std::lock_guard lock(gFile.mutex);
    if (gFile.spareDescriptors.size() < MAX_SPARE_DESCRIPTORS)
        gFile.spareDescriptors.push_back(m_file);
    else
        closeDescriptorOfPortHoldersFile(m_file);
}

bool SlotLock::isCopyInForkedChild() const
{
    return m_process != getForkDepth();  // this number differs between a process and its forked child
}

bool SlotLock::isSemaphoreTaken() const
{
    return m_state == State::Held && m_slot->isSemaphoreTaken;
}

void SlotLock::setSemaphoreTaken(bool isTaken)
{
    if (m_state == State::Held)
        m_slot->isSemaphoreTaken = isTaken;
}

// The marks of a port say what must be repaired if this process dies (see SemaphoresMarks.h).
std::optional<uint8_t> SlotLock::readCrashRecoveryMarks() const
{
    // A forked child does not hold the slot of its parent.
    return m_state == State::Held && !isCopyInForkedChild() ? std::optional(m_slot->marks.load()) : std::nullopt;
}

void SlotLock::setCrashRecoveryMarks(uint8_t marks)
{
    if (m_state == State::Held && !isCopyInForkedChild())
        m_slot->marks = marks;
}

// Returns a number that the port holders' file contains after its slots. These numbers describe adapters on which a
// firmware download was interrupted ("half-written", see SemaphoresNotes.h).
static FlashNote& getEntryOfHalfWrittenAdapter(unsigned position)
{
    std::lock_guard lock(gFile.mutex);
    FlashNote* notes = reinterpret_cast<FlashNote*>(gFile.slots + SlotLock::SLOT_COUNT);
    return notes[position];
}

// Returns a number that identifies the half-written parts of an adapter's flash, and contains the last bytes of the
// adapter's port name.
FlashNote& getPartsAndNameOfHalfWrittenAdapter(unsigned index)
{
    return getEntryOfHalfWrittenAdapter(index);
}

// Returns the number that identifies the PCI function of an adapter. These numbers follow those for parts and names.
FlashNote& getPciFunctionOfHalfWrittenAdapter(unsigned index)
{
    return getEntryOfHalfWrittenAdapter(SlotLock::PORT_COUNT + index);
}
