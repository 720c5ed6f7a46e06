// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <numeric>
#include <thread>

#include "common/Bytes.h"
#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "common/security/tests/TestCiphers.h"
#include "simulation/testing/Memory.h"
#include "simulation/testing/TestAccounts.h"

// The numbers by which agents recognize the requests that these tests send
static constexpr uint16_t SET_DRIVER_PARAMETER = 0x0117;
static constexpr uint16_t SET_ADAPTER_ATTRIBUTE = 0x0457;  // agents keep the GS4 header of this request
static constexpr uint16_t READ_COMMAND = 0x0116;           // needs no login

// Modes of SM_GetSecureRequestKey()
static constexpr int CURRENT_KEY = 1;
static constexpr int NEW_KEY = 2;

// A request consists of a header and its payload. The GS4 header also contains a login.
static constexpr size_t GS3_HEADER_SIZE = 104;
static constexpr size_t GS4_HEADER_SIZE = 240;

// A header begins with three 32-bit words. These are their values in host byte order.
// The first word says which kind of header it is.
static constexpr uint32_t GS3_HEADER = 0x02000000, GS4_HEADER = 0x03000000;
// The second word is the type of the request. In a GS4 header, the security option is added to it.
static constexpr uint32_t MANAGEMENT_REQUEST = 0x0A102000, SECURITY_OPTION = 0x0400;
// The third word contains this size in its lower half, and the number of the request in its upper half.
static constexpr uint32_t MAXIMUM_REPLY_SIZE = 0x4000;
// The offsets of these three words in a header
static constexpr size_t FIRST_WORD = 0, SECOND_WORD = 4, THIRD_WORD = 8;

// The offsets of fields in a GS4 header that is in network byte order
static constexpr size_t REVISION = 0, OPTIONS = 6, DIGEST = 40, USER = 120, PASSWORD = 152, REQUEST_KEY = 216,
                        LOGIN_FLAG = 223;  // whether the header contains a login
static constexpr size_t KEY_SIZE = 4, DIGEST_SIZE = 20;
static constexpr uint8_t REVISION_OF_GS3 = 2, REVISION_OF_GS4 = 3;
static constexpr uint8_t OPTIONS_WITHOUT_SECURITY = 0x20;

static ByteString getPart(const ByteString& bytes, size_t from, size_t size)
{
    return {bytes.begin() + from, bytes.begin() + from + size};
}

static ByteString getEnd(const ByteString& bytes, size_t from)
{
    return {bytes.begin() + from, bytes.end()};
}

static std::string readText(const ByteString& field)
{
    return reinterpret_cast<const char*>(field.data());  // ends at the first NUL
}

// Converts the 32-bit words of a header between host byte order and network byte order.
static void convertByteOrder(ByteString& request, size_t headerSize)
{
    for (size_t i = 0; i + 4 <= std::min(headerSize, request.size()); i += 4)
        std::reverse(&request[i], &request[i] + 4);
}

// This size is not a multiple of 4, to detect if the library treats the payload like the header, which consists of
// 4-byte words.
static constexpr size_t PAYLOAD_SIZE = 69;

// Creates a request with a GS3 header in host byte order. The payload contains numbered bytes.
static ByteString createPlainRequest(uint16_t command, size_t size = GS3_HEADER_SIZE + PAYLOAD_SIZE)
{
    ByteString request(size);
    std::iota(request.begin(), request.end(), uint8_t(0));
    std::fill_n(request.begin(), std::min(size, GS3_HEADER_SIZE), 0);
    storeLe(&request[FIRST_WORD], GS3_HEADER);
    storeLe(&request[SECOND_WORD], MANAGEMENT_REQUEST);
    storeLe(&request[THIRD_WORD], uint32_t(command) << 16 | MAXIMUM_REPLY_SIZE);
    return request;
}

// Adds the login to a request in host byte order. After this call, the request has a GS4 header.
static RM_STATUS addLogin(ByteString& request, const ByteString& requestKey)
{
    uint8_t* data = request.data();
    uint32_t size = uint32_t(request.size());
    const RM_STATUS status = SM_FormatSecurityClient(&data, &size, requestKey.data());
    // A GS3 header has no fields for the login. So SM_FormatSecurityClient() allocates a longer request with a GS4
    // header, and changes `data` and `size`.
    if (data != request.data()) {
        request.assign(data, data + size);
        free(data);
    }
    return status;
}

// Creates a request with a login, in network byte order.
static ByteString createSecuredRequest(uint16_t command, const ByteString& requestKey)
{
    ByteString request = createPlainRequest(command);
    EXPECT_EQ(addLogin(request, requestKey), RM_STATUS_OK);
    convertByteOrder(request, GS4_HEADER_SIZE);
    return request;
}

struct Reply {
    RM_STATUS status = 999;  // if the agent has not replied
    ByteString data;
};

// Stands in for the management agent of a remote host, which creates request keys and checks logins. It runs in another
// process, so that it does not share its data with the test.
class Agent {
public:
    Agent()
    {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends), 0);
        m_process = fork();
        if (m_process == 0) {
            close(ends[0]);
            serve(ends[1]);
            _exit(0);
        }
        close(ends[1]);
        m_socket = ends[0];
    }
    ~Agent()
    {
        close(m_socket);
        waitpid(m_process, nullptr, 0);
    }

    // Returns the status, and the new key if the agent has created one.
    Reply tryToCreateKey() { return sendMessage(CREATE_KEY, {}); }
    ByteString createKey() { return tryToCreateKey().data; }
    // Returns the status and the request after the check. Its header is in host byte order.
    Reply check(const ByteString& request) { return sendMessage(CHECK_REQUEST, request); }

private:
    static constexpr char CREATE_KEY = 'k', CHECK_REQUEST = 'r';

    Reply sendMessage(char type, ByteString data)
    {
        data.insert(data.begin(), uint8_t(type));
        EXPECT_EQ(send(m_socket, data.data(), data.size(), 0), ssize_t(data.size()));
        data = receive(m_socket);
        if (data.size() < sizeof(RM_STATUS))
            return {};
        return {loadLe<RM_STATUS>(data.data()), {data.begin() + sizeof(RM_STATUS), data.end()}};
    }

    static ByteString receive(int socket)
    {
        ByteString message(4096);
        const ssize_t size = recv(socket, message.data(), message.size(), 0);
        return {message.begin(), message.begin() + std::max<ssize_t>(size, 0)};
    }

    static void serve(int socket)
    {
        SM_Init();
        for (;;) {
            const ByteString message = receive(socket);
            if (message.empty())  // the test has closed the connection
                return;
            ByteString data(message.begin() + 1, message.end());
            RM_STATUS status;
            if (message[0] == CREATE_KEY) {
                data.resize(KEY_SIZE);
                status = SM_GetSecureRequestKey(NEW_KEY, data.data());
            } else {
                const bool isGs4 = !data.empty() && data[REVISION] == REVISION_OF_GS4;
                convertByteOrder(data, isGs4 ? GS4_HEADER_SIZE : GS3_HEADER_SIZE);
                uint32_t size = uint32_t(data.size());
                status = SM_EnforceSecurityServer(data.data(), &size);
                data.resize(size);
            }
            data.insert(data.begin(), sizeof status, 0);
            storeLe(data.data(), status);
            send(socket, data.data(), data.size(), 0);
        }
    }

    pid_t m_process;
    int m_socket;
};

class SecureRequest : public testing::Test {
protected:
    void SetUp() override
    {
        addAccount("admin", "-G vtmadmin", "s3cret");
        addAccount("localadmin", "-G vtmlocaladmin", "s3cret");
        addAccount("guest", "-G vtmuser", "s3cret");
        replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled");
        login("admin", "s3cret");
    }
    void TearDown() override { replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"); }

    static void login(const char* user, const char* password)
    {
        uint32_t group;
        EXPECT_EQ(SM_AuthenticateUser(user, password, &group), RM_STATUS_OK);
    }
};

TEST_F(SecureRequest, HasTheFormatThatRemoteHostsExpect)
{
    // Create a request with a login, which has a GS4 header, and the same request without a login, which has a GS3
    // header.
    const ByteString key = {0xA1, 0xB2, 0xC3, 0xD4};
    const ByteString request = createSecuredRequest(SET_DRIVER_PARAMETER, key);
    const ByteString plain = createPlainRequest(SET_DRIVER_PARAMETER);

    // The header begins with three words:
    // - the revision, which is 3 for GS4
    // - the type of the request (0x0A), its subtype (0x10), and two options: a vendor-specific header (0x20) with a
    //   login (0x04)
    // - the number of the request (0x0117), and the maximum size of the reply (0x4000)
    const ByteString revision = {3, 0, 0, 0};
    const ByteString typeAndOptions = {0x0A, 0x10, 0x20 | 0x04, 0};
    const ByteString numberAndSize = {1, 0x17, 0x40, 0};
    EXPECT_EQ(getPart(request, 0, 4), revision);
    EXPECT_EQ(getPart(request, 4, 4), typeAndOptions);
    EXPECT_EQ(getPart(request, 8, 4), numberAndSize);

    // The digest is followed by the encrypted login, and by the request key with its bytes in reverse order.
    const SecretKey cipherKey = readSecretKey(CREDENTIALS_CIPHER_KEY);
    const ByteString reversedKey = {0xD4, 0xC3, 0xB2, 0xA1};
    EXPECT_EQ(getPart(request, DIGEST, DIGEST_SIZE), computeAntiReplayDigest("admins3cret", key));
    EXPECT_EQ(readText(decryptWithOpenSsl(cipherKey, getPart(request, USER, USER_FIELD_SIZE))), "admin");
    EXPECT_EQ(readText(decryptWithOpenSsl(cipherKey, getPart(request, PASSWORD, PASSWORD_FIELD_SIZE))), "s3cret");
    EXPECT_EQ(getPart(request, REQUEST_KEY, KEY_SIZE), reversedKey);
    EXPECT_EQ(request[LOGIN_FLAG], 1);

    // All other bytes of the header are 0.
    constexpr size_t END_OF_FIRST_WORDS = 12;
    const struct {
        size_t begin, end;
    } unusedParts[] = {
        {END_OF_FIRST_WORDS, DIGEST},
        {DIGEST + DIGEST_SIZE, USER},
        {REQUEST_KEY + KEY_SIZE, LOGIN_FLAG},
        {LOGIN_FLAG + 1, GS4_HEADER_SIZE},
    };
    for (const auto& [begin, end] : unusedParts)
        EXPECT_EQ(getPart(request, begin, end - begin), ByteString(end - begin)) << begin;

    // The payload does not change.
    EXPECT_EQ(getEnd(request, GS4_HEADER_SIZE), getEnd(plain, GS3_HEADER_SIZE));
}

TEST_F(SecureRequest, IsDecryptedAndAcceptedOnlyOnce)
{
    // The agent accepts the request, and converts it to the form without a login.
    Agent agent;
    const ByteString request = createSecuredRequest(SET_DRIVER_PARAMETER, agent.createKey());
    const Reply reply = agent.check(request);
    ASSERT_EQ(reply.status, RM_STATUS_OK);
    const ByteString plain = createPlainRequest(SET_DRIVER_PARAMETER);
    ASSERT_EQ(reply.data.size(), plain.size());
    // The old digest remains in the header, but has no meaning there. So the end of the header is not compared.
    EXPECT_EQ(getPart(reply.data, 0, DIGEST), getPart(plain, 0, DIGEST));
    EXPECT_EQ(getEnd(reply.data, GS3_HEADER_SIZE), getEnd(plain, GS3_HEADER_SIZE));

    // The same request is refused the second time. A request with the key 0 is refused too, because the agent has no
    // valid key now.
    const ByteString zeroKey(KEY_SIZE);
    EXPECT_EQ(agent.check(request).status, RM_STATUS_ERROR_REPLAY_DIGEST);
    EXPECT_EQ(agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, zeroKey)).status, RM_STATUS_ERROR_REPLAY_DIGEST);

    // Agents normally replace the GS4 header by a GS3 header without the login. But a few requests, such as this one,
    // keep the GS4 header with the decrypted login.
    const Reply secured = agent.check(createSecuredRequest(SET_ADAPTER_ATTRIBUTE, agent.createKey()));
    EXPECT_EQ(secured.status, RM_STATUS_OK);
    ASSERT_EQ(secured.data.size(), plain.size() + GS4_HEADER_SIZE - GS3_HEADER_SIZE);
    EXPECT_EQ(loadLe<uint32_t>(secured.data.data()), GS4_HEADER);
    EXPECT_EQ(readText(getPart(secured.data, USER, USER_FIELD_SIZE)), "admin");

    // A new key makes the previous one invalid.
    const ByteString oldKey = agent.createKey(), newKey = agent.createKey();
    EXPECT_NE(oldKey, newKey);
    EXPECT_EQ(agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, oldKey)).status, RM_STATUS_ERROR_REPLAY_DIGEST);
    EXPECT_EQ(agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, newKey)).status, RM_STATUS_OK);
}

TEST_F(SecureRequest, OldPasswordsAreRemovedFromMemory)
{
    // The password repeats one part four times. So the test can search for it without having a copy of it in memory:
    // only the password contains the part twice in succession.
    const std::string part = "secret" + std::to_string(getpid());
    runShell("useradd -M -G vtmadmin careful && part=" + part + " && echo careful:$part$part$part$part | chpasswd");
    char password[PASSWORD_FIELD_SIZE] = {};
    for (size_t i = 0; i < 4 * part.size(); ++i)
        password[i] = part[i % part.size()];

    // After the login, the process keeps the password for its requests.
    login("careful", password);
    explicit_bzero(password, sizeof password);
    EXPECT_TRUE(isRepeatedInProcessMemory(part));

    // After a request and another login, the old password is no longer in memory.
    createSecuredRequest(SET_DRIVER_PARAMETER, ByteString(KEY_SIZE, 1));
    login("admin", "s3cret");
    EXPECT_FALSE(isRepeatedInProcessMemory(part));
}

TEST_F(SecureRequest, IsRefusedIfItIsIncompleteOrChanged)
{
    // Each row makes one change to a valid request. fillUserField() fills the whole field with letters, so that the
    // user name has no NUL at its end.
    Agent agent;
    const ByteString key = agent.createKey();
    const auto fillUserField = [](ByteString& request) {
        const ByteString letters(USER_FIELD_SIZE, 'u');
        EXPECT_EQ(
            RM_3DES_Crypt(CIPHER_KEY_CREDENTIALS, CIPHER_ENCRYPT, USER_FIELD_SIZE, letters.data(), &request[USER]),
            RM_STATUS_OK);
    };
    const struct {
        const char* fault;
        std::function<void(ByteString&)> change;
        RM_STATUS status;
    } rows[] = {
        {"no bytes", [](ByteString& request) { request.clear(); }, RM_STATUS_ERROR_CT_FORMAT},
        {"incomplete third word", [](ByteString& request) { request.resize(11); }, RM_STATUS_ERROR_CT_FORMAT},
        {"only four words", [](ByteString& request) { request.resize(16); }, RM_STATUS_ERROR_CT_FORMAT},
        {"incomplete header", [](ByteString& request) { request.resize(GS4_HEADER_SIZE - 1); },
         RM_STATUS_ERROR_CT_FORMAT},
        {"GS3 header", [](ByteString& request) { request[REVISION] = REVISION_OF_GS3; },
         RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS},
        {"no login", [](ByteString& request) { request[LOGIN_FLAG] = 0; }, RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS},
        {"no security option", [](ByteString& request) { request[OPTIONS] = OPTIONS_WITHOUT_SECURITY; },
         RM_STATUS_ERROR_CT_FORMAT},
        {"user name without NUL", fillUserField, RM_STATUS_ERROR_CREDENTIALS},
        {"changed digest", [](ByteString& request) { request[DIGEST] ^= 1; }, RM_STATUS_ERROR_REPLAY_DIGEST},
    };
    for (const auto& row : rows) {
        ByteString request = createSecuredRequest(SET_DRIVER_PARAMETER, key);
        row.change(request);
        EXPECT_EQ(agent.check(request).status, row.status) << row.fault;
    }

    // The refused requests have not used up the key.
    EXPECT_EQ(agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, key)).status, RM_STATUS_OK);
}

TEST_F(SecureRequest, IsAcceptedOnlyFromAdministrators)
{
    // The user "guest" is only in the group vtmuser, and "localadmin" is an administrator.
    Agent agent;
    const auto sendRequestWithLastLogin = [&] {
        return agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, agent.createKey())).status;
    };
    login("guest", "s3cret");
    EXPECT_EQ(sendRequestWithLastLogin(), RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS);
    login("localadmin", "s3cret");
    EXPECT_EQ(sendRequestWithLastLogin(), RM_STATUS_OK);

    // The request contains the password of the last login. So the agent must refuse it after the password has changed.
    login("admin", "s3cret");
    runShell("echo admin:changed | chpasswd");
    EXPECT_EQ(sendRequestWithLastLogin(), RM_STATUS_ERROR_AUTHENTICATION);
    runShell("echo admin:s3cret | chpasswd");
}

TEST_F(SecureRequest, IsNecessaryOnlyForCommandsThatChangeSomething)
{
    // 93 of all 65536 commands are active: they change something, and so need a login in a GS4 header. Agents process
    // 10 of them with this header (ACTIVE_WITH_GS4_HEADER), and the others with a GS3 header.
    const auto countCommands = [](int kind) {
        int count = 0;
        for (int command = 0; command <= 0xFFFF; ++command)
            if (isActiveGsCommand(uint16_t(command), kind))
                ++count;
        return count;
    };
    EXPECT_EQ(countCommands(ACTIVE_ALL), 93);
    EXPECT_EQ(countCommands(ACTIVE_WITH_GS4_HEADER), 10);

    // Requests without a login are accepted only if they do not change anything.
    ByteString reading = createPlainRequest(READ_COMMAND), writing = createPlainRequest(SET_DRIVER_PARAMETER);
    // The headers of requests are sent in network byte order.
    convertByteOrder(reading, GS3_HEADER_SIZE);
    convertByteOrder(writing, GS3_HEADER_SIZE);
    EXPECT_EQ(Agent().check(reading).status, RM_STATUS_OK);
    EXPECT_EQ(Agent().check(writing).status, RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS);

    // If secure management is disabled when an agent starts, this agent accepts all requests, and creates no keys.
    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled");
    Agent agentWithoutSecurity;
    const Reply reply = agentWithoutSecurity.check(writing);
    EXPECT_EQ(reply.status, RM_STATUS_OK);
    EXPECT_EQ(reply.data, createPlainRequest(SET_DRIVER_PARAMETER));
    EXPECT_EQ(agentWithoutSecurity.tryToCreateKey().status, RM_STATUS_ERROR_SECURE_MODE_OFF);
}

TEST_F(SecureRequest, CannotBeCreatedFromInvalidHeaders)
{
    const ByteString key(KEY_SIZE, 1);

    // A complete header without a payload is valid. It becomes a GS4 header, to which the login can be added again.
    ByteString shortest = createPlainRequest(SET_DRIVER_PARAMETER, GS3_HEADER_SIZE);
    EXPECT_EQ(addLogin(shortest, key), RM_STATUS_OK);
    EXPECT_EQ(shortest.size(), GS4_HEADER_SIZE);
    EXPECT_EQ(addLogin(shortest, key), RM_STATUS_OK);
    EXPECT_EQ(shortest.size(), GS4_HEADER_SIZE);

    // The last byte of the header is missing.
    ByteString tooShort = createPlainRequest(SET_DRIVER_PARAMETER, GS3_HEADER_SIZE - 1);
    EXPECT_EQ(addLogin(tooShort, key), RM_STATUS_ERROR_CT_CONVERSION);

    // A GS3 header must not have the security option, and a GS4 header must have it.
    ByteString gs3WithOption = createPlainRequest(SET_DRIVER_PARAMETER);
    storeLe(&gs3WithOption[SECOND_WORD], MANAGEMENT_REQUEST | SECURITY_OPTION);
    EXPECT_EQ(addLogin(gs3WithOption, key), RM_STATUS_ERROR_CT_CONVERSION);
    ByteString gs4WithoutOption = createPlainRequest(SET_DRIVER_PARAMETER);
    storeLe(&gs4WithoutOption[FIRST_WORD], GS4_HEADER);
    EXPECT_EQ(addLogin(gs4WithoutOption, key), RM_STATUS_ERROR_CT_CONVERSION);
}

static ByteString readCurrentKey()
{
    ByteString key(KEY_SIZE, 0xEE);
    EXPECT_EQ(SM_GetSecureRequestKey(CURRENT_KEY, key.data()), RM_STATUS_OK);
    return key;
}

TEST_F(SecureRequest, IsAcceptedOnlyOnceIfSeveralThreadsCheckIt)
{
    ASSERT_EQ(SM_Init(), RM_STATUS_OK);
    ByteString key(KEY_SIZE);
    ASSERT_EQ(SM_GetSecureRequestKey(NEW_KEY, key.data()), RM_STATUS_OK);
    EXPECT_EQ(readCurrentKey(), key);
    ByteString request = createPlainRequest(SET_DRIVER_PARAMETER);
    ASSERT_EQ(addLogin(request, key), RM_STATUS_OK);

    // Eight threads check the same request at the same time. Only one of them may accept it.
    constexpr int THREADS = 8;
    std::atomic<int> accepted = 0, refused = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < THREADS; ++i)
        threads.emplace_back([&, copy = request]() mutable {
            uint32_t size = uint32_t(copy.size());
            const RM_STATUS status = SM_EnforceSecurityServer(copy.data(), &size);
            accepted += status == RM_STATUS_OK;
            refused += status == RM_STATUS_ERROR_REPLAY_DIGEST;
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(accepted, 1);
    EXPECT_EQ(refused, THREADS - 1);

    // The key has been used. The value 0 means that there is no valid key.
    EXPECT_EQ(readCurrentKey(), ByteString(KEY_SIZE));
}
