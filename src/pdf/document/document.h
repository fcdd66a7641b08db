#pragma once

#include "pdf/document/destinations.h"
#include "pdf/document/doc_info.h"
#include "pdf/document/layers.h"
#include "pdf/document/page.h"
#include "pdf/document/page_labels.h"

class GOPageTree;

// The pages, information, labels and layers of one document.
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

    // Counts the pages found in the tree. Throws PageCountUnknown when the tree is unreadable.
    int GetPageCount();

    // Throws PageNotFound for an index outside the document.
    GOPage GetPage(int index);

    // Returns -1 when the page is not in the tree.
    int GetPageIndex(const GAObject &page);

    GAObject GetInherited(int index, GNameAtom key);

    // Resolves a destination that is given as an array, a string or a name.
    std::optional<GAArray> FindDestination(const GAObject &destination);

    std::optional<GOPage> GetNamedDestination(const GAObject &destination);

    // These throw ChangeNotPermitted without the right to assemble pages, and CannotInsertPage or CannotRemovePage.
    GOPage InsertPage(int index, const GRect &mediaBox);

    // Inserts a page that already belongs to this document.
    void InsertPageObject(int index, const GOPage &page);

    void InsertPages(int index, GODocument &source, int first, int count);
    void DeletePage(int index);
    void PushDownPageAttributes();

    std::string GetDocInfo(GNameAtom key) { return info_.Get(key); }

    // Throws ChangeNotPermitted without the right to change the document.
    void SetDocInfo(GNameAtom key, std::string_view text);

    bool HasPageLabels() { return GetLabels().AreThere(); }
    GOPageLabel GetPageLabel(int index) { return GetLabels().Get(index); }
    void SetPageLabel(int index, const GOPageLabel &label);

    void Save(const GADocSaveParams &params);

private:
    GOPageLabels &GetLabels();
    void CheckPermission(unsigned needed) const;

    GADoc document_;
    GODocInfo info_;
    std::unique_ptr<GOPageTree> pages_;
    std::optional<GODestinations> destinations_;
    std::optional<GOPageLabels> labels_;
    bool areLabelsChanged_ = false;
};
