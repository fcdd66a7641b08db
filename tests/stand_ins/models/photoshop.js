var DialogModes = standIn.names("NO");
var SaveOptions = standIn.names("DONOTSAVECHANGES");
var OpenDocumentMode = standIn.names("GRAYSCALE RGB CMYK LAB");
var Preview = standIn.names("NONE MONOCHROMETIFF EIGHTBITTIFF");
var TIFFEncoding = standIn.names("NONE JPEG TIFFLZW TIFFZIP");
var PDFOpenOptions = standIn.options("openPDF", "resolution mode antiAlias");
var EPSOpenOptions = standIn.options("openEPS", "resolution mode antiAlias");
var PhotoshopSaveOptions = standIn.options("PSD", "");
var PNGSaveOptions = standIn.options("PNG", "");
var RawSaveOptions = standIn.options("Raw", "");
var PDFSaveOptions = standIn.options("PDF", "presetFile embedColorProfile");
var EPSSaveOptions = standIn.options("EPS", "preview embedColorProfile");
var JPEGSaveOptions = standIn.options("JPEG", "quality embedColorProfile");
var TiffSaveOptions = standIn.options("TIFF", "imageCompression embedColorProfile");

standIn.actionSets = [{ name: "Set A", actions: ["Sharpen", "Save"] }, { name: "Set B", actions: ["Flip", "Close"] }];

var app = {
    documents: [standIn.foreignDocument],
    get activeDocument() { return this.documents[this.documents.length - 1]; },
    set activeDocument(doc) { this.documents.push(this.documents.splice(this.documents.indexOf(doc), 1)[0]); },

    open: function (file, options) {
        if (app.displayDialogs != DialogModes.NO)
            throw new Error("A dialog waits for an answer");
        var doc = standIn.openDocument(file, SaveOptions.DONOTSAVECHANGES);
        doc.story.push(standIn.describe(options));
        doc.fullName = file;
        doc.saveAs = (target, saveOptions) => doc.writeTo(target, standIn.describe(saveOptions));
        return doc;
    },

    doAction: function (action, setName) {
        if (!standIn.actionSets.some(set => set.name == setName && set.actions.includes(action)))
            throw new Error("The action is not available");
        var doc = app.activeDocument;
        doc.story.push("action=" + action);
        doc.saved = action == "Save" || action == "Close";
        if (doc.saved)
            doc.writeTo(doc.fullName, "saved");
        if (action == "Close")
            doc.close(SaveOptions.DONOTSAVECHANGES);
    }
};

function charIDToTypeID(code) { return code; }

function ActionReference()
{
    this.putIndex = (kind, index) => this[kind] = index;
}

function executeActionGet(reference)
{
    var set = standIn.actionSets[reference.ASet - 1];
    var values = { "Nm  ": reference.Actn ? set.actions[reference.Actn - 1] : set.name, NmbC: set.actions.length };
    return { getString: key => values[key], getInteger: key => values[key] };
}

standIn.objects.push({ DoJavaScript: standIn.runScript });
