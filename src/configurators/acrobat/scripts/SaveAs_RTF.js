step(function () { saveAsOneFile("rtf", "rtf"); });
