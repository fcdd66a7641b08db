step(function () { saveAsOneFile("txt", "plain-text"); });
