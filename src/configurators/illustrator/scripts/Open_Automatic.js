step(function () { app.open(fileAt($infile)); });
