#pragma once

#include <QRegularExpression>

// An expression as metadata fields hold it: a plain pattern, or a literal of JavaScript, "/pattern/" or "/pattern/i".
class JSRegExp : public QRegularExpression
{
public:
    explicit JSRegExp(const QString &text);

    // True when the expression matches the whole value.
    [[nodiscard]] bool exactMatch(const QString &value) const;
};
