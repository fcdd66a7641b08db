// $arg1 is the action, $arg2 its set. When it closes the job's document, the active one is none of this job's.
step(function () {
    var count = app.documents.length;
    app.doAction($arg1, $arg2);
    $doc = app.documents.length < count ? null : app.activeDocument;
});
