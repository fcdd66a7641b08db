step(function () { saveAsImages("jpf", "jp2k"); });
