// Acrobat with pdfAutoOptimizer. PDF files are really merged, split, converted and flattened, by qpdf, poppler and Ghostscript.
var console = { println: function () {} };
var util = { readFileIntoStream: path => host.read(path) };

standIn.menu = {};
standIn.pageCount = path => Number(host.run("qpdf", ["--show-npages", path]));

standIn.convert = function (doc, target, conversion) {
    var base = target.replace(/\.[^.]*$/, "");
    var extension = target.slice(base.length);
    var eachPage = function (write) {
        for (var page = 1; page <= doc.numPages; page++) {
            var name = base + "_Page_" + String(page).padStart(String(doc.numPages).length, "0");
            write(["-f", String(page), "-l", String(page)], doc.numPages == 1 ? base : name);
        }
    };
    var images = format => eachPage((range, name) => host.run("pdftoppm", range.concat("-r", "20", "-singlefile", format, doc.file, name)));
    var text = path => host.write(path, conversion + "\n" + host.run("pdftotext", [doc.file, "-"]));
    var converters = {
        "ps": () => host.run("pdftops", [doc.file, target]),
        "eps": () => eachPage((range, name) => host.run("pdftops", range.concat("-eps", doc.file, name + extension))),
        "jpeg": () => images("-jpeg"),
        "png": () => images("-png"),
        "tiff": () => images("-tiff"),
        "jp2k": () => eachPage((range, name) => text(name + extension))
    };
    "plain-text accesstext doc rtf html-3-20 html-4-01-css-1-00 xml-1-00".split(" ").forEach(id => converters[id] = () => text(target));
    converters[conversion.replace("com.adobe.acrobat.", "")]();
};

standIn.openPdf = function (path) {
    standIn.beginWork(path);
    var doc = {
        file: path,
        numPages: standIn.pageCount(path),
        // Each change makes a new file beside the first one.
        change: function (write) {
            write(doc.file + "+");
            doc.file += "+";
            doc.numPages = standIn.pageCount(doc.file);
        },
        insertPages: function (how) {
            if (how.nPage != doc.numPages - 1)
                throw new Error("Pages can only be appended");
            doc.change(next => host.run("qpdf", ["--empty", "--pages", doc.file, "1-z", how.cPath, "1-z", "--", next]));
        },
        extractPages: how => host.run("qpdf", ["--empty", "--pages", doc.file, (how.nStart + 1) + "-" + (how.nEnd + 1), "--", how.cPath]),
        saveAs: function (how) {
            var target = how.cPath || how;
            if (target.split("/").pop().includes(","))
                throw new Error("The file name is not allowed");
            if (standIn.asks(path, "half"))
                host.write(target, "%PDF-1.4 and no more");
            else if (how.cConvID)
                standIn.convert(doc, target, how.cConvID);
            else if (!standIn.asks(path, "nothing"))
                host.run("cp", [doc.file, target]);
        },
        getPrintParams: () => ({
            flags: 0,
            constants: {
                interactionLevel: standIn.names("silent"),
                handling: standIn.names("none fit shrink"),
                flagValues: { suppressCenter: 1, suppressRotate: 2, setPageSize: 4, applyOverPrint: 8 }
            }
        }),
        print: parameters => host.write(programFolder + "/printed.txt", standIn.describe(parameters)),
        closeDoc: function () { app.activeDocs.pop(); }
    };
    app.activeDocs.push(doc);
    return doc;
};

standIn.newForm = function () {
    var fields = [];
    var escape = text => text.replace(/&/g, "&amp;").replace(/</g, "&lt;").replace(/\r/g, "&#13;");
    return {
        addField: name => fields[fields.push({ name: name }) - 1],
        exportAsXFDF: how => host.write(how.cPath, '<xfdf xmlns="http://ns.adobe.com/xfdf/"><fields>' +
            fields.map(field => '<field name="' + field.name + '"><value>' + escape(field.value) + "</value></field>").join("") +
            "</fields></xfdf>"),
        closeDoc: function () {}
    };
};

var app = {
    // Only version 7 is started as a program.
    viewerVersion: progId ? 9 : 7,
    activeDocs: [],
    openDoc: how => standIn.openPdf(how.cPath),
    newDoc: standIn.newForm,
    addMenuItem: function (item) { standIn.menu[item.cName] = item.cExec; },
    hideMenuItem: function () {},
    execMenuItem: function () {},
    setTimeOut: function (script) { standIn.timer = script; }
};

var pdfAutoOptimizer = {
    getColorSpaceList: () => ["DeviceGray", "DeviceCMYK", "DeviceRGB"],
    getOptimizerSettingList: () => ["pdfAutoOptimizer_2r0_Default", 'A "%outfile%" \\ setting'],
    getLastErrorMessage: () => "none",
    setBlendColorSpace: function (doc, space) { doc.space = space; }
};

// PDF 1.3 has no transparency.
["optimize", "optimizeExtended_fast", "optimizeExtended_medium", "optimizeExtended_best"].forEach(function (method) {
    pdfAutoOptimizer[method] = function (doc, setting) {
        var flatten = 'gs -q -dSAFER -sDEVICE=pdfwrite -dCompatibilityLevel=1.3 -o /dev/fd/4 /dev/fd/3 3<"$0" 4>"$1"';
        doc.change(next => host.run("sh", ["-c", flatten, doc.file, next]));
        host.write(programFolder + "/optimized.txt", [method, setting, doc.space].join("|"));
    };
});

standIn.objects.push({
    MenuItemIsEnabled: name => name in standIn.menu,
    MenuItemExecute: function (name) {
        standIn.runScript(standIn.menu[name]);
        return true;
    },
    Exit: () => true
});

host.list(programFolder + "/Javascripts").forEach(name => standIn.runScript(host.read(programFolder + "/Javascripts/" + name)));
if (standIn.timer)
    standIn.runScript(standIn.timer);
