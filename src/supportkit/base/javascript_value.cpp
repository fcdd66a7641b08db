/*
 * Measures a script's value before converting it. A new ValueMeasure walks the value with fits(),
 * which calls itself through itemsFit() and propertiesFit() and gives up once the depth or the
 * number of values passes its limit. Only a value that fits reaches toVariant().
 */
#include "supportkit/base/javascript_value.h"

#include <QJSValueIterator>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace {

constexpr qsizetype deepestValue = 100;
constexpr qint64 mostItemsOfValue = 1'000'000;

// Walks a value as QJSValue::toVariant does, which recurses without a limit.
class ValueMeasure
{
public:
    bool fits(const QJSValue &value)
    {
        // An array of three numbers takes four from the budget, one of them for itself. An object
        // that is reached by two paths counts twice.
        if (--m_itemsLeft < 0)
            return false;
        if (!value.isObject() || value.isQObject() || isBeingWalked(value))
            return true;
        // m_path holds the objects around this one, so 100 may be nested and the next fails.
        if (m_path.size() == deepestValue)
            return false;
        m_path.append(value);
        const bool contentFits = value.isArray() ? itemsFit(value) : propertiesFit(value);
        m_path.removeLast();
        return contentFits;
    }

private:
    // The conversion ends a cycle by itself.
    bool isBeingWalked(const QJSValue &value) const
    {
        return std::ranges::any_of(m_path, [&](const QJSValue &outer) { return outer.strictlyEquals(value); });
    }

    bool itemsFit(const QJSValue &array)
    {
        const quint32 length = array.property(u"length"_s).toUInt();
        for (quint32 i = 0; i < length; ++i)
            if (!fits(array.property(i)))
                return false;
        return true;
    }

    bool propertiesFit(const QJSValue &object)
    {
        for (QJSValueIterator property(object); property.next();)
            if (!fits(property.value()))
                return false;
        return true;
    }

    QList<QJSValue> m_path;
    qint64 m_itemsLeft = mostItemsOfValue;
};

} // namespace

std::optional<QVariant> variantFromJavaScript(const QJSValue &value)
{
    if (!ValueMeasure().fits(value))
        return std::nullopt;
    return value.toVariant();
}
