/** An attacker between two devices, who changes their session descriptions and listens to the connection. */
import { onTestFinished } from 'vitest';

const certificateLine = /^a=fingerprint:.*$/gm;
/** The line of a WebRTC session description that names its sender's certificate. */
const certificateIn = (sdp: string): string => sdp.match(certificateLine)![0].trim();

/**
 * Ways to add the attacker's certificate to a WebRTC session description, beside the true one. If a description names two certificates,
 * some browsers use the first one and others the last.
 */
export const disguises: Record<string, (own: string, foreign: string) => string> = {
  'for the whole session': (own, foreign) => own.replace(/^m=/m, `${certificateIn(foreign)}\r\nm=`),
  'before the own one': (own, foreign) => own.replace(certificateLine, `${certificateIn(foreign)}\r\n$&`),
  'behind the own one': (own, foreign) =>
    own.replace(certificateLine, (line) => `${line.trim()}\r\n${certificateIn(foreign)}`),
};

/** The attacker's connection to one of the two devices. Its session description already contains all ICE candidates. */
export function createEavesdropper() {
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
