var UserInteractionLevel = standIn.names("DONTDISPLAYALERTS");
var SaveOptions = standIn.names("DONOTSAVECHANGES");
var ExportType = standIn.names("SVG");
var IllustratorSaveOptions = standIn.options("AI", "");
var EPSSaveOptions = standIn.options("EPS", "");
var PDFSaveOptions = standIn.options("PDF", "pDFPreset");
var ExportOptionsSVG = standIn.options("SVG", "embedRasterImages compressed");

var app = {
    documents: [],
    get activeDocument() { return this.documents[this.documents.length - 1]; },

    open: function (file) {
        if (app.userInteractionLevel != UserInteractionLevel.DONTDISPLAYALERTS)
            throw new Error("A dialog waits for an answer");
        var doc = standIn.openDocument(file, SaveOptions.DONOTSAVECHANGES);
        doc.saveAs = (target, options) => doc.writeTo(target, standIn.describe(options));
        doc.exportFile = (target, type, options) => doc.writeTo(target, standIn.describe({ type: type }) + " " + standIn.describe(options));
        return doc;
    }
};

// The newer versions run no script before they have had a document.
standIn.isAwake = progId == "Illustrator.Application.3";
standIn.objects.push({
    Documents: () => ({ Add: () => ({ Close: function () { standIn.isAwake = true; } }) }),
    DoJavaScript: function (script) {
        if (!standIn.isAwake)
            throw new Error("Illustrator is not ready");
        return standIn.runScript(script);
    }
});
