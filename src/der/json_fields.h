#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/json.h"
#include "der/feeder.h"

/// Reads records from JSON objects by tables that tell which entry goes where. A value of the wrong
/// type is a TypeError, a missing entry a KeyError; entries that a table does not name are ignored.
namespace der::fields {

/// A value with the name that messages call it by.
struct Entry {
  std::string_view name;
  const json::Value& value;
};

Error wrong_type(const Entry& entry, const std::string& expected);

const json::Array& list_of(const Entry& entry);

/// An object all of whose entries are read. Anything else is an AttributeError.
const json::Object& mapping_of(const Entry& entry);

/// An object of which certain entries are read. Anything else is a TypeError.
const json::Object& object_of(const Entry& entry);

void read(const Entry& entry, bool& member);
void read(const Entry& entry, double& member);
void read(const Entry& entry, std::string& member);
/// [re, im], [re], a number, or a text such as "8+3j".
void read(const Entry& entry, Complex& member);
/// Three rows of three complex values.
void read(const Entry& entry, PhaseMatrix& member);
void read(const Entry& entry, Curve& member);
void read(const Entry& entry, Zip& member);
/// Numbers, or texts that hold one.
void read(const Entry& entry, std::vector<double>& member);

template <class T>
void read(const Entry& entry, OrderedMap<std::string, T>& member) {
  for (const auto& [name, value] : mapping_of(entry)) read({name, value}, member[name]);
}

template <class T>
void read(const Entry& entry, std::optional<T>& member) {
  read(entry, member.emplace());
}

/// Takes an entry into the member of the record.
template <auto member, class Record>
void to(const Entry& entry, Record& record) {
  read(entry, record.*member);
}

/// The same, but null counts as absent.
template <auto member, class Record>
void unless_null(const Entry& entry, Record& record) {
  if (!entry.value.is_null()) read(entry, record.*member);
}

enum class Need { optional, required };
inline constexpr Need required = Need::required;

/// One entry of the objects that a kind of record is read from.
template <class Record>
struct Field {
  std::string_view name;
  void (*read)(const Entry& entry, Record& record);
  Need need = Need::optional;
};

/// Reads the entries in the order of the table, which decides the missing one that is named.
template <class Record, std::size_t size>
void read_fields(const json::Object& object, const Field<Record> (&table)[size], Record& record) {
  for (const Field<Record>& field : table) {
    const std::string name(field.name);
    if (const json::Value* value = object.find(name)) {
      field.read({field.name, *value}, record);
    } else if (field.need == Need::required) {
      throw key_error(name);
    }
  }
}

template <class Record, std::size_t size>
Record record_of(const Entry& entry, const Field<Record> (&table)[size]) {
  Record record;
  read_fields(object_of(entry), table, record);
  return record;
}

}  // namespace der::fields
