import type { AppState } from '../foundation/app';
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';

type Screen = Pick<AppState, 'inThread' | 'activeContactDid' | 'appLocked' | 'isShielded' | 'isCovered'>;

/**
 * Whether the user can see this conversation now: not while the page is hidden or locked, while a picture or call covers the chat, or while
 * the app hides its content because another window is in front.
 */
export const isBeingRead = (
  { inThread, activeContactDid, appLocked, isShielded, isCovered }: Screen,
  did: Did,
  isVisible = !globalThis.document?.hidden,
): boolean => isVisible && inThread && !appLocked && !isShielded && !isCovered && sameDid(activeContactDid, did);
