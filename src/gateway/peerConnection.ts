/** What every connection from device to device needs, whether it carries a call, an account or files. */
import { sdpFingerprint } from './certificates';

/** Some browsers are built without it, and some leave it out when they are told to guard their user. */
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
      // Nothing is looked for ahead of time: a description that comes meanwhile can leave Chromium without any candidate, and what
      // is left over serves its next search, which then finds nothing new.
      iceCandidatePoolSize: 0,
    });
  } catch {
    return new RTCPeerConnection(servers);
  }
}

export function requireDirectConnections(): void {
  if (!canConnectDirectly()) throw new Error('WebRTC is not supported on this platform');
}

/** Several connections with this certificate are all known by the same one. */
export async function createCertificate(): Promise<{ certificate: RTCCertificate; fingerprint: string }> {
  requireDirectConnections();
  const keys: EcKeyGenParams = { name: 'ECDSA', namedCurve: 'P-256' };
  const certificate = await RTCPeerConnection.generateCertificate(keys);
  // Every browser names it in an offer, and not every one elsewhere.
  const pc = new RTCPeerConnection({ certificates: [certificate] });
  pc.createDataChannel('');
  const { sdp } = await pc.createOffer();
  pc.close();
  return { certificate, fingerprint: sdpFingerprint(sdp)! };
}

/**
 * Takes what the other side says of itself. One certificate counts for as long as the connection lives: whoever names another one
 * later is somebody else, and so is whoever begins with one that is not expected. Candidates may come before the description that
 * they belong to, and are kept for it.
 */
export function createRemoteEnd(pc: RTCPeerConnection, isExpected = (_fingerprint: string) => true) {
  const early: RTCIceCandidateInit[] = [];
  let certificate: string | undefined;
  /** One that the browser refuses is dropped; there are others. */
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
