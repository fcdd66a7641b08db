#pragma once

class GODocument;
class GOResourceUse;

// Copies pages with all they need and nothing of other pages: a reference to a page outside the run becomes null, and resources
// that only pages outside use stay behind. Layers come along, page labels too where the source has them. The indices, also those
// in the messages sent meanwhile, are those of the page trees, whatever mappers are installed.
void CopyPages(GODocument &source, int first, int count, GODocument &target, int index);

// Does the same, for callers that copy one run after the other: `use` is the source's, and learns about all its pages only once.
void CopyPages(GODocument &source, int first, int count, GODocument &target, int index, GOResourceUse &use);
