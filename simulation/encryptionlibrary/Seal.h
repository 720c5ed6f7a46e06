// A simulated encryption-management library. It does not encrypt anything: it only stores adapters, LUNs, migrations,
// keys and settings in the memory of the process that has loaded it. A test can read and change this state:
//
//     seal::State& state = seal::stateOfInstalled();
//     state.failures["ShredELun"] = -7;  // RizSec_ShredELun() returns -7
//
// OLDER_LIBRARY is an older version of the library, which lacks some functions.
#pragma once

#include <dlfcn.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace seal {

inline constexpr char INSTALLED_LIBRARY[] = "/usr/local/lib/libsealClient.so";  // a symbolic link to BUILT_LIBRARY
inline constexpr char BUILT_LIBRARY[] = "libsimseal.so", OLDER_LIBRARY[] = "libsimsealold.so";

enum Migration : uint32_t { NONE, RUNNING, PAUSED, STOPPED };

struct Lun {
    std::string association = {};
    Migration migration = NONE;
    bool isShredded = false;
};

struct State {
    std::map<std::string, bool> adapters = {{"fc0", false}, {"fc1", true}};  // true if software encryption is enabled
    std::map<std::string, Lun> luns;
    std::vector<uint32_t> modes = {0x10210, 0x77777, 0x2010140};
    uint32_t mode = 0x10220;
    std::vector<std::string> clients = {"local", "kmip"};
    std::string client = "local", parameters, policy;
    bool isClientStarted = false;
    std::map<std::string, int32_t> keys;  // length of each key in bits

    std::map<std::string, int32_t> failures;  // results of functions that have to fail, by name without "RizSec_"
    int32_t extraCount = 0;                   // simulates a wrong count: added to the reported number of list entries
    bool fillsFields = false;                 // texts have no terminating zero, and names claim a much too large length
    int calls = 0;                            // number of calls of the library's functions
};

// Returns the state of the installed library, and loads the library if necessary.
inline State& stateOfInstalled()
{
    return *reinterpret_cast<State* (*)()>(dlsym(dlopen(INSTALLED_LIBRARY, RTLD_LAZY), "Seal_GetState"))();
}

}  // namespace seal
