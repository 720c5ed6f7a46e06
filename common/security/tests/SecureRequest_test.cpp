// run: simhost
// run: threads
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

// Numbers of requests
static constexpr uint16_t SET_DRIVER_PARAMETER = 0x0117;
static constexpr uint16_t SET_ADAPTER_ATTRIBUTE = 0x0457;  // is processed with the GS4 header
static constexpr uint16_t READ_COMMAND = 0x0116;           // needs no login

// Modes of SM_GetSecureRequestKey()
static constexpr int CURRENT_KEY = 1;
static constexpr int NEW_KEY = 2;

// Sizes of the header without and with a login (see CtHeader.h)
static constexpr size_t GS3_HEADER_SIZE = 104;
static constexpr size_t GS4_HEADER_SIZE = 240;

// Converts the words of a header between host byte order and network byte order.
static void convertWords(ByteString& request, size_t headerSize)
{
    for (size_t i = 0; i + 4 <= std::min(headerSize, request.size()); i += 4)
        std::reverse(&request[i], &request[i] + 4);
}

// Creates a request with a GS3 header in host byte order. The payload contains numbered bytes.
static ByteString createPlainRequest(uint16_t command, size_t size = 173)
{
    ByteString request(size);
    std::iota(request.begin(), request.end(), uint8_t(0));
    std::fill_n(request.begin(), std::min(size, GS3_HEADER_SIZE), 0);
    storeLe(&request[0], 0x02000000u);                       // GS3 header
    storeLe(&request[4], 0x0A102000u);                       // management request, without the security option
    storeLe(&request[8], uint32_t(command) << 16 | 0x4000);  // maximum size of the reply
    return request;
}

static RM_STATUS addLogin(ByteString& request, const ByteString& requestKey)
{
    uint8_t* data = request.data();
    uint32_t size = uint32_t(request.size());
    const RM_STATUS status = SM_FormatSecurityClient(&data, &size, requestKey.data());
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
    convertWords(request, GS4_HEADER_SIZE);
    return request;
}

struct Reply {
    RM_STATUS status = 999;  // if the agent has not replied
    ByteString data;
};

// Stands in for the agent of a remote host. It is another process, which creates request keys and checks requests.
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

    Reply requestKey() { return sendMessage(CREATE_KEY, {}); }
    ByteString createKey() { return requestKey().data; }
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
        for (ByteString message; !(message = receive(socket)).empty();) {
            ByteString data(message.begin() + 1, message.end());
            RM_STATUS status;
            if (message[0] == CREATE_KEY) {
                data.resize(4);
                status = SM_GetSecureRequestKey(NEW_KEY, data.data());
            } else {
                const bool isGs4 = !data.empty() && data[0] == 3;
                convertWords(data, isGs4 ? GS4_HEADER_SIZE : GS3_HEADER_SIZE);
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
    const ByteString key = {0xA1, 0xB2, 0xC3, 0xD4};
    const ByteString request = createSecuredRequest(SET_DRIVER_PARAMETER, key);
    const ByteString plain = createPlainRequest(SET_DRIVER_PARAMETER);
    auto getPart = [&](size_t from, size_t size) { return ByteString(&request[from], &request[from] + size); };

    // preamble, digest, user, password, and request key
    EXPECT_EQ(getPart(0, 12), (ByteString{3, 0, 0, 0, 0x0A, 0x10, 0x24, 0, 0x01, 0x17, 0x40, 0}));
    EXPECT_EQ(getPart(12, 28), ByteString(28));
    EXPECT_EQ(getPart(40, 20), computeAntiReplayDigest("admins3cret", key));
    EXPECT_EQ(getPart(60, 60), ByteString(60));
    const SecretKey cipherKey = readSecretKey(CREDENTIALS_CIPHER_KEY);
    EXPECT_STREQ(reinterpret_cast<char*>(decryptUnits(cipherKey, getPart(120, 32)).data()), "admin");
    EXPECT_STREQ(reinterpret_cast<char*>(decryptUnits(cipherKey, getPart(152, 64)).data()), "s3cret");
    EXPECT_EQ(getPart(216, 8), (ByteString{0xD4, 0xC3, 0xB2, 0xA1, 0, 0, 0, 1}));
    EXPECT_EQ(getPart(224, 16), ByteString(16));

    // The payload does not change.
    EXPECT_EQ(ByteString(request.begin() + GS4_HEADER_SIZE, request.end()),
              ByteString(plain.begin() + GS3_HEADER_SIZE, plain.end()));
}

TEST_F(SecureRequest, IsAcceptedOnlyOnce)
{
    // The agent accepts the request, and converts it to the GS3 form.
    Agent agent;
    const ByteString request = createSecuredRequest(SET_DRIVER_PARAMETER, agent.createKey());
    const Reply reply = agent.check(request);
    ASSERT_EQ(reply.status, RM_STATUS_OK);
    const ByteString plain = createPlainRequest(SET_DRIVER_PARAMETER);
    ASSERT_EQ(reply.data.size(), plain.size());
    EXPECT_TRUE(std::equal(plain.begin(), plain.begin() + 40, reply.data.begin()));
    EXPECT_TRUE(std::equal(plain.begin() + GS3_HEADER_SIZE, plain.end(), reply.data.begin() + GS3_HEADER_SIZE));
    EXPECT_EQ(agent.check(request).status, RM_STATUS_ERROR_REPLAY_DIGEST)
        << "the same request must not be accepted again";
    EXPECT_EQ(agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, ByteString(4))).status,
              RM_STATUS_ERROR_REPLAY_DIGEST)
        << "there is no valid key";

    // This request keeps the GS4 header.
    const Reply secured = agent.check(createSecuredRequest(SET_ADAPTER_ATTRIBUTE, agent.createKey()));
    EXPECT_EQ(secured.status, RM_STATUS_OK);
    ASSERT_EQ(secured.data.size(), plain.size() + GS4_HEADER_SIZE - GS3_HEADER_SIZE);
    EXPECT_EQ(loadLe<uint32_t>(secured.data.data()), 0x03000000u);  // GS4 header
    EXPECT_STREQ(reinterpret_cast<const char*>(&secured.data[120]), "admin");

    // A new key makes the previous one invalid.
    const ByteString stale = agent.createKey(), fresh = agent.createKey();
    EXPECT_NE(stale, fresh);
    EXPECT_EQ(agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, stale)).status, RM_STATUS_ERROR_REPLAY_DIGEST);
    EXPECT_EQ(agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, fresh)).status, RM_STATUS_OK);
}

TEST_F(SecureRequest, OldPasswordsAreRemovedFromMemory)
{
    // The password repeats one part four times. So it can be found in memory without storing it here as a whole.
    const std::string part = "secret" + std::to_string(getpid());
    runShell("useradd -M -G vtmadmin careful && part=" + part + " && echo careful:$part$part$part$part | chpasswd");
    char password[PASSWORD_FIELD_SIZE] = {};
    for (size_t i = 0; i < 4 * part.size(); ++i)
        password[i] = part[i % part.size()];
    login("careful", password);
    explicit_bzero(password, sizeof password);
    EXPECT_TRUE(isInMemoryTwice(part)) << "the password is stored for the next request";

    // After another login, the old password is no longer in memory.
    createSecuredRequest(SET_DRIVER_PARAMETER, ByteString(4, 1));
    login("admin", "s3cret");
    EXPECT_FALSE(isInMemoryTwice(part));
}

TEST_F(SecureRequest, IsRefusedIfItIsIncompleteOrChanged)
{
    Agent agent;
    const ByteString key = agent.createKey();
    auto fillUserField = [](ByteString& request) {
        const ByteString letters(32, 'u');
        EXPECT_EQ(RM_3DES_Crypt(CIPHER_KEY_CREDENTIALS, CIPHER_ENCRYPT, 32, letters.data(), &request[120]),
                  RM_STATUS_OK);
    };
    const struct {
        const char* fault;
        std::function<void(ByteString&)> change;
        RM_STATUS status;
    } cases[] = {
        {"no bytes", [](ByteString& request) { request.clear(); }, RM_STATUS_ERROR_CT_FORMAT},
        {"no request number", [](ByteString& request) { request.resize(11); }, RM_STATUS_ERROR_CT_FORMAT},
        {"only the preamble", [](ByteString& request) { request.resize(16); }, RM_STATUS_ERROR_CT_FORMAT},
        {"part of the header", [](ByteString& request) { request.resize(239); }, RM_STATUS_ERROR_CT_FORMAT},
        {"GS3 header", [](ByteString& request) { request[0] = 2; }, RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS},
        {"no login", [](ByteString& request) { request[223] = 0; }, RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS},
        {"no security option", [](ByteString& request) { request[6] = 0x20; }, RM_STATUS_ERROR_CT_FORMAT},
        {"user name without NUL", fillUserField, RM_STATUS_ERROR_CREDENTIALS},
        {"another digest", [](ByteString& request) { request[59] ^= 1; }, RM_STATUS_ERROR_REPLAY_DIGEST},
    };
    for (const auto& row : cases) {
        ByteString request = createSecuredRequest(SET_DRIVER_PARAMETER, key);
        row.change(request);
        EXPECT_EQ(agent.check(request).status, row.status) << row.fault;
    }
    EXPECT_EQ(agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, key)).status, RM_STATUS_OK)
        << "the key must still be valid";
}

TEST_F(SecureRequest, IsAcceptedOnlyFromAdministrators)
{
    Agent agent;
    login("guest", "s3cret");
    EXPECT_EQ(agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, agent.createKey())).status,
              RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS);
    login("localadmin", "s3cret");
    EXPECT_EQ(agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, agent.createKey())).status, RM_STATUS_OK);

    // The password has been changed since the login.
    login("admin", "s3cret");
    runShell("echo admin:changed | chpasswd");
    EXPECT_EQ(agent.check(createSecuredRequest(SET_DRIVER_PARAMETER, agent.createKey())).status,
              RM_STATUS_ERROR_AUTHENTICATION);
    runShell("echo admin:s3cret | chpasswd");
}

TEST_F(SecureRequest, IsNecessaryOnlyForCommandsThatChangeSomething)
{
    // Count the requests that need a login.
    int inSecuredForm = 0, all = 0;
    for (int command = 0; command <= 0xFFFF; ++command) {
        inSecuredForm += isActiveGsCommand(uint16_t(command), ACTIVE_IN_SECURED_FORM);
        all += isActiveGsCommand(uint16_t(command), ACTIVE_ALL);
    }
    EXPECT_EQ(inSecuredForm, 10);
    EXPECT_EQ(all, 93);

    // Send requests without a login.
    ByteString reading = createPlainRequest(READ_COMMAND), writing = createPlainRequest(SET_DRIVER_PARAMETER);
    convertWords(reading, GS3_HEADER_SIZE);
    convertWords(writing, GS3_HEADER_SIZE);
    EXPECT_EQ(Agent().check(reading).status, RM_STATUS_OK);
    EXPECT_EQ(Agent().check(writing).status, RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS);

    // If secure management is disabled, the agent accepts all requests, and creates no keys.
    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled");
    Agent open;
    const Reply reply = open.check(writing);
    EXPECT_EQ(reply.status, RM_STATUS_OK);
    EXPECT_EQ(reply.data, createPlainRequest(SET_DRIVER_PARAMETER));
    EXPECT_EQ(open.requestKey().status, RM_STATUS_ERROR_SECURE_MODE_OFF);
}

TEST_F(SecureRequest, CannotBeCreatedFromInvalidHeaders)
{
    const ByteString key(4, 1);
    // A header without payload is long enough, and one byte less is not.
    ByteString shortest = createPlainRequest(SET_DRIVER_PARAMETER, GS3_HEADER_SIZE);
    ByteString tooShort = createPlainRequest(SET_DRIVER_PARAMETER, GS3_HEADER_SIZE - 1);
    EXPECT_EQ(addLogin(shortest, key), RM_STATUS_OK);
    EXPECT_EQ(shortest.size(), GS4_HEADER_SIZE);
    EXPECT_EQ(addLogin(shortest, key), RM_STATUS_OK) << "a GS4 header must be filled in place";
    EXPECT_EQ(shortest.size(), GS4_HEADER_SIZE);
    EXPECT_EQ(addLogin(tooShort, key), RM_STATUS_ERROR_CT_CONVERSION);

    // A GS3 header with the security option, and a GS4 header without this option
    ByteString gs3WithOption = createPlainRequest(SET_DRIVER_PARAMETER);
    storeLe(&gs3WithOption[4], 0x0A102400u);
    EXPECT_EQ(addLogin(gs3WithOption, key), RM_STATUS_ERROR_CT_CONVERSION);
    ByteString gs4WithoutOption = createPlainRequest(SET_DRIVER_PARAMETER);
    storeLe(&gs4WithoutOption[0], 0x03000000u);
    EXPECT_EQ(addLogin(gs4WithoutOption, key), RM_STATUS_ERROR_CT_CONVERSION);
}

TEST_F(SecureRequest, IsAcceptedOnlyOnceIfSeveralThreadsCheckIt)
{
    // Create a request with a new key.
    ASSERT_EQ(SM_Init(), RM_STATUS_OK);
    ByteString key(4);
    auto readCurrentKey = [] {
        ByteString current(4, 0xEE);
        EXPECT_EQ(SM_GetSecureRequestKey(CURRENT_KEY, current.data()), RM_STATUS_OK);
        return current;
    };
    ASSERT_EQ(SM_GetSecureRequestKey(NEW_KEY, key.data()), RM_STATUS_OK);
    EXPECT_EQ(readCurrentKey(), key);
    ByteString request = createPlainRequest(SET_DRIVER_PARAMETER);
    ASSERT_EQ(addLogin(request, key), RM_STATUS_OK);

    // Eight threads check the same request at the same time.
    std::atomic<int> accepted = 0, refused = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&, copy = request]() mutable {
            uint32_t size = uint32_t(copy.size());
            const RM_STATUS status = SM_EnforceSecurityServer(copy.data(), &size);
            accepted += status == RM_STATUS_OK;
            refused += status == RM_STATUS_ERROR_REPLAY_DIGEST;
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(accepted, 1);
    EXPECT_EQ(refused, 7);
    EXPECT_EQ(readCurrentKey(), ByteString(4)) << "the key must be invalid";
}
