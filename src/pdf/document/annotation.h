#pragma once

#include "foundation/geometry/path_data.h"
#include "pdf/document/form.h"

// One annotation of any subtype. It is a view of the annotation's dictionary and cheap to copy. Every setter makes the
// document send AnnotationWillChange and AnnotationDidChange with the key.
class GOAnnotation
{
public:
    // The values are the numbers of the bits that GetSubtypeKind sets.
    enum class Subtype {
        Text,
        Link,
        Movie,
        Sound,
        FreeText,
        Stamp,
        Line,
        Square,
        Circle,
        StrikeOut,
        Highlight,
        Underline,
        Ink,
        FileAttachment,
        Popup,
        TrapNet,
        Squiggly,
        PrinterMark,
        Widget,
        Polygon,
        PolyLine,
        Caret,
        Screen,
        Watermark,
        ThreeD,
        Custom = 30
    };
    enum class Appearance { Normal, Down, Rollover };
    enum class ActionKind { Other = 0, GoToRemote = 1, Launch = 2, URI = 4 };
    static constexpr int hiddenFlag = 2;

    struct Border
    {
        double horizontalRadius = 0;
        double verticalRadius = 0;
        double width = 1;
        std::vector<double> dash;
        bool operator==(const Border &) const = default;
    };

    // `page` is the dictionary of the page that lists the annotation, or null.
    GOAnnotation(GODocument &document, GADict dictionary, GAObject page = {});

    // Creates an annotation that lies on no page yet.
    GOAnnotation(GODocument &document, GNameAtom subtype, const GRect &rect);

    const GADict &GetDictionary() const { return dictionary_; }

    // Returns -1 when the annotation lies on no page.
    int GetPageIndex() const;

    // A missing Subtype counts as Custom.
    Subtype GetSubtype() const;
    int GetSubtypeKind() const { return 1 << static_cast<int>(GetSubtype()); }
    std::string_view GetDisplayName() const;

    // Returns the corners as they are stored. Throws WrongObjectType without four numbers.
    GRect GetRect() const;
    void SetRect(const GRect &rect);

    // Both deal with the annotation's own flags, also while it is hidden.
    int GetFlags() const;
    void SetFlags(int flags);

    // Hides the annotation and keeps its own flags for RestoreFlags, which returns false when it was not hidden this way.
    void UseAlternativeFlags();
    bool RestoreFlags();

    bool Has(GNameAtom key) const { return dictionary_.HasKey(key); }

    // Contents is text; T, M and DA are bytes; AS, Name (the icon), H and IT are names. A missing entry gives the default of
    // the subtype. Another key throws WrongObjectType.
    std::string GetText(GNameAtom key) const;
    void SetText(GNameAtom key, std::string_view text);

    // The keys are Open, and A of a movie, which is true unless it is the boolean false.
    bool GetBool(GNameAtom key) const;
    void SetBool(GNameAtom key, bool value);

    // The keys are C and IC. A missing or transparent colour has no components.
    std::vector<double> GetColor(GNameAtom key) const;
    void SetColor(GNameAtom key, std::span<const double> components);

    // The keys are QuadPoints, Vertices and L.
    std::vector<GPoint> GetPoints(GNameAtom key) const;
    void SetPoints(GNameAtom key, std::span<const GPoint> points);

    // The keys are AP, A (the action) and AA (the additional actions). Setting nothing removes the entry.
    std::optional<GADict> GetDict(GNameAtom key) const;
    void SetDict(GNameAtom key, const std::optional<GADict> &value);

    Border GetBorder() const;
    void SetBorder(const Border &border);

    int GetQuadding() const;
    void SetQuadding(int quadding);

    // The endings at the start and at the end. Both are None unless the annotation names two.
    std::pair<GNameAtom, GNameAtom> GetLineEndings() const;
    void SetLineEndings(GNameAtom start, GNameAtom end);

    std::vector<GPathData> GetInkList() const;
    ActionKind GetActionKind() const;
    std::optional<GOAnnotation> GetPopup() const;

    // Returns no states for an appearance that is a single stream.
    std::vector<std::string> GetAppearanceStates(Appearance kind) const;

    // Returns the form that is drawn in a state. An appearance that is a single stream serves every state.
    std::optional<GAStream> GetAppearanceStream(std::string_view state, Appearance kind) const;

    // An empty state makes the form the single stream. A state for an appearance that is one throws WrongObjectType.
    void SetAppearanceStream(const GAStream &form, std::string_view state, Appearance kind);

    // Returns the field of a widget: the widget itself when it has a name, or else its parent.
    std::optional<GOInteractiveFormField> GetField() const;

    // Makes this the widget of a field. When they are merged, the field's dictionary takes the widget's entries and is this
    // annotation's dictionary from then on; so merge before adding the widget to a page.
    void SetField(const GOInteractiveFormField &field, bool merge);

private:
    friend class GOPage;
    class Change;

    void Put(GNameAtom key, const GAObject &value);
    GAObject GetAppearance(Appearance kind) const;

    // A new annotation also gets the page as its P entry.
    void SetPage(const GADict &page);

    GODocument *document_;
    GADict dictionary_;
    GAObject page_;
    bool isNew_ = false;
};
