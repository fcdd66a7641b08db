#include "pdf/document/form_copy.h"

#include "pdf/document/content_lexer.h"
#include "pdf/document/document.h"
#include "pdf/objects/compare.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/parser.h"
#include "pdf/objects/syntax.h"

#include <algorithm>

namespace {
// Takes the fonts along that default appearances such as "/Helv 12 Tf 0 g" name.
class FormFonts
{
public:
    FormFonts(const GADict &form, const GADict &resources, GACloneStrategy &strategy)
        : source_(form.FindDict(kNameDR).value_or(GADict()).FindDict(kNameFont).value_or(GADict())),
          target_(GetOrCreateDict(resources, kNameFont)), strategy_(strategy)
    {
    }

    // Gives the dictionary's default appearance the names that the fonts have in the target.
    void Translate(GADict holder);

private:
    GNameAtom Take(GNameAtom name);

    GADict source_;
    GADict target_;
    GACloneStrategy &strategy_;
    std::map<std::string_view, GNameAtom> names_;
};
} // namespace

// Another file's font may have the name already.
GNameAtom FormFonts::Take(GNameAtom name)
{
    const GAObject font = source_.Get(name);
    if (font.IsNull())
        return name;
    const auto [place, isNew] = names_.try_emplace(name.GetText(), name);
    if (!isNew)
        return place->second;
    GNameAtom &taken = place->second;
    for (int i = target_.GetCount(); target_.HasKey(taken) && !IsEquivalent(target_.Get(taken), font); ++i)
        taken = GNameAtom(std::string(name.GetText()) + "_" + std::to_string(i));
    if (!target_.HasKey(taken))
        target_.Put(taken, strategy_.Clone(font));
    return taken;
}

void FormFonts::Translate(GADict holder)
{
    const auto appearance = FindString(holder, kNameDA);
    if (!appearance)
        return;
    const std::string &text = appearance->GetBytes();
    std::string translated;
    std::uint64_t position = 0;
    for (std::size_t name; (name = text.find('/', position)) != text.npos;) {
        GAParser parser(text, name);
        const GNameAtom font = Take(parser.ParseObject().GetName());
        translated.append(text, position, name - position).append("/").append(EscapeName(font.GetText()));
        position = parser.GetPosition();
    }
    translated.append(text, position);
    if (translated != text)
        holder.Put(kNameDA, GAString(translated));
}

// Signatures are never drawn by readers. Listed, they would be reported as broken.
static bool isDrawnByReaders(const GADict &field, bool isOutdated)
{
    const GAObject appearance = field.FindDict(kNameAP).value_or(GADict()).Get(kNameN);
    return field.Get(kNameSubtype) == kNameWidget && (isOutdated || appearance.IsNull()) &&
           GOInteractiveFormField(field).GetFieldType() != kNameSig;
}

// The fields of one file may have the names of another one's, which would make them one field with one value. So each further
// file gets a field of its own around them.
static GADict makeGroup(const GADoc &target, GAArray fields, const GADict &resources)
{
    const std::string name = "Form " + std::to_string(fields.GetCount() + 1);
    GADict group(target.AddIndirect(GADict{{kNameT, GAString::FromText(name)}}));
    // Some readers look for the fonts of a field that has a parent only there.
    if (resources.IsIndirect())
        group.Put(kNameDR, resources);
    fields.Append(group);
    return group;
}

// Returns the copied top-level fields, each followed by all below it, that readers draw.
static std::vector<std::vector<GADict>> findDrawnFields(const GADict &form, const GACloneStrategy &strategy, bool isOutdated)
{
    std::vector<std::vector<GADict>> drawn;
    GAVisitedSet visited;
    for (const GAObject &copy : strategy.FindCopiesOfElements(form.FindArray(kNameFields).value_or(GAArray()))) {
        if (!copy.IsDict() || !visited.Enter(copy))
            continue;
        std::vector<GADict> tree = CollectFieldTrees({GADict(copy)});
        if (std::ranges::any_of(tree, [&](const GADict &member) { return isDrawnByReaders(member, isOutdated); }))
            drawn.push_back(std::move(tree));
    }
    return drawn;
}

static bool isCompositeFont(const GADict &fonts, const GAObject &name)
{
    return name.GetType() == GAType::Name && fonts.FindDict(name.GetName()).value_or(GADict()).Get(kNameSubtype) == kNameType0;
}

// Returns the codes that an appearance shows, or nothing when those of its font need not be characters, or when it shows a
// picture, such as a bar code.
static std::optional<std::string> readShownText(const GAStream &appearance)
{
    const std::string contents = appearance.GetData();
    const GADict resources = appearance.GetDict().FindDict(kNameResources).value_or(GADict());
    const GADict fonts = resources.FindDict(kNameFont).value_or(GADict());
    GOContentLexer lexer(contents);
    std::string text;
    bool isComposite = false;
    for (GOOperation operation; lexer.Next(operation);) {
        if (operation.name == "Do" || operation.name == "BI")
            return std::nullopt;
        if (operation.name == "Tf" && !operation.operands.empty())
            isComposite = isCompositeFont(fonts, operation.operands.front());
        for (const GAObject &operand : operation.operands)
            for (const GAObject &part : operand.IsArray() ? GetElements(operand) : std::vector{operand}) {
                if (part.GetType() != GAType::String)
                    continue;
                if (isComposite || GAString(part).IsHex() || GAString(part).GetBytes().find('\0') != std::string::npos)
                    return std::nullopt;
                text += GAString(part).GetBytes();
            }
    }
    return text;
}

// Encodings differ in all but these characters.
static std::string keepPlainCharacters(std::string text)
{
    std::erase_if(text, [](char character) { return character <= ' ' || character > '~'; });
    return text;
}

// A list may show another text than the value that it stands for.
static std::string getValueText(const GOInteractiveFormField &field, const GAString &value)
{
    for (const GAObject &option : GetElements(field.GetInherited(kNameOpt)))
        if (option.IsArray() && IsEquivalent(GAArray(option).Get(0), value) && GAArray(option).Get(1).GetType() == GAType::String)
            return GAArray(option).GetString(1).GetText();
    return value.GetText();
}

// True when a text field or list has another value than this text.
static bool hasOtherValue(const GOInteractiveFormField &field, const std::string &shown)
{
    const GAObject value = field.GetInherited(kNameV);
    // Several entries of a list may be chosen.
    if (!value.IsNull() && value.GetType() != GAType::String)
        return shown.empty();
    const std::string text = value.IsNull() ? std::string() : getValueText(field, GAString(value));
    if (shown.empty())
        return !text.empty();
    const std::string plainShown = keepPlainCharacters(shown);
    const std::string plainText = keepPlainCharacters(text);
    // A list shows what else can be chosen, too.
    return field.GetFieldType() == kNameCh ? plainShown.find(plainText) == plainShown.npos : plainShown != plainText;
}

// Some readers would draw a password anew as it is, in place of the asterisks.
static bool isPassword(const GOInteractiveFormField &field)
{
    constexpr int passwordFlag = 1 << 13;
    const GAObject flags = field.GetInherited(kNameFf);
    return flags.GetType() == GAType::Number && (flags.GetInteger() & passwordFlag);
}

static bool showsOldValue(const GOInteractiveFormField &field, const GAObject &appearance)
{
    const GNameAtom type = field.GetFieldType();
    if (appearance.GetType() != GAType::Stream || !(type == kNameTx || type == kNameCh))
        return false;
    try {
        const auto shown = readShownText(GAStream(appearance));
        return shown && !isPassword(field) && hasOtherValue(field, *shown);
    } catch (const GException &) {
        return false;
    }
}

static GAObject getNormalAppearance(const GADict &field)
{
    return field.FindDict(kNameAP).value_or(GADict()).Get(kNameN);
}

// Some programs leave it to readers to draw the fields. LibreOffice gives them appearances without the value, LaTeX some without
// the tick of a button, and programs that fill in forms leave those of the former values. Beside the fields of another file,
// which must not be drawn anew, readers would keep these. They always draw a field that has none.
static void dropOutdatedAppearance(GADict field)
{
    GAObject shown = getNormalAppearance(field);
    if (const auto state = FindName(field, kNameAS); shown.IsDict() && state)
        shown = GADict(shown).Get(*state);
    if (shown.IsDict() || showsOldValue(GOInteractiveFormField(field), shown))
        field.Put(kNameAP, {});
}

// In the forms of LaTeX, only the value of a group tells which of its buttons is chosen. Readers that don't draw the buttons anew
// would show all of them as chosen. The form lists only the first one.
static void markChosenButtons(GODocument &document, int first, int end)
{
    for (int i = first; i < end; ++i)
        for (GADict widget : GetDicts(document.GetPage(i).GetDictionary().Get(kNameAnnots))) {
            const GAObject states = getNormalAppearance(widget);
            if (!states.IsDict() || widget.HasKey(kNameAS))
                continue;
            const GAObject value = GOInteractiveFormField(widget).GetInherited(kNameV);
            const bool isChosen = value.GetType() == GAType::Name && GADict(states).HasKey(value.GetName());
            widget.Put(kNameAS, isChosen ? value.GetName() : kNameOff);
        }
}

static void addFields(const std::vector<std::vector<GADict>> &trees, const GADict &from, const GADoc &target,
                      GACloneStrategy &strategy)
{
    const GADict form = GetOrCreateDict(target.GetRoot(), kNameAcroForm, GAPlacement::Indirect);
    const GADict resources = GetOrCreateDict(form, kNameDR, GAPlacement::Indirect);
    const GAArray fields = GetOrCreateArray(form, kNameFields);
    const bool isFirst = fields.GetCount() == 0;
    GADict holder = isFirst ? form : makeGroup(target, fields, resources);
    holder.Put(kNameDA, strategy.Clone(from.Get(kNameDA)));
    // Without an alignment here, the fields of a further file would take that of the first one's form.
    holder.Put(kNameQ, from.FindInteger(kNameQ).value_or(0));
    FormFonts fonts(from, resources, strategy);
    fonts.Translate(holder);
    GAArray list = isFirst ? fields : GetOrCreateArray(holder, kNameKids);
    for (const std::vector<GADict> &tree : trees) {
        for (const GADict &member : tree)
            fonts.Translate(member);
        list.Append(tree.front());
        if (!isFirst)
            GADict(tree.front()).Put(kNameParent, holder);
    }
}

// True when one of these pages has a field with an appearance, or one without.
static bool hasField(GODocument &document, int first, int end, bool hasAppearance)
{
    for (int i = first; i < end; ++i)
        for (const GADict &annotation : GetDicts(document.GetPage(i).GetDictionary().Get(kNameAnnots)))
            if (annotation.Get(kNameSubtype) == kNameWidget && annotation.HasKey(kNameAP) == hasAppearance)
                return true;
    return false;
}

// Readers cannot read a damaged form either. It is only needed for fields without an appearance.
static GADict readForm(const GODocument &source, GODocument &target, int index, int end)
{
    try {
        GADict form = source.GetGADoc().GetRoot().FindDict(kNameAcroForm).value_or(GADict());
        form.Get(kNameFields);
        return form;
    } catch (const GException &) {
        if (hasField(target, index, end, false))
            throw;
        return {};
    }
}

void CopyForm(GODocument &source, GODocument &target, int index, int count, GACloneStrategy &strategy)
{
    const int end = index + count;
    const GADict from = readForm(source, target, index, end);
    const bool isOutdated = FindBool(from, kNameNeedAppearances).value_or(false);
    const std::vector<std::vector<GADict>> drawn = findDrawnFields(from, strategy, isOutdated);
    if (isOutdated) {
        markChosenButtons(target, index, end);
        for (const std::vector<GADict> &tree : drawn)
            std::ranges::for_each(tree, dropOutdatedAppearance);
    }
    if (!drawn.empty())
        addFields(drawn, from, target.GetGADoc(), strategy);
    auto form = target.GetGADoc().GetRoot().FindDict(kNameAcroForm);
    if (!form)
        return;
    // Readers draw either all fields of a file anew or none. Those of other files may look different then.
    bool isRedrawn = FindBool(*form, kNameNeedAppearances).value_or(false);
    if (isOutdated)
        isRedrawn = isRedrawn || !(hasField(target, 0, index, true) || hasField(target, end, target.GetPageCount(), true));
    else
        isRedrawn = isRedrawn && !hasField(target, index, end, true);
    form->Put(kNameNeedAppearances, isRedrawn ? GAObject(true) : GAObject());
}
