step(function () { saveAsOneFile("doc", "doc"); });
