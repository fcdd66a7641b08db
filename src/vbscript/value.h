// What a variable of a script can hold, and how one kind becomes another. All of it stays in the thread of its interpreter.
#pragma once

#include "platform/automation.h"

#include <QDateTime>
#include <QString>

#include <memory>
#include <optional>
#include <variant>
#include <vector>

namespace vbs {

struct Empty
{
};
struct Null
{
};
struct Date
{
    double day = 0;
}; // days since 30 December 1899; the fraction is the time of day
struct ArrayData;
using Array = std::shared_ptr<ArrayData>; // copied when it is stored, see storable()

class Value : public std::variant<Empty, Null, bool, qint32, double, Date, QString, Array, platform::DispatchPtr>
{
public:
    using variant::variant;
    template<class Kind>
    bool is() const
    {
        return std::holds_alternative<Kind>(*this);
    }
    template<class Kind>
    const Kind &as() const
    {
        return std::get<Kind>(*this);
    }
};

// A place that holds a value: a variable, an element of an array (which keeps its array alive), or a temporary one.
using Cell = std::shared_ptr<Value>;

struct ArrayData
{
    std::vector<int> sizes; // of each dimension; none for a dynamic array that has no elements yet
    std::vector<Value> items;

    static Array make(std::vector<int> sizes);
    static Array fromValues(std::vector<Value> values);
    void resize(std::vector<int> newSizes);                 // what exists in both sizes stays where it is
    size_t position(const std::vector<int> &indexes) const; // error 9 outside the bounds
};

// An error of the running script: what "On Error Resume Next" passes over and the Err object shows.
struct Failure
{
    int code = 0;
    QString description, source;
    int line = 0, column = 0; // of the innermost statement that it ended
};
Failure failureOf(int code); // with the language's own text
[[noreturn]] void fail(int code);
[[noreturn]] void fail(int code, const QString &description);
void requireTextLength(qint64 characters); // error 7 for texts that would take the memory of the others

QString toText(const Value &value);
double toNumber(const Value &value);
qint32 toInteger(const Value &value); // rounded to the even neighbour
bool toBool(const Value &value);
Date toDate(const Value &value);
std::optional<double> readNumber(const QString &text); // "1.5", "&HFF"
std::optional<Date> readDate(const QString &text);
int fullYear(int year); // 24 is 2024, 99 is 1999

Value wholeOr(double number); // as an integer when it is one
Value invoke(const platform::DispatchPtr &object, const QString &member, platform::Dispatch::Access access,
             const QVariantList &arguments = {}); // what the object throws becomes a Failure
Value plainValue(const Value &value);             // an object gives its default member, the one without a name
Value storable(Value value);                      // arrays have one owner: a shared one is copied
QDateTime toDateTime(Date date);                  // in UTC, so that every day has 24 hours
Date fromDateTime(const QDateTime &time);

Value fromVariant(const QVariant &variant);
QVariant toVariant(const Value &value);

} // namespace vbs
