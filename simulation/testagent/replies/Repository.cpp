#include "simulation/testagent/replies/Repository.h"

#include "common/Files.h"
#include "common/Settings.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

std::string getPathInRepository(const std::string& name)
{
    // The caller must not get a path that leads to another folder.
    if (name.empty() || name == "." || name == ".." || name.find('/') != std::string::npos)
        return "";
    return clientRepository + name;
}

// The file that another host is sending at the moment.
static struct {
    std::string path;
    std::string content;
    uint32_t fragment;  // number of the last fragment that was received
} transfer;

static void startReceivingFile(const Request& request, Reply& reply)
{
    constexpr size_t FILE_NAME = 64;  // offset in the request
    transfer = {.path = getPathInRepository(request.text(FILE_NAME)), .content = "", .fragment = 0};
    if (transfer.path.empty())
        reply.refuseWith(RM_STATUS_ERROR_CREATING_FILE);
}

// Adds a fragment to the file. If the reply to a fragment was lost, the library sends the same fragment again. The
// repeated fragment must not be added again.
static void receiveFileFragment(const Request& request, Reply& reply)
{
    constexpr uint32_t LAST_FRAGMENT = 0x2;
    const uint32_t fragment = request.number(8);
    if (transfer.path.empty() || (fragment != transfer.fragment && fragment != transfer.fragment + 1))
        return reply.refuseWith(RM_STATUS_ERROR_WRITING_FILE);
    if (fragment != transfer.fragment) {
        const Bytes data = request.bytesFrom(32);
        transfer.content.append(data.begin(), data.end());
        transfer.fragment = fragment;
    }
    if (request.number(4) & LAST_FRAGMENT && !replaceFile(transfer.path.c_str(), transfer.content))
        reply.refuseWith(RM_STATUS_ERROR_WRITING_FILE);
}

// Request 0x133 sends a file. The first request contains the name of the file. Numbered fragments with the content
// follow. Flags at byte 4 mark the fragments and the last of them.
static void receiveFileIntoRepository(const Request& request, Reply& reply)
{
    constexpr uint32_t FRAGMENT = 0x1;
    if (request.number(4) & FRAGMENT)
        receiveFileFragment(request, reply);
    else
        startReceivingFile(request, reply);
}
static const Handler file(0x133, receiveFileIntoRepository);

// Returns the content of a file that another host has sent. If there is no such file, the returned text says so, and
// the test receives this text.
static std::string readRepositoryFile(const std::string& name)
{
    std::string content;
    return readWholeFile(getPathInRepository(name).c_str(), content) ? content : "no such file";
}
static const ControlCommand fileQuery("file", readRepositoryFile);

}  // namespace agent
