/** Changes that this app makes to session descriptions (SDP). */

export const OPUS_DEFAULTS = { fecEnabled: true, dtxEnabled: true, maxAudioBitrateKbps: 48 };

/** Changes a session description so that speech survives lost packets and uses little data during silence. */
export function mungeOpusSdp(sdp: string, options: Partial<typeof OPUS_DEFAULTS> = {}): string {
  if (!sdp) return sdp;
  const { fecEnabled, dtxEnabled, maxAudioBitrateKbps } = { ...OPUS_DEFAULTS, ...options };
  const bitrate = `maxaveragebitrate=${maxAudioBitrateKbps * 1_000}`;
  const lines = sdp.split(/\r?\n/);
  let opus: string | undefined;
  const munged = lines.map((line) => {
    opus = /^a=rtpmap:(\d+)\s+opus\/48000\/2/i.exec(line)?.[1] ?? opus;
    if (!opus || !line.startsWith(`a=fmtp:${opus} `)) return line;
    const missing = [
      fecEnabled && !line.includes('useinbandfec=1') && 'useinbandfec=1',
      dtxEnabled && !line.includes('usedtx=1') && 'usedtx=1',
      !line.includes('maxaveragebitrate=') && bitrate,
    ];
    return [line, ...missing.filter(Boolean)].join(';');
  });
  if (opus && !munged.some((line) => line.startsWith(`a=fmtp:${opus} `))) {
    const at = munged.findIndex((line) => line.startsWith(`a=rtpmap:${opus} `));
    munged.splice(at + 1, 0, `a=fmtp:${opus} minptime=10;useinbandfec=1;usedtx=1;${bitrate}`);
  }
  return munged.join('\r\n');
}

/**
 * Lets `transform` change this device's session description (SDP), and sets the result. If the browser refuses that, sets the description
 * without the change. Resolves to the description that was set.
 */
export async function setMungedLocalDescription(
  pc: RTCPeerConnection,
  { type, sdp = '' }: RTCSessionDescriptionInit,
  transform: (sdp: string) => string,
): Promise<string> {
  const munged = transform(sdp);
  try {
    await pc.setLocalDescription({ type, sdp: munged });
    return munged;
  } catch {
    await pc.setLocalDescription({ type, sdp });
    return sdp;
  }
}
