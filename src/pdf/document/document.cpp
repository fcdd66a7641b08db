/*
 * Ties the parts of one document together: page tree, destinations, labels, information and
 * saving. Page changes check the permission, announce themselves to listeners, translate visible
 * indices into tree indices and run through ChangePages, which also informs other documents over
 * the same GADoc. Events coming back from the GADoc arrive in Receive, which drops cached state
 * that an undo, a save or another document has made stale. Labels and the metadata packet are held
 * in memory and written back before a save, so Save has to send its event and prepare the
 * information before it writes.
 */
#include "pdf/document/document.h"

#include "pdf/document/errors.h"
#include "pdf/document/page_copy.h"
#include "pdf/document/page_tree.h"
#include "pdf/objects/containers.h"

// The page tree is first set up over a document without a catalog. CreateCatalog then adds the
// objects and replaces that tree.
GODocument::GODocument() : GODocument(GADoc::InitNew())
{
    CreateCatalog();
}

GODocument::GODocument(const GPathName &file, std::string_view password) : GODocument(GADoc(file, password)) {}

GODocument::GODocument(GADoc document)
    : document_(std::move(document)), info_(document_), pages_(std::make_unique<GOPageTree>(document_))
{
    // The handler holds a pointer to this object, which is one reason why the class cannot be
    // copied.
    connection_ = document_.GetEvents().Connect([this](GADocEvent event, int) { Receive(event); });
}

GODocument::~GODocument()
{
    // Listeners are told while all members still exist, so they can still use the document here.
    events_.Send({GODocEvent::WillChange});
}

void GODocument::CreateCatalog()
{
    const auto putIfMissing = [](GADict dict, GNameAtom key, const GAObject &value) {
        if (dict.Get(key).IsNull())
            dict.Put(key, value);
    };
    const GADict catalog = GetOrCreateDict(document_.GetTrailer(), kNameRoot, GAPlacement::Indirect);
    CheckPermission(GAPermission::Change);
    putIfMissing(catalog, kNameType, kNameCatalog);
    const GADict pages = GetOrCreateDict(catalog, kNamePages, GAPlacement::Indirect);
    putIfMissing(pages, kNameType, kNamePages);
    // The argument is evaluated before the call, so Kids is created even when Count is already
    // there. In a new document the count is 0.
    putIfMissing(pages, kNameCount, GetOrCreateArray(pages, kNameKids).GetCount());
    ForgetPages();
}

void GODocument::ForgetPages()
{
    // Both the tree and the destinations are read from the objects, and would go on describing the
    // old pages. The destinations are collected again at the next look-up.
    pages_ = std::make_unique<GOPageTree>(document_);
    destinations_.reset();
}

void GODocument::Receive(GADocEvent event)
{
    switch (event) {
    case GADocEvent::WillUndo:
    case GADocEvent::WillRedo:
    case GADocEvent::WillSave:
        events_.Send({GODocEvent::WillChange});
        // Pending labels are written first, because after an undo or a redo the copy in memory is
        // thrown away, and a save writes only what is in the objects.
        StoreLabels();
        break;
    case GADocEvent::DidUndo:
    case GADocEvent::DidRedo:
        ForgetPages();
        // The next use reads the labels from the restored objects.
        labels_.reset();
        info_.FollowInfo();
        events_.Send({GODocEvent::DidChange});
        break;
    case GADocEvent::WillInsertPages:
    case GADocEvent::WillDeletePages:
        // While this document changes pages itself, it sends more specific events and keeps its
        // own tree, so the echo of its own message is ignored.
        if (!isChangingPages_)
            events_.Send({GODocEvent::WillChange});
        break;
    case GADocEvent::DidInsertPages:
    case GADocEvent::DidDeletePages:
    // A linearized save changes the page tree.
    case GADocEvent::DidSave:
        if (!isChangingPages_) {
            ForgetPages();
            events_.Send({GODocEvent::DidChange});
        }
        break;
    default:
        break;
    }
}

bool GODocument::IsPermitted(unsigned needed) const
{
    // One common bit is enough: several flags in `needed` ask for any of them, not for all. The
    // Owner bit grants everything.
    return (document_.GetPermissions() & (needed | GAPermission::Owner)) != 0;
}

void GODocument::CheckPermission(unsigned needed) const
{
    if (!IsPermitted(needed))
        throw GOSimpleException(needed == GAPermission::Annotate ? GError::AnnotatingNotPermitted : GError::ChangeNotPermitted);
}

// ---- Pages

int GODocument::GetPageCount()
{
    return pages_->GetCount();
}

int GODocument::ToTreeIndex(int index) const
{
    return mapper_ ? mapper_->ToTreeIndex(index) : index;
}

// Where a visible index has no page in the tree, new pages go behind the nearest one before it that has.
int GODocument::FindInsertionIndex(int index) const
{
    // Without a mapper, an index from 0 up is returned here unchanged. With one, suppose visible
    // page 0 is tree page 0 and visible pages 1 and 2 have none: inserting at 2 walks back to 0
    // and gives tree index 1.
    if (const int treeIndex = ToTreeIndex(index); treeIndex >= 0 || index < 0)
        return treeIndex;
    for (int before = index - 1; before >= 0; --before)
        if (const int treeIndex = ToTreeIndex(before); treeIndex >= 0)
            return treeIndex + 1;
    return 0;
}

static GADict makePageDictionary(const GRect &mediaBox)
{
    GADict page{{kNameType, kNamePage}};
    // An empty box is left out, so that the page can inherit one from its ancestors.
    if (!mediaBox.IsEmpty()) {
        GAArray corners;
        corners.SetRect(mediaBox);
        page.Put(kNameMediaBox, corners);
    }
    return page;
}

GOPage GODocument::GetPage(int index)
{
    constexpr GRect blankPageBox{0, 0, 1000, 1000};
    const int treeIndex = ToTreeIndex(index);
    if (mapper_ && treeIndex < 0)
        return GOPage(*this, GADict(document_.AddIndirect(makePageDictionary(blankPageBox))));
    // Each call for an index without a page adds another indirect object, so two calls do not give
    // the same page. Without a mapper, a negative index goes on to the page tree.
    return GOPage(*this, pages_->GetPage(treeIndex));
}

int GODocument::GetPageIndex(const GAObject &page)
{
    const int treeIndex = pages_->GetIndex(page);
    if (!mapper_ || treeIndex < 0)
        return treeIndex;
    const int visibleIndex = mapper_->ToVisibleIndex(treeIndex);
    return visibleIndex < 0 ? ~treeIndex : visibleIndex;
}

GAObject GODocument::GetInherited(int treeIndex, GNameAtom key)
{
    return pages_->GetInherited(treeIndex, key);
}

std::vector<GADict> GODocument::GetAncestors(const GADict &page)
{
    const int treeIndex = pages_->GetIndex(page);
    return treeIndex < 0 ? std::vector<GADict>() : pages_->GetAncestors(treeIndex);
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
    // The first element has to be a page dictionary. A destination that gives a page number
    // instead yields nothing.
    return page.IsDict() ? std::optional(GOPage(*this, GADict(page))) : std::nullopt;
}

GOPage GODocument::InsertPage(int index, const GRect &mediaBox)
{
    GOPage page(*this, GADict(document_.AddIndirect(makePageDictionary(mediaBox))));
    InsertPageObject(index, page);
    return page;
}

void GODocument::ChangePages(GError failure, const std::function<void()> &change)
{
    // The error also selects the kind of change: CannotRemovePage stands for a deletion, and any
    // other value for an insertion.
    const bool deletes = failure == GError::CannotRemovePage;
    const auto tellOthers = [this](GADocEvent event) {
        // The flag is set only while the message is sent. Receive of this document then ignores
        // it, while other documents over the same GADoc still react.
        isChangingPages_ = true;
        document_.GetEvents().Send(event, 0);
        isChangingPages_ = false;
    };
    tellOthers(deletes ? GADocEvent::WillDeletePages : GADocEvent::WillInsertPages);
    try {
        change();
    } catch (const GAException &) {
        throw GOSimpleException(failure);
    }
    tellOthers(deletes ? GADocEvent::DidDeletePages : GADocEvent::DidInsertPages);
}

void GODocument::InsertPageObject(int index, const GOPage &page)
{
    CheckPermission(GAPermission::Assemble);
    events_.Send({GODocEvent::WillInsertPage, index});
    // The tree index is worked out inside the change, after all listeners have been told, so it
    // reflects whatever they did. The events carry the visible index.
    ChangePages(GError::CannotInsertPage, [&] { pages_->Insert(FindInsertionIndex(index), page.GetDictionary()); });
    events_.Send({GODocEvent::DidInsertPage, index});
}

void GODocument::InsertPages(int index, GODocument &source, int first, int count)
{
    CheckPermission(GAPermission::Assemble);
    GODocMessage message{
        .event = GODocEvent::WillInsertPages, .page = index, .pageCount = count, .source = &source, .sourcePage = first};
    events_.Send(message);
    ChangePages(GError::CannotInsertPage, [&] { CopyPages(source, first, count, *this, FindInsertionIndex(index)); });
    message.event = GODocEvent::DidInsertPages;
    events_.Send(message);
}

void GODocument::DeletePage(int index)
{
    CheckPermission(GAPermission::Assemble);
    events_.Send({GODocEvent::WillDeletePage, index});
    ChangePages(GError::CannotRemovePage, [&] {
        const int treeIndex = ToTreeIndex(index);
        // A visible index without a page in the tree has nothing to delete, yet the events before
        // and after are still sent.
        if (mapper_ && treeIndex < 0)
            return;
        // The page has to leave its threads first, because GetPage finds it by its index only
        // while it is in the tree.
        GetPage(index).RemoveFromThreads();
        pages_->Remove(treeIndex);
    });
    events_.Send({GODocEvent::DidDeletePage, index});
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

// Labels reach the objects when the document is saved, or at once when the change can be undone.
void GODocument::SetPageLabel(int index, const GOPageLabel &label)
{
    GAUndoList &undo = document_.GetUndoList();
    if (undo.IsRecording()) {
        // Labels still pending from earlier are stored without being recorded. Otherwise undoing
        // this label would take them back too.
        const GAUndoSuspender suspender(undo);
        StoreLabels();
    }
    GetLabels().Set(index, label);
    areLabelsChanged_ = true;
    // Without recording, no object has changed yet, so the document has to be marked as modified
    // by hand.
    document_.SetModified(true);
    if (undo.IsRecording())
        StoreLabels();
}

void GODocument::StoreLabels()
{
    // The flag is cleared as it is read, and labels that nobody changed are not written, so a
    // document without labels gains none.
    if (std::exchange(areLabelsChanged_, false))
        GetLabels().Store(document_);
}

// ---- Outline and saving

std::optional<GOBookmark> GODocument::GetOutline() const
{
    const auto root = document_.GetRoot().FindDict(kNameOutlines);
    // Reading adds no outline to a document that has none, unlike GetOrCreateOutline.
    return root ? std::optional(GOBookmark(*root)) : std::nullopt;
}

GOBookmark GODocument::GetOrCreateOutline()
{
    return GOBookmark(GetOrCreateDict(document_.GetRoot(), kNameOutlines, GAPlacement::Indirect));
}

bool GODocument::Save(const GADocSaveParams &params)
{
    // The request is taken out before anything can fail, so it serves one save only, even when
    // that save throws.
    const std::optional<GOSignatureRequest> request = std::exchange(signingRequest_, std::nullopt);
    signingError_.reset();
    events_.Send({.event = GODocEvent::WillSave, .saveParams = &params});
    // Without the right to change the document, the information and its dates are left as they
    // are, but the save goes on.
    if (IsPermitted(GAPermission::Change))
        info_.PrepareSave();
    if (request) {
        try {
            SaveSigned(*this, params, *request);
            return true;
        } catch (const GAbortException &) {
            throw;
        } catch (const GException &error) {
            signingError_ = error;
        }
    }
    // This is reached when no signature was asked for or when signing failed. In the second case
    // the file is written unsigned, the result is false, and GetSigningError tells the reason.
    document_.Save(params);
    return !signingError_;
}
