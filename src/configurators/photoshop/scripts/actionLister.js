// Answers with one line for each action: the name of its set, a backslash, and its own name.
(function () {
    var setClass = charIDToTypeID("ASet");
    var nameKey = charIDToTypeID("Nm  ");

    // Photoshop does not tell how many sets there are; asking for one too many throws.
    function describeSet(index)
    {
        var reference = new ActionReference();
        reference.putIndex(setClass, index);
        try {
            return executeActionGet(reference);
        } catch (error) {
            return null;
        }
    }

    function actionName(setIndex, index)
    {
        var reference = new ActionReference();
        reference.putIndex(charIDToTypeID("Actn"), index);
        reference.putIndex(setClass, setIndex);
        return executeActionGet(reference).getString(nameKey);
    }

    var lines = [];
    for (var setIndex = 1; ; setIndex++) {
        var set = describeSet(setIndex);
        if (set == null)
            return lines.join("\n");
        for (var index = 1; index <= set.getInteger(charIDToTypeID("NmbC")); index++)
            lines.push(set.getString(nameKey) + "\\" + actionName(setIndex, index));
    }
})();
