#pragma once

#include <QVariant>
#include <QWidget>

#include <functional>

namespace GuiLib {

// A list with Add and Remove beside a form for the entry in hand: data fields, e-mail information, accounts, metadata fields,
// wizard pages. An entry lives in its row: equal names never share one.
class EntryList : public QWidget
{
public:
    struct Form
    {
        QWidget *widget;
        std::function<void(const QVariant &)> show;
        std::function<QVariant()> read;
        std::function<QString(const QVariant &)> rowText;
    };
    EntryList(const Form &form, std::function<QVariant(const QVariantList &present)> makeEntry);
    QVariantList entries() const;
    void setEntries(const QVariantList &entries);
};

} // namespace GuiLib
