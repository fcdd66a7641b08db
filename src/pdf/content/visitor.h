#pragma once

#include "pdf/content/element.h"

class GOBookmark;
class GOInteractiveFormField;

// Receives the elements of contents in the order in which they are painted. What it is handed lives only during the call.
class GOVisitor
{
public:
    virtual ~GOVisitor() = default;

    // Decides which kinds of objects the visitor receives. FormContent and PatternContent stand for the insides of forms and
    // tiling patterns.
    virtual bool Wants(const GOKindSet &kinds);

    // Between the two calls for an element come the elements inside it. An element's children are empty here.
    virtual void Begin(const GOElement &element, const GOProcessingContext &context) = 0;
    virtual void End(const GOElement &element, const GOProcessingContext &context);

    // The context names the page, and for VisitAnnotation the annotation.
    virtual void BeginPage(const GOProcessingContext &context);
    virtual void VisitAnnotation(const GOProcessingContext &context);
    virtual void EndPage(const GOProcessingContext &context);

    // The context names the document.
    virtual void VisitDocument(const GOProcessingContext &context);
    virtual void VisitBookmark(const GOBookmark &item, const GOProcessingContext &context);
    virtual void VisitField(const GOInteractiveFormField &field, const GOProcessingContext &context);

    // Receives what is wrong with the contents, and what the other calls throw. The walk goes on unless this call throws.
    virtual void Failed(const GException &error) = 0;

    // Runs one step of a walk, and hands its failure to Failed. An abort always ends the walk.
    template<class Step>
    void Attempt(Step step)
    {
        try {
            step();
        } catch (const GAbortException &) {
            throw;
        } catch (const GException &error) {
            Failed(error);
        }
    }
};
