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

    // Returns the text of a field, from this record or from the nearest parent that has one. So a LUN also has the name
    // of its host. The text can be empty.
    const std::string& get(const Field& field) const;
    const std::string& get(const Fields& field) const { return get(field.fields.front()); }
    void set(const Fields& fields, std::string_view text);  // sets all fields to the same text

    // These functions set each field from its source in an attribute block or in an API record. Fields without a value
    // keep their texts.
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
    void addRecordWithLabelAndText(List list, std::string_view newLabel, std::string_view text);
    void clear(List list) { m_lists.erase(list); }
    // Removes the records for which mustRemove() returns true, in the order of the list. The first record must stay.
    // Otherwise isFirstInList() would always return false.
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
