/*
 * Builds a throwaway certificate in memory with OpenSSL: a new P-256 key signs a certificate that
 * names itself as its issuer, and both end up in one PEM text.
 */
#include "tests/engine/net/certificate.h"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <memory>

namespace engine {

std::string MakeCertificate(const std::string& address, int startsIn) {
    const std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
    const std::unique_ptr<X509, void (*)(X509*)> owned(X509_new(), X509_free);
    X509* certificate = owned.get();
    // The version field counts from zero, so 2 stands for X.509 v3, the first version with
    // extensions.
    constexpr int kVersion3 = 2, kValidSeconds = 7200;
    X509_set_version(certificate, kVersion3);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
    X509_gmtime_adj(X509_getm_notBefore(certificate), startsIn);
    X509_gmtime_adj(X509_getm_notAfter(certificate), startsIn + kValidSeconds);
    X509_set_pubkey(certificate, key.get());
    const auto* name = reinterpret_cast<const unsigned char*>("a test");
    X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate), "CN", MBSTRING_ASC, name, -1, -1, 0);
    X509_set_issuer_name(certificate, X509_get_subject_name(certificate));
    X509_EXTENSION* addressExtension =
        X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, ("IP:" + address).c_str());
    X509_add_ext(certificate, addressExtension, -1);
    // X509_add_ext has stored a copy, so this one still has to be freed.
    X509_EXTENSION_free(addressExtension);
    // The signature covers the fields set above, so signing comes last.
    X509_sign(certificate, key.get(), EVP_sha256());

    const std::unique_ptr<BIO, int (*)(BIO*)> out(BIO_new(BIO_s_mem()), BIO_free);
    PEM_write_bio_X509(out.get(), certificate);
    PEM_write_bio_PrivateKey(out.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    char* text = nullptr;
    const auto size = BIO_get_mem_data(out.get(), &text);
    // `text` points into the memory of `out`, so it's copied before `out` is freed.
    return {text, static_cast<std::size_t>(size)};
}

}  // namespace engine
