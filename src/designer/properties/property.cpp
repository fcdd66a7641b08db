/*
 * Models the fields of a flow element, or of the flow itself, as a tree of properties in which
 * each field hangs under the one it depends on. Definitions are read from the flow's objects, and
 * PropertyCollection sorts them into the tree. Which children are visible follows from the value
 * of their master. A new value passes through enter(), which checks it, brings it into its stored
 * form and reports the change at the root of the tree. For several elements at once,
 * commonProperties() reduces their trees to one that keeps what they share.
 */
#include "designer/properties/property.h"

#include "corekit/flow/validation.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/values/validators.h"
#include "designer/properties/editor_table.h"
#include "designer/properties/property_values.h"
#include "designer/widgets/languages.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QIntValidator>
#include <QLocale>
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using ZECore::FlowObject, ZECore::FlowObjectField, ZECore::XMLValues, ZECore::XMLKey;

namespace GuiLib {

namespace {

// Limits the value shown in a tool tip, which could else be a whole script or long text.
constexpr int mostSummaryCharacters = 2000;

// The numbers that a field accepts, both ends included.
struct Range
{
    // The range without a tag is that of all other fields.
    QString tag;
    int lowest;
    int highest;
};

// The first row that fits wins, so the row without a tag must stay last. The FTP port refuses 0
// and 70000, the proxy port takes 0, and a field that isn't listed refuses -1.
std::unique_ptr<QValidator> numberValidator(const QString &tag)
{
    const Range ranges[] = {
        {XMLKey::CORNERINGFACTOR, -90, 90},
        {XMLKey::SETJOBPRIORITY, -999999999, 999999999},
        {XMLKey::DAYOFMONTHWINDOW, 1, 31},
        {XMLValues::UP_IC_QUILLONPORT, 49152, 65535},
        {XMLValues::UP_IC_PICTORAPORT, 49152, 65535},
        {XMLKey::FTPPORT, 1, 65535},
        {XMLValues::UP_MS_SMTPPORT, 1, 65535},
        {XMLValues::UP_FP_PROXYPORT, 0, 65535},
        {{}, 0, 999999},
    };
    // The server would read "1.000" as 1 and "1,000" as no number.
    QLocale plain = QLocale::c();
    plain.setNumberOptions(QLocale::RejectGroupSeparator);
    for (const Range &range : ranges) {
        if (!range.tag.isEmpty() && range.tag != tag)
            continue;
        auto validator = std::make_unique<QIntValidator>(range.lowest, range.highest);
        // The validator would else follow the user's locale, in which a point or comma may
        // separate groups.
        validator->setLocale(plain);
        return validator;
    }
    // Not reached while the table ends with the row that fits all tags.
    return nullptr;
}

// Takes 0830 for 08:30.
struct TypedTimeValidator : ZECore::TimeValidator
{
    // Changes the caller's text, so enter() stores the form with the colon. Only exactly four
    // digits are touched: "830" goes on to the base class as it is.
    State validate(QString &text, int &position) const override
    {
        static const QRegularExpression digits(u"^\\d{4}$"_s);
        if (digits.match(text).hasMatch())
            text.insert(2, u':');
        return TimeValidator::validate(text, position);
    }
};

// The server would take what it can't read for all levels.
struct LevelsValidator : QValidator
{
    // Intermediate and not Invalid, so that a line edit lets one go on typing. enter() still
    // refuses such a text, as it takes nothing but Acceptable.
    State validate(QString &text, int &) const override { return ZECore::parseLevels(text) ? Acceptable : Intermediate; }
};

// A field's subtype is the editor that made its value. Where it is empty, the constructor of
// IProperty guesses one.
PropertyDefinition definitionOf(const FlowObjectField &field)
{
    return {.tag = field.getName(),
            .name = field.getProperty(XMLKey::LOCALIZEDTAGNAME),
            .type = field.getProperty(XMLKey::TYPE),
            .editors = field.getProperty(XMLKey::EDITOR),
            .toolTip = field.getProperty(XMLKey::TOOLTIP),
            .value = field.getValue(),
            .editor = field.getSubType(),
            .dependsOn = field.getProperty(XMLKey::DEPENDENCY),
            .dependsValue = field.getProperty(XMLKey::DEPENDENCYVALUE),
            .condition = field.getProperty(XMLKey::DEPENDENCYCONDITION)};
}

// Empties each property of the subtree whose value or editor is not the same in all the other
// trees: 10, 10 and 20 leave it empty. The trees must have passed propertiesMatch() first, since
// the match is used without a test for null.
void emptyWhereDifferent(IProperty &property, const std::vector<std::unique_ptr<PropertyCollection>> &others)
{
    for (IProperty *child : property.children(false))
        emptyWhereDifferent(*child, others);
    const auto isSame = [&property](const std::unique_ptr<PropertyCollection> &other) {
        const IProperty *match = findPropertyByTag(other.get(), property.tag());
        return match->value() == property.value() && match->editor() == property.editor();
    };
    if (!std::all_of(others.begin(), others.end(), isSame))
        property.empty();
}

} // namespace

// This default and the three below are for owners that have no such data. They give finished
// futures with empty lists, so a caller that waits for them goes on at once.
QFuture<QStringList> IPropertyParent::configuratorData(QString)
{
    return QtFuture::makeReadyFuture(QStringList());
}

QFuture<QList<SampleJob>> IPropertyParent::sampleJobs() const
{
    return QtFuture::makeReadyFuture(QList<SampleJob>());
}

QFuture<QStringList> IPropertyParent::sampleValues(QStringList, SampleJob, QString, bool)
{
    return QtFuture::makeReadyFuture(QStringList());
}

QFuture<QList<ZECore::JobDataset>> IPropertyParent::jobDatasets(SampleJob)
{
    return QtFuture::makeReadyFuture(QList<ZECore::JobDataset>());
}

IProperty::IProperty(const PropertyDefinition &definition, std::shared_ptr<IPropertyParent> owner)
    : m_definition(definition), m_owner(std::move(owner))
{
    // The guess reads the type, the value and the list of editors, so the definition must be in
    // place by now.
    if (m_definition.editor.isEmpty())
        m_definition.editor = probableEditor();
}

// Guesses the editor of a value that was stored without one.
QString IProperty::probableEditor() const
{
    const QStringList offered = editors();
    // The first Fixed editor whose value equals the stored one wins. Failing that it is Inline if
    // offered, then the first editor on offer, and an empty text if there is none.
    for (const QString &id : offered)
        if (const EditorRow *row = editorRow(id); row->kind == EditorRow::Fixed && fixedValue(id, type()) == value())
            return id;
    return offered.contains(XMLValues::EDITOR_INLINE) ? XMLValues::EDITOR_INLINE : offered.value(0);
}

// Unlike editorList(), this gives single ids, sorted and without those that are never offered.
QStringList IProperty::editors() const
{
    return sortEditorIds(m_definition.editors.split(u';', Qt::SkipEmptyParts));
}

// Ownership passes to the QObject tree, so deleting a property deletes its dependents too.
void IProperty::adopt(std::unique_ptr<IProperty> child)
{
    child.release()->setParent(this);
}

// Gives direct children only. With visibleOnly, those whose dependency doesn't suit the present
// value are left out.
QList<IProperty *> IProperty::children(bool visibleOnly) const
{
    // A value made by one of these two editors isn't compared with the dependency values: as long
    // as it isn't empty, all children show.
    const bool showsAll =
        !visibleOnly ||
        (!value().isEmpty() && (editor() == XMLValues::EDITOR_SCRIPTEXP || editor() == XMLValues::EDITOR_SLTEXTWITHVAR));
    QList<IProperty *> found;
    for (QObject *object : QObject::children()) {
        auto *child = qobject_cast<IProperty *>(object);
        if (!child)
            continue;
        // With the dependency value "A;B" and the value A, a child shows, unless its condition is
        // "not equals", which hides it. An empty value is never among the names, so then only the
        // "not equals" children and those without a dependency show.
        const bool isNamed = child->dependencyValue().split(u';', Qt::SkipEmptyParts).contains(value());
        if (showsAll || !child->hasDependency() || isNamed == (child->dependencyCondition() != XMLValues::CONDITION_NOTEQUALS))
            found << child;
    }
    return found;
}

// Undoes what enter() does to a remote path, so that one sees and edits readable text. Values of
// other editors are given as they are stored.
QString IProperty::typedValue() const
{
    const bool isStoredAsBytes =
        isRemotePath() && (editor() == XMLValues::EDITOR_INLINE || editor() == XMLValues::EDITOR_CHOOSEDIR);
    return isStoredAsBytes ? readableRemotePath(value()) : value();
}

QString IProperty::displayText() const
{
    // Only values picked from a fixed set are translated. A script or variable in such a field
    // goes on to the steps below.
    if ((isBool() || isEnum()) && editor() == XMLValues::EDITOR_INLINE && tag() != XMLValues::UP_UI_LANGUAGE)
        return translateWithContext("PropertyEnums", value());
    // What was entered says more than that it was.
    const QString entered = isSecret(tag(), type(), editorList()) ? QString() : enteredExpression(editor(), value());
    if (!entered.isEmpty())
        return entered;
    return propertyDisplayText(type(), editor(), typedValue(), editorList());
}

QString IProperty::summary() const
{
    return propertyValueSummary(tag(), type(), editor(), typedValue(), editorList());
}

// Builds rich text from up to four parts: the description, the value, the preset's name and the
// owner's warning.
QString IProperty::toolTip() const
{
    const QString described = m_definition.toolTip.isEmpty() ? translateWithContext("PropertyTagName", name())
                                                             : translateWithContext("PropertyTooltip", m_definition.toolTip);
    // Escaping comes first; the other way round, the line break tags would be escaped as well and
    // be shown as text.
    const auto paragraph = [](const QString &text) { return text.toHtmlEscaped().replace(u'\n', u"<br>"_s); };
    QString text = u"<p>"_s + paragraph(described) + u"</p>"_s;
    // Cut before it is escaped, so that no escaped character can be split in two.
    if (const QString whole = summary(); !whole.isEmpty())
        text += u"<p><i>"_s + paragraph(whole.left(mostSummaryCharacters)) + u"</i></p>"_s;
    // A job hands the preset to the application under this name.
    const bool isPreset = m_owner && tag() == XMLKey::ADOBEPDFPRESET && editor() == XMLValues::EDITOR_ASKPLUGIN;
    if (const QString preset = isPreset ? m_owner->presetDisplayName() : QString(); !preset.isEmpty())
        text += u"<p><i>("_s + paragraph(preset) + u")</i></p>"_s;
    QString reason;
    if (m_owner && !m_owner->checkValue(tag(), reason))
        text += u"<p><b>"_s + paragraph(tr("WARNING: ") + reason) + u"</b></p>"_s;
    return text;
}

// The owner is asked by tag and isn't handed the value. Without an owner, every value counts as
// accepted.
bool IProperty::isValueAccepted() const
{
    QString reason;
    return !m_owner || m_owner->checkValue(tag(), reason);
}

bool IProperty::isBool() const
{
    return type() == XMLValues::EDITORTYPE_BOOL;
}

bool IProperty::isEnum() const
{
    // A prefix is enough, because the choices follow in the same text after a colon.
    return type().startsWith(XMLValues::EDITORTYPE_ENUM);
}

bool IProperty::isRemotePath() const
{
    return tag() == XMLKey::FTPDIRECTORY;
}

QStringList IProperty::choices() const
{
    // Takes everything after the first colon, so a choice may itself contain one: "x:a:b;c" gives
    // "a:b" and "c".
    return isBool() ? QStringList{XMLValues::YES, XMLValues::NO} : type().section(u':', 1).split(u';', Qt::SkipEmptyParts);
}

// Makes a new validator that belongs to the caller, or gives null where any text will do. The
// number type is tested first, so it goes before the rules by tag.
std::unique_ptr<QValidator> IProperty::makeValidator() const
{
    const QString type = this->type();
    const QString tag = this->tag();
    if (type == XMLValues::EDITORTYPE_NUMBER) {
        // Scripts may have a "Day" of their own.
        const bool isDayOfMonth = m_definition.dependsOn == XMLKey::DAYOFMONTHWINDOW;
        // A field that depends on the day-of-month window gets the range of that window, 1 to 31,
        // whatever its own tag is.
        return numberValidator(isDayOfMonth ? XMLKey::DAYOFMONTHWINDOW : tag);
    }
    if (type == XMLValues::EDITORTYPE_TIME || tag == XMLKey::ALLOWFROM || tag == XMLKey::ALLOWTO)
        return std::make_unique<TypedTimeValidator>();
    if (tag == XMLValues::UP_MS_REPLYEMAIL || tag == XMLKey::CCADDRESSES)
        return std::make_unique<ZECore::EmailsValidator>();
    if (tag == XMLValues::UP_MS_SMTPSERVADDR || tag == XMLKey::FTPSERVER)
        return std::make_unique<ZECore::URLValidator>();
    if (tag == XMLKey::POP3SERVER)
        return std::make_unique<ZECore::MailServerValidator>();
    if (tag.startsWith("OnLevelsRule"_L1))
        return std::make_unique<LevelsValidator>();
    return nullptr;
}

// Shows a value that differs between elements as empty. No change is reported, and the flag lets
// enter() tell this from a value that really is empty.
void IProperty::empty()
{
    m_isEmptied = true;
    m_definition.value.clear();
    m_definition.editor = editors().contains(XMLValues::EDITOR_INLINE) ? XMLValues::EDITOR_INLINE : QString();
}

// Returns false only when the value is refused. True doesn't mean that something changed: an
// unchanged value is accepted without a signal.
bool IProperty::enter(const EditedValue &edited)
{
    // A copy, since a validator may rewrite the text, as from 0830 to 08:30.
    QString value = edited.value;
    int position = 0;
    // Only typed text is checked, and not even that when the owner keeps wrong values.
    const bool isChecked = edited.editor == XMLValues::EDITOR_INLINE && !(m_owner && m_owner->keepsWrongValues());
    const std::unique_ptr<QValidator> validator = isChecked ? makeValidator() : nullptr;
    // Most validators don't accept an empty text. Leaving an empty field empty must still succeed,
    // while clearing a filled one is refused.
    if (validator && validator->validate(value, position) != QValidator::Acceptable)
        return value.isEmpty() && this->value().isEmpty();
    // Converted after the check and before the comparison, which is made with the stored form.
    if (isRemotePath() && edited.editor == XMLValues::EDITOR_INLINE)
        value = storedRemotePath(value);
    // An editor that opened empty because the values differ, and was left so, must not take them all away.
    const bool isUntouched = m_isEmptied && value.isEmpty() && edited.editor != XMLValues::EDITOR_NONE;
    // Extra values always count as a change, since they aren't compared with the earlier ones. An
    // editor of "none" counts too, as its empty value is a choice and not a field left alone.
    if (edited.extra.isEmpty() && (isUntouched || (value == m_definition.value && edited.editor == editor())))
        return true;
    m_isEmptied = false;
    m_extraValues = edited.extra;
    m_definition.value = value;
    m_definition.editor = edited.editor;
    // All members are set before the signal, so listeners read the new value. The walk goes to the
    // topmost QObject, so a collection must have no parent itself, or its signal would not be
    // sent.
    QObject *root = this;
    while (root->parent())
        root = root->parent();
    if (auto *tree = qobject_cast<PropertyCollection *>(root))
        emit tree->propertyChanged(this);
    return true;
}

// Fields come in any order: each pass places those whose master is there already.
PropertyCollection::PropertyCollection(const QString &name, const QList<PropertyDefinition> &fields,
                                       std::shared_ptr<IPropertyParent> owner)
    : IProperty({.name = name}, owner)
{
    QList<PropertyDefinition> waiting;
    // Fields without editors and hidden ones get no property. Fields that depend on them find no
    // master and are left out as well.
    for (const PropertyDefinition &field : fields)
        if (!field.editors.isEmpty() && field.editors.compare(XMLValues::HIDE, Qt::CaseInsensitive) != 0)
            waiting << field;
    // Ends with the first pass that places nothing, so a missing master or a circle can't keep it
    // going. If C depends on B and B on A, and they come as C, B, A, the passes place A, then B,
    // then C, and a fourth finds nothing.
    for (bool placed = true; placed;) {
        placed = false;
        for (auto field = waiting.begin(); field != waiting.end();) {
            IProperty *master = field->dependsOn.isEmpty() ? this : findPropertyByTag(this, field->dependsOn);
            if (!master) {
                ++field;
                continue;
            }
            master->adopt(std::make_unique<IProperty>(*field, owner));
            field = waiting.erase(field);
            placed = true;
        }
    }
}

// Keeps the order of the object's fields. Hiding a field by name also drops those that depend on
// it.
std::unique_ptr<PropertyCollection> createElementPropertyCollection(const FlowObject &object, const QString &name,
                                                                    const QStringList &hidden,
                                                                    std::shared_ptr<IPropertyParent> owner)
{
    QList<PropertyDefinition> fields;
    for (const FlowObjectField &field : object.getFields())
        if (!hidden.contains(field.getName()))
            fields << definitionOf(field);
    return std::make_unique<PropertyCollection>(name, fields, std::move(owner));
}

std::unique_ptr<PropertyCollection> createFlowPropertyCollection(const ZECore::Flow &flow, const QString &name,
                                                                 std::shared_ptr<IPropertyParent> owner)
{
    const FlowObject header = flow.getHeader();
    // Two editors, separated by the semicolon. What follows the bar is the file filter and belongs
    // to "choosefile".
    const QString images = u"none;choosefile|"_s + PropertyCollection::tr("Image files (*.png *.jpg)");
    QList<PropertyDefinition> fields{
        {XMLKey::NAME,
         u"Name"_s,
         XMLValues::EDITORTYPE_STRING,
         XMLValues::EDITOR_INLINE,
         u"Name of the flow"_s,
         {},
         XMLValues::EDITOR_INLINE},
        {XMLKey::DESCRIPTION,
         u"Description"_s,
         XMLValues::EDITORTYPE_STRING,
         XMLValues::EDITOR_DESCRIPTION,
         u"Description of the flow"_s,
         {},
         XMLValues::EDITOR_DESCRIPTION},
        {XMLKey::IMAGEPATH, u"Background image"_s, XMLValues::EDITORTYPE_STRING, images, u"Path to the background image file"_s},
        {XMLKey::HEADERIMAGEPATH, u"Header image"_s, XMLValues::EDITORTYPE_STRING, images, u"Path to the header image file"_s},
    };
    for (PropertyDefinition &field : fields) {
        field.value = header.getFieldAsString(field.tag);
        // The image fields name no editor above, so the value decides: an empty path means "none",
        // any other a chosen file.
        if (field.editor.isEmpty())
            field.editor = field.value.isEmpty() ? XMLValues::EDITOR_NONE : XMLValues::EDITOR_CHOOSEFILE;
    }
    return std::make_unique<PropertyCollection>(name, fields, std::move(owner));
}

// Needs at least one tree. The first becomes the result and the others are only compared with it.
// Given a single tree, it keeps all the values and drops just the name.
std::unique_ptr<PropertyCollection> commonProperties(std::vector<std::unique_ptr<PropertyCollection>> trees)
{
    std::unique_ptr<PropertyCollection> common = std::move(trees.front());
    trees.erase(trees.begin());
    // The list is a copy, so a property can be deleted inside the loop. Its destructor takes it
    // out of the tree along with its dependents.
    for (IProperty *property : common->children(false)) {
        const auto hasIt = [property](const std::unique_ptr<PropertyCollection> &tree) {
            const IProperty *match = findPropertyByTag(tree.get(), property->tag());
            return match && propertiesMatch(*property, *match);
        };
        // The name never stays, even where it is the same in all trees.
        if (property->tag() != XMLKey::NAME && std::all_of(trees.begin(), trees.end(), hasIt))
            emptyWhereDifferent(*property, trees);
        else
            delete property;
    }
    return common;
}

// Searches depth first and gives the first match, or null. The root itself is not tested, and
// properties that are hidden at present are found too.
IProperty *findPropertyByTag(const IProperty *root, const QString &tag)
{
    for (IProperty *child : root->children(false)) {
        if (child->tag() == tag)
            return child;
        if (IProperty *found = findPropertyByTag(child, tag))
            return found;
    }
    return nullptr;
}

// Compares the structure and leaves the values out. Lists of editors that differ as text still
// match when the same editors are offered.
bool propertiesMatch(const IProperty &one, const IProperty &other)
{
    const bool haveSameEditors = one.editorList() == other.editorList() || one.editors() == other.editors();
    if (one.tag() != other.tag() || one.name().compare(other.name(), Qt::CaseInsensitive) != 0 || !haveSameEditors)
        return false;
    const QList<IProperty *> children = one.children(false);
    const QList<IProperty *> others = other.children(false);
    // The children must agree in number and order, all the way down.
    return std::equal(children.begin(), children.end(), others.begin(), others.end(),
                      [](const IProperty *child, const IProperty *match) { return propertiesMatch(*child, *match); });
}

} // namespace GuiLib
