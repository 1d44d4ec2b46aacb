/** What every connection from device to device needs, whether it carries a call, an account or files. */

/** Some browsers are built without it, and some leave it out when they are told to guard their user. */
export const canConnectDirectly = (): boolean => globalThis.RTCPeerConnection !== undefined;

export function createPeerConnection(iceServers: readonly RTCIceServer[]): RTCPeerConnection {
  const servers = { iceServers: [...iceServers] };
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

/** Takes what the other side says of itself. Candidates may come before the description that they belong to, and are kept for it. */
export function createRemoteEnd(pc: RTCPeerConnection) {
  const early: RTCIceCandidateInit[] = [];
  /** One that the browser refuses is dropped; there are others. */
  const add = (candidate: RTCIceCandidateInit) => pc.addIceCandidate(candidate).catch(() => undefined);
  return {
    async describe(description: RTCSessionDescriptionInit): Promise<void> {
      await pc.setRemoteDescription(description);
      for (const candidate of early.splice(0)) await add(candidate);
    },
    async addCandidate(candidate: RTCIceCandidateInit): Promise<void> {
      if (pc.remoteDescription) await add(candidate);
      else early.push(candidate);
    },
  };
}
