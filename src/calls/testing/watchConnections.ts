/** Every connection that this page makes from here on. Emptied, the list begins anew. */
export function watchConnections(): RTCPeerConnection[] {
  const connections: RTCPeerConnection[] = [];
  globalThis.RTCPeerConnection = class extends RTCPeerConnection {
    constructor(config?: RTCConfiguration) {
      super(config);
      connections.push(this);
    }
  };
  return connections;
}

/** The names under which the two ends of each look for each other now. */
export const waysOf = (connections: readonly RTCPeerConnection[]) =>
  connections.map(({ localDescription, remoteDescription }) =>
    [localDescription, remoteDescription].map((one) => /a=ice-ufrag:(\S+)/.exec(one?.sdp ?? '')?.[1]),
  );
