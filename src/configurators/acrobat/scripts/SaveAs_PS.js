step(function () { saveAsOneFile("ps", "ps"); });
