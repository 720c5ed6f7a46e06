#include "rmapi/adapters/flash/LoadList.h"

#include <algorithm>
#include <vector>

#include "rmapi/adapters/commands/Mailbox.h"

namespace {

enum Outcome : uint32_t { FILLED = 0, EMPTY_CHAIN = 1, END_OF_CHAIN = 2 };

// How the nodes of a chain lie in memory. The last one points back at the head.
struct Chain {
    uint32_t head;
    uint32_t nodeWords;
    uint32_t idWord;
    bool inFlash;  // where empty nodes stand between the others
};
constexpr Chain FLASH = {FLASH_LIST_HEAD, 6, 4, true};
constexpr Chain RAM = {0x794, 9, 7, false};
constexpr uint32_t LONGEST_NODE = 9;

// Goes along a chain. Adapter memory may hold anything: a walk ends at the first node that it meets again.
class Walk {
public:
    Walk(int board, const Chain& chain, uint32_t cursor = 0) : m_board(board), m_chain(chain), m_cursor(cursor) {}

    uint32_t next(LoadListEntry* entry, bool described = true);
    uint32_t cursor() const { return m_cursor; }  // where another walk can go on

private:
    bool isNew(uint32_t node)
    {
        constexpr size_t LONGEST_CHAIN = 256;
        if (m_passed.size() == LONGEST_CHAIN || std::find(m_passed.begin(), m_passed.end(), node) != m_passed.end())
            return false;
        m_passed.push_back(node);
        return true;
    }

    int m_board;
    const Chain& m_chain;
    uint32_t m_cursor;  // the next node; 0: not begun
    std::vector<uint32_t> m_passed;
};

uint32_t Walk::next(LoadListEntry* entry, bool described)
{
    if (m_cursor == 0) {
        if (const int failed = DumpMemory(m_board, &m_cursor, m_chain.head, 1))
            return static_cast<uint32_t>(failed);
        if (m_cursor == 0)
            m_cursor = m_chain.head;
        if (m_cursor == m_chain.head)
            return EMPTY_CHAIN;
    }
    while (m_cursor != m_chain.head && isNew(m_cursor)) {
        uint32_t node[LONGEST_NODE];
        if (const int failed = DumpMemory(m_board, node, m_cursor, m_chain.nodeWords))
            return static_cast<uint32_t>(failed);
        m_cursor = node[0] ? node[0] : m_chain.head;
        const uint32_t* id = node + m_chain.idWord;
        if (m_chain.inFlash && (id[0] == 0 || id[0] == 0xFFFFFFFF))
            continue;
        std::copy_n(node, std::size(entry->words), entry->words);
        entry->id = {id[0], id[1]};
        return described ? static_cast<uint32_t>(GetProgramDescription(m_board, m_chain.inFlash, entry)) : 0;
    }
    m_cursor = m_chain.head;
    return END_OF_CHAIN;
}

uint32_t readList(int board, const Chain& chain, LoadList* list)
{
    Walk walk(board, chain);
    list->count = 0;
    while (list->count < LOAD_LIST_ENTRIES) {
        const uint32_t outcome = walk.next(&list->entries[list->count]);
        if (outcome != FILLED)
            return outcome == END_OF_CHAIN ? 0 : outcome;
        ++list->count;
    }
    return 0;
}

uint32_t nextEntry(int board, const Chain& chain, LoadListEntry* entry, uint32_t* cursor)
{
    Walk walk(board, chain, *cursor);
    const uint32_t outcome = walk.next(entry);
    *cursor = walk.cursor();
    return outcome;
}

}  // namespace

uint32_t ReadFlashLoadList(int board, LoadList* list)
{
    return readList(board, FLASH, list);
}

uint32_t ReadRamLoadList(int board, LoadList* list)
{
    return readList(board, RAM, list);
}

uint32_t readFlashProgramIds(int board, std::vector<ProgramId>& ids)
{
    Walk walk(board, FLASH);
    ids.clear();
    for (LoadListEntry entry;; ids.push_back(entry.id)) {
        if (const uint32_t outcome = walk.next(&entry, false); outcome != FILLED)
            return outcome == END_OF_CHAIN ? 0 : outcome;
    }
}

uint32_t GetNextFlashEntry(int board, LoadListEntry* entry, uint32_t* cursor)
{
    return nextEntry(board, FLASH, entry, cursor);
}

uint32_t GetNextRamEntry(int board, LoadListEntry* entry, uint32_t* cursor)
{
    return nextEntry(board, RAM, entry, cursor);
}
