/** Creates direct connections between devices (WebRTC), for calls, for files and for moving an account. */
import { sdpFingerprint } from './certificates';

/** False in browsers without WebRTC, and in some that switch it off to protect the user's privacy. */
export const canConnectDirectly = (): boolean => globalThis.RTCPeerConnection !== undefined;

export function createPeerConnection(
  iceServers: readonly RTCIceServer[],
  certificates?: RTCCertificate[],
): RTCPeerConnection {
  const servers = { iceServers: [...iceServers], certificates };
  try {
    return new RTCPeerConnection({
      ...servers,
      iceTransportPolicy: 'all',
      bundlePolicy: 'max-bundle',
      rtcpMuxPolicy: 'require',
      // Do not collect ICE candidates in advance. Otherwise Chromium can end up without any, if a session description arrives meanwhile.
      iceCandidatePoolSize: 0,
    });
  } catch {
    return new RTCPeerConnection(servers);
  }
}

export function requireDirectConnections(): void {
  if (!canConnectDirectly()) throw new Error('WebRTC is not supported on this platform');
}

/** Creates a certificate that several connections can share, so that other devices recognise all of them by it. */
export async function createCertificate(): Promise<{ certificate: RTCCertificate; fingerprint: string }> {
  requireDirectConnections();
  const keys: EcKeyGenParams = { name: 'ECDSA', namedCurve: 'P-256' };
  const certificate = await RTCPeerConnection.generateCertificate(keys);
  // Read the certificate's fingerprint from an offer, because only some browsers let a page read it from the
  // certificate.
  const pc = new RTCPeerConnection({ certificates: [certificate] });
  pc.createDataChannel('');
  const { sdp } = await pc.createOffer();
  pc.close();
  return { certificate, fingerprint: sdpFingerprint(sdp)! };
}

/**
 * Applies the other side's session descriptions and ICE candidates. All descriptions must name the same certificate, and it must be an
 * expected one, because another certificate means another device. Candidates that arrive before their description are kept until then.
 */
export function createRemoteEnd(pc: RTCPeerConnection, isExpected = (_fingerprint: string) => true) {
  const early: RTCIceCandidateInit[] = [];
  let certificate: string | undefined;
  /**
   * Adds a network address of the other device. Ignores the error if the browser refuses the address, because the device has other ones.
   */
  const add = (candidate: RTCIceCandidateInit) => pc.addIceCandidate(candidate).catch(() => undefined);
  return {
    async describe(description: RTCSessionDescriptionInit): Promise<void> {
      const named = sdpFingerprint(description.sdp);
      if (!named || named !== (certificate ?? named) || !isExpected(named))
        throw new Error('Not the one certificate of the other side');
      await pc.setRemoteDescription(description);
      certificate = named;
      for (const candidate of early.splice(0)) await add(candidate);
    },
    async addCandidate(candidate: RTCIceCandidateInit): Promise<void> {
      if (pc.remoteDescription) await add(candidate);
      else early.push(candidate);
    },
  };
}
