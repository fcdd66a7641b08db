/*
 * Signs small generated PDFs with throwaway credentials and checks the result with Verify and with
 * the pdfsig and openssl programs. The fixture passes everything through one temporary folder:
 * MakeCredentials writes key, cert and id.p12, Sign reads id.p12 and writes signedFile, and
 * StateOf opens a file afresh to judge it. So credentials have to be made before Sign is called,
 * and the field has to be prepared in the document before it can be signed.
 */
#include "pdf/document/document.h"
#include "pdf/objects/cms.h"
#include "pdf_file.h"
#include "peers.h"

#include <gtest/gtest.h>

class Signature : public testing::Test
{
protected:
    // The key text ends the first openssl command, so it can bring options of its own, as "ec
    // -pkeyopt ..." does. The files key and cert stay in the folder because later steps compare
    // with them or sign with them. A failed ASSERT leaves only this helper; the calling test goes
    // on.
    void MakeCredentials(const std::string &key, const std::string &exportOptions = "")
    {
        const ShellResult made =
            runShell("cd" + quoted(folder / ".") +
                     "&& openssl req -x509 -nodes -subj /C=BE/O=Shop/CN=Signer -keyout key -out cert -newkey " + key +
                     " && openssl pkcs12 -export -inkey key -in cert -out id.p12 -passout pass:secret " + exportOptions);
        ASSERT_TRUE(made.succeeded) << made.output;
    }

    bool Sign(GODocument &document, GADocSaveParams params, const std::string &field = "Approval",
              const std::string &password = "secret")
    {
        // The parameters are a copy, so a path set by the caller is overwritten here.
        params.path = signedFile;
        document.SetSigningRequest({folder / "id.p12", password, field});
        return document.Save(params);
    }

    static GOSignatureState StateOf(const GPathName &file)
    {
        GODocument document(file);
        return Verify(document, document.GetFormManager().FindField("Approval").value());
    }

    // Must stay the first member: the initializers below use it, and members are initialized in
    // the order of their declaration.
    const TemporaryFolder folder;
    const GPathName plainFile = folder.Write("plain.pdf", makeFile(makePages(2)));
    const GPathName signedFile = folder / "signed.pdf";
};

TEST_F(Signature, IsValidForOtherProgramsAndSurvivesAnUpdate)
{
    // Covers a plain, an incremental and a linearized, encrypted save. With -legacy, openssl
    // protects the PKCS #12 file with its older algorithms, so both kinds have to be readable.
    // Only an owner password is set, which is why StateOf can open the file without one.
    const struct
    {
        const char *key;
        const char *exportOptions;
        GADocSaveParams params;
    } cases[] = {
        {"rsa:2048", "", {}},
        {"rsa:4096", "-legacy", {.incremental = true}},
        {"rsa:2048", "", {.linearized = true, .ownerPassword = "owner"}},
    };
    for (const auto &[key, exportOptions, params] : cases) {
        MakeCredentials(key, exportOptions);
        GODocument document(plainFile);
        const GOInteractiveFormField field = PrepareSignature(document, "Approval", 1, {10, 10, 90, 40});
        EXPECT_EQ(Verify(document, field), GOSignatureState::Missing);
        ASSERT_TRUE(Sign(document, params)) << document.GetSigningError()->what();
        EXPECT_EQ(Verify(document, field), GOSignatureState::Intact);
        EXPECT_EQ(StateOf(signedFile), GOSignatureState::Intact);
        // The certificate is self-signed, so -nocert keeps pdfsig from judging its chain. "Total
        // document signed" means that the signed ranges reach the end of the file.
        const std::string report = runShell("pdfsig -nocert" + quoted(signedFile)).output;
        EXPECT_NE(report.find("Signature is Valid"), report.npos) << report;
        EXPECT_NE(report.find("Total document signed"), report.npos) << report;

        // No path is given, yet signedFile is expected to grow: after signing, the document goes
        // on with the file it was saved to. The update is appended behind the signed bytes, so the
        // signature holds but no longer covers the whole file.
        document.SetDocInfo(kNameTitle, "Later");
        document.Save({.incremental = true});
        EXPECT_EQ(StateOf(signedFile), GOSignatureState::IntactAndExtended);
    }
}

TEST_F(Signature, ThePrivateKeyCanBeExported)
{
    MakeCredentials("rsa:2048");
    const GSignerCredentials credentials(folder / "id.p12", "secret");
    for (const std::string password : {"", "pass"}) {
        const GPathName key = folder.Write("exported", credentials.ExportPrivateKey(password));
        EXPECT_EQ(readAll(key).find("ENCRYPTED") != std::string::npos, !password.empty());
        // The pipe's status is that of cmp, so the key that openssl reads back must equal the
        // original key file byte for byte.
        const ShellResult read =
            runShell("openssl pkey -passin pass:" + password + " -in" + quoted(key) + "| cmp -" + quoted(folder / "key"));
        EXPECT_TRUE(read.succeeded) << read.output;
    }
}

TEST_F(Signature, NoticesEveryChange)
{
    MakeCredentials("rsa:2048");
    GODocument document(plainFile);
    PrepareSignature(document, "Approval", 0, {});
    ASSERT_TRUE(Sign(document, {}));
    const std::string bytes = readAll(signedFile);
    std::string changed = bytes;
    // Offset 7 is the digit in "% page 2". Replacing it keeps the length, so all offsets in the
    // file stay right and only the digest can tell.
    changed[bytes.find("% page 2") + 7] = '3';
    for (const std::string &file : {changed, bytes + "x", bytes + "\n"})
        EXPECT_EQ(StateOf(folder.Write("changed.pdf", file)), GOSignatureState::Changed);
}

TEST_F(Signature, VerifiesTheMessagesOfOtherSignersWithTheirSignedAttributes)
{
    folder.Write("data", "signed\nbytes");
    // Without -binary, openssl would turn the line break in the data into CR LF before signing.
    // The lambda returns a value, so it can't use ASSERT_TRUE.
    const auto sign = [this](const std::string &options) {
        const ShellResult made =
            runShell("cd" + quoted(folder / ".") +
                     "&& openssl cms -sign -binary -in data -signer cert -inkey key -outform DER -out cms " + options);
        EXPECT_TRUE(made.succeeded) << made.output;
        return readAll(folder / "cms");
    };
    // The added zeros imitate the unused rest of the space reserved for a signature in a PDF; the
    // message has to end where its own length says.
    const auto verify = [](const char *data, const std::string &message) {
        return GCMSSigner::Verify(*NewMemoryInStream(GBytes(data)), message + std::string(100, '\0'));
    };
    for (const char *key : {"rsa:2048", "ec -pkeyopt ec_paramgen_curve:P-256"}) {
        MakeCredentials(key);
        // With -keyid the signer is named by key identifier instead of issuer and serial number,
        // and -cades adds a further signed attribute.
        for (const char *options : {"-md sha1", "-md sha512 -keyid", "-md sha256 -cades"}) {
            std::string message = sign(options);
            EXPECT_TRUE(verify("signed\nbytes", message)) << key << options;
            EXPECT_FALSE(verify("signed\nbytez", message)) << key << options;
            constexpr std::string_view signingTime = "\x01\x09\x05\x31\x0f\x17\x0d";
            // Flips one bit without changing a length. The data still matches its digest, so only
            // the signature over the attributes can reveal this.
            message.at(message.rfind(signingTime) + signingTime.size()) ^= 1;
            EXPECT_FALSE(verify("signed\nbytes", message)) << "the signing time was changed";
        }
    }
    // A message without the signer's certificate, or with the data embedded, is an error and not
    // merely a failed verification.
    EXPECT_EQ(errorOf([&] { verify("signed\nbytes", sign("-nocerts")); }), GError::UnsupportedPKCS7);
    EXPECT_EQ(errorOf([&] { verify("signed\nbytes", sign("-nodetach")); }), GError::UnsupportedPKCS7);

    // id.p12 now holds the EC key of the last round. The subject has no organizational unit, so
    // that part adds nothing.
    const GCertificateSubject subject = GSignerCredentials(folder / "id.p12", "secret").GetSubject();
    EXPECT_EQ(subject.country + subject.organization + subject.organizationalUnit + subject.commonName, "BEShopSigner");
}

TEST_F(Signature, AFailureSavesUnsignedAndSaysWhy)
{
    MakeCredentials("rsa:2048");
    GODocument document(plainFile);
    PrepareSignature(document, "Approval", 0, {});
    EXPECT_FALSE(Sign(document, {}, "Other"));
    EXPECT_EQ(document.GetSigningError()->GetDescription(), "could not find signature with name \"Other\"");
    EXPECT_FALSE(Sign(document, {}, "Approval", "wrong"));
    EXPECT_TRUE(document.GetSigningError()->GetDescription().starts_with("error while parsing /"));
    // Both failed calls still wrote signedFile, with the field in it but no signature.
    EXPECT_EQ(StateOf(signedFile), GOSignatureState::Missing);

    // The field was the only one, so its widget on the page and the form entry in the catalog have
    // to go with it.
    EXPECT_TRUE(RemoveSignatureField(document, "Approval"));
    EXPECT_TRUE(document.GetPage(0).GetAnnotations().empty());
    EXPECT_FALSE(document.GetGADoc().GetRoot().HasKey(kNameAcroForm));
}
