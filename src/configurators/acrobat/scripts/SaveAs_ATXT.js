step(function () { saveAsOneFile("txt", "accesstext"); });
