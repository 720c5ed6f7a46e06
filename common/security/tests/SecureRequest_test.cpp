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

static constexpr uint16_t SET_DRIVER_PARAMETER = 0x0117;
static constexpr uint16_t SET_ADAPTER_ATTRIBUTE = 0x0457;  // runs in the secured form
static constexpr uint16_t READ_COMMAND = 0x0116;

static constexpr size_t PLAIN_HEADER = 104;
static constexpr size_t SECURED_HEADER = 240;

// What the transport does to a header when it sends and when it receives.
static void convertWords(ByteString& request, size_t headerSize)
{
    for (size_t i = 0; i + 4 <= std::min(headerSize, request.size()); i += 4)
        std::reverse(&request[i], &request[i] + 4);
}

// A request as builders make it: words in host order, then the payload.
static ByteString plainRequest(uint16_t command, size_t size = 173)
{
    ByteString request(size);
    std::iota(request.begin(), request.end(), uint8_t(0));
    std::fill_n(request.begin(), std::min(size, PLAIN_HEADER), 0);
    storeLe(&request[0], 0x02000000u);
    storeLe(&request[4], 0x0A102000u);
    storeLe(&request[8], uint32_t(command) << 16 | 0x4000);
    return request;
}

static RM_STATUS secure(ByteString& request, const ByteString& requestKey)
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

// As it goes over the wire.
static ByteString securedRequest(uint16_t command, const ByteString& requestKey)
{
    ByteString request = plainRequest(command);
    EXPECT_EQ(secure(request, requestKey), 0u);
    convertWords(request, SECURED_HEADER);
    return request;
}

struct Reply {
    RM_STATUS status = 999;  // when the agent is gone
    ByteString data;
};

// The agent of another host: a process of its own that issues keys and checks what comes in.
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

    Reply issueKey() { return ask('k', {}); }
    ByteString key() { return issueKey().data; }
    // The header of what it returns is in host order.
    Reply check(const ByteString& request) { return ask('r', request); }

private:
    Reply ask(char question, ByteString data)
    {
        data.insert(data.begin(), uint8_t(question));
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
            if (message[0] == 'k') {
                data.resize(4);
                status = SM_GetSecureRequestKey(2, data.data());
            } else {
                convertWords(data, !data.empty() && data[0] == 3 ? SECURED_HEADER : PLAIN_HEADER);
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
        EXPECT_EQ(SM_AuthenticateUser(user, password, &group), 0u);
    }
};

TEST_F(SecureRequest, TravelsInTheLayoutThatHostsAgreedOn)
{
    const ByteString key = {0xA1, 0xB2, 0xC3, 0xD4};
    const ByteString request = securedRequest(SET_DRIVER_PARAMETER, key);
    const ByteString plain = plainRequest(SET_DRIVER_PARAMETER);
    auto part = [&](size_t from, size_t size) { return ByteString(&request[from], &request[from] + size); };

    EXPECT_EQ(part(0, 12), (ByteString{3, 0, 0, 0, 0x0A, 0x10, 0x24, 0, 0x01, 0x17, 0x40, 0}));
    EXPECT_EQ(part(12, 28), ByteString(28));
    EXPECT_EQ(part(40, 20), antiReplayDigest("admins3cret", key));
    EXPECT_EQ(part(60, 60), ByteString(60));
    const SecretKey cipherKey = readSecretKey(CREDENTIALS_CIPHER_KEY);
    EXPECT_STREQ(reinterpret_cast<char*>(decryptUnits(cipherKey, part(120, 32)).data()), "admin");
    EXPECT_STREQ(reinterpret_cast<char*>(decryptUnits(cipherKey, part(152, 64)).data()), "s3cret");
    EXPECT_EQ(part(216, 8), (ByteString{0xD4, 0xC3, 0xB2, 0xA1, 0, 0, 0, 1}));
    EXPECT_EQ(part(224, 16), ByteString(16));
    EXPECT_EQ(ByteString(request.begin() + 240, request.end()), ByteString(plain.begin() + 104, plain.end()));
}

TEST_F(SecureRequest, PassesOnceAtTheOtherHost)
{
    Agent agent;
    const ByteString request = securedRequest(SET_DRIVER_PARAMETER, agent.key());
    const Reply reply = agent.check(request);
    ASSERT_EQ(reply.status, 0u);
    const ByteString plain = plainRequest(SET_DRIVER_PARAMETER);
    ASSERT_EQ(reply.data.size(), plain.size());
    EXPECT_TRUE(std::equal(plain.begin(), plain.begin() + 40, reply.data.begin()));
    EXPECT_TRUE(std::equal(plain.begin() + 104, plain.end(), reply.data.begin() + 104));
    EXPECT_EQ(agent.check(request).status, 168u) << "sent twice";
    EXPECT_EQ(agent.check(securedRequest(SET_DRIVER_PARAMETER, ByteString(4))).status, 168u) << "no key is outstanding";

    const Reply secured = agent.check(securedRequest(SET_ADAPTER_ATTRIBUTE, agent.key()));
    EXPECT_EQ(secured.status, 0u);
    ASSERT_EQ(secured.data.size(), plain.size() + 136);
    EXPECT_EQ(loadLe<uint32_t>(secured.data.data()), 0x03000000u);
    EXPECT_STREQ(reinterpret_cast<const char*>(&secured.data[120]), "admin");

    const ByteString stale = agent.key(), fresh = agent.key();
    EXPECT_NE(stale, fresh);
    EXPECT_EQ(agent.check(securedRequest(SET_DRIVER_PARAMETER, stale)).status, 168u);
    EXPECT_EQ(agent.check(securedRequest(SET_DRIVER_PARAMETER, fresh)).status, 0u);
}

TEST_F(SecureRequest, LeavesNoPasswordInMemory)
{
    const std::string part = "secret" + std::to_string(getpid());
    runShell("useradd -M -G vtmadmin careful && part=" + part + " && echo careful:$part$part$part$part | chpasswd");
    char password[PASSWORD_FIELD_SIZE] = {};
    for (size_t i = 0; i < 4 * part.size(); ++i)
        password[i] = part[i % part.size()];
    login("careful", password);
    explicit_bzero(password, sizeof password);
    EXPECT_TRUE(isInMemoryTwice(part)) << "for the next request";

    securedRequest(SET_DRIVER_PARAMETER, ByteString(4, 1));
    login("admin", "s3cret");
    EXPECT_FALSE(isInMemoryTwice(part));
}

TEST_F(SecureRequest, IsRefusedWhenItIsNotWhole)
{
    Agent agent;
    const ByteString key = agent.key();
    auto fillUserField = [](ByteString& request) {
        const ByteString letters(32, 'u');
        EXPECT_EQ(RM_3DES_Crypt(CIPHER_KEY_CREDENTIALS, CIPHER_ENCRYPT, 32, letters.data(), &request[120]), 0u);
    };
    const struct {
        const char* what;
        std::function<void(ByteString&)> change;
        RM_STATUS status;
    } cases[] = {
        {"no bytes", [](ByteString& request) { request.clear(); }, 167},
        {"no command code", [](ByteString& request) { request.resize(11); }, 167},
        {"preamble only", [](ByteString& request) { request.resize(16); }, 167},
        {"part of the header", [](ByteString& request) { request.resize(239); }, 167},
        {"plain revision", [](ByteString& request) { request[0] = 2; }, 181},
        {"no credentials", [](ByteString& request) { request[223] = 0; }, 181},
        {"no security option", [](ByteString& request) { request[6] = 0x20; }, 167},
        {"user name without an end", fillUserField, 165},
        {"another digest", [](ByteString& request) { request[59] ^= 1; }, 168},
    };
    for (const auto& row : cases) {
        ByteString request = securedRequest(SET_DRIVER_PARAMETER, key);
        row.change(request);
        EXPECT_EQ(agent.check(request).status, row.status) << row.what;
    }
    EXPECT_EQ(agent.check(securedRequest(SET_DRIVER_PARAMETER, key)).status, 0u) << "the key was not spent";
}

TEST_F(SecureRequest, RunsOnlyForAdministrators)
{
    Agent agent;
    login("guest", "s3cret");
    EXPECT_EQ(agent.check(securedRequest(SET_DRIVER_PARAMETER, agent.key())).status, 181u);
    login("localadmin", "s3cret");
    EXPECT_EQ(agent.check(securedRequest(SET_DRIVER_PARAMETER, agent.key())).status, 0u);

    login("admin", "s3cret");
    runShell("echo admin:changed | chpasswd");
    EXPECT_EQ(agent.check(securedRequest(SET_DRIVER_PARAMETER, agent.key())).status, 206u);
    runShell("echo admin:s3cret | chpasswd");
}

TEST_F(SecureRequest, IsAskedForOnlyWhereStateChanges)
{
    int inSecuredForm = 0, all = 0;
    for (int command = 0; command <= 0xFFFF; ++command) {
        inSecuredForm += isActiveGsCommand(uint16_t(command), ACTIVE_IN_SECURED_FORM);
        all += isActiveGsCommand(uint16_t(command), ACTIVE_ALL);
    }
    EXPECT_EQ(inSecuredForm, 10);
    EXPECT_EQ(all, 93);

    ByteString reading = plainRequest(READ_COMMAND), writing = plainRequest(SET_DRIVER_PARAMETER);
    convertWords(reading, PLAIN_HEADER);
    convertWords(writing, PLAIN_HEADER);
    EXPECT_EQ(Agent().check(reading).status, 0u);
    EXPECT_EQ(Agent().check(writing).status, 181u);

    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled");
    Agent open;
    const Reply reply = open.check(writing);
    EXPECT_EQ(reply.status, 0u);
    EXPECT_EQ(reply.data, plainRequest(SET_DRIVER_PARAMETER));
    EXPECT_EQ(open.issueKey().status, 143u);
}

TEST_F(SecureRequest, CannotBeMadeFromEveryHeader)
{
    const ByteString key(4, 1);
    ByteString shortest = plainRequest(SET_DRIVER_PARAMETER, 104), tooShort = plainRequest(SET_DRIVER_PARAMETER, 103);
    EXPECT_EQ(secure(shortest, key), 0u);
    EXPECT_EQ(shortest.size(), 240u);
    EXPECT_EQ(secure(shortest, key), 0u) << "again, in place";
    EXPECT_EQ(shortest.size(), 240u);
    EXPECT_EQ(secure(tooShort, key), 166u);

    ByteString marked = plainRequest(SET_DRIVER_PARAMETER);
    storeLe(&marked[4], 0x0A102400u);
    EXPECT_EQ(secure(marked, key), 166u);
    ByteString withoutRoom = plainRequest(SET_DRIVER_PARAMETER);
    storeLe(&withoutRoom[0], 0x03000000u);
    EXPECT_EQ(secure(withoutRoom, key), 166u);
}

TEST_F(SecureRequest, PassesOnceHoweverManyComeTogether)
{
    ASSERT_EQ(SM_Init(), 0u);
    ByteString key(4);
    auto currentKey = [] {
        ByteString current(4, 0xEE);
        EXPECT_EQ(SM_GetSecureRequestKey(1, current.data()), 0u);
        return current;
    };
    ASSERT_EQ(SM_GetSecureRequestKey(2, key.data()), 0u);
    EXPECT_EQ(currentKey(), key);
    ByteString request = plainRequest(SET_DRIVER_PARAMETER);
    ASSERT_EQ(secure(request, key), 0u);

    std::atomic<int> passed = 0, refused = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&, copy = request]() mutable {
            uint32_t size = uint32_t(copy.size());
            const RM_STATUS status = SM_EnforceSecurityServer(copy.data(), &size);
            passed += status == 0;
            refused += status == 168;
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(passed, 1);
    EXPECT_EQ(refused, 7);
    EXPECT_EQ(currentKey(), ByteString(4));
}
