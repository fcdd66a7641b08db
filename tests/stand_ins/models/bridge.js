// What all models share. A job's name can ask for trouble: "crash", "hang", "nothing" (no file is written), "half", "broken".
var standIn = {
    // Object 0 is the application, which each model adds.
    objects: [],

    serve: function (line) {
        var ask = JSON.parse(line);
        var object = standIn.objects[ask.on];
        var name = Object.keys(object).find(key => key.toLowerCase() == ask.call.toLowerCase());
        try {
            if (!name)
                throw new Error("No member " + ask.call);
            var value = object[name].apply(object, ask.args);
            if (typeof value == "object")
                return JSON.stringify({ object: standIn.objects.push(value) - 1 });
            return JSON.stringify({ result: value === undefined ? null : value });
        } catch (error) {
            return JSON.stringify({ error: String(error.message || error) });
        }
    },

    // The script runs in the global scope, as in the real applications.
    runScript: function (script) { return String((0, eval)(script)); },

    asks: function (path, word) { return path.split("/").pop().includes(word); },

    beginWork: function (path) {
        if (standIn.asks(path, "crash"))
            host.crash();
        if (standIn.asks(path, "hang"))
            host.hang();
        if (standIn.asks(path, "broken"))
            throw new Error("The file is damaged");
    },

    // An enumeration whose values are their own names.
    names: function (text) {
        var values = {};
        text.split(" ").forEach(name => values[name] = name);
        return values;
    },

    // A class of options that takes only the named properties.
    options: function (kind, properties) {
        return function () {
            this.kind = kind;
            properties.split(" ").filter(name => name).forEach(name => this[name] = null);
            Object.seal(this);
        };
    },

    // Settings as "name=value" words. One that was set from a missing constant or variable is an error.
    describe: function (settings) {
        return Object.keys(settings || {}).filter(name => settings[name] !== null).map(function (name) {
            if (settings[name] === undefined)
                throw new Error("Invalid value for " + name);
            return name + "=" + settings[name];
        }).join(" ");
    },

    // Somebody works at the machine, or an earlier job's script has left its document open.
    foreignDocument: {
        id: 1,
        saved: true,
        fullName: { fsName: "/dev/null" },
        saveAs: target => host.write(target.fsName, "another document"),
        exportFile: (format, target) => host.write(target.fsName, "another document"),
        close: function () {}
    },

    // A document of a layout or graphics application is a text that tells what was done with it.
    openDocument: function (file, withoutSaving) {
        standIn.beginWork(file.fsName);
        var doc = {
            id: app.documents.length + 1,
            story: [host.read(file.fsName)],
            writeTo: function (target, how) {
                if (standIn.asks(file.fsName, "half"))
                    host.write(target.fsName, "%PDF-1.4 and no more");
                else if (!standIn.asks(file.fsName, "nothing"))
                    host.write(target.fsName, doc.story.concat(how).join("\n"));
            },
            close: function (option) {
                if (option !== withoutSaving || !app.documents.includes(doc))
                    throw new Error("The document can't be closed");
                app.documents.splice(app.documents.indexOf(doc), 1);
            }
        };
        app.documents.push(doc);
        return doc;
    }
};

// Its path is a URI.
function File(path)
{
    this.fsName = path.replace(/%([0-9a-f]{2})/gi, (escape, code) => String.fromCharCode(parseInt(code, 16)));
}
