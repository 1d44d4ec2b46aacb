/**
 * Identifies the two ends of a direct connection (WebRTC) by their certificates. Only the connection's own certificate is proof. A session
 * description (SDP) just names one, and if it names two, browsers disagree about which one counts.
 */
import { sha256Hex } from '../foundation/bytes';

/**
 * Returns the certificate fingerprint that a session description names, such as "SHA-256: AB:CD:…". Null if it names none, or several
 * different ones. Malformed fingerprint lines count as well, because some browsers accept them.
 */
export function sdpFingerprint(sdp = ''): string | null {
  const named = [...sdp.matchAll(/fingerprint\W*(.*)/gi)].map(([, text = '']) =>
    text.trim().replace(/\s+/, ': ').toUpperCase(),
  );
  return new Set(named).size === 1 ? named[0]! : null;
}

/**
 * Returns the fingerprint of the other side's certificate, once the connection is open. Connection statistics cannot be used, because
 * Firefox, and sometimes Chromium, does not list certificates there. If the browser does not reveal the certificate, the fingerprint from
 * the session description is returned: such browsers accept no other one.
 */
export function remoteFingerprint(pc: RTCPeerConnection): string | null {
  const transport = pc.sctp?.transport ?? pc.getSenders()[0]?.transport;
  const [certificate] = transport?.getRemoteCertificates?.() ?? [];
  if (!certificate) return sdpFingerprint(pc.remoteDescription?.sdp);
  const bytes = sha256Hex(new Uint8Array(certificate)).match(/../g)!;
  return `SHA-256: ${bytes.join(':')}`.toUpperCase();
}
