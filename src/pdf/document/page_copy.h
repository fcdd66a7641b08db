#pragma once

class GODocument;

// Copies pages with all they need and nothing of other pages: a reference to a page outside the run becomes null. Layers
// come along, page labels too where the source has them. The indices, also those in the messages sent meanwhile, are
// those of the page trees, whatever mappers are installed.
void CopyPages(GODocument &source, int first, int count, GODocument &target, int index);
