/*
 * Loads a font's program when it is first asked for and reports each successful use to the
 * library, which may later make the resource release it.
 */
#include "pdf/colour/font_resource.h"

#include "pdf/objects/containers.h"

// fontKind is declared before library_, so Classify runs while the pointer has not yet been moved
// away.
GOFontResource::GOFontResource(const GADict &font, std::shared_ptr<GOFontLibrary> library)
    : GOResource(Font, font), fontKind(library->Classify(font)), library_(std::move(library))
{
}

std::optional<GFFont> GOFontResource::GetFont()
{
    if (!font_)
        font_ = Load();
    // shared_from_this needs a resource that a shared_ptr already owns.
    if (font_)
        library_->Touch(shared_from_this());
    return font_;
}

std::optional<GFFont> GOFontResource::Load() const
{
    // In a composite font the descriptor belongs to the descendant, so that dictionary is searched
    // instead.
    const std::vector<GADict> descendants = GetDicts(GADict(object).Get(kNameDescendantFonts));
    const GADict font = descendants.empty() ? GADict(object) : descendants[0];
    const GADict descriptor = font.FindDict(kNameFontDescriptor).value_or(GADict());
    for (const GNameAtom key : {kNameFontFile, kNameFontFile2, kNameFontFile3})
        if (const GAObject program = descriptor.Get(key); program.GetType() == GAType::Stream)
            return library_->GetEmbeddedFont(GAStream(program));
    return library_->OpenFontProgram(GetBaseFontName(font), fontKind);
}
