#pragma once

#include "pdf/document/destinations.h"
#include "pdf/document/doc_info.h"
#include "pdf/document/events.h"
#include "pdf/document/layers.h"
#include "pdf/document/outline.h"
#include "pdf/document/page.h"
#include "pdf/document/page_index_mapper.h"
#include "pdf/document/page_labels.h"
#include "pdf/document/signature.h"

class GOPageTree;

// The pages, information, labels, outline and form of one document. It follows the undo list of its GADoc, and the pages
// that another GODocument over the same GADoc inserts or deletes.
class GODocument
{
public:
    // Creates a document without pages.
    GODocument();
    explicit GODocument(const GPathName &file, std::string_view password = {});
    explicit GODocument(GADoc document);
    ~GODocument();
    GODocument(const GODocument &) = delete;
    GODocument &operator=(const GODocument &) = delete;

    GADoc &GetGADoc() { return document_; }
    const GADoc &GetGADoc() const { return document_; }
    GODocSignal &GetEvents() { return events_; }

    // Throws ChangeNotPermitted or AnnotatingNotPermitted unless the GAPermission is granted.
    void CheckPermission(unsigned needed) const;
    bool IsPermitted(unsigned needed) const;

    // Adds what the catalog lacks of its type and an empty page tree, and the catalog itself when there is none. Throws
    // ChangeNotPermitted without the right to change the document.
    void CreateCatalog();

    // Counts the pages found in the tree. Throws PageCountUnknown when the tree is unreadable.
    int GetPageCount();

    // With a mapper, pages are found, inserted and deleted by their visible index. The page count, the labels and the pages
    // taken from a source still go by the tree. Null removes the mapper.
    void SetPageIndexMapper(std::shared_ptr<const GOPageIndexMapper> mapper) { mapper_ = std::move(mapper); }

    // Throws PageNotFound for an index outside the document. A visible index that has no page in the tree gives a new blank
    // page, which is not in the tree either.
    GOPage GetPage(int index);

    // Returns -1 when the page is not in the tree, and the bitwise complement of its index there when the mapper hides it.
    int GetPageIndex(const GAObject &page);

    // Returns the page's own value, or else that of the nearest ancestor.
    GAObject GetInherited(int treeIndex, GNameAtom key);

    // Returns the nodes from which a page may inherit, the nearest first. A page outside the tree has none.
    std::vector<GADict> GetAncestors(const GADict &page);

    // Both resolve a destination that is given as an array, a string or a name.
    std::optional<GAArray> FindDestination(const GAObject &destination);
    std::optional<GOPage> GetNamedDestination(const GAObject &destination);

    // These throw ChangeNotPermitted without the right to assemble pages, and CannotInsertPage or CannotRemovePage.
    GOPage InsertPage(int index, const GRect &mediaBox);
    void InsertPages(int index, GODocument &source, int first, int count);
    void DeletePage(int index);

    // Inserts a page that already belongs to this document.
    void InsertPageObject(int index, const GOPage &page);
    void PushDownPageAttributes();

    std::string GetDocInfo(GNameAtom key) { return info_.Get(key); }

    // Throws ChangeNotPermitted without the right to change the document.
    void SetDocInfo(GNameAtom key, std::string_view text);

    // Returns the metadata packet, which is empty when the document has none. Changes reach the document with the next save.
    GOXMPMetadata &GetMetadata() { return info_.GetMetadata(); }

    bool HasPageLabels() { return GetLabels().AreThere(); }
    GOPageLabel GetPageLabel(int index) { return GetLabels().Get(index); }
    void SetPageLabel(int index, const GOPageLabel &label);

    // Both return the root of the outline.
    std::optional<GOBookmark> GetOutline() const;
    GOBookmark GetOrCreateOutline();

    GOInteractiveFormManager GetFormManager() { return GOInteractiveFormManager(*this); }

    // The request holds for the next save.
    void SetSigningRequest(GOSignatureRequest request) { signingRequest_ = std::move(request); }

    // Returns false when a signature was asked for and could not be made. The document is then saved without it.
    bool Save(const GADocSaveParams &params);

    // Tells why the last save was not signed.
    const std::optional<GException> &GetSigningError() const { return signingError_; }

private:
    friend class GOMapperSuspender;

    void Receive(GADocEvent event);
    void ForgetPages();

    // Runs an insertion or a deletion, and reports a failure of the object layer as the given error.
    void ChangePages(GError failure, const std::function<void()> &change);
    int ToTreeIndex(int index) const;
    int FindInsertionIndex(int index) const;
    GOPageLabels &GetLabels();
    void StoreLabels();

    GADoc document_;
    GODocSignal events_;
    std::shared_ptr<void> connection_;
    GODocInfo info_;
    std::unique_ptr<GOPageTree> pages_;
    std::shared_ptr<const GOPageIndexMapper> mapper_;
    std::optional<GODestinations> destinations_;
    std::optional<GOPageLabels> labels_;
    bool areLabelsChanged_ = false;
    bool isChangingPages_ = false;
    std::optional<GOSignatureRequest> signingRequest_;
    std::optional<GException> signingError_;
};

// While it lives, all page indices of the document are those of its tree, so that hidden pages are reached too.
class GOMapperSuspender
{
public:
    explicit GOMapperSuspender(GODocument &document) : document_(document), mapper_(std::move(document.mapper_)) {}
    ~GOMapperSuspender() { document_.mapper_ = std::move(mapper_); }
    GOMapperSuspender(const GOMapperSuspender &) = delete;
    GOMapperSuspender &operator=(const GOMapperSuspender &) = delete;

private:
    GODocument &document_;
    std::shared_ptr<const GOPageIndexMapper> mapper_;
};
