/** Adapts the video quality to the connection, so that the sound is not interrupted. */

export type NetworkQuality = 'good' | 'moderate' | 'poor';
export type QualitySample = {
  rttMs: number;
  lossRatio: number;
  quality: NetworkQuality;
  videoBitrateTargetKbps: number;
};

/** The video quality of a call: the highest bit rate, and those for moderate and poor connections. */
export const VIDEO_BITRATE_DEFAULTS = {
  sampleIntervalMs: 2_500,
  maxVideoKbps: 650,
  moderateVideoKbps: 280,
  poorVideoKbps: 96,
};
export type VideoLimits = Partial<typeof VIDEO_BITRATE_DEFAULTS>;

type Connection = Pick<RTCPeerConnection, 'connectionState' | 'iceConnectionState' | 'getStats' | 'getSenders'>;
type Entry = RTCStats & { [name: string]: unknown };

/**
 * Adds up one counter over the video entries of one type. An entry without a number in that field
 * adds nothing, so a missing counter gives 0.
 */
const sum = (entries: readonly Entry[], type: string, field: string) =>
  entries.reduce((total, entry) => {
    const isVideo = entry.type === type && entry.kind === 'video';
    return isVideo && typeof entry[field] === 'number' ? total + entry[field] : total;
  }, 0);

export type AdaptiveVideoController = ReturnType<typeof createAdaptiveVideoController>;

export function createAdaptiveVideoController({
  onQualityChange,
  ...limits
}: VideoLimits & { onQualityChange?(sample: QualitySample): void } = {}) {
  const config = { ...VIDEO_BITRATE_DEFAULTS, ...limits };
  let pc: Connection | null = null;
  let timer: ReturnType<typeof setInterval> | undefined;
  // The estimate starts below the limit of 180 for "moderate", so a call counts as good until
  // measurements say otherwise. Neither `attach` nor `detach` resets the estimates.
  let smoothedRtt = 80;
  let smoothedLoss = 0;
  let currentQuality: NetworkQuality = 'good';
  let last = { sent: 0, lost: 0 };

  async function applyVideoSenderLimits(kbps: number): Promise<void> {
    const senders = pc?.getSenders().filter(({ track }) => track?.kind === 'video') ?? [];
    // A sender that refuses its new limit neither stops the others nor makes this function reject.
    await Promise.allSettled(
      senders.map(async (sender) => {
        const parameters = sender.getParameters();
        if (!parameters.encodings?.length) parameters.encodings = [{}];
        const [encoding] = parameters.encodings;
        // `maxBitrate` is in bits per second, so 280 kbps becomes 280000. A sender that already
        // has this limit is left alone.
        if (!encoding || encoding.maxBitrate === kbps * 1_000) return;
        encoding.maxBitrate = kbps * 1_000;
        await sender.setParameters({ ...parameters, degradationPreference: 'maintain-framerate' } as never);
      }),
    );
  }

  // Checks the worst case first, and one bad measure is enough: 200 ms with a loss of 0.01 is
  // "moderate". Exactly 380 ms is still "moderate", because the comparisons are strict.
  function rateConnection(): [NetworkQuality, kbps: number] {
    if (smoothedRtt > 380 || smoothedLoss > 0.08) return ['poor', config.poorVideoKbps];
    if (smoothedRtt > 180 || smoothedLoss > 0.03) return ['moderate', config.moderateVideoKbps];
    return ['good', config.maxVideoKbps];
  }

  /** Measures the connection and adapts the video quality. Resolves to null while nothing is connected. */
  async function sampleAndAdapt(): Promise<QualitySample | null> {
    const isConnected =
      pc?.connectionState === 'connected' || /^(connected|completed)$/.test(pc?.iceConnectionState ?? '');
    if (!pc || !isConnected) return null;
    try {
      const entries: Entry[] = [];
      (await pc.getStats()).forEach((entry: Entry) => void entries.push(entry));
      const pair = entries.findLast(
        (entry) =>
          entry.type === 'candidate-pair' &&
          entry.state === 'succeeded' &&
          entry.nominated &&
          typeof entry.currentRoundTripTime === 'number',
      );
      // The browser reports seconds. From 80, a steady 0.5 s gives 206, 294, 356 and then 399, so
      // the fourth sample is the first rated "poor". Without a usable pair the old estimate stays.
      if (pair) smoothedRtt = 0.7 * smoothedRtt + 0.3 * (pair.currentRoundTripTime as number) * 1_000;
      const now = {
        sent: sum(entries, 'outbound-rtp', 'packetsSent'),
        lost: sum(entries, 'remote-inbound-rtp', 'packetsLost'),
      };
      // The counters are running totals, so the first sample with video only sets the starting
      // point. While no new packets are sent, the loss estimate stays as it is.
      if (last.sent > 0 && now.sent > last.sent) {
        const [sent, lost] = [now.sent - last.sent, Math.max(0, now.lost - last.lost)];
        // With 95 packets sent and 5 lost since the last sample, an estimate of 0 rises to 0.4 * 5
        // / 100 = 0.02. The divisor is above zero because `sent` has grown.
        smoothedLoss = 0.6 * smoothedLoss + (0.4 * lost) / (sent + lost);
      }
      last = now;
      const [quality, videoBitrateTargetKbps] = rateConnection();
      await applyVideoSenderLimits(videoBitrateTargetKbps);
      const sample = {
        rttMs: Math.round(smoothedRtt),
        lossRatio: Math.round(smoothedLoss * 100) / 100,
        quality,
        videoBitrateTargetKbps,
      };
      // Reports changes only, after the new limit was applied. A call that starts out good
      // therefore reports nothing at first.
      if (quality !== currentQuality) {
        currentQuality = quality;
        onQualityChange?.(sample);
      }
      return sample;
    } catch {
      return null;
    }
  }

  // A sample still waiting for its statistics then finds no senders, and so changes no bit rate.
  function detach(): void {
    clearInterval(timer);
    pc = null;
  }

  return {
    attach(connection: Connection): void {
      // Clears the previous timer first. PeerLink.ts attaches again after each reconnection, and
      // timers would otherwise pile up.
      detach();
      pc = connection;
      timer = setInterval(sampleAndAdapt, config.sampleIntervalMs);
    },
    detach,
    getCurrentQuality: (): NetworkQuality => currentQuality,
    sampleAndAdapt,
    applyVideoSenderLimits,
  };
}
