// Texts that stand for numbers, truth values and dates, as people and programs write them.
#pragma once

#include <QDateTime>
#include <QString>
#include <QVariant>

#include <optional>

std::optional<double> readNumber(const QVariant &value); // "0.375" and "3/8"
bool readTruth(const QVariant &value);                   // "true", "yes", "1"; everything else is false
QString fractionText(double number);                     // "3/8"

// A date counts as precisely as it was written: "2024-05-02" is a whole day.
struct TypedDate
{
    QDateTime time, end; // invalid when the text is no date; the end is the first moment after it
};
TypedDate readDate(const QVariant &value);
QVariant dateOrNull(const QVariant &value);
