// The encryption-management library of a simulated host. It keeps adapters, LUNs, migrations, keys and settings for the
// process that has loaded it, and encrypts nothing. A test reads and changes all of that:
//
//     seal::State& state = seal::stateOfInstalled();
//     state.failures["ShredELun"] = -7;
//
// A second build, OLDER, lacks some entry points.
#pragma once

#include <dlfcn.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace seal {

inline constexpr char INSTALLED_LIBRARY[] = "/usr/local/lib/libsealClient.so";  // a link to the first of these
inline constexpr char BUILT_LIBRARY[] = "libsimseal.so", OLDER_LIBRARY[] = "libsimsealold.so";

enum Migration : uint32_t { NONE, RUNNING, PAUSED, STOPPED };

struct Lun {
    std::string association = {};
    Migration migration = NONE;
    bool isShredded = false;
};

struct State {
    std::map<std::string, bool> adapters = {{"fc0", false}, {"fc1", true}};  // and whether software encrypts
    std::map<std::string, Lun> luns;
    std::vector<uint32_t> modes = {0x10210, 0x77777, 0x2010140};
    uint32_t mode = 0x10220;
    std::vector<std::string> clients = {"local", "kmip"};
    std::string client = "local", parameters, policy;
    bool isClientStarted = false;
    std::map<std::string, int32_t> keys;  // and their bits

    std::map<std::string, int32_t> failures;  // by entry point, without its prefix
    int32_t extraCount = 0;                      // is added to the counts of lists that fit
    bool fillsFields = false;                 // texts fill their fields, and their lengths claim far more
    int calls = 0;
};

inline State& stateOfInstalled()
{
    return *reinterpret_cast<State* (*)()>(dlsym(dlopen(INSTALLED_LIBRARY, RTLD_LAZY), "Seal_GetState"))();
}

}  // namespace seal
