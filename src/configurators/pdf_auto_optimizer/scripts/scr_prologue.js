// The job's parameters. The plug-in fills the placeholders with escaped values.
function prologue()
{
    $infile = "%infile%";
    $outfile = "%outfile%";
    $colorSpace = "%colorSpace%";
    if ($colorSpace == "unchanged")
        $colorSpace = "";
    $optimizerSetting = "%optimizerSetting%";
    $optimizationMethod = "%optimizationMethod%";
    $doc = null;
    $error = null;
}
