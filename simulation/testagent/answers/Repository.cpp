#include "simulation/testagent/answers/Repository.h"

#include "common/Files.h"
#include "common/Settings.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

std::string repositoryPath(const std::string& name)
{
    if (name.empty() || name == "." || name == ".." || name.find('/') != std::string::npos)
        return "";
    return clientRepository + name;
}

// The file that comes in.
static struct {
    std::string path;
    std::string content;
    uint32_t fragment;  // the last that has come
} transfer;

static void beginFile(const Request& request, Reply& reply)
{
    transfer = {repositoryPath(request.text(64)), "", 0};
    if (transfer.path.empty())
        reply.refuseWith(RM_STATUS_ERROR_CREATING_FILE);
}

// A fragment may come twice, when its first reply was lost.
static void takeFragment(const Request& request, Reply& reply)
{
    constexpr uint32_t LAST = 0x2;
    const uint32_t fragment = request.number(8);
    if (transfer.path.empty() || (fragment != transfer.fragment && fragment != transfer.fragment + 1))
        return reply.refuseWith(RM_STATUS_ERROR_WRITING_FILE);
    if (fragment != transfer.fragment) {
        const Bytes data = request.bytesFrom(32);
        transfer.content.append(data.begin(), data.end());
        transfer.fragment = fragment;
    }
    if (request.number(4) & LAST && !replaceFile(transfer.path.c_str(), transfer.content))
        reply.refuseWith(RM_STATUS_ERROR_WRITING_FILE);
}

// 0x133: the name of a file, then its content in numbered fragments, marked in the word at byte 4.
static void receiveFile(const Request& request, Reply& reply)
{
    constexpr uint32_t FRAGMENT = 0x1;
    if (request.number(4) & FRAGMENT)
        takeFragment(request, reply);
    else
        beginFile(request, reply);
}
static const Handler file(0x133, receiveFile);

static std::string fileContent(const std::string& name)
{
    std::string content;
    return readWholeFile(repositoryPath(name).c_str(), content) ? content : "no such file";
}
static const Query fileQuestion("file", fileContent);

}  // namespace agent
