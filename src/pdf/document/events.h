#pragma once

#include "foundation/events/signal.h"
#include "pdf/objects/value.h"

class GODocument;
struct GADocSaveParams;

enum class GODocEvent {
    WillDeletePage = 301,
    DidDeletePage = 302,
    WillInsertPage = 303,
    DidInsertPage = 304,
    PageWillChange = 305,
    PageDidChange = 306,
    WillChange = 307,
    DidChange = 308,
    AnnotationWillChange = 312,
    AnnotationDidChange = 313,
    WillSave = 317,
    WillInsertPages = 712,
    DidInsertPages = 713,
    WillSign = 744,
    DidSign = 745,
    SigningFailed = 746,
    SignatureFieldCreated = 747,
    SignatureFieldRemoved = 748,
    WillRemoveSignature = 749,
    DidRemoveSignature = 750,
};

// What a GODocument tells its observers.
struct GODocMessage
{
    GODocEvent event;

    // The index of the page concerned, or of the first of `pageCount` inserted pages. It is -1 when there is none.
    int page = -1;
    int pageCount = 1;

    // The annotation or the signature field concerned.
    GAObject object;

    // The entry of the annotation that changes.
    GNameAtom key;

    // The signature dictionary that was made or is removed.
    GAObject signature;

    // The document from which pages are inserted, and the index of the first one there.
    const GODocument *source = nullptr;
    int sourcePage = -1;

    // The parameters of the save that begins.
    const GADocSaveParams *saveParams = nullptr;
};

// Receivers must not throw: some messages are sent from destructors.
using GODocSignal = GSignal<const GODocMessage &>;
