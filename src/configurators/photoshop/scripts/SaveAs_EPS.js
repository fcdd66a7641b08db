// $arg1 is the kind of preview.
step(function () {
    var previews = { "None": "NONE", "TIFF (1 bit/pixel)": "MONOCHROMETIFF", "TIFF (8 bit/pixel)": "EIGHTBITTIFF" };
    var options = new EPSSaveOptions();
    options.preview = Preview[previews[$arg1]];
    options.embedColorProfile = $include_ICC_profile;
    $doc.saveAs(resultFile("eps"), options, true);
});
