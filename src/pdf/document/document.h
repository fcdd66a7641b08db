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
    GODocument(); // new, without pages
    explicit GODocument(const GPathName &file, std::string_view password = {});
    explicit GODocument(GADoc document);
    ~GODocument();
    GODocument(const GODocument &) = delete;
    GODocument &operator=(const GODocument &) = delete;

    GADoc &GetGADoc() { return document_; }
    const GADoc &GetGADoc() const { return document_; }

    int GetPageCount();                     // as found in the tree; no readable tree: 1119002
    GOPage GetPage(int index);              // 1119000
    int GetPageIndex(const GAObject &page); // -1: not in the tree
    GAObject GetInherited(int index, GNameAtom key);
    std::optional<GAArray> FindDestination(const GAObject &destination); // an array, a string or a name
    std::optional<GOPage> GetNamedDestination(const GAObject &destination);

    // Without the right to change the pages: 1122100. Else 1119001 and 1119003.
    GOPage InsertPage(int index, const GRect &mediaBox);
    void InsertPageObject(int index, const GOPage &page); // a page of this document
    void InsertPages(int index, GODocument &source, int first, int count);
    void DeletePage(int index);
    void PushDownPageAttributes();

    std::string GetDocInfo(GNameAtom key) { return info_.Get(key); }
    void SetDocInfo(GNameAtom key, std::string_view text); // 1122100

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
