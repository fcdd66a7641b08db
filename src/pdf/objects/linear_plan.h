#pragma once

#include "pdf/objects/document.h"

#include <functional>

// The order of the objects in a file that can be read a page at a time (ISO 32000-1, annex F).
struct GALinearPlan
{
    // Objects that follow one another in the file.
    using Run = std::vector<GAObject>;

    // A run that a hint table describes, with the objects of the first page and the shared objects that it uses.
    struct Group
    {
        Run objects;
        std::vector<GAObject> shared;
    };

    // A group for something in the catalog. The key names its table in the hint stream.
    struct DocumentGroup : Group
    {
        std::string_view key;
        bool listsShared = false;
    };

    // The catalog, and what a reader needs to open the document.
    Run opening;

    // Each run begins with the page itself. The first one holds all that the first page uses.
    std::vector<Group> pages;

    // What several of the other pages use.
    Run shared;

    // All remaining objects. The runs below lie inside it, except for an outline that is shown with the first page.
    Run rest;
    std::vector<DocumentGroup> groups;
    std::vector<Group> embeddedFiles;

    // One run for each page, empty when it has no thumbnail of its own.
    std::vector<Run> thumbnails;
    Run sharedThumbnails;
};

// Changes the document as a linearized file needs it: each page is an object of its own and holds what it used to inherit,
// and the outline's root is indirect. Returns the pages in their order.
std::vector<GADict> PrepareForLinearizing(const GADoc &document);

// Places the objects, which are all that the trailer reaches. `getKept` tells what is written in the place of a duplicate.
GALinearPlan MakeLinearPlan(const GADoc &document, std::span<const GADict> pages, std::span<const GAObject> objects,
                            std::function<GAObject(const GAObject &)> getKept);
