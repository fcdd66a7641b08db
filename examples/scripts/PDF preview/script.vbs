' Makes a picture of the first page of each PDF file, with the program pdftoppm.

' Asked when the server starts; the answer is kept as the application path of the element.
Function findApplicationPath(environment, atStartUp)
    findApplicationPath = environment.findApplicationOnDisk("pdftoppm")
End Function

Sub jobArrived(s, job)
    picture = job.createPathWithExtension("png")
    name = Left(picture, Len(picture) - Len(".png")) ' the program adds the extension itself
    resolution = s.getPropertyValue("Resolution", job)
    code = Process.execute("pdftoppm", "-png", "-singlefile", "-cropbox", "-r", resolution, job.getPath, name)
    If code = 0 Then
        job.sendToSingle picture
    Else
        job.fail "pdftoppm can't read this file and ended with code %1", code
    End If
End Sub
