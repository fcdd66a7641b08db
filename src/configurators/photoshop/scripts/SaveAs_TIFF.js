// $arg1 is the compression.
step(function () {
    var encodings = { JPEG: "JPEG", None: "NONE", LZW: "TIFFLZW", ZIP: "TIFFZIP" };
    var options = new TiffSaveOptions();
    options.imageCompression = TIFFEncoding[encodings[$arg1]];
    options.embedColorProfile = $include_ICC_profile;
    $doc.saveAs(resultFile("tif"), options, true);
});
