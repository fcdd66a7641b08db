step(function () { $doc = app.open(fileAt($infile)); });
