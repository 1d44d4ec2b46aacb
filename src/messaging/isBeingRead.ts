import type { AppState } from '../foundation/app';
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';

type Screen = Pick<AppState, 'inThread' | 'activeContactDid' | 'appLocked' | 'isShielded'>;

/** Whether the user has this conversation before their eyes: nobody reads behind the lock, behind the shield or in a hidden page. */
export const isBeingRead = (
  { inThread, activeContactDid, appLocked, isShielded }: Screen,
  did: Did,
  isVisible = !globalThis.document?.hidden,
): boolean => isVisible && inThread && !appLocked && !isShielded && sameDid(activeContactDid, did);
