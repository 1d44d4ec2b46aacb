/**
 * Who is at the ends of a direct connection. Their certificates say so, and nothing else: a description only names that of its
 * writer, and where it names two, each browser believes another one.
 */
import { sha256Hex } from '../foundation/bytes';

/** "SHA-256: AB:CD:…". Null for a description that names none, or several, be it in a spelling that only some browsers read. */
export function sdpFingerprint(sdp = ''): string | null {
  const named = [...sdp.matchAll(/fingerprint\W*(.*)/gi)].map(([, text = '']) =>
    text.trim().replace(/\s+/, ': ').toUpperCase(),
  );
  return new Set(named).size === 1 ? named[0]! : null;
}

/**
 * The other side's fingerprint, from the certificate that they have shown once the connection stands. Statistics leave
 * it out in Firefox, and in Chromium where somebody has asked for them before. A browser that keeps the certificate to
 * itself takes only the one that the description names.
 */
export function remoteFingerprint(pc: RTCPeerConnection): string | null {
  const transport = pc.sctp?.transport ?? pc.getSenders()[0]?.transport;
  const [certificate] = transport?.getRemoteCertificates?.() ?? [];
  if (!certificate) return sdpFingerprint(pc.remoteDescription?.sdp);
  const bytes = sha256Hex(new Uint8Array(certificate)).match(/../g)!;
  return `SHA-256: ${bytes.join(':')}`.toUpperCase();
}
