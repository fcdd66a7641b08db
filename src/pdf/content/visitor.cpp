/*
 * Gives the optional calls of GOVisitor their defaults, which want every kind and do nothing, so
 * that a visitor has to supply only Begin and Failed.
 */
#include "pdf/content/visitor.h"

bool GOVisitor::Wants(const GOKindSet &)
{
    return true;
}

void GOVisitor::End(const GOElement &, const GOProcessingContext &) {}

void GOVisitor::BeginPage(const GOProcessingContext &) {}

void GOVisitor::VisitAnnotation(const GOProcessingContext &) {}

void GOVisitor::EndPage(const GOProcessingContext &) {}

void GOVisitor::VisitDocument(const GOProcessingContext &) {}

void GOVisitor::VisitBookmark(const GOBookmark &, const GOProcessingContext &) {}

void GOVisitor::VisitField(const GOInteractiveFormField &, const GOProcessingContext &) {}
