import type { AppState } from '../foundation/app';
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';

type Screen = Pick<AppState, 'inThread' | 'activeContactDid' | 'appLocked' | 'isShielded' | 'isCovered'>;

/** Whether the user has this conversation before their eyes: nobody reads behind the lock, the shield, a call in full size, or in a hidden page. */
export const isBeingRead = (
  { inThread, activeContactDid, appLocked, isShielded, isCovered }: Screen,
  did: Did,
  isVisible = !globalThis.document?.hidden,
): boolean => isVisible && inThread && !appLocked && !isShielded && !isCovered && sameDid(activeContactDid, did);
