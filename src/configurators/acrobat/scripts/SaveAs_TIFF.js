step(function () { saveAsImages("tif", "tiff"); });
