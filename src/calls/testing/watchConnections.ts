/** Returns a list to which every new WebRTC connection of this page is added. Tests may empty it. */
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

/** For each connection, the ids (ICE user names) of its two ends. They change when the connection is restarted. */
export const iceNamesOf = (connections: readonly RTCPeerConnection[]) =>
  connections.map(({ localDescription, remoteDescription }) =>
    [localDescription, remoteDescription].map((one) => /a=ice-ufrag:(\S+)/.exec(one?.sdp ?? '')?.[1]),
  );
