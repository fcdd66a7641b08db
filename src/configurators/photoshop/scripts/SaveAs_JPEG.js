// $arg1 is the quality.
step(function () {
    var qualities = { Low: 3, Medium: 5, High: 8, Maximum: 12 };
    var options = new JPEGSaveOptions();
    options.quality = qualities[$arg1];
    options.embedColorProfile = $include_ICC_profile;
    $doc.saveAs(resultFile("jpg"), options, true);
});
