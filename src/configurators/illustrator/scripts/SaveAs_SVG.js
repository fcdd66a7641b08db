step(function () {
    var options = new ExportOptionsSVG();
    options.embedRasterImages = true;
    $doc.exportFile(resultFile("svg"), ExportType.SVG, options);
});
