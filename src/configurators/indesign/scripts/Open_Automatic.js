// Further documents may be open, so this one is not searched for among them.
step(function () { $doc = app.open(fileAt($infile)); });
