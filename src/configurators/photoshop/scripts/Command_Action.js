// $arg1 is the action, $arg2 its set.
step(function () {
    app.doAction($arg1, $arg2);
    $doc = app.documents.length > 0 ? app.activeDocument : null;
});
