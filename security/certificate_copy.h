#pragma once

// A stored certificate as texts, the way web pages and the configuration page show it:
//
//     const CertCopyPtr copy = createCertCopy(key_device_certificate);
//     const char* text;
//     if (getCommonName(copy.get(), &text, name_of_issuer) > 0) show(text);
//
// Each getter returns the text's length. It is 0, with a null text, when the certificate does not say it or says nonsense, and -1
// without a copy or for an index that there is none of. Texts live as long as the copy.

#include "settings/key.h"

#include <memory>

namespace vireo {

class CertCopy;
struct CertCopyEnd {
    void operator()(CertCopy* copy) const;
};
using CertCopyPtr = std::unique_ptr<CertCopy, CertCopyEnd>;

CertCopyPtr createCertCopy(Key key); // null without a certificate there

int getVersion(const CertCopy* copy, const char** text);
int getSerialNumber(const CertCopy* copy, const char** text);
int getSignatureAlgorithm(const CertCopy* copy, const char** text);
int getValidUTCStartDate(const CertCopy* copy, const char** text); // "2026-12-23 00:00 UTC"
int getValidUTCEndDate(const CertCopy* copy, const char** text);
int getPublicKeyInfo(const CertCopy* copy, const char** text);
int getIssuerID(const CertCopy* copy, const char** text);
int getSubjectID(const CertCopy* copy, const char** text);
int getSignature(const CertCopy* copy, const char** text);

int getAuthKeyIdExt(const CertCopy* copy, const char** text);
int getSubjKeyIdExt(const CertCopy* copy, const char** text);
int getKeyUsageExt(const CertCopy* copy, const char** text);
int getPrivateKeyUsagePeriodExt(const CertCopy* copy, const char** text);
int getCertPoliciesExt(const CertCopy* copy, const char** text);
int getSubjAltNameExt(const CertCopy* copy, const char** text);
int getIssuerAltNameExt(const CertCopy* copy, const char** text);
int getBasicConstraintsExt(const CertCopy* copy, const char** text);
int getPolicyConstraintsExt(const CertCopy* copy, const char** text);
int getExtendedKeyUsageExt(const CertCopy* copy, const char** text);
int getCRLDistPointsExt(const CertCopy* copy, const char** text);
int getUnknownExt(const CertCopy* copy, const char** text, int n); // the first ten others

enum NameOf { name_of_subject, name_of_issuer };
int getCommonName(const CertCopy* copy, const char** text, NameOf which);
int getEmail(const CertCopy* copy, const char** text, NameOf which);
int getSurname(const CertCopy* copy, const char** text, NameOf which);
int getCountryOrRegion(const CertCopy* copy, const char** text, NameOf which);
int getStateOrProvince(const CertCopy* copy, const char** text, NameOf which);
int getCityOrLocality(const CertCopy* copy, const char** text, NameOf which);
int getOrganization(const CertCopy* copy, const char** text, NameOf which);
int getTitle(const CertCopy* copy, const char** text, NameOf which);
int getGivenName(const CertCopy* copy, const char** text, NameOf which);
int getInitials(const CertCopy* copy, const char** text, NameOf which);
int getDNQualifier(const CertCopy* copy, const char** text, NameOf which);
int getOrganizationUnit(const CertCopy* copy, const char** text, NameOf which, int n);  // 0 to 3
int getDomainComponent(const CertCopy* copy, const char** text, NameOf which, int n);   // 0 to 3
int getUnknownNameFields(const CertCopy* copy, const char** text, NameOf which, int n); // 0 to 4

} // namespace vireo
