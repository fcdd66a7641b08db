// What a variable of a script can hold, and how one kind becomes another. All of it stays in the thread of its interpreter.
// A conversion that is not possible throws a Failure.
#pragma once

#include "platform/automation.h"
#include "vbscript/errors.h"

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
    // Days since 30 December 1899; the fraction is the time of day.
    double day = 0;
};
struct ArrayData;

// Each variable has an array of its own; see storable().
using Array = std::shared_ptr<ArrayData>;

// Tells apart the types of the language that share one representation here.
enum class Subtype : quint8 {
    // A qint32 is then an Integer when it fits 16 bits and a Long otherwise.
    Plain,
    Byte,
    Long,
    Single,
    Currency,
    // An Empty that stands for an argument which was left out.
    Omitted,
    // A text made by ChrB or its kin, whose last character holds only one byte.
    OddBytes
};

class Value : public std::variant<Empty, Null, bool, qint32, double, Date, QString, Array, platform::DispatchPtr>
{
public:
    using variant::variant;
    Value(variant content, Subtype subtype) : variant(std::move(content)), subtype(subtype) {}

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
    bool isObject() const { return is<platform::DispatchPtr>(); }

    Subtype subtype = Subtype::Plain;
};

// A place that holds a value: a variable, an element of an array (which keeps its array alive), or a temporary one.
using Cell = std::shared_ptr<Value>;
using Cells = std::vector<Cell>;

struct ArrayData
{
    ~ArrayData();
    static Array make(std::vector<int> sizes);
    static Array fromValues(std::vector<Value> values);

    // Keeps the elements. Only the last dimension may change.
    void resize(std::vector<int> newSizes);

    // Where the element lies in `items`; fails outside the bounds.
    size_t position(const std::vector<int> &indexes) const;

    // The number of elements in each dimension. A dynamic array has no dimensions before its first ReDim.
    std::vector<int> sizes;
    // The first index runs fastest.
    std::vector<Value> items;
    // True for an array that Dim has given its size.
    bool isFixed = false;
};

// The numbers are those of VarType.
enum class Type {
    Empty = 0,
    Null = 1,
    Integer = 2,
    Long = 3,
    Single = 4,
    Double = 5,
    Currency = 6,
    Date = 7,
    String = 8,
    Object = 9,
    Boolean = 11,
    Byte = 17,
    Array = 8204
};
Type typeOf(const Value &value);

// The number as a value of a numeric type, rounded to it. Fails when it is out of the type's range.
Value numberAs(Type type, double number);

// The same, but a whole number that is too large for its type grows to Long and then to Double.
Value numberAtLeast(Type type, double number);

QString toText(const Value &value);
double toNumber(const Value &value);

// Halves are rounded to the even neighbour.
qint32 toInteger(const Value &value);

bool toBool(const Value &value);
Date toDate(const Value &value);

// The bytes of a text in UTF-16, low byte first, and the way back.
QByteArray toBytes(const Value &value);
Value fromBytes(QByteArray bytes);

// Reads forms such as "1.5", "1,234.50" and "&HFF".
std::optional<double> readNumber(const QString &text);

// The same, and "true" and "false" in any letter case.
std::optional<double> readNumberOrTruth(const QString &text);

std::optional<Date> readDate(const QString &text);

// Completes a year of two digits: 24 is 2024, and 99 is 1999.
int fullYear(int year);

// The result is in UTC, so that every day has 24 hours.
QDateTime toDateTime(Date date);

Date fromDateTime(const QDateTime &time);

// Fails for a text that would take the memory of the rest of the server.
void requireTextLength(qint64 characters);

// Fails for an array or a list of more items than a script may have.
void requireItemCount(qint64 items);

// The value ready to be put into a variable: an array that has another owner is copied.
Value storable(Value value);

// Destroys the content of a container without recursion, however deeply further containers are nested in it.
void dispose(std::vector<Value> values);

// A value that the host only keeps for a later script; fromVariant unpacks it.
struct KeptValue
{
    Value value;
};

// Values on their way from and to the host. An array becomes one list for each dimension.
Value fromVariant(const QVariant &variant);
QVariant toVariant(const Value &value);

} // namespace vbs
