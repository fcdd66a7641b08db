/*
 * Reads and writes single entries of an annotation's dictionary. Nothing decoded is cached:
 * getters parse the entry at each call, and many fall back to a default when it is missing or of
 * the wrong type. Setters write through Put or under a Change, whose constructor and destructor
 * send the messages before and after the write, so a setter that calls another one sends nested
 * pairs. The flags go through GOViewMode, which keeps the annotation's own F apart from the one
 * that hides it. Two tables drive the subtypes and the text entries.
 */
#include "pdf/document/annotation.h"

#include "pdf/document/document.h"
#include "pdf/document/view_mode.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/copy.h"

#include <algorithm>

namespace {
struct SubtypeRow
{
    std::string_view name;
    GOAnnotation::Subtype subtype;
    std::string_view icon;
};

// Text is converted to and from a PDF text string, Bytes are stored in a string as they are, and
// Name becomes a name object.
enum class EntryForm { Text, Bytes, Name };

struct TextEntryRow
{
    GNameAtom key;
    EntryForm form;
    // What GetText returns for a missing entry, except for Name, whose default is the icon in the
    // subtype's row.
    std::string_view standard;
};
} // namespace

using Subtype = GOAnnotation::Subtype;

// In the order of the display names in messages.txt.
static constexpr int firstSubtypeMessage = 1130000;
// A row's position is added to firstSubtypeMessage, so Stamp, at index 10, is shown with message
// 1130010. Rows must not be reordered, and the order differs from that of the enum.
static constexpr SubtypeRow subtypeRows[] = {
    {"Text", Subtype::Text, "Note"},       {"Link", Subtype::Link, ""},
    {"FreeText", Subtype::FreeText, ""},   {"Line", Subtype::Line, ""},
    {"Square", Subtype::Square, ""},       {"Circle", Subtype::Circle, ""},
    {"Highlight", Subtype::Highlight, ""}, {"Underline", Subtype::Underline, ""},
    {"Squiggly", Subtype::Squiggly, ""},   {"StrikeOut", Subtype::StrikeOut, ""},
    {"Stamp", Subtype::Stamp, "Draft"},    {"Ink", Subtype::Ink, ""},
    {"Popup", Subtype::Popup, ""},         {"FileAttachment", Subtype::FileAttachment, "PushPin"},
    {"Sound", Subtype::Sound, "Speaker"},  {"Movie", Subtype::Movie, ""},
    {"Widget", Subtype::Widget, ""},       {"PrinterMark", Subtype::PrinterMark, ""},
    {"TrapNet", Subtype::TrapNet, ""},     {"", Subtype::Custom, ""},
    {"Polygon", Subtype::Polygon, ""},     {"PolyLine", Subtype::PolyLine, ""},
    {"Caret", Subtype::Caret, ""},         {"Screen", Subtype::Screen, ""},
    {"Watermark", Subtype::Watermark, ""}, {"3D", Subtype::ThreeD, ""},
};

static constexpr TextEntryRow textEntryRows[] = {
    {kNameContents, EntryForm::Text, ""}, {kNameT, EntryForm::Bytes, ""},        {kNameM, EntryForm::Bytes, ""},
    {kNameDA, EntryForm::Bytes, ""},      {kNameAS, EntryForm::Name, ""},        {kNameName, EntryForm::Name, ""},
    {kNameH, EntryForm::Name, "I"},       {kNameIT, EntryForm::Name, "Polygon"},
};

static const SubtypeRow &findSubtypeRow(const GADict &annotation)
{
    const std::string_view name = FindName(annotation, kNameSubtype).value_or(GNameAtom()).GetText();
    const SubtypeRow *row = std::ranges::find(subtypeRows, name, &SubtypeRow::name);
    // Unknown subtypes end at the Custom row. The second search is dereferenced unchecked, so that
    // row has to stay in the table.
    return row != std::end(subtypeRows) ? *row : *std::ranges::find(subtypeRows, Subtype::Custom, &SubtypeRow::subtype);
}

static const TextEntryRow &findTextEntryRow(GNameAtom key)
{
    const TextEntryRow *row = std::ranges::find(textEntryRows, key, &TextEntryRow::key);
    if (row == std::end(textEntryRows))
        throw GAExWrongObjectType();
    return *row;
}

// Sends the two messages around a change, the second one even when the change fails.
class GOAnnotation::Change
{
public:
    // The message is filled once and sent twice, so both carry the same page, dictionary and key.
    Change(const GOAnnotation &annotation, GNameAtom key)
        : events_(annotation.document_->GetEvents()), message_{.event = GODocEvent::AnnotationWillChange,
                                                               .page = annotation.GetPageIndex(),
                                                               .object = annotation.dictionary_,
                                                               .key = key}
    {
        // If this call throws, the destructor does not run: the setter is left before it writes,
        // and no second message follows.
        events_.Send(message_);
        message_.event = GODocEvent::AnnotationDidChange;
    }
    ~Change() { events_.Send(message_); }
    // A copy would send the second message once more.
    Change(const Change &) = delete;
    Change &operator=(const Change &) = delete;

private:
    GODocSignal &events_;
    GODocMessage message_;
};

static GAArray makeCorners(const GRect &rect)
{
    return GAArray::Of({rect.x0, rect.y0, rect.x1, rect.y1});
}

GOAnnotation::GOAnnotation(GODocument &document, GADict dictionary, GAObject page)
    : document_(&document), dictionary_(std::move(dictionary)), page_(std::move(page))
{
}

// The dictionary becomes an indirect object at once, so that a page or a field can refer to it.
// isNew_ lets SetPage add a P entry here but not to annotations that were read from a document.
GOAnnotation::GOAnnotation(GODocument &document, GNameAtom subtype, const GRect &rect)
    : document_(&document), dictionary_(document.GetGADoc().AddIndirect(
                                GADict{{kNameType, kNameAnnot}, {kNameSubtype, subtype}, {kNameRect, makeCorners(rect)}})),
      isNew_(true)
{
    if (subtype == kNameWidget)
        dictionary_.Put(kNameMK, GADict());
}

void GOAnnotation::SetPage(const GADict &page)
{
    page_ = page;
    // P has to be a reference to the page, so a page that is a direct object is not entered.
    if (isNew_ && !Has(kNameP) && page.IsIndirect())
        dictionary_.Put(kNameP, page);
}

int GOAnnotation::GetPageIndex() const
{
    return document_->GetPageIndex(page_);
}

void GOAnnotation::Put(GNameAtom key, const GAObject &value)
{
    // Needs a name: a temporary would send both messages before the write. The same holds for the
    // other setters.
    const Change change(*this, key);
    dictionary_.Put(key, value);
}

Subtype GOAnnotation::GetSubtype() const
{
    return findSubtypeRow(dictionary_).subtype;
}

std::string_view GOAnnotation::GetDisplayName() const
{
    return GetMessage(firstSubtypeMessage + static_cast<int>(&findSubtypeRow(dictionary_) - subtypeRows));
}

GRect GOAnnotation::GetRect() const
{
    const GAArray corners = dictionary_.GetArray(kNameRect);
    return {corners.GetNumber(0), corners.GetNumber(1), corners.GetNumber(2), corners.GetNumber(3)};
}

void GOAnnotation::SetRect(const GRect &rect)
{
    Put(kNameRect, makeCorners(rect));
}

// ---- Flags

static GOViewMode getFlagsMode(const GADict &annotation)
{
    // F is the only entry that the mode swaps, which is why Install is given a single value.
    return {annotation, kNameUsingAltFlags, {kNameF}};
}

int GOAnnotation::GetFlags() const
{
    return static_cast<int>(getFlagsMode(dictionary_).GetOwnEntries().FindInteger(kNameF).value_or(0));
}

void GOAnnotation::SetFlags(int flags)
{
    const Change change(*this, kNameF);
    // The own flags must be back in place before F is written, or the new value would replace the
    // hiding one. With own flags 4 the hidden annotation has 6 in F; SetFlags(1) restores 4,
    // writes 1 and then installs 3, while GetFlags returns 1.
    const bool wasHidden = RestoreFlags();
    dictionary_.Put(kNameF, flags);
    if (wasHidden)
        UseAlternativeFlags();
}

void GOAnnotation::UseAlternativeFlags()
{
    const Change change(*this, kNameF);
    getFlagsMode(dictionary_).Install({GetFlags() | hiddenFlag});
}

bool GOAnnotation::RestoreFlags()
{
    GOViewMode mode = getFlagsMode(dictionary_);
    // Messages are sent only if there is something to restore. The optional lives until after
    // Restore has run, so the second message follows the change.
    std::optional<Change> change;
    if (mode.IsActive())
        change.emplace(*this, kNameF);
    return mode.Restore();
}

// ---- Entries

std::string GOAnnotation::GetText(GNameAtom key) const
{
    const TextEntryRow &row = findTextEntryRow(key);
    // An entry of the wrong type counts as missing: a string under H is ignored and gives "I".
    if (const auto name = FindName(dictionary_, key); name && row.form == EntryForm::Name)
        return std::string(name->GetText());
    if (const auto string = FindString(dictionary_, key); string && row.form != EntryForm::Name)
        return row.form == EntryForm::Text ? string->GetText() : string->GetBytes();
    // A Stamp without a Name entry gives "Draft", a Text annotation "Note".
    return std::string(key == kNameName ? findSubtypeRow(dictionary_).icon : row.standard);
}

void GOAnnotation::SetText(GNameAtom key, std::string_view text)
{
    // Empty text is stored as an empty string or name and does not remove the entry.
    switch (findTextEntryRow(key).form) {
    case EntryForm::Text:
        return Put(key, GAString::FromText(text));
    case EntryForm::Bytes:
        return Put(key, GAString(std::string(text)));
    case EntryForm::Name:
        return Put(key, GNameAtom(text));
    }
}

bool GOAnnotation::GetBool(GNameAtom key) const
{
    // The default depends on the key: A counts as true when it is missing or is something other
    // than a boolean, such as a dictionary, while Open counts as false.
    return FindBool(dictionary_, key).value_or(key == kNameA);
}

void GOAnnotation::SetBool(GNameAtom key, bool value)
{
    Put(key, value);
}

std::vector<double> GOAnnotation::GetColor(GNameAtom key) const
{
    return GetNumbers(dictionary_.Get(key));
}

void GOAnnotation::SetColor(GNameAtom key, std::span<const double> components)
{
    Put(key, MakeNumberArray(components));
}

static std::vector<GPoint> readPoints(const GAObject &array)
{
    const std::vector<double> numbers = GetNumbers(array);
    std::vector<GPoint> points;
    // A last number without a partner is dropped, so five numbers give two points. Adding to i,
    // rather than subtracting from the size, keeps an empty list from wrapping around.
    for (std::size_t i = 0; i + 1 < numbers.size(); i += 2)
        points.push_back({numbers[i], numbers[i + 1]});
    return points;
}

std::vector<GPoint> GOAnnotation::GetPoints(GNameAtom key) const
{
    std::vector<GPoint> points = readPoints(dictionary_.Get(key));
    // A line has two points, whatever the file says.
    if (key == kNameL)
        points.resize(2);
    return points;
}

void GOAnnotation::SetPoints(GNameAtom key, std::span<const GPoint> points)
{
    GAArray numbers;
    for (const GPoint point : points) {
        numbers.Append(point.x);
        numbers.Append(point.y);
    }
    Put(key, numbers);
}

std::optional<GADict> GOAnnotation::GetDict(GNameAtom key) const
{
    return dictionary_.FindDict(key);
}

void GOAnnotation::SetDict(GNameAtom key, const std::optional<GADict> &value)
{
    // The null object stands for removal.
    Put(key, value ? GAObject(*value) : GAObject());
}

// The dash array follows the two radii and the width.
static constexpr int dashIndex = 3;

GOAnnotation::Border GOAnnotation::GetBorder() const
{
    const auto border = dictionary_.FindArray(kNameBorder);
    if (!border)
        return {};
    return {border->GetNumber(0), border->GetNumber(1), border->GetNumber(2), GetNumbers(border->Get(dashIndex))};
}

void GOAnnotation::SetBorder(const Border &border)
{
    const Change change(*this, kNameBorder);
    // Refills the array that is already there, so whatever else refers to it sees the new border
    // as well.
    GAArray array = GetOrCreateArray(dictionary_, kNameBorder);
    array.RemoveAll();
    for (const double number : {border.horizontalRadius, border.verticalRadius, border.width})
        array.Append(number);
    // A solid border is written as three numbers only, and GetBorder reads it back with an empty
    // dash.
    if (!border.dash.empty())
        array.Append(MakeNumberArray(border.dash));
}

int GOAnnotation::GetQuadding() const
{
    return static_cast<int>(dictionary_.FindInteger(kNameQ).value_or(0));
}

void GOAnnotation::SetQuadding(int quadding)
{
    Put(kNameQ, quadding);
}

std::pair<GNameAtom, GNameAtom> GOAnnotation::GetLineEndings() const
{
    const GAArray endings = dictionary_.FindArray(kNameLE).value_or(GAArray());
    // It takes two names or none: a single name instead of an array, or an array with one name,
    // gives None for both ends.
    if (endings.Get(0).GetType() != GAType::Name || endings.Get(1).GetType() != GAType::Name)
        return {kNameNone, kNameNone};
    return {endings.GetName(0), endings.GetName(1)};
}

void GOAnnotation::SetLineEndings(GNameAtom start, GNameAtom end)
{
    Put(kNameLE, GAArray::Of({start, end}));
}

std::vector<GPathData> GOAnnotation::GetInkList() const
{
    std::vector<GPathData> paths;
    for (const GAObject &stroke : GetElements(dictionary_.Get(kNameInkList))) {
        // Added before its points are read, so a stroke without points still gives an empty path
        // and the result keeps the positions of InkList.
        GPathData &path = paths.emplace_back();
        // The numbers 0 0 5 5 9 0 become a MoveTo and two LineTo segments.
        for (const GPoint point : readPoints(stroke))
            path.push_back({path.empty() ? GPathSegment::MoveTo : GPathSegment::LineTo, {point}});
    }
    return paths;
}

GOAnnotation::ActionKind GOAnnotation::GetActionKind() const
{
    const GAObject kind = GetDict(kNameA).value_or(GADict()).Get(kNameS);
    if (kind == kNameGoToR)
        return ActionKind::GoToRemote;
    if (kind == kNameLaunch)
        return ActionKind::Launch;
    return kind == kNameURI ? ActionKind::URI : ActionKind::Other;
}

std::optional<GOAnnotation> GOAnnotation::GetPopup() const
{
    const auto popup = GetDict(kNamePopup);
    // The popup is taken to lie on the same page as this annotation; its own P entry is not read.
    return popup ? std::optional(GOAnnotation(*document_, *popup, page_)) : std::nullopt;
}

// ---- Appearances

static GNameAtom getAppearanceKey(GOAnnotation::Appearance kind)
{
    // Indexed by Appearance, so the order must stay Normal, Down, Rollover.
    constexpr GNameAtom keys[] = {kNameN, kNameD, kNameR};
    return keys[static_cast<int>(kind)];
}

GAObject GOAnnotation::GetAppearance(Appearance kind) const
{
    // Null when the entry is missing. The normal appearance does not stand in for a missing Down
    // or Rollover one, so callers have to fall back themselves.
    return GetDict(kNameAP).value_or(GADict()).Get(getAppearanceKey(kind));
}

std::vector<std::string> GOAnnotation::GetAppearanceStates(Appearance kind) const
{
    std::vector<std::string> states;
    if (const GAObject appearance = GetAppearance(kind); appearance.IsDict()) {
        GNameAtom state;
        for (GADictIterator keys{GADict(appearance)}; keys.NextKey(state);)
            states.emplace_back(state.GetText());
    }
    return states;
}

std::optional<GAStream> GOAnnotation::GetAppearanceStream(std::string_view state, Appearance kind) const
{
    const GAObject appearance = GetAppearance(kind);
    const GAObject form = appearance.IsDict() ? GADict(appearance).Get(GNameAtom(state)) : appearance;
    // This also covers a state that the dictionary lacks, since null is not a stream.
    if (form.GetType() != GAType::Stream || GADict(form).Get(kNameSubtype) != kNameForm)
        return std::nullopt;
    return GAStream(form);
}

void GOAnnotation::SetAppearanceStream(const GAStream &form, std::string_view state, Appearance kind)
{
    const Change change(*this, kNameAP);
    GADict appearances = GetOrCreateDict(dictionary_, kNameAP, GAPlacement::Indirect);
    // Replaces whatever stood under this kind, including a dictionary with all its states.
    if (state.empty())
        return appearances.Put(getAppearanceKey(kind), form);
    // The first message is out by now, and AP may have just been created. The throw leaves the
    // single stream in place, and the second message is still sent.
    if (GetAppearance(kind).GetType() == GAType::Stream)
        throw GAExWrongObjectType();
    GetOrCreateDict(appearances, getAppearanceKey(kind)).Put(GNameAtom(state), form);
}

// ---- Widgets

std::optional<GOInteractiveFormField> GOAnnotation::GetField() const
{
    // A widget merged with its field carries the field's name in T. The subtype is checked as well
    // because T in markup annotations is a title and not a field name.
    const std::optional<GADict> field = Has(kNameT) ? dictionary_ : GetDict(kNameParent);
    if (!field || GetSubtype() != Subtype::Widget)
        return std::nullopt;
    return GOInteractiveFormField(*field);
}

void GOAnnotation::SetField(const GOInteractiveFormField &field, bool merge)
{
    GADict target = field.GetDictionary();
    if (!merge) {
        // Both directions are needed: Kids leads from the field to the widget, and Parent is what
        // GetField follows back.
        GetOrCreateArray(target, kNameKids, GAPlacement::Indirect).Append(dictionary_);
        return Put(kNameParent, target);
    }
    GNameAtom key;
    GAObject value;
    // Where both dictionaries have a key, the widget's value wins. Values are copied because the
    // field may belong to another document.
    for (GADictIterator entries(dictionary_); entries.Next(key, value);)
        target.Put(key, CopyToDocument(value, target.GetDocument()));
    // Only this object moves to the field's dictionary. Copies made earlier still view the old
    // one, and so would a page that already lists it.
    dictionary_ = target;
}
