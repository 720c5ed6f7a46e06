// The store contains the adapters of a simulated host. All processes of the host share the store, and the store remains
// when these processes end. It is the folder STORE_DIR, in the memory of the host:
//
//     ports              the state of all ports (struct PortState)
//     0/ 1/ 2/ ...       a folder for each port, with its records and blobs
//     NAME.record        records of the whole host
//
// Each part of the simulation has its own records, which have a fixed size and contain zeros at first:
//
//     struct OasState { uint32_t enabled; uint32_t count; OasEntry entries[64]; };
//     OasState& state = port.record<OasState>("oas");
//
// Blobs contain data without a fixed size, for example the regions of the flash. port.setting("oas.supported") returns
// the value of the key "oas.supported" in the scenario.
//
// Lock a port while you read or change it. The driver library and the HBA API do this for each call, but tests have to
// lock the port themselves.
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

struct StoreFiles;  // the parts of the store that a process has mapped into its memory

class Port {
public:
    int index() const { return m_index; }  // position of the port in the scenario
    PortState& state() const { return *m_state; }
    PortState* operator->() const { return m_state; }

    // Returns the record of this port that has this name. If there is none, creates a record that contains zeros.
    template <typename T>
    T& record(const char* name) const
    {
        static_assert(std::is_trivially_copyable_v<T>);
        return *static_cast<T*>(mapRecord(name, sizeof(T)));
    }

    // Blobs contain data without a fixed size. readBlob() returns false if the blob does not exist, and true if it is
    // empty.
    bool readBlob(const std::string& name, std::vector<uint8_t>& content) const;
    void writeBlob(const std::string& name, const void* content, size_t size) const;
    bool removeBlob(const std::string& name) const;
    bool renameBlob(const std::string& name, const std::string& newName) const;
    // readBlobAt() returns the number of bytes that it has read. writeBlobAt() makes the blob longer if necessary. A
    // killed process may have written only some of the bytes.
    size_t readBlobAt(const std::string& name, size_t offset, void* to, size_t size) const;
    void writeBlobAt(const std::string& name, size_t offset, const void* from, size_t size) const;
    bool readBlobSize(const std::string& name, size_t& size) const;
    std::vector<std::string> listBlobs(const std::string& prefix) const;  // sorted by name

    // Returns the value of a key in the scenario, or the fallback if the scenario does not contain the key.
    std::string setting(const char* key, const char* fallback = "") const;
    // Like setting(), for a decimal number, or a hexadecimal number that begins with "0x".
    uint64_t getNumericSetting(const char* key, uint64_t fallback = 0) const;
    void changeSetting(const char* key, const std::string& value) const;

    // Lock a port with std::lock_guard, which calls these functions.
    void lock() const;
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
    // Returns the store of this host. Returns null if the host has no simulated adapters.
    static Store* get();

    // Creates the store from a scenario file. Returns false and an error message if this fails.
    static bool create(const std::string& scenarioFile, std::string& error);

    int portCount() const;
    Port& port(int index);
    // These functions return null if there is no such port.
    Port* findPortByBoard(int board);
    Port* findPortByHbaIndex(int hbaIndex);
    Port* findPortByWwpn(const uint8_t wwpn[8]);

    // Resets all ports to the state in the scenario, including their records, blobs and settings. Pointers and
    // references stay valid. Listeners receive Change::Created for each port that was not in this state.
    void restoreInitialState();

    // Returns a record of the whole host, which restoreInitialState() does not change. The lock of the store guards
    // these records. Hold it only for a moment, and do not lock a port in the meantime.
    template <typename T>
    T& record(const char* name) const
    {
        static_assert(std::is_trivially_copyable_v<T>);
        return *static_cast<T*>(mapRecord(name, sizeof(T)));
    }
    // Lock the store with std::lock_guard, which calls these functions.
    void lock() const;
    void unlock() const;

    // Returns a value from the [host] section of the scenario, or the fallback if this section does not contain the
    // key.
    std::string setting(const char* key, const char* fallback = "") const;
    uint64_t getNumericSetting(const char* key, uint64_t fallback = 0) const;

private:
    explicit Store(StoreFiles* files) : m_files(files) {}
    void* mapRecord(const char* name, size_t size) const;

    StoreFiles* m_files;
};

}  // namespace sim
