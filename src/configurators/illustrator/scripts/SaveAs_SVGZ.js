step(function () {
    var options = new ExportOptionsSVG();
    options.embedRasterImages = true;
    options.compressed = true;
    $doc.exportFile(resultFile("svgz"), ExportType.SVG, options);
});
