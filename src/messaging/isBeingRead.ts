import type { AppState } from '../foundation/app';
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';

type Screen = Pick<AppState, 'inThread' | 'activeContactDid' | 'appLocked' | 'isShielded' | 'isCovered'>;

/**
 * Whether the user can see this conversation now: not while the page is hidden or locked, or covered by the privacy shield or a full-size
 * call.
 */
export const isBeingRead = (
  { inThread, activeContactDid, appLocked, isShielded, isCovered }: Screen,
  did: Did,
  isVisible = !globalThis.document?.hidden,
): boolean => isVisible && inThread && !appLocked && !isShielded && !isCovered && sameDid(activeContactDid, did);
