// A simulated library for the management of encrypted LUNs. It does not encrypt anything. A test can read and change
// its state:
//
//     seal::State& state = seal::getEncryptionSimulationState();
//     state.failures["ShredELun"] = -7;  // RizSec_ShredELun() returns -7
#pragma once

#include <dlfcn.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace seal {

inline constexpr char INSTALLED_LIBRARY[] = "/usr/local/lib/libsealClient.so";  // a symbolic link to BUILT_LIBRARY
inline constexpr char BUILT_LIBRARY[] = "libsimseal.so";
inline constexpr char OLDER_LIBRARY[] = "libsimsealold.so";  // an older version, without some functions

enum Migration : uint32_t { NONE, RUNNING, PAUSED, STOPPED };

struct Lun {
    std::string association = {};
    Migration migration = NONE;
    bool isShredded = false;
};

struct State {
    // The value is true if software encryption is enabled for this adapter.
    std::map<std::string, bool> adapters = {{"fc0", false}, {"fc1", true}};
    std::map<std::string, Lun> luns;
    std::vector<uint32_t> modes = {0x10210, 0x77777, 0x2010140};
    uint32_t mode = 0x10220;
    std::vector<std::string> clients = {"local", "kmip"};
    std::string client = "local", parameters, policy;
    bool isClientStarted = false;
    std::map<std::string, int32_t> keys;  // the value is the length of the key in bits

    // Functions that must fail, and the results that they return. The key is the name of the function without
    // "RizSec_".
    std::map<std::string, int32_t> failures;
    // A test can change these two members to simulate a faulty library.
    int32_t extraCount = 0;  // number of entries that a list reports, but does not contain
    bool returnsDamagedTexts =
        false;      // if true, texts have no terminating zero, and the length of each name is much too large
    int calls = 0;  // number of all calls to functions of the library
};

// Returns the state of the installed library. Loads the library if the process has not yet loaded it.
inline State& getEncryptionSimulationState()
{
    using GetState = State* (*)();
    void* const library = dlopen(INSTALLED_LIBRARY, RTLD_LAZY);
    const auto getState = reinterpret_cast<GetState>(dlsym(library, "Seal_GetSimulationState"));
    return *getState();
}

}  // namespace seal
