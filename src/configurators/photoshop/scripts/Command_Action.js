// $arg1 is the action, $arg2 its set. When it closes the job's document, the active one is none of this job's.
step(function () {
    if ($doc == null)
        throw new Error("There is no document for the action");
    app.activeDocument = $doc;
    var count = app.documents.length;
    app.doAction($arg1, $arg2);
    $doc = app.documents.length < count ? null : app.activeDocument;
});
