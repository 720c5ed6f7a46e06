// What the encryption library of this host tells. Documents show its id alone, though all of it is gathered.
#pragma once

#include "rmapi/reports/subjects/Identity.h"

namespace report {

inline constexpr Field ENCRYPTION[] = {
    {"KeyMgrClientName"}, {"CryptoParameters"}, {"ELun ID"}, {"AdapterID"}, {"PortNumber"}, {"OsPath"},
};
inline constexpr View KeyMgrClientHeader = {{ENCRYPTION, "KeyMgrClientName"}};
inline constexpr View CipherHeader = {{ENCRYPTION, "CryptoParameters"}};
inline constexpr View ELunHeader = {{ENCRYPTION, "ELun ID"}};
inline constexpr View EAdapterInformation = {{ENCRYPTION, "AdapterID", "OsPath"}};

struct _DRV_TVXSEC_CYPHER_TYPE {
    int8_t flags, algorithm, mode, keyStrength;
};

// Both give the length of the text.
size_t decode_cipher(const _DRV_TVXSEC_CYPHER_TYPE& cipher, std::string& text);
size_t gen_string(int major, int minor, std::string& text);

// Has the library write HOST_keymgr.txt and HOST_policy.txt into the working directory, too.
void GetHostEncryptionData(_HOSTINFO& host);

}  // namespace report
