#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

// An interned name: comparing names compares two integers. Made from any thread.
class GNameAtom
{
public:
    constexpr GNameAtom() = default; // the empty name
    explicit GNameAtom(std::string_view text);
    constexpr explicit GNameAtom(std::uint32_t index) : index_(index) {}

    std::string_view GetText() const; // valid as long as the program runs
    constexpr std::uint32_t GetIndex() const { return index_; }
    constexpr bool operator==(const GNameAtom &) const = default;

private:
    std::uint32_t index_ = 0;
};

template<>
struct std::hash<GNameAtom>
{
    std::size_t operator()(GNameAtom name) const noexcept { return name.GetIndex(); }
};

// The names that the engine itself reads and writes, as keys and as values. They are found without a lock.
#define GA_NAMES(X)                                                                                                              \
    X(A)                                                                                                                         \
    X(AESV2)                                                                                                                     \
    X(AESV3)                                                                                                                     \
    X(AHx)                                                                                                                       \
    X(AS)                                                                                                                        \
    X(ASCII85Decode)                                                                                                             \
    X(ASCIIHexDecode)                                                                                                            \
    X(AcroForm)                                                                                                                  \
    X(Annot)                                                                                                                     \
    X(Annots)                                                                                                                    \
    X(ArtBox) X(Author) X(A85) X(B) X(BaseState) X(BitsPerComponent) X(BlackIs1) X(BleedBox) X(CCF) X(CCITTFaxDecode) X(CF)      \
        X(CFM) X(CS) X(Catalog) X(ColorSpace) X(ColorTransform) X(Colors) X(Columns) X(Configs) X(Contents) X(Copyright)         \
            X(Count) X(CreationDate) X(Creator) X(CropBox) X(Crypt) X(D) X(DCT) X(DCTDecode) X(DP) X(DamagedRowsBeforeError)     \
                X(DecodeParms) X(Dest) X(Dests) X(DocMDP) X(E) X(EarlyChange) X(EncodedByteAlign) X(Encrypt) X(EncryptMetadata)  \
                    X(EndOfBlock) X(EndOfLine) X(ExtGState) X(F) X(FDecodeParms) X(FFilter) X(Fields) X(Filter) X(First) X(Fl)   \
                        X(FlateDecode) X(Font) X(GTS_PDFXVersion) X(GoTo) X(Group) X(H) X(Height) X(I) X(ID) X(Identity)         \
                            X(Index) X(Info) X(JBIG2Decode) X(JBIG2Globals) X(JPXDecode) X(K) X(Keywords) X(Kids) X(L) X(LZW)    \
                                X(LZWDecode) X(Last) X(Length) X(Limits) X(Linearized) X(MediaBox) X(Metadata) X(MetadataDate)   \
                                    X(ModDate) X(N) X(Name) X(Names) X(Next) X(None) X(Nums) X(O) X(OCG) X(OCGs) X(OCProperties) \
                                        X(OFF) X(ON) X(ObjStm) X(Order) X(Outlines) X(P) X(Page) X(PageLabel) X(PageLabels)      \
                                            X(Pages) X(Parent) X(Perms) X(Predictor) X(Prev) X(Producer) X(R) X(RL) X(Reference) \
                                                X(Resources) X(Root) X(Rotate) X(Rows) X(RunLengthDecode) X(S) X(Size) X(St)     \
                                                    X(Standard) X(StdCF) X(StmF) X(StrF) X(SD) X(StructElem) X(StructParents)    \
                                                        X(StructTreeRoot) X(Subject) X(Subtype) X(T) X(Title) X(TransformMethod) \
                                                            X(TransformParams) X(Trapped) X(TrimBox) X(Type) X(U) X(Unchanged)   \
                                                                X(V) X(V2) X(Version) X(W) X(Widget) X(Width) X(XML) X(XObject)  \
                                                                    X(XRef) X(XRefStm) X(a) X(r)

enum class GAKnownName : std::uint32_t {
    Empty,
#define X(name) name,
    GA_NAMES(X)
#undef X
};
#define X(name) inline constexpr GNameAtom kName##name{static_cast<std::uint32_t>(GAKnownName::name)};
GA_NAMES(X)
#undef X
