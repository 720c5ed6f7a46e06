#include "simulation/adapters/Store.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <mutex>

#include "simulation/adapters/Control.h"
#include "simulation/adapters/Scenario.h"

// The file "ports" contains the Header, the state of each port, a copy of these states for restoreInitialState(), and
// the settings of the scenario. Changed settings are in the file "settings" in the folder of a port.

namespace sim {
namespace {

constexpr char RECORD_SUFFIX[] = ".record";
constexpr char BLOB_SUFFIX[] = ".blob";
constexpr char CHANGED_SETTINGS_FILE[] = "settings";

struct Range {
    uint32_t begin;
    uint32_t size;
};

struct Header {
    // The sizes of Header and PortState in the program that created the store. A program that was built with other
    // sizes cannot use the store.
    uint32_t headerSize;
    uint32_t stateSize;
    uint32_t portCount;
    std::atomic<uint32_t> changedSettings;  // number of calls to Port::changeSetting()
    pthread_mutex_t mutex;
    Range hostSettings;
    Range portSettings[MAX_PORTS];
};
static_assert(std::atomic<uint32_t>::is_always_lock_free);

constexpr size_t alignToCacheLine(size_t size)
{
    constexpr size_t LINE_SIZE = 64;
    return (size + LINE_SIZE - 1) / LINE_SIZE * LINE_SIZE;
}
constexpr size_t STATES_OFFSET = alignToCacheLine(sizeof(Header));

// Prints the message, and the description of errno if errno is not 0. Then ends the process, because the results of a
// test are useless if the store does not work.
[[noreturn]] void abortWithError(const std::string& what)
{
    const std::string reason = errno ? std::string(": ") + strerror(errno) : "";
    fprintf(stderr, "simulated adapters: %s%s\n", what.c_str(), reason.c_str());
    abort();
}

[[noreturn]] void abortBecauseOfFileSize(const std::string& path)
{
    // Without this line, abortWithError() would also print the description of an earlier error.
    errno = 0;
    abortWithError(path + " has another size. Build all programs again, and start a new simulated host.");
}

// Converts the name of a record or blob to a file name. File names cannot contain "/", so "/" becomes %2F, and "%"
// becomes %25.
std::string encodeFileName(const std::string& name)
{
    std::string file;
    for (char c : name)
        file += c == '/' ? "%2F" : c == '%' ? "%25" : std::string(1, c);
    return file;
}

std::string decodeFileName(const std::string& file)
{
    std::string name;
    for (size_t i = 0; i < file.size(); ++i) {
        if (file[i] != '%') {
            name += file[i];
            continue;
        }
        name += static_cast<char>(std::stoi(file.substr(i + 1, 2), nullptr, 16));
        i += 2;
    }
    return name;
}

bool readFile(const std::string& path, std::vector<uint8_t>& content)
{
    const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0)
        return false;
    struct stat status {};
    fstat(fd, &status);
    content.resize(static_cast<size_t>(status.st_size));
    const ssize_t bytesRead = read(fd, content.data(), content.size());
    close(fd);
    return bytesRead == static_cast<ssize_t>(content.size());
}

// Replaces the whole file at once. So a reader gets the complete old or new content, even if the writing process is
// killed.
void writeFile(const std::string& path, const void* content, size_t size)
{
    const std::string newPath = path + ".new";
    const int fd = open(newPath.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (fd < 0)
        abortWithError(newPath);
    fchmod(fd, 0666);  // the umask may have removed rights, but users who are not root also use the HBA API
    if (write(fd, content, size) != static_cast<ssize_t>(size) || close(fd) != 0 ||
        rename(newPath.c_str(), path.c_str()) != 0)
        abortWithError(path);
}

void createDirectory(const std::string& path)
{
    if (mkdir(path.c_str(), 0777) == 0)
        chmod(path.c_str(), 0777);  // the umask may have removed rights
    else if (errno != EEXIST)
        abortWithError(path);
}

// Locks the mutex, even if the process that held it has died. In this case, the guarded data may be incomplete. Tests
// that kill processes check whether the data are still consistent.
void lockSharedMutex(pthread_mutex_t& mutex)
{
    if (pthread_mutex_lock(&mutex) == EOWNERDEAD)
        pthread_mutex_consistent(&mutex);
}

void initLock(pthread_mutex_t& mutex)
{
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
    pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutex_init(&mutex, &attributes);
    pthread_mutexattr_destroy(&attributes);
}

// Guards the opening of the store, and StoreFiles::records. It is locked during fork(). Otherwise a mutex that another
// thread holds would stay locked in the child.
std::mutex g_mutex;
// Runs after the fork in both processes, because each of them has a locked copy of the mutex.
void unlockAfterFork()
{
    g_mutex.unlock();
}
const int g_forkGuard = pthread_atfork([] { g_mutex.lock(); }, unlockAfterFork, unlockAfterFork);

}  // namespace

struct StoreFiles {
    // A record that this process has mapped.
    struct Record {
        std::string name;
        size_t size;
        void* address;
    };

    char* base = nullptr;  // address of the mapped file "ports"
    std::vector<Port> ports;
    // The mapped records of each port. The last element contains the records of the whole host. g_mutex guards this
    // list.
    std::vector<std::vector<Record>> records;
    // The store that this process used before Store::create() created a new one. It is kept, because callers may still
    // use its ports.
    StoreFiles* previous = nullptr;

    Header& header() const { return *reinterpret_cast<Header*>(base); }
    PortState* states() const { return reinterpret_cast<PortState*>(base + STATES_OFFSET); }
    // A copy of the initial states, for reset().
    const PortState* initialStates() const { return states() + header().portCount; }
    std::string setting(const Range& range, const char* key, const char* fallback) const
    {
        size_t length;
        const char* value = findSetting(base + range.begin, range.size, key, length);
        return value ? std::string(value, length) : fallback;
    }
    // Maps a record into memory, and creates the record if necessary. `owner` is the index of a port, or the number of
    // ports for a record of the whole host.
    void* mapRecord(size_t owner, const std::string& directory, const char* name, size_t size);

    // Returns the port for which `matches` returns true, or null. The search begins at `probableIndex`, to be faster.
    template <typename Predicate>
    Port* findPort(int probableIndex, Predicate matches)
    {
        const size_t count = ports.size();
        const size_t first = probableIndex > 0 ? static_cast<size_t>(probableIndex) : 0;
        for (size_t i = 0; i < count; ++i) {
            Port& port = ports[(first + i) % count];
            if (matches(port.state()))
                return &port;
        }
        return nullptr;
    }
};

void* StoreFiles::mapRecord(size_t owner, const std::string& directory, const char* name, size_t size)
{
    std::lock_guard lock(g_mutex);
    for (const Record& record : records[owner]) {
        if (record.name != name)
            continue;
        if (record.size != size)
            abortBecauseOfFileSize(directory + "/" + name);
        return record.address;
    }
    const std::string path = directory + "/" + encodeFileName(name) + RECORD_SUFFIX;
    createDirectory(directory);
    const int fd = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
    if (fd < 0)
        abortWithError(path);
    fchmod(fd, 0666);  // the umask may have removed rights
    struct stat status {};
    fstat(fd, &status);
    const bool isNewFile = status.st_size == 0;
    if (!isNewFile && static_cast<size_t>(status.st_size) != size)
        abortBecauseOfFileSize(path);
    if (ftruncate(fd, static_cast<off_t>(size)) != 0)
        abortWithError(path);
    void* address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    close(fd);
    if (address == MAP_FAILED)
        abortWithError(path);
    records[owner].push_back({name, size, address});
    return address;
}

namespace {

std::atomic<Store*> g_store{nullptr};

// Creates the content of the file "ports". The comment at the top of this file describes its parts.
std::vector<char> createPortsFileContent(const Scenario& scenario)
{
    // The file contains the state of each port twice. Programs change the first copy. reset() restores the ports from
    // the second copy, which never changes.
    const size_t statesSize = sizeof(PortState) * scenario.ports.size();
    const size_t initialStatesOffset = STATES_OFFSET + statesSize;
    size_t size = initialStatesOffset + statesSize;
    std::vector<Range> settings;
    for (const std::string& lines : scenario.settings) {
        settings.push_back({static_cast<uint32_t>(size), static_cast<uint32_t>(lines.size())});
        size += lines.size();
    }

    std::vector<char> content(size);
    auto* header = new (content.data()) Header{};
    header->headerSize = sizeof(Header);
    header->stateSize = sizeof(PortState);
    header->portCount = static_cast<uint32_t>(scenario.ports.size());
    header->hostSettings = settings[0];
    initLock(header->mutex);
    for (size_t i = 0; i < scenario.ports.size(); ++i) {
        header->portSettings[i] = settings[scenario.ports[i].settingsIndex];
        PortState state = scenario.ports[i].state;
        initLock(state.mutex);
        memcpy(content.data() + STATES_OFFSET + i * sizeof state, &state, sizeof state);
        memcpy(content.data() + initialStatesOffset + i * sizeof state, &state, sizeof state);
    }
    for (size_t i = 0; i < settings.size(); ++i)
        memcpy(content.data() + settings[i].begin, scenario.settings[i].data(), settings[i].size);
    return content;
}

uint64_t parseNumberOr(const std::string& value, uint64_t fallback)
{
    uint64_t number;
    return parseNumber(value, number) ? number : fallback;
}

}  // namespace

// ---- The store of the host

Store* Store::get()
{
    if (Store* store = g_store.load(std::memory_order_acquire))
        return store;
    std::lock_guard lock(g_mutex);
    if (Store* store = g_store.load(std::memory_order_acquire))
        return store;

    const int fd = open((std::string(STORE_DIR) + "/ports").c_str(), O_RDWR | O_CLOEXEC);
    // A host without simulated adapters does not have this file.
    if (fd < 0)
        return nullptr;
    struct stat status {};
    fstat(fd, &status);
    const size_t size = static_cast<size_t>(status.st_size);
    void* base = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    close(fd);
    if (base == MAP_FAILED)
        abortWithError("ports");
    auto* files = new StoreFiles;
    files->base = static_cast<char*>(base);
    const Header& header = files->header();
    if (header.headerSize != sizeof(Header) || header.stateSize != sizeof(PortState)) {
        errno = 0;  // no system call has failed, so the message must not contain the description of an earlier error
        abortWithError("Another build has created this simulated host. Start a new one with this build.");
    }
    files->ports.resize(header.portCount);
    files->records.resize(header.portCount + 1);  // the last element is for the records of the whole host
    for (uint32_t i = 0; i < header.portCount; ++i) {
        Port& port = files->ports[i];
        port.m_index = static_cast<int>(i);
        port.m_state = files->states() + i;
        port.m_files = files;
        port.m_directory = std::string(STORE_DIR) + "/" + std::to_string(i);
    }
    auto* store = new Store(files);
    g_store.store(store, std::memory_order_release);
    return store;
}

bool Store::create(const std::string& scenarioFile, std::string& error)
{
    Scenario scenario;
    if (!readScenario(scenarioFile, scenario, error))
        return false;

    std::error_code failure;
    std::filesystem::remove_all(STORE_DIR, failure);
    std::filesystem::create_directories(STORE_DIR, failure);
    if (failure) {
        error = std::string(STORE_DIR) + ": " + failure.message();
        return false;
    }
    chmod(STORE_DIR, 0777);
    const std::vector<char> content = createPortsFileContent(scenario);
    writeFile(std::string(STORE_DIR) + "/ports", content.data(), content.size());

    // Reset g_store, so that get() opens the new store. The ports of the previous store stay valid, because callers may
    // still use them.
    Store* previous = g_store.exchange(nullptr);
    Store* store = get();
    if (previous)
        store->m_files->previous = previous->m_files;
    delete previous;
    for (Port& port : store->m_files->ports)
        notifyChange(port, Change::Created);
    return true;
}

int Store::portCount() const
{
    return static_cast<int>(m_files->ports.size());
}

Port& Store::port(int index)
{
    return m_files->ports.at(static_cast<size_t>(index));
}

Port* Store::findPortByBoard(int board)
{
    if (board < 0)
        return nullptr;
    // In most scenarios, the board number of a port is also its index in the store.
    const int probableIndex = board;
    return m_files->findPort(probableIndex, [&](const PortState& state) { return state.board == board; });
}

Port* Store::findPortByHbaIndex(int hbaIndex)
{
    if (hbaIndex < 0)
        return nullptr;
    // Many scenarios let the HBA API list the ports in reverse order. So the search begins at the index that the port
    // has in such a scenario.
    const int probableIndex = portCount() - 1 - hbaIndex;
    return m_files->findPort(probableIndex, [&](const PortState& state) { return state.hbaIndex == hbaIndex; });
}

Port* Store::findPortByWwpn(const uint8_t wwpn[8])
{
    constexpr int FIRST_INDEX = 0;
    return m_files->findPort(FIRST_INDEX,
                             [&](const PortState& state) { return memcmp(state.wwpn, wwpn, sizeof state.wwpn) == 0; });
}

void* Store::mapRecord(const char* name, size_t size) const
{
    const size_t wholeHost = m_files->ports.size();  // the index after the last port means the whole host
    return m_files->mapRecord(wholeHost, STORE_DIR, name, size);
}

void Store::lock() const
{
    lockSharedMutex(m_files->header().mutex);
}

void Store::unlock() const
{
    pthread_mutex_unlock(&m_files->header().mutex);
}

void Store::restoreInitialState()
{
    for (Port& port : m_files->ports) {
        if (port.reset(m_files->initialStates()[port.index()]))
            notifyChange(port, Change::Created);
    }
}

std::string Store::setting(const char* key, const char* fallback) const
{
    return unescapeBytes(m_files->setting(m_files->header().hostSettings, key, fallback));
}

uint64_t Store::getNumericSetting(const char* key, uint64_t fallback) const
{
    return parseNumberOr(setting(key), fallback);
}

// ---- A port

void Port::lock() const
{
    lockSharedMutex(m_state->mutex);
}

void Port::unlock() const
{
    pthread_mutex_unlock(&m_state->mutex);
}

// Resets the port to the state `first`, and clears everything that is stored for the port. Returns false if the port
// already had this state, and nothing was stored for it.
bool Port::reset(const PortState& first) const
{
    // Copy everything after PortState::mutex, which is in use and must not change.
    constexpr size_t OFFSET = offsetof(PortState, vendorId);
    constexpr size_t SIZE = sizeof(PortState) - OFFSET;
    char* state = reinterpret_cast<char*>(m_state) + OFFSET;
    const char* firstState = reinterpret_cast<const char*>(&first) + OFFSET;
    std::lock_guard guard(*this);
    bool changed = memcmp(state, firstState, SIZE) != 0;
    memcpy(state, firstState, SIZE);

    std::error_code ignoredError;
    for (const auto& entry : std::filesystem::directory_iterator(m_directory, ignoredError)) {
        changed = true;
        if (entry.path().extension() != RECORD_SUFFIX) {
            std::filesystem::remove(entry.path());
            continue;
        }
        // Other processes may have mapped the record. So fill it with zeros instead of removing its file.
        const int fd = open(entry.path().c_str(), O_RDWR | O_CLOEXEC);
        const auto size = static_cast<off_t>(entry.file_size());
        if (fd < 0 || fallocate(fd, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0, size) != 0)
            abortWithError(entry.path());
        close(fd);
    }
    return changed;
}

void* Port::mapRecord(const char* name, size_t size) const
{
    return m_files->mapRecord(static_cast<size_t>(m_index), m_directory, name, size);
}

std::string Port::blobPath(const std::string& name) const
{
    return m_directory + "/" + encodeFileName(name) + BLOB_SUFFIX;
}

bool Port::readBlob(const std::string& name, std::vector<uint8_t>& content) const
{
    return readFile(blobPath(name), content);
}

void Port::writeBlob(const std::string& name, const void* content, size_t size) const
{
    createDirectory(m_directory);
    writeFile(blobPath(name), content, size);
}

bool Port::removeBlob(const std::string& name) const
{
    return unlink(blobPath(name).c_str()) == 0;
}

bool Port::renameBlob(const std::string& name, const std::string& newName) const
{
    return rename(blobPath(name).c_str(), blobPath(newName).c_str()) == 0;
}

size_t Port::readBlobAt(const std::string& name, size_t offset, void* to, size_t size) const
{
    const int fd = open(blobPath(name).c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0)
        return 0;
    const ssize_t bytesRead = pread(fd, to, size, static_cast<off_t>(offset));
    close(fd);
    return bytesRead < 0 ? 0 : static_cast<size_t>(bytesRead);
}

void Port::writeBlobAt(const std::string& name, size_t offset, const void* from, size_t size) const
{
    createDirectory(m_directory);
    const std::string path = blobPath(name);
    const int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
    if (fd < 0)
        abortWithError(path);
    fchmod(fd, 0666);  // the umask may have removed rights
    if (pwrite(fd, from, size, static_cast<off_t>(offset)) != static_cast<ssize_t>(size) || close(fd) != 0)
        abortWithError(path);
}

bool Port::readBlobSize(const std::string& name, size_t& size) const
{
    struct stat status {};
    if (stat(blobPath(name).c_str(), &status) != 0)
        return false;
    size = static_cast<size_t>(status.st_size);
    return true;
}

std::vector<std::string> Port::listBlobs(const std::string& prefix) const
{
    std::vector<std::string> names;
    std::error_code ignoredError;
    for (const auto& entry : std::filesystem::directory_iterator(m_directory, ignoredError)) {
        const std::filesystem::path& path = entry.path();
        if (path.extension() != BLOB_SUFFIX)
            continue;
        const std::string name = decodeFileName(path.stem());
        if (name.compare(0, prefix.size(), prefix) == 0)
            names.push_back(name);
    }
    std::sort(names.begin(), names.end());
    return names;
}

std::string Port::setting(const char* key, const char* fallback) const
{
    const StoreFiles& store = *m_files;
    std::vector<uint8_t> changed;
    // Most tests change no setting. Then the file does not need to be read.
    if (store.header().changedSettings && readFile(m_directory + "/" + CHANGED_SETTINGS_FILE, changed)) {
        size_t length;
        if (const char* value = findSetting(reinterpret_cast<char*>(changed.data()), changed.size(), key, length))
            return unescapeBytes(std::string(value, length));
    }
    return unescapeBytes(store.setting(store.header().portSettings[m_index], key, fallback));
}

uint64_t Port::getNumericSetting(const char* key, uint64_t fallback) const
{
    return parseNumberOr(setting(key), fallback);
}

void Port::changeSetting(const char* key, const std::string& value) const
{
    std::lock_guard guard(*this);
    std::vector<uint8_t> previous;
    readFile(m_directory + "/" + CHANGED_SETTINGS_FILE, previous);
    // findSetting() uses the first line that contains the key. So the new line must be before the older ones.
    std::string lines = std::string(key) + "=" + value + "\n";
    lines.append(previous.begin(), previous.end());
    createDirectory(m_directory);
    writeFile(m_directory + "/" + CHANGED_SETTINGS_FILE, lines.data(), lines.size());
    ++m_files->header().changedSettings;
}

}  // namespace sim
