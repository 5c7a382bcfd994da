/** What the TLS layer calls a certificate that expired, that nobody known vouches for, or that names another host. */
const UNTRUSTED = new Set([
  'CERT_HAS_EXPIRED',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'UNABLE_TO_GET_ISSUER_CERT',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'ERR_TLS_CERT_ALTNAME_INVALID',
]);

/** The SMTP library files these under plain socket errors and keeps the TLS layer's word in `originalCode`. */
export function isCertificateFailure(failure: unknown): boolean {
  if (typeof failure !== 'object' || failure === null) return false;
  return ['code', 'originalCode'].some((field) => UNTRUSTED.has(Reflect.get(failure, field)));
}
