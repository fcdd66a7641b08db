#pragma once

#include <QRegularExpression>

// An expression as metadata fields hold it: a plain pattern, or a literal of JavaScript, "/pattern/" or "/pattern/i".
class JSRegExp : public QRegularExpression
{
public:
    explicit JSRegExp(const QString &text);
    [[nodiscard]] bool exactMatch(const QString &value) const; // the whole value
};
