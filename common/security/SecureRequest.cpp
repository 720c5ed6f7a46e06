// Adds the login to requests that this host sends, and checks the login in requests that it receives.
#include <pthread.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <string>

#include "common/Bytes.h"
#include "common/CtHeader.h"
#include "common/Log.h"
#include "common/security/SecureMgmt.h"
#include "common/security/Sha1.h"

struct CommandRange {
    uint16_t first, last;
};

// The numbers of requests that need a login, and that keep their GS4 header on the remote host. They are written as in
// rmapi/remote/requests, so that you can search for them.
static constexpr CommandRange commandsWithGs4Header[] = {
    {0x12D, 0x12D}, {0x31A, 0x31A}, {0x451, 0x451}, {0x456, 0x458}, {0x602, 0x602}, {0x604, 0x604}, {0x704, 0x705},
};

// The numbers of requests that need a login, and whose header the receiver first converts to the GS3 form.
static constexpr CommandRange commandsConvertedToGs3[] = {
    {0x111, 0x114}, {0x117, 0x11C}, {0x11E, 0x11E}, {0x122, 0x123}, {0x125, 0x126}, {0x12C, 0x12C}, {0x12E, 0x12E},
    {0x133, 0x133}, {0x136, 0x136}, {0x138, 0x138}, {0x149, 0x149}, {0x151, 0x151}, {0x163, 0x167}, {0x172, 0x174},
    {0x177, 0x177}, {0x187, 0x187}, {0x18A, 0x18B}, {0x1E2, 0x1E2}, {0x1E6, 0x1E6}, {0x1EA, 0x1EA}, {0x1F1, 0x1F3},
    {0x1F5, 0x1F5}, {0x1F7, 0x1F7}, {0x1F9, 0x1FA}, {0x1FF, 0x1FF}, {0x315, 0x319}, {0x31F, 0x320}, {0x324, 0x325},
    {0x329, 0x32B}, {0x32E, 0x32E}, {0x330, 0x334}, {0x336, 0x337}, {0x339, 0x33A}, {0x402, 0x402}, {0x404, 0x404},
    {0x406, 0x406}, {0x408, 0x408}, {0x40A, 0x40A}, {0x40E, 0x40E}, {0x410, 0x410}, {0x414, 0x414}, {0x416, 0x416},
    {0x431, 0x431}, {0x45A, 0x45C}, {0x707, 0x707}, {0x760, 0x760}, {0x770, 0x770},
};

// Returns whether a request needs a login, because it changes something ("active"). With ACTIVE_WITH_GS4_HEADER, only
// requests count that agents process with the GS4 header. "Gs" stands for the Generic Services of Fibre Channel.
bool isActiveGsCommand(uint16_t command, int mode)
{
    auto containsCommand = [&](const CommandRange& range) { return range.first <= command && command <= range.last; };
    return std::ranges::any_of(commandsWithGs4Header, containsCommand) ||
           (mode != ACTIVE_WITH_GS4_HEADER && std::ranges::any_of(commandsConvertedToGs3, containsCommand));
}

// Reverses the bytes in each 32-bit word of the digest, the user and the password. Sending the header reverses them
// again (see CtHeader.h).
static void reverseBytesOfDigestAndLogin(CtGs4Header& header)
{
    auto reverse = [](void* field, size_t size) {
        for (uint8_t* word = static_cast<uint8_t*>(field); size; word += 4, size -= 4)
            storeBe(word, loadLe<uint32_t>(word));
    };
    reverse(header.digest, sizeof header.digest);
    reverse(header.user, sizeof header.user);
    reverse(header.password, sizeof header.password);
}

static RM_STATUS computeDigest(const CtGs4Header& header, const uint8_t requestKey[4], uint8_t digest[20])
{
    std::string credentials = std::string(header.user) + header.password;
    const RM_STATUS status =
        generateAntiReplayHash(credentials.c_str(), uint32_t(credentials.size()), requestKey, digest);
    explicit_bzero(credentials.data(), credentials.size());
    return status;
}

static RM_STATUS convertGs3ToGs4(uint8_t** request, uint32_t* size)
{
    if (*size < CT_GS3_HEADER_SIZE) {
        trace(TRACE_SECURITY, "\nSM_FormatSecurityClient: ERROR: command size less than required.size=%08x", *size);
        return RM_STATUS_ERROR_CT_CONVERSION;
    }
    CtPreamble preamble;
    memcpy(&preamble, *request, sizeof preamble);
    if (preamble.options & CT_OPTION_SECURITY) {
        trace(TRACE_SECURITY, "\nSM_FormatSecurityClient: ERROR: vendor specific preamble present on gs3.");
        return RM_STATUS_ERROR_CT_CONVERSION;
    }
    const size_t payloadSize = *size - CT_GS3_HEADER_SIZE;
    uint8_t* newRequest = static_cast<uint8_t*>(malloc(CT_GS4_HEADER_SIZE + payloadSize));
    if (!newRequest) {
        trace(TRACE_SECURITY, "\nSM_FormatSecurityClient: ERROR: malloc failed.");
        return RM_STATUS_ERROR;
    }
    const CtGs4Header header{.preamble = {.revision = CT_REVISION_GS4,
                                          .options = CT_OPTION_VENDOR_HEADER | CT_OPTION_SECURITY,
                                          .gsSubtype = CT_SUBTYPE_MANAGEMENT,
                                          .gsType = CT_TYPE_MANAGEMENT,
                                          .maximumSize = CT_MAXIMUM_SIZE,
                                          .command = preamble.command}};
    memcpy(newRequest, &header, sizeof header);
    memcpy(newRequest + CT_GS4_HEADER_SIZE, *request + CT_GS3_HEADER_SIZE, payloadSize);
    // The caller must free both the old and the new request.
    *request = newRequest;
    *size += CT_GS4_HEADER_SIZE - CT_GS3_HEADER_SIZE;
    return RM_STATUS_OK;
}

static void convertGs4ToGs3(uint8_t* request, uint32_t* size)
{
    request[offsetof(CtPreamble, revision)] = CT_REVISION_GS3;
    request[offsetof(CtPreamble, options)] = CT_OPTION_VENDOR_HEADER;
    memmove(request + CT_GS3_HEADER_SIZE, request + CT_GS4_HEADER_SIZE, *size - CT_GS4_HEADER_SIZE);
    *size -= CT_GS4_HEADER_SIZE - CT_GS3_HEADER_SIZE;
}

// Adds the user and the password of the last login to a request that this host will send.
RM_STATUS SM_FormatSecurityClient(uint8_t** request, uint32_t* size, const uint8_t requestKey[4])
{
    // If a request is too short, convertGs3ToGs4() only logs this and returns the error.
    const bool isTooShort = *size < CT_GS3_HEADER_SIZE;
    if (isTooShort || (*request)[offsetof(CtPreamble, revision)] == CT_REVISION_GS3) {
        if (RM_STATUS status = convertGs3ToGs4(request, size)) {
            trace(TRACE_SECURITY, "\nSM_FormatSecurityClient: ERROR: back from gs3 conversion to gs4.status=%x",
                  status);
            return status;
        }
    }
    if (*size < CT_GS4_HEADER_SIZE || !((*request)[offsetof(CtPreamble, options)] & CT_OPTION_SECURITY))
        return RM_STATUS_ERROR_CT_CONVERSION;  // the header has no fields for the login

    CtGs4Header header;
    memcpy(&header, *request, sizeof header);
    memcpy(header.requestKey, requestKey, sizeof header.requestKey);
    header.credentialsPresent = 1;
    copyStoredLoginCredentials(header.user, header.password);
    // The digest is computed from the login in clear text, so this must happen before the encryption.
    if (RM_STATUS status = computeDigest(header, requestKey, header.digest)) {
        trace(TRACE_SECURITY, "\nSM_FormatSecurityClient: ERROR: back from generateAntiReplayHash.status=%x", status);
        return status;
    }
    if (RM_STATUS status = encryptCredentials(CIPHER_ENCRYPT, header.user, header.password)) {
        trace(TRACE_SECURITY, "\nSM_FormatSecurityClient: Failure to encrypt credentials.\nstatus=%x", status);
        return status;
    }
    // The sender will reverse the bytes of each word in the header. So reverse these byte strings now, and they arrive
    // unchanged.
    reverseBytesOfDigestAndLogin(header);
    memcpy(*request, &header, sizeof header);
    return RM_STATUS_OK;
}

using RequestKey = std::array<uint8_t, 4>;
static constexpr RequestKey NO_REQUEST_KEY{};

static std::mutex requestKeyLock;
static RequestKey gCurrentRequestKey;  // the key that was created last, or NO_REQUEST_KEY after a request has used it

// A thread can hold requestKeyLock while it reads a file. So fork() does not wait for this lock, and the child gets a
// new one.
static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] { new (&requestKeyLock) std::mutex; });

RM_STATUS SM_GetSecureRequestKey(int mode, uint8_t key[4])
{
    constexpr int CURRENT_KEY = 1;  // all other modes create a new key

    if (!getSecureEnabled())
        return RM_STATUS_ERROR_SECURE_MODE_OFF;
    std::lock_guard guard(requestKeyLock);
    if (mode != CURRENT_KEY) {
        RequestKey newKey = NO_REQUEST_KEY;
        while (newKey == NO_REQUEST_KEY)  // the random bytes could have this value, which is not a valid key
            if (!fillWithRandomBytes(newKey.data(), newKey.size()))
                return RM_STATUS_ERROR;
        gCurrentRequestKey = newKey;
    }
    memcpy(key, gCurrentRequestKey.data(), gCurrentRequestKey.size());
    return RM_STATUS_OK;
}

// Compares the digests, and makes the request key invalid if they are equal. Do not log the expected digest, because
// anybody who knows it could forge a request.
static RM_STATUS verifyAntiReplayHash(const CtGs4Header& header, const uint8_t expectedDigest[20])
{
    if (gCurrentRequestKey == NO_REQUEST_KEY || memcmp(header.digest, expectedDigest, sizeof header.digest) != 0) {
        trace(TRACE_SECURITY, "\nSM_EnforceSecurityServer: ERROR: anti replay digest mismatch.\n");
        return RM_STATUS_ERROR_REPLAY_DIGEST;
    }
    trace(TRACE_SECURITY, "\nSM_EnforceSecurityServer: anti replay digest match.\n");
    gCurrentRequestKey = NO_REQUEST_KEY;
    return RM_STATUS_OK;
}

// Checks that the digest belongs to this login and to the current request key. If it does, the key becomes invalid, so
// that no other request can use it.
static RM_STATUS checkDigestAndInvalidateRequestKey(const CtGs4Header& header)
{
    std::lock_guard guard(requestKeyLock);
    uint8_t expectedDigest[sizeof header.digest];
    if (RM_STATUS status = computeDigest(header, gCurrentRequestKey.data(), expectedDigest)) {
        trace(TRACE_SECURITY, "\nSM_EnforceSecurityServer: ERROR: Failure to hash anti-replay data.\nstatus=%08x",
              status);
        return status;
    }
    return verifyAntiReplayHash(header, expectedDigest);
}

// Restores the byte order of the digest and of the login, and decrypts the login.
static RM_STATUS decryptLoginInHeader(CtGs4Header& header)
{
    reverseBytesOfDigestAndLogin(header);
    // Despite its name, encryptCredentials() decrypts with this direction.
    if (RM_STATUS status = encryptCredentials(CIPHER_DECRYPT, header.user, header.password)) {
        trace(TRACE_SECURITY, "\nSM_EnforceSecurityServer: ERROR: Failure to decrypt credentials.\nstatus=%08x",
              status);
        return status;
    }
    const bool areTextsTerminated =
        memchr(header.user, 0, sizeof header.user) && memchr(header.password, 0, sizeof header.password);
    return areTextsTerminated ? RM_STATUS_OK : RM_STATUS_ERROR_CREDENTIALS;
}

static RM_STATUS checkAdministratorLogin(const CtGs4Header& header)
{
    uint32_t group = 0;
    if (RM_STATUS status = SM_AuthenticateUser(header.user, header.password, &group)) {
        trace(TRACE_SECURITY, "\nSM_EnforceSecurityServer: Failed authentication.\nstatus=%08x", status);
        return status;
    }
    if (group != GROUP_LOCAL_ADMIN && group != GROUP_ADMIN) {
        trace(TRACE_SECURITY, "\nSM_EnforceSecurityServer: User Group insufficient privilege.\ngroup # = %d",
              int(group));
        return RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS;
    }
    trace(TRACE_SECURITY, "\nSM_EnforceSecurityServer: SUCCESS authentication.\n");
    return RM_STATUS_OK;
}

// Checks whether a request that this host has received may be processed. A request with a login has a GS4 header, and a
// request without a login has a GS3 header (see CtHeader.h).
RM_STATUS SM_EnforceSecurityServer(uint8_t* request, uint32_t* size)
{
    if (!getSecureEnabled())
        return RM_STATUS_OK;
    if (*size < offsetof(CtPreamble, vendorUnique))
        return RM_STATUS_ERROR_CT_FORMAT;
    const uint16_t command = loadLe<uint16_t>(request + offsetof(CtPreamble, command));
    // Requests that change nothing need no login.
    if (!isActiveGsCommand(command, ACTIVE_ALL))
        return RM_STATUS_OK;
    if (request[offsetof(CtPreamble, revision)] != CT_REVISION_GS4) {
        trace(TRACE_SECURITY, "\nSM_EnforceSecurityServer: Failed authentication; active GS3 command.\n");
        return RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS;
    }
    if (*size < CT_GS4_HEADER_SIZE) {
        trace(TRACE_SECURITY, "\nSM_EnforceSecurityServer: error back from converting GS4 back to GS3.\nstatus # = %x",
              RM_STATUS_ERROR_CT_FORMAT);
        return RM_STATUS_ERROR_CT_FORMAT;
    }

    CtGs4Header header;
    memcpy(&header, request, sizeof header);
    if (!header.credentialsPresent) {
        trace(TRACE_SECURITY, "\nSM_EnforceSecurityServer: Failed authentication; unsecure GS4 command.\n");
        return RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS;
    }
    if (!(header.preamble.options & CT_OPTION_SECURITY)) {
        trace(TRACE_SECURITY, "\nSM_EnforceSecurityServer: ERROR: vendor specific preamble not present on gs4.\n");
        return RM_STATUS_ERROR_CT_FORMAT;
    }
    RM_STATUS status = decryptLoginInHeader(header);
    if (status == RM_STATUS_OK)
        status = checkDigestAndInvalidateRequestKey(header);
    if (status == RM_STATUS_OK)
        status = checkAdministratorLogin(header);
    if (status != RM_STATUS_OK)
        return status;

    // Agents process some requests with the GS4 header, which then contains the decrypted login. All other requests are
    // converted to the form without a login.
    if (isActiveGsCommand(command, ACTIVE_WITH_GS4_HEADER))
        memcpy(request, &header, sizeof header);
    else
        convertGs4ToGs3(request, size);
    return RM_STATUS_OK;
}
