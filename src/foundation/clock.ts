/**
 * The time that all devices share: the gateway's. Messages are numbered and put in order by it, and disappear by it. Where a
 * device's own clock is wrong, a question would stand below its answer, and a disappearing message be gone on arrival.
 */
import { readLocalJson, writeLocalJson } from '../device/localStore';
import { readWhole } from './readers';

/** What to add to the device's clock. Stored, since the tabs without a connection need it too. */
const readCorrection = () => readWhole(readLocalJson('halvex_clock_correction_v1')) ?? 0;

export const sharedNow = (): number => Date.now() + readCorrection();

/**
 * The gateway had this time at some moment between `askedAt` and now, by the device's clock. That moment is not known, so only
 * a clock that is wrong in any case is corrected.
 */
export function learnTime(gatewayTime: number, askedAt: number, now = Date.now()): void {
  const [least, most] = [gatewayTime - now, gatewayTime - askedAt];
  const correction = readCorrection();
  if (least <= most && (correction < least || correction > most))
    writeLocalJson('halvex_clock_correction_v1', Math.round((least + most) / 2));
}
