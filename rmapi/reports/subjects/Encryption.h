// Reads data from the encryption library of the local host. Reports show only the text with which the library describes
// itself, in the field HostId. At present, no section shows the fields below.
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

// These functions format a cipher or a version as text. They return the length of the text.
size_t decode_cipher(const _DRV_TVXSEC_CYPHER_TYPE& cipher, std::string& text);
size_t gen_string(int major, int minor, std::string& text);

// Stores all data of the encryption library in the host. The library also writes two files to the working directory:
// HOST_keymgr.txt and HOST_policy.txt.
void GetHostEncryptionData(_HOSTINFO& host);

}  // namespace report
