#include "pdf/document/document.h"

#include "pdf/document/errors.h"
#include "pdf/document/page_copy.h"
#include "pdf/document/page_tree.h"

static GADoc makeEmpty()
{
    GADoc document = GADoc::InitNew();
    const GAObject pages = document.AddIndirect(GADict{{kNameType, kNamePages}, {kNameKids, GAArray()}, {kNameCount, 0}});
    document.GetTrailer().Put(kNameRoot, document.AddIndirect(GADict{{kNameType, kNameCatalog}, {kNamePages, pages}}));
    return document;
}

GODocument::GODocument() : GODocument(makeEmpty()) {}

GODocument::GODocument(const GPathName &file, std::string_view password) : GODocument(GADoc(file, password)) {}

GODocument::GODocument(GADoc document)
    : document_(std::move(document)), info_(document_), pages_(std::make_unique<GOPageTree>(document_))
{
}

GODocument::~GODocument() = default;

void GODocument::CheckPermission(unsigned needed) const
{
    if ((document_.GetPermissions() & (needed | GAPermission::Owner)) == 0)
        throw GOSimpleException(GError::ChangeNotPermitted);
}

// ---- Pages

int GODocument::GetPageCount()
{
    return pages_->GetCount();
}

GOPage GODocument::GetPage(int index)
{
    return GOPage(*this, pages_->GetPage(index));
}

int GODocument::GetPageIndex(const GAObject &page)
{
    return pages_->GetIndex(page);
}

GAObject GODocument::GetInherited(int index, GNameAtom key)
{
    return pages_->GetInherited(index, key);
}

std::optional<GAArray> GODocument::FindDestination(const GAObject &destination)
{
    if (!destinations_)
        destinations_.emplace(document_);
    return destinations_->Find(destination);
}

std::optional<GOPage> GODocument::GetNamedDestination(const GAObject &destination)
{
    const auto place = FindDestination(destination);
    const GAObject page = place ? place->Get(0) : GAObject();
    return page.IsDict() ? std::optional(GOPage(*this, GADict(page))) : std::nullopt;
}

GOPage GODocument::InsertPage(int index, const GRect &mediaBox)
{
    GOPage page(*this, GADict(document_.AddIndirect(GADict{{kNameType, kNamePage}})));
    if (!mediaBox.IsEmpty())
        page.SetBox(GOBox::Media, mediaBox);
    InsertPageObject(index, page);
    return page;
}

void GODocument::InsertPageObject(int index, const GOPage &page)
{
    CheckPermission(GAPermission::Assemble);
    pages_->Insert(index, page.GetDictionary());
}

void GODocument::InsertPages(int index, GODocument &source, int first, int count)
{
    CopyPages(source, first, count, *this, index);
}

void GODocument::DeletePage(int index)
{
    CheckPermission(GAPermission::Assemble);
    GetPage(index).RemoveFromThreads();
    pages_->Remove(index);
}

void GODocument::PushDownPageAttributes()
{
    pages_->PushDownAttributes();
}

// ---- Information and labels

void GODocument::SetDocInfo(GNameAtom key, std::string_view text)
{
    CheckPermission(GAPermission::Change);
    info_.Set(key, text);
}

GOPageLabels &GODocument::GetLabels()
{
    if (!labels_)
        labels_.emplace(document_);
    return *labels_;
}

void GODocument::SetPageLabel(int index, const GOPageLabel &label)
{
    GetLabels().Set(index, label);
    areLabelsChanged_ = true;
}

void GODocument::Save(const GADocSaveParams &params)
{
    if (areLabelsChanged_)
        GetLabels().Store(document_);
    areLabelsChanged_ = false;
    info_.PrepareSave();
    document_.Save(params);
}
