/** Somebody who stands between two devices, rewrites what they say of themselves, and hears what passes. */
import { onTestFinished } from 'vitest';

const certificateLine = /^a=fingerprint:.*$/gm;
/** The line that names the certificate of the description's writer. */
const certificateIn = (sdp: string): string => sdp.match(certificateLine)![0].trim();

/** Names the certificate of another description, too. Of two lines, one browser believes the first and another the last. */
export const disguises: Record<string, (own: string, foreign: string) => string> = {
  'for the whole session': (own, foreign) => own.replace(/^m=/m, `${certificateIn(foreign)}\r\nm=`),
  'before the own one': (own, foreign) => own.replace(certificateLine, `${certificateIn(foreign)}\r\n$&`),
  'behind the own one': (own, foreign) =>
    own.replace(certificateLine, (line) => `${line.trim()}\r\n${certificateIn(foreign)}`),
};

/** A connection to one of the two. All that it says of itself stands in its one description. */
export function createEar() {
  const pc = new RTCPeerConnection();
  const sound = new AudioContext();
  onTestFinished(() => {
    pc.close();
    return sound.close();
  });
  async function describe(): Promise<string> {
    await pc.setLocalDescription();
    while (pc.iceGatheringState !== 'complete')
      await new Promise((next) => pc.addEventListener('icegatheringstatechange', next, { once: true }));
    return pc.localDescription!.sdp;
  }
  return {
    isConnected: () => pc.connectionState === 'connected',
    offer(): Promise<string> {
      pc.createDataChannel('');
      pc.addTransceiver('audio');
      pc.addTransceiver('video');
      return describe();
    },
    async answer(sdp: string): Promise<string> {
      await pc.setRemoteDescription({ type: 'offer', sdp });
      return describe();
    },
    takeAnswer: (sdp: string) => pc.setRemoteDescription({ type: 'answer', sdp }),
  };
}
