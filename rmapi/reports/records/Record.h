// A record describes one object of a report, such as a host, an adapter, a port or a LUN. It contains the texts of its
// fields, and lists of child records.
#pragma once

#include <map>
#include <memory>
#include <ranges>
#include <vector>

#include "common/AttributeList.h"
#include "rmapi/reports/records/Fields.h"

namespace report {

class Record {
public:
    Record() = default;
    virtual ~Record() = default;
    Record(const Record&) = delete;
    Record& operator=(const Record&) = delete;

    // ---- Texts

    // Returns the text of a field. If this record has no text for the field, returns the text of the nearest parent
    // that has one. So get() returns the name of the host even if it is called for a LUN. Returns an empty text if no
    // parent has a text for the field.
    const std::string& get(const Field& field) const;
    const std::string& get(const Fields& field) const { return get(field.fields.front()); }
    void set(const Fields& fields, std::string_view text);  // sets all fields to the same text

    // These functions set each field from its source in an attribute block or in a record of the API. A field keeps its
    // text if the source does not contain a value for it.
    void fillFromAttributes(const Fields& fields, const AttributeReader& block);
    void fillFromBytes(const Fields& fields, Value record);
    template <typename Struct>
    requires std::is_trivially_copyable_v<Struct>
    void fillFrom(const Fields& fields, const Struct& record) { fillFromBytes(fields, Value(&record, sizeof record)); }

    // ---- Child records

    template <typename Kind = Record>
    Kind& add(List list)
    {
        auto& records = m_lists[list];
        Record& added = *records.emplace_back(std::make_unique<Kind>());
        added.m_parent = this;
        added.m_isFirst = records.size() == 1;
        return static_cast<Kind&>(added);
    }
    // Adds a child record that contains only a label and a text.
    void addLabelledRecord(List list, std::string_view newLabel, std::string_view text);
    void clear(List list) { m_lists.erase(list); }
    // Removes all records of a list for which mustRemove() returns true. Calls mustRemove() in the order of the list.
    // It must return false for the first record. If the first record were removed, isFirstInList() would return false
    // for all remaining records.
    template <typename Kind, typename Function>
    void removeIf(List list, Function mustRemove)
    {
        std::erase_if(m_lists[list], [&](auto& record) { return mustRemove(static_cast<const Kind&>(*record)); });
    }

    // Returns the records of a list, in the order in which they were added. Kind must be the type with which they were
    // added.
    template <typename Kind = Record>
    auto each(List list) const
    {
        return getRecords(list) |
               std::views::transform([](auto& record) -> Kind& { return static_cast<Kind&>(*record); });
    }
    // Returns the first record of a list, or null if the list is empty.
    template <typename Kind = Record>
    Kind* first(List list) const
    {
        return count(list) ? &each<Kind>(list).front() : nullptr;
    }
    size_t count(List list) const { return getRecords(list).size(); }
    bool isFirstInList() const { return m_isFirst; }

    // Returns this record if it has the type Kind, or else the nearest parent with this type. Must not be called if no
    // parent has this type.
    template <typename Kind>
    const Kind& enclosing() const
    {
        const auto* found = dynamic_cast<const Kind*>(this);
        return found ? *found : m_parent->enclosing<Kind>();
    }

    std::string label;  // documents show this label for a field with an empty title

private:
    void setFieldIfTextExists(const Field& field, Text text);
    std::span<const std::unique_ptr<Record>> getRecords(List list) const;

    std::vector<std::pair<const Field*, std::string>> m_texts;
    std::map<List, std::vector<std::unique_ptr<Record>>> m_lists;
    const Record* m_parent = nullptr;
    bool m_isFirst = false;
};

}  // namespace report
