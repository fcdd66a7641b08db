#pragma once

#include "pdf/content/resource_manager.h"
#include "pdf/content/visitor.h"

// Returns the head of the page's chain of resources.
std::shared_ptr<GOResourceManager> GetPageResources(const GOPage &page, GOObjectFactory &factory);

// Returns the page's own contents as a tree. Throws when a content stream cannot be decoded.
GOElements ReadPageContent(const GOPage &page, GOObjectFactory &factory);

// Hands the page, its elements and its annotations to the visitor without keeping any element.
void ProcessPage(const GOPage &page, GOObjectFactory &factory, GOVisitor &visitor);

// Hands the document to the visitor, and then those of its pages, outline items and form fields that it wants.
void ProcessDocument(GODocument &document, GOObjectFactory &factory, GOVisitor &visitor);

// Makes the elements the page's alternative contents. Their resources begin as a copy of the page's own.
void StorePageContent(GOPage &page, GOObjectFactory &factory, const GOElements &elements);
