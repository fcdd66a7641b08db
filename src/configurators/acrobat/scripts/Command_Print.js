step(function () {
    var parameters = $doc.getPrintParams();
    var constants = parameters.constants;
    var handlings = { "None": "none", "Fit to printer margins": "fit", "Reduce to printer margins": "shrink" };
    function setFlag(flag, isSet)
    {
        parameters.flags = isSet ? parameters.flags | flag : parameters.flags & ~flag;
    }
    parameters.interactive = constants.interactionLevel.silent;
    parameters.printerName = $printer;
    parameters.pageHandling = constants.handling[handlings[$page_handling]];
    setFlag(constants.flagValues.suppressCenter | constants.flagValues.suppressRotate, !$auto_center_rotate);
    setFlag(constants.flagValues.setPageSize, $select_page_size);
    setFlag(constants.flagValues.applyOverPrint, $apply_overprint);
    $doc.print(parameters);
});
