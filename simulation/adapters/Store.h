// The adapters of a simulated host: one store that all its processes share and that outlives each of them.
//
// The host's directory holds it (STORE_DIR, memory of the host's own):
//
//   ports              the fixed part of every port, mapped by all processes (struct PortState)
//   0/ 1/ 2/ ...       one directory per port: a file for each record and blob of a subject
//   NAME.record        records of the host as a whole
//
// A subject (mailbox names, OAS, virtual ports, ...) keeps its lasting state in a record of its own:
//
//     struct OasState { uint32_t enabled; uint32_t count; OasEntry entries[64]; };
//     OasState& state = port.record<OasState>("oas");      // shared, zero at first, kept until the host ends
//
// and what has no fixed size (configuration regions, objects, flash) in blobs. Adding a subject touches no other
// file. What a scenario says of a port beyond the fields below is read by its key: port.setting("oas.supported").
//
// Whoever reads or changes a port holds its lock: the driver library and the HBA API take it around each call, a
// test takes it for itself. The lock survives the death of its holder.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <type_traits>
#include <vector>

#include "simulation/adapters/PortState.h"

namespace sim {

inline constexpr char STORE_DIR[] = "/run/adapters";
inline constexpr int MAX_PORTS = 300;

struct StoreFiles;  // what a process has mapped of the store

class Port {
public:
    int index() const { return m_index; }  // position in the scenario
    PortState& state() const { return *m_state; }
    PortState* operator->() const { return m_state; }

    // A subject's lasting record; zero when it is used for the first time.
    template <typename T>
    T& record(const char* name) const
    {
        static_assert(std::is_trivially_copyable_v<T>);
        return *static_cast<T*>(mapRecord(name, sizeof(T)));
    }

    // Contents without a fixed size. Reading one that is not there gives false, an empty one gives true.
    bool readBlob(const std::string& name, std::vector<uint8_t>& content) const;
    void writeBlob(const std::string& name, const void* content, size_t size) const;
    bool removeBlob(const std::string& name) const;
    bool renameBlob(const std::string& name, const std::string& newName) const;
    // Pieces of large ones. Reading gives how many bytes there were from the offset on, writing extends the blob; a
    // killed writer leaves what it had written.
    size_t readBlobAt(const std::string& name, size_t offset, void* to, size_t size) const;
    void writeBlobAt(const std::string& name, size_t offset, const void* from, size_t size) const;
    bool readBlobSize(const std::string& name, size_t& size) const;
    std::vector<std::string> listBlobs(const std::string& prefix) const;  // their names, sorted

    // The scenario's value of a key, or the fallback.
    std::string setting(const char* key, const char* fallback = "") const;
    uint64_t settingNumber(const char* key, uint64_t fallback = 0) const;  // decimal or 0x
    void changeSetting(const char* key, const std::string& value) const;

    void lock() const;  // for std::lock_guard
    void unlock() const;

private:
    friend class Store;
    void* mapRecord(const char* name, size_t size) const;
    bool reset(const PortState& first) const;
    std::string blobPath(const std::string& name) const;

    int m_index = -1;
    PortState* m_state = nullptr;
    StoreFiles* m_files = nullptr;
    std::string m_directory;
};

class Store {
public:
    // The store of this host, opened at the first call; null on a host without one.
    static Store* get();

    // Makes the store from a scenario (see simulation/scenarios). False with a message in error.
    static bool create(const std::string& scenarioFile, std::string& error);

    int portCount() const;
    Port& port(int index);
    // The port of a driver-library board number, of an HBA API adapter, of a name; null when there is none.
    Port* findPortByBoard(int board);
    Port* findPortByHbaIndex(int hbaIndex);
    Port* findPortByWwpn(const uint8_t wwpn[8]);

    // Puts every port back to what the scenario said: state, records, blobs and settings. Pointers and references stay
    // valid. Listeners are told Change::Created for the ports that had changed.
    void reset();

    // A lasting record of the host as a whole, guarded by the store's lock, which is taken after a port's lock, never
    // before it, and held for a moment only. A reset leaves these alone.
    template <typename T>
    T& record(const char* name) const
    {
        static_assert(std::is_trivially_copyable_v<T>);
        return *static_cast<T*>(mapRecord(name, sizeof(T)));
    }
    void lock() const;  // for std::lock_guard
    void unlock() const;

    // What the scenario says of the host as a whole ([host] section).
    std::string setting(const char* key, const char* fallback = "") const;
    uint64_t settingNumber(const char* key, uint64_t fallback = 0) const;

private:
    explicit Store(StoreFiles* files) : m_files(files) {}
    void* mapRecord(const char* name, size_t size) const;

    StoreFiles* m_files;
};

}  // namespace sim
